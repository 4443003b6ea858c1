// What the templates of 16-bit callers add to the file dialogs, and when those callers hear of it.

#include "thunk/inner/hooks.h"

#include "platform/commondialogs.h"
#include "platform/input.h"
#include "util/scriptdialogs.h"

namespace thunk {
namespace {

// Passes what happens in a file dialog on to a 16-bit caller. The request is stored with the
// dialog when it starts, and for each message a Call is built from it that ties together the
// dialog, the request, the caller's record and the block shared with him. The handlers put the
// state of the controls into that block, tell the caller with a sub code and read his answer from
// the same block. For CDN_FILEOK a result other than 0 keeps the dialog open.
constexpr int interlaceLabel = 302, switchBox = 432, kindLabel = 1545, formatButton = 4250;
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
    // Whatever else the caller should see has to be in the shared block before this call. Without
    // a procedure the block is still filled, but its answer stays as the handler set it.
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
    // Only WM_INITDIALOG brings the request in lParam. Later messages use lParam for other things,
    // so the pointer is kept in the dialog's user data.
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
        // Hiding alone does not turn off a control's keyboard shortcut in a Win32 dialog, so it is
        // disabled too.
        EnableWindow(GetDlgItem(dialog, id), false);
    }
}

void askForHelp(const Call& call)
{
    // Help shares SubCode::None with other events. This flag tells them apart and is set only
    // while the caller is being told.
    call.shared.helpPressed = true;
    call.tell(SubCode::None);
    call.shared.helpPressed = false;
}

void begin(const Call& call)
{
    const HWND dialog = call.dialog;
    switch (call.record.kind) {
    case HookKind::Optimize:
        // Nothing is told to the caller at this point, so the dialog has to be put into the shared
        // block by hand.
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
        call.request.Flags |= OFN_CHOOSEFOLDER;
        break;
    case HookKind::Switch:
        // The box shows the opposite of the flag; workControl turns it round again when the box is
        // clicked.
        CheckDlgButton(dialog, switchBox, !call.shared.flag);
        break;
    default:
        break;
    }
}

// Whether the user has been told that it is no good.
bool refusesName(const Call& call)
{
    const std::string_view name = call.request.lpstrFile;
    // Finds a space within the server's name. In "\\my server\share" the space at 4 comes before
    // the separator at 11, which is bad; in "\\server\my share" the separator at 8 comes first.
    // Without a space, npos is never less.
    const bool badServer = name.starts_with("\\\\") && name.find(' ') < name.find('\\', 2);
    // The extension is counted even when the name already ends in it: 254 characters and ".vlk"
    // make 258 and pass, 255 are refused.
    if (!badServer && name.size() + call.record.extension.size() <= longestName)
        return false;
    ShowSystemErrorBox(call.dialog, badServer ? ERROR_INVALID_NAME : ERROR_BUFFER_OVERFLOW);
    return true;
}

bool refusesChoice(const Call& call)
{
    // Comes first, so a refused name leaves the shared block untouched and the caller hears
    // nothing.
    if (refusesName(call))
        return true;
    switch (call.record.kind) {
    case HookKind::Optimize:
        // This kind is not told; flag and answer wait in the shared block.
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
    default:
        break;
    }
    return false;
}

void tellType(const Call& call, SubCode subCode)
{
    if (call.record.kind != HookKind::Import)
        return;
    // Filters count from 1 and the caller's types from 0: the third filter is type 2.
    call.shared.typeData = call.request.nFilterIndex - 1;
    call.tell(subCode);
}

intptr_t workNotice(const Call& call, int notice)
{
    if (notice == CDN_NAMETYPED)
        return std::string_view(call.request.lpstrFile).find("://") != std::string_view::npos;
    if (notice == CDN_TYPECHANGE)
        tellType(call, SubCode::TypeChanged);
    else if (notice == CDN_HELP)
        askForHelp(call);
    // The order matters: refusesChoice may show an error box and call the caller, so it must run
    // for CDN_FILEOK alone.
    return notice == CDN_FILEOK && refusesChoice(call);
}

void workControl(const Call& call, int id)
{
    const HookKind kind = call.record.kind;
    if (id == optionsButton && (kind == HookKind::Import || kind == HookKind::Export)) {
        call.tell(SubCode::Options);
    } else if (id == formatButton) {
        tellType(call, SubCode::Format);
    } else if (kind == HookKind::Optimize && id == optimizeBox) {
        // Keeps the button usable only while its box is checked, as begin set it up.
        EnableWindow(GetDlgItem(call.dialog, cacheOptionsButton), call.isChecked(optimizeBox));
    } else if (kind == HookKind::Optimize && id == cacheOptionsButton) {
        call.tell(SubCode::Options);
    } else if (kind == HookKind::Switch && id == switchBox) {
        call.shared.flag = !call.isChecked(switchBox);
        call.tell(SubCode::None);
    }
}

// The caller decides about the file.
bool refusesPreviewed(const Call& call)
{
    call.shared.text = call.request.lpstrFile;
    // Set beforehand, so the file is accepted when there is no procedure or it leaves the answer
    // alone. Only Stay keeps the dialog open.
    call.shared.answer = Callback16::Answer::Accept;
    call.tell(SubCode::Accept);
    return call.shared.answer == Callback16::Answer::Stay;
}

void showPreview(const Call& call)
{
    // A template without the box always gets its preview; one with the box gets it only while that
    // is checked.
    if (GetDlgItem(call.dialog, previewBox) && !call.isChecked(previewBox))
        return;
    call.shared.text = call.request.lpstrFile;
    call.shared.previewArea = GetDlgItem(call.dialog, previewArea);
    call.tell(SubCode::Preview);
}

int noticeIn(LPARAM lParam) { return reinterpret_cast<const OFNOTIFY*>(lParam)->hdr.code; }

}

intptr_t kindHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Has to come before the tests of the message, because it also stores the request on
    // WM_INITDIALOG.
    const Call call = callOf(dialog, message, lParam);
    if (message == WM_INITDIALOG) {
        begin(call);
    } else if (message == WM_ENABLE && (call.record.kind == HookKind::Import || call.record.kind == HookKind::Export)) {
        call.shared.enabled = wParam != 0;
        call.tell(SubCode::Enabled);
    } else if (message == WM_NOTIFY) {
        return workNotice(call, noticeIn(lParam));
    } else if (message == WM_COMMAND) {
        // The low word is the control's id. The notification code in the high word is ignored.
        workControl(call, LOWORD(wParam));
    }
    return 0;
}

intptr_t previewHook(HWND dialog, uint32_t message, WPARAM, LPARAM lParam)
{
    const Call call = callOf(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        CheckDlgButton(dialog, previewBox, true);
    // lParam points to a notice only with WM_NOTIFY. For other messages 0 stands in, which matches
    // none of the CDN codes.
    const int notice = message == WM_NOTIFY ? noticeIn(lParam) : 0;
    if (notice == CDN_SELCHANGE)
        showPreview(call);
    else if (notice == CDN_HELP)
        askForHelp(call);
    return notice == CDN_FILEOK && refusesPreviewed(call);
}

}

intptr_t zCDHookProc(HWND, uint32_t message, WPARAM, LPARAM lParam)
{
    // Needs no Call: it touches only the request's flags, so the request needs no Dialog16 behind
    // it.
    if (message == WM_INITDIALOG)
        reinterpret_cast<OPENFILENAME*>(lParam)->Flags |= OFN_CHOOSEFOLDER;
    return 0;
}
