// The common dialogs.

#include "platform/choose.h"

namespace platform {

namespace {

// Every function here answers at once as refused: the last error becomes
// ERROR_CALL_NOT_IMPLEMENTED, the structure passed in is neither read nor changed, and the caller
// gets false, an empty string, -1 or CDERR_DIALOGFAILURE.
constexpr uint32_t CDERR_DIALOGFAILURE = 0xFFFF;

template<class T> T refuse(T answer)
{
    SetLastError(ERROR_CALL_NOT_IMPLEMENTED);
    return answer;
}

}

bool GetOpenFileName(OPENFILENAME*) { return refuse(false); }
bool GetSaveFileName(OPENFILENAME*) { return refuse(false); }
bool ChooseColor(CHOOSECOLOR*) { return refuse(false); }
bool ChooseFont(CHOOSEFONT*) { return refuse(false); }
bool PrintDlg(PRINTDLG*) { return refuse(false); }
std::string SHBrowseForFolder(const BROWSEINFO*) { return refuse(std::string()); }
int ChooseFromList(const CHOOSELIST*) { return refuse(-1); }
uint32_t CommDlgExtendedError() { return refuse(CDERR_DIALOGFAILURE); }

}
