// A heap for records of one kind, and the copying and comparing of bytes that goes with it.
#pragma once

#include "common/types.h"

#include <cstddef>

#pragma GCC visibility push(default)

// A heap of its own for records of one kind. All memory comes zeroed, and goes
// with the heap.
class PrivateHeap {
public:
    PrivateHeap() = default;
    ~PrivateHeap() { destroy(); }
    PrivateHeap(const PrivateHeap&) = delete;
    PrivateHeap& operator=(const PrivateHeap&) = delete;

    bool create(size_t initialBytes);        // once; false when it can't be had
    bool validate(const void* block) const;  // null is good, foreign memory isn't
    void* allocate(size_t bytes);
    void* reallocate(void* block, size_t bytes);  // null: the block is as it was
    bool free(void* block);
    bool destroy();
    char* duplicate(const char* text);

private:
    HANDLE heap_ = 0;
};

// Null without a text, or when nothing comes of it. The caller frees it with
// delete[].
char* WideCharToNewMultiByte(const char16_t* text, uint32_t codePage, uint32_t flags);
void MemCopyBytes(void* to, const void* from, size_t count);
// 0, -1 or 1, as the first byte that differs is smaller or larger.
int MemCompareBytes(const void* first, const void* second, size_t count);
uint32_t GetWindowProcessId(HWND window);

#pragma GCC visibility pop
