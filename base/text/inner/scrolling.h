// The scroll bar of a field, or the button of a combo box.
#pragma once

#include "base/text/inner/caret.h"

namespace base {

enum class BarPart : int8_t { None = -1, UpArrow, DownArrow, PageUp, PageDown, Thumb = 5, DropButton = 100 };

// It is of a kind that has one, and large enough.
bool hasScrollBar(const TextLines& text);
RECT scrollBarRect(const TextLines& text);
// Below 0 when there is no room for the thumb.
int trackLength(const StoredText& text);
int thumbTop(const CurrentText& text);
BarPart scrollBarHitTest(const CurrentText& text, int x, int y);

// False: the point lies elsewhere.
bool scrollBarPress(CurrentText& text, int x, int y);
void scrollBarDrag(const CurrentText& text, int x, int y);
void scrollBarRepeat(CurrentText& text);
void scrollBarRelease(CurrentText& text, int y);

// How it is held, for drawing it.
struct BarGesture {
    BarPart held = BarPart::None;
    int outlineTop = 0;  // of the thumb that is dragged
};
BarGesture barGesture(const StoredText& text);

}
