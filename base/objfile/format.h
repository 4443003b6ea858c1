// How a book is stored: the records of the file, and the checks that each must
// pass before anybody relies on it.
//
// A file begins with a header (behind a small program, when the book is saved as
// one). It names the directory's root, the list of free space and the pages of
// huge data; those name everything else. Positions count from the start of the
// physical file; 0 is none.
//
//     header -> root -> level 1 -> level 2 -> leaf -> segment
//
// The digits of a segment's number choose the way down, the lowest one first:
// segment 0x4321 is entry 4 of a leaf that lies below entries 1, 2 and 3.
#pragma once

#include "common/locator/locator.h"
#include "common/records.h"

#include <array>

namespace base {

constexpr uint32_t currentBookType = 0x09000001;

// Places in ObjFileHeader::longs, as ObjGetHdrLong and ObjSetHdrLong count them.
enum HeaderLong : uint16_t {
    HDR_CODE_PAGE = 0,       // 16 bits: of all texts. 0: as the settings of the reader's machine say
    HDR_BOOK = 16,           // handle of the book record
    HDR_ROOTS = 20,          // 32 handles, the tables of the resource manager
    HDR_PARTS = 222,         // 16 bits: the book is cut into parts of that many KB
    HDR_FLAGS = 224,         // BookFlags
    HDR_SAVED_AT = 228,      // ticks
    HDR_CACHE_LENGTH = 232,  // what lies before this position may be cached
    HDR_CLASS_TABLE = 236,   // handle of the class table
    HDR_DIRECTORY = 240,     // 16 bits: last way through the directory when the file was made
};
static_assert(HDR_CODE_PAGE + 8 == codePagePlace);
constexpr uint16_t lastHeaderLong = 238;
constexpr int rootRecords = 32;

enum BookFlags : uint32_t {
    BOOK_CACHE_KIND = 0xF,
    BOOK_CACHE_TYPE = 0xF0,
    BOOK_OLD_ELSEWHERE = 1 << 13,  // only while a save runs: its way back lies among the files of whoever saves
    BOOK_OPEN_READ_ONLY = 1 << 14,
    BOOK_SAVE_OPTION = 1 << 15,
    BOOK_FLAGS_UNKNOWN = 0x7FFF0000,  // nobody sets them: not a book, or damaged
    BOOK_SAVE_RUNS = 0x80000000,      // a save has begun and not ended
    BOOK_SAVE_MARKS = BOOK_OLD_ELSEWHERE | BOOK_SAVE_RUNS,
};

struct ObjFileHeader {
    uint32_t magic = bookMagic;
    uint32_t type = 0;
    std::array<uint8_t, 242> longs = {};
    uint16_t hugeSize = 0;  // first page of huge data; 0: none
    uint32_t hugePos = 0;
    uint32_t freePos = 0;  // list of free space
    uint16_t freeSize = 0;
    uint32_t rootPos = 0;  // root of the directory
    uint16_t segments = 0;
    uint16_t full = 0;  // bit 0: no segment can be added

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.magic, h.type, h.longs);
        bytes.unused(6);
        bytes.fields(h.hugeSize);
        bytes.unused(2);
        bytes.fields(h.hugePos, h.freePos, h.freeSize, h.rootPos, h.segments, h.full);
    }

    template<class T = uint32_t> T number(uint16_t index) const { return loadNumber<T>(&longs[index]); }
    template<class T = uint32_t> void setNumber(uint16_t index, std::type_identity_t<T> value)
    {
        storeNumber<T>(&longs[index], value);
    }
    bool isBook() const { return magic == bookMagic && !(number(HDR_FLAGS) & BOOK_FLAGS_UNKNOWN); }
};
constexpr uint32_t headerBytes = 278;
static_assert(storedSize<ObjFileHeader>() == headerBytes);

// Counted in 64 bits: a damaged position must not wrap round to a good one.
constexpr bool liesWithin(uint64_t fileSize, uint64_t position, uint64_t size) { return position + size <= fileSize; }

// Flags of stored entries. All others have a meaning only while a book is open.
constexpr uint16_t storedSmall = 4;             // always set for blocks of the directory
constexpr uint16_t storedWithTables = 1 << 14;  // a segment's banks and handles follow it
constexpr uint16_t storedUnreadable = 1 << 15;

constexpr int entriesOfBlock = 16;

// A block of the directory, as the block above it knows it.
struct DirEntry {
    uint32_t bookPos = 0;  // 0: none
    uint16_t flags = storedSmall;
    uint16_t headBytes = 8;
    uint16_t storedSize = 0;
    uint16_t segments = 0;  // below this block
    uint16_t full = 0;      // bit 0: no entry is free below it

    static constexpr void layout(auto& bytes, auto& e)
    {
        bytes.fields(e.bookPos);
        bytes.unused(4);  // places of the temporary file and of memory
        bytes.fields(e.flags, e.headBytes, e.storedSize);
        bytes.unused(2);
        bytes.fields(e.segments, e.full);
    }
};
static_assert(storedSize<DirEntry>() == 20);
constexpr uint16_t nodeBytes = 16 * 20;

// Bytes of a directory as it is written into a new file: all blocks on the way
// named by HDR_DIRECTORY and before it, level by level.
constexpr uint32_t directoryBytes(uint16_t lastWay)
{
    const uint32_t one = lastWay & 15, two = 16 * one + (lastWay >> 4 & 15), three = 16 * two + (lastWay >> 8 & 15);
    return 320 * (1 + (one + 1) + (two + 1)) + 384 * (three + 1);
}

// Where a segment lies.
struct SegmentEntry {
    uint32_t bookPos = 0;  // 0: none
    uint16_t flags = 0;    // storedWithTables
    uint16_t headBytes = 6;
    uint16_t storedSize = 0;  // without its tables; 0 stands for 65536
    uint16_t number = 0;
    uint16_t mainClass = 0;  // of its principal record

    static constexpr void layout(auto& bytes, auto& e)
    {
        bytes.fields(e.bookPos);
        bytes.unused(4);
        bytes.fields(e.flags, e.headBytes, e.storedSize);
        bytes.unused(6);
        bytes.fields(e.number, e.mainClass);
    }

    uint32_t size() const { return storedSize ? storedSize : 65536; }
};
static_assert(storedSize<SegmentEntry>() == 24);
constexpr uint16_t leafBytes = 16 * 24;

// Data too large for a segment, named by (entry + 1) | page << 12.
struct HugeDataEntry {
    // In the size while a book is open: the newest copy is in the temporary file.
    static constexpr uint32_t inTemporary = 0x80000000;

    uint32_t size = 0;     // 0: free
    uint32_t tempPos = 0;  // of no use to the next run
    uint32_t bookPos = 0;

    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.size, e.tempPos, e.bookPos); }

    uint32_t bytes() const { return size & ~inTemporary; }
    bool isInTemporary() const { return size & inTemporary; }
};
static_assert(storedSize<HugeDataEntry>() == 12);

struct HugePageHeader {
    uint16_t number = 0;
    uint32_t nextPos = 0;  // 0: the last page
    uint16_t nextSize = 0;
    uint16_t capacity = 0;
    uint16_t used = 0;

    static constexpr void layout(auto& bytes, auto& p)
    {
        bytes.fields(p.number, p.nextPos, p.nextSize, p.capacity, p.used);
    }

    bool isSound(uint32_t storedBytes, uint16_t expected) const;
};
static_assert(storedSize<HugePageHeader>() == 12);
constexpr uint16_t hugePages = 16, hugePageStep = 8, hugePageEntries = 4088;

inline bool HugePageHeader::isSound(uint32_t storedBytes, uint16_t expected) const
{
    return number == expected && number < hugePages && capacity >= hugePageStep && capacity <= hugePageEntries
        && capacity % hugePageStep == 0 && used <= capacity && storedBytes == 12u + 12u * capacity;
}

// Free space: sorted, never touching; the last one has no end.
struct Extent {
    uint32_t position = 0;
    uint32_t length = 0;  // of the last one 2^32 - position

    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.position, e.length); }
    friend bool operator==(const Extent&, const Extent&) = default;
};

struct FreeListHeader {
    uint16_t count = 0;
    uint16_t room = 0;  // further entries that the block has space for

    static constexpr void layout(auto& bytes, auto& h) { bytes.fields(h.count, h.room); }
};
constexpr uint16_t freeListEntries = 4091;

// Inside a segment, places count from its 64 KB in memory. What is stored begins
// with the segment's number.
constexpr uint16_t imageStart = 6, arenaStart = 8, principalRecord = 20;

}
