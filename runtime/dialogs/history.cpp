// The dialog "History": the pages that were visited, and the way back to one of them.

#include "runtime/dialogs/commanddialogs.h"

#include "runtime/books/history.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"

namespace runtime {
namespace {

// Shows the visited pages with the current one selected, and goes to the one that is picked. The
// line that was current at the start lives in the function that opens the dialog, and the
// procedure fills it in while the dialog is set up.
constexpr uint16_t historyTemplate = 717;
constexpr int pageList = 4501, pageColumn = 70;  // dialog units

// LB_ERR as the line stands for staying where one is. The dialog ends with 0 if the page was shown
// and with 1 if not.
void goToLine(HWND dialog, int line)
{
    // The page's scripts may read messages.
    EnableWindow(dialog, false);
    const bool shown = PageHistoryChoose(line);
    showChanges();
    EnableWindow(dialog, true);
    EndDialog(dialog, !shown);
}

}

void runHistoryDialog()
{
    int shownLine = LB_ERR;
    runDialog(currentViewer().hwndFrame, HistoryDialogProc, historyTemplate, &shownLine);
}

intptr_t HistoryDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    int* const shownLine = dataOf<int>(dialog, message, lParam);
    const HWND list = GetDlgItem(dialog, pageList);
    if (message == WM_INITDIALOG) {
        SendMessage(list, LB_SETTABSTOPS, 1, toArg(&pageColumn));
        *shownLine = PageHistoryFillList(list);
        SendMessage(list, LB_SETCURSEL, WPARAM(*shownLine), 0);
    }
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;
    const int id = LOWORD(wParam);
    if (id == IDOK || id == IDCANCEL || (id == pageList && HIWORD(wParam) == LBN_DBLCLK)) {
        const int line = int(SendMessage(list, LB_GETCURSEL, 0, 0));
        // Picking the line that was current at the start counts as cancelling.
        goToLine(dialog, id == IDCANCEL || line == *shownLine ? LB_ERR : line);
    }
    return 1;
}

}
