// Combo boxes: a line of text with a list that drops down from it, or stands
// below it all the time.

#include "platform/inner/control.h"
#include "platform/inner/look.h"

#include "platform/input.h"
#include "platform/monitor.h"
#include "platform/text.h"
#include "platform/typedbeginning.h"

#include <utility>

namespace platform {
namespace {

// Joins a list and, except for CBS_DROPDOWNLIST, an edit into one control. Items and selection
// live in the list and typed text in the edit; the box translates messages to them and their
// notifications back into its own. handle() offers each message to handleBox first, WM_COMMAND
// from the two children goes to heard(), and keys from the box or the edit meet in takeKey. open()
// and close() frame the time the list is down, during which a moved selection is provisional until
// it is accepted. Notifying may let the parent destroy the box, so IsWindow is asked before going
// on.
constexpr int buttonWidth = 19, edgeWidth = 2;
constexpr int editNumber = 1001, listNumber = 1000;
constexpr int mostLines = 8;  // of a list whose height nobody gave

class ComboBox final : public Control {
public:
    using Control::Control;

    LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;
    // What the edit inside leaves to the box.
    bool takeKey(uint32_t message, WPARAM key);
    bool isOpen() const { return open_; }

private:
    uint32_t kind() const { return style() & 3; }
    bool drops() const { return kind() != CBS_SIMPLE; }
    bool hasEdit() const { return kind() != CBS_DROPDOWNLIST; }
    // Focus that moves between these windows doesn't leave the box.
    bool isInside(HWND other) const { return other && (other == window || other == edit_ || other == list_); }
    bool hasFocus() const { return GetFocus() == window || (edit_ && GetFocus() == edit_); }
    LRESULT askList(uint32_t message, WPARAM wParam = 0, LPARAM lParam = 0) const
    {
        return SendMessage(list_, message, wParam, lParam);
    }

    bool create();
    int lineHeight() const;
    void layOut();
    void paint() const;

    std::string textOf(int index) const;
    void showText(int index);
    void choose(int index);  // by the user
    void open();
    void close(bool accept);
    LRESULT heard(int code, HWND from);
    LRESULT handleBox(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done);

    // Without an edit, edit_ stays 0. While list_ is 0, handle() leaves everything but WM_CREATE
    // to DefWindowProc.
    HWND edit_ = 0, list_ = 0;
    TypedBeginning typed_;
    int fullHeight_ = 0;  // with the list
    // Giving up restores this selection, and the closed part of the box shows it while the list is
    // down.
    int chosen_ = -1;     // before the list dropped down
    // focused_ keeps CBN_SETFOCUS from being sent twice, quiet_ hides changes that the box itself
    // makes in the edit, and laysOut_ stops layOut from entering itself.
    bool open_ = false, focused_ = false, quiet_ = false, laysOut_ = false;
};

const ATOM registered = controlClass<ComboBox>("ComboBox", IDC_ARROW);

ComboBox* boxOf(HWND edit)
{
    // Slot 0 of a control's window points to the shared pointer that holds it, and may be empty.
    // The cast below fits because create() gives editProcedure only to edits in combo boxes.
    const auto* const held = reinterpret_cast<std::shared_ptr<Control>*>(GetWindowLong(GetParent(edit), 0));
    return held ? static_cast<ComboBox*>(held->get()) : nullptr;
}

// The edit's own procedure, with the keys of the box before it.
LRESULT editProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Looked up once, at the first message to any such edit, and shared by them all.
    static const WNDPROC usual = [] {
        WNDCLASS edit;
        GetClassInfo(0, "Edit", &edit);
        return edit.lpfnWndProc;
    }();
    if (ComboBox* const box = boxOf(window)) {
        if ((message == WM_KEYDOWN || message == WM_SYSKEYDOWN || message == WM_CHAR) && box->takeKey(message, wParam))
            return 0;
        // With the list down, Return and Escape are to close it and not the dialog, so the edit
        // claims them when asked about that very key.
        if (message == WM_GETDLGCODE && lParam && box->isOpen() && (wParam == VK_RETURN || wParam == VK_ESCAPE))
            return DLGC_WANTALLKEYS;
    }
    return CallWindowProc(usual, window, message, wParam, lParam);
}

bool ComboBox::create()
{
    const HMODULE module = HMODULE(GetWindowLong(window, GWL_HINSTANCE));
    // Must be read before layOut shrinks the box to its line.
    fullHeight_ = client().bottom;
    if (hasEdit()) {
        edit_ = CreateWindowEx(0, "Edit", "", WS_CHILD | WS_VISIBLE | ES_AUTOHSCROLL, 0, 0, 10, 10, window, editNumber,
                               module, nullptr);
        if (!edit_)
            return false;
        SetWindowLong(edit_, GWL_WNDPROC, reinterpret_cast<intptr_t>(editProcedure));
    }
    const uint32_t listStyle = LBS_NOTIFY | LBS_HASSTRINGS | WS_VSCROLL | (has(CBS_SORT) ? LBS_SORT : 0);
    // A list that drops down has to reach beyond the box, so it is a popup, and it starts hidden.
    // That of CBS_SIMPLE is an ordinary visible child.
    list_ = drops()
        ? CreateWindowEx(WS_EX_TOOLWINDOW, "ComboLBox", "", listStyle | LBS_NOINTEGRALHEIGHT | WS_POPUP | WS_BORDER, 0,
                         0, 10, 10, window, 0, module, reinterpret_cast<void*>(uintptr_t(window)))
        : CreateWindowEx(WS_EX_CLIENTEDGE, "ListBox", "", listStyle | WS_CHILD | WS_VISIBLE, 0, 0, 10, 10, window,
                         listNumber, module, nullptr);
    layOut();
    return list_ != 0;
}

int ComboBox::lineHeight() const
{
    const ControlContext dc(window, font, WM_CTLCOLOREDIT, ControlContext::For::Drawing);
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    // With letters 16 high the line is 25, and layOut gives the edit 25 - 4 - 2 = 19 of it, with 3
    // above and 3 below.
    return metrics.tmHeight + 9;
}

// The height of one that drops down is that of its line; what the program gives
// is room for the list.
void ComboBox::layOut()
{
    // SetWindowPos below sends WM_SIZE, which leads back here.
    if (laysOut_ || !list_)
        return;
    laysOut_ = true;
    const int line = lineHeight();
    RECT r = client();
    // A box made 120 high with a line of 25 keeps 120 in fullHeight_ and becomes 25 high. The next
    // call finds 25 and leaves the 120 alone.
    if (drops() && r.bottom != line) {
        fullHeight_ = r.bottom;
        SetWindowPos(window, 0, 0, 0, r.right, line, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    }
    // In a drop-down box 200 wide the edit gets 200 - 4 - 2 - 19 = 175, from 3 to 178.
    if (edit_)
        MoveWindow(edit_, edgeWidth + 1, edgeWidth + 1, r.right - 2 * edgeWidth - 2 - (drops() ? buttonWidth : 0),
                   line - 2 * edgeWidth - 2, true);
    if (!drops())
        MoveWindow(list_, 0, line, r.right, std::max(0, r.bottom - line), true);
    laysOut_ = false;
    repaint();
}

void ComboBox::paint() const
{
    const bool enabled = isEnabled();
    const ControlContext dc(window, font, enabled ? WM_CTLCOLOREDIT : WM_CTLCOLORSTATIC);
    RECT r = client();
    r.bottom = lineHeight();
    FillRect(dc, &r, GetSysColorBrush(COLOR_BTNFACE));
    const QStyle::State state = stateOf(window) | (open_ ? QStyle::State_On : QStyle::State_None)
        | (hasFocus() ? QStyle::State_HasFocus | QStyle::State_KeyboardFocusChange : QStyle::State_None);
    if (drops()) {
        QStyleOptionComboBox option;
        option.editable = hasEdit();
        drawPart(dc, QStyle::CC_ComboBox, std::move(option), r, state);
    } else {
        QStyleOptionFrame option;
        option.lineWidth = 1;
        drawPart(dc, QStyle::PE_PanelLineEdit, std::move(option), r, state);
    }
    // The edit is a window of its own and shows the text itself.
    if (hasEdit())
        return;
    const RECT label = {r.left + 7, r.top, r.right - buttonWidth, r.bottom};
    // While the list is down, the box shows the old choice and not the item that the keys pass
    // over.
    drawLabel(dc, label, textOf(open_ ? chosen_ : int(askList(LB_GETCURSEL))), DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX,
              enabled);
}

std::string ComboBox::textOf(int index) const
{
    const LRESULT length = index < 0 ? LB_ERR : askList(LB_GETTEXTLEN, WPARAM(index));
    if (length < 0)
        return {};
    // LB_GETTEXT also writes the closing zero: "Red" needs 4 bytes and is then cut to 3. A
    // negative index or an unknown item has already given an empty text.
    std::string text(size_t(length) + 1, 0);
    askList(LB_GETTEXT, WPARAM(index), reinterpret_cast<LPARAM>(text.data()));
    text.resize(size_t(length));
    return text;
}

void ComboBox::showText(int index)
{
    repaint();
    if (!edit_)
        return;
    // The edit reports this change like any other, and heard() would take it for typing and clear
    // the list's selection.
    quiet_ = true;  // the user edits nothing
    SetWindowText(edit_, textOf(index).c_str());
    quiet_ = false;
    if (GetFocus() == edit_)
        SendMessage(edit_, EM_SETSEL, 0, -1);
}

void ComboBox::choose(int index)
{
    const int most = int(askList(LB_GETCOUNT)) - 1;
    // In a list of 5, a step to 7 becomes 4. If 4 was selected already, or the list is empty,
    // nothing happens and nobody is notified.
    index = std::clamp(index, 0, std::max(0, most));
    if (most < 0 || index == int(askList(LB_GETCURSEL)))
        return;
    // Selection and text are both new before the parent hears of it and asks for them.
    askList(LB_SETCURSEL, WPARAM(index));
    showText(index);
    notify(CBN_SELCHANGE);
}

void ComboBox::open()
{
    if (open_ || !drops())
        return;
    notify(CBN_DROPDOWN);  // programs fill their lists now
    if (!IsWindow(window))
        return;
    open_ = true;
    // Taken after CBN_DROPDOWN, whose handler may have changed items and selection.
    chosen_ = int(askList(LB_GETCURSEL));
    repaint();
    const int line = int(askList(LB_GETITEMHEIGHT)), count = int(askList(LB_GETCOUNT));
    // With a full height of 200, a box line of 25 and items 16 high, 175 / 16 gives room for 10.
    // Then 30 items show 10 lines, 3 items show 3, and an empty list still shows one.
    const int lines = std::clamp(count, 1, std::max(mostLines, (fullHeight_ - lineHeight()) / line));
    RECT r;
    GetWindowRect(window, &r);
    // Two more for the border, a pixel above and one below.
    const int height = lines * line + 2;
    const RECT work = WorkAreaOf(window);
    // The list goes above only if it doesn't fit below and does fit there.
    const bool above = r.bottom + height > work.bottom && r.top - height >= work.top;
    SetWindowPos(list_, HWND_TOP, r.left, above ? r.top - height : r.bottom, r.right - r.left, height, SWP_NOACTIVATE);
    // Selected again now that the list has its height, so that the item is scrolled into view.
    if (chosen_ >= 0)
        askList(LB_SETCURSEL, WPARAM(chosen_));
    // Shown without being activated, for the keys must still go to the box or its edit. The
    // capture then brings the list the clicks outside it, too.
    ShowWindow(list_, SW_SHOWNA);
    SetCapture(list_);
}

void ComboBox::close(bool accept)
{
    if (!open_)
        return;
    // Cleared first, because the steps below can lead back here; a second call then returns at
    // once.
    open_ = false;
    if (GetCapture() == list_)
        ReleaseCapture();
    ShowWindow(list_, SW_HIDE);
    // Read before the old selection is put back.
    const int now = int(askList(LB_GETCURSEL));
    if (!accept)
        askList(LB_SETCURSEL, WPARAM(chosen_));
    repaint();
    notify(accept ? CBN_SELENDOK : CBN_SELENDCANCEL);
    if (IsWindow(window))
        notify(CBN_CLOSEUP);
    // CBN_SELCHANGE comes after the list has gone, and only if the choice differs: from 2 to 5 it
    // is sent, from 2 to 2 it isn't.
    if (accept && now != chosen_ && IsWindow(window)) {
        showText(now);
        notify(CBN_SELCHANGE);
    }
}

// From the edit and the list inside.
LRESULT ComboBox::heard(int code, HWND from)
{
    if (from == list_) {
        // Any other notification from a dropped list gives the choice up. Keys don't come this
        // way, since takeKey moves the selection by message.
        if (drops())
            close(code == LBN_SELCHANGE);
        else if (code == LBN_SETFOCUS)
            SetFocus(edit_);  // keys go there, also after a click on the list
        else if (code == LBN_SELCHANGE || code == LBN_DBLCLK) {
            showText(int(askList(LB_GETCURSEL)));
            notify(code == LBN_DBLCLK ? CBN_DBLCLK : CBN_SELCHANGE);
        }
        return 0;
    }
    switch (code) {
    case EN_SETFOCUS:
        // Only the first EN_SETFOCUS counts until the focus has really left the box.
        if (!std::exchange(focused_, true))
            notify(CBN_SETFOCUS);
        break;
    case EN_KILLFOCUS:
        if (!isInside(GetFocus())) {
            close(false);
            focused_ = false;
            notify(CBN_KILLFOCUS);
        }
        break;
    case EN_UPDATE:
    case EN_CHANGE:
        if (!quiet_) {
            // Typed text no longer stands for the selected item, so the selection goes before the
            // parent is told.
            if (code == EN_CHANGE)
                askList(LB_SETCURSEL, WPARAM(-1));
            notify(code == EN_CHANGE ? CBN_EDITCHANGE : CBN_EDITUPDATE);
        }
        break;
    }
    return 0;
}

bool ComboBox::takeKey(uint32_t message, WPARAM key)
{
    if (message == WM_CHAR) {
        // Kept from the edit as characters; takeKey deals with both as keys.
        if (key == VK_RETURN || key == VK_ESCAPE)
            return true;
        if (hasEdit())
            return false;
        const int found = uint8_t(key) < ' '
            ? -1
            : typed_.find(char(key), int(askList(LB_GETCOUNT)), int(askList(LB_GETCURSEL)),
                          [&](int item) { return textOf(item); });
        // In an open list a letter only moves the mark; in a closed one it chooses and notifies.
        if (found >= 0 && open_)
            askList(LB_SETCURSEL, WPARAM(found));
        else if (found >= 0)
            choose(found);
        return true;
    }
    if (drops() && (key == VK_F1 + 3 || (message == WM_SYSKEYDOWN && (key == VK_DOWN || key == VK_UP)))) {
        // Closing the list with these keys accepts the marked item, as Return does.
        if (open_)
            close(true);
        else if (key != VK_F1 + 3 || message == WM_KEYDOWN)
            open();
        return true;
    }
    if (message == WM_SYSKEYDOWN)
        return false;
    if (open_ && (key == VK_RETURN || key == VK_ESCAPE)) {
        close(key == VK_RETURN);
        return true;
    }
    // Without a selection `now` is -1, so Down goes to 0 and Up to 0 as well. A page is 7 items,
    // one less than the usual list shows: from 3, Page Down goes to 10.
    const int now = int(askList(LB_GETCURSEL)), page = mostLines - 1;
    int next;
    switch (key) {
    case VK_UP:
        next = std::max(0, now - 1);
        break;
    case VK_DOWN:
        next = now + 1;
        break;
    case VK_PRIOR:
        next = std::max(0, now - page);
        break;
    case VK_NEXT:
        next = now + page;
        break;
    case VK_HOME:
        next = 0;
        break;
    case VK_END:
        next = int(askList(LB_GETCOUNT)) - 1;
        break;
    default:
        return false;
    }
    // In a box with an edit these two move the caret in the text.
    if (hasEdit() && (key == VK_HOME || key == VK_END))
        return false;
    // Here the end must be capped, which choose() does by itself. In an empty list the result is
    // -1, no selection.
    if (open_)
        askList(LB_SETCURSEL, WPARAM(std::min(next, int(askList(LB_GETCOUNT)) - 1)));
    else
        choose(next);
    return true;
}

// `done` tells whether the message was handled, for 0 and negative numbers are valid answers and
// can't say it.
LRESULT ComboBox::handleBox(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done)
{
    constexpr struct {
        // Pairs whose parameters mean the same to box and list, so they are passed on unchanged.
        uint32_t box, list;
    } passed[] = {{CB_ADDSTRING, LB_ADDSTRING},      {CB_INSERTSTRING, LB_INSERTSTRING},
                  {CB_GETCOUNT, LB_GETCOUNT},        {CB_GETCURSEL, LB_GETCURSEL},
                  {CB_GETLBTEXT, LB_GETTEXT},        {CB_GETLBTEXTLEN, LB_GETTEXTLEN},
                  {CB_FINDSTRING, LB_FINDSTRING},    {CB_FINDSTRINGEXACT, LB_FINDSTRINGEXACT},
                  {CB_GETITEMDATA, LB_GETITEMDATA},  {CB_SETITEMDATA, LB_SETITEMDATA},
                  {CB_DELETESTRING, LB_DELETESTRING}};
    done = true;
    for (const auto& p : passed)
        if (message == p.box) {
            const LRESULT result = askList(p.list, wParam, lParam);
            if (message == CB_DELETESTRING)
                repaint();
            return result;
        }
    switch (message) {
    case CB_RESETCONTENT:
        askList(LB_RESETCONTENT);
        showText(-1);
        return 0;
    case CB_SETCURSEL: {
        const LRESULT result = askList(LB_SETCURSEL, wParam);
        // Kept up to date for a list that is down: otherwise giving up would undo what the program
        // has set. A failed selection answers -1 and empties the text.
        chosen_ = int(result);
        showText(int(result));
        return result;
    }
    case CB_SELECTSTRING: {
        const LRESULT found = askList(LB_FINDSTRING, wParam, lParam);
        // Goes through the box's own message so that chosen_ and the text follow.
        if (found != LB_ERR)
            SendMessage(window, CB_SETCURSEL, WPARAM(found), 0);
        return found;
    }
    case CB_SHOWDROPDOWN:
        if (wParam)
            open();
        else
            close(false);
        return 1;
    case CB_GETDROPPEDSTATE:
        return open_;
    case CB_GETDROPPEDCONTROLRECT: {
        RECT* const r = at<RECT>(lParam);
        GetWindowRect(window, r);
        // Counts the list in whether it is down or not: with the top at 100 and a full height of
        // 120, the bottom is at least 220.
        r->bottom = std::max(r->bottom, r->top + fullHeight_);
        return 1;
    }
    case CB_GETEDITSEL:
        return edit_ ? SendMessage(edit_, EM_GETSEL, wParam, lParam) : CB_ERR;
    case CB_SETEDITSEL:
        // Both ends come as 16 bits in lParam. The signed cast turns 0xFFFF back into -1, which
        // EM_SETSEL takes as the end of the text.
        return edit_ ? SendMessage(edit_, EM_SETSEL, WPARAM(int16_t(LOWORD(uintptr_t(lParam)))),
                                   int16_t(HIWORD(uintptr_t(lParam))))
                     : CB_ERR;
    case CB_LIMITTEXT:
        return edit_ ? SendMessage(edit_, EM_LIMITTEXT, wParam, 0) : 1;

    case WM_GETTEXT:
        if (edit_)
            return SendMessage(edit_, message, wParam, lParam);
        return wParam ? CopyText(at<char>(lParam), wParam, textOf(int(askList(LB_GETCURSEL)))) : 0;
    case WM_GETTEXTLENGTH:
        return edit_ ? SendMessage(edit_, message, 0, 0) : LRESULT(textOf(int(askList(LB_GETCURSEL))).size());
    case WM_SETTEXT:
        if (!edit_)
            return CB_ERR;
        // Text set by the program sends no CBN_EDITCHANGE and leaves the list's selection as it
        // is.
        quiet_ = true;
        SendMessage(edit_, message, wParam, lParam);
        quiet_ = false;
        return 1;
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
    case WM_CLEAR:
    case WM_UNDO:
    case EM_SETSEL:
        return edit_ ? SendMessage(edit_, message, wParam, lParam) : 0;
    }
    done = false;
    return 0;
}

LRESULT ComboBox::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_NCCREATE)  // the list's bars, not those of the box
        SetWindowLong(window, GWL_STYLE, style() & ~(WS_VSCROLL | WS_HSCROLL));
    if (message == WM_CREATE)
        return create() ? 0 : -1;
    if (!list_)
        return DefWindowProc(window, message, wParam, lParam);
    bool done;
    if (const LRESULT result = handleBox(message, wParam, lParam, done); done)
        return result;
    switch (message) {
    case WM_PAINT:
        paint();
        return 0;
    case WM_SIZE:
        layOut();
        return 0;
    case WM_DESTROY:
        // The popup isn't a child and so has to be destroyed here. list_ is 0 before that begins,
        // so messages sent to the box meanwhile go to DefWindowProc.
        if (drops())
            DestroyWindow(std::exchange(list_, 0));
        break;
    case WM_SETFONT:
        font = HFONT(wParam);
        SendMessage(list_, message, wParam, 0);
        if (edit_)
            SendMessage(edit_, message, wParam, 0);
        // The height of the line follows from the font, so everything is placed anew.
        layOut();
        return 0;
    case WM_ENABLE:
        if (edit_)
            EnableWindow(edit_, wParam != 0);
        if (!wParam)
            close(false);
        break;
    case WM_COMMAND:
        return heard(HIWORD(wParam), HWND(lParam));
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORSTATIC:
        // The parent gives the colours for the parts inside as it does for its own controls.
        return SendMessage(GetParent(window), message, wParam, lParam);

    case WM_GETDLGCODE:
        if (lParam && open_ && (wParam == VK_RETURN || wParam == VK_ESCAPE))
            return DLGC_WANTALLKEYS;
        return DLGC_WANTARROWS | DLGC_WANTCHARS | (edit_ ? DLGC_HASSETSEL : 0);
    case WM_SETFOCUS:
        if (edit_) {
            // CBN_SETFOCUS isn't sent here; it follows from the edit's EN_SETFOCUS in heard().
            SetFocus(edit_);
            return 0;
        }
        repaint();
        notify(CBN_SETFOCUS);
        return 0;
    case WM_KILLFOCUS:
        // wParam is the window that gets the focus.
        if (isInside(HWND(wParam)))
            return 0;
        close(false);
        repaint();
        notify(CBN_KILLFOCUS);
        return 0;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
    case WM_CHAR:
        if (takeKey(message, wParam))
            return 0;
        break;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
        SetFocus(edit_ ? edit_ : window);
        // Moving the focus notifies other windows, and one of them may have destroyed the box.
        if (IsWindow(window))
            open();
        return 0;
    case WM_CANCELMODE:
        close(false);
        break;
    }
    return handleOthers(message, wParam, lParam);
}

}

}
