// Menus: lists of commands and of further menus. A frame shows one as its menu
// line; any other pops up at a point of the screen.
//
// Items are found by position, or by command through all levels. Numbers of
// commands have 16 bits. In a text "&" marks the letter that chooses the item, and
// what stands behind a tab is the key that does the same.
#pragma once

#include "platform/types.h"

#include <chrono>

namespace platform {

// What an item is, its state, and how a call finds it
constexpr uint32_t MF_BYCOMMAND = 0, MF_ENABLED = 0, MF_STRING = 0, MF_UNCHECKED = 0, MF_GRAYED = 1, MF_DISABLED = 2,
                   MF_CHECKED = 8, MF_POPUP = 0x10, MF_MENUBARBREAK = 0x20, MF_MENUBREAK = 0x40, MF_HILITE = 0x80,
                   MF_END = 0x80, MF_BYPOSITION = 0x400, MF_SEPARATOR = 0x800, MF_SYSMENU = 0x2000,
                   MF_MOUSESELECT = 0x8000;

// TrackPopupMenu: where the point lies on the menu, and which buttons choose
constexpr uint32_t TPM_LEFTBUTTON = 0, TPM_RIGHTBUTTON = 2, TPM_LEFTALIGN = 0, TPM_CENTERALIGN = 4, TPM_RIGHTALIGN = 8;

// High half of the answer to WM_MENUCHAR; the low half is a position. The letter has a second one in the byte above it
// when that is tried next: the letter of its key, under a layout of another script.
constexpr int MNC_IGNORE = 0, MNC_CLOSE = 1, MNC_EXECUTE = 2, MNC_SELECT = 3;

#pragma GCC visibility push(default)

HMENU CreateMenu();
HMENU CreatePopupMenu();
// Its pop-ups go with it.
bool DestroyMenu(HMENU menu);
bool IsMenu(HMENU menu);

// With MF_POPUP the number is a menu.
bool AppendMenu(HMENU menu, uint32_t flags, uintptr_t number, const char* text);
// Before the item; position -1: at the end.
bool InsertMenu(HMENU menu, uint32_t item, uint32_t flags, uintptr_t number, const char* text);
// The item stays grayed or checked when it was.
bool ModifyMenu(HMENU menu, uint32_t item, uint32_t flags, uintptr_t number, const char* text);
// The pop-up of the item lives on after RemoveMenu; DeleteMenu destroys it.
bool RemoveMenu(HMENU menu, uint32_t item, uint32_t flags);
bool DeleteMenu(HMENU menu, uint32_t item, uint32_t flags);
// These answer the state before, -1 when there is no such item.
uint32_t CheckMenuItem(HMENU menu, uint32_t item, uint32_t flags);
int EnableMenuItem(HMENU menu, uint32_t item, uint32_t flags);

// Flags of the item, -1: there is none. For a pop-up the high byte of the low half
// counts its items.
uint32_t GetMenuState(HMENU menu, uint32_t item, uint32_t flags);
int GetMenuString(HMENU menu, uint32_t item, char* buffer, int size, uint32_t flags);
std::string GetMenuString(HMENU menu, uint32_t item, uint32_t flags);
int GetMenuItemCount(HMENU menu);
// -1 for a pop-up.
uint32_t GetMenuItemID(HMENU menu, int position);
HMENU GetSubMenu(HMENU menu, int position);

// The menu line of a frame; children have none. A change of the menu shows after
// DrawMenuBar.
bool SetMenu(HWND window, HMENU menu);
HMENU GetMenu(HWND window);
bool DrawMenuBar(HWND window);
// A copy of the window's own, for changing it. Back to the default: answers 0.
HMENU GetSystemMenu(HWND window, bool toDefault);

// Runs the menu at a point of the screen, beside the rectangle when there is one.
// What was chosen then waits as WM_COMMAND for the owner.
bool TrackPopupMenu(HMENU menu, uint32_t flags, int x, int y, int unused, HWND owner, const RECT* keptFree);
// What the user has read on the item that he chose last, in a menu of a bar. "": he can't have, as he has pressed on
// and on since it was changed.
std::string GetChosenMenuText();

#pragma GCC visibility pop

}
