// The dialog "About Vellumia", with its notices that move up line by line.

#include "runtime/dialogs/commanddialogs.h"

#include "platform/input.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/language.h"

namespace runtime {
namespace {

// Fills a modal box once with version, product name, memory figures and notices, then scrolls the
// notices by timer. The text of the notices label is itself the state of the scrolling: each tick
// reads it, turns it by one line and writes it back. state.aboutDialog holds the window from
// WM_INITDIALOG until WM_DESTROY.
constexpr uint16_t aboutTemplate = 702;
constexpr int productLabel = 1011, kilobytesLabel = 1012, percentLabel = 1014, versionLabel = 1018, noticesLabel = 1020;
constexpr uint32_t firstNotice = 10000, lastNotice = 10007;  // strings of the language library
constexpr uintptr_t startTimer = 1, lineTimer = 2;
constexpr uint32_t startMilliseconds = 1500, lineMilliseconds = 750;
constexpr size_t longestVersion = 20;

// "" when the file has no such text.
std::string versionText(HMODULE module, const std::string& key)
{
    const std::string file = GetModuleFileName(module);
    std::vector<char> block(GetFileVersionInfoSize(file.c_str()));
    void* value = nullptr;
    uint32_t length = 0;
    const bool found = !block.empty() && GetFileVersionInfo(file.c_str(), 0, uint32_t(block.size()), block.data())
        && VerQueryValue(block.data(), ("\\StringFileInfo\\040904e4\\" + key).c_str(), &value, &length);
    // The value points into block, so it is copied into the returned string before block goes.
    return found ? static_cast<const char*>(value) : "";
}

void fill(HWND dialog)
{
    // A version that is missing or longer than 20 characters leaves the label as the template has
    // it.
    if (const std::string version = versionText(0, "FileVersion"); !version.empty() && version.size() <= longestVersion)
        SetDlgItemText(dialog, versionLabel, version.c_str());
    const std::string release = versionText(state.module, "ProductVersion");
    const std::string product =
        runtimeText(RuntimeText::ProductName) + ' ' + release.substr(0, release.find('.', release.find('.') + 1));
    SetDlgItemText(dialog, productLabel, product.c_str());

    MEMORYSTATUS memory;
    GlobalMemoryStatus(&memory);
    const auto kilobytes = uint32_t(memory.dwAvailPhys >> 10);
    SetDlgItemText(dialog, percentLabel, runtimeText(RuntimeText::PercentFree, {100 - memory.dwMemoryLoad}).c_str());
    SetDlgItemText(dialog, kilobytesLabel, runtimeText(RuntimeText::KilobytesFree, {kilobytes}).c_str());

    std::string notices;
    for (uint32_t id = firstNotice; id <= lastNotice; id++)
        notices += localizedString(id);
    SetDlgItemText(dialog, noticesLabel, notices.c_str());
}

void moveNoticesUp(HWND dialog)
{
    const std::string notices = GetDlgItemText(dialog, noticesLabel);
    // "a\nb\n" becomes "b\na\n". Without a line break find gives npos, second wraps to 0 and the
    // text stays as it is. The last notice has to end in a line break, or it would run together
    // with the first line.
    const size_t second = notices.find('\n') + 1;
    SetDlgItemText(dialog, noticesLabel, (notices.substr(second) + notices.substr(0, second)).c_str());
}

}

void runAboutDialog(HWND owner)
{
    // Its icon is looked for in the module that makes the dialog.
    const HMODULE language = GetRuntimeLocalizedDLL();
    RuntimeDialogBox(owner, AboutDialogProc, language, aboutTemplate, language, 0);
}

intptr_t AboutDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    switch (message) {
    case WM_INITDIALOG:
        state.aboutDialog = dialog;
        fill(dialog);
        SetTimer(dialog, startTimer, startMilliseconds, nullptr);
        return 1;
    case WM_TIMER:
        // The first timer runs once, as a pause for reading, and then hands over to the faster one
        // that repeats.
        if (wParam == startTimer) {
            KillTimer(dialog, startTimer);
            SetTimer(dialog, lineTimer, lineMilliseconds, nullptr);
        } else {
            moveNoticesUp(dialog);
        }
        return 1;
    case WM_COMMAND:
        if (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)
            EndDialog(dialog, 0);
        return 1;
    case WM_DESTROY:
        state.aboutDialog = 0;
        break;
    }
    return 0;
}

}
