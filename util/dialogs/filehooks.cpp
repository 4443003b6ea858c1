// The platform's file dialogs as the system runs them: counted, with its help, and with
// the controls that its templates add.

#include "util/scriptdialogs.h"

#include "common/guards.h"
#include "platform/commondialogs.h"
#include "platform/text.h"
#include "util/help.h"
#include "util/language.h"
#include "util/messages.h"

#include <algorithm>

namespace {

// Runs the open and save dialogs and handles the messages of the controls in them. The two BRIS_
// functions go through runCounted, which counts open dialogs and sets the help call-back. While a
// dialog runs, its hook finds the caller's FileDialogData through the request's lCustData, fills
// the boxes from it and writes the choices back when a file is accepted. Request and data must
// therefore outlive the dialog.
int dialogsOpen = 0;

enum class Urls { Refused, Taken };

// Reached through data.help from askForHelp, which sets helpPressed just for the length of that
// call; without it nothing is shown.
void showHelp(const FileDialogData& data)
{
    if (data.helpPressed)
        CxtHelpShowHelp(data.helpWindow);
}

bool runCounted(bool (*dialog)(OPENFILENAME*), OPENFILENAME& request)
{
    if (request.lCustData)
        reinterpret_cast<FileDialogData*>(request.lCustData)->help = showHelp;
    if (!isHelpThere())
        request.Flags &= ~OFN_SHOWHELP;
    // A count rather than a flag, since a call-back may open a second dialog: closing that one
    // takes 2 back to 1, and the first still counts as open.
    dialogsOpen++;
    const AtExit closed([] { dialogsOpen--; });
    return dialog(&request);
}

void followOptimizeBox(HWND dialog)
{
    EnableWindow(GetDlgItem(dialog, cacheOptionsButton), IsDlgButtonChecked(dialog, optimizeBox));
}

void begin(HWND dialog, const FileDialogData& data)
{
    CheckDlgButton(dialog, optimizeBox, data.optimize);
    followOptimizeBox(dialog);
    CheckDlgButton(dialog, interlaceBox, data.interlace);
    // The hidden box can't change the caller's value, as keepChoices reads it for ExportGraphic
    // alone.
    if (data.variant != FileDialogVariant::ExportGraphic)
        ShowWindow(GetDlgItem(dialog, interlaceBox), SW_HIDE);
}

void askForHelp(HWND dialog, FileDialogData& data)
{
    data.helpPressed = true;
    if (!data.helpWindow)
        data.helpWindow = dialog;
    if (data.help)
        data.help(data);
    data.helpPressed = false;
}

bool isWebAddress(std::string_view name)
{
    const std::string lower = AsciiLower(name);
    return lower.starts_with("http://") || lower.starts_with("ftp://");
}

void keepChoices(HWND dialog, FileDialogData& data)
{
    // A template may lack this box; the caller's value then stays as it was.
    if (GetDlgItem(dialog, optimizeBox))
        data.optimize = IsDlgButtonChecked(dialog, optimizeBox);
    if (data.variant == FileDialogVariant::ExportGraphic)
        data.interlace = IsDlgButtonChecked(dialog, interlaceBox);
}

intptr_t hook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam, Urls urls)
{
    // WM_INITDIALOG brings the request in lParam, and it is kept with the window for later
    // messages. Those that come earlier find none and get 0.
    if (message == WM_INITDIALOG)
        SetWindowLong(dialog, DWL_USER, lParam);
    auto* const request = reinterpret_cast<OPENFILENAME*>(GetWindowLong(dialog, DWL_USER));
    if (!request)
        return 0;
    // Stands in when the caller gave no data, so that help can be shown all the same. It lasts for
    // one message, and choices put there are lost.
    FileDialogData none{.help = showHelp};
    FileDialogData& data = request->lCustData ? *reinterpret_cast<FileDialogData*>(request->lCustData) : none;
    const auto notify = [&](FileDialogNotice notice) {
        if (data.notify)
            data.notify(data, dialog, notice);
        return 1;
    };
    switch (message) {
    case WM_INITDIALOG:
        begin(dialog, data);
        return 1;
    case WM_NOTIFY:
        switch (reinterpret_cast<const OFNOTIFY*>(lParam)->hdr.code) {
        case CDN_FILEOK:
            // The boxes are read back only here, so cancelling leaves the caller's values alone.
            keepChoices(dialog, data);
            break;
        case CDN_HELP:
            askForHelp(dialog, data);
            break;
        case CDN_TYPECHANGE:
            notify(FileDialogNotice::TypeChanged);
            break;
        case CDN_NAMETYPED:
            return urls == Urls::Taken && isWebAddress(request->lpstrFile);
        }
        break;
    case WM_COMMAND:
        switch (LOWORD(wParam)) {
        case optimizeBox:
            followOptimizeBox(dialog);
            return 1;
        case cacheOptionsButton:
            return notify(FileDialogNotice::CacheOptions);
        case optionsButton:
            return notify(FileDialogNotice::Options);
        }
        break;
    }
    return 0;
}

}

bool BRIS_GetOpenFileName(OPENFILENAME* request) { return runCounted(GetOpenFileName, *request); }

bool BRIS_GetSaveFileName(OPENFILENAME* request) { return runCounted(GetSaveFileName, *request); }

int IsCommonDlgLaunched() { return dialogsOpen != 0; }

intptr_t DefHelpHook32(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return hook(dialog, message, wParam, lParam, Urls::Refused);
}

intptr_t ImportGraphicHook32(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return hook(dialog, message, wParam, lParam, Urls::Taken);
}

void ShowSystemErrorBox(HWND owner, uint32_t error)
{
    MessageBox(owner, FormatMessage(error).c_str(), "Vellumia", MB_ICONEXCLAMATION);
}

int CommonOpenFileNameSTR(HWND owner, char* file, uint32_t size, const char* title, const char* filter,
                          const char* extension)
{
    // Turns "Books|*.x" into "Books", NUL, "*.x", NUL; the string's own terminator adds the second
    // NUL that ends a filter list. pairs and data can be locals because the dialog has closed when
    // the call returns.
    std::string pairs = std::string(filter ? filter : "") + '|';
    std::ranges::replace(pairs, '|', '\0');
    FileDialogData data{.variant = FileDialogVariant::Books};
    OPENFILENAME request{.hwndOwner = owner,
                         .lpstrFilter = pairs.c_str(),
                         .lpstrFile = file,
                         .nMaxFile = size,
                         .lpstrTitle = title,
                         .Flags = OFN_NOCHANGEDIR | OFN_ENABLEHOOK | OFN_FILEMUSTEXIST,
                         .lpstrDefExt = extension,
                         .lCustData = reinterpret_cast<LPARAM>(&data),
                         .lpfnHook = DefHelpHook32};
    return BRIS_GetOpenFileName(&request);
}

int CommonOpenFileNameID(HWND owner, char* file, uint32_t size, int title, int filter, int extension)
{
    // The texts may be temporaries: they last until this call has returned, and so as long as the
    // dialog.
    return CommonOpenFileNameSTR(owner, file, size, messageText(title).c_str(), messageText(filter).c_str(),
                                 messageText(extension).c_str());
}
