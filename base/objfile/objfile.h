// Books as files: segments of up to 64 KB that hold records, huge data beside
// them, and a temporary file that keeps what isn't saved yet.
//
// A record has a handle (OH) that is good for ever, and a pointer (OP) while its
// segment is locked. Near offsets name records within one segment.
//
// Functions with a status byte set it to 0 first; their result counts only while it
// is still 0. What a book's segment looks like: segments.h; how files are
// read and written: streams.h; the stored form: format.h.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <cstddef>
#include <span>
#include <string>

struct DOWNLOADCONTEXT;

namespace base {

struct ObjSegment;  // a segment in memory
struct ObjFileStream;

// An open book. Numbers of closed books are not soon used again.
using ObjFile = uint16_t;

enum ObjFileStateBits : uint16_t {
    OBJ_DIRTY = 1,  // changed since the last save
    OBJ_READ_ONLY = 2,
    OBJ_NEW = 4,     // never saved: lives only in the temporary file
    OBJ_SHARED = 8,  // opened more than once; the count stands in bits 8 to 15
};

constexpr uint16_t noNearHandle = 0xFFFF;

// What the classes of records have a say in. The store core sets it when it
// starts; without it records may be freed and segments stay as they are.
struct ObjStoreHooks {
    // Slot 0 sends a message, slot 2 sets a property.
    ARG (*send)(STATUS* status, int slot, OP record, int number, ARG one, ARG two) = nullptr;
    // Before a changed segment is saved. True: it was rebuilt with less waste.
    Result<bool> (*compact)(ObjSegment* segment) = nullptr;
    // Around the save of a book that closes.
    Result<void> (*reloadClassTable)(ObjFile file) = nullptr;
    void (*unlinkClassTable)(ObjFile file) = nullptr;
    // Whether compiled handlers in this memory are in use.
    bool (*isRead)(const void* segmentMemory) = nullptr;
    void (*memoryIsShort)() = nullptr;
    // Whether a book may be saved in its place now. One that is opened while it may not is only read until then.
    bool (*mayBeSaved)(const char* path) = [](const char*) { return true; };
};

#pragma GCC visibility push(default)

// Starts the layer. Segments whose principal record has one of these classes are
// the last to leave memory. Nonzero when it has started.
int ObjInit(STATUS* status, uint16_t count, const uint16_t* preferredClasses);
void setStoreHooks(const ObjStoreHooks& hooks);

// Files. The type is a number in the header; currentBookType in format.h.

// A book that is open already is opened once more and has the same handle.
ObjFile ObjFileOpen(STATUS* status, uint32_t type, const char* path, const char* url);
Result<ObjFile> ObjFileNewTemp(uint32_t type);
// Saves first, unless told to discard. When that fails the file stays open.
ObjFile ObjFileClose(STATUS* status, ObjFile file, int discard);
// In place. Whatever fails, the old book or the new one is on the disk, whole.
// TargetIsOpen: others have replaced or changed it; it can still be saved as another.
Result<void> ObjFileSave(ObjFile file, HWND progress, int flag);
// A copy under another name; the open book stays bound to its own file. The
// target is replaced when the copy is complete. Stub kinds and icons: stubs.h.
Result<void> ObjFileSaveAs(ObjFile file, const char* path, int overwrite, int compact, uint32_t type, HWND progress,
                           int checkLevel, int stubKind, std::span<const std::byte> icon = {});
void ObjFileCOPY(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel);
void ObjFileCopy(STATUS* status, ObjFile file, const char* path, int overwrite, int compact, uint32_t type,
                 int checkLevel);

// Of the file on the disk; the second asks a book that is open first.
uint32_t ObjFileType(STATUS* status, const char* path);
uint32_t ObjBookVersion(STATUS* status, const char* path);

// What the book's files hold together, saved or not. In a damaged book parts may lie over each other: whoever goes
// through all of them needn't go on when they have been longer than that.
Result<uint64_t> bytesOfBook(ObjFile file);

Result<uint16_t> ObjGetFileState(ObjFile file);
// The same for those who may save: a book that was opened to be read isn't read-only any more once nothing is in the
// way.
Result<uint16_t> stateToSave(ObjFile file);
Result<void> ObjClearFileDirty(ObjFile file);
Result<void> ObjSetFileType(ObjFile file, uint32_t type);
// Length + 1. Status 18 for a new file or a short buffer.
Result<int> ObjGetFileName(ObjFile file, char* buffer, int size);
// Where it really lies: since it was opened, its name may have become a link to another. "" in a browser.
Result<std::string> realPathOfBook(ObjFile file);
// A path, "temporary" or "none"; stays valid while the file is open.
Result<const char*> ObjGetCacheFileName(ObjFile file);
// The version of a book that is saved as a program.
Result<void> ObjReadStubVersion(ObjFile file, uint16_t* major, uint16_t* second, uint16_t* third, uint16_t* minor);
Result<void> ObjWriteStubVersion(ObjFile file, uint16_t major, uint16_t second, uint16_t third, uint16_t minor);
Result<void> ObjGetDownloadContext(ObjFile file, DOWNLOADCONTEXT* context);
// Status 127: books have none.
Result<int> ObjGetFileVersionInfo(ObjFile file);
Result<int> ObjSetFileVersionInfo(ObjFile file);

// 32 bits of the header, at byte index + 8; HeaderLong in format.h names them.
uint32_t ObjGetHdrLong(STATUS* status, ObjFile file, uint16_t index);
// The old value.
Result<uint32_t> ObjSetHdrLong(ObjFile file, uint16_t index, uint32_t value);
Result<void*> ObjGetClassTable(ObjFile file);
Result<void> ObjSetClassTable(ObjFile file, void* table);
void* ObjClassTableFromPtr(OP record);

// Records. A lock holds the record's segment in memory until ObjUnlock, at most
// 255 at a time.

OP ObjLock(STATUS* status, ObjFile file, OH record);
OP ObjLockSeg(STATUS* status, ObjFile file, uint16_t segment);  // its principal record
OP ObjLockNear(STATUS* status, OP record, uint16_t nearOffset);
void ObjUnlock(STATUS* status, OP record);
int ObjGetSegLockCount(OP record);

ObjFile ObjGetFile(STATUS* status, OP record);
OH ObjOPtoOH(STATUS* status, OP record);
OH ObjOOtoOH(STATUS* status, OP anyOfSegment, uint16_t nearOffset);
OP ObjNearToOP(OP anyOfSegment, uint16_t nearOffset);  // null for offset 0
uint16_t ObjPrincipalOO(STATUS* status, OP anyOfSegment);
OP ObjPrincipalOP(OP anyOfSegment);

// Offset of a new, zeroed record in the segment of another. Other records stay
// where they are.
uint16_t ObjNewNear(STATUS* status, OP anyOfSegment, uint16_t classNumber, uint32_t size);
uint16_t ObjReallocNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset, uint32_t size);
// The record's class is asked first. Freeing the last record frees the segment.
int ObjFreeNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset);
int ObjFree(STATUS* status, ObjFile file, OH record);
uint32_t ObjNearSize(OP record);
// The class word in front of a record. 1 when it was that already.
int ObjSetNearTag(OP record, uint16_t classNumber);
// Marks a record's segment and file as changed, and tells the classes when asked.
OP ObjTouch(OP record, int notify);

// Records that may move and grow beyond 64 KB, named by handles of their segment.
Result<uint16_t> ObjNewNearHandle(OP anyOfSegment, uint16_t classNumber, uint32_t size);
Result<uint16_t> ObjReallocNearHandle(OP anyOfSegment, uint16_t handle, uint32_t size);
Result<int> ObjFreeNearHandle(OP anyOfSegment, uint16_t handle);
OP ObjNearHandleToOP(OP anyOfSegment, uint16_t handle);
Result<uint16_t> ObjCopyNearToHandle(OP anyOfSegment, uint16_t nearOffset, uint32_t size);
Result<uint16_t> ObjCopyHandleToNear(OP anyOfSegment, uint16_t handle, uint32_t size);

// Segments

// Handle of the principal record of a new segment.
OH ObjNewSeg(STATUS* status, ObjFile file, uint16_t classNumber, uint32_t size);
// Whoever holds a lock may still use the memory.
void ObjFreeSeg(STATUS* status, ObjFile file, OH record);
// Into a new segment of another file; the near offset stays.
Result<OH> ObjCopySeg(ObjFile from, OH record, ObjFile to);
bool ObjIsSegDirty(OP record);
// Bytes of its tables; 0 when it has no near handles.
uint32_t ObjSegSize(OP record);
Result<ObjSegment*> ObjSegOfOH(ObjFile file, OH record);
Result<ObjSegment*> ObjSegOfNumber(ObjFile file, uint16_t segment);
// Answers where the segment begins: ObjNearToOP makes pointers of it.
Result<OP> ObjSegLock(ObjSegment* segment);
// The last one frees a segment that was given up meanwhile.
Result<void> ObjSegUnlock(ObjSegment* segment);

// Huge data

Result<uint16_t> HugeNewData(ObjFile file, uint32_t size);
Result<uint32_t> HugePutData(ObjFile file, uint16_t id, const void* bytes, uint32_t count);
// Without a buffer: the size.
uint32_t HugeGetData(STATUS* status, ObjFile file, uint16_t id, void* buffer, uint32_t count);
Result<void> HugeFreeData(ObjFile file, uint16_t id);

#pragma GCC visibility pop

}
