// Menu bars. Every viewer owns one, and the print preview has its own. A chosen item is
// not carried out, but sent to the Viewer object as MenuItemSelected. menubar.h tells
// what a bar holds.
#pragma once

#include "common/types.h"

#include <optional>

namespace platform {
struct MSG;
}

namespace runtime {

struct MENUBAR;
struct VIEWER;

// The number of the system's bar with which every new book begins.
constexpr uint16_t readersMenuBar = 800;

// MenuItemSelected for an item; a command that runs as itself is sent to the page.
enum class CommandSource { MenuItem, Direct };

// Whether the File menu offers to end the editing of an object in place.
enum class ExitItem : bool { Without, With };

#pragma GCC visibility push(default)

// Empty; null without memory.
MENUBAR* NewMenuBar(bool hidden);
void FreeMenuBar(MENUBAR* bar);
// The bar that the Viewer object names. What is wrong with it is shown, or fails the running script.
bool LoadBookMenuBar(VALUE viewerObject, MENUBAR* bar);
void RefreshBookMenuBarRef(VIEWER& viewer);
// Frees the bar before.
void SetViewerMenuBar(VIEWER& viewer, MENUBAR* bar);
void SetMenuBarVisible(VIEWER& viewer, bool show);
void ReleaseMainMenuBars();

// The viewer's own, or the preview's while that has the main viewer. May be null.
MENUBAR* GetMenuBar(const VIEWER& viewer);
// Puts that bar on the frame, as it is now. A screen lock puts it off.
void ShowMenuBar(VIEWER& viewer);
// What its frame shows: 0 when the bar is hidden or null.
HMENU shownMenuOf(const MENUBAR* bar);
// Until the screen lock ends.
void deferMenuBar(MENUBAR* bar);
void ApplyDeferredMenuBar(VIEWER& viewer);

// The keys for editing, then those of the main viewer's bar. True: the key has been used.
bool translateMainAccelerators(const MSG& key);
// For a window without menus, which takes the keys for editing only.
std::optional<ScriptMessage> editCommandOfKey(const MSG& key);
bool isCommandOfText(ScriptMessage command);
// A command works on the viewer whose menu it comes from. Those that change a text work on the one whose text the user
// is in, perhaps within the menu's.
VIEWER& viewerOfCommand(ScriptMessage command, VIEWER& ofMenu);
int DispatchMenuCommand(VIEWER& viewer, uint16_t command, CommandSource source);
void InitMenuPopupState(HWND frame, HMENU popup);

// An object that is edited in place shares a menu with the viewer, who lends it File and Go.
bool InsertInPlaceMenus(VIEWER& viewer, HMENU shared, ExitItem exitItem);
// 0: the viewer's own again.
void SetInPlaceMenu(VIEWER& viewer, HMENU shared);
void RemoveInPlaceMenus(VIEWER& viewer, HMENU shared, ExitItem exitItem);

#pragma GCC visibility pop

}
