// A heap for records of one kind, and the copying and comparing of bytes that goes with it.

#include "base/objfile/privateheap.h"

#include "platform/memory.h"
#include "platform/text.h"
#include "platform/window.h"

#include <cstring>
#include <memory>
#include <utility>

// Wraps one Win32 heap behind a handle that is 0 until create succeeds, and adds helpers for text,
// bytes and windows. Calls that need the heap look at the handle first: without one, allocation
// gives null and freeing gives false. A second create keeps the heap it finds and ignores the new
// size.
bool PrivateHeap::create(size_t initialBytes)
{
    if (!heap_)
        heap_ = HeapCreate(0, initialBytes, 0);
    return heap_ != 0;
}

bool PrivateHeap::validate(const void* block) const { return !block || (heap_ && HeapValidate(heap_, 0, block)); }

void* PrivateHeap::allocate(size_t bytes) { return heap_ ? HeapAlloc(heap_, HEAP_ZERO_MEMORY, bytes) : nullptr; }

void* PrivateHeap::reallocate(void* block, size_t bytes)
{
    return heap_ ? HeapReAlloc(heap_, HEAP_ZERO_MEMORY, block, bytes) : nullptr;
}

bool PrivateHeap::free(void* block) { return heap_ && HeapFree(heap_, 0, block); }

// The handle is 0 before HeapDestroy runs, so the destructor after an explicit destroy does
// nothing, and create can start anew.
bool PrivateHeap::destroy() { return heap_ && HeapDestroy(std::exchange(heap_, 0)); }

char* PrivateHeap::duplicate(const char* text)
{
    const size_t bytes = std::strlen(text) + 1;
    auto* const copy = static_cast<char*>(allocate(bytes));
    return copy ? static_cast<char*>(std::memcpy(copy, text, bytes)) : nullptr;
}

char* WideCharToNewMultiByte(const char16_t* text, uint32_t codePage, uint32_t flags)
{
    // This call only measures. Length -1 includes the terminator, so "ab" needs 3 bytes in a
    // single-byte code page.
    const int size = text ? WideCharToMultiByte(codePage, flags, text, -1, nullptr, 0) : 0;
    if (size <= 0)
        return nullptr;
    auto bytes = std::make_unique<char[]>(size_t(size));
    return WideCharToMultiByte(codePage, flags, text, -1, bytes.get(), size) > 0 ? bytes.release() : nullptr;
}

void MemCopyBytes(void* to, const void* from, size_t count) { std::memcpy(to, from, count); }

int MemCompareBytes(const void* first, const void* second, size_t count)
{
    const int order = std::memcmp(first, second, count);
    // memcmp promises only a sign: 37 becomes 1 - 0 = 1, and -5 becomes 0 - 1 = -1.
    return (order > 0) - (order < 0);
}

uint32_t GetWindowProcessId(HWND window)
{
    uint32_t process = 0;
    GetWindowThreadProcessId(window, &process);
    return process;
}
