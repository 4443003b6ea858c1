// The fonts that text is measured and drawn with: one table for the process, an
// entry for each description and book, named by its index from 1. Fonts and
// metrics are made when they are first asked for; from then on layout reads widths
// from tables.
//
// While something is printed there is a second table with the printer's fonts
// under the same indexes. An index that names no entry has no font and metrics of 0.
#pragma once

#include "base/model/fonts.h"

#include <array>
#include <vector>

namespace base {

// Widths are whole pixels of some device, turned into page units.
enum class WidthSet : uint8_t {
    Screen,  // of the device that the entry was made for
    Page,    // at the book's own resolution
};

struct FontWidths {
    int16_t fixed = 0;  // not 0: all characters have this width
    std::array<int32_t, 256> single{};
    int32_t sample = 0;          // of any double-byte character
    std::vector<int32_t> pairs;  // of each, in rows by lead byte; only for double-byte character sets
};

struct FONTENTRY {
    FDESC description;
    OP owner = nullptr;  // the book record
    int uses = 0;        // 0: the entry is free
    HFONT screenFont = 0;
    HFONT pageFont = 0;  // in page units; only the printer's entries have one
    bool scalable = false;
    bool hasPageWidths = false;                                        // else layout goes by the screen's alone
    int16_t ascent = 0, descent = 0, overhang = 0, baselineShift = 0;  // page units
    FontWidths widths[2];                                              // by WidthSet
};

#pragma GCC visibility push(default)

// Each answers the index with one more use, or 0. The first is for the book that an instance shows.
uint16_t CdbLockFont(STATUS* status, uint16_t instance, const FDESC* description);
uint16_t FontTableLock(OP book, const FDESC* description);
void UnlockFont(uint16_t index);

// Null when its font can't be made. It stays where it is until its last use ends.
const FONTENTRY* GetFontEntry(uint16_t index);
HFONT GetFontHandle(uint16_t index);
HFONT FmGetPageFontHandle(uint16_t index);
int FontAscent(uint16_t index);
int FontDescent(uint16_t index);
// A lead byte answers 0 and waits for the next call, which answers for both.
int FontCharWidth(uint16_t index, uint8_t byte);
// Of the character of one or two bytes that begins there.
int FontEntryGetCharWidth(const FONTENTRY* entry, const char* bytes, WidthSet set);

// Whether both mean the same font.
bool FontDescEqual(const FDESC* a, const FDESC* b);
// After the book's resolution has changed.
void FontTableRebuildForScreen(OP book);

// After a font has come to the machine or gone: where it stood in for another, or another for it, letters have other
// widths now.
void measureFontsAnew();

// Begins an empty table for the printer and makes it the current one.
int CreatePrinterFontCache(HDC screen);
// To match: take the page font once more by the face and metrics that the printer really chose.
int CreatePrinterFont(HDC printer, uint16_t index, int match);
// From one table to the other; 0 while nothing is printed.
int SwapSavedFonts();
bool PrinterFontsActive();
// Units are converted for the given device afterwards.
int FreePrinterFonts(HDC screen);

#pragma GCC visibility pop

}
