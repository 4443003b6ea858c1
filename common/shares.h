// What all books of a process share: the memory of scripts, the levels at which handlers call each other, windows, open
// files, the numbers of pages and objects. A page from a URL beside the user's own book could take all of it, and the
// scripts of that would stop half way, or the book couldn't be saved. So it gets none of the last quarter.
#pragma once

#include <cstdint>

constexpr uint32_t shareFromAfar(uint32_t all) { return all - all / 4; }
