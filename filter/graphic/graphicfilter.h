// What a library offers that reads graphic files for the runtime, which finds the two functions by name.
// This one reads JPEG, GIF, PNG and PCX.
#pragma once

#include "common/types.h"

struct FilterFile {
    uint8_t reserved[12] = {};
    char path[260] = {};
    uint8_t unused[4] = {};
};

struct FilterPicture {
    HMETAFILE metafile = 0;  // the caller's
    RECT frame;              // in the metafile's own units
    uint32_t unitsPerInch = 0;
};
static_assert(sizeof(FilterFile) == 276 && sizeof(FilterPicture) == 24);

// Any other code is a failure too.
enum class FilterResult : uint16_t { Done = 0, Unreadable = 5301, NoPicture = 5307, ForTheCaller = 5355 };

constexpr uint32_t importFilterVersion = 2;

#pragma GCC visibility push(default)

// The block, if any, is handed to ImportGR, and freed by the caller.
uint32_t GetFilterInfo(uint32_t version, const char* settings, HGLOBAL* preferences, uint32_t* kinds);
// The device is the default printer, or 0.
FilterResult ImportGR(HDC device, const FilterFile* file, FilterPicture* picture, HGLOBAL preferences);

#pragma GCC visibility pop
