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
// Whether they lie inside one live block of a heap, a global one for example.
bool InHeapBlock(Addr32 address, size_t bytes);
// The text at an address, when a NUL follows within the limit.
std::optional<std::string_view> TextAt(Addr32 address, size_t limit);

// Private heaps. Their blocks lie in the region and never move by themselves.
// A maximum of up to 65,536 bytes keeps the whole heap inside one slot: the
// distance between two of its blocks fits 16 bits and is a multiple of 16.
constexpr uint32_t HEAP_ZERO_MEMORY = 8;
constexpr uint32_t HEAP_REALLOC_IN_PLACE_ONLY = 0x10;
// 0: no memory. A maximum of 0 is none; the initial size is only a hint.
HANDLE HeapCreate(uint32_t flags, size_t initial, size_t maximum);
bool HeapDestroy(HANDLE heap);
void* HeapAlloc(HANDLE heap, uint32_t flags, size_t bytes);
// Null: no memory, and the old block is as it was. Zeroes the growth when asked.
void* HeapReAlloc(HANDLE heap, uint32_t flags, void* block, size_t bytes);
// False for what is no block of this heap, true for null.
bool HeapFree(HANDLE heap, uint32_t flags, void* block);
// Bytes asked for; size_t(-1) for what is no block of this heap.
size_t HeapSize(HANDLE heap, uint32_t flags, const void* block);
// Whether this is a block of the heap; for null, whether the heap is alive.
bool HeapValidate(HANDLE heap, uint32_t flags, const void* block);
// One for all libraries, which free each other's blocks.
HANDLE GetProcessHeap();

// Global blocks: a handle, and an address that stays while the block is locked.
// Blocks are never discarded or swapped.
constexpr uint32_t GMEM_FIXED = 0;
constexpr uint32_t GMEM_MOVEABLE = 2;
constexpr uint32_t GMEM_ZEROINIT = 0x40;
constexpr uint32_t GMEM_MODIFY = 0x80;  // GlobalReAlloc changes nothing then
constexpr uint32_t GMEM_DDESHARE = 0x2000;
constexpr uint32_t GHND = 0x42;
constexpr uint32_t GPTR = 0x40;
constexpr uint32_t GMEM_LOCKCOUNT = 0xFF;
constexpr uint32_t GMEM_INVALID_HANDLE = 0x8000;
HGLOBAL GlobalAlloc(uint32_t flags, size_t bytes);
// The same handle; 0: the block is as it was. A locked block never moves, so it
// may refuse to grow.
HGLOBAL GlobalReAlloc(HGLOBAL block, size_t bytes, uint32_t flags);
// 0, or the handle when it is none.
HGLOBAL GlobalFree(HGLOBAL block);
void* GlobalLock(HGLOBAL block);
// Whether the block is still locked.
bool GlobalUnlock(HGLOBAL block);
// Exactly what was asked for.
size_t GlobalSize(HGLOBAL block);
// The block that begins at this address.
HGLOBAL GlobalHandle(const void* address);
// The lock count, or GMEM_INVALID_HANDLE.
uint32_t GlobalFlags(HGLOBAL block);

// Local blocks are global ones.
constexpr uint32_t LMEM_FIXED = 0;
constexpr uint32_t LMEM_MOVEABLE = 2;
constexpr uint32_t LMEM_ZEROINIT = 0x40;
constexpr uint32_t LHND = 0x42;
constexpr uint32_t LPTR = 0x40;
inline HLOCAL LocalAlloc(uint32_t flags, size_t bytes) { return GlobalAlloc(flags, bytes); }
inline HLOCAL LocalReAlloc(HLOCAL block, size_t bytes, uint32_t flags) { return GlobalReAlloc(block, bytes, flags); }
inline HLOCAL LocalFree(HLOCAL block) { return GlobalFree(block); }
inline void* LocalLock(HLOCAL block) { return GlobalLock(block); }
inline bool LocalUnlock(HLOCAL block) { return GlobalUnlock(block); }
inline size_t LocalSize(HLOCAL block) { return GlobalSize(block); }
inline HLOCAL LocalHandle(const void* address) { return GlobalHandle(address); }
inline uint32_t LocalFlags(HLOCAL block) { return GlobalFlags(block); }

struct MEMORYSTATUS {
    uint32_t dwLength = sizeof(MEMORYSTATUS);
    uint32_t dwMemoryLoad = 0;  // per cent in use
    uint64_t dwTotalPhys = 0;
    uint64_t dwAvailPhys = 0;
    uint64_t dwTotalVirtual = 0;  // of the address region
    uint64_t dwAvailVirtual = 0;
};
void GlobalMemoryStatus(MEMORYSTATUS* status);
// Of its own, on all machines, not of files; as it was some moments ago.
uint64_t MemoryOfProcess();
// Half of the machine's: the system hands out more than there is, and ends the program that uses it. So long work asks
// whether this one has taken more.
uint64_t MostMemory();
bool IsMemoryShort();

#pragma GCC visibility pop

inline Addr32 AddrOf(const void* pointer) { return Addr32(reinterpret_cast<uintptr_t>(pointer)); }

inline void* PtrOf(Addr32 address) { return address ? regionBase + address : nullptr; }

}
