// The scroll bar of a field and the button of a combo box: where their parts lie, and what holding one does.

#include "base/text/inner/scrolling.h"

#include "base/store/screen.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/gestures.h"

namespace base {
namespace {

// Ticks before an arrow repeats for the author; each wait after the second is shorter.
constexpr int firstWait = 125, secondWait = 25, waitStep = 3;

struct Held : BarGesture {
    const FieldRecord* field = nullptr;  // only compared
    // The first stays where the button went down; the second follows the mouse.
    POINT pressPoint, point;
    int countdown = firstWait, nextWait = secondWait;
};

// One for all fields, so each use must ask heldPart() whether it belongs to the field at hand.
Held gesture;

int arrowHeight() { return storeScreen.scrollArrowHeight; }
int thumbHeight() { return storeScreen.scrollThumbHeight; }
int barWidth(const TextLines& text)
{
    return text.field().dropDown ? dropButtonSizeOf(&text.field()).cx : storeScreen.scrollBarWidth;
}
int barHeight(const StoredText& text) { return text.field().bounds->bottom - text.field().bounds->top; }
int trackTop(const StoredText& text) { return text.field().bounds->top + arrowHeight() - borderUnit(); }

// Without the focus nobody lets go of a bar.
BarPart heldPart(const StoredText& text)
{
    const bool stillHeld =
        gesture.held == BarPart::DropButton || (text.isFocusField() && text.selection().scrollBarHeld);
    return gesture.field == &text.field() && stillHeld ? gesture.held : BarPart::None;
}

void stepBy(CurrentText& text, BarPart part)
{
    // The thumb and the drop button match nothing here and don't scroll.
    if (part == BarPart::UpArrow)
        text.scrollLineUp();
    else if (part == BarPart::DownArrow)
        text.scrollLineDown();
    else if (part == BarPart::PageUp)
        text.scrollPageUp();
    else if (part == BarPart::PageDown)
        text.scrollPageDown();
}

bool wwAutoRepeatDue()
{
    if (!isInEditState())
        return true;
    // The first 125 calls answer false and the next true. Then the waits are 25, 22, 19 and so on
    // down to 1 and 0.
    if (gesture.countdown-- > 0)
        return false;
    gesture.countdown = gesture.nextWait;
    gesture.nextWait = std::max(gesture.nextWait - waitStep, 0);
    return true;
}

// From the top of the track.
int thumbOffset(const CurrentText& text)
{
    const int last = text.lastTopLine();
    return last > 0 ? std::min(text.topLine(), last) * std::max(trackLength(text), 0) / last : 0;
}

// The outer maximum makes it 0 even when a short bar has a negative track.
int clampThumb(const StoredText& text, int offset) { return std::max(0, std::min(offset, trackLength(text))); }

void dropThumb(CurrentText& text, int pressY, int y)
{
    if (const int track = trackLength(text); track > 0)
        text.setTopLine(clampThumb(text, thumbOffset(text) + y - pressY) * text.lastTopLine() / track);
}

}

bool hasScrollBar(const TextLines& text)
{
    const FieldRecord& field = text.field();
    return (field.dropDown || (field.border == BORDER_SCROLLING && barHeight(text) >= arrowHeight()))
        && field.bounds->right - field.bounds->left >= barWidth(text);
}

RECT scrollBarRect(const TextLines& text)
{
    RECT rect = widened(text.field().bounds.get());
    // The bar is no wider than the field with its border.
    rect.left = std::max(rect.left, rect.right + borderUnit() - barWidth(text));
    return rect;
}

int trackLength(const StoredText& text)
{
    // How far the thumb can travel, not the height of the track. A bar of 100 with border 1,
    // arrows of 10 and a thumb of 8 leaves 74. It may be negative.
    return barHeight(text) + 2 * borderUnit() - 2 * arrowHeight() - thumbHeight();
}

int thumbTop(const CurrentText& text) { return trackTop(text) + thumbOffset(text); }

BarPart scrollBarHitTest(const CurrentText& text, int x, int y)
{
    const RECT bar = scrollBarRect(text);
    if (!hasScrollBar(text) || x < bar.left || x > bar.right || y < bar.top || y > bar.bottom)
        return BarPart::None;
    if (text.field().dropDown)
        return BarPart::DropButton;

    // Short bars lose parts. With arrows of 10 and a thumb of 8, up to 20 the halves are the
    // arrows, up to 28 the space between them pages by halves, and only above that is there a
    // thumb.
    const bool above = y < (bar.top + bar.bottom) / 2;
    if (barHeight(text) <= 2 * arrowHeight() || y < bar.top + arrowHeight() || y > bar.bottom - arrowHeight())
        return above ? BarPart::UpArrow : BarPart::DownArrow;
    if (barHeight(text) <= 2 * arrowHeight() + thumbHeight())
        return above ? BarPart::PageUp : BarPart::PageDown;
    const int thumb = thumbTop(text);
    return y < thumb ? BarPart::PageUp : y < thumb + thumbHeight() ? BarPart::Thumb : BarPart::PageDown;
}

bool scrollBarPress(CurrentText& text, int x, int y)
{
    const BarPart part = scrollBarHitTest(text, x, y);
    if (part == BarPart::None)
        return false;
    // Replacing the whole gesture also sets the waits back to their start.
    gesture = {{part, thumbTop(text)}, &text.field(), {x, y}, {x, y}};
    if (text.isFocusField())
        text.selection().scrollBarHeld = true;
    // The first step comes at once; scrollBarRepeat() does the others.
    stepBy(text, part);
    text.damageScrollBar();
    return true;
}

void scrollBarDrag(const CurrentText& text, int x, int y)
{
    // Stored for every part, because scrollBarRepeat() checks whether the mouse is still on the
    // one held.
    gesture.point = {x, y};
    if (heldPart(text) != BarPart::Thumb)
        return;
    // The outline is centred on the mouse and kept on the track. The text doesn't scroll until the
    // release.
    gesture.outlineTop = trackTop(text) + clampThumb(text, y - thumbHeight() / 2 - trackTop(text));
    text.damageScrollBar();
}

void scrollBarRepeat(CurrentText& text)
{
    const BarPart part = heldPart(text);
    const bool isArrow = part == BarPart::UpArrow || part == BarPart::DownArrow;
    // Paging stops when the thumb arrives under the mouse, as the hit test then answers Thumb.
    // Arrows wait between steps, pages don't.
    if (part == scrollBarHitTest(text, gesture.point.x, gesture.point.y) && (!isArrow || wwAutoRepeatDue()))
        stepBy(text, part);
}

void scrollBarRelease(CurrentText& text, int y)
{
    // Must come before the gesture is forgotten. A press without vertical movement leaves the top
    // line alone.
    if (heldPart(text) == BarPart::Thumb && y != gesture.pressPoint.y)
        dropThumb(text, gesture.pressPoint.y, y);
    forgetBarGesture();
    if (text.isFocusField())
        text.selection().scrollBarHeld = false;
    text.damageScrollBar();
}

BarGesture barGesture(const StoredText& text) { return {heldPart(text), gesture.outlineTop}; }

void forgetBarGesture() { gesture = {}; }

}
