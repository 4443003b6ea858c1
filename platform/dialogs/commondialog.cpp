// Runs a common dialog with its caller's hook in front of it.

#include "platform/inner/commondialog.h"

#include "platform/input.h"
#include "platform/process.h"

namespace platform {
namespace {

// A property: the dialog's slots are the hook's.
constexpr const char* record = "VellumiaCommonDialog";

// Runs a modal dialog for the classes derived from CommonDialog and lets the caller's hook see
// messages first. run() checks hook and template and opens the dialog; procedure() finds the
// object again through a window property. At WM_INITDIALOG it calls fill(), the hook and ready(),
// in this order; later messages reach command() or handle() when the hook has answered 0. The
// outcome is kept per thread for CommDlgExtendedError().
thread_local uint32_t extendedError = 0;

}

uint32_t CommDlgExtendedError() { return extendedError; }

// The answer is always false, so a caller can refuse and return in one statement.
bool refuseDialog(uint32_t error)
{
    extendedError = error;
    return false;
}

std::string listText(HWND list, int index)
{
    const LRESULT length = SendMessage(list, LB_GETTEXTLEN, WPARAM(index), 0);
    // An error, which is negative, and an empty line both give an empty string.
    if (length <= 0)
        return {};
    std::string text(size_t(length), 0);
    SendMessage(list, LB_GETTEXT, WPARAM(index), reinterpret_cast<LPARAM>(text.data()));
    return text;
}

CommonDialog::CommonDialog(void* request, bool wantsHook, DLGPROC hook)
    : request_(request), wantsHook_(wantsHook), hook_(wantsHook ? hook : nullptr)
{
}

bool CommonDialog::run(HMODULE module, const void* text, HWND owner)
{
    if (wantsHook_ && !hook_)
        return refuseDialog(CDERR_NOHOOK);
    if (!text)
        return refuseDialog(CDERR_FINDRESFAILURE);
    intptr_t result = -1;
    CallOnUiThread(
        [&] { result = DialogBoxIndirectParam(module, text, owner, procedure, reinterpret_cast<LPARAM>(this)); });
    // Stored after the call and not within it: the dialog may run on another thread, and the value
    // belongs to the caller's.
    extendedError = result == -1 ? CDERR_DIALOGFAILURE : error_;
    return result > 0;
}

LRESULT CommonDialog::ask(int id, uint32_t message, WPARAM wParam, LPARAM lParam) const
{
    return SendDlgItemMessage(window, id, message, wParam, lParam);
}

LRESULT CommonDialog::askWithText(int id, uint32_t message, const std::string& text, int index) const
{
    return ask(id, message, WPARAM(index), reinterpret_cast<LPARAM>(text.c_str()));
}

void CommonDialog::hide(int id) const
{
    ShowWindow(item(id), SW_HIDE);
    EnableWindow(item(id), false);
}

void CommonDialog::complain(int id, const std::string& text) const
{
    MessageBox(window, text.c_str(), GetWindowText(window).c_str(), MB_ICONEXCLAMATION);
    // With an id that has no control, the message box is all that happens.
    if (!item(id))
        return;
    SetFocus(item(id));
    ask(id, EM_SETSEL, 0, -1);
}

intptr_t CommonDialog::tellHook(uint32_t message, WPARAM wParam, LPARAM lParam) const
{
    return hook_ ? hook_(window, message, wParam, lParam) : 0;
}

void CommonDialog::fail(uint32_t error)
{
    error_ = error;
    EndDialog(window, 0);
}

intptr_t CommonDialog::procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        auto& dialog = *reinterpret_cast<CommonDialog*>(lParam);
        dialog.window = window;
        SetProp(window, record, lParam);
        dialog.fill();
        // Until here, notices that come from filling the controls reach neither the hook nor
        // command().
        dialog.filled_ = true;
        // The hook gets the caller's request as lParam, not this object.
        dialog.tellHook(message, wParam, reinterpret_cast<LPARAM>(dialog.request_));
        dialog.ready();
        // True lets the system place the focus. If a control in the dialog already has it, false
        // leaves it there.
        return !IsChild(window, GetFocus());
    }
    auto* const dialog = reinterpret_cast<CommonDialog*>(GetProp(window, record));
    if (!dialog)
        return 0;
    if (const intptr_t answer = dialog->filled_ ? dialog->tellHook(message, wParam, lParam) : 0)
        return answer;
    if (message != WM_COMMAND)
        return dialog->handle(message, wParam, lParam);
    // Cancel closes the dialog without asking the derived class, but the hook can hold it back by
    // a nonzero answer.
    if (LOWORD(wParam) == IDCANCEL)
        EndDialog(window, 0);
    else if (dialog->filled_)
        dialog->command(LOWORD(wParam), HIWORD(wParam), lParam);
    return 1;
}

}
