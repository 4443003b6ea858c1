// What the dialogs of printing have in common.

#include "runtime/printing/inner/printdialogs.h"

#include "platform/input.h"
#include "platform/text.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Runs the dialogs of printing and, in RangeDialog, the choice of pages. Dialog::run hands `this`
// to PrintingDialogProc, which finds it again through dataOf, notes the window at WM_INITDIALOG
// and passes commands and other messages to the object. In RangeDialog `range` and the radio
// buttons change together in checkRange; choose also moves the focus to the condition's field. The
// settings get a new condition only from takeCondition, once it has compiled or is empty.
enum Button { optionsButton = 2620, headerButton = 2621, footerButton = 2622, setupButton = 2718 };

constexpr bool isButtonOfRange(PageRange range) { return range >= PageRange::ThisPage && range <= PageRange::All; }

}

uint16_t Dialog::run(HWND owner, uint16_t templateId)
{
    const uint16_t result = runDialog(owner, PrintingDialogProc, templateId, this);
    // A result of 65535 is answered as 0, just like Cancel.
    return result == UINT16_MAX ? 0 : result;
}

LRESULT Dialog::send(int id, uint32_t message, ARG first, Argument second) const
{
    return SendDlgItemMessage(window, id, message, WPARAM(first), second.word);
}

void Dialog::enable(std::initializer_list<int> ids, bool enabled) const
{
    for (const int id : ids)
        EnableWindow(item(id), enabled);
}

// Unlike SetFocus, this message keeps the dialog's default button in step with the focus.
void Dialog::focusOn(int id) const { SendMessage(window, WM_NEXTDLGCTL, item(id), 1); }

bool RangeDialog::openWith(PageRange stored)
{
    SetDlgItemText(window, whereField, settings.condition.c_str());
    settings.currentPageId = mainViewer().pageQuery;
    showDevice();
    const bool offered = isButtonOfRange(stored) && item(int(stored));
    // A stored condition outweighs the stored range, and a range for which this dialog has no
    // button becomes Background.
    choose(!settings.condition.empty() ? PageRange::Where : offered ? stored : PageRange::Background);
    return range != PageRange::Where && range != PageRange::FromTo;
}

void RangeDialog::command(int id, int notice)
{
    switch (id) {
    case int(PrintChoice::Print):
    case int(PrintChoice::Preview):
        if (accept())
            EndDialog(window, id);
        break;
    case optionsButton:
        runPrintOptionsDialog(window, forPages_);
        followSettings();
        break;
    case headerButton:
    case footerButton:
        EditHeaderFooter(window, id == headerButton ? Band::Header : Band::Footer);
        break;
    case setupButton:
        PrintSetupDialog(window);
        followSettings();
        showDevice();
        break;
    case whereField:
        // Typing a condition selects its button. checkRange does it and not choose, which would
        // move the focus as well.
        if (notice == EN_CHANGE && !GetDlgItemText(window, id).empty())
            checkRange(PageRange::Where);
        break;
    default:
        // The radio buttons' ids are the numbers of PageRange.
        if (isButtonOfRange(PageRange(id)))
            choose(PageRange(id));
    }
}

void RangeDialog::choose(PageRange wanted)
{
    checkRange(wanted);
    if (wanted == PageRange::Where)
        focusOn(whereField);
}

void RangeDialog::checkRange(PageRange wanted)
{
    range = wanted;
    CheckRadioButton(window, int(PageRange::ThisPage), int(PageRange::All), int(wanted));
}

bool RangeDialog::takeCondition()
{
    const std::string text = GetDlgItemText(window, whereField);
    // A condition that differs only in case counts as the same: it isn't compiled again, and the
    // settings aren't marked as changed.
    if (lstrcmpi(text.c_str(), settings.condition.c_str()) == 0)
        return true;
    if (!text.empty() && !conditionCompiles(text)) {
        // The failed trial leaves a script error behind, which mustn't outlast it.
        ResetScriptError();
        choose(PageRange::Where);
        return false;
    }
    settings.condition = text;
    settings.changed = true;
    return true;
}

void RangeDialog::showDevice() const
{
    const std::string text = runtimeText(RuntimeText::DevicePrefix) + FormatPrinterName(PrinterEntry::current());
    SetDlgItemText(window, deviceLabel_, text.c_str());
}

intptr_t PrintingDialogProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Dialog* const dialog = dataOf<Dialog>(window, message, lParam);
    if (!dialog)
        return 0;
    if (message == WM_INITDIALOG) {
        dialog->window = window;
        return dialog->open();
    }
    if (message != WM_COMMAND)
        return dialog->handle(message, wParam, lParam);
    // Cancel ends every dialog here, so command() never gets it.
    if (LOWORD(wParam) == IDCANCEL)
        EndDialog(window, 0);
    else
        dialog->command(LOWORD(wParam), HIWORD(wParam));
    return 1;
}

}
