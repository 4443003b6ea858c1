// Scroll bars: in a window's frame by its styles, or as windows of their own.

#include "platform/inner/scroll.h"

#include "platform/inner/class.h"
#include "platform/inner/handle.h"

#include "common/guards.h"

namespace platform {
namespace {

constexpr int arrowSize = 17, thumbSize = 17;
constexpr uintptr_t repeatTimer = 0xFFF0;
constexpr uint32_t firstRepeat = 250, nextRepeat = 50;

// Along the bar, from its beginning.
struct Lengths {
    int whole, arrow, thumb, thumbAt;

    int way() const { return whole - 2 * arrow - thumb; }
};

Lengths lengthsOf(const RECT& place, bool down, const ScrollState& state)
{
    const int whole = down ? place.bottom - place.top : place.right - place.left;
    Lengths l{whole, std::min(arrowSize, whole / 2), 0, 0};
    const bool room = whole >= 2 * arrowSize + thumbSize && state.most > state.least;
    l.thumb = room ? thumbSize : 0;
    l.thumbAt = l.arrow + (room ? MulDiv(l.way(), state.position - state.least, state.most - state.least) : 0);
    return l;
}

int positionAt(const Lengths& l, const ScrollState& state, int thumbAt)
{
    const int at = std::clamp(thumbAt - l.arrow, 0, l.way());
    return l.way() > 0 ? state.least + MulDiv(at, state.most - state.least, l.way()) : state.least;
}

bool isDown(const Window& w, int bar) { return bar == SB_VERT || (bar == SB_CTL && w.style & SBS_VERT); }

RECT barRect(const Window& w, int bar)
{
    return bar == SB_CTL ? RECT{0, 0, w.width(), w.height()} : scrollPlace(w, bar);
}

void drawNow(Window& w, int bar)
{
    const RECT place = barRect(w, bar);
    if (IsRectEmpty(&place) || !w.has(WS_VISIBLE))
        return;
    const HDC handle = makeContext(w, false, nullptr);
    if (const std::shared_ptr<Context> context = ContextOf(handle))
        drawScrollBar(*context, place, isDown(w, bar), w.bars[bar]);
    ReleaseDC(w.id, handle);
}

bool knownBar(int bar) { return bar >= SB_HORZ && bar <= SB_CTL; }

LRESULT scrollBarProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_PAINT: {
        PAINTSTRUCT paint;
        BeginPaint(window, &paint);
        if (const std::shared_ptr<Context> context = ContextOf(paint.hdc)) {
            const Window& w = *ownWindow(window);
            drawScrollBar(*context, barRect(w, SB_CTL), isDown(w, SB_CTL), w.bars[SB_CTL]);
        }
        EndPaint(window, &paint);
        return 0;
    }
    case WM_ERASEBKGND:
        return 1;
    case WM_ENABLE:
        InvalidateRect(window, nullptr, false);
        return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK: {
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
    const WNDCLASS description{.style = CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW | CS_GLOBALCLASS,
                               .lpfnWndProc = scrollBarProcedure,
                               .hCursor = IDC_ARROW,
                               .lpszClassName = "ScrollBar"};
    RegisterClass(&description);
}

void drawScrollBar(Context& context, RECT place, bool down, const ScrollState& state)
{
    const Lengths l = lengthsOf(place, down, state);
    const auto fill = [&](RECT r, int colour) {
        context.fill(rectangleOf(r).translated(context.origin.x, context.origin.y), GetSysColor(colour));
    };
    const auto part = [&](int from, int length) {
        return down ? RECT{place.left, place.top + from, place.right, place.top + from + length}
                    : RECT{place.left + from, place.top, place.left + from + length, place.bottom};
    };
    const auto raised = [&](RECT r) {
        fill(r, COLOR_3DDKSHADOW);
        fill({r.left, r.top, r.right - 1, r.bottom - 1}, COLOR_BTNHIGHLIGHT);
        fill({r.left + 1, r.top + 1, r.right - 1, r.bottom - 1}, COLOR_BTNSHADOW);
        fill({r.left + 1, r.top + 1, r.right - 2, r.bottom - 2}, COLOR_BTNFACE);
    };
    // A triangle of 7 by 4 pixels.
    const auto arrow = [&](RECT r, bool forward) {
        const int x = (r.left + r.right) / 2, y = (r.top + r.bottom) / 2;
        const int colour = state.most > state.least ? COLOR_BTNTEXT : COLOR_BTNSHADOW;
        for (int i = 0; i < 4; i++) {
            const int half = forward ? 3 - i : i, line = i - 2;
            fill(down ? RECT{x - half, y + line, x + half + 1, y + line + 1}
                      : RECT{x + line, y - half, x + line + 1, y + half + 1},
                 colour);
        }
    };
    // Lighter than the buttons, so that one sees where they end.
    context.fill(rectangleOf(part(l.arrow, l.whole - 2 * l.arrow)).translated(context.origin.x, context.origin.y),
                 RGB(0xF8, 0xF8, 0xF8));
    const RECT first = part(0, l.arrow), last = part(l.whole - l.arrow, l.arrow);
    raised(first);
    arrow(first, false);
    raised(last);
    arrow(last, true);
    if (l.thumb)
        raised(part(l.thumbAt, l.thumb));
}

void turnWheel(Window& w, int distance)
{
    const auto scrolls = [](const Window& at, int bar) { return at.bars[bar].most > at.bars[bar].least; };
    const auto isBar = [&](const Window* child) {
        return child->procedure == scrollBarProcedure && child->has(WS_VISIBLE | SBS_VERT) && scrolls(*child, SB_CTL);
    };
    for (Window* at = &w; at; at = at->parent) {
        const auto bar = std::ranges::find_if(at->children, isBar);
        const bool isBeside = bar != at->children.end();
        if (!isBeside && !(at->has(WS_VSCROLL) && scrolls(*at, SB_VERT)))
            continue;
        const HWND window = at->id;
        const LPARAM from = isBeside ? (*bar)->id : 0;
        for (int lines = std::abs(distance) / wheelLine; lines > 0; lines--)
            SendMessage(window, WM_VSCROLL, distance > 0 ? SB_LINEUP : SB_LINEDOWN, from);
        SendMessage(window, WM_VSCROLL, SB_ENDSCROLL, from);
        return;
    }
}

void trackScrollBar(Window& w, int bar, POINT screen)
{
    const HWND window = w.id;
    const bool down = isDown(w, bar);
    const RECT place = barRect(w, bar);
    const uint32_t message = down ? WM_VSCROLL : WM_HSCROLL;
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
        const int grip = along(screen) - lengthsOf(place, down, before).thumbAt;
        int position = before.position;
        const bool kept = followMouse(w, [&](const MSG& m) {
            if (m.message != WM_MOUSEMOVE)
                return;
            const int next = positionAt(lengthsOf(place, down, before), before, along(m.pt) - grip);
            if (next == position)
                return;
            position = next;
            w.bars[bar].position = position;
            drawNow(w, bar);
            tell(SB_THUMBTRACK, position);
        });
        if (!w.alive())
            return;
        // Where it stays is for the program to say.
        w.bars[bar].position = before.position;
        tell(SB_THUMBPOSITION, kept ? position : before.position);
        if (w.alive())
            drawNow(w, bar);
    } else {
        tell(code, 0);
        if (!w.alive())
            return;
        POINT last = screen;
        SetTimer(window, repeatTimer, firstRepeat, nullptr);
        AtExit stop([&] { KillTimer(window, repeatTimer); });
        followMouse(w, [&](const MSG& m) {
            if (m.message != WM_TIMER) {
                last = m.pt;
            } else if (m.wParam == repeatTimer) {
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
        const int before = std::exchange(state.position, std::clamp(position, state.least, state.most));
        if (redraw && before != state.position)
            drawNow(w, bar);
        return before;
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
    if (bar == SB_CTL) {
        ShowWindow(window, show ? SW_SHOWNA : SW_HIDE);
        return IsWindow(window);
    }
    return change(window, [&](Window& w) {
        const uint32_t bits = (bar != SB_VERT ? WS_HSCROLL : 0) | (bar != SB_HORZ ? WS_VSCROLL : 0);
        const uint32_t style = show ? w.style | bits : w.style & ~bits;
        if (style != w.style) {
            w.style = style;
            place(w, 0, w.rect, SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
        }
        return true;
    });
}

}
