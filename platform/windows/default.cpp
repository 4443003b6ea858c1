// What a window does when its procedure leaves a message to the layer.

#include "platform/inner/tree.h"

#include "platform/draw.h"
#include "platform/inner/bar.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/native.h"
#include "platform/inner/scroll.h"
#include "platform/text.h"

namespace platform {
namespace {

// Gives the standard answer to messages that a window procedure passes on. DefWindowProc picks the
// case by message and works on the Window behind the handle; frame, menu, cursor and colour
// messages go on to helpers. Several cases send or post a further message instead of acting at
// once, so the window's own procedure can still step in: a double click on the system menu becomes
// WM_SYSCOMMAND, that becomes WM_CLOSE, and only its default destroys the window. Alt and F10 are
// followed across messages by the queue's menuKey.
HBRUSH colourBrush(uint32_t message)
{
    switch (message) {
    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
        return GetSysColorBrush(COLOR_WINDOW);
    case WM_CTLCOLORSCROLLBAR:
        return GetSysColorBrush(COLOR_SCROLLBAR);
    }
    return GetSysColorBrush(COLOR_BTNFACE);
}

// The halves are signed, as a point may lie left of or above the origin: 0xFFF6 becomes -10, not
// 65526.
POINT pointOf(LPARAM packed) { return {int16_t(LOWORD(uintptr_t(packed))), int16_t(HIWORD(uintptr_t(packed)))}; }

void fillWithClassBrush(const Window& w, HDC context)
{
    RECT area;
    GetClipBox(context, &area);
    FillRect(context, &area, w.kind->description.hbrBackground);
}

// Over a child the parent chooses the shape first.
bool setCursor(Window& w, int part, LPARAM lParam)
{
    // A parent that also leaves this to the layer asks its own parent in turn, so the outermost
    // window chooses first.
    if (w.parent && part != HTERROR && send(*w.parent, WM_SETCURSOR, w.id, lParam))
        return true;
    uint32_t shape = IDC_ARROW;
    switch (part) {
    case HTCLIENT:
        // False tells a child that asked from below to go on with its own choice.
        if (!w.kind->description.hCursor)
            return false;
        SetCursor(w.kind->description.hCursor);
        return true;
    case HTLEFT:
    case HTRIGHT:
        shape = IDC_SIZEWE;
        break;
    case HTTOP:
    case HTBOTTOM:
        shape = IDC_SIZENS;
        break;
    case HTTOPLEFT:
    case HTBOTTOMRIGHT:
        shape = IDC_SIZENWSE;
        break;
    case HTTOPRIGHT:
    case HTBOTTOMLEFT:
        shape = IDC_SIZENESW;
        break;
    }
    SetCursor(LoadCursor(0, shape));
    return true;
}

// Alt and F10 open the menu line when nothing else came in between.
void menuKey(Window& w, uint32_t message, WPARAM key)
{
    Queue& queue = *w.queue;
    const bool down = message == WM_SYSKEYDOWN || message == WM_KEYDOWN;
    if (down) {
        // Each key that goes down replaces the candidate. Alt, then F, leaves 0, so letting go of
        // Alt opens nothing.
        queue.menuKey = key == VK_MENU || key == VK_F10 ? uint32_t(key) : 0;
        // VK_F1 + 3 is F4. With Alt held it closes the native top-level window, if there is one.
        const Window* const top = ownWindow(GetTopLevelWindow(w.id));
        // As a desktop does that has such a key of its own.
        if (key == VK_F1 + 3 && GetKeyState(VK_MENU) < 0 && top && top->native)
            top->native->close();
    } else if (queue.menuKey == key && key) {
        queue.menuKey = 0;
        // Posted, so the key message is done before the menu opens. The 0 means that no letter was
        // pressed.
        PostMessage(GetTopLevelWindow(w.id), WM_SYSCOMMAND, SC_KEYMENU, 0);
    }
}

LRESULT systemCommand(Window& w, uint32_t command, LPARAM lParam)
{
    // The low four bits may carry a detail, such as the part of the frame: 0xF012 counts as
    // 0xF010. frameCommand below gets the command with these bits.
    switch (command & 0xFFF0) {
    case SC_CLOSE:
        return send(w, WM_CLOSE, 0, 0);
    case SC_MINIMIZE:
        ShowWindow(w.id, SW_MINIMIZE);
        return 0;
    case SC_MAXIMIZE:
        ShowWindow(w.id, SW_MAXIMIZE);
        return 0;
    case SC_RESTORE:
        ShowWindow(w.id, SW_RESTORE);
        return 0;
    case SC_KEYMENU:
        // The low 16 bits hold what WM_SYSCHAR packed below: the character, then the result of
        // letterOfKey in the high byte.
        BarKey(w.id, uint16_t(lParam));
        return 0;
    case SC_MOUSEMENU:
        SystemMenu(w.id);
        return 0;
    }
    frameCommand(w, command, pointOf(lParam));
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
    case WM_QUERYENDSESSION:
    case WM_QUERYOPEN:
        return 1;

    case WM_NCCALCSIZE:
        w.leftToDefault = true;
        defaultClientArea(w, *reinterpret_cast<RECT*>(lParam));
        return 0;
    case WM_NCACTIVATE:
        // Stored first, so that the repainted frame shows the new state. A framed window has the
        // desktop's title bar, and there is nothing of ours to repaint.
        w.lit = wParam != 0;
        if (w.has(WS_CAPTION) && !w.framed)
            frameOutdated(w);
        return 1;
    case WM_NCPAINT:
        paintDefaultFrame(w);
        return 0;
    case WM_NCHITTEST:
        return hitFrame(w, pointOf(lParam));
    case WM_NCLBUTTONDOWN:
        pressFrame(w, int(wParam), pointOf(lParam));
        return 0;
    case WM_NCLBUTTONDBLCLK:
        // A double click on the system menu closes, and one on the title bar switches between
        // largest and normal size. Elsewhere it counts as another press, so that quick clicks on a
        // frame part aren't lost.
        if (wParam == HTSYSMENU)
            send(w, WM_SYSCOMMAND, SC_CLOSE, lParam);
        else if (wParam != HTCAPTION)
            pressFrame(w, int(wParam), pointOf(lParam));
        else if (w.has(WS_MAXIMIZEBOX) || w.has(WS_MINIMIZE))
            send(w, WM_SYSCOMMAND, w.style & (WS_MAXIMIZE | WS_MINIMIZE) ? SC_RESTORE : SC_MAXIMIZE, lParam);
        return 0;

    case WM_PAINT: {
        PAINTSTRUCT paint;
        // Even with nothing drawn the pair is needed: it marks the window as painted, or WM_PAINT
        // would come again without end.
        BeginPaint(window, &paint);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_ERASEBKGND:
        if (!w.kind->description.hbrBackground)
            return 0;
        fillWithClassBrush(w, HDC(wParam));
        return 1;
    case WM_WINDOWPOSCHANGED:
        defaultPosChanged(w, *reinterpret_cast<const WINDOWPOS*>(lParam));
        return 0;

    case WM_SETTEXT: {
        const char* text = reinterpret_cast<const char*>(lParam);
        {
            // The braces end the lock before titleChanged, which may carry out waiting news of
            // other windows as well.
            std::lock_guard hold(treeLock);
            w.text = text ? text : "";
        }
        titleChanged(w);
        publish(w);
        if (w.has(WS_CAPTION) && !w.framed)
            frameOutdated(w);
        return 1;
    }
    case WM_GETTEXT:
        return wParam ? CopyText(reinterpret_cast<char*>(lParam), wParam, w.text) : 0;
    case WM_GETTEXTLENGTH:
        return LRESULT(w.text.size());

    case WM_CLOSE:
        DestroyWindow(window);
        return 0;
    case WM_SYSCOMMAND:
        return systemCommand(w, uint32_t(wParam), lParam);

    case WM_ACTIVATE:
        // The high word of wParam is no part of the state, hence LOWORD. A minimised window
        // doesn't take the keys.
        if (LOWORD(wParam) != WA_INACTIVE && !w.has(WS_MINIMIZE))
            SetFocus(window);
        return 0;
    case WM_CANCELMODE:
        // Another window's capture must stay.
        if (GetCapture() == window)
            ReleaseCapture();
        return 0;
    // A plain ShowWindow comes with lParam 0 and needs nothing here. For the owner's sake only the
    // visibility changes: the flags keep place, size, order and activation.
    case WM_SHOWWINDOW:
        // The owner is minimised or comes back.
        if (lParam == SW_PARENTCLOSING || lParam == SW_PARENTOPENING)
            place(w, 0, w.rect,
                  SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | (wParam ? SWP_SHOWWINDOW : SWP_HIDEWINDOW));
        return 0;

    case WM_SETICON: {
        // Slot 1 is for wParam 1, slot 0 for any other value. The former handle goes back to the
        // caller.
        const HICON before = std::exchange(w.icons[wParam == 1], HICON(lParam));
        // This hands the desktop the icon along with the title.
        titleChanged(w);
        return before;
    }
    case WM_GETICON:
        return w.icons[wParam == 1];

    case WM_MOUSEWHEEL:
        // The turn is signed: 0xFF88 is -120, a step in the other direction.
        turnWheel(w, int16_t(HIWORD(wParam)), wParam & wheelSideways ? SB_HORZ : SB_VERT);
        return 0;
    case WM_SETCURSOR:
        // The hit code is signed too: without the cast, 0xFFFE would be 65534 and never equal
        // HTERROR, which is -2.
        return setCursor(w, int16_t(LOWORD(uintptr_t(lParam))), lParam);
    case WM_MOUSEACTIVATE: {
        // The parent's answer wins. 0 counts as none, and then the click activates the window.
        const LRESULT answer = w.parent ? send(*w.parent, WM_MOUSEACTIVATE, wParam, lParam) : 0;
        return answer ? answer : MA_ACTIVATE;
    }

    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP:
        menuKey(w, message, wParam);
        return 0;
    case WM_SYSCHAR:
        // Alt and a letter opens that menu of the frame.
        w.queue->menuKey = 0;
        // The candidate is dropped above so that letting go of Alt after the letter doesn't ask
        // for the menu a second time. Tab and Enter with Alt open no menu.
        if (GetKeyState(VK_MENU) < 0 && wParam != VK_TAB && wParam != VK_RETURN)
            PostMessage(GetTopLevelWindow(w.id), WM_SYSCOMMAND, SC_KEYMENU,
                        MAKEWORD(wParam, letterOfKey(wParam, lParam)));
        return 0;

    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORBTN:
    case WM_CTLCOLORDLG:
    case WM_CTLCOLORSCROLLBAR:
    case WM_CTLCOLORSTATIC:
        return LRESULT(colourBrush(message));
    }
    return 0;
}

}
