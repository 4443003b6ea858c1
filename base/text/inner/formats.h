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

// The value is a logical; of ScriptPosition, 1 lowers and 2 raises.
void changeStyle(FDESC& font, StyleChange change, int value);

// What the runs of the range have in common; the rest is cleared. Answers in what they differ, as RangeFormat::Given.
uint8_t mergeCharFormat(const StoredText& text, int from, int to, FDESC& common);
// The same in the field with the focus, where an empty range has the format for typing. Elsewhere nothing.
void getCharFormat(const StoredText& text, FDESC& common, int from, int to);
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
