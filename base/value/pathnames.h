// Small questions about paths and names that the object store asks.
#pragma once

#include <cstddef>

#pragma GCC visibility push(default)

// At most so many characters, without regard to case. The sign is that of second minus first.
int ANSIlstrncmpi(const char* first, const char* second, size_t count);

// Up to the last backslash, which goes too, or up to a colon, which stays.
void PathCutToDirectory(char* path);
int PathIsURL(const char* path);
// "\\server\share\" or "C:\". 0: the path begins with neither, or the buffer is too small.
int PathGetShareOrRoot(const char* path, char* buffer, size_t size);

#pragma GCC visibility pop
