// The resources of a book: bitmaps, icons, menus, fonts, clips, shared scripts. Each
// has an id within its type, and counts who uses it. Records keep the id + 1, the
// stored id, so that 0 is none.
//
// A `book` is the handle of a loaded book, a `file` the number of its object file.
// Each function sets *status to 0 first; its result counts only while it is still 0.
#pragma once

#include "base/objfile/objfile.h"
#include "common/stored.h"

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
    uint8_t unused[4];  // the handles to draw with are kept outside of the book
    Stored<ResourceType> type;
    Stored<int16_t> width, height;  // page units, once they were asked for
    Stored<uint16_t> ownFlags;
    Stored<uint16_t> changeCount;  // the resource's, when it was last looked at
    Stored<uint16_t> storedId;
};
static_assert(liesInPlace<RESSLOT>(18));

// Who wants a picture, and in what size.
struct RESHOLDER {
    const void* owner = nullptr;    // the layer, which shares one bitmap among all that it holds
    int16_t width = 0, height = 0;  // page units; 0: its own
    bool exact = false;
};

struct RESREMAP;

// What a new resource is made from.
enum class ResourceSource : uint16_t { OtherBook, BlockOrFile, Handle, Converted, Filter };
// How a resource is named, and what the key is then: its id, a text, a number from 0. The last is for
// VALUEnewRESOURCE alone: the address of a RESREF.
enum class ResourceBy : uint16_t { Id = 0, Name = 1, Position = 2, Record = 3 };

// An answer of 0 ends the enumeration. The reference is noValue unless it was asked for.
using ResMgrEnumCallback = int (*)(const RESREF* resource, void* user, VALUE book);

#pragma GCC visibility push(default)

// 0, and an empty reference, for the stored id 0.
int ResMgrMakeRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId, RESREF* out);
void ResMgrAddRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId);
void ResMgrReleaseRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId, int deleteWhenUnused);
// Counts a use of the source (null: none), which is copied first when it lies in another book or that is
// forced, gives up the one that is held, and puts the new one in its place.
int ResMgrAssignRef(STATUS* status, ObjFile file, StoredResourceRef* held, ResourceType type, int forceCopy,
                    const RESREF* source);

// Nobody uses the new resource yet. The name may be null.
int ResMgrAddResource(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name,
                      ResourceSource kind, ARG source);
// A new global block.
HGLOBAL ResMgrExtractData(STATUS* status, ResourceType type, uint16_t id, uint16_t book);
// Forgets the drawing objects that were made from the book's resources.
void ResMgrFlushGDICache(ObjFile file);
// When the last instance has gone.
void ResMgrShutdownTypes();

// A resource that holds these bytes, and that nobody uses yet. Answers its id.
uint16_t IconResNew(STATUS* status, ObjFile file, ResourceType type, const char* name, uint32_t size, const void* data);
// The data where it lies, a block of just its size, with the segment locked until ObjUnlock. Null without a
// status for data that is too large for a segment.
OP ResMgrLockRecord(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId);
// The block stays the caller's.
void ResMgrReplaceData(STATUS* status, const RESREF* resource, HGLOBAL data);

// What the commands of scripts do.
void ResMgrImportFile(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name,
                      const char* path);
void ResMgrReplaceFromFile(STATUS* status, const RESREF* resource, const char* path);
// The name may be empty. The mode tells how many colours a picture gets.
void ResMgrExportFile(STATUS* status, const RESREF* resource, const char* name, const char* path, int interlaced,
                      uint16_t mode);
// Into another book. Answers the id there.
uint16_t ResMgrCopy(STATUS* status, uint16_t book, const RESREF* source, const char* name);
void ResMgrDelete(STATUS* status, const RESREF* resource);
// A shared script still runs afterwards, but can't be read.
void ResMgrDropScriptSource(STATUS* status, const RESREF* script);

int ResMgrLookup(STATUS* status, uint16_t book, RESREF* out, ResourceType type, ResourceBy by, ARG key);
// The number of calls made.
int ResMgrEnum(STATUS* status, ResourceType type, uint16_t book, ResMgrEnumCallback callback, void* user,
               int withBookReference);
int ResMgrGetName(STATUS* status, char* name, uint32_t size, ResourceType type, uint16_t id, uint16_t book);
// A new global block with a copy of its data.
HGLOBAL ResMgrExtract(STATUS* status, ResourceType type, uint16_t id, uint16_t book);
// Of a bitmap, icon or cursor, in pixels.
SIZE ResMgrPictureSize(STATUS* status, const RESREF* resource);
// How often its data have been replaced.
uint16_t ResMgrChangeCount(STATUS* status, const RESREF* resource);
// A new icon, cursor, bitmap, menu or palette.
HANDLE ResMgrExtractGDI(STATUS* status, ResourceType type, uint16_t id, uint16_t book);

// Makes the slot's picture ready for drawing, until it is unlocked. With measure, the slot gets its size.
int ResMgrLockObjectGDI(STATUS* status, ObjFile file, RESSLOT* slot, const RESHOLDER* holder, int measure);
void ResMgrUnlockObjectGDI(STATUS* status, ObjFile file, RESSLOT* slot);

// The stored id, counted as a use, of the target's copy of another book's resource. The table remembers the copies.
uint16_t ResMgrRemapRef(STATUS* status, ObjFile target, RESREMAP* table, const RESREF* source);

// A new global block that describes the fonts which a book carries; 0 when it has none.
int BookFontResourceList(STATUS* status, HGLOBAL* list, uint16_t book);

#pragma GCC visibility pop
