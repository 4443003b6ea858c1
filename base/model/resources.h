// The resources of a book: bitmaps, icons, menus, fonts, clips, shared scripts. Each
// has an id within its type, and counts who uses it. Records keep the id + 1, the
// stored id, so that 0 is none.
//
// A `book` is the handle of a loaded book, a `file` the number of its object file.
// Who takes a status sets it to 0 first; the result counts only while it is still 0.
//
// Read next: resourcedata.h (what the data look like), and in base/display/ resourcerequests.h
// (files and filters), resourceproperties.h, resourcetransfer.h (between books).
// The bodies lie in base/display/resourcemanager/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"

namespace base {

struct RESREMAP;

enum class ResourceType : uint16_t {
    Cursor,
    Bitmap,
    Icon,
    Menu,
    Dialog,
    String,
    FontDirectory,
    Font,
    Accelerator,
    Script,
    ScriptText,
    FieldText,
    RecordFieldText,
    FontTable,
    Palette,
    Sound,
    Clip,
    Score,
    User,
    SharedScript,
};
constexpr int resourceTypeCount = 20;

// A resource outside of records: the argument of properties like Icon and SharedScript. All 0: none.
struct RESREF {
    ResourceType type{};
    uint16_t id = 0;
    uint16_t book = 0;
    HGLOBAL data = 0;  // of a clip that is no record of a book
};

// A resource as a record holds it, when its type isn't known beforehand.
struct StoredResourceRef {
    Stored<ResourceType> type;
    Stored<uint16_t> storedId;
    uint8_t unused[6];
};
static_assert(liesInPlace<StoredResourceRef>(10));

// How a backdrop, a button or a text holds a picture that it draws.
struct RESSLOT {
    Stored<uint16_t> own;
    Stored<uint32_t> held;  // names what is locked. 0 in a book: it is a copy of the slot that gets locked
    Stored<ResourceType> type;
    Stored<int16_t> width, height;  // page units, once they were asked for
    Stored<uint16_t> ownFlags;
    Stored<uint16_t> changeCount;  // the resource's, when it was last looked at
    Stored<uint16_t> storedId;
};
static_assert(liesInPlace<RESSLOT>(18));

// Who wants a picture, and in what size.
struct ResourceHolder {
    const void* owner = nullptr;    // the layer, which shares one bitmap among all that it holds
    int16_t width = 0, height = 0;  // page units; 0: its own
    bool exact = false;
};

// What a slot has locked.
struct LockedPicture {
    RESREF resource;
    HANDLE image = 0;  // a bitmap, icon, cursor or palette
    HBITMAP mask = 0;  // of a bitmap with a chroma key
    SIZE pixels;       // of a bitmap
    SIZE sizeTwips;    // ... which may be more than a slot can tell
};

// What a new resource is made from, and what the source is then.
enum class ResourceSource : uint16_t {
    OtherBook,    // RESREF*
    BlockOrFile,  // ResourceDataSource*
    Stock,        // the number of one that comes with the system
    Converted,    // ResourceConversion*
    Empty,
};
// How a resource is named, and what the key is then: its id, a text, a number from 0. The last is for
// VALUEnewRESOURCE alone: the address of a RESREF.
enum class ResourceBy : uint16_t { Id = 0, Name = 1, Position = 2, Record = 3 };

// An answer of 0 ends the enumeration. The reference is noValue unless it was asked for.
using ResMgrEnumCallback = int (*)(const RESREF* resource, void* user, VALUE book);

#pragma GCC visibility push(default)

// False, and an empty reference, for the stored id 0.
bool ResMgrMakeRef(ObjFile file, ResourceType type, uint16_t storedId, RESREF* out);
void ResMgrAddRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId);
void ResMgrReleaseRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId, int deleteWhenUnused);
// The same; gives up the one that is held, and puts the new one in its place.
Result<void> ResMgrAssignRef(ObjFile file, StoredResourceRef* held, ResourceType type, int forceCopy,
                             const RESREF* source);

// Nobody uses the new resource yet. The name may be null; a copy from another book keeps its own. A clip from
// a block or a file is not added: its data come back in *out.
int ResMgrAddResource(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name,
                      ResourceSource kind, ARG source);
// The drawing objects that were made of the book's resources are handed out no more: those of all, of one
// type, or of one resource.
void ResMgrFlushGDICache(ObjFile file, std::optional<ResourceType> type = {}, uint16_t storedId = 0);
// When the last instance has gone.
void ResMgrShutdownTypes();

// A resource that holds these bytes, and that nobody uses yet. Answers its id.
Result<uint16_t> IconResNew(ObjFile file, ResourceType type, const char* name, uint32_t size, const void* data);
// The data where they lie, a block of just their size, with the segment locked until ObjUnlock. Null when they are too
// large for a segment.
Result<OP> ResMgrLockRecord(ObjFile file, ResourceType type, uint16_t storedId);
// Opens the book again if it was closed.
ObjFile ResMgrOpenBookFile(STATUS* status, uint16_t book);
// The block stays the caller's.
void ResMgrReplaceData(STATUS* status, const RESREF* resource, HGLOBAL data);

// What the commands of scripts do; the first is short for what base/display/resourcerequests.h offers.
Result<RESREF> importResourceFile(uint16_t book, ResourceType type, const char* name, const char* path);
// Into another book. Answers the id there.
uint16_t ResMgrCopy(STATUS* status, uint16_t book, const RESREF* source);
void ResMgrDelete(STATUS* status, const RESREF* resource);
// A shared script still runs afterwards, but can't be read.
Result<void> dropScriptSource(const RESREF* script);

Result<void> ResMgrLookup(uint16_t book, RESREF* out, ResourceType type, ResourceBy by, ARG key);
// The number of calls made.
int ResMgrEnum(STATUS* status, ResourceType type, uint16_t book, ResMgrEnumCallback callback, void* user,
               int withBookReference);
// 1 when it has one. It is cut to the buffer.
int ResMgrGetName(STATUS* status, char* name, uint32_t size, ResourceType type, uint16_t id, uint16_t book);
// A new global block with a copy of its data. With book 0: of the stock resource of that number.
HGLOBAL ResMgrExtract(STATUS* status, ResourceType type, uint16_t id, uint16_t book);
// Of a bitmap, icon or cursor, in pixels.
Result<SIZE> sizeOfPictureResource(const RESREF* resource);
// How often its data have been replaced.
Result<uint16_t> changeCountOfResource(const RESREF* resource);
// A new icon, cursor, bitmap or palette.
HANDLE ResMgrExtractGDI(STATUS* status, ResourceType type, uint16_t id, uint16_t book);

// Makes the slot's picture ready for drawing, until it is unlocked. With measure, the slot gets its size.
Result<void> ResMgrLockObjectGDI(ObjFile file, RESSLOT* slot, const ResourceHolder* holder, int measure);
Result<void> ResMgrUnlockObjectGDI(ObjFile file, RESSLOT* slot);
// Null when the slot has nothing locked.
const LockedPicture* lockedPicture(const RESSLOT* slot);
// Of a bitmap that it has answered: as it looks in a smaller size, until another one is wanted. 0 without room for
// that.
HBITMAP smallerImage(const RESSLOT* slot, SIZE pixels);

// The stored id, counted as a use, of the target's copy of another book's resource. The table, if there is one,
// remembers the copies.
uint16_t ResMgrRemapRef(STATUS* status, ObjFile target, RESREMAP* table, const RESREF* source);

// A new global block that describes the fonts which a book carries; 0 when it has none.
Result<void> BookFontResourceList(HGLOBAL* list, uint16_t book);

#pragma GCC visibility pop

}
