// Buttons: to push, to check, with a picture, and the frame around a group.

#include "platform/inner/control.h"
#include "platform/inner/dialog.h"
#include "platform/inner/look.h"

#include "platform/image.h"
#include "platform/input.h"

#include <functional>
#include <utility>

namespace platform {
namespace {

// Draws and runs push buttons, check boxes, radio buttons, owner-drawn buttons and group frames,
// told apart by the type bits of the window's style. Mouse and keys arrive in handle() and become
// a pressed state; a release that counts ends in click(), which first moves the check of the
// automatic kinds and then notifies the parent. Changes of press and focus go through changed(),
// which either repaints or has the parent draw. One class serves two window class names, the
// second of which takes its picture from a bitmap named by its text.
constexpr int boxSize = 14;  // of check boxes and radio buttons

// The kind isn't stored but worked out from the style at each question, so BM_SETSTYLE can turn a
// plain button into a default one while it lives.
class Button final : public Control {
public:
    using Control::Control;
    ~Button() override { setPicture(0); }

    LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

private:
    uint32_t kind() const { return style() & BS_TYPEMASK; }
    bool isPush() const { return kind() <= BS_DEFPUSHBUTTON; }
    bool isCheck() const { return kind() == BS_CHECKBOX || kind() == BS_AUTOCHECKBOX; }
    bool isRadio() const { return kind() == BS_RADIOBUTTON || kind() == BS_AUTORADIOBUTTON; }
    bool hasFocus() const { return GetFocus() == window; }
    bool looksDefault() const;

    int code() const;
    void setPressed(bool pressed);
    void setCheck(uint32_t check);
    void click();
    void changed(uint32_t action);
    void focusMoved();

    void paint() const;
    void paintPush(HDC dc, RECT r) const;
    void paintBox(HDC dc, RECT r) const;
    void paintGroup(HDC dc, HBRUSH ground, RECT r) const;
    void drawByParent(HDC dc, uint32_t action) const;
    void setPicture(HBITMAP picture);
    void drawPicture(HDC dc, RECT r) const;

    // Owned: setPicture deletes the one before, and the destructor the last.
    HBITMAP picture_ = 0;
    uint32_t checked_ = 0;
    bool pressed_ = false;
    // While it is set, mouse moves and releases are ignored, so the two ways of pressing don't
    // mix.
    bool byKey_ = false;  // the space bar holds it
};

const ATOM registered = controlClass<Button>("Button", IDC_ARROW);
// Its text names a bitmap of the module that made it.
constexpr const char* pictureClass = "BRIS_BMPBTN";
const ATOM pictureRegistered = controlClass<Button>(pictureClass, IDC_ARROW);

// The button that Return presses: the one with the focus, else the default one.
bool Button::looksDefault() const
{
    if (hasFocus())
        return true;
    const HWND focus = GetFocus();
    // Only a sibling that is itself a push button takes the default look away. With the focus in
    // an edit, the default button keeps it.
    const bool other = focus && GetParent(focus) == GetParent(window)
        && dialogCode(focus) & (DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON);
    return kind() == BS_DEFPUSHBUTTON && !other;
}

// Other code relies on these bits: looksDefault looks for the two push button flags, and click
// finds the other radio buttons of a group by theirs.
int Button::code() const
{
    switch (kind()) {
    case BS_DEFPUSHBUTTON:
        return DLGC_BUTTON | DLGC_DEFPUSHBUTTON;
    case BS_PUSHBUTTON:
        return DLGC_BUTTON | DLGC_UNDEFPUSHBUTTON;
    case BS_GROUPBOX:
        return DLGC_STATIC;
    }
    return isRadio() ? DLGC_BUTTON | DLGC_RADIOBUTTON : DLGC_BUTTON;
}

void Button::setPicture(HBITMAP picture)
{
    if (const HBITMAP before = std::exchange(picture_, picture))
        DeleteObject(before);
}

// In the middle. Its white lets the button's face show.
void Button::drawPicture(HDC dc, RECT r) const
{
    BITMAP size;
    GetObject(picture_, sizeof size, &size);
    const HDC from = CreateCompatibleDC(dc);
    SelectObject(from, picture_);
    // SRCAND joins the bits of picture and face: white is all ones and leaves the face, black is
    // all zeros and stays black. In a button 75 wide, a picture 16 wide starts at (75 - 16) / 2 =
    // 29.
    BitBlt(dc, (r.left + r.right - size.bmWidth) / 2, (r.top + r.bottom - size.bmHeight) / 2, size.bmWidth,
           size.bmHeight, from, 0, 0, SRCAND);
    DeleteDC(from);
}

void Button::paintPush(HDC dc, RECT r) const
{
    QStyleOptionButton option;
    if (looksDefault())
        option.features = QStyleOptionButton::DefaultButton;
    drawPart(dc, QStyle::CE_PushButtonBevel, std::move(option), r,
             stateOf(window) | (pressed_ ? QStyle::State_Sunken : QStyle::State_Raised));
    if (picture_)
        drawPicture(dc, r);
    else
        drawLabel(dc, r, GetWindowText(window), DT_CENTER | DT_VCENTER | DT_SINGLELINE, isEnabled());
}

void Button::paintBox(HDC dc, RECT r) const
{
    // In a button 20 high the box goes from 3 to 17. The text starts at 19, five pixels after it.
    const int top = (r.bottom - boxSize) / 2;
    drawPart(dc, isCheck() ? QStyle::PE_IndicatorCheckBox : QStyle::PE_IndicatorRadioButton, QStyleOptionButton(),
             {0, top, boxSize, top + boxSize},
             stateOf(window) | (checked_ ? QStyle::State_On : QStyle::State_Off)
                 | (pressed_ ? QStyle::State_Sunken : QStyle::State_None));
    r.left = boxSize + 5;
    drawLabel(dc, r, GetWindowText(window), DT_VCENTER | DT_SINGLELINE, isEnabled());
}

// Only its lines and its text: the controls of the group lie inside.
void Button::paintGroup(HDC dc, HBRUSH ground, RECT r) const
{
    const std::string text = GetWindowText(window);
    // Without a text the "X" still gives a line's height, so that frames with and without one
    // begin at the same place: at 8 for a line of 16.
    const SIZE size = textSize(dc, text.empty() ? "X" : text, DT_SINGLELINE);
    r.top += size.cy / 2;
    FrameRect(dc, &r, GetSysColorBrush(COLOR_3DLIGHT));
    if (text.empty())
        return;
    // The frame is drawn first, then a gap is filled in it, then the text goes there. In a group
    // 100 wide, a text of 40 lies from 9 to 49 and the gap from 7 to 51; a text of 120 is cut at
    // 91.
    RECT label = {9, 0, std::min(r.right - 9, 9 + size.cx), size.cy};
    const RECT gap = {label.left - 2, 0, label.right + 2, size.cy};
    FillRect(dc, &gap, ground);
    drawLabel(dc, label, text, DT_SINGLELINE, isEnabled());
}

void Button::drawByParent(HDC dc, uint32_t action) const
{
    DRAWITEMSTRUCT item{ODT_BUTTON, number(), 0, action, 0, window, dc, client(), 0};
    item.itemState = (pressed_ ? ODS_SELECTED : 0) | (isEnabled() ? 0 : ODS_DISABLED) | (hasFocus() ? ODS_FOCUS : 0);
    // Sent, not posted, since `item` lives only until this returns.
    SendMessage(GetParent(window), WM_DRAWITEM, number(), reinterpret_cast<LPARAM>(&item));
}

void Button::paint() const
{
    const ControlContext dc(window, font, isPush() || kind() == BS_OWNERDRAW ? WM_CTLCOLORBTN : WM_CTLCOLORSTATIC);
    const RECT r = client();
    if (kind() == BS_GROUPBOX) {
        // Leaves before the erase, which would fill the ground over the controls inside.
        paintGroup(dc, dc.ground(), r);
        return;
    }
    dc.erase(r);
    if (kind() == BS_OWNERDRAW)
        drawByParent(dc, ODA_DRAWENTIRE);
    else if (isPush())
        paintPush(dc, r);
    else
        paintBox(dc, r);
}

// At once, for a short press must be seen, too. But a parent that is still to be
// painted would wipe it out again.
void Button::changed(uint32_t action)
{
    // The parent draws right away and learns which action it was, which a WM_PAINT couldn't tell
    // it. A hidden button is only marked for repainting.
    if (kind() == BS_OWNERDRAW && IsWindowVisible(window)) {
        const ControlContext dc(window, font, WM_CTLCOLORBTN, ControlContext::For::Drawing);
        drawByParent(dc, action);
    } else if (kind() != BS_GROUPBOX) {
        repaint();
        if (!GetUpdateRect(GetParent(window), nullptr, false))
            UpdateWindow(window);
    }
}

void Button::setPressed(bool pressed)
{
    // Mouse moves and repeated keys come here again and again; without this each would redraw.
    if (pressed_ == pressed)
        return;
    pressed_ = pressed;
    changed(ODA_SELECT);
}

void Button::setCheck(uint32_t check)
{
    if (!isCheck() && !isRadio())
        return;
    // The Tab goes to the checked one of a group.
    if (isRadio())
        SetWindowLong(window, GWL_STYLE, check ? style() | WS_TABSTOP : style() & ~WS_TABSTOP);
    // The tab stop above is set even if the check stays the same; only the repaint depends on a
    // change.
    if (checked_ != check) {
        checked_ = check;
        repaint();
    }
}

void Button::click()
{
    // The check changes before the parent is told, so that its handler finds the new state.
    // BS_CHECKBOX and BS_RADIOBUTTON only notify, and leave the check to the program.
    if (kind() == BS_AUTOCHECKBOX) {
        setCheck(!checked_);
    } else if (kind() == BS_AUTORADIOBUTTON) {
        const HWND dialog = GetParent(window);
        // Goes round the group until it is back at this button. With A, B and C and a click on B,
        // it clears C and A.
        for (HWND other = GetNextDlgGroupItem(dialog, window, false); other && other != window;
             other = GetNextDlgGroupItem(dialog, other, false))
            if (dialogCode(other) & DLGC_RADIOBUTTON)
                SendMessage(other, BM_SETCHECK, 0, 0);
        setCheck(1);
    }
    // Comes last because the parent may destroy the button from here. The callers of click()
    // return right after it, too.
    notify(BN_CLICKED);
}

// The default button gives its black frame to another that gets the focus.
void Button::focusMoved()
{
    changed(ODA_FOCUS);
    // The default button gets no message when the focus moves between others, yet looksDefault may
    // now answer differently for it.
    if (isPush())
        if (const HWND usual = defaultButton(GetParent(window)); usual && usual != window)
            InvalidateRect(usual, nullptr, false);
}

LRESULT Button::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_CREATE:
        // The text counts only at creation; a later WM_SETTEXT loads no other picture. Without a
        // picture, paintPush shows the text itself.
        if (GetClassName(window) == pictureClass)
            setPicture(LoadBitmap(HMODULE(GetWindowLong(window, GWL_HINSTANCE)), GetWindowText(window).c_str()));
        break;
    case WM_PAINT:
        paint();
        return 0;
    case WM_GETDLGCODE:
        return code();
    case WM_NCHITTEST:
        // Lets the mouse through to the controls within the frame.
        if (kind() == BS_GROUPBOX)
            return HTTRANSPARENT;
        break;
    case WM_SETTEXT: {
        const LRESULT result = DefWindowProc(window, message, wParam, lParam);
        if (kind() == BS_GROUPBOX) {
            // What the old text covered belongs to the parent.
            RECT r = client();
            MapWindowPoints(window, GetParent(window), reinterpret_cast<POINT*>(&r), 2);
            r.bottom = std::min(r.bottom, r.top + 32);
            InvalidateRect(GetParent(window), &r, true);
        } else {
            repaint();
        }
        return result;
    }
    case WM_SETFOCUS:
        focusMoved();
        return 0;
    case WM_KILLFOCUS:
        // Losing the focus ends a press without a click: neither the mouse release nor the key-up
        // that follows finds anything to finish.
        if (pressed_ && GetCapture() == window)
            ReleaseCapture();
        byKey_ = false;
        setPressed(false);
        focusMoved();
        return 0;

    case WM_LBUTTONDOWN:
    // A fast second press arrives as a double click and must count like the first.
    case WM_LBUTTONDBLCLK:
        SetFocus(window);
        SetCapture(window);
        setPressed(true);
        return 0;
    case WM_MOUSEMOVE:
        if (GetCapture() == window && !byKey_) {
            const RECT r = client();
            // Dragged off, the button comes up; dragged back, it goes down again.
            setPressed(PtInRect(&r, pointIn(lParam)));
        }
        return 0;
    case WM_LBUTTONUP: {
        if (GetCapture() != window || byKey_)
            return 0;
        // The capture is released and the button is up before click(), whose handler in the parent
        // may run for long, as with a dialog. `inside` keeps the state that setPressed clears.
        ReleaseCapture();
        const bool inside = pressed_;
        setPressed(false);
        if (inside)
            click();
        return 0;
    }
    case WM_CANCELMODE:
        setPressed(false);
        break;

    case WM_KEYDOWN:
        if (wParam != VK_SPACE)
            break;
        byKey_ = true;
        setPressed(true);
        return 0;
    case WM_KEYUP:
        if (wParam != VK_SPACE)
            break;
        // A key-up counts only if its key-down came here as well, and not if the focus arrived in
        // between.
        if (std::exchange(byKey_, false)) {
            setPressed(false);
            click();
        }
        return 0;

    case BM_GETCHECK:
        return checked_;
    case BM_SETCHECK:
        setCheck(wParam != 0);
        return 0;
    case BM_GETSTATE:
        // A checked button with the focus answers 1 | 8 = 9.
        return checked_ | (pressed_ ? BST_PUSHED : 0) | (hasFocus() ? BST_FOCUS : 0);
    case BM_SETSTATE:
        setPressed(wParam != 0);
        return 0;
    case BM_SETSTYLE:
        // Only the type is replaced; the other style bits stay.
        SetWindowLong(window, GWL_STYLE, (style() & ~BS_TYPEMASK) | (wParam & BS_TYPEMASK));
        if (lParam)
            repaint();
        return 0;
    case BM_CLICK:
        if (isEnabled()) {
            // changed() paints at once where it can, so the press is seen although it ends on the
            // next line.
            setPressed(true);
            setPressed(false);
            click();
        }
        return 0;
    }
    return handleOthers(message, wParam, lParam);
}

}

}
