// What scripts need as arguments for functions of libraries: blocks of memory, and handles of windows.

#include "pcode/routinecalls.h"
#include "platform/window.h"

namespace runtime {
namespace {

// A negative size arrives as one of more than 2 GB.
Addr32 getMemBlock(int32_t size)
{
    return size < 0 ? 0 : AddrOf(HeapAlloc(GetProcessHeap(), HEAP_ZERO_MEMORY, size_t(size)));
}

bool freeMemBlock(Addr32 block) { return block && HeapFree(GetProcessHeap(), 0, PtrOf(block)); }

HWND hwnd32(HWND window) { return IsWindow(window) ? window : 0; }

}

BUILTIN(GetMemBlock, getMemBlock)
BUILTIN(FreeMemBlock, freeMemBlock)
BUILTIN(Hwnd32, hwnd32)

}
