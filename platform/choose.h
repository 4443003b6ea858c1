// Boxes and dialogs that ask the user for one thing. Called from any thread: they
// run on the user-interface thread, and the caller waits.
#pragma once

#include "platform/types.h"

namespace platform {

struct OPENFILENAME {
    HWND hwndOwner = 0;
    HMODULE hInstance = 0;              // of the template
    const char* lpstrFilter = nullptr;  // pairs of a name and its patterns, ended by two NULs
    uint32_t nFilterIndex = 1;          // in and out
    char* lpstrFile = nullptr;          // in and out
    uint32_t nMaxFile = 0;
    char* lpstrFileTitle = nullptr;
    uint32_t nMaxFileTitle = 0;
    const char* lpstrInitialDir = nullptr;
    const char* lpstrTitle = nullptr;
    uint32_t Flags = 0;
    uint16_t nFileOffset = 0, nFileExtension = 0;
    const char* lpstrDefExt = nullptr;  // without its dot
    LPARAM lCustData = 0;
    intptr_t (*lpfnHook)(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam) = nullptr;
    const char* lpTemplateName = nullptr;
};

// The folder becomes the current one, unless OFN_NOCHANGEDIR says otherwise. Flags that aren't here mean nothing.
constexpr uint32_t OFN_OVERWRITEPROMPT = 2, OFN_NOCHANGEDIR = 8, OFN_SHOWHELP = 0x10, OFN_ENABLEHOOK = 0x20,
                   OFN_ENABLETEMPLATE = 0x40, OFN_ALLOWMULTISELECT = 0x200, OFN_FILEMUSTEXIST = 0x1000;
// CommDlgExtendedError
constexpr uint32_t CDERR_MEMALLOCFAILURE = 9, CDERR_MEMLOCKFAILURE = 10;

struct CHOOSECOLOR;
struct CHOOSEFONT;
struct PRINTDLG;
struct BROWSEINFO;
struct CHOOSELIST;

// Buttons, icon, default button and what the box holds up
constexpr uint32_t MB_OK = 0, MB_OKCANCEL = 1, MB_YESNOCANCEL = 3, MB_YESNO = 4, MB_RETRYCANCEL = 5, MB_ICONHAND = 0x10,
                   MB_ICONQUESTION = 0x20, MB_ICONEXCLAMATION = 0x30, MB_ICONASTERISK = 0x40, MB_DEFBUTTON2 = 0x100,
                   MB_DEFBUTTON3 = 0x200, MB_SYSTEMMODAL = 0x1000, MB_TASKMODAL = 0x2000;

#pragma GCC visibility push(default)

// The button pressed: IDOK, IDCANCEL, IDRETRY, IDYES or IDNO (control.h). 0: the
// owner is dead, or the program ends. Messages go on meanwhile. System-modal and
// task-modal boxes disable all windows of the program, others their owner.
int MessageBox(HWND owner, const char* text, const char* title, uint32_t flags);

// See commondialogs.h, listdialog.h and print.h.
bool GetOpenFileName(OPENFILENAME* request);
bool GetSaveFileName(OPENFILENAME* request);
// Where the user can save something of his: Documents, or else his home.
std::string OwnFolder();
bool ChooseColor(CHOOSECOLOR* request);
bool ChooseFont(CHOOSEFONT* request);
bool PrintDlg(PRINTDLG* request);
std::string SHBrowseForFolder(const BROWSEINFO* request);
int ChooseFromList(const CHOOSELIST* request);  // listdialog.h
// Why the last one answered false; 0 would mean that the user cancelled it.
uint32_t CommDlgExtendedError();

#pragma GCC visibility pop

}
