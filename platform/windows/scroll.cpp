// Scroll bars: in a window's frame by its styles, or as windows of their own.

#include "platform/inner/scroll.h"

#include "platform/inner/class.h"
#include "platform/inner/handle.h"
#include "platform/inner/look.h"

#include "common/guards.h"

#include <QApplication>

namespace platform {
namespace {

// Draws scroll bars with Qt's style and turns presses, drags and wheel turns into WM_HSCROLL and
// WM_VSCROLL. Range, page and position of a bar lie in w.bars, indexed by SB_HORZ, SB_VERT or
// SB_CTL, so bars in a frame and bars that are windows share the code. Painting and finding what
// lies under the mouse both start from optionOf, which keeps them in agreement. User actions only
// report to the program, which sets the lasting position through SetScrollPos.
constexpr uintptr_t repeatTimer = 0xFFF0;
// Milliseconds: a held button repeats after 250 for the first time, then every 50.
constexpr uint32_t firstRepeat = 250, nextRepeat = 50;

QStyleOptionSlider optionOf(const RECT& place, bool down, const ScrollState& state)
{
    QStyleOptionSlider option;
    // Starts at 0, 0 wherever the bar lies, so the parts that the style reports count from the
    // bar's own beginning.
    option.rect = QRect(0, 0, place.right - place.left, place.bottom - place.top);
    option.orientation = down ? Qt::Vertical : Qt::Horizontal;
    option.state = down ? QStyle::State_None : QStyle::State_Horizontal;
    option.minimum = state.least;
    option.maximum = state.most;
    option.sliderPosition = option.sliderValue = state.position;
    option.pageStep = state.page;
    return option;
}

// Along the bar, from its beginning.
struct Lengths {
    int whole, arrow, thumb, thumbAt;

    // How far the thumb can travel. A bar of 200 with arrows of 16 and a thumb of 40 leaves 200 -
    // 32 - 40 = 128.
    int way() const { return whole - 2 * arrow - thumb; }
};

Lengths lengthsOf(const RECT& place, bool down, const ScrollState& state)
{
    const QStyleOptionSlider option = optionOf(place, down, state);
    const auto lengthOf = [&](const QRect& r) { return down ? r.height() : r.width(); };
    const auto rectOf = [&](QStyle::SubControl part) {
        return QApplication::style()->subControlRect(QStyle::CC_ScrollBar, &option, part);
    };
    const QRect thumb = rectOf(QStyle::SC_ScrollBarSlider);
    // Without a range there is no thumb, whatever the style says. thumbAt includes the first
    // arrow, which positionAt takes off again.
    return {lengthOf(option.rect), lengthOf(rectOf(QStyle::SC_ScrollBarSubLine)),
            state.most > state.least ? lengthOf(thumb) : 0, down ? thumb.top() : thumb.left()};
}

int positionAt(const Lengths& l, const ScrollState& state, int thumbAt)
{
    const int at = std::clamp(thumbAt - l.arrow, 0, l.way());
    // Scales the thumb's way to the range. With a way of 128, arrows of 16 and a range of 0 to
    // 100, a thumb at 80 has gone 64, which gives 50. Where the thumb has no room to move, the
    // result is the least position.
    return l.way() > 0 ? state.least + MulDiv(at, state.most - state.least, l.way()) : state.least;
}

bool isDown(const Window& w, int bar) { return bar == SB_VERT || (bar == SB_CTL && w.style & SBS_VERT); }

RECT barRect(const Window& w, int bar)
{
    // Counted from the window's corner: a bar that is a window fills it, the others have their
    // strip in the frame.
    return bar == SB_CTL ? RECT{0, 0, w.width(), w.height()} : scrollPlace(w, bar);
}

// Paints at once rather than through WM_PAINT, so the thumb keeps up with the mouse while it is
// dragged.
void drawNow(Window& w, int bar)
{
    const RECT place = barRect(w, bar);
    if (IsRectEmpty(&place) || !w.has(WS_VISIBLE))
        return;
    const DesktopColours colours(w.hasDesktopLook);
    const HDC handle = makeContext(w, false, nullptr);
    drawScrollBar(handle, w, bar);
    ReleaseDC(w.id, handle);
}

// The three values serve as indexes into w.bars, so the functions that take a bar from the program
// test it first. SB_BOTH is refused.
bool knownBar(int bar) { return bar >= SB_HORZ && bar <= SB_CTL; }

LRESULT scrollBarProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_PAINT: {
        PAINTSTRUCT paint;
        BeginPaint(window, &paint);
        drawScrollBar(paint.hdc, *ownWindow(window), SB_CTL);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_ERASEBKGND:
        // Claims that the background is erased: WM_PAINT draws the whole bar anyway, and erasing
        // first would flicker.
        return 1;
    case WM_ENABLE:
        InvalidateRect(window, nullptr, false);
        return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK: {
        // The halves are signed: 0xFFFB is -5, not 65531. trackScrollBar expects the place on the
        // screen.
        POINT at = {int16_t(LOWORD(uintptr_t(lParam))), int16_t(HIWORD(uintptr_t(lParam)))};
        ClientToScreen(window, &at);
        trackScrollBar(*ownWindow(window), SB_CTL, at);
        return 0;
    }
    }
    return DefWindowProc(window, message, wParam, lParam);
}

}

void registerScrollBar()
{
    // CS_DBLCLKS turns the second of two quick presses into WM_LBUTTONDBLCLK, which the procedure
    // treats like a press. The redraw styles are needed since any change of size moves the arrows
    // and the thumb.
    const WNDCLASS description{.style = CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW | CS_GLOBALCLASS | CS_DESKTOPLOOK,
                               .lpfnWndProc = scrollBarProcedure,
                               .hCursor = IDC_ARROW,
                               .lpszClassName = "ScrollBar"};
    RegisterClass(&description);
}

void drawScrollBar(HDC dc, Window& w, int bar)
{
    const ScrollState& state = w.bars[bar];
    const RECT place = barRect(w, bar);
    QStyleOptionSlider option = optionOf(place, isDown(w, bar), state);
    // A bar without a range has nothing to scroll and is drawn as disabled.
    if (state.most > state.least)
        option.state |= QStyle::State_Enabled;
    if (isLit(w, bar == SB_CTL ? HTCLIENT : bar == SB_VERT ? HTVSCROLL : HTHSCROLL)) {
        option.state |= QStyle::State_MouseOver;
        option.activeSubControls = QStyle::SC_ScrollBarSlider;
    }
    const QStyle::State wanted = option.state;
    drawPart(dc, QStyle::CC_ScrollBar, QStyleOptionSlider(option), place, wanted);
    // The style gives the thumb nearly the colour of the bar.
    option.subControls = QStyle::SC_ScrollBarSlider;
    // The second pass draws the thumb alone, over the first, in a colour of its own.
    const COLORREF thumb = GetSysColor(COLOR_3DLIGHT);
    option.palette.setColor(QPalette::Button, {GetRValue(thumb), GetGValue(thumb), GetBValue(thumb)});
    drawPart(dc, QStyle::CC_ScrollBar, std::move(option), place, wanted);
}

// Goes up from the window to the first one that can scroll in this direction, by a visible scroll
// bar among its children or by one in its frame, and stops there. A child's bar has precedence.
void turnWheel(Window& w, int distance, int bar)
{
    const bool down = bar == SB_VERT;
    const uint32_t style = down ? WS_VSCROLL : WS_HSCROLL, message = down ? WM_VSCROLL : WM_HSCROLL;
    const auto scrolls = [](const Window& at, int which) { return at.bars[which].most > at.bars[which].least; };
    const auto isBar = [&](const Window* child) {
        return child->procedure == scrollBarProcedure && child->has(WS_VISIBLE) && child->has(SBS_VERT) == down
            && scrolls(*child, SB_CTL);
    };
    for (Window* at = &w; at; at = at->parent) {
        const auto beside = std::ranges::find_if(at->children, isBar);
        const bool isBeside = beside != at->children.end();
        if (!isBeside && !(at->has(style) && scrolls(*at, bar)))
            continue;
        // The handles are kept because a message may destroy the window or the bar; the loop
        // doesn't touch either object after that.
        const HWND window = at->id;
        const LPARAM from = isBeside ? (*beside)->id : 0;
        // Whole lines only, as the division drops the rest. A positive distance scrolls up or
        // left. SB_ENDSCROLL follows even if it came to no line.
        for (int lines = std::abs(distance) / wheelLine; lines > 0; lines--)
            SendMessage(window, message, distance > 0 ? SB_LINEUP : SB_LINEDOWN, from);
        SendMessage(window, message, SB_ENDSCROLL, from);
        return;
    }
}

void trackScrollBar(Window& w, int bar, POINT screen)
{
    const HWND window = w.id;
    const bool down = isDown(w, bar);
    const RECT place = barRect(w, bar);
    const uint32_t message = down ? WM_VSCROLL : WM_HSCROLL;
    // A bar that is a window reports to its parent and names itself in lParam; one in a frame
    // reports to its own window with 0.
    const HWND target = bar == SB_CTL && w.parent ? w.parent->id : window;
    const auto tell = [&](int code, int position) {
        SendMessage(target, message, MAKELONG(uintptr_t(code), uintptr_t(position)),
                    bar == SB_CTL ? LPARAM(window) : 0);
    };
    const auto along = [&](POINT at) {
        RECT whole;
        GetWindowRect(window, &whole);
        return down ? at.y - whole.top - w.shift.y - place.top : at.x - whole.left - w.shift.x - place.left;
    };
    // What a press at this place means; -1: the thumb.
    const auto codeAt = [&](POINT at) {
        const Lengths l = lengthsOf(place, down, w.bars[bar]);
        const int x = along(at);
        return x < l.arrow             ? SB_LINEUP
            : x >= l.whole - l.arrow   ? SB_LINEDOWN
            : x < l.thumbAt            ? SB_PAGEUP
            : x >= l.thumbAt + l.thumb ? SB_PAGEDOWN
                                       : -1;
    };
    if (w.bars[bar].most <= w.bars[bar].least)
        return;
    const int code = codeAt(screen);
    if (code < 0) {
        const ScrollState before = w.bars[bar];
        // Where on the thumb it was seized. Taken off the pointer's place later, it keeps the
        // thumb from jumping to the pointer.
        const int grip = along(screen) - lengthsOf(place, down, before).thumbAt;
        int position = before.position;
        const bool kept = followMouse(w, [&](const MSG& m) {
            if (m.message != WM_MOUSEMOVE)
                return;
            // Reckoned with the state at the press, so a program that changes range or position in
            // its answers doesn't disturb the drag.
            const int next = positionAt(lengthsOf(place, down, before), before, along(m.pt) - grip);
            if (next == position)
                return;
            position = next;
            // Stored before the message, which has only 16 bits for the position: the program can
            // get the whole of it from GetScrollPos.
            w.bars[bar].position = position;
            drawNow(w, bar);
            tell(SB_THUMBTRACK, position);
        });
        if (!w.alive())
            return;
        // Where it stays is for the program to say.
        w.bars[bar].position = before.position;
        // If the drag wasn't completed, the program hears the position from before it and can go
        // back.
        tell(SB_THUMBPOSITION, kept ? position : before.position);
        if (w.alive())
            drawNow(w, bar);
    } else {
        // The first step comes with the press itself; the timer only adds the repeats.
        tell(code, 0);
        if (!w.alive())
            return;
        POINT last = screen;
        SetTimer(window, repeatTimer, firstRepeat, nullptr);
        // Ends the timer on every way out, by handle, as the window may be gone by then.
        AtExit stop([&] { KillTimer(window, repeatTimer); });
        followMouse(w, [&](const MSG& m) {
            if (m.message != WM_TIMER) {
                last = m.pt;
            } else if (m.wParam == repeatTimer) {
                // The same number replaces the running timer, which changes the first long wait
                // into the short one.
                SetTimer(window, repeatTimer, nextRepeat, nullptr);
                // The thumb stops below the pointer.
                if (codeAt(last) == code)
                    tell(code, 0);
            }
        });
    }
    if (w.alive())
        tell(SB_ENDSCROLL, 0);
}

bool SetScrollRange(HWND window, int bar, int least, int most, bool redraw)
{
    return change(window, [&](Window& w) {
        if (!knownBar(bar))
            return false;
        ScrollState& state = w.bars[bar];
        state.least = least;
        // A range the wrong way round becomes empty: 10 to 5 is stored as 10 to 10. The position
        // is then drawn into the new range, so 80 in 0 to 50 becomes 50.
        state.most = std::max(least, most);
        state.position = std::clamp(state.position, state.least, state.most);
        if (redraw)
            drawNow(w, bar);
        return true;
    });
}

int SetScrollPos(HWND window, int bar, int position, bool redraw)
{
    return change(window, [&](Window& w) {
        if (!knownBar(bar))
            return 0;
        ScrollState& state = w.bars[bar];
        // Stores the position held to the range and returns the one before. A redraw is left out
        // if the thumb stays where it is.
        const int before = std::exchange(state.position, std::clamp(position, state.least, state.most));
        if (redraw && before != state.position)
            drawNow(w, bar);
        return before;
    });
}

void SetScrollPage(HWND window, int bar, int page)
{
    change(window, [&](Window& w) {
        // The page decides the length of the thumb, so a new one is drawn at once; the same value
        // again costs nothing.
        if (knownBar(bar) && std::exchange(w.bars[bar].page, page) != page)
            drawNow(w, bar);
        return true;
    });
}

bool GetScrollRange(HWND window, int bar, int* least, int* most)
{
    return look(window, [&](const Window& w) {
        if (!knownBar(bar))
            return false;
        *least = w.bars[bar].least;
        *most = w.bars[bar].most;
        return true;
    });
}

int GetScrollPos(HWND window, int bar)
{
    return look(window, [&](const Window& w) { return knownBar(bar) ? w.bars[bar].position : 0; });
}

bool ShowScrollBar(HWND window, int bar, bool show)
{
    // Here the window is itself the bar, so it is shown or hidden as a whole and without being
    // activated.
    if (bar == SB_CTL) {
        ShowWindow(window, show ? SW_SHOWNA : SW_HIDE);
        return IsWindow(window);
    }
    return change(window, [&](Window& w) {
        // SB_BOTH differs from both SB_VERT and SB_HORZ and so gets both bits.
        const uint32_t bits = (bar != SB_VERT ? WS_HSCROLL : 0) | (bar != SB_HORZ ? WS_VSCROLL : 0);
        const uint32_t style = show ? w.style | bits : w.style & ~bits;
        if (style != w.style) {
            w.style = style;
            // The rectangle stays, but the bar takes room from the client area or gives it back:
            // SWP_FRAMECHANGED makes place() ask for it anew. The style has to be changed by then.
            place(w, 0, w.rect, SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
        }
        return true;
    });
}

}
