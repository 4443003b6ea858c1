// Records of a segment beyond its own 64 KB, and the handles that name them.
//
// A bank is further memory of the segment, laid out like the first 64 KB. It holds
// an arena with many records, or a single large one. In front of a record stand its
// handle and its class. Handle 0 is the principal record; it lies in no bank.
//
// Stored behind the segment's image:
//
//      u16 1, u16 banks, for each: u16 0, u16 6, u32 bytes, u32 0
//      the bytes of each bank, from its segment number on
//      u16 1, u16 states, for each: u16 state, u16 0         first that of the image
//      u16 handles, for each: u16 bank, u16 offset, u32 0
#pragma once

#include "base/objfile/segments.h"

#include <vector>

namespace base {

enum class BankState : uint16_t { None, Heap, Single };

struct Bank {
    std::byte* memory = nullptr;  // null: free
    uint32_t bytes = 0;           // stored
    BankState state = BankState::None;
    std::unique_ptr<BlockStarts> starts;  // of a heap

    Arena arena() const { return {memory, *starts}; }
};

constexpr uint16_t noBank = 0xFFFF;

struct RecordHandle {
    uint16_t bank = noBank;  // noBank: the handle is free
    uint16_t offset = 0;     // of the data
};

struct SegmentTables {
    explicit SegmentTables(ObjSegment& segment) : owner(segment) {}
    ~SegmentTables();
    SegmentTables(const SegmentTables&) = delete;
    SegmentTables& operator=(const SegmentTables&) = delete;

    ObjSegment& owner;
    std::vector<Bank> banks = std::vector<Bank>(1);  // by number; 0 stands for the segment's own memory
    std::vector<RecordHandle> handles;               // none, or that of the principal record first
    size_t lowestFree = 1;                           // no handle below is free
    bool isCompacting = false;                       // only banks in good shape take records
};

}
