// The fonts that text is measured and drawn with: one table for the process, an
// entry for each description and book, named by its index from 1. Fonts and
// metrics are made when they are first asked for; from then on layout reads widths
// from tables.
//
// While something is printed there are the printer's fonts too, under the same indexes.
// They only draw: lines break and stand by the screen's measures everywhere. An index
// that names no entry has no font and metrics of 0.
#pragma once

#include "base/model/fonts.h"

#include <array>
#include <vector>

namespace base {

// Widths are whole pixels, turned into page units.
enum class WidthSet : uint8_t {
    Screen,
    Page,  // at the book's own resolution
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
    bool scalable = false;
    bool hasPageWidths = false;                                        // else layout goes by the screen's alone
    int16_t ascent = 0, descent = 0, overhang = 0, baselineShift = 0;  // page units
    int16_t letterAscent = 0;  // of the letters, where a line has a larger ascent than they need
    FontWidths widths[2];      // by WidthSet
};

#pragma GCC visibility push(default)

// Each answers the index with one more use, or 0. The first is for the book that an instance shows.
uint16_t CdbLockFont(STATUS* status, uint16_t instance, const FDESC* description);
uint16_t FontTableLock(OP book, const FDESC* description);
void UnlockFont(uint16_t index);

// Null when its font can't be made. It stays where it is until its last use ends.
const FONTENTRY* GetFontEntry(uint16_t index);
// While something is printed, the printer's.
HFONT GetFontHandle(uint16_t index);
// The printer's in page units.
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

// From now on fonts are the printer's. Each must be made first.
int CreatePrinterFontCache(HDC screen);
// To match: take the page font once more by the face and metrics that the printer really chose.
int CreatePrinterFont(HDC printer, uint16_t index, int match);
// To the screen's fonts or back; 0 while nothing is printed.
int SwapSavedFonts();
bool PrinterFontsActive();
// Units are converted for the given device afterwards.
int FreePrinterFonts(HDC screen);

#pragma GCC visibility pop

}
