// The dialog for choosing a folder is that for files. The dialog of its hook, which never shows, is the one that the
// caller's function works.

#include "platform/commondialogs.h"

namespace platform {
namespace {

// Lets a caller of SHBrowseForFolder choose a folder through GetOpenFileName. The Browser travels
// in lCustData, and hook translates both ways: notices of the file dialog become calls to the
// caller's function, and the messages which that function sends back change the Browser.
struct Browser {
    const BROWSEINFO& request;
    std::string folder;  // that it begins with
    bool mayTake = true;
};

intptr_t hook(HWND dialog, uint32_t message, WPARAM, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(dialog, DWL_USER, lParam);
    // Null until WM_INITDIALOG has stored the request; messages before that are passed over.
    auto* const files = reinterpret_cast<OPENFILENAME*>(GetWindowLong(dialog, DWL_USER));
    if (!files)
        return 0;
    Browser& browser = *reinterpret_cast<Browser*>(files->lCustData);
    const auto tell = [&](uint32_t notice, const char* folder) {
        if (browser.request.lpfn)
            browser.request.lpfn(dialog, notice, reinterpret_cast<LPARAM>(folder), browser.request.lParam);
    };
    if (message == WM_INITDIALOG) {
        tell(BFFM_INITIALIZED, "");
        // Read after BFFM_INITIALIZED, since the caller's function may answer that with
        // BFFM_SETSELECTION.
        files->lpstrInitialDir = browser.folder.c_str();
    } else if (message == BFFM_SETSELECTION && lParam) {
        browser.folder = reinterpret_cast<const char*>(lParam);
    } else if (message == BFFM_ENABLEOK) {
        browser.mayTake = lParam != 0;
    } else if (message == WM_NOTIFY && reinterpret_cast<const OFNOTIFY*>(lParam)->hdr.code == CDN_FILEOK) {
        // The caller hears of the folder when the user accepts it. If he answers with
        // BFFM_ENABLEOK and 0, the non-zero result keeps the dialog open.
        tell(BFFM_SELCHANGED, files->lpstrFile);
        return !browser.mayTake;
    }
    return 0;
}

}

std::string SHBrowseForFolder(const BROWSEINFO* request)
{
    constexpr uint32_t longestPath = 32000;  // as a script's text may be
    std::string chosen(longestPath, '\0');
    Browser browser{.request = *request, .folder = ""};
    const bool hasTitle = request->lpszTitle && *request->lpszTitle;
    OPENFILENAME files{.hwndOwner = request->hwndOwner,
                       .lpstrFile = chosen.data(),
                       .nMaxFile = longestPath,
                       .lpstrTitle = hasTitle ? request->lpszTitle : "Browse for Folder",
                       .Flags = OFN_CHOOSEFOLDER | OFN_ENABLEHOOK,
                       .lCustData = reinterpret_cast<LPARAM>(&browser),
                       .lpfnHook = hook};
    // c_str() cuts the long buffer at the first NUL.
    return GetOpenFileName(&files) ? chosen.c_str() : "";
}

}
