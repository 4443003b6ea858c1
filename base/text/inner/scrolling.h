// Which lines of the current text show, and its scroll bar. Whatever scrolls damages
// what that changes, and places the caret again.
#pragma once

#include "base/text/inner/lines.h"

namespace text {

// The first that doesn't show whole, but not the top line; the number of lines when all do.
int wwLastVisibleLine();
// The least scrolling that shows the line whole.
int wwTopLineShowing(int line);
// With which the last line stands at the bottom.
int wwTopLineForEnd();
// The end of the scroll range.
int wwLastTopLine();
int wwLineAfterHeight(int from, int height);
int wwLineBeforeHeight(int line, int height);

// What lies outside the range, on either side, is its end.
void wwSetTopLine(int line);
// False: nothing has moved.
bool wwScrollLineDown();
bool wwScrollLineUp();
bool wwScrollPageDown();
bool wwScrollPageUp();
void wwRevealLastLine();
// These take the caret along, but not the anchor.
void wwScrollToStart();
void wwScrollToEnd();
// For the keys, which put the caret where it belongs afterwards. False: they have nothing more to do.
bool wwCaretLineUp();
bool wwCaretPageDown();
bool wwCaretPageUp();

// Orders the selection, and brings the caret line into view; in a single line that scrolls sideways, the
// caret. ToLine first takes caret and anchor out of what a field without wrap hides.
enum class Clamp : bool { No, ToLine };
void wwScrollToCaret(Clamp clamp = Clamp::No);
// A single line that scrolls sideways shows its text from this character on.
Status wwSetFirstVisible(int position);

// The scroll bar, or the button of a combo box

enum class BarPart : int8_t { None = -1, UpArrow, DownArrow, PageUp, PageDown, Thumb = 5, DropButton = 100 };

// It is of a kind that has one, and large enough.
bool wwHasScrollBar();
RECT wwScrollBarRect();
RECT wwScrollArrowRect(BarPart arrow);
// Below 0 when there is no room for the thumb.
int wwTrackLength();
int wwThumbOffset();
BarPart wwScrollBarHitTest(int x, int y);

// False: the point lies elsewhere.
bool wwScrollBarPress(int x, int y);
// Answers the part under the point.
BarPart wwScrollBarDrag(int x, int y);
void wwScrollBarRepeat();
void wwScrollBarRelease(int x, int y);

// How the bar of the current text is held, for drawing it.
struct BarGesture {
    BarPart held = BarPart::None;
    int outlineTop = 0;  // of the thumb that is dragged
};
BarGesture wwBarGesture();

}
