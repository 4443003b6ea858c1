// Scripts ask for the state and position of menus and items in any viewer's bar, and change
// their captions and help texts. To ask about an item that isn't there is no error.

#include "runtime/language/inner/menupaths.h"

#include "base/value/stack.h"
#include "pcode/routinecalls.h"
#include "platform/menu.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

using Text = std::string_view;

enum class Entry { Item, Popup };

// Bounds only the old caption that is answered; new texts are cut at longestMenuText.
constexpr size_t longestOldCaption = 127;
constexpr VALUE active = makeValue(KindConst, 43), inactive = makeValue(KindConst, 44),
                checked = makeValue(KindConst, 45), unchecked = makeValue(KindConst, 46);

std::optional<NamedMenu> menuIn(VALUE window, uint16_t level, VALUE path, ScriptError ifClosed)
{
    // The caller chooses the error for a window without a viewer: WindowNotOpen for questions,
    // NotAMenuLevel for changes. A bad level or path raises its own error in findMenu.
    if (VIEWER* const viewer = ViewerFromVALUE(storeReference(window)))
        return findMenu(*viewer, level, path);
    raiseError(SeverityValue, ifClosed, window);
    return {};
}

// With its state brought up to date.
template<Entry kind> std::optional<MenuPlace> askedFor(VALUE window, VALUE path, Text name, uint16_t level)
{
    const std::optional<NamedMenu> parent = menuIn(window, level, path, ScriptError::WindowNotOpen);
    if (!parent)
        return {};
    // A pop-up is answered as found; the update below is for items alone.
    if constexpr (kind == Entry::Popup)
        return findPopup(parent->bar, parent->menu, name);
    const std::optional<MenuPlace> item = findMenuItem(parent->bar, parent->menu, name);
    if (item) {
        // The update runs with the asked viewer as the current one. before must be made ahead of
        // SetCurrentViewer, for it holds the viewer to put back at the end of the block.
        const CurrentViewerKept before;
        SetCurrentViewer(&parent->viewer);
        UpdateMenuItemState(parent->bar, *item);
    }
    return item;
}

template<Entry kind> bool isEnabled(VALUE window, VALUE path, Text name, uint16_t level)
{
    const std::optional<MenuPlace> place = askedFor<kind>(window, path, name, level);
    // An entry that isn't there answers false, just like a grayed one.
    return place && !(place->flags() & MF_GRAYED);
}

bool isChecked(VALUE window, VALUE path, Text name, uint16_t level)
{
    const std::optional<MenuPlace> place = askedFor<Entry::Item>(window, path, name, level);
    return place && place->flags() & MF_CHECKED;
}

template<Entry kind> uint16_t positionOf(VALUE window, VALUE path, Text name, uint16_t level)
{
    const std::optional<MenuPlace> place = askedFor<kind>(window, path, name, level);
    // Places count from 0 and scripts from 1: the first entry answers 1, which leaves 0 for one
    // that isn't there.
    return place ? uint16_t(place->position + 1) : 0;
}

VALUE menuState(VALUE window, VALUE path, Text name, uint16_t level)
{
    const std::optional<MenuPlace> place = askedFor<Entry::Item>(window, path, name, level);
    VALUE list;
    // The order matters: no list is made for a missing item, and list can be used only after
    // VALUEnewSTACK has succeeded.
    if (!place || !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // The check state goes in first, then the enabled state: for a ticked, grayed item, checked
    // and then inactive.
    STACKpushOne(&environment, list, place->flags() & MF_CHECKED ? checked : unchecked);
    STACKpushOne(&environment, list, place->flags() & MF_GRAYED ? inactive : active);
    return list;
}

// Each answers the text before.

std::string exchangeCaption(MENUBAR&, MenuPlace place, Text caption)
{
    // A copy, taken before setCaption replaces the text.
    const std::string before = place.caption().substr(0, longestOldCaption);
    place.setCaption(std::string(caption));
    return before;
}

std::string exchangeHelp(MENUBAR& bar, MenuPlace place, Text help)
{
    MENUITEMREC* const record = findMenuItemRecord(bar, place);
    // Without a record nothing changes and the answer is empty.
    return record ? std::exchange(record->help, help) : "";
}

template<Entry kind, auto exchange> VALUE setText(VALUE window, Text text, uint16_t level, VALUE path, Text name)
{
    const std::optional<NamedMenu> parent = menuIn(window, level, path, ScriptError::NotAMenuLevel);
    // NamedMenu's finders raise an error for a missing entry; the plain ones used by askedFor stay
    // silent.
    const std::optional<MenuPlace> place = !parent ? std::nullopt
        : kind == Entry::Popup                     ? parent->popup(name)
                                                   : parent->item(name);
    if (!place)
        return emptyValue;
    // A longer text is cut without an error.
    const std::string before = exchange(parent->bar, *place, text.substr(0, longestMenuText));
    parent->changed();
    return textValue(before);
}

}

// The inner parentheses further down keep the commas of the template arguments from splitting the
// macro's own.
BUILTIN(MenuEnabled, isEnabled<Entry::Popup>)
BUILTIN(MenuItemEnabled, isEnabled<Entry::Item>)
BUILTIN(MenuItemChecked, isChecked)
BUILTIN(MenuPosition, positionOf<Entry::Popup>)
BUILTIN(MenuItemPosition, positionOf<Entry::Item>)
BUILTIN(MenuState, menuState)
BUILTIN(SetMenuName, (setText<Entry::Popup, exchangeCaption>))
BUILTIN(SetMenuHelpText, (setText<Entry::Popup, exchangeHelp>))
BUILTIN(SetMenuItemName, (setText<Entry::Item, exchangeCaption>))
BUILTIN(SetMenuItemHelpText, (setText<Entry::Item, exchangeHelp>))

}
