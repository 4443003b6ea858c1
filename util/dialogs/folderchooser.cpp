// The platform's folder browser for scripts, with their title as its caption.

#include "util/scriptdialogs.h"

#include "platform/commondialogs.h"
#include "platform/file.h"
#include "platform/input.h"

namespace {

// Carries the script's folder and title through the browser's data parameter to DirBrowseProc32,
// which applies them once the dialog exists and then allows OK only on real folders.
struct Choice {
    const char *folder, *title;
};

}

OSSTRING32 ChooseDirectoryDlg32(const char* title, const char* folder)
{
    // The browser leaves the current folder alone, but it begins there.
    if (GetCurrentDirectory().empty())
        return uint16_t(FILE_BAD_REQUEST);
    const Choice choice{folder, title};
    // The callback gets a pointer to a local, which holds because SHBrowseForFolder returns only
    // after the dialog has closed.
    const BROWSEINFO request{GetActiveWindow(), title, DirBrowseProc32, reinterpret_cast<LPARAM>(&choice)};
    return OSSTRING32_Create(SHBrowseForFolder(&request).c_str(), 0, nullptr);
}

int DirBrowseProc32(HWND dialog, uint32_t notice, LPARAM argument, LPARAM data)
{
    if (notice == BFFM_INITIALIZED) {
        const Choice& choice = *reinterpret_cast<const Choice*>(data);
        // The 1 says that the folder is a path and not an item list.
        SendMessage(dialog, BFFM_SETSELECTION, 1, reinterpret_cast<LPARAM>(choice.folder));
        if (choice.title)
            SetWindowText(dialog, choice.title);
    } else if (notice == BFFM_SELCHANGED) {
        const uint32_t attributes = GetFileAttributes(reinterpret_cast<const char*>(argument));
        // INVALID_FILE_ATTRIBUTES has all bits set, so the directory bit alone would accept a
        // failed lookup.
        SendMessage(dialog, BFFM_ENABLEOK, 0,
                    attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY);
    }
    return 0;
}
