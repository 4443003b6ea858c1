// What a menu bar holds. Captions, order and states live in its menu of the platform layer;
// beside that, the bar has a record for every item and pop-up but separators.
//
// Items have numbers of their own, whatever command they stand for: those below are the
// system's commands, by the numbers of their messages. Any script may change or replace a
// bar, so nothing of it is held while one runs.
#pragma once

#include "common/types.h"

#include <map>
#include <optional>
#include <string>

namespace runtime {

constexpr uint16_t firstMenuItemId = 512, lastMenuItemId = 61439;

struct MENUITEMREC {
    std::string name;  // of its command; may be empty
    std::string help;
    uint16_t symbol = 0;      // of the name among the messages, for a pop-up among the menus; 0: none
    bool unanswered = false;  // gray, since no script has an answer to the command
};

// From a key to a command. The key's upper byte tells what is held: 1 Alt, 2 Shift, 4 Ctrl.
using AccelTable = std::map<uint16_t, uint16_t>;

// A menu resource of a book, or with book 0 one of the system's by its number. Both 0: none.
struct MenuSource {
    uint16_t id = 0, book = 0;
};

#pragma GCC visibility push(default)

struct MENUBAR {
    MENUBAR();
    ~MENUBAR();
    MENUBAR(const MENUBAR&) = delete;
    MENUBAR& operator=(const MENUBAR&) = delete;

    MenuSource source;
    bool edited = false;  // by scripts, since it was loaded
    bool hidden = false;
    bool showPending = false;

    HMENU menu = 0;
    HMENU inPlaceMenu = 0;  // shows instead; an object's
    std::map<uint16_t, MENUITEMREC> items;
    std::map<HMENU, MENUITEMREC> popups;
    AccelTable keys;
    uint16_t lastItemId = lastMenuItemId;
};

// Where an item or a pop-up stands.
struct MenuPlace {
    HMENU menu = 0;
    uint32_t position = 0;  // from 0

    uint16_t id() const;
    HMENU popup() const;  // 0 for an item
    uint32_t flags() const;
    std::string caption() const;
    // It keeps its state.
    bool setCaption(const std::string& text) const;
};

// Fills the bar from its source. False: see the script error; the bar is as it was.
bool LoadMenuBarResource(MENUBAR& bar);
// The same, if scripts have changed it.
bool RestoreMenuBar(MENUBAR& bar);

// No line of a menu or of the status bar shows more.
constexpr size_t longestMenuText = 1000;

// The name for which a caption stands: "&Open...\tCtrl+O" is "Open".
std::string MakeMenuItemName(std::string_view caption);

// These two make the record of an item or pop-up that is about to be put into the menu.
// 0 and false: the bar has no room for more.
uint16_t addMenuItem(MENUBAR& bar, std::string name, std::string help);
bool AddPopupEntry(MENUBAR& bar, HMENU popup, std::string name, std::string help);
// With its records and keys, and all that hangs below it.
void deleteMenuEntry(MENUBAR& bar, MenuPlace place);
// Null when it has none.
MENUITEMREC* findMenuItemRecord(MENUBAR& bar, MenuPlace place);
bool hasHelpMenu(const MENUBAR& bar);

// By the name of its command, else by its caption. Items are found at any depth, pop-ups in that menu only.
std::optional<MenuPlace> findMenuItem(MENUBAR& bar, HMENU menu, std::string_view name);
std::optional<MenuPlace> findPopup(MENUBAR& bar, HMENU menu, std::string_view name);
// At any depth.
std::optional<MenuPlace> findMenuItemOfCommand(MENUBAR& bar, ScriptMessage command);
std::optional<MenuPlace> findMenuItemById(HMENU menu, uint16_t id);
std::optional<MenuPlace> findPlaceOfPopup(HMENU menu, HMENU popup);

// Grays, checks and labels an item of one of the system's commands for the current viewer as it is now.
void UpdateMenuItemState(MENUBAR& bar, MenuPlace item);
// A pop-up is about to open, and scripts are hearing of it.
bool isEnteringMenu();

#pragma GCC visibility pop

}
