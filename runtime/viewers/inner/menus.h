// What the files of menus/ and statusbar/ use of each other.
#pragma once

#include "common/result.h"
#include "runtime/viewers/menubar.h"

#include <span>
#include <vector>

namespace runtime {

struct VIEWER;

// The item that ends the editing of an object in place. No bar gives this number to another.
constexpr uint16_t exitInPlaceId = 1246;

constexpr bool isMenuItemId(uint16_t id) { return id >= firstMenuItemId && id <= lastMenuItemId; }

// One line of a stored menu bar. A pop-up is followed by what it holds; MF_END marks the last of a level.
struct MenuEntry {
    uint16_t flags = 0;
    std::string caption, name, help;
    std::vector<uint16_t> keys;
};

// A menu resource with its header, in either format.
Result<std::vector<MenuEntry>> readMenuDefinition(std::span<const std::byte> block);

// "" for a number that is no message.
std::string nameOfCommand(uint16_t number);

// Some commands turn into their opposite, as the current viewer stands: Undo into Redo.
uint16_t ToggleCommandAlternate(uint16_t command);
// For the number of an item or of one of the system's commands.
bool IsMenuCommandEnabled(MENUBAR& bar, uint16_t command);
// Brings its state up to date first.
bool isItemEnabled(MENUBAR& bar, std::optional<MenuPlace> item);

struct ChosenItem {
    uint16_t symbol = 0;
    std::string captionName, commandName;
    bool isKnown = false;  // the user knows what it does, whatever a book calls it
};

// Nothing: the item has gone since.
std::optional<ChosenItem> chosenIn(MENUBAR* bar, uint16_t id);
// MenuItemSelected. An error of its handlers is not left behind.
void tellItemSelected(VIEWER& viewer, VALUE object, const ChosenItem& chosen);

// What the status bar says about the item that WM_MENUSELECT names.
std::string GetMenuPromptText(const VIEWER& viewer, HMENU menu, uint16_t item, uint16_t flags);

}
