// The help context: what the user is shown when he asks for help now. Dialogs set
// their own and put the one before back. The help itself is a file. A viewer shows it
// where one is installed, else the desktop opens it; while there is none, nothing shows.
#pragma once

#include "common/types.h"

struct HelpContext {
    static constexpr uint16_t ofDialog = 2, ofOpenDialog = 9, ofSaveDialog = 10;  // ids

    uint16_t kind = 2, id = 0, word = 0;
};

// What the viewer is asked. The data: a topic's number, a keyword's text.
enum class HelpCommand : uint32_t { Index = 2, Keyword = 13, Topic = 15, CloseAll = 18, Start = 28, End = 29 };

#pragma GCC visibility push(default)

int CxtHelpInit();
void CxtHelpExit();
void CxtHelpSetContext(uint16_t id, uint16_t word);
void CxtHelpDialogDll(uint16_t dialog);
void CxtHelpGetContext(HelpContext* context);
void CxtHelpRestoreContext(const HelpContext* context);

// False: nothing was shown.
bool CxtHelpShowHelp(HWND window);
bool CxtHelpShowContextHelp(HWND window, uint16_t id, uint16_t word);
// The window message by which controls ask their frame for help.
uint32_t CxtHelpGetGlobalHelpMsg();
bool isHelpThere();
// The Help button of a dialog is gray while there is no help file.
void grayMissingHelp(HWND dialog);
// For the hooks of common dialogs. 1: the message was that of the Help button.
intptr_t DefHelpHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// F1 in a dialog. False: there is no context.
bool ProcessValidF1();

// As the settings have it, else the usual one. It is cut to the buffer.
int GetVlkHelpFileName(char* buffer, uint32_t size);

// False: there is no viewer, or it refuses.
bool WinHelpWrapper(HWND window, const char* file, HelpCommand command, ARG data);
bool IsHtmlHelpWindow(HWND window);
// Closes the viewer's windows, if it has been used.
int UninitializeHtmlHelp();

#pragma GCC visibility pop

class [[nodiscard]] HelpContextKept {
public:
    HelpContextKept() { CxtHelpGetContext(&before_); }
    ~HelpContextKept() { CxtHelpRestoreContext(&before_); }
    HelpContextKept(const HelpContextKept&) = delete;
    HelpContextKept& operator=(const HelpContextKept&) = delete;

private:
    HelpContext before_;
};
