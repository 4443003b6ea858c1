// What the dialogs for files, folders, fonts and colours have in common.
#pragma once

#include "platform/commondialogs.h"

#include <optional>
#include <vector>

namespace platform {

class CommonDialog {
public:
    virtual ~CommonDialog() = default;
    CommonDialog(const CommonDialog&) = delete;
    CommonDialog& operator=(const CommonDialog&) = delete;

    // Whether the user has chosen something; else CommDlgExtendedError tells why not.
    // A null template is one that could not be found.
    bool run(HMODULE module, const void* text, HWND owner);

protected:
    CommonDialog(void* request, bool wantsHook, DLGPROC hook);

    // Before and after the hook's WM_INITDIALOG.
    virtual void fill() = 0;
    virtual void ready() {}
    virtual void command(int id, int code, LPARAM lParam) = 0;
    // As a dialog procedure.
    virtual intptr_t handle(uint32_t, WPARAM, LPARAM) { return 0; }

    HWND item(int id) const { return GetDlgItem(window, id); }
    LRESULT ask(int id, uint32_t message, WPARAM wParam = 0, LPARAM lParam = 0) const;
    LRESULT askWithText(int id, uint32_t message, const std::string& text, int index = -1) const;
    void hide(int id) const;
    // Says what is wrong with a control's text, and selects it.
    void complain(int id, const std::string& text) const;
    intptr_t tellHook(uint32_t message, WPARAM wParam, LPARAM lParam) const;
    void fail(uint32_t error);

    HWND window = 0;

private:
    static intptr_t procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

    void* const request_;
    const bool wantsHook_;
    const DLGPROC hook_;
    bool filled_ = false;
    uint32_t error_ = 0;
};

// False, with the reason for CommDlgExtendedError.
bool refuseDialog(uint32_t error);

// Of a line of a list box.
std::string listText(HWND list, int index);

}
