// The frame of a wizard. Pages are made when they are first shown, and then only hidden.

#include "platform/wizard.h"

#include "platform/input.h"

#include <vector>

namespace platform {
namespace {

// Runs a wizard as a modal dialog: a frame with buttons, and pages of which one shows at a time.
// PropertySheet keeps a Wizard on its stack and passes the address to wizardProcedure, which
// stores it in the window and turns messages into calls of show, press and setButtons. Pages hear
// by tell that they are shown or left, and can steer the frame in return with the PSM messages,
// for instance to choose the buttons.
constexpr const char* frame = R"(dialog 0 0 276 172 "" style=0x80C800C0 font=8,"MS Shell Dlg"
static -1      7 143 262  1 "" style=0x10
button 12323 112 151  50 14 "< &Back" style=0x10000
button 12324 162 151  50 14 "&Next >" style=0x10001
button 12325 162 151  50 14 "Finish" style=0x10000
button 2     219 151  50 14 "Cancel" style=0x10000
)";
// The text above has to spell the numbers out, so the build stops here if the constants differ
// from them.
static_assert(PSBTN_BACK == 12323 && PSBTN_NEXT == 12324 && PSBTN_FINISH == 12325);

struct Wizard {
    const PROPSHEETHEADER& sheet;
    std::vector<HWND> pages;
    HWND window = 0;
    size_t current = 0;

    void tell(int code) const
    {
        // SendMessage returns once the page has dealt with the notice, so it can lie on the stack.
        // The page's answer isn't looked at.
        const PSHNOTIFY notice = {window, code};
        SendMessage(pages[current], WM_NOTIFY, 0, reinterpret_cast<LPARAM>(&notice));
    }

    void show(size_t index)
    {
        // press counts on this: on page 0, current - 1 wraps round to the largest size_t, and
        // nothing happens. Going on from the last page ends here, too.
        if (index >= pages.size())
            return;
        const PROPSHEETPAGE& page = sheet.pages[index];
        if (!pages[index])
            pages[index] = CreateDialogParam(sheet.module, page.dialog, window, page.procedure, page.parameter);
        if (!pages[index]) {
            EndDialog(window, -1);
            return;
        }
        // The page hands the focus on to its control.
        if (GetNextDlgTabItem(pages[index], 0, false))
            SetWindowLong(pages[index], GWL_STYLE, GetWindowLong(pages[index], GWL_STYLE) | WS_TABSTOP);
        ShowWindow(pages[current], SW_HIDE);
        current = index;
        ShowWindow(pages[current], SW_SHOW);
        tell(PSN_SETACTIVE);
    }

    // Finish stands in the place of Next.
    void setButtons(LPARAM enabled) const
    {
        const bool finishes = enabled & PSWIZB_FINISH;
        EnableWindow(GetDlgItem(window, PSBTN_BACK), enabled & PSWIZB_BACK);
        EnableWindow(GetDlgItem(window, PSBTN_NEXT), enabled & PSWIZB_NEXT && !finishes);
        EnableWindow(GetDlgItem(window, PSBTN_FINISH), finishes);
        ShowWindow(GetDlgItem(window, PSBTN_NEXT), finishes ? SW_HIDE : SW_SHOW);
        ShowWindow(GetDlgItem(window, PSBTN_FINISH), finishes ? SW_SHOW : SW_HIDE);
        const int onward = finishes ? PSBTN_FINISH : PSBTN_NEXT;
        SendMessage(window, DM_SETDEFID, WPARAM(onward), 0);
        const HWND button = GetDlgItem(window, onward);
        const HWND control = GetNextDlgTabItem(pages[current], 0, false);
        SetFocus(control ? control : IsWindowEnabled(button) ? button : window);
    }

    void press(int button)
    {
        switch (button) {
        case PSBTN_BACK:
            tell(PSN_WIZBACK);
            return show(current - 1);
        case PSBTN_NEXT:
            tell(PSN_WIZNEXT);
            return show(current + 1);
        case PSBTN_FINISH:
            tell(PSN_WIZFINISH);
            [[fallthrough]];
        case PSBTN_CANCEL:
            // The result is 1 for Finish and 0 for Cancel; show ends with -1 if a page can't be
            // made.
            EndDialog(window, button == PSBTN_FINISH);
        }
    }
};

intptr_t wizardProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(window, DWL_USER, lParam);
    auto* const wizard = reinterpret_cast<Wizard*>(GetWindowLong(window, DWL_USER));
    // Messages that come before WM_INITDIALOG find no Wizard stored yet. They count as WM_NULL and
    // end in the default case.
    switch (wizard ? message : WM_NULL) {
    case WM_INITDIALOG:
        wizard->window = window;
        SetWindowText(window, std::string(wizard->sheet.caption).c_str());
        // This comes before show, since a page may ask for other buttons while it handles
        // PSN_SETACTIVE, and its wish has to win.
        wizard->setButtons(PSWIZB_BACK | PSWIZB_NEXT);
        wizard->show(wizard->sheet.startPage);
        return 0;
    case WM_COMMAND:
        if (IsWindowEnabled(GetDlgItem(window, LOWORD(wParam))))
            wizard->press(LOWORD(wParam));
        return 1;
    case PSM_PRESSBUTTON:
        wizard->press(int(wParam));
        return 1;
    case PSM_SETCURSEL:
        wizard->show(wParam);
        return 1;
    case PSM_SETWIZBUTTONS:
        wizard->setButtons(lParam);
        return 1;
    case PSM_CANCELTOCLOSE:
        SetDlgItemText(window, PSBTN_CANCEL, "Close");
        return 1;
    default:
        return 0;
    }
}

}

intptr_t PropertySheet(const PROPSHEETHEADER* sheet)
{
    if (sheet->startPage >= sheet->pages.size())
        return -1;
    Wizard wizard{*sheet, std::vector<HWND>(sheet->pages.size())};
    return DialogBoxIndirectParam(sheet->module, frame, sheet->owner, wizardProcedure,
                                  reinterpret_cast<LPARAM>(&wizard));
}

}
