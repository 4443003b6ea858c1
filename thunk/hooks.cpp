// What the templates of 16-bit callers add to the file dialogs, and when those callers hear of it.

#include "thunk/inner/hooks.h"

#include "platform/commondialogs.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/separators.h"
#include "util/blanks.h"
#include "util/scriptdialogs.h"

namespace thunk {
namespace {

constexpr int interlaceLabel = 302, extraFileControl = 428, switchBox = 432, kindLabel = 1545, formatButton = 4250;
constexpr int previewBox = 5104, previewArea = 5105;
constexpr size_t longestName = 258;  // with its extension
constexpr uint32_t ERROR_BUFFER_OVERFLOW = 111;

// One message to a hook.
struct Call {
    HWND dialog;
    OPENFILENAME& request;
    Dialog16& record;
    Callback16& shared;

    bool isChecked(int id) const { return IsDlgButtonChecked(dialog, id); }
    void tell(SubCode subCode) const
    {
        shared.subCode = subCode;
        shared.dialog = dialog;
        if (shared.procedure)
            shared.procedure(shared);
    }
};

Call callOf(HWND dialog, uint32_t message, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(dialog, DWL_USER, lParam);
    auto& request = *reinterpret_cast<OPENFILENAME*>(GetWindowLong(dialog, DWL_USER));
    auto& record = *reinterpret_cast<Dialog16*>(request.lCustData);
    return {dialog, request, record, record.shared};
}

void hide(HWND dialog, std::initializer_list<int> controls)
{
    for (const int id : controls) {
        ShowWindow(GetDlgItem(dialog, id), SW_HIDE);
        EnableWindow(GetDlgItem(dialog, id), false);
    }
}

void hideFiles(HWND dialog)
{
    hide(dialog, {IDC_FILENAMELABEL, IDC_FILENAME, IDC_FILELIST, IDC_FILETYPELABEL, IDC_FILETYPE});
}

std::string typedName(HWND dialog)
{
    std::string name = GetDlgItemText(dialog, IDC_FILENAME);
    StripOuterBlanks(name);
    SetDlgItemText(dialog, IDC_FILENAME, name.c_str());
    return name;
}

// Answers that the message is done.
bool endWith(const Call& call, const std::string& path)
{
    if (path.size() >= call.request.nMaxFile) {
        ShowSystemErrorBox(call.dialog, ERROR_BUFFER_OVERFLOW);
        return true;
    }
    call.request.lpstrFile[CopyText(call.request.lpstrFile, call.request.nMaxFile, path) + 1] = 0;
    SendMessage(call.dialog, WM_COMMAND, IDABORT, 1);
    return true;
}

void askForHelp(const Call& call)
{
    call.shared.helpPressed = true;
    call.tell(SubCode::None);
    call.shared.helpPressed = false;
}

void begin(const Call& call)
{
    const HWND dialog = call.dialog;
    switch (call.record.kind) {
    case HookKind::Optimize:
        call.shared.dialog = dialog;
        CheckDlgButton(dialog, optimizeBox, call.shared.flag);
        EnableWindow(GetDlgItem(dialog, cacheOptionsButton), call.shared.flag);
        break;
    case HookKind::Label:
        SetDlgItemText(dialog, kindLabel, call.shared.text.c_str());
        break;
    case HookKind::Interlace:
        CheckDlgButton(dialog, interlaceBox, call.shared.flag);
        if (!call.shared.offersFlag)
            hide(dialog, {interlaceBox, interlaceLabel});
        break;
    case HookKind::Folder:
        hideFiles(dialog);
        hide(dialog, {extraFileControl});
        break;
    case HookKind::Switch:
        CheckDlgButton(dialog, switchBox, !call.shared.flag);
        break;
    default:
        break;
    }
}

// Whether the user has been told that it is no good.
bool refusesName(const Call& call)
{
    const std::string name = GetDlgItemText(call.dialog, IDC_FILENAME);
    const bool badServer = name.starts_with("\\\\") && name.find(' ') < name.find('\\', 2);
    if (!badServer && name.size() + call.record.extension.size() <= longestName)
        return false;
    const uint32_t error = badServer ? ERROR_INVALID_NAME : ERROR_BUFFER_OVERFLOW;
    SetWindowLong(call.dialog, DWL_MSGRESULT, error);
    ShowSystemErrorBox(call.dialog, error);
    SetFocus(GetDlgItem(call.dialog, IDC_FILENAME));
    return true;
}

bool workOk(const Call& call)
{
    const std::string name = typedName(call.dialog);
    if (name.find("://") != name.npos)
        return endWith(call, name);
    if (call.request.Flags & OFN_EXPLORER && refusesName(call))
        return true;
    switch (call.record.kind) {
    case HookKind::Optimize:
        call.shared.flag = call.isChecked(optimizeBox);
        call.shared.answer = call.record.templateName == "RAZ_COMMON_OPENSAVE_EXE" ? Callback16::Answer::Program
                                                                                   : Callback16::Answer::None;
        break;
    case HookKind::Interlace:
        call.shared.flag = call.isChecked(interlaceBox);
        [[fallthrough]];
    case HookKind::Confirm:
        call.tell(SubCode::None);
        break;
    case HookKind::Folder:
        if (const int focus = GetDlgCtrlID(GetFocus()); focus != IDC_FOLDERLIST && focus != IDC_DRIVE)
            return endWith(call, GetCurrentDirectory());
        break;
    default:
        break;
    }
    return false;
}

void workControl(const Call& call, int id, int code)
{
    const HookKind kind = call.record.kind;
    if (id == optionsButton && (kind == HookKind::Import || kind == HookKind::Export)) {
        call.tell(SubCode::Options);
    } else if (kind == HookKind::Import && (id == formatButton || (id == IDC_FILETYPE && code == CBN_SELCHANGE))) {
        const LRESULT line = SendDlgItemMessage(call.dialog, IDC_FILETYPE, CB_GETCURSEL, 0, 0);
        call.shared.typeData = uint32_t(SendDlgItemMessage(call.dialog, IDC_FILETYPE, CB_GETITEMDATA, WPARAM(line), 0));
        call.tell(id == formatButton ? SubCode::Format : SubCode::TypeChanged);
    } else if (kind == HookKind::Optimize && id == optimizeBox) {
        EnableWindow(GetDlgItem(call.dialog, cacheOptionsButton), call.isChecked(optimizeBox));
    } else if (kind == HookKind::Optimize && id == cacheOptionsButton) {
        call.tell(SubCode::Options);
    } else if (kind == HookKind::Switch && id == switchBox) {
        call.shared.flag = !call.isChecked(switchBox);
        call.tell(SubCode::None);
    }
}

// The caller decides about a name that is no pattern and no folder, by its full path.
bool refusesPreviewed(const Call& call)
{
    std::string name = typedName(call.dialog);
    const uint32_t attributes = GetFileAttributes(name);
    if (name.empty() || name.find_first_of("*?") != name.npos || GetDlgCtrlID(GetFocus()) == IDC_FOLDERLIST
        || (attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY))
        return false;
    if (!call.record.extension.empty() && name.find('.', FindLastSeparator(name) + 1) == name.npos)
        name += '.' + call.record.extension;
    SetDlgItemText(call.dialog, IDC_FILENAME, name.c_str());
    call.shared.text = GetFullPathName(name);
    call.shared.answer = Callback16::Answer::Accept;
    call.tell(SubCode::Accept);
    return call.shared.answer == Callback16::Answer::Stay;
}

void showPreview(const Call& call)
{
    const HWND files = GetDlgItem(call.dialog, IDC_FILELIST);
    const LRESULT line = SendMessage(files, LB_GETCURSEL, 0, 0);
    if (line == LB_ERR || (GetDlgItem(call.dialog, previewBox) && !call.isChecked(previewBox)))
        return;
    std::string name(size_t(SendMessage(files, LB_GETTEXTLEN, WPARAM(line), 0)), 0);
    SendMessage(files, LB_GETTEXT, WPARAM(line), reinterpret_cast<LPARAM>(name.data()));
    call.shared.text = GetFullPathName(name);
    call.shared.previewArea = GetDlgItem(call.dialog, previewArea);
    call.tell(SubCode::Preview);
}

}

intptr_t kindHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const Call call = callOf(dialog, message, lParam);
    if (message == WM_INITDIALOG) {
        begin(call);
    } else if (message == WM_ENABLE && (call.record.kind == HookKind::Import || call.record.kind == HookKind::Export)) {
        call.shared.enabled = wParam != 0;
        call.tell(SubCode::Enabled);
    } else if (message == WM_COMMAND && LOWORD(wParam) == IDOK) {
        return workOk(call);
    } else if (message == WM_COMMAND && LOWORD(wParam) == IDC_DIALOGHELP) {
        askForHelp(call);
    } else if (message == WM_COMMAND) {
        workControl(call, LOWORD(wParam), HIWORD(wParam));
    }
    return 0;
}

intptr_t previewHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const Call call = callOf(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        CheckDlgButton(dialog, previewBox, true);
    if (message == WM_CTLCOLORSTATIC)
        return GetSysColorBrush(COLOR_WINDOW);
    const int id = message == WM_COMMAND ? LOWORD(wParam) : 0;
    if (id == IDC_FILELIST && HIWORD(wParam) == LBN_SELCHANGE)
        showPreview(call);
    else if (id == IDC_DIALOGHELP)
        askForHelp(call);
    return id == IDOK && refusesPreviewed(call);
}

}

intptr_t zCDHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        thunk::hideFiles(dialog);
    } else if (message == WM_COMMAND && LOWORD(wParam) == IDOK) {
        PostMessage(dialog, WM_COMMAND, IDABORT, 1);
    }
    return 0;
}
