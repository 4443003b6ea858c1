// The heap of a segment, for those who look at many of its records or want to know how it is.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

#include <span>

namespace base {

// What a check of a whole book wants to be asked and told. Each may be null.
struct NearCensus {
    void* context = nullptr;
    bool (*isClass)(void* context, uint16_t classNumber) = nullptr;
    void (*report)(void* context, OP record, const char* what, uint32_t value) = nullptr;
};

constexpr uint32_t nearRepairsSize = 1 << 16;

#pragma GCC visibility push(default)

// All of the record that a handle names, in one step; null when there is none. Good until another one is made,
// resized or freed.
std::span<std::byte> recordOfNearHandle(OP anyOfSegment, uint16_t handle);

// The largest room that is free in a row or could be added, in per cent of what a
// segment can have. Only the segment's number counts.
Result<uint32_t> ObjSegNearHeapFree(ObjFile file, OH segment);

// Damaged unless the heap is sound and the record is there with at least that size.
// Looks no further than the record, unless told to walk all of it.
// nearRepairsSize puts a size right that the heap can't have.
Result<void> ObjNearCheck(OP record, uint32_t minimumSize, int walkAll, uint32_t flags, const NearCensus* census);

#pragma GCC visibility pop

}
