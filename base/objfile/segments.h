// Segments of open books while they are in memory.
//
// 64 KB of the address region belong to each, from `memory` on:
//
//      0   unused
//      6   number of the segment; the stored image begins here
//      8   arena: the heap that holds the records
//
// The 16 bits in front of a record are its class. Records that have outgrown the
// arena lie in further blocks (banks) and are named by handles.
//
// Who does what: an ObjSegment knows what is inside (segments.cpp). Its file brings
// it into memory, counts its locks and writes it (loading.cpp, save.cpp); what a
// segment needs from there stands at the end of this header.
#pragma once

#include "base/objfile/format.h"
#include "base/objfile/inner/arena.h"
#include "base/objfile/objfile.h"
#include "platform/memory.h"

#include <memory>
#include <optional>
#include <span>

namespace base {

struct ObjFileRecord;
struct SegmentSlot;
struct SegmentTables;  // banks and handles; most segments have none

constexpr uint32_t arenaAtMost = 0xFFF8;
constexpr uint32_t recordHead = 4;  // of a block in the arena: link and class

// Bytes in a file, read or written one piece after the other.
class FileRun {
public:
    FileRun(BookLocatorReader& file, uint32_t position) : file_(file), position_(position) {}

    Result<void> read(void* to, uint32_t count);
    Result<void> write(const void* from, uint32_t count);
    uint32_t position() const { return position_; }

private:
    BookLocatorReader& file_;
    uint32_t position_;
};

struct ObjSegment {
    // Each access to a record reads these: they share a cache line. The file sets
    // all but `end`.
    std::byte* memory = nullptr;  // never moves
    uint32_t end = 0;             // of the arena; 0: nothing in it yet
    uint8_t lockCount = 0;
    bool hasTables = false;
    SegmentSlot* slot = nullptr;  // null: given up while somebody held a lock
    ObjFileRecord* file = nullptr;

    ObjSegment();
    ~ObjSegment();  // frees the banks
    ObjSegment(const ObjSegment&) = delete;
    ObjSegment& operator=(const ObjSegment&) = delete;

    // Life. The memory is there, all 64 KB of it.

    // Stored size of a new segment with a principal record of that size; TooLarge when there can be none.
    static Result<uint32_t> imageBytesFor(uint32_t recordSize);
    // Number, arena and principal record.
    Result<void> create(uint16_t number, uint32_t imageBytes, uint16_t classNumber, uint32_t recordSize);
    // The image has been read from a file. Checks all of it that later steps rely
    // on: Damaged when it can't be trusted.
    Result<void> open(uint32_t imageBytes);
    // The tables that follow the image in a file.
    Result<void> readTables(FileRun& from);
    // Image and tables, without what freed records have left behind.
    Result<void> write(FileRun& to) const;

    uint16_t number() const { return loadNumber<uint16_t>(memory + imageStart); }
    uint16_t mainClass() const;  // 0 when the principal record is gone
    uint32_t imageBytes() const { return end - imageStart; }
    uint32_t tableBytes() const;  // with the banks' contents; 0 without tables
    bool isEmpty() const;         // no record is left
    // Whether a record begins there: offsets in books may be anything.
    bool hasRecord(uint32_t nearOffset) const
    {
        return nearOffset >= principalRecord && starts.has(nearOffset - recordHead);
    }

    // Records by offset, in the arena. A bad offset is Damaged, no room TooLarge.
    // They mark the segment as changed.

    Result<uint16_t> newRecord(uint16_t classNumber, uint32_t size);
    Result<uint16_t> resizeRecord(uint16_t nearOffset, uint32_t size);
    Result<void> freeRecord(uint16_t nearOffset);
    // Bytes from there to the end of the record that holds this place, in the arena
    // or in a bank; 0 when none does.
    uint32_t bytesFrom(const void* place) const;

    // The heap that a place belongs to: the segment's own, or that of a bank.
    struct Heap {
        Arena arena;
        uint32_t end;
        uint32_t headBytes;  // of a record: what stands in front of its data
    };
    std::optional<Heap> heapOf(const void* place) const;

    // Records by handle

    Result<uint16_t> newHandle(uint16_t classNumber, uint32_t size);
    Result<void> resizeHandle(uint16_t handle, uint32_t size);
    // False: the record's class keeps it.
    Result<bool> freeHandle(uint16_t handle);
    OP handleAddress(uint16_t handle) const;               // null: there is none
    std::span<std::byte> recordOf(uint16_t handle) const;  // the same with its size, but not for the principal record
    // Bytes of the handle tables as ObjSegSize tells them.
    uint32_t handleTableBytes() const;

    // Image, banks and handles into a new, empty segment; its number stays.
    Result<void> copyTo(ObjSegment& target) const;

    // Whether much is lost between the records of banks, and what helps. Records
    // move: nobody may hold a lock.
    bool needsCompaction() const;
    Result<void> compactBanks();

    uint64_t toldAt = 0;  // bookChanges.ofStructure when its layer and book last heard of a change in it
    std::unique_ptr<SegmentTables> tables;
    mutable BlockStarts starts;  // belongs to the contents, as `memory` does
    Arena arena() const { return {memory, starts}; }
};

// The segment that owns each 64 KB of the address region, banks included.
extern ObjSegment* segmentOfSlot[65536];
inline uint16_t slotOf(const void* memory) { return uint16_t(AddrOf(memory) >> 16); }

// Null for a pointer that isn't into a segment.
inline ObjSegment* segmentOf(const void* place)
{
    const uintptr_t slot = (reinterpret_cast<uintptr_t>(place) - reinterpret_cast<uintptr_t>(regionBase)) >> 16;
    return slot < 65536 ? segmentOfSlot[slot] : nullptr;
}

// What a segment asks of its file.

// Before banks or tables grow: whether the book can still hold that much more.
Result<void> reserveInBook(ObjSegment& segment, uint32_t moreBytes);
void markChanged(ObjSegment& segment);
// Asks the class of a record that is about to go.
Result<bool> mayFree(OP record);

}
