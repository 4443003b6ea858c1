// Boxes and dialogs that ask the user for one thing. Called from any thread: they
// run on the user-interface thread, and the caller waits.
#pragma once

#include "platform/types.h"

namespace platform {

struct OPENFILENAME;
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

// These fail with ERROR_CALL_NOT_IMPLEMENTED.
bool GetOpenFileName(OPENFILENAME* request);
bool GetSaveFileName(OPENFILENAME* request);
bool ChooseColor(CHOOSECOLOR* request);
bool ChooseFont(CHOOSEFONT* request);
bool PrintDlg(PRINTDLG* request);
std::string SHBrowseForFolder(const BROWSEINFO* request);
int ChooseFromList(const CHOOSELIST* request);  // -1
// Why the last one answered false; 0 would mean that the user cancelled it.
uint32_t CommDlgExtendedError();

#pragma GCC visibility pop

}
