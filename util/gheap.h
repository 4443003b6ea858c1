// Small heaps whose blocks are named by 16-bit places.
#pragma once

#include "common/types.h"

constexpr uint8_t GHEAP_ZEROED = 0x40;

#pragma GCC visibility push(default)

// A heap of 64 KB at most, 64 KB aligned. Its blocks are named by their place
// after its base; places are even, blocks begin at multiples of 8, and the lowest
// gap that is wide enough is taken. 0 is no block.
void* gheapCreate(uint16_t, uint16_t initialSize, uint16_t);
int gheapDelete(void* base);
uint16_t gheapAlloc(void* base, uint8_t flags, uint16_t size);
int gheapFree(void* base, uint16_t block);
uint16_t gheapSize(void* base, uint16_t block);
// Answers the new place; 0 leaves the block as it was.
uint16_t gheapReAlloc(void* base, uint16_t block, uint16_t size, uint8_t flags);

#pragma GCC visibility pop

inline void* gheapPointer(void* base, uint16_t block) { return block ? static_cast<char*>(base) + block : nullptr; }
