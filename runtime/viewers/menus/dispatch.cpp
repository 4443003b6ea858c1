// Turns the number of a command, as WM_COMMAND brings it, into a message for scripts.

#include "runtime/viewers/menus.h"

#include "base/model/store.h"
#include "base/store/files.h"
#include "base/store/inplace.h"
#include "base/tables/classkinds.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/endrequest.h"
#include "platform/menu.h"
#include "platform/text.h"
#include "runtime/machine/commands.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/menus.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/names.h"

#include <algorithm>

namespace runtime {
namespace {

constexpr size_t longestCommandName = 60;

// Whether that is all that a user reads there. A book could write "2", and "Paste" where the menu has left the screen.
bool saysOnly(std::string_view caption, const std::string& command)
{
    std::string read(caption.substr(0, caption.find('\t')));
    std::erase(read, '&');
    if (read.ends_with("..."))
        read.resize(read.size() - 3);
    const bool isSpacedOut = read.starts_with(' ') || read.find("  ") != read.npos;
    std::erase(read, ' ');
    return !isSpacedOut && lstrcmpi(read, command) == 0;
}

bool offersHelp(MENUBAR* bar)
{
    return bar && isItemEnabled(*bar, findMenuItemOfCommand(*bar, ScriptMessage::Contents));
}

}

std::string nameOfCommand(uint16_t number)
{
    char name[longestCommandName + 1];
    return SymLookupName(SYM_MESSAGES, number, name, sizeof name) ? name : "";
}

std::optional<ChosenItem> chosenIn(MENUBAR* bar, uint16_t id)
{
    if (!isMenuItemId(id))
        return ChosenItem{id, "", nameOfCommand(id), true};
    const auto place = bar ? findMenuItemById(bar->menu, id) : std::nullopt;
    const MENUITEMREC* const record = place ? findMenuItemRecord(*bar, *place) : nullptr;
    if (!record)
        return {};
    return ChosenItem{record->symbol, MakeMenuItemName(place->caption()), record->name};
}

void tellItemSelected(VIEWER& viewer, VALUE object, const ChosenItem& chosen)
{
    const Replaced fromOutside(environment.idleLevel, environment.frame);
    const HeapSection kept(environment.heap);
    // Any other choice says that he goes on working.
    if (ScriptMessage{chosen.symbol} == ScriptMessage::Exit)
        NoteWishToEnd();
    else
        noteWishOfUser();
    const AnsweringUser answering;
    const KeysKept keys(viewer);
    // A guest's book may call an item what it likes, send away what is pasted into it, and get all rights by being
    // saved. There a command is the user's wish only when the item says it.
    std::optional<OnBehalf> whose;
    if (environment.isGuests && !chosen.isKnown)
        whose.emplace(OnBehalf::OfBook);
    if (VALUE names[2]; newString(&environment, &names[0], chosen.captionName)
        && newString(&environment, &names[1], std::string_view(chosen.commandName).substr(0, longestCommandName)))
        ViewerSendToObject(ScriptMessage::MenuItemSelected, names, object, viewer);
    if (environment.severity)
        ResetScriptError();
    using enum ScriptMessage;
    constexpr ScriptMessage changeText[] = {Undo, Redo, Cut, Paste, PasteSpecial, Clear};
    VIEWER& changed = viewerOfCommand(ScriptMessage{chosen.symbol}, viewer);
    if (!changed.closed && isTextClass(changed.focus.objectClass)
        && std::ranges::count(changeText, ScriptMessage{chosen.symbol}))
        ScrollToFocus(changed);
}

int DispatchMenuCommand(VIEWER& viewer, uint16_t command, CommandSource source)
{
    if (command == exitInPlaceId) {
        STATUS status;
        CdbDeactivateOLEServer(&status, viewer.instance);
        return 1;
    }
    MENUBAR* const bar = GetMenuBar(viewer.menuRec ? viewer : mainViewer());
    std::optional<ChosenItem> chosen = chosenIn(bar, command);
    if (chosen && isMenuItemId(command))
        chosen->isKnown = saysOnly(GetChosenMenuText(), nameOfCommand(chosen->symbol));
    if (!chosen || (ScriptMessage{chosen->symbol} == ScriptMessage::DoHelp && !offersHelp(bar)))
        return 0;
    if (source == CommandSource::Direct) {
        const Replaced fromOutside(environment.idleLevel, environment.frame);
        return tellObject(viewer, viewer.pageRef, ScriptMessage{ToggleCommandAlternate(chosen->symbol)});
    }
    // During a print run the book's scripts have no say.
    tellItemSelected(viewer, state.printing ? noValue : viewer.viewerRef, *chosen);
    return 1;
}

}
