// The window of a status bar: its controls, and what the user does with them.

#include "runtime/viewers/statusbar.h"

#include "generated/scriptmessage.h"
#include "platform/control.h"
#include "platform/font.h"
#include "platform/input.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/statusbar.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/selection.h"
#include "runtime/viewers/windowprocs.h"
#include "util/language.h"

namespace runtime {
namespace {

constexpr int editFontKind = 14, barFontKind = 15;
// Agrees with the layout, which measures the field by the five digits of 65535.
constexpr WPARAM longestPageNumber = 5;
// Nothing shows there, but a click selects the page.
constexpr int selectPageWidth = 28;

// One for all bars: each edit control is of the same class and so had the same procedure before.
WNDPROC editClassProc = nullptr;

// Null before create has stored the pointer and again after destroy has cleared it; callers take
// that as no bar.
StatusBar* barOf(HWND window) { return pointerIn<StatusBar>(GetWindowLong(window, 0)); }

HFONT makeEditFont()
{
    LOGFONT font{.lfHeight = 15, .lfWeight = FW_NORMAL, .lfPitchAndFamily = FF_SWISS | VARIABLE_PITCH};
    CopyText(font.lfFaceName, sizeof font.lfFaceName, runtimeText(RuntimeText::StatusBarFace));
    LocalizeLogFont(editFontKind, &font);
    return CreateFontIndirect(&font);
}

bool create(HWND window)
{
    VIEWER* const viewer = ViewerFromWindow(GetParent(window));
    // The -1 that WM_CREATE then answers makes CreateWindowEx fail, and with it CreateStatusBar.
    if (!viewer)
        return false;
    auto* const bar = new StatusBar(*viewer, window);
    // Stored before the controls are made, so that messages arriving meanwhile find the bar.
    SetWindowLong(window, 0, toArg(bar));
    bar->font = CreateLocalizedFontFromStockFont(barFontKind, ANSI_VAR_FONT);
    bar->editFont = makeEditFont();
    // The id is also the index into controls, the layout's places and the button figures. The
    // controls start hidden and without size; StatusBarLayout places and shows them.
    for (HMENU id = 0; id < statusControlCount; id++)
        bar->controls[id] =
            CreateWindowEx(0, id == PageEdit ? "Edit" : "Button", "", WS_CHILD | (id == PageEdit ? 0 : BS_OWNERDRAW), 0,
                           0, 0, 0, window, id, state.module, nullptr);
    const HWND edit = bar->controls[PageEdit];
    editClassProc = WNDPROC(SetWindowLong(edit, GWL_WNDPROC, intptr_t(SubEditControlProc)));
    SendMessage(edit, EM_LIMITTEXT, longestPageNumber, 0);
    SendMessage(edit, WM_SETFONT, bar->editFont, 0);
    return true;
}

void destroy(StatusBar* bar)
{
    // The controls are destroyed after their parent gets WM_DESTROY. With the pointer gone, their
    // late messages take the default way and don't touch the deleted bar.
    SetWindowLong(bar->window, 0, 0);
    DeleteObject(bar->font);
    DeleteObject(bar->editFont);
    delete bar;
}

void setEditing(StatusBar& bar, bool editing)
{
    // Also stops a recursion: the layout hides the focused field, its WM_KILLFOCUS calls this
    // again with false, and by then the flag has changed.
    if (std::exchange(bar.editing, editing) == editing)
        return;
    // What was given up the last time is forgotten.
    if (editing)
        SetWindowText(bar.controls[PageEdit], "");
    StatusBarLayout(bar);
}

// He types on where he did before, perhaps in a viewer within this one.
void leaveBar(const VIEWER& viewer)
{
    const VIEWER* const before = lastActiveViewer();
    const bool isWithin =
        before && IsChild(viewer.hwndFrame, before->hwndClient) && IsWindowVisible(before->hwndClient);
    letUserTypeIn((isWithin ? *before : viewer).hwndClient);
}

// The page's scripts may close the viewer, and the bar with it.
void goToTypedPage(StatusBar& bar)
{
    // Taken now because the bar isn't to be used once leaveBar and the navigation have begun. The
    // number is read before its field is emptied for the same reason.
    VIEWER& viewer = bar.viewer;
    const std::string number = GetWindowText(bar.controls[PageEdit]);
    SetWindowText(bar.controls[PageEdit], "");
    setEditing(bar, false);
    leaveBar(viewer);
    const KeysKept keys(viewer);
    // Moving the focus can run scripts too, so the viewer may have been closed already.
    if (!viewer.closed)
        ViewerNavigate(PageBy::Name, number.c_str(), viewer);
    // Whatever went wrong on the way, the user hears a beep and no script error stays pending.
    if (environment.severity) {
        MessageBeep(0);
        ResetScriptError();
    }
}

void postCommand(const VIEWER& viewer, ScriptMessage command)
{
    // Posted, not sent: the script runs after the click is dealt with, so buttonClicked can still
    // use the bar.
    PostMessage(viewer.hwndFrame, WM_COMMAND, WPARAM(command), 0);
}

void buttonClicked(StatusBar& bar, uint16_t button)
{
    // Returns at once, since the bar may be gone afterwards and goToTypedPage has already moved
    // the focus.
    if (button == GoButton)
        return goToTypedPage(bar);
    if (button == CancelButton)
        setEditing(bar, false);
    else
        postCommand(bar.viewer, button == NextButton ? ScriptMessage::Next : ScriptMessage::Previous);
    leaveBar(bar.viewer);
}

void pressed(StatusBar& bar, int x, WPARAM keys)
{
    VIEWER& viewer = bar.viewer;
    // A negative state means that Alt is down now.
    if (keys & MK_CONTROL || GetAsyncKeyState(VK_MENU) < 0 || bar.editing)
        return;
    // If the page number is hidden, left equals right and no x fits.
    if (const RECT& number = bar.layout.pageNumber; x >= number.left && x < number.right) {
        setEditing(bar, true);
        // Comes after setEditing, whose layout has to show the field before it can take the focus.
        letUserTypeIn(bar.controls[PageEdit]);
    } else if (x > selectPageWidth || !viewer.onPage) {
        // A click from 0 to 28 goes on, but only while a page is shown and not its background.
        return;
    } else if (!isLayerSelected(viewer.selection)) {
        // Clicks take turns: the first has the page selected, the next clears the selection.
        letUserTypeIn(viewer.hwndFrame);
        postCommand(viewer, ScriptMessage::SelectPage);
    } else if (!UnselectAll(viewer)) {
        ResetScriptError();
    }
}

// Serves keys and characters alike, because the codes of the digit keys equal their characters.
// Digits of the number pad have other key codes and come through as WM_CHAR.
bool isDigit(WPARAM key) { return key >= '0' && key <= '9'; }

// False: the message is used up.
bool reachesEdit(StatusBar& bar, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_KILLFOCUS:
        // A click on one of the editor's buttons takes the focus before it counts.
        if (wParam != bar.controls[CancelButton] && wParam != bar.controls[GoButton])
            setEditing(bar, false);
        return true;
    case WM_KEYDOWN:
    case WM_KEYUP:
        // The page window gets Ctrl instead of the field, for which the line below answers false.
        if (wParam == VK_CONTROL)
            PostMessage(bar.viewer.hwndClient, message, wParam, lParam);
        return isDigit(wParam) || wParam == VK_RETURN || wParam == VK_ESCAPE || wParam == VK_BACK || wParam == VK_LEFT
            || wParam == VK_RIGHT;
    case WM_CHAR:
        // Looks like a click on the button, as BN_CLICKED is 0 in the high word. Being posted, it
        // hides the field only after this key is done with.
        if (wParam == VK_RETURN || wParam == VK_ESCAPE)
            PostMessage(bar.window, WM_COMMAND, wParam == VK_RETURN ? GoButton : CancelButton, bar.controls[PageEdit]);
        return isDigit(wParam) || wParam == VK_BACK;
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP:
        // Alt cancels the typing, and the key still goes on to the field.
        if (wParam == VK_MENU && bar.editing)
            buttonClicked(bar, CancelButton);
        return true;
    default:
        return true;
    }
}

}

StatusBar* statusBarOf(const VIEWER& viewer) { return barOf(viewer.statusBar.window); }

LRESULT StatusBarWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Handled before the bar is looked up, as there is none yet; messages that come even earlier
    // go to DefWindowProc.
    if (message == WM_CREATE)
        return create(window) ? 0 : -1;
    StatusBar* const bar = barOf(window);
    if (!bar)
        return DefWindowProc(window, message, wParam, lParam);
    // In this range wParam is the control's drawing context. The brush returned fills its
    // background, so the field looks like part of the bar.
    if (message >= WM_CTLCOLORMSGBOX && message <= WM_CTLCOLORSTATIC) {
        SetBkColor(HDC(wParam), GetSysColor(COLOR_BTNFACE));
        SetTextColor(HDC(wParam), GetSysColor(COLOR_BTNTEXT));
        return GetSysColorBrush(COLOR_BTNFACE);
    }
    switch (message) {
    case WM_DESTROY:
        destroy(bar);
        return 0;
    case WM_SIZE:
        // The layout starts from this width at the right edge, so it has to be stored first.
        bar->viewer.statusBar.width = LOWORD(lParam);
        StatusBarLayout(*bar);
        return 0;
    case WM_SETFOCUS:  // from a control that was hidden
        leaveBar(bar->viewer);
        return 0;
    case WM_PAINT:
        paintStatusBar(*bar);
        return 0;
    case WM_DRAWITEM:
        drawStatusButton(*pointerIn<const DRAWITEMSTRUCT>(lParam));
        return 1;
    case ShellColoursChanged:
        InvalidateRect(window, nullptr, true);
        return 0;
    case WM_COMMAND:
        // Ids below PageEdit are the buttons; notifications of the field end here without effect.
        if (HIWORD(wParam) == BN_CLICKED && LOWORD(wParam) < PageEdit)
            buttonClicked(*bar, LOWORD(wParam));
        return 0;
    case WM_LBUTTONDOWN:
        pressed(*bar, pointIn(lParam).x, wParam);
        return 0;
    default:
        return DefWindowProc(window, message, wParam, lParam);
    }
}

LRESULT SubEditControlProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    StatusBar* const bar = barOf(GetParent(window));
    // Without a bar the field behaves as a plain one, which covers its last messages while the
    // window is destroyed.
    return !bar || reachesEdit(*bar, message, wParam, lParam)
        ? CallWindowProc(editClassProc, window, message, wParam, lParam)
        : 0;
}

}
