// What the user does in the window that has dropped down from a combo box.
//
// While he moves through the list only the line follows. The selected item changes, and scripts hear of it,
// when the list has closed: they may then show a box or turn the page.

#include "base/text/inner/popup.h"

#include "base/model/instance.h"
#include "generated/scriptmessage.h"
#include "platform/control.h"
#include "platform/draw.h"
#include "platform/input.h"

namespace base {
namespace {

int currentItem(const Popup& popup) { return int(SendMessage(popup.child, LB_GETCURSEL, 0, 0)); }

void setCurrentItem(const Popup& popup, int item) { SendMessage(popup.child, LB_SETCURSEL, WPARAM(item), 0); }

// Empty for one that isn't there.
std::string textOfItem(const Popup& popup, int item)
{
    const LRESULT length = SendMessage(popup.child, LB_GETTEXTLEN, WPARAM(item), 0);
    std::string text(size_t(std::max<LRESULT>(length, 0)), '\0');
    if (length > 0)
        SendMessage(popup.child, LB_GETTEXT, WPARAM(item), toArg(text.data()));
    return text;
}

int selectedItem(const Popup& popup)
{
    const PopupContext context(popup);
    return context.box() ? comboBoxOf(context.box()).selectedItem.get() : noItem;
}

int currentOrSelected(const Popup& popup) { return currentItem(popup) >= 0 ? currentItem(popup) : selectedItem(popup); }

void showText(const Popup& popup, const std::string& text)
{
    const PopupContext context(popup);
    if (context.box() && showInLine(context.box(), text) == Status::Ok)
        (void)syncScreensOfSelection(storeContext.thread);
}

void showItem(const Popup& popup, int item)
{
    if (const std::string text = textOfItem(popup, item); !text.empty())
        showText(popup, text);
}

void tellLeaving(const Popup& popup)
{
    const PopupContext context(popup);
    if (context.box())
        tellScripts(context.box(), ScriptMessage::LeaveDropDown);
}

// An empty item is no choice.
void leaveList(Popup& popup, int chosen)
{
    popup.leftByUser = true;
    const std::string text = textOfItem(popup, chosen);
    const PopupContext context(popup);
    showItem(popup, chosen);
    closePopup(popup, TellFocus::Yes);
    if (const OP box = context.box(); box && !text.empty()) {
        // The list may have begun on it, when he had typed the beginning.
        if (text != popup.lineBefore)
            comboBoxOf(box).selectedItem = noItem;
        announceItem(box, chosen, text);
    }
    tellLeaving(popup);
}

void commit(Popup& popup)
{
    const int item = currentOrSelected(popup);
    if (item == noItem || !textOfItem(popup, item).empty())
        leaveList(popup, item);
}

void cancel(Popup& popup)
{
    if (popup.editsItems)
        return closePopup(popup, TellFocus::Yes);
    showText(popup, popup.lineBefore);
    leaveList(popup, noItem);
}

void hearChild(Popup& popup, int code)
{
    if (popup.editsItems) {
        if (code == EN_KILLFOCUS)
            closePopup(popup, TellFocus::Yes);
    } else if (code == LBN_SELCHANGE) {
        showItem(popup, currentItem(popup));
    } else if (code == LBN_KILLFOCUS) {
        // The list begins on some item. Unless the user has moved, that is no choice of his.
        const PopupContext context(popup);
        const bool moved = context.box() && lineTextOf(context.box()) != popup.lineBefore;
        leaveList(popup, moved ? currentItem(popup) : noItem);
    }
}

void letDropAgain(const Popup& popup)
{
    const PopupContext context(popup);
    if (context.box())
        comboBoxOf(context.box()).popupOpen = false;
}

// The frame has looked active all the while.
void deactivated(const Popup& popup, HWND next)
{
    const HWND frame = GetParent(popup.pageWindow);
    if (next && (next == frame || IsChild(next, frame)))
        return;
    SendMessage(frame, WM_NCACTIVATE, 0, 0);
    letDropAgain(popup);
}

// Nothing: the desktop's colours.
std::optional<HBRUSH> colourChild(Popup& popup, uint32_t message, HDC dc)
{
    const OP box = findComboBox(popup.box);
    if (!box || graphicOf(box).useWindowsColors)
        return std::nullopt;
    const bool ofChild = message == WM_CTLCOLOREDIT || message == WM_CTLCOLORLISTBOX;
    if (ofChild) {
        SetTextColor(dc, graphicOf(box).stroke());
        SetBkColor(dc, graphicOf(box).fill());
    }
    if (!popup.brush && (ofChild || message == WM_CTLCOLORMSGBOX))
        popup.brush = CreateSolidBrush(graphicOf(box).fill());
    return popup.brush;
}

void showButton(const Popup& popup, bool pressed)
{
    const PopupContext context(popup);
    if (context.box())
        showButtonPressed(context.box(), pressed);
}

// The press that has dropped the list goes on in it, once the pointer gets there.
void followFirstPress(Popup& popup, uint32_t message, WPARAM keys, LPARAM place, bool inList)
{
    const bool goesOn = message == WM_MOUSEMOVE && keys & MK_LBUTTON;
    if (goesOn && !inList) {
        POINT point = widened(unpackPoint(place));
        ClientToScreen(popup.child, &point);
        return showButton(popup, PtInRect(&popup.buttonOnScreen, point));
    }
    popup.pressHeld = false;
    ReleaseCapture();
    showButton(popup, false);
    if (inList && (goesOn || message == WM_LBUTTONDOWN))
        CallWindowProc(popup.childProcedure, popup.child, WM_LBUTTONDOWN, keys, place);
}

// False: it is the child's own.
bool takeMouse(Popup& popup, uint32_t message, WPARAM keys, LPARAM place)
{
    RECT list;
    GetClientRect(popup.child, &list);
    const bool inList = PtInRect(&list, widened(unpackPoint(place)));
    if (popup.pressHeld) {
        followFirstPress(popup, message, keys, place, inList);
        return true;
    }
    if (popup.editsItems || message == WM_LBUTTONDOWN || GetCapture() != popup.child)
        return false;

    if (message == WM_MOUSEMOVE)
        CallWindowProc(popup.childProcedure, popup.child, message, keys, place);
    setCurrentItem(popup, inList ? int(SendMessage(popup.child, LB_GETCARETINDEX, 0, 0)) : noItem);
    if (message == WM_LBUTTONUP) {
        if (!inList)
            PostMessage(popup.window, PopupCommit, 0, 0);
        PostMessage(popup.window, PopupCommit, 1, 0);
    }
    return message == WM_MOUSEMOVE;
}

// The list closes with its choice, and the page does what the key is for.
void passOn(Popup& popup, uint32_t message, WPARAM key, LPARAM flags)
{
    leaveList(popup, currentOrSelected(popup));
    PostMessage(popup.pageWindow, message, key, flags);
}

// False: the child gets it too.
bool takeKey(Popup& popup, uint32_t message, WPARAM key, LPARAM flags)
{
    if (key == VK_ESCAPE) {
        cancel(popup);
        return true;
    }
    if (popup.editsItems)
        return false;
    if (key == VK_TAB || message == WM_SYSCHAR) {
        passOn(popup, message, key, flags);
        return true;
    }
    const ARG modifiers = (GetKeyState(VK_SHIFT) < 0 ? MK_SHIFT : 0) | (GetKeyState(VK_CONTROL) < 0 ? MK_CONTROL : 0);
    STATUS ignored;
    const SavedContext saved;
    CdbSendFocus(&ignored, popup.instance, message == WM_CHAR ? FocusCommand::Character : FocusCommand::KeyDown,
                 ARG(key), modifiers);
    return !popup.isOpen();
}

}

void chooseFromList(OP box)
{
    if (const std::shared_ptr<Popup> popup = openPopupOf(box); popup && !popup->editsItems)
        commit(*popup);
}

LRESULT ComboWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const std::shared_ptr<Popup> popup = popupOfWindow(window);
    if (!popup)
        return DefWindowProc(window, message, wParam, lParam);

    switch (message) {
    case WM_DESTROY:
        closePopup(*popup, TellFocus::No);
        return 0;
    case WM_NCDESTROY:
        if (popup->brush)
            DeleteObject(popup->brush);
        forgetPopup(window);
        break;
    case WM_ACTIVATE:
        if (LOWORD(wParam) == WA_INACTIVE) {
            deactivated(*popup, HWND(lParam));
            break;
        }
        SetFocus(popup->child);
        return 0;
    case WM_COMMAND:
        if (popup->isOpen())
            hearChild(*popup, HIWORD(wParam));
        return 0;
    case PopupCommit:
        if (popup->isOpen() && !popup->editsItems)
            wParam ? commit(*popup) : showItem(*popup, selectedItem(*popup));
        return 0;
    case PopupDestroy:
        letDropAgain(*popup);
        if (!popup->leftByUser)
            tellLeaving(*popup);
        DestroyWindow(window);
        return 0;
    default:
        if (message >= WM_CTLCOLORMSGBOX && message <= WM_CTLCOLORSTATIC)
            if (const std::optional<HBRUSH> brush = colourChild(*popup, message, HDC(wParam)))
                return *brush;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

LRESULT ComboLBoxWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const std::shared_ptr<Popup> popup = popupOfWindow(window);
    if (!popup)
        return DefWindowProc(window, message, wParam, lParam);
    const bool isKey = message == WM_KEYDOWN || message == WM_CHAR || message == WM_SYSCHAR;
    const bool isMouse = message == WM_MOUSEMOVE || message == WM_LBUTTONDOWN || message == WM_LBUTTONUP;
    if (isKey && (!popup->isOpen() || takeKey(*popup, message, wParam, lParam)))
        return 0;
    if (isMouse && (!popup->isOpen() || takeMouse(*popup, message, wParam, lParam)))
        return 0;
    return CallWindowProc(popup->childProcedure, window, message, wParam, lParam);
}

}
