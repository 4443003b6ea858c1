// The status bar along the bottom of a viewer's frame.
#pragma once

#include "common/types.h"

struct VIEWER;

// StatusBarRefresh, besides the numbers of panes
constexpr uint32_t wholeStatusBar = 10, statusBarSetting = 100;

#pragma GCC visibility push(default)

LRESULT StatusBarWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Unless told "now", a screen lock puts it off. False: no window could be made.
bool ShowStatusBar(VIEWER& viewer, bool show, bool now);
void StatusBarRefresh(VIEWER& viewer, uint32_t pane);
void StatusBarRefreshPage(VIEWER& viewer);
// The user is typing the number of a page.
bool IsGoToMode(HWND frame);

// Page units.
void ShowPointerPosition(VIEWER& viewer, POINT point);
// For WM_MENUSELECT.
void MenuHelpText(VIEWER& viewer, WPARAM wParam, HMENU menu);

#pragma GCC visibility pop
