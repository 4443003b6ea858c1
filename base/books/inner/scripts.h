// What the files of scripts/ share: scripts as they lie in a book, the copies in which
// their handlers run, and the answers that are kept.
#pragma once

#include "base/model/resources.h"
#include "base/model/scripts.h"
#include "base/model/store.h"
#include "base/model/stored.h"
#include "base/value/message.h"
#include "common/globalblock.h"
#include "pcode/block.h"
#include "util/names.h"

#include <memory>
#include <optional>

namespace base {

struct BookEntry;

using Bytes = std::span<const std::byte>;
using Handler = pcode::CompiledBlockView::Handler;

inline bool sameName(const char* one, const char* other) { return SymCompare(one, 0, other, 0) != 0; }

// storage.cpp

// The data of a resource: where it lies, or a copy when it is too large for a segment.
class ResourceData {
public:
    ResourceData() = default;
    static Result<ResourceData> load(ObjFile file, ResourceType type, uint16_t storedId);

    std::span<std::byte> bytes() const { return bytes_; }
    // After a change to them.
    Status store() const;

private:
    RESREF resource_;
    RecordLock lock_;
    GlobalBlock copy_;
    std::span<std::byte> bytes_;
};

// Both parts lie inside their blocks. They are good while this lives and the book stays as it is.
struct StoredScript {
    Bytes compiled, source;
    ResourceData compiledData, sourceData;

    bool hasCode() const { return compiled.size() > 1; }
};

enum class WithSource : bool { No, Yes };

// Empty where the record has none.
Result<StoredScript> loadScript(OP record, ScriptPlace place, WithSource withSource = WithSource::No);
Result<StoredScript> scriptInSharedData(Bytes data);
ScriptPlace ownScriptOf(OP record);
constexpr ScriptPlace sharedScriptPlace{0, ScriptStorage::Shared};
std::optional<RESREF> sharedScriptOf(OP record);

// The stored id of the resource with the source of a script that is kept as records; 0: it has none.
Result<uint16_t> sourceRecordOf(ObjFile file, uint16_t scriptRecord);
Status linkSourceRecord(ObjFile file, uint16_t scriptRecord, uint16_t sourceRecord);
void releaseScriptRecord(ObjFile file, ResourceType type, uint16_t storedId);

// handlerlists.cpp: all that the block has, in its order.
Result<std::vector<Handler>> handlersIn(Bytes block);

// recovery.cpp
Result<GlobalBlock> copyToGlobal(Bytes bytes);

// code.cpp

// With the code that runs. What was made elsewhere could do what no text can, so that of a book that isn't trusted is
// made anew of its text; without one there is none. It is good until the next handler is looked for.
Result<StoredScript> loadScriptToRun(VALUE object, OP record, ScriptPlace place);

// The first instruction of a checked copy of the book's handler, whose header stands in front of it.
Result<Addr32> runnableCode(Bytes handler, const BookEntry* book);

// One more copy for somebody who changes it. It runs with the rights of the book's scripts.
Result<GlobalBlock> copyToRun(Bytes handler, const BookEntry* book);

// breakpoints.cpp

// The copy with breaks in which the handler is to run; 0: it has none.
Addr32 codeWithBreaks(VALUE owner, const std::optional<RESREF>& sharedScript, uint16_t sourceStart);
void forgetBreaksOfOwnScript(OP owner);
void forgetBreaksOfSharedScript(const RESREF& script);
void forgetBreaksOfBook(ObjFile file);

// cache.cpp

struct HandlerAnswer {
    Reference owner;  // none: nobody answers
    Addr32 code = 0;
    HandlerKind kind = HandlerInHierarchy;
    uint16_t index = 0, sourceStart = 0, sourceLength = 0;

    ObjectClass levelClass{}, layerClass{};
    OH levelRecord = 0;
    uint32_t layerId = 0;

    bool hasListeners = false;  // on a layer that the search has reached
};

// Good until the next call of either.
const HandlerAnswer* findCachedAnswer(const MSGPACKET& question);
void cacheAnswer(const MSGPACKET& question, HandlerAnswer answer);

// widgetlists.cpp: who on this layer, and on the background of a page, wants to hear of the message.
// Null: nobody.
Result<std::unique_ptr<NotificationRecord>> findListeners(VALUE layer, const MSGPACKET& message);

}
