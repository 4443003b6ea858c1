// Wizards: dialogs that show one page after the other, above Back, Next (or Finish) and
// Cancel. A page is a dialog with the style of a child; its parent is the wizard.
#pragma once

#include "platform/control.h"

#include <span>

namespace platform {

struct PROPSHEETPAGE {
    int dialog = 0;
    DLGPROC procedure = nullptr;
    LPARAM parameter = 0;  // for WM_INITDIALOG, which comes when the page is first shown
};

struct PROPSHEETHEADER {
    HWND owner = 0;
    HMODULE module = 0;  // has the pages
    std::string_view caption;
    std::span<const PROPSHEETPAGE> pages;
    size_t startPage = 0;
};

// To a page: lParam of WM_NOTIFY.
struct PSHNOTIFY {
    HWND wizard;
    int code;
};
constexpr int PSN_SETACTIVE = -200, PSN_WIZBACK = -206, PSN_WIZNEXT = -207, PSN_WIZFINISH = -208;

// To the wizard.
constexpr uint32_t PSM_SETCURSEL = WM_USER + 101;      // wParam: the page
constexpr uint32_t PSM_CANCELTOCLOSE = WM_USER + 107;  // nothing can be undone any more
constexpr uint32_t PSM_SETWIZBUTTONS = WM_USER + 112;  // lParam: those that are enabled
constexpr uint32_t PSM_PRESSBUTTON = WM_USER + 113;    // wParam: the button, enabled or not
constexpr LPARAM PSWIZB_BACK = 1, PSWIZB_NEXT = 2, PSWIZB_FINISH = 4;
// The buttons, and their numbers in the dialog.
constexpr int PSBTN_BACK = 0x3023, PSBTN_NEXT = 0x3024, PSBTN_FINISH = 0x3025, PSBTN_CANCEL = IDCANCEL;

#pragma GCC visibility push(default)

// Modal. 1: finished, 0: cancelled, -1: it could not be made.
intptr_t PropertySheet(const PROPSHEETHEADER* sheet);

#pragma GCC visibility pop

}
