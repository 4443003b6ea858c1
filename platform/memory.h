// Memory that 4 bytes can name, and the heaps that lie in it.
//
// One region of 4 GiB starts on a 4 GiB boundary, so the lower half of a
// pointer into it is its Addr32. It is handed out in slots of 64 KB: the upper
// half of an Addr32 names the slot, the lower half a byte in it.
#pragma once

#include "platform/types.h"

#include <cstddef>
#include <optional>

namespace platform {

constexpr uint32_t slotBytes = 65536;

#pragma GCC visibility push(default)

// A run of whole slots, zeroed. The handle is the first slot's number; 0: no
// room. Numbers that were freed are given out last.
uint16_t SlotAlloc(size_t bytes);
// Keeps the contents and answers the handle. Up to 64 KB it never moves; a
// longer run moves when the slots behind it are taken, and has a new handle
// then. 0: no room, and nothing has changed.
uint16_t SlotResize(uint16_t slot, size_t bytes);
void SlotFree(uint16_t slot);
// Bytes asked for; 0 for a number that is no handle.
size_t SlotSize(uint16_t slot);
void* SlotAddress(uint16_t slot);

// Start of the region. PtrOf and AddrOf are for callers who know that they have
// a place in it; what comes from a file or a script goes through InRegion first.
extern std::byte* const regionBase;

// Whether these bytes lie inside one run of slots that is handed out.
bool InRegion(Addr32 address, size_t bytes);
// The text at an address, when a NUL follows within the limit.
std::optional<std::string_view> TextAt(Addr32 address, size_t limit);

#pragma GCC visibility pop

inline Addr32 AddrOf(const void* pointer)
{
    return Addr32(reinterpret_cast<uintptr_t>(pointer));
}

inline void* PtrOf(Addr32 address)
{
    return address ? regionBase + address : nullptr;
}

}
