// The scripts of books, pages, backgrounds, viewers and objects, for their classes:
// storing, copying and freeing them. handlers.h tells what is in a script,
// widgetlists.h who wants to hear of a page's messages, handlercache.h what must be
// said when the answer to a message may change.
//
// A record names its script by a handle, 0 for none, and by where that leads: two
// bits of a flag byte. Whoever gets a ScriptPlace stores both, and touches his record.
// The bodies lie in base/books/scripts/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"

namespace base {

struct XFERSTREAM;

enum class ScriptStorage : uint8_t {
    Near = 0,     // a block in the record's segment: u16 size, compiled block, u16 size, source
    Records = 2,  // two resources; the handle is the stored id of the one with the compiled block
    Shared = 4,   // the resource that the record's sharedScript names; never stored in a record
};

// Compiled block and source together. Larger scripts are kept as records.
constexpr uint32_t nearScriptLimit = 1360;

struct ScriptPlace {
    uint16_t handle = 0;
    ScriptStorage storage = ScriptStorage::Near;

    // Of a record's flag byte, whose bits 0 and 1 tell the storage.
    static constexpr ScriptPlace of(uint16_t handle, uint8_t flags) { return {handle, ScriptStorage(flags & 3)}; }
};

// The data of a shared script. The compiled block follows, then the source.
struct SharedScriptHead {
    uint8_t resourceHeader[8];
    uint8_t storage;
    uint8_t unusedHandle[2];
    Stored<uint16_t> compiledSize;
    uint8_t unusedSecondHandle[2];
    Stored<uint16_t> sourceSize;
};
static_assert(liesInPlace<SharedScriptHead>(17));

// A script outside of the book: the argument of Property::Script. The blocks are movable
// global ones, 0 for none, and belong to the caller.
struct SCRIPTDATA {
    ScriptStorage storage = ScriptStorage::Near;
    HGLOBAL compiled = 0;
    uint16_t compiledSize = 0;
    HGLOBAL source = 0;  // compressed
    uint16_t sourceSize = 0;
};

#pragma GCC visibility push(default)

// Of a shared script only the sizes.
Result<void> CdbGetObjScript(OP object, ScriptPlace place, SCRIPTDATA* out);
// Bytes that it takes in the book.
Result<uint32_t> CdbGetObjScriptSize(OP object, ScriptPlace place);
// With neither block the script is removed. After a failure the old one is still there.
Result<ScriptPlace> CdbSetObjScript(OP object, ScriptPlace old, const SCRIPTDATA* script);
// The caller forgets the place.
void CdbRemoveObjScript(OP object, ScriptPlace place);
// The script still runs, and stays in its place, but nobody can read it any more.
Result<void> CdbDropObjScriptSource(OP object, ScriptPlace place);
// The script of `source` for `target`, which has none.
Result<ScriptPlace> CdbCopyObjScript(OP target, OP source, ScriptPlace place);

Result<void> CdbWriteObjScriptToStream(XFERSTREAM* stream, OP object, ScriptPlace place);
Result<ScriptPlace> CdbReadObjScriptFromStream(XFERSTREAM* stream, OP object);

// Frees both blocks.
void freeScriptData(SCRIPTDATA* script);

#pragma GCC visibility pop

}
