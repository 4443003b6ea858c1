// Message boxes: a text, an icon and one to three buttons.

#include "platform/choose.h"

#include "platform/attention.h"
#include "platform/control.h"
#include "platform/endrequest.h"
#include "platform/inner/answer.h"
#include "platform/inner/attention.h"
#include "platform/inner/control.h"
#include "platform/inner/dialog.h"
#include "platform/inner/thread.h"
#include "platform/inner/tree.h"
#include "platform/monitor.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/text.h"

#include "common/guards.h"

#include <QPainter>
#include <QPainterPath>

#include <cstdio>

namespace platform {
namespace {

// Shows a message box as a dialog that is described in text and run with procedure(). MessageBox()
// checks its arguments and goes to the user interface's thread; there ask() lets a test answer
// first, disables other windows where the flags want it, and hands a Box on its stack to the
// dialog. layOut() measures and places everything when the window is about to be shown. The result
// is the id of a button, or 0 if there was no answer.
constexpr int textId = 20;
constexpr int margin = 12, iconSide = 32;
constexpr int buttonGap = 6;
constexpr int titleRoom = 110;  // for an icon and three buttons, which some desktops give every window

struct Button {
    int id;
    const char* text;
};

constexpr Button ok{IDOK, "OK"}, cancel{IDCANCEL, "Cancel"}, retry{IDRETRY, "&Retry"}, yes{IDYES, "&Yes"},
    no{IDNO, "&No"};

// The low four bits are the index. Set 2, with Abort, Retry and Ignore, is empty here and gives
// null like a number past the end.
const std::vector<Button>* buttonsOf(uint32_t flags)
{
    static const std::vector<Button> sets[] = {{ok}, {ok, cancel}, {}, {yes, no, cancel}, {yes, no}, {retry, cancel}};
    const uint32_t which = flags & 0xF;
    return which < std::size(sets) && !sets[which].empty() ? &sets[which] : nullptr;
}

int usualOf(uint32_t flags, const std::vector<Button>& buttons)
{
    // Bits 8 to 11 number the default button from 0. A number that is too high means the last one:
    // 0x200 with two buttons gives the second.
    return buttons[std::min(size_t(flags >> 8 & 0xF), buttons.size() - 1)].id;
}

// All windows of the program, put back as they were. The user goes on in the one that he was in, and not in a pop-up
// that lies above it.
class AllDisabled {
public:
    // The focus is noted before anything is disabled, as disabling can move it. Without one of the
    // two modal flags no window is touched here.
    explicit AllDisabled(uint32_t flags) : focus_(GetFocus()), system_(flags & MB_SYSTEMMODAL)
    {
        if (system_)
            SystemModal(true);
        if (!(flags & (MB_SYSTEMMODAL | MB_TASKMODAL)))
            return;
        EnumThreadWindows(
            GetCurrentThreadId(),
            [](HWND window, LPARAM list) {
                // Only windows that are enabled now are noted, so end() won't enable one that the
                // program had disabled itself. They are disabled after the enumeration, since that
                // sends messages to them.
                if (IsWindowEnabled(window))
                    reinterpret_cast<std::vector<HWND>*>(list)->push_back(window);
                return true;
            },
            addressOf(&windows_));
        for (const HWND window : windows_)
            EnableWindow(window, false);
    }
    ~AllDisabled() { end(); }
    AllDisabled(const AllDisabled&) = delete;
    AllDisabled& operator=(const AllDisabled&) = delete;

    // Called when a button is pressed and again by the destructor. The exchanges leave nothing for
    // the second call. Windows may have been destroyed meanwhile, hence IsWindow().
    void end()
    {
        const std::vector<HWND> windows = std::exchange(windows_, {});
        for (const HWND window : windows)
            if (IsWindow(window))
                EnableWindow(window, true);
        if (!windows.empty() && IsWindowVisible(focus_))
            SetFocus(focus_);
        if (std::exchange(system_, false))
            SystemModal(false);
    }

private:
    std::vector<HWND> windows_;
    HWND focus_;
    bool system_;
};

// Belongs to ask() and must outlive the dialog, which keeps just a pointer to it.
struct Box {
    const char* text;
    const char* title;
    uint32_t flags;
    const std::vector<Button>& buttons;
    AllDisabled& others;
    bool isByItself;

    bool has(int id) const { return std::ranges::find(buttons, id, &Button::id) != buttons.end(); }
    uint32_t icon() const { return flags & 0xF0; }
};

void drawIcon(HDC dc, POINT at, uint32_t icon)
{
    const std::shared_ptr<Context> context = ContextOf(dc);
    // The drawing goes to the context's painter, which doesn't add the origin by itself, so it is
    // added here.
    const RECT place = {at.x + context->origin.x, at.y + context->origin.y, at.x + context->origin.x + iconSide,
                        at.y + context->origin.y + iconSide};
    context->paint(place, [&](QPainter& painter) {
        painter.translate(place.left, place.top);
        painter.setRenderHint(QPainter::Antialiasing);
        const auto mark = [&](QColor colour, double width) {
            painter.setPen(QPen(colour, width, Qt::SolidLine, Qt::RoundCap));
            painter.setBrush(Qt::NoBrush);
        };
        if (icon == MB_ICONEXCLAMATION) {
            painter.setPen(QPen(QColor(0x60, 0x50, 0), 1.2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
            painter.setBrush(QColor(0xFF, 0xD7, 0x1A));
            painter.drawPolygon(QPolygonF({{16, 2}, {30.5, 29}, {1.5, 29}}));
            mark(Qt::black, 3.4);
            painter.drawLine(QPointF(16, 12), QPointF(16, 19.5));
            painter.drawPoint(QPointF(16, 25));
            return;
        }
        // Anything but the exclamation mark is a white sign on a disc, red for the hand and blue
        // otherwise. An icon value without a case of its own gets the i.
        const QColor disc = icon == MB_ICONHAND ? QColor(0xC8, 0x1E, 0x1E) : QColor(0x2F, 0x6F, 0xBD);
        painter.setPen(QPen(disc.darker(150), 1));
        painter.setBrush(disc);
        painter.drawEllipse(QRectF(1.5, 1.5, 29, 29));
        mark(Qt::white, 3.6);
        switch (icon) {
        case MB_ICONHAND:
            painter.drawLine(QPointF(10.5, 10.5), QPointF(21.5, 21.5));
            painter.drawLine(QPointF(21.5, 10.5), QPointF(10.5, 21.5));
            break;
        case MB_ICONQUESTION: {
            QPainterPath hook(QPointF(11, 12));
            hook.cubicTo(11, 5, 21.5, 5, 21.5, 12);
            hook.cubicTo(21.5, 16, 16, 15.5, 16, 19.5);
            painter.drawPath(hook);
            painter.drawPoint(QPointF(16, 25));
            break;
        }
        default:
            painter.drawPoint(QPointF(16, 8.5));
            painter.drawLine(QPointF(16, 14.5), QPointF(16, 24));
        }
    });
}

// Words that are wider than a line, as long paths are, go on in the next: behind a separator where there is one.
std::string withLongWordsBroken(HDC dc, std::string text, int width)
{
    size_t word = 0;
    for (size_t at = 0, next; at < text.size(); at = next) {
        // Steps over both bytes of a double-byte character, so that a break never falls between
        // them.
        next = at + (IsDBCSLeadByte(uint8_t(text[at])) ? 2 : 1);
        if (std::isspace(uint8_t(text[at]))) {
            word = next;
        } else if (at > word
                   && textSize(dc, text.substr(word, next - word).c_str(), DT_SINGLELINE | DT_NOPREFIX).cx > width) {
            // If the p in C:\data\report is the first character that doesn't fit, the break goes
            // behind the second backslash, and the next line starts with report. Without a
            // separator in the word it goes before the p. A single character wider than the line
            // stays, as at must be past word; so the loop always moves on.
            const size_t separator = FindLastSeparator(std::string_view(text).substr(0, at), "\\/");
            const size_t end = separator != text.npos && separator > word ? separator + 1 : at;
            text.insert(end, 1, '\n');
            word = next = end + 1;
        }
    }
    return text;
}

// Around the text, with the same middle as before.
void layOut(HWND dialog, const Box& box)
{
    const RECT work = WorkAreaOf(dialog);
    const HWND label = GetDlgItem(dialog, textId);
    const HDC dc = GetDC(dialog);
    const HFONT before = SelectObject(dc, HFONT(SendMessage(dialog, WM_GETFONT, 0, 0)));
    // Long lines are hard to read.
    const int longest = 34 * textSize(dc, "X", DT_SINGLELINE).cy;
    RECT text = {0, 0, std::min((work.right - work.left) * 5 / 8, longest), 0};
    const std::string shown = withLongWordsBroken(dc, box.text ? box.text : "", text.right);
    SetWindowText(label, shown.c_str());
    // Draws nothing; it shrinks text to the width and height that the wrapped lines need.
    DrawText(dc, shown.c_str(), -1, &text, DT_CALCRECT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX);
    // Desktops write titles larger, or bold.
    const int title =
        textSize(dc, GetWindowText(dialog) + titleEnding, DT_SINGLELINE | DT_NOPREFIX).cx * 4 / 3 + titleRoom;
    // The old font must be back in the context before that is released.
    SelectObject(dc, before);
    ReleaseDC(dialog, dc);

    RECT button;
    GetClientRect(GetDlgItem(dialog, box.buttons[0].id), &button);
    const SIZE buttonSize = {button.right, button.bottom};
    const int left = box.icon() ? margin + iconSide + margin : margin;
    // The last button has no gap behind it: three of 75 take 3 * 81 - 6 = 237.
    const int row = int(box.buttons.size()) * (buttonSize.cx + buttonGap) - buttonGap;
    // Wide enough for the text and the buttons; the title may widen the box to half of the work
    // area and no more.
    const int width =
        std::max({left + text.right + margin, row + 2 * margin, std::min(title, (work.right - work.left) / 2)});
    const int high = std::max(text.bottom, box.icon() ? iconSide : 0);
    const int height = margin + high + margin + buttonSize.cy + margin;
    // A short text stands at the middle of the icon.
    SetWindowPos(label, 0, left, margin + (high - text.bottom) / 2, text.right, text.bottom,
                 SWP_NOZORDER | SWP_NOACTIVATE);
    int x = (width - row) / 2;
    for (const Button& each : box.buttons) {
        SetWindowPos(GetDlgItem(dialog, each.id), 0, x, height - margin - buttonSize.cy, buttonSize.cx, buttonSize.cy,
                     SWP_NOZORDER | SWP_NOACTIVATE);
        x += buttonSize.cx + buttonGap;
    }
    RECT whole, client;
    GetWindowRect(dialog, &whole);
    GetClientRect(dialog, &client);
    // What the frame and the title bar take, outer size less client size, is added to the client
    // size that was worked out.
    const int across = width + whole.right - whole.left - client.right,
              down = height + whole.bottom - whole.top - client.bottom;
    // Centred on the old middle, then moved into the work area. If the box is too large, its left
    // and upper edges stay visible.
    POINT at = {std::max(work.left, std::min((whole.left + whole.right - across) / 2, work.right - across)),
                std::max(work.top, std::min((whole.top + whole.bottom - down) / 2, work.bottom - down))};
    // He may go on clicking where he does already. Some desktops move the box to make room for its title bar.
    constexpr int titleBar = 40;
    const RECT place = {at.x, at.y - titleBar, at.x + across, at.y + down + titleBar};
    POINT pointer;
    // Goes 40 below the pointer if it fits, else above. With the pointer at 500 and a height of
    // 150 the top is 540; if the work area ends at 600, it is 310.
    if (box.isByItself && GetCursorPos(&pointer) && PtInRect(&place, pointer))
        at.y = pointer.y + titleBar + down <= work.bottom ? pointer.y + titleBar : pointer.y - titleBar - down;
    SetWindowPos(dialog, 0, at.x, at.y, across, down, SWP_NOZORDER | SWP_NOACTIVATE);
}

intptr_t procedure(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Null until WM_INITDIALOG has stored the pointer, so a message that can come earlier has to
    // check it.
    const auto* const box = reinterpret_cast<const Box*>(GetWindowLong(dialog, DWL_USER));
    switch (message) {
    case WM_INITDIALOG: {
        const Box& made = *reinterpret_cast<const Box*>(lParam);
        SetWindowLong(dialog, DWL_USER, lParam);
        SetWindowText(dialog, made.title);
        MessageBeep(made.icon());
        // The 0 returned after this keeps the dialog from giving the focus to its first control
        // instead.
        SetFocus(GetDlgItem(dialog, usualOf(made.flags, made.buttons)));
        return 0;
    }
    case WM_ACTIVATE:
        // A negative key state means that the button is down, so an activation by a click is left
        // out.
        if (LOWORD(wParam) != WA_INACTIVE && GetKeyState(VK_LBUTTON) >= 0)
            letUserLook();
        return 0;
    // Not before its title also says whose it is.
    case WM_SHOWWINDOW:
        if (wParam)
            layOut(dialog, *box);
        return 0;
    case WM_ERASEBKGND: {
        // Without an icon the dialog's usual background will do.
        if (!box || !box->icon())
            return 0;
        RECT client;
        GetClientRect(dialog, &client);
        fill(HDC(wParam), client, COLOR_BTNFACE);
        drawIcon(HDC(wParam), {margin, margin}, box->icon());
        // A dialog procedure returns only whether it handled the message; the message's own
        // result, that the background is done, goes here.
        SetWindowLong(dialog, DWL_MSGRESULT, 1);
        return 1;
    }
    case WM_COMMAND: {
        // Escape and the close button give IDCANCEL: that is the only OK, too, and a No that costs nothing.
        int id = LOWORD(wParam);
        // With OK alone Escape becomes IDOK. With Yes and No it becomes IDNO if No is the default;
        // if Yes is, no button matches and the box stays.
        if (const int usual = usualOf(box->flags, box->buttons);
            id == IDCANCEL && (box->buttons.size() == 1 || (!box->has(id) && usual == IDNO)))
            id = usual;
        if (box->has(id)) {
            // Enabled again, one of them takes the place of the box.
            box->others.end();
            if (box->buttons.size() == 1)
                leaveNoChoice(dialog);
            EndDialog(dialog, id);
        }
        return 1;
    }
    }
    return 0;
}

int ask(HWND owner, const char* text, const char* title, uint32_t flags, const std::vector<Button>& buttons)
{
    ComingUp comesUp(!originOfDialogs().empty() || isAnsweringEnd());
    // If the box can't come up, a single button counts as pressed, and so does Cancel, which is
    // the last in each set that has it. Yes and No have no such neutral answer and give 0.
    if (!comesUp)
        return buttons.size() == 1 || std::ranges::count(buttons, IDCANCEL, &Button::id) ? buttons.back().id : 0;
    if (const std::optional<int> given = answerOfTest(
            {.title = TitleWithOrigin(title), .text = text, .flags = flags, .usual = usualOf(flags, buttons)}))
        return *given;
    letUserLook();
    const HWND active = GetActiveWindow();
    // Made before others, so it runs after the windows have been enabled again; otherwise the
    // active one could still be disabled here.
    const AtExit activate([&] {
        // Windows that died meanwhile may have left nobody to take over.
        if (!GetActiveWindow() && active && IsWindowEnabled(active))
            SetActiveWindow(active);
    });
    AllDisabled others(flags);
    const Box box{text, title, flags, buttons, others, comesUp.typedOn.has_value()};
    // A close button only where closing has a meaning: with Cancel, or with a single button.
    const uint32_t style = WS_POPUP | WS_CAPTION | DS_MODALFRAME | DS_SETFONT
        | (box.has(IDCANCEL) || buttons.size() == 1 ? WS_SYSMENU : 0);
    std::string lines =
        Format("dialog 0 0 100 50 \"\" style=0x%x exstyle=0x%x font=8,\"MS Shell Dlg\"\n"
               "static %d 0 0 10 10 \"\" style=0x80\n",
               style, flags & MB_SYSTEMMODAL ? WS_EX_DLGMODALFRAME | WS_EX_TOPMOST : WS_EX_DLGMODALFRAME, textId);
    // The button that gets the focus is also drawn as the default; both come from usualOf().
    for (const Button& button : buttons)
        lines += Format("button %d 0 0 50 14 \"%s\" style=0x%x\n", button.id, button.text,
                        WS_TABSTOP | (button.id == usualOf(flags, buttons) ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON));
    const intptr_t answer = runDialogBox(comesUp, 0, lines.c_str(), owner, procedure, reinterpret_cast<LPARAM>(&box));
    // A dialog that failed gives 0 or less, and callers see 0 for both.
    return answer > 0 ? int(answer) : 0;
}

}

int MessageBox(HWND owner, const char* text, const char* title, uint32_t flags)
{
    const std::vector<Button>* const buttons = buttonsOf(flags);
    // No owner is allowed, a dead one is not. The buttons are judged first when both are wrong.
    if (!buttons || (owner && !IsWindow(owner))) {
        SetLastError(buttons ? ERROR_INVALID_WINDOW_HANDLE : ERROR_INVALID_PARAMETER);
        return 0;
    }
    text = text ? text : "";
    title = title ? title : "Error";
    int answer = 0;
    // The answer stays 0 if the program is ending or has no user interface, which callers can tell
    // from the ids of the buttons.
    CallOnUiThread([&] {
        // Told to end, the program would take the box away unread.
        if (queueOfThread().quit)
            return;
        if (isUiThread())
            answer = ask(owner, text, title, flags, *buttons);
        else
            std::fprintf(stderr, "%s: %s\n", title, text);  // a program without a user interface
    });
    return answer;
}

}
