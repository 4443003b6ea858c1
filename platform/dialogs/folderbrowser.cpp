// The dialog for choosing a folder. Its caller's function works a dialog that never shows, in place of Qt's.

#include "platform/commondialogs.h"
#include "platform/file.h"
#include "platform/inner/filechooser.h"
#include "platform/inner/path.h"
#include "platform/inner/thread.h"
#include "platform/process.h"

#include "common/guards.h"

namespace platform {
namespace {

constexpr const char* layout = "dialog 0 0 10 10 \"Browse for Folder\" style=0x80000000";

struct Browser {
    std::string folder;  // that it begins with
    bool mayTake = true;
};

intptr_t procedure(HWND window, uint32_t message, WPARAM, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(window, DWL_USER, lParam);
    auto* const browser = reinterpret_cast<Browser*>(GetWindowLong(window, DWL_USER));
    if (message == BFFM_ENABLEOK)
        browser->mayTake = lParam != 0;
    else if (message == BFFM_SETSELECTION && lParam)
        browser->folder = reinterpret_cast<const char*>(lParam);
    return 0;
}

std::string browse(const BROWSEINFO& request)
{
    Browser browser;
    const HWND window =
        CreateDialogIndirectParam(0, layout, request.hwndOwner, procedure, reinterpret_cast<LPARAM>(&browser));
    const AtExit end([&] { DestroyWindow(window); });
    const auto tell = [&](uint32_t notice, const std::string& folder) {
        if (request.lpfn)
            request.lpfn(window, notice, reinterpret_cast<LPARAM>(folder.c_str()), request.lParam);
    };
    if (request.lpszTitle && *request.lpszTitle)
        SetWindowText(window, request.lpszTitle);
    tell(BFFM_INITIALIZED, "");

    FileChooser chooser(request.hwndOwner, qtText(GetWindowText(window).c_str()));
    chooser.setFileMode(QFileDialog::Directory);
    chooser.setOption(QFileDialog::ShowDirsOnly);
    chooser.setDirectory(folderFor(browser.folder.c_str()));
    std::string chosen;
    const bool isTaken = chooser.run([&](const QStringList& files) {
        chosen = DrivePath(files[0].toStdString());
        tell(BFFM_SELCHANGED, chosen);
        return browser.mayTake;
    });
    return isTaken ? chosen : "";
}

}

std::string SHBrowseForFolder(const BROWSEINFO* request)
{
    std::string chosen;
    CallOnUiThread([&] { chosen = isUiThread() ? browse(*request) : ""; });
    return chosen;
}

}
