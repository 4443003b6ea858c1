// What the registry knows about the classes of controls and embedded objects, and what kind of extension a file is.
// Kinds are the numbers that books keep for the source of a class.
#pragma once

#include "common/types.h"

#include <array>
#include <vector>

using ClassIdBytes = std::array<uint8_t, 16>;

struct SERVEDCLASS {
    int32_t kind = 0;
    ClassIdBytes id = {};
};

// A class that is registered without a server.
constexpr int32_t kindWithoutServer = 50;

#pragma GCC visibility push(default)

// -1: there is no such file, or it doesn't load. The window's parent is asked whether it is a system book.
int32_t BRIS_DetermineExtensionType(HWND window, const char* file);
// 0: not registered.
int32_t BRIS_DetermineGUIDType(const ClassIdBytes& id);
// Of "{...}", or of a class's name. 0 when that worked.
uint32_t BRIS_CLSIDFromString(const char* text, ClassIdBytes* id);
// False: the registry can't be read.
bool BRIS_GetOleClsidsFromOleFile(const char* file, std::vector<SERVEDCLASS>* classes);

#pragma GCC visibility pop
