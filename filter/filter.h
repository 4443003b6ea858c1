// The filters: what the data of cursors, bitmaps, icons, menu bars, fonts, palettes, clips and shared
// scripts mean, and how they come from files and go to files. The resource manager loads this library
// and is its one caller; base/display/filters.h tells how they talk.
#pragma once

#include "base/display/filters.h"

#pragma GCC visibility push(default)

const FILTERLIST* VLRegisterFilter();

#pragma GCC visibility pop
