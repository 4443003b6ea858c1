// Fonts and colours of a text, and the format that the next typed character gets.
// That is kept as a font id without a use of its own, or parked as a description.
#pragma once

#include "base/model/controls.h"
#include "base/text/inner/storage.h"

#include <functional>

namespace base {

// Selection: only in the field with the focus, with a step of undo.
enum class FormatScope : bool { Selection, WholeField };

// Both break the lines again; the caller damages the text. The description may be null.
Status applyCharFormat(CurrentText& text, const FDESC* font, std::optional<COLORREF> color, FormatScope scope);
Status changeCharStyle(CurrentText& text, StyleChange change, int value, FormatScope scope);

enum FormatParts : uint8_t { FORMAT_FACE = 1, FORMAT_SIZE = 2, FORMAT_STYLE = 4, FORMAT_ALL = 7 };

// What the runs of the range have in common; the rest is cleared. True when they differ in one of the parts.
bool mergeCharFormat(const StoredText& text, int from, int to, FDESC& common, uint8_t parts = FORMAT_ALL);
// The same in the field with the focus, where an empty range has the format for typing. Elsewhere nothing.
bool getCharFormat(const StoredText& text, FDESC& common, int from, int to);
// Of its first character. 0 for an empty range in the field with the focus.
COLORREF rangeColor(const StoredText& text, int from, int count);

// These leave the runs unmerged and the lines as they are.
Status setRangeColor(StoredText& text, COLORREF color, int from, int count);
// Each run's description is changed by the function.
Status changeRangeFonts(StoredText& text, int from, int to, const std::function<void(FDESC&)>& change);

// The pending font, else that before the caret.
FontId currentFont(const StoredText& text);
// 0 drops the pending colour too.
void setInsertFont(StoredText& text, FontId font);
void stashInsertFont(const StoredText& text);
// Makes a parked description the pending font. True: it was added to the book, and the caller releases that use.
Result<bool> adoptInsertFont(const StoredText& text);

}
