// The scroll bar of a field and the button of a combo box: where their parts lie, and what holding one does.

#include "base/text/inner/scrolling.h"

#include "base/store/screen.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/gestures.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"

namespace text {

namespace {

// Ticks before an arrow repeats for the author; each wait after the second is shorter.
constexpr int firstWait = 125, secondWait = 25, waitStep = 3;

struct Held : BarGesture {
    const FieldRecord* field = nullptr;  // only compared
    POINT pressPoint, point;
    int countdown = firstWait, nextWait = secondWait;
};

Held gesture;

int arrowHeight() { return storeScreen.scrollArrowHeight; }
int thumbHeight() { return storeScreen.scrollThumbHeight; }
int barWidth() { return wwField().dropDown ? wwDropButtonSize().cx : storeScreen.scrollBarWidth; }
int barHeight() { return wwField().bounds->bottom - wwField().bounds->top; }
int trackTop() { return wwField().bounds->top + arrowHeight() - borderUnit(); }

// Without the focus nobody lets go of a bar.
BarPart heldPart()
{
    const bool stillHeld = gesture.held == BarPart::DropButton || (wwIsFocusField() && wwSelection().scrollBarHeld);
    return gesture.field == &wwField() && stillHeld ? gesture.held : BarPart::None;
}

void stepBy(BarPart part)
{
    if (part == BarPart::UpArrow)
        wwScrollLineUp();
    else if (part == BarPart::DownArrow)
        wwScrollLineDown();
    else if (part == BarPart::PageUp)
        wwScrollPageUp();
    else if (part == BarPart::PageDown)
        wwScrollPageDown();
}

bool wwAutoRepeatDue()
{
    if (!wwInEditState())
        return true;
    if (gesture.countdown-- > 0)
        return false;
    gesture.countdown = gesture.nextWait;
    gesture.nextWait = std::max(gesture.nextWait - waitStep, 0);
    return true;
}

int wwClampThumb(int offset) { return std::max(0, std::min(offset, wwTrackLength())); }

void wwThumbDrop(int pressY, int y)
{
    if (const int track = wwTrackLength(); track > 0)
        wwSetTopLine(wwClampThumb(wwThumbOffset() + y - pressY) * wwLastTopLine() / track);
}

}

bool wwHasScrollBar()
{
    const FieldRecord& field = wwField();
    return (field.dropDown || (field.border == BORDER_SCROLLING && barHeight() >= arrowHeight()))
        && field.bounds->right - field.bounds->left >= barWidth();
}

RECT wwScrollBarRect()
{
    RECT rect = widened(wwField().bounds.get());
    rect.left = std::max(rect.left, rect.right + borderUnit() - barWidth());
    return rect;
}

RECT wwScrollArrowRect(BarPart arrow)
{
    RECT rect = wwScrollBarRect();
    if (barHeight() <= 2 * arrowHeight())
        return rect;
    if (arrow == BarPart::UpArrow)
        rect.bottom = rect.top + arrowHeight();
    else
        rect.top = rect.bottom - arrowHeight();
    return rect;
}

int wwTrackLength() { return barHeight() + 2 * borderUnit() - 2 * arrowHeight() - thumbHeight(); }

int wwThumbOffset()
{
    const int last = wwLastTopLine();
    return last > 0 ? std::min<int>(wwField().topLine, last) * std::max(wwTrackLength(), 0) / last : 0;
}

BarPart wwScrollBarHitTest(int x, int y)
{
    const RECT bar = wwScrollBarRect();
    if (!wwHasScrollBar() || x < bar.left || x > bar.right || y < bar.top || y > bar.bottom)
        return BarPart::None;
    if (wwField().dropDown)
        return BarPart::DropButton;

    const bool above = y < (bar.top + bar.bottom) / 2;
    if (barHeight() <= 2 * arrowHeight() || y < bar.top + arrowHeight() || y > bar.bottom - arrowHeight())
        return above ? BarPart::UpArrow : BarPart::DownArrow;
    if (barHeight() <= 2 * arrowHeight() + thumbHeight())
        return above ? BarPart::PageUp : BarPart::PageDown;
    const int thumb = trackTop() + wwThumbOffset();
    return y < thumb ? BarPart::PageUp : y < thumb + thumbHeight() ? BarPart::Thumb : BarPart::PageDown;
}

bool wwScrollBarPress(int x, int y)
{
    const BarPart part = wwScrollBarHitTest(x, y);
    if (part == BarPart::None)
        return false;
    gesture = {{part, trackTop() + wwThumbOffset()}, &wwField(), {x, y}, {x, y}};
    if (wwIsFocusField())
        wwSelection().scrollBarHeld = true;
    stepBy(part);
    wwDamageScrollBar();
    return true;
}

BarPart wwScrollBarDrag(int x, int y)
{
    gesture.point = {x, y};
    if (heldPart() != BarPart::Thumb)
        return wwScrollBarHitTest(x, y);
    gesture.outlineTop = trackTop() + wwClampThumb(y - thumbHeight() / 2 - trackTop());
    wwDamageScrollBar();
    return BarPart::Thumb;
}

void wwScrollBarRepeat()
{
    const BarPart part = heldPart();
    const bool isArrow = part == BarPart::UpArrow || part == BarPart::DownArrow;
    if (part == wwScrollBarHitTest(gesture.point.x, gesture.point.y) && (!isArrow || wwAutoRepeatDue()))
        stepBy(part);
}

void wwScrollBarRelease(int, int y)
{
    if (heldPart() == BarPart::Thumb && y != gesture.pressPoint.y)
        wwThumbDrop(gesture.pressPoint.y, y);
    forgetBarGesture();
    if (wwIsFocusField())
        wwSelection().scrollBarHeld = false;
    wwDamageScrollBar();
}

BarGesture wwBarGesture() { return {heldPart(), gesture.outlineTop}; }

void forgetBarGesture() { gesture = {}; }

}
