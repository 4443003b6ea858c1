// Fonts and colours of the current text, and the format that the next typed character gets.
// That is kept as a font id without a use of its own, or parked as a description.
#pragma once

#include "base/text/controls.h"
#include "base/text/inner/storage.h"

#include <functional>

namespace text {

// Of a run's font id: its index in the font cache, and its description.
uint16_t wwFontSlot(FontId font);
FDESC wwGetFontDesc(FontId font);

// Selection: only in the field with the focus, with a step of undo.
enum class FormatScope : bool { Selection, WholeField };

// Both break the lines again; the caller damages the text. The description may be null.
Status wwApplyCharFormat(const FDESC* font, std::optional<COLORREF> color, FormatScope scope);
Status wwChangeCharStyle(StyleChange change, int value, FormatScope scope);

enum FormatParts : uint8_t { FORMAT_FACE = 1, FORMAT_SIZE = 2, FORMAT_STYLE = 4, FORMAT_ALL = 7 };

// What the runs of the range have in common; the rest is cleared. True when they differ in one of the parts.
bool wwMergeCharFormat(int from, int to, FDESC& common, uint8_t parts = FORMAT_ALL);
// The same in the field with the focus, where an empty range has the format for typing. Elsewhere nothing.
bool wwGetCharFormat(FDESC& common, int from, int to);
// Of its first character. 0 for an empty range in the field with the focus.
COLORREF wwRangeColor(int from, int count);

// These leave the runs unmerged and the lines as they are.
Status wwSetRangeFont(FontId font, int from, int to);
Status wwSetRangeColor(COLORREF color, int from, int count);
// Each run's description is changed by the function.
Status wwChangeRangeFonts(int from, int to, const std::function<void(FDESC&)>& change);

// The pending font, else that before the caret.
FontId wwCurrentFont();
// 0 drops the pending colour too.
void wwSetInsertFont(FontId font);
void wwStashInsertFont();
// Makes a parked description the pending font. True: it was added to the book, and the caller releases that use.
Result<bool> wwAdoptInsertFont();

}
