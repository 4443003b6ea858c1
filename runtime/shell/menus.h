// Menu bars. Every viewer owns one. A chosen item is not carried out, but sent to the
// Viewer object as MenuItemSelected.
#pragma once

#include "common/types.h"

namespace platform {
struct MSG;
}
struct MENUBAR;
struct VIEWER;

// MenuItemSelected for an item; a command that runs as itself is sent to the page.
enum class CommandSource { MenuItem, Direct };

#pragma GCC visibility push(default)

// Empty; null without memory.
MENUBAR* NewMenuBar(bool hidden);
void FreeMenuBar(MENUBAR* bar);
// The bar that the Viewer object names.
bool LoadBookMenuBar(VALUE viewerObject, MENUBAR* bar);
void RefreshBookMenuBarRef(VIEWER& viewer);
// Frees the bar before.
void SetViewerMenuBar(VIEWER& viewer, MENUBAR* bar);
void SetMenuBarVisible(VIEWER& viewer, bool show);
void ReleaseMainMenuBars();

// What its frame shows: 0 when the bar is hidden or null.
HMENU shownMenuOf(const MENUBAR* bar);
// Until the screen lock ends.
void deferMenuBar(MENUBAR* bar);
void ApplyDeferredMenuBar(VIEWER& viewer);

// The keys for editing, then those of the main viewer's bar. True: the key has been used.
bool TranslateMainAccelerators(const MSG& key);
int DispatchMenuCommand(VIEWER& viewer, uint16_t command, CommandSource source);
void InitMenuPopupState(HWND frame, HMENU popup, uint16_t position);

#pragma GCC visibility pop
