// What the standard controls have in common: how they talk to their parent, and
// the look of edges, surfaces and labels.

#include "platform/inner/control.h"

namespace platform {

RECT Control::client() const
{
    RECT r;
    GetClientRect(window, &r);
    return r;
}

// WM_COMMAND carries the control's number in the low word, the code in the high word and the
// control's window as lParam. SendMessage waits, so the listener's answer is the result.
LRESULT Control::notify(int code) const
{
    return SendMessage(listener(), WM_COMMAND, MAKELONG(number(), uintptr_t(code)), window);
}

LRESULT Control::handleOthers(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_SETFONT:
        // Only the handle is kept and WM_GETFONT returns the same one, so whoever sent the font
        // has to keep it alive.
        font = HFONT(wParam);
        // lParam asks for a redraw. Dialogs send 0 while they are still hidden.
        if (lParam)
            repaint();
        return 0;
    case WM_GETFONT:
        return font;
    case WM_ENABLE:
        repaint();
        return 0;
    case WM_ERASEBKGND:
        return 1;  // all is drawn by WM_PAINT, so nothing flickers
    }
    return DefWindowProc(window, message, wParam, lParam);
}

ControlContext::ControlContext(HWND window, HFONT font, uint32_t colourMessage, For use) : window_(window), use_(use)
{
    dc_ = use == For::Paint ? BeginPaint(window, &paint_) : GetDC(window);
    fontBefore_ = SelectObject(dc_, font ? font : GetStockObject(SYSTEM_FONT));
    const bool inner = colourMessage == WM_CTLCOLOREDIT || colourMessage == WM_CTLCOLORLISTBOX;
    SetTextColor(dc_, GetSysColor(inner ? COLOR_WINDOWTEXT : COLOR_BTNTEXT));
    SetBkColor(dc_, GetSysColor(inner ? COLOR_WINDOW : COLOR_BTNFACE));
    // Asked after the default colours are set, so that the parent can replace them in the same
    // context while it picks the brush.
    ground_ = HBRUSH(SendMessage(GetParent(window), colourMessage, dc_, window));
    // FillRect takes a system colour plus one in place of a brush; the one keeps colour 0 apart
    // from a null handle.
    if (!ground_)
        ground_ = HBRUSH((inner ? COLOR_WINDOW : COLOR_BTNFACE) + 1);
}

ControlContext::~ControlContext()
{
    // The borrowed font has to leave the context before that is given back.
    SelectObject(dc_, fontBefore_);
    if (use_ == For::Paint)
        EndPaint(window_, &paint_);
    else
        ReleaseDC(window_, dc_);
}

void fill(HDC dc, RECT r, int colour) { FillRect(dc, &r, HBRUSH(colour + 1)); }

void drawLabel(HDC dc, RECT r, const std::string& text, uint32_t format, bool enabled)
{
    const int mode = SetBkMode(dc, TRANSPARENT);
    const COLORREF colour = GetTextColor(dc);
    if (!enabled)
        SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    DrawText(dc, text.c_str(), int(text.size()), &r, format);
    SetTextColor(dc, colour);
    SetBkMode(dc, mode);
}

SIZE textSize(HDC dc, const std::string& text, uint32_t format)
{
    RECT r;
    DrawText(dc, text.c_str(), int(text.size()), &r, format | DT_CALCRECT);
    return {r.right, r.bottom};
}

}
