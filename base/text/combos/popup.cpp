// Opening and closing the window that drops down from a combo box.
//
// A closed one is only hidden, for it is closed from inside its own messages; a posted message destroys it.

#include "base/text/inner/popup.h"

#include "base/display/fontcache.h"
#include "base/model/controls.h"
#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/stored.h"
#include "base/store/screen.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/scrolling.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/control.h"
#include "platform/draw.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "util/units.h"

#include <algorithm>

namespace base {
namespace {

constexpr char className[] = "BRISCOMBOBOXVL90";
// The frame looks for it, and stays active while such a window is.
constexpr char keepsFrameActive[] = "BRISACTOVERRIDE";

std::vector<std::shared_ptr<Popup>> popups;

std::shared_ptr<Popup> findPopup(auto isIt)
{
    const auto found = std::ranges::find_if(popups, [&](const auto& popup) { return isIt(*popup); });
    return found == popups.end() ? nullptr : *found;
}

BoxName nameOf(OP box) { return {fileOfRecord(box), handleOfRecord(principalOf(box)), scriptedOf(box).id}; }

LAYERENTRY* findLayer(const BoxName& name)
{
    LAYERENTRY* found = nullptr;
    enumerateLayers(nullptr, [&](LAYERENTRY& layer) {
        if (layer.record && layer.handle == name.layer && layer.book->file == name.file)
            found = &layer;
        return !found;
    });
    return found;
}

bool ensureWindowClass()
{
    static bool registered = false;
    const WNDCLASS description{.style = CS_SAVEBITS | CS_DBLCLKS,
                               .lpfnWndProc = ComboWndProc,
                               .hbrBackground = GetStockObject(GRAY_BRUSH),
                               .lpszClassName = className};
    return registered = registered || RegisterClass(&description);
}

RECT onScreen(const RECT& pageUnits)
{
    const auto pointOf = [](int x, int y) {
        POINT point =
            widened(unpackPoint(InstNotifyClient(storeContext.instance, Notice::PageToClientPoint, packPoint(x, y))));
        ClientToScreen(storeContext.instance->window, &point);
        return point;
    };
    const POINT first = pointOf(pageUnits.left, pageUnits.top), last = pointOf(pageUnits.right, pageUnits.bottom);
    return {first.x, first.y, last.x, last.y};
}

int linePixels(uint16_t font) { return FmPYTtoCYT(FontAscent(font) + FontDescent(font)); }

RECT placeOfList(OP object, uint16_t font, bool editsItems)
{
    constexpr int indentWhenEditable = 60, heightWithoutFont = 100, editMargin = 9, listMargin = 3;
    const RECT box = onScreen(widened(graphicOf(object).bounds));
    const RECT work = WorkAreaOf(storeContext.instance->window);
    const int lines = linePixels(font) * comboBoxOf(object).lineCount;
    const int height =
        std::min(GetFontHandle(font) ? lines + (editsItems ? editMargin : listMargin) : heightWithoutFont,
                 work.bottom - work.top);
    const int top = box.bottom + height > work.bottom ? std::max(box.top - height, work.top) : box.bottom;
    return {box.left + (isListOnly(object) ? 0 : FmPXTtoCXT(indentWhenEditable)), top, box.right + 1, top + height};
}

bool makeWindows(Popup& popup, const RECT& place, bool scrollable)
{
    const int width = place.right - place.left, height = place.bottom - place.top;
    popup.window = CreateWindowEx(WS_EX_TOOLWINDOW, className, "", WS_POPUP, place.left, place.top, width, height,
                                  popup.pageWindow, 0, 0, nullptr);
    if (!popup.window)
        return false;
    const uint32_t ofKind = popup.editsItems ? ES_MULTILINE | ES_AUTOVSCROLL | ES_AUTOHSCROLL
                                             : LBS_NOTIFY | LBS_NOREDRAW | LBS_USETABSTOPS | LBS_NOINTEGRALHEIGHT;
    popup.child = CreateWindowEx(0, popup.editsItems ? "EDIT" : "LISTBOX", "",
                                 WS_CHILD | WS_VISIBLE | WS_BORDER | ofKind | (scrollable ? WS_VSCROLL : 0), 0, 0,
                                 width, height, popup.window, 0, 0, nullptr);
    if (!popup.child) {
        DestroyWindow(popup.window);
        return false;
    }
    popup.childProcedure = reinterpret_cast<WNDPROC>(
        SetWindowLong(popup.child, GWL_WNDPROC, reinterpret_cast<intptr_t>(ComboLBoxWndProc)));
    return true;
}

void fill(const Popup& popup, OP box)
{
    if (popup.editsItems) {
        SetWindowText(popup.child, itemTextOf(box).c_str());
        return;
    }
    std::vector<std::string> items = itemsOf(box);
    if (items.empty())
        items.emplace_back();
    for (const std::string& item : items)
        SendMessage(popup.child, LB_ADDSTRING, 0, toArg(item.c_str()));
    if (!isListOnly(box))
        selectItemOfLine(box);
    const int selected = comboBoxOf(box).selectedItem;
    SendMessage(popup.child, WM_SETREDRAW, 1, 0);
    SendMessage(popup.child, LB_SETCURSEL, WPARAM(selected >= 0 && selected < std::ssize(items) ? selected : 0), 0);
}

bool dropDown(const std::shared_ptr<Popup>& popup, OP box)
{
    uint16_t font = 0;
    RECT button;
    {
        const CurrentText text(box);
        font = text.fontSlot(defaultFont);
        button = scrollBarRect(text);
    }
    popup->buttonOnScreen = onScreen(button);
    popup->lineBefore = lineTextOf(box);
    const uint16_t index = GdiRegFindFree(gdiRegistry);
    if (!index || !makeWindows(*popup, placeOfList(box, font, popup->editsItems), comboBoxOf(box).scrollable))
        return false;
    GdiRegSet(gdiRegistry, index, popup->window, GdiKind::Window);
    comboBoxOf(box).popup = popup->registryIndex = index;
    comboBoxOf(box).popupOpen = true;
    popups.push_back(popup);

    SetProp(popup->window, keepsFrameActive, 1);
    SendMessage(popup->child, WM_SETFONT, GetFontHandle(font), 0);
    // By itself a list leaves room between its lines, and would show fewer than lineCount.
    if (!popup->editsItems)
        SendMessage(popup->child, LB_SETITEMHEIGHT, 0, linePixels(font));
    fill(*popup, box);
    FocusNotifyClient(storeContext.instance);

    const SavedContext saved;
    ShowWindow(popup->window, SW_SHOW);
    UpdateWindow(popup->window);
    if (popup->isOpen() && popup->pressHeld)
        SetCapture(popup->child);
    return true;
}

}

OP findComboBox(const BoxName& name)
{
    const LAYERENTRY* const layer = findLayer(name);
    const OP box = layer ? findObjectOfLayer(layer->record, name.id) : nullptr;
    return box && classOf(box) == ObjectClass::ComboBox ? box : nullptr;
}

std::shared_ptr<Popup> popupOfWindow(HWND window)
{
    return findPopup([&](const Popup& popup) { return popup.window == window || popup.child == window; });
}

std::shared_ptr<Popup> openPopupOf(OP box)
{
    return findPopup([&](const Popup& popup) { return popup.isOpen() && popup.box == nameOf(box); });
}

void forgetPopup(HWND window)
{
    std::erase_if(popups, [&](const auto& popup) { return popup->window == window; });
}

void closePopup(Popup& popup, TellFocus tell)
{
    if (!popup.isOpen())
        return;
    GdiRegClear(gdiRegistry, std::exchange(popup.registryIndex, 0));
    const SavedContext saved;
    if (GetCapture() == popup.child)
        ReleaseCapture();
    if (const OP box = findComboBox(popup.box))
        comboBoxOf(box).popup = 0;
    if (popup.editsItems || std::exchange(popup.pressHeld, false)) {
        const PopupContext context(popup);
        if (const OP box = context.box()) {
            showButtonPressed(box, false);
            if (popup.editsItems)
                (void)ask(ComboBoxSetProp, box, Property::DropDownItems, toArg(GetWindowText(popup.child).c_str()), 0);
        }
    }
    if (GetFocus() == popup.child)
        InstNotifyClient(findInstance(popup.instance), Notice::ReturnFocus, popup.pageWindow);
    RemoveProp(popup.window, keepsFrameActive);
    ShowWindow(popup.window, SW_HIDE);
    if (tell == TellFocus::Yes)
        FocusNotifyClient(findInstance(popup.instance));
    PostMessage(popup.window, PopupDestroy, 0, 0);
}

PopupContext::PopupContext(const Popup& popup) : name_(popup.box), instance_(popup.instance)
{
    LAYERENTRY* const layer = enterContext(instance_, HandleKind::Instance) ? findLayer(name_) : nullptr;
    if (!layer)
        return;
    book_.emplace(layer->book);
    layer_ = holdLayer(layer);
}

OP PopupContext::box() const
{
    const bool isCurrent = storeContext.instance && storeContext.instance->handle == instance_;
    return layer_ && isCurrent && storeContext.file == name_.file ? findComboBox(name_) : nullptr;
}

void tellScripts(OP box, ScriptMessage message)
{
    ObjectEvent event{.message = uint16_t(message), .object = {}};
    InstNotifyClient(storeContext.instance, Notice::ObjectEvent, box, &event);
}

bool openList(OP box, MouseHeld held)
{
    if (isListOpen(box) || !storeContext.instance || !ensureWindowClass())
        return false;
    destroyHiddenList(box);
    const auto popup = std::make_shared<Popup>();
    popup->box = nameOf(box);
    popup->instance = storeContext.instance->handle;
    popup->pageWindow = storeContext.instance->window;
    popup->editsItems = isInEditState();
    popup->pressHeld = held == MouseHeld::Yes;

    const PopupContext context(*popup);
    tellScripts(box, ScriptMessage::EnterDropDown);
    // They may have turned the page.
    if (!(box = context.box()))
        return false;
    if (FocusIsObject(box) && !isListOpen(box) && dropDown(popup, box))
        return true;
    showButtonPressed(box, false);
    return false;
}

bool isListOpen(OP box) { return openPopupOf(box) != nullptr; }

void closeList(OP box, TellFocus tell)
{
    if (const std::shared_ptr<Popup> popup = openPopupOf(box))
        closePopup(*popup, tell);
    comboBoxOf(box).popup = 0;
}

void destroyHiddenList(OP box)
{
    if (const auto hidden =
            findPopup([&](const Popup& popup) { return !popup.isOpen() && popup.box == nameOf(box); })) {
        const SavedContext saved;
        DestroyWindow(hidden->window);
    }
}

}
