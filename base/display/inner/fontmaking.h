// Fills the entries of the font cache.
#pragma once

#include "base/display/fontcache.h"

namespace base {

constexpr int firstLeadByte = 0x81;

// The faces that stand for whatever dialogs are written in.
bool isDialogFace(std::string_view face);

struct PrinterFont {
    HFONT font = 0;
    HFONT pageFont = 0;  // in page units
};

// These two go by an entry's description, on a device that units are being converted for.

// With metrics and widths.
bool makeScreenFont(FONTENTRY& entry, HDC device);
PrinterFont makePrinterFont(const FONTENTRY& entry, HDC printer);

void measureAtPageResolution(FONTENTRY& entry);
// Replaces the page font by one with the face and metrics that the printer chose for it.
bool matchPageFont(PrinterFont& font, HDC printer);

}
