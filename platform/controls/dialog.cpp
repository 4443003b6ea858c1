// Dialogs: made from their texts, run with or without a loop of their own, and
// what they do when their procedure leaves a message to them.

#include "platform/inner/dialog.h"

#include "platform/endrequest.h"
#include "platform/font.h"
#include "platform/inner/attention.h"
#include "platform/inner/look.h"
#include "platform/inner/thread.h"
#include "platform/inner/tree.h"
#include "platform/module.h"
#include "platform/monitor.h"
#include "platform/process.h"

#include "common/guards.h"

#include <chrono>

namespace platform {
namespace {

constexpr const char* className = "#32770";  // scripts look for it
// Has to hold the slots DWL_DLGPROC and DWL_MSGRESULT, which DefDlgProc reads and writes.
constexpr int extraBytes = 30;
// A property and no slot: any window may be asked whether it is a dialog.
constexpr const char* record = "VellumiaDialog";

// State of one dialog, kept from its first message to WM_NCDESTROY. The window's property holds
// one shared_ptr and running functions hold copies, so the state outlives a window that is
// destroyed in the middle of a call. It owns the font.
struct Dialog {
    ~Dialog()
    {
        if (font)
            DeleteObject(font);
    }

    HFONT font = 0;
    int unitX = 8, unitY = 16;  // pixels of 4 and 8 dialog units: the system font's
    HWND focus = 0;             // control that gets it back
    // Set for modal dialogs only. enableOwner() clears it as it wakes the owner, so that this
    // happens once.
    HWND disabledOwner = 0;
    // Set by EndDialog(); the loop in runDialogBox() stops on it.
    bool ended = false;
    bool isClosed = false;  // by Escape, Cancel or the close box
    intptr_t result = 0;
};

std::string (*dialogsOrigin)() = [] { return std::string(); };
bool (*dialogsGuard)() = [] { return true; };
// Whose dialog is in front.
std::optional<std::string> originInFront;

// By the user, of those that somebody has brought up whom he doesn't trust, and when the last one went.
int closedInARow = 0;
// Of the real time: a test's own clock leaps over waits.
std::chrono::steady_clock::time_point lastEnd;

// The time is stamped with the count because WindowsClosedInARow() lets the count lapse.
void setClosedInARow(int count)
{
    closedInARow = count;
    lastEnd = std::chrono::steady_clock::now();
}

// Null for a window that is no dialog.
std::shared_ptr<Dialog> dialogOf(HWND window)
{
    // The property is a pointer to a shared_ptr on the heap. The caller gets a copy, which stays
    // valid when DefDlgProc deletes the held one.
    const auto* held = reinterpret_cast<std::shared_ptr<Dialog>*>(GetProp(window, record));
    return held ? *held : nullptr;
}

bool holds(HWND dialog, HWND window) { return window && IsChild(dialog, window); }

void keepFocus(Dialog& d, HWND window)
{
    // If the focus is elsewhere, the control remembered earlier stays.
    if (holds(window, GetFocus()))
        d.focus = GetFocus();
}

void giveFocusBack(Dialog& d, HWND window)
{
    // Since it was remembered, the control may have been destroyed, disabled or hidden. Then the
    // first one that Tab reaches takes its place.
    if (!holds(window, d.focus) || !IsWindowEnabled(d.focus) || !IsWindowVisible(d.focus))
        d.focus = GetNextDlgTabItem(window, 0, false);
    if (d.focus && GetFocus() != d.focus)
        SetFocus(d.focus);
}

// For these messages the procedure's return value is itself the answer. For others it only says
// "handled", and the answer lies in DWL_MSGRESULT.
bool answersDirectly(uint32_t message)
{
    return message == WM_INITDIALOG || message == WM_COMPAREITEM || message == WM_VKEYTOITEM || message == WM_CHARTOITEM
        || message == WM_QUERYDRAGICON || (message >= WM_CTLCOLORMSGBOX && message <= WM_CTLCOLORSTATIC);
}

void makeDefault(HWND dialog, int id)
{
    // The old default button becomes plain first, so that there are never two. If the id belongs
    // to no push button, the dialog is left without one.
    if (const HWND before = defaultButton(dialog))
        SendMessage(before, BM_SETSTYLE, BS_PUSHBUTTON, 1);
    if (const HWND now = GetDlgItem(dialog, id); now && dialogCode(now) & DLGC_UNDEFPUSHBUTTON)
        SendMessage(now, BM_SETSTYLE, BS_DEFPUSHBUTTON, 1);
}

// Reached when the procedure is missing or has answered 0. What is not treated here goes on to
// DefWindowProc.
LRESULT workDefault(Dialog& d, HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_ERASEBKGND: {
        RECT area;
        GetClipBox(HDC(wParam), &area);
        // Sent to the dialog itself, so it passes through DefDlgProc and the procedure can choose
        // the brush.
        const HBRUSH ground = HBRUSH(SendMessage(window, WM_CTLCOLORDLG, wParam, window));
        FillRect(HDC(wParam), &area, ground ? ground : HBRUSH(COLOR_BTNFACE + 1));
        return 1;
    }
    case WM_ACTIVATE:
        // The high word of wParam tells that the window is minimized; then no control should take
        // the focus.
        if (LOWORD(wParam) == WA_INACTIVE)
            keepFocus(d, window);
        else if (IsWindowVisible(window) && !HIWORD(wParam))
            giveFocusBack(d, window);
        return 0;
    case WM_SETFOCUS:
        if (IsWindowVisible(window))
            giveFocusBack(d, window);
        return 0;
    // Hidden or disabled, it loses the focus before it hears of it.
    case WM_CANCELMODE:
    case WM_SHOWWINDOW:
        // wParam is 0 for WM_CANCELMODE and for a WM_SHOWWINDOW that hides. When the dialog is
        // being shown, there is nothing to remember.
        if (!wParam)
            keepFocus(d, window);
        break;
    case WM_CLOSE: {
        // Closing is turned into a click on Cancel, which leaves the decision to the procedure.
        // Without such a button the command is sent all the same, with a null handle; a disabled
        // button forbids closing. It is posted, so WM_CLOSE returns before the command is handled.
        const HWND cancel = GetDlgItem(window, IDCANCEL);
        if (cancel && !IsWindowEnabled(cancel))
            MessageBeep(0);
        else
            PostMessage(window, WM_COMMAND, MAKELONG(IDCANCEL, BN_CLICKED), cancel);
        return 0;
    }
    case WM_NEXTDLGCTL: {
        // If the low word of lParam is set, wParam is the control itself. Otherwise wParam is a
        // direction: 0 for the next control, anything else for the previous one.
        const HWND next = LOWORD(uintptr_t(lParam)) ? HWND(wParam) : GetNextDlgTabItem(window, GetFocus(), wParam != 0);
        if (next)
            focusByKeyboard(next);
        return 0;
    }
    case DM_GETDEFID: {
        const HWND button = defaultButton(window);
        // The flag in the high word tells a button whose id is 0 from no button at all.
        return button ? MAKELONG(uintptr_t(GetDlgCtrlID(button)), DC_HASDEFID) : 0;
    }
    case DM_SETDEFID:
        makeDefault(window, int(wParam));
        return 1;
    // The font was settled by chooseFont(), and the units were measured with it. makeDialog()
    // sends this message only so that the procedure hears of the font.
    case WM_SETFONT:
        return 0;
    case WM_GETFONT:
        return d.font;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const WNDCLASS description{.style = CS_DBLCLKS | CS_GLOBALCLASS | CS_DESKTOPLOOK,
                           .lpfnWndProc = DefDlgProc,
                           .cbWndExtra = extraBytes,
                           .hCursor = IDC_ARROW,
                           .lpszClassName = className};
// Registered while the program's globals are set up, so no dialog may be made before that.
const ATOM registered = RegisterClass(&description);

void chooseFont(Dialog& d, const TemplateLine& line)
{
    // Without a size in the template, the font stays 0 and the units stay 8 by 16.
    if (!line.points)
        return;
    const HDC dc = GetDC(0);
    // A point is 1/72 inch: 8 points at 96 pixels per inch are 10.67, rounded to 11.
    int height = MulDiv(line.points, GetDeviceCaps(dc, LOGPIXELSY), 72);
    std::string face = line.face;
    if (face == "MS Shell Dlg") {
        // lfHeight is negative when it means the height of the characters, hence the sign. The
        // larger of both heights wins, so the desktop's font can enlarge the dialog but not shrink
        // it.
        height = std::max(height, int(-desktopFont().lfHeight));
        face = desktopFont().lfFaceName;
    }
    // The negative height asks for characters of that size, without the leading above them.
    d.font = CreateFont(-height, 0, 0, 0, FW_NORMAL, 0, 0, 0, 0, 0, 0, 0, VARIABLE_PITCH | FF_SWISS, face.c_str());
    const HFONT before = SelectObject(dc, d.font);
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    SIZE extent;
    GetTextExtentPoint32(dc, letters.data(), int(letters.size()), &extent);
    // The 52 letters divided by 26 give twice the average width; adding 1 before halving rounds
    // it. An extent of 338 gives 13, then 14 / 2 = 7.
    d.unitX = (extent.cx / 26 + 1) / 2;
    // Templates are measured for lines of 13 pixels at 8 points, whatever face
    // stands in for theirs. That of the desktop may need more.
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    // 11 pixels, which are 8 points at 96 per inch, give the 13 of the templates. A face with
    // taller lines raises this, or its text would be cut off.
    d.unitY = std::max(MulDiv(height, 13, 11), int(metrics.tmHeight));
    SelectObject(dc, before);
    ReleaseDC(0, dc);
}

// Four units across make one unitX, eight down one unitY. With 6 by 13 pixels, a size of 50 by 14
// units becomes 75 by 23. Callers pass width and height as right and bottom.
RECT pixelsOf(const Dialog& d, RECT units)
{
    return {MulDiv(units.left, d.unitX, 4), MulDiv(units.top, d.unitY, 8), MulDiv(units.right, d.unitX, 4),
            MulDiv(units.bottom, d.unitY, 8)};
}

// Over which a dialog without an owner belongs: the user looks there. 0: there is none.
HWND frontWindow()
{
    HWND found = 0;
    const auto take = [](HWND window, LPARAM result) {
        if (IsWindowVisible(window) && !IsIconic(window) && !GetWindow(window, GW_OWNER))
            *reinterpret_cast<HWND*>(result) = window;
        // False ends the enumeration, so the first window that fits is kept.
        return !*reinterpret_cast<HWND*>(result);
    };
    EnumThreadWindows(GetCurrentThreadId(), take, reinterpret_cast<LPARAM>(&found));
    return found;
}

// The template tells the size of the client area; what the frame adds is known
// only when there is one.
void placeDialog(const Dialog& d, HWND window, HWND owner, const TemplateLine& line)
{
    const RECT wanted = pixelsOf(d, {line.x, line.y, line.width, line.height});
    RECT client, r;
    GetClientRect(window, &client);
    GetWindowRect(window, &r);
    // Window size less client size is what the frame takes. If the trial window is 100 wide with a
    // client area of 94, a wanted width of 300 becomes 306.
    const int width = wanted.right + r.right - r.left - client.right,
              height = wanted.bottom + r.bottom - r.top - client.bottom;
    POINT at = {wanted.left, wanted.top};
    // A child stays where its template puts it, in its parent's coordinates.
    if (!(line.style & WS_CHILD)) {
        const bool above = IsWindowVisible(owner) && !IsIconic(owner);
        const HWND below = above ? owner : frontWindow();
        const RECT work = WorkAreaOf(below);
        RECT around = work;
        // A position of 0, 0 counts as none given: the dialog is centred over the window below it.
        // DS_CENTER centres it in the work area instead, even if a position is given.
        if ((line.x == 0 && line.y == 0) || line.style & DS_CENTER) {
            if (below && !(line.style & DS_CENTER))
                GetWindowRect(below, &around);
            at = {(around.left + around.right - width) / 2, (around.top + around.bottom - height) / 2};
        } else if (above) {
            // With a visible owner the template's position counts from the owner's client area;
            // without one it is taken as a place on the screen.
            ClientToScreen(owner, &at);
        }
        // The left and top edges win when the dialog is too large. With a work area from 0 to 800
        // and a width of 900, min gives at most -100 and max brings it back to 0, so the start of
        // the title bar stays in reach.
        at.x = std::max(work.left, std::min(at.x, work.right - width));
        at.y = std::max(work.top, std::min(at.y, work.bottom - height));
    }
    SetWindowPos(window, 0, at.x, at.y, width, height, SWP_NOZORDER | SWP_NOACTIVATE);
}

bool makeControl(const Dialog& d, HWND dialog, HMODULE module, const TemplateLine& line)
{
    const RECT place = pixelsOf(d, {line.x, line.y, line.width, line.height});
    uint32_t style = line.style | WS_CHILD | WS_VISIBLE, exStyle = line.exStyle.value_or(0);
    WNDCLASS kind;
    // Only a template line that names no extended style gets the sunken edge. It replaces the thin
    // border, since both together would draw two frames.
    if (!line.exStyle && GetClassInfo(0, line.className.c_str(), &kind)
        && (std::string_view(kind.lpszClassName) == "Edit" || std::string_view(kind.lpszClassName) == "ListBox")) {
        exStyle |= WS_EX_CLIENTEDGE;
        style &= ~WS_BORDER;
    }
    const HWND control = CreateWindowEx(exStyle, line.className.c_str(), line.text.c_str(), style, place.left,
                                        place.top, place.right, place.bottom, dialog, HMENU(line.id), module, nullptr);
    if (control && d.font)
        SendMessage(control, WM_SETFONT, d.font, 0);
    return control != 0;
}

void destroyQuietly(HWND window)
{
    try {
        DestroyWindow(window);
    } catch (...) {
        // The first error is on its way already.
    }
}

// Behind a window that stays above all others nobody could answer a dialog.
uint32_t topmostLikeOthers()
{
    uint32_t found = 0;
    EnumThreadWindows(
        GetCurrentThreadId(),
        [](HWND window, LPARAM styles) {
            // The flags are gathered with "or", so one visible topmost window of this thread is
            // enough.
            if (IsWindowVisible(window))
                *reinterpret_cast<uint32_t*>(styles) |= uint32_t(GetWindowLong(window, GWL_EXSTYLE)) & WS_EX_TOPMOST;
            return true;
        },
        reinterpret_cast<LPARAM>(&found));
    return found;
}

// Made, but not shown yet. The procedure has seen WM_INITDIALOG.
HWND makeDialog(HMODULE module, const void* text, HWND owner, DLGPROC procedure, LPARAM parameter, HWND disabledOwner,
                bool* show)
{
    // A null text is read like an empty one.
    const auto lines = readTemplate(text ? static_cast<const char*>(text) : "");
    if (!lines) {
        SetLastError(ERROR_INVALID_DATA);
        return 0;
    }
    // The first line describes the dialog itself, the ones after it its controls.
    const TemplateLine& first = lines->front();
    *show = first.style & WS_VISIBLE;
    const uint32_t exStyle = first.exStyle.value_or(first.style & DS_MODALFRAME ? WS_EX_DLGMODALFRAME : 0);
    // The size of 100 by 100 is only for measuring the frame in placeDialog(). WS_VISIBLE is held
    // back and reported through show, so that nobody sees the dialog being put together.
    const HWND window = CreateWindowEx(exStyle | topmostLikeOthers(), className, first.text.c_str(),
                                       first.style & ~WS_VISIBLE, 0, 0, 100, 100, owner, 0, module, nullptr);
    if (!window)
        return 0;
    // Until this is cancelled, each return and each exception takes the half-made window away
    // again, with the controls it has so far.
    AtExit refuse([&] { destroyQuietly(window); });
    // DefDlgProc has made the record already, during the messages of CreateWindowEx.
    const std::shared_ptr<Dialog> d = dialogOf(window);
    // Has to be there before the procedure runs: it may call EndDialog() as early as
    // WM_INITDIALOG, and that wakes the owner.
    d->disabledOwner = disabledOwner;
    // The font comes before the placing, because it sets the units in which the template measures.
    chooseFont(*d, first);
    placeDialog(*d, window, owner, first);
    // Installed only now, so the procedure misses the messages of the window's creation, when
    // there was neither font nor size.
    SetWindowLong(window, DWL_DLGPROC, reinterpret_cast<intptr_t>(procedure));
    if (d->font)
        SendMessage(window, WM_SETFONT, d->font, 0);
    for (size_t i = 1; i < lines->size(); i++)
        if (!makeControl(*d, window, module, (*lines)[i]))
            return 0;

    const HWND control = GetNextDlgTabItem(window, 0, false);
    // An answer of 0 means that the procedure has set the focus itself. It may also have destroyed
    // the window.
    if (SendMessage(window, WM_INITDIALOG, control, parameter) && IsWindow(window)) {
        // The first that can be reached now: the procedure may have disabled some.
        d->focus = GetNextDlgTabItem(window, 0, false);
        // The whole text is selected, so that typing replaces it.
        if (d->focus && dialogCode(d->focus) & DLGC_HASSETSEL)
            SendMessage(d->focus, EM_SETSEL, 0, -1);
        if (GetActiveWindow() == window)
            SetFocus(d->focus);
    }
    refuse.cancel();
    // Comes after WM_INITDIALOG, so that a title set by the procedure gets the origin too.
    SetWindowText(window, TitleWithOrigin(GetWindowText(window)).c_str());
    return window;
}

void enableOwner(Dialog& d)
{
    // The exchange makes a second call harmless: EndDialog() and the end of runDialogBox() both
    // come here.
    if (const HWND owner = std::exchange(d.disabledOwner, 0))
        EnableWindow(owner, true);
}

const void* findTemplate(HMODULE module, HRSRC resource)
{
    return resource ? LockResource(LoadResource(module, resource)) : nullptr;
}

}

void SetDialogsOrigin(std::string (*origin)()) { dialogsOrigin = origin; }
std::string originOfDialogs() { return dialogsOrigin(); }

// In front, where narrow title bars show it.
std::string TitleWithOrigin(const std::string& title)
{
    // With the origin "Map", the title "Open" becomes "Map - Open", and a title of nothing but
    // spaces becomes "Map". One that starts with "Map - " stays as it is.
    const std::string origin = dialogsOrigin(), start = origin + " - ";
    if (origin.empty() || title.starts_with(start))  // a dialog hands its own title on to its questions
        return title;
    return title.find_first_not_of(' ') == title.npos ? origin : start + title;
}

void SetDialogsGuard(bool (*mayOpen)()) { dialogsGuard = mayOpen; }

// Above one of somebody else it would take what the user types there, such as a password.
ComingUp::ComingUp(bool isByItself)
    : origin_(dialogsOrigin()),
      may_((origin_.empty() || originInFront.value_or(origin_) == origin_) && dialogsGuard()),
      inFront_(originInFront, origin_)
{
    // runDialogBox() offers each message to this before the dialog gets it.
    if (isByItself)
        typedOn.emplace();
    // A window in the middle of a drag would go on receiving the mouse. It is told to stop before
    // the capture is taken from it; if the dialog may not open, it is left alone.
    if (const HWND capture = may_ ? GetCapture() : 0) {
        SendMessage(capture, WM_CANCELMODE, 0, 0);
        ReleaseCapture();
    }
}

LRESULT DefDlgProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // This copy keeps the state alive to the end of the call, even if the procedure destroys the
    // window.
    std::shared_ptr<Dialog> d = dialogOf(window);
    if (!d) {
        // A destroyed window has no record either, and must not be given a new one.
        if (!IsWindow(window))
            return 0;
        d = std::make_shared<Dialog>();
        SetProp(window, record, reinterpret_cast<intptr_t>(new std::shared_ptr<Dialog>(d)));
    }
    // WM_NCDESTROY is the last message. The record goes after it has been handled, so the
    // procedure can still use the dialog during it.
    AtExit forget([&] {
        if (message == WM_NCDESTROY)
            delete reinterpret_cast<std::shared_ptr<Dialog>*>(RemoveProp(window, record));
    });
    // Noted before the procedure runs, since it may end the dialog right there. A click on another
    // button takes the mark back.
    if (message == WM_COMMAND && HIWORD(wParam) == BN_CLICKED)
        d->isClosed = LOWORD(wParam) == IDCANCEL;
    if (const auto procedure = reinterpret_cast<DLGPROC>(GetWindowLong(window, DWL_DLGPROC))) {
        // Cleared, so that a result left by an earlier message is not returned for this one.
        SetWindowLong(window, DWL_MSGRESULT, 0);
        const intptr_t answer = procedure(window, message, wParam, lParam);
        // WM_INITDIALOG returns even a 0, which has a meaning of its own. For the other direct
        // messages 0 means "not handled" and leads to the default.
        if (message == WM_INITDIALOG || (answer && answersDirectly(message)))
            return answer;
        if (answer)
            return GetWindowLong(window, DWL_MSGRESULT);
        if (!IsWindow(window))
            return 0;
    }
    return workDefault(*d, window, message, wParam, lParam);
}

HWND CreateDialogIndirectParam(HMODULE module, const void* text, HWND owner, DLGPROC procedure, LPARAM parameter)
{
    bool show;
    const HWND window = makeDialog(module, text, owner, procedure, parameter, 0, &show);
    if (window && show)
        ShowWindow(window, SW_SHOW);
    // Showing the window runs the procedure again, which may destroy it; the caller then gets 0
    // and no dead handle.
    return IsWindow(window) ? window : 0;
}

intptr_t DialogBoxIndirectParam(HMODULE module, const void* text, HWND owner, DLGPROC procedure, LPARAM parameter)
{
    // No owner at all is allowed; a handle that is no window is an error.
    if (owner && !IsWindow(owner)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return -1;
    }
    ComingUp comesUp(isAnsweringEnd());
    // Not being allowed to open gives 0, whereas a dialog that could not be made gives -1.
    if (!comesUp)
        return 0;
    // Into others he may have typed ahead.
    if (!hasAsked())
        letUserLook();
    return runDialogBox(comesUp, module, text, owner, procedure, parameter);
}

intptr_t runDialogBox(ComingUp& comesUp, HMODULE module, const void* text, HWND owner, DLGPROC procedure,
                      LPARAM parameter)
{
    // The owner wakes up before the dialog goes: then it takes the dialog's place.
    const HWND top = GetTopLevelWindow(owner);
    // EnableWindow returns true if the window was disabled before. Then it is not noted here, and
    // stays disabled when this dialog ends, as with a second dialog over the same owner.
    const HWND disabled = top && !EnableWindow(top, false) ? top : 0;
    // Needed when makeDialog() fails or throws, as there is then no record through which the owner
    // could be woken.
    AtExit enable([&] {
        if (disabled)
            EnableWindow(disabled, true);
    });
    bool unused;
    const HWND window = makeDialog(module, text, owner, procedure, parameter, disabled, &unused);
    // Null if making it failed, and also if the procedure has destroyed the window already.
    const std::shared_ptr<Dialog> d = dialogOf(window);
    if (!d)
        return -1;
    // Read before the loop: the count lapses after five seconds, and the time the user spends in
    // this dialog should not use them up.
    const int closedBefore = WindowsClosedInARow();
    // Declared after the guard above, so it runs first: the owner is enabled while the dialog
    // still exists. The dialog then adds to the row if it was closed, and otherwise breaks it.
    AtExit end([&] {
        enableOwner(*d);
        destroyQuietly(window);
        if (originInFront->empty())
            noteAnswer();
        else
            setClosedInARow(d->isClosed ? closedBefore + 1 : 0);
    });
    // The procedure may have ended it during WM_INITDIALOG; then it is never shown and the loop is
    // skipped.
    if (!d->ended)
        ShowWindow(window, SW_SHOW);
    while (!d->ended && IsWindow(window)) {
        MSG m;
        // 0 stands for WM_QUIT. It is posted again, because the loops outside this one have to end
        // too.
        if (GetMessage(&m, 0, 0, 0) == 0) {
            PostQuitMessage(int(m.wParam));
            break;
        }
        if (!(comesUp.typedOn && comesUp.typedOn->takes(window, m)) && !IsDialogMessage(window, &m)) {
            TranslateMessage(&m);
            DispatchMessage(&m);
        }
    }
    // Still 0 if the loop ended by WM_QUIT or the window was destroyed without EndDialog().
    return d->result;
}

bool EndDialog(HWND window, intptr_t result)
{
    const std::shared_ptr<Dialog> d = dialogOf(window);
    if (!d) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    // The window is only marked and hidden here, so the procedure that is calling can finish.
    // runDialogBox() destroys a modal one once its loop has seen the mark; a modeless one remains,
    // hidden.
    d->ended = true;
    d->result = result;
    enableOwner(*d);
    ShowWindow(window, SW_HIDE);
    PostMessage(window, WM_NULL, 0, 0);  // its loop may be waiting
    return true;
}

bool isDialog(HWND window) { return dialogOf(window) != nullptr; }

void leaveNoChoice(HWND window)
{
    // Lets the dialog count as closed without a click on Cancel. A later click on another button
    // undoes it.
    if (const std::shared_ptr<Dialog> d = dialogOf(window))
        d->isClosed = true;
}

intptr_t DialogBoxParam(HMODULE module, int id, HWND owner, DLGPROC procedure, LPARAM parameter)
{
    const void* const text = findTemplate(module, FindResource(module, id, RT_DIALOG));
    // A missing resource gives -1, like other failures here, while the functions that create
    // without a loop give 0.
    return text ? DialogBoxIndirectParam(module, text, owner, procedure, parameter) : -1;
}

HWND CreateDialogParam(HMODULE module, int id, HWND owner, DLGPROC procedure, LPARAM parameter)
{
    const void* const text = findTemplate(module, FindResource(module, id, RT_DIALOG));
    return text ? CreateDialogIndirectParam(module, text, owner, procedure, parameter) : 0;
}

HWND CreateDialogParam(HMODULE module, const char* name, HWND owner, DLGPROC procedure, LPARAM parameter)
{
    const void* const text = findTemplate(module, FindResource(module, name, RT_DIALOG));
    return text ? CreateDialogIndirectParam(module, text, owner, procedure, parameter) : 0;
}

// The units of a dialog without a font of its own. One whose template names a font measures by its
// own.
uint32_t GetDialogBaseUnits() { return MAKELONG(8, 16); }

int WindowsClosedInARow()
{
    // Five seconds after the last end the row is over, though the number itself stays stored.
    return std::chrono::steady_clock::now() - lastEnd < std::chrono::seconds(5) ? closedInARow : 0;
}

// Starts from the count that may have lapsed: two closed at once give 2, but one closed after a
// pause gives 1.
void CountClosedWindow() { setClosedInARow(WindowsClosedInARow() + 1); }

void CountClosedPopUp()
{
    // Windows without an origin don't count.
    if (!dialogsOrigin().empty())
        CountClosedWindow();
}

void ForgetClosedWindows() { closedInARow = 0; }

}
