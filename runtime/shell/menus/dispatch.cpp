// Turns the number of a command, as WM_COMMAND brings it, into a message for scripts.

#include "runtime/shell/menus.h"

#include "base/store/inplace.h"
#include "common/guards.h"
#include "runtime/interp/needs.h"
#include "runtime/shell/inner/menus.h"
#include "runtime/shell/state.h"
#include "runtime/shell/viewerwindows.h"
#include "util/names.h"

using interp::environment;
using namespace shell;

namespace {

// Passes chosen commands on to scripts; only leaving in-place activation is asked of the store
// directly. DispatchMenuCommand has chosenIn turn the number into a symbol and names, taken from
// the menu bar's records or, for a number that is no menu item's, from the message names. A Direct
// command then goes to the page as a message of its own, any other as MenuItemSelected with both
// names.
constexpr size_t longestCommandName = 60;

struct Chosen {
    uint16_t symbol = 0;
    std::string captionName, commandName;
};

// Nothing: the item has gone since.
std::optional<Chosen> chosenIn(MENUBAR* bar, uint16_t id)
{
    if (!isMenuItemId(id))
        return Chosen{id, "", nameOfCommand(id)};
    const auto place = bar ? FindMenuItemById(bar->menu, id) : std::nullopt;
    const MENUITEMREC* const record = place ? FindMenuItemRec(*bar, *place) : nullptr;
    if (!record)
        return {};
    return Chosen{record->symbol, MakeMenuItemName(place->caption()), record->name};
}

bool offersHelp(MENUBAR* bar)
{
    return bar && isItemEnabled(*bar, FindMenuItemOfCommand(*bar, ScriptMessage::Contents));
}

}

std::string shell::nameOfCommand(uint16_t number)
{
    char name[longestCommandName + 1];
    return SymLookupName(SYM_MESSAGES, number, name, sizeof name) ? name : "";
}

void shell::tellItemSelected(VIEWER& viewer, VALUE object, std::string_view captionName, std::string_view commandName)
{
    const Replaced fromOutside(environment.idleLevel, environment.frame);
    const HeapSection kept(environment.heap);
    // Nothing is sent unless both strings could be made. Only the command name is cut, to 60
    // characters.
    if (VALUE names[2]; newString(&environment, &names[0], captionName)
        && newString(&environment, &names[1], commandName.substr(0, longestCommandName)))
        ViewerSendToObject(ScriptMessage::MenuItemSelected, names, object, viewer);
    // An error ends here, as the function has no result by which its caller could learn of it.
    if (environment.severity)
        ResetScriptError();
}

int DispatchMenuCommand(VIEWER& viewer, uint16_t command, CommandSource source)
{
    if (command == exitInPlaceId) {
        STATUS status;
        CdbDeactivateOLEServer(&status, viewer.instance);
        return 1;
    }
    // A viewer without a bar borrows the main viewer's, but the messages still concern the viewer
    // itself.
    MENUBAR* const bar = GetMenuBar(viewer.menuRec ? viewer : mainViewer());
    const std::optional<Chosen> chosen = chosenIn(bar, command);
    if (!chosen || (ScriptMessage{chosen->symbol} == ScriptMessage::DoHelp && !offersHelp(bar)))
        return 0;
    if (source == CommandSource::Direct) {
        const Replaced fromOutside(environment.idleLevel, environment.frame);
        // Here the answer is tellObject's, whereas a MenuItem command answers 1 whatever the
        // scripts did.
        return tellObject(viewer, viewer.pageRef, ScriptMessage{ToggleCommandAlternate(chosen->symbol)});
    }
    // During a print run the book's scripts have no say.
    tellItemSelected(viewer, state.printing ? noValue : viewer.viewerRef, chosen->captionName, chosen->commandName);
    return 1;
}
