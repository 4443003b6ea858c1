// What a window does when its procedure leaves a message to the layer.

#include "platform/inner/tree.h"

#include "platform/inner/class.h"

namespace platform {

namespace {

// Answers messages that a window's procedure passes on. DefWindowProc finds the Window behind the
// handle, and its switch answers from fields such as text and icons, calls a helper, or starts
// another message. Alt+F4 shows the chain: it posts WM_SYSCOMMAND to the outermost window, whose
// default turns SC_CLOSE into WM_CLOSE, and the default for that destroys the window. A message
// without a case gets 0.
HWND topOf(const Window& w)
{
    const Window* top = &w;
    while (top->parent)
        top = top->parent;
    return top->id;
}

HBRUSH colourBrush(uint32_t message)
{
    switch (message) {
    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX: return GetSysColorBrush(COLOR_WINDOW);
    case WM_CTLCOLORSCROLLBAR: return GetSysColorBrush(COLOR_SCROLLBAR);
    }
    return GetSysColorBrush(COLOR_BTNFACE);
}

LRESULT systemCommand(Window& w, uint32_t command, LPARAM lParam)
{
    // The low four bits don't belong to the command: 0xF063 still counts as SC_CLOSE, 0xF060.
    switch (command & 0xFFF0) {
    case SC_CLOSE: return send(w, WM_CLOSE, 0, 0);
    case SC_MINIMIZE: ShowWindow(w.id, SW_MINIMIZE); return 0;
    case SC_MAXIMIZE: ShowWindow(w.id, SW_MAXIMIZE); return 0;
    case SC_RESTORE: ShowWindow(w.id, SW_RESTORE); return 0;
    }
    (void)lParam;
    return 0;
}

}

LRESULT DefWindowProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Window* const own = ownWindow(window);
    if (!own)
        return 0;
    Window& w = *own;
    switch (message) {
    case WM_NCCREATE:
    case WM_NCACTIVATE:
    case WM_QUERYENDSESSION:
    // 0 would have a meaning here: it stops the creation of a window, or refuses the end of the
    // session.
    case WM_QUERYOPEN: return 1;

    case WM_NCCALCSIZE: defaultClientArea(w, *reinterpret_cast<RECT*>(lParam)); return 0;
    case WM_WINDOWPOSCHANGED: defaultPosChanged(w, *reinterpret_cast<const WINDOWPOS*>(lParam)); return 0;

    case WM_SETTEXT: {
        const char* text = reinterpret_cast<const char*>(lParam);
        // The text is replaced under the tree's lock; a null pointer empties it.
        std::lock_guard hold(treeLock);
        w.text = text ? text : "";
        return 1;
    }
    case WM_GETTEXT: return copyText(w.text, reinterpret_cast<char*>(lParam), int(wParam));
    case WM_GETTEXTLENGTH: return LRESULT(w.text.size());

    case WM_CLOSE: DestroyWindow(window); return 0;
    case WM_SYSCOMMAND: return systemCommand(w, uint32_t(wParam), lParam);

    case WM_ACTIVATE:
        // A minimised window is activated without getting the focus.
        if (LOWORD(wParam) != WA_INACTIVE && !w.has(WS_MINIMIZE))
            SetFocus(window);
        return 0;
    case WM_CANCELMODE:
        if (GetCapture() == window)
            ReleaseCapture();
        return 0;
    case WM_SHOWWINDOW:
        // The owner is minimised or comes back.
        if (lParam == SW_PARENTCLOSING || lParam == SW_PARENTOPENING)
            place(w, 0, w.rect, SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE
                      | (wParam ? SWP_SHOWWINDOW : SWP_HIDEWINDOW));
        return 0;

    // The answer is the icon that was there before. wParam 1 is the big icon; any other value
    // means slot 0.
    case WM_SETICON: return std::exchange(w.icons[wParam == 1], HICON(lParam));
    case WM_GETICON: return w.icons[wParam == 1];

    case WM_SYSKEYDOWN:
        if (wParam == VK_F1 + 3 && GetKeyState(VK_MENU) < 0)
            PostMessage(topOf(w), WM_SYSCOMMAND, SC_CLOSE, 0);
        return 0;

    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORBTN:
    case WM_CTLCOLORDLG:
    case WM_CTLCOLORSCROLLBAR:
    case WM_CTLCOLORSTATIC: return LRESULT(colourBrush(message));
    }
    return 0;
}

}
