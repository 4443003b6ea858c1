// How the keyboard works a dialog: Tab and arrows go from control to control,
// mnemonics choose one, Return and Escape end the dialog.

#include "platform/inner/dialog.h"
#include "platform/inner/keyboard.h"

#include "platform/input.h"
#include "platform/letters.h"
#include "platform/process.h"

namespace platform {
namespace {

// Turns the key messages of a dialog into moves of the focus, clicks and commands. IsDialogMessage
// is the way in: it gives key presses to workKey and characters to workMnemonic, and dispatches
// what they leave over. The control with the focus is first asked by WM_GETDLGCODE which keys it
// wants for itself; such codes also tell labels, push buttons and radio buttons apart. The window
// order of the children decides the way of Tab, the reach of groups and which control a label
// names. TypedOn stands apart and remembers when a key last came.
bool canBeReached(HWND control)
{
    return (GetWindowLong(control, GWL_STYLE) & (WS_VISIBLE | WS_DISABLED)) == WS_VISIBLE;
}

bool hasStyle(HWND control, uint32_t style) { return GetWindowLong(control, GWL_STYLE) & style; }

std::vector<HWND> controlsOf(HWND dialog)
{
    std::vector<HWND> result;
    for (HWND child = GetWindow(dialog, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
        result.push_back(child);
    return result;
}

// The control of the dialog that a window is or lies in: an edit inside a combo
// box stands for that.
HWND controlWith(HWND dialog, HWND window)
{
    // The dialog itself, and a window outside it, end the climb with 0.
    while (window && window != dialog) {
        const HWND parent = GetParent(window);
        if (parent == dialog)
            return window;
        window = parent;
    }
    return 0;
}

bool hasMnemonic(HWND control, char wanted)
{
    // Other kinds are left out because an ampersand in the text of, say, an edit is only text. The
    // same goes for labels with SS_NOPREFIX.
    const int code = dialogCode(control);
    if (!(code & (DLGC_STATIC | DLGC_BUTTON)) || (code & DLGC_STATIC && hasStyle(control, SS_NOPREFIX)))
        return false;
    const std::string text = GetWindowText(control);
    // A doubled ampersand is a plain one, so both are skipped: in "R&&D &Save" the search goes
    // from 1 to 5 and finds S. Only the first real mnemonic counts.
    for (size_t i = text.find('&'); i != text.npos && i + 1 < text.size(); i = text.find('&', i + 2))
        if (text[i + 1] != '&')
            return AltLetter(text[i + 1]) == AltLetter(wanted);
    return false;
}

bool isPushButton(int code) { return code & (DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON); }

void press(HWND control)
{
    focusByKeyboard(control);
    SendMessage(control, BM_CLICK, 0, 0);
}

bool workLetter(HWND dialog, HWND focus, char letter)
{
    const std::vector<HWND> controls = controlsOf(dialog);
    const auto from = std::find(controls.begin(), controls.end(), controlWith(dialog, focus));
    // The search starts behind the focus and ends with the focus itself: of 4 controls with the
    // focus on 2, the order is 3, 0, 1, 2. Without a focus, count - 1 makes it start at 0. If
    // there are no controls it wraps, but then the loop never runs.
    const size_t count = controls.size(), start = from == controls.end() ? count - 1 : size_t(from - controls.begin());
    std::vector<HWND> found;
    for (size_t i = 1; i <= count; i++)
        if (const HWND control = controls[(start + i) % count]; canBeReached(control) && hasMnemonic(control, letter))
            found.push_back(control);
    if (found.empty())
        return false;
    const HWND control = found.front();
    const int code = dialogCode(control);
    if (code & DLGC_STATIC) {
        // A label or group names the control behind it.
        for (auto next = std::find(controls.begin(), controls.end(), control) + 1; next != controls.end(); ++next)
            if (canBeReached(*next) && !(dialogCode(*next) & DLGC_STATIC)) {
                focusByKeyboard(*next);
                break;
            }
    } else if (found.size() > 1) {
        // As the search starts behind the focus, the next press of the letter reaches the next
        // one.
        focusByKeyboard(control);  // one of several: the letter goes round them
    } else {
        press(control);
    }
    return true;
}

bool workMnemonic(HWND dialog, const MSG& m)
{
    // If the character matches nothing, the letter of the key itself gets a second try; 0 means it
    // has none.
    const char ofKey = letterOfKey(m.wParam, m.lParam);
    return workLetter(dialog, m.hwnd, char(m.wParam)) || (ofKey && workLetter(dialog, m.hwnd, ofKey));
}

void command(HWND dialog, int id)
{
    const HWND button = GetDlgItem(dialog, id);
    // A missing button doesn't stop the command: Escape sends IDCANCEL even to a dialog without
    // such a button. Only a disabled one does.
    if (!button || IsWindowEnabled(button))
        SendMessage(dialog, WM_COMMAND, MAKELONG(uintptr_t(id), BN_CLICKED), button);
    else
        MessageBeep(0);
}

void workReturn(HWND dialog, HWND focus)
{
    const HWND control = controlWith(dialog, focus);
    // A push button with the focus goes before the default button; with neither, the answer is
    // IDOK.
    const HWND button = control && isPushButton(dialogCode(control)) ? control : defaultButton(dialog);
    command(dialog, button ? GetDlgCtrlID(button) : IDOK);
}

void workArrow(HWND dialog, HWND focus, bool previous)
{
    const HWND from = controlWith(dialog, focus);
    const HWND next = GetNextDlgGroupItem(dialog, from, previous);
    if (!next || next == from)
        return;
    // Among radio buttons the arrows choose.
    if (dialogCode(next) & DLGC_RADIOBUTTON)
        press(next);
    else
        focusByKeyboard(next);
}

bool workKey(HWND dialog, const MSG& m)
{
    // Asked with the key and its message, unlike in dialogCode, because the answer may depend on
    // them: an Edit of many lines wants Return only at times.
    const int code = int(SendMessage(m.hwnd, WM_GETDLGCODE, m.wParam, reinterpret_cast<LPARAM>(&m)));
    if (code & DLGC_WANTALLKEYS)
        return false;
    switch (m.wParam) {
    case VK_TAB:
        if (code & DLGC_WANTTAB || GetKeyState(VK_CONTROL) < 0)
            return false;
        SendMessage(dialog, WM_NEXTDLGCTL, GetKeyState(VK_SHIFT) < 0, 0);
        return true;
    case VK_LEFT:
    case VK_UP:
    case VK_RIGHT:
    case VK_DOWN:
        if (code & DLGC_WANTARROWS)
            return false;
        workArrow(dialog, m.hwnd, m.wParam == VK_LEFT || m.wParam == VK_UP);
        return true;
    case VK_RETURN:
        // Held, it has answered the dialog before.
        if (!(m.lParam >> 30 & 1))
            workReturn(dialog, m.hwnd);
        return true;
    case VK_ESCAPE:
    case VK_CANCEL:
        command(dialog, IDCANCEL);
        return true;
    }
    return false;
}

}

int dialogCode(HWND control) { return int(SendMessage(control, WM_GETDLGCODE, 0, 0)); }

void focusByKeyboard(HWND control)
{
    SetFocus(control);
    // Afterwards: the list of a combo box that has the focus already takes it back from its text.
    if (dialogCode(control) & DLGC_HASSETSEL)
        SendMessage(control, EM_SETSEL, 0, -1);
}

HWND defaultButton(HWND dialog)
{
    for (const HWND control : controlsOf(dialog))
        if (dialogCode(control) & DLGC_DEFPUSHBUTTON)
            return control;
    return 0;
}

HWND GetNextDlgTabItem(HWND dialog, HWND control, bool previous)
{
    const std::vector<HWND> controls = controlsOf(dialog);
    const size_t count = controls.size();
    const auto from = std::find(controls.begin(), controls.end(), controlWith(dialog, control));
    // Without a starting control, forward begins at the first and backward at the last: of 5, (0 +
    // 4) % 5 is 4.
    size_t at = from != controls.end() ? size_t(from - controls.begin()) : previous ? 0 : count - 1;
    for (size_t tries = count; tries > 0; tries--) {
        // Adding count - 1 steps back without going below zero. The last try is the starting
        // control, so a lone tab stop finds itself.
        at = (at + (previous ? count - 1 : 1)) % count;
        if (canBeReached(controls[at]) && hasStyle(controls[at], WS_TABSTOP))
            return controls[at];
    }
    return IsWindow(control) ? control : 0;
}

HWND GetNextDlgGroupItem(HWND dialog, HWND control, bool previous)
{
    const std::vector<HWND> controls = controlsOf(dialog);
    if (controls.empty())
        return 0;
    auto from = std::find(controls.begin(), controls.end(), controlWith(dialog, control));
    if (from == controls.end())
        from = controls.begin();
    // A group reaches from a control with the group style to the next such one.
    auto first = from, last = from + 1;
    // With A and D starting groups among A B C D, C gives first = A and last = D, so count is 3.
    // Forward from C is (2 + 1) % 3, which is A, and backward is (2 + 2) % 3, which is B.
    while (first != controls.begin() && !hasStyle(*first, WS_GROUP))
        --first;
    while (last != controls.end() && !hasStyle(*last, WS_GROUP))
        ++last;
    const size_t count = size_t(last - first);
    size_t at = size_t(from - first);
    for (size_t tries = count; tries > 0; tries--) {
        at = (at + (previous ? count - 1 : 1)) % count;
        if (canBeReached(first[ptrdiff_t(at)]) && !(dialogCode(first[ptrdiff_t(at)]) & DLGC_STATIC))
            return first[ptrdiff_t(at)];
    }
    return control;
}

TypedOn::TypedOn() : quietSince_(GetTickCount()) {}

// Answers true for text that meets a push button, and for a Return less than 500 ms after the last
// key counted here or after construction. Keys that meet another control leave the clock alone.
bool TypedOn::takes(HWND dialog, const MSG& m)
{
    constexpr uint32_t timeToLook = 500;
    const bool isDown = m.message == WM_KEYDOWN;
    if ((!isDown && m.message != WM_CHAR) || !isPushButton(dialogCode(m.hwnd)))
        return false;
    const bool isMove = isDown && (m.wParam == VK_TAB || (m.wParam >= VK_LEFT && m.wParam <= VK_DOWN));
    const bool isReturn = isDown && m.wParam == VK_RETURN;
    // The space bar has been taken as a key when its letter comes.
    const bool isText = isDown ? !isMove && m.wParam >= VK_SPACE && m.wParam <= VK_DELETE : m.wParam != ' ';
    if (!isMove && !isReturn && !isText)
        return false;
    // The unsigned difference stays right when the tick count wraps. Moves restart the clock too.
    const uint32_t now = GetTickCount(), quiet = now - std::exchange(quietSince_, now);
    if (isText)
        SetFocus(defaultButton(dialog));  // wherever his Tab has led
    return isText || (isReturn && quiet < timeToLook);
}

bool IsDialogMessage(HWND dialog, MSG* message)
{
    // False leaves the message to the caller. True means that it is used up or already dispatched,
    // so it mustn't be dispatched again.
    if (!IsWindow(dialog) || !message->hwnd || (message->hwnd != dialog && !IsChild(dialog, message->hwnd)))
        return false;
    // A copy, so nothing that the handlers do to the caller's MSG can change what is dispatched
    // below.
    const MSG m = *message;
    switch (m.message) {
    case WM_SYSKEYDOWN:  // without Alt: nobody has the focus
        // Bit 29 is set while Alt is down.
        if (!(m.lParam >> 29 & 1) && workKey(dialog, m))
            return true;
        break;
    case WM_KEYDOWN:
        if (workKey(dialog, m))
            return true;
        break;
    case WM_CHAR: {
        const int code = int(SendMessage(m.hwnd, WM_GETDLGCODE, m.wParam, reinterpret_cast<LPARAM>(&m)));
        if (code & (DLGC_WANTCHARS | DLGC_WANTALLKEYS) || (code & DLGC_WANTTAB && m.wParam == VK_TAB))
            break;
        // A letter that no control answers to beeps and is used up. A blank is dispatched, since a
        // button works with it.
        if (m.wParam > ' ' && !workMnemonic(dialog, m))
            MessageBeep(0);
        if (m.wParam != ' ')
            return true;
        break;
    }
    case WM_SYSCHAR:
        // Without a match the message goes on, so Alt and a letter can still open a menu.
        if (m.wParam > ' ' && GetKeyState(VK_MENU) < 0 && workMnemonic(dialog, m))
            return true;
        break;
    }
    TranslateMessage(&m);
    DispatchMessage(&m);
    return true;
}

}
