// The status bar along the bottom of a viewer's frame: a text, the pointer's position, and
// the number of the page between two buttons that turn it. A click on the number lets the
// user type another. The bar is made when it is first needed and goes with its frame.
#pragma once

#include "common/types.h"

namespace runtime {

struct VIEWER;

// StatusBarRefresh: any other number stands for a part of the bar
constexpr uint32_t wholeStatusBar = 10, statusBarSetting = 100;

enum class StatusPane { PageNumber, PageButtons, Position };

// A script's text covers the runtime's.
enum class StatusTextOf { Runtime, Script };

#pragma GCC visibility push(default)

LRESULT StatusBarWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT SubEditControlProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Hidden. True also when it is there already.
bool CreateStatusBar(VIEWER& viewer);
// Unless told "now", a screen lock puts it off. False: no window could be made.
bool ShowStatusBar(VIEWER& viewer, bool show, bool now);
// As the viewer's setting says.
bool UpdateViewerStatusBar(VIEWER& viewer, bool now);
// These two wait for the end of a screen lock, too.
void StatusBarRefresh(VIEWER& viewer, uint32_t pane);
void StatusBarRefreshPage(VIEWER& viewer);
// The user is typing the number of a page.
bool IsGoToMode(HWND frame);

bool SetStatusPaneFlag(VIEWER& viewer, StatusPane pane, bool show);
bool GetStatusPaneFlag(VIEWER& viewer, StatusPane pane);
void SetStatusPaneText(VIEWER& viewer, std::string_view text, StatusTextOf whose);
// Takes the whole bar, until it is null.
void SetStatusText(VIEWER& viewer, const char* text);

// Page units.
void ShowPointerPosition(VIEWER& viewer, POINT point);
// For WM_MENUSELECT.
void MenuHelpText(VIEWER& viewer, WPARAM wParam, HMENU menu);

#pragma GCC visibility pop

}
