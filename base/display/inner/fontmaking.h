// Fills the entries of the font cache.
#pragma once

#include "base/display/fontcache.h"

namespace base {

constexpr int firstLeadByte = 0x81;

enum class PageFont : bool { No, Yes };

// The faces that stand for whatever dialogs are written in.
bool isDialogFace(std::string_view face);

// Fonts, metrics and widths for the entry's description, on a device that units are being converted for.
bool makeFonts(FONTENTRY& entry, HDC device, PageFont pageFont);
void measureAtPageResolution(FONTENTRY& entry);
// Replaces the page font by one with the face and metrics that the printer chose for it.
bool matchPageFont(FONTENTRY& entry, HDC printer);

}
