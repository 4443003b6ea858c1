// What every resource editor needs around its work: its command line, file dialogs, a status bar, and the
// boxes that tell its name.
#pragma once

#include "resed/filemanager.h"

struct MenuStatusBar {
    HWND window = 0;
};

enum StatusBarMode : uint16_t { STATUS_SHOWS_TEXT = 1, STATUS_SHOWS_READY = 2 };

enum StatusBarMessage : uint32_t {
    STATUS_SET_MODE = 6024,  // the mode -> whether it has changed
    STATUS_SET_TEXT = 6025,  // a module and the number of its string, or 0 and a text
    STATUS_UNUSED1 = 7024,
    STATUS_UNUSED2 = 7025,
};

#pragma GCC visibility push(default)

// Of "-VL300path,book,type,id". 0: there is none, and the arguments are as they were.
int GetVLCmdLineArgs(const char* commandLine, BookArguments* arguments);
int IsVLKFile(const char* path);

// The filter's parts are separated by "|". Folder and name go in and out, in buffers as large as BookArguments::path.
int DoOpenFileDB(HWND owner, const char* extension, const char* filter, char* folder, char* name, uint32_t* filterIndex,
                 const char* title);
int DoSaveAsFileDB(HWND owner, const char* extension, const char* filter, char* folder, char* name,
                   uint32_t* filterIndex, const char* title);

MenuStatusBar* CreateMenuStatusBar(HWND parent, const RECT* place, ARG, uint32_t id);
void DeleteMenuStatusBar(MenuStatusBar* bar);

// Modal, with a dialog of this library. The first ends after a second, or with a click.
int CreateSplashWnd(int dialog, HWND owner);
int DoAboutBox(int dialog, HWND owner);

#pragma GCC visibility pop
