// The dialogs in which the user chooses a printer, and its settings.

#include "platform/inner/commondialog.h"
#include "platform/inner/printer.h"

#include <algorithm>

namespace platform {
namespace {

// Shows two dialogs built from text templates and hands back what the user chose through
// references. PrintDlg starts with the printer in use, lets PrinterDialog replace it, then fills
// in the request and, if asked, makes a context. SettingsDialog edits a DEVMODE in place; both the
// Properties button and askForPrinterSettings lead to it. These numbers are those of the controls
// in the templates, so the two must change together.
enum Control { paperList = 10, portrait, landscape, copies, colours, printerList, properties };

constexpr const char* settingsTemplate = R"(dialog 0 0 204 100 "" style=0x80C800C0 font=8,"MS Shell Dlg"
static -1 7 9 36 8 "&Paper:"
combobox 10 47 7 90 70 "" style=0x210003
button -1 7 26 130 30 "Orientation" style=0x20007
button 11 14 39 52 10 "Po&rtrait" style=0x30009
button 12 72 39 56 10 "&Landscape" style=9
static -1 7 65 36 8 "&Copies:" style=0x20000
edit 13 47 63 30 12 "" style=0x12080
button 14 7 82 100 10 "Print in C&olor" style=0x10003
button 1 147 7 50 14 "OK" style=0x30001
button 2 147 24 50 14 "Cancel" style=0x10000
)";

constexpr const char* printerTemplate = R"(dialog 0 0 220 88 "Print" style=0x80C800C0 font=8,"MS Shell Dlg"
static -1 7 6 100 8 "Pri&nter:"
listbox 15 7 17 148 64 "" style=0x210101
button 1 163 7 50 14 "OK" style=0x30001
button 2 163 24 50 14 "Cancel" style=0x10000
button 16 163 45 50 14 "&Properties..." style=0x10000
)";

class SettingsDialog : public CommonDialog {
public:
    explicit SettingsDialog(DEVMODE& settings) : CommonDialog(&settings, false, nullptr), settings_(settings) {}

private:
    void fill() override
    {
        SetWindowText(window, (std::string(settings_.dmDeviceName) + " Properties").c_str());
        for (const PaperKind& paper : paperKinds)
            askWithText(paperList, CB_ADDSTRING, paper.name);
        // paperOf() answers an element of paperKinds itself, so the difference is its row. The
        // names were added in the same order, and the list doesn't sort them.
        ask(paperList, CB_SETCURSEL, WPARAM(&paperOf(settings_) - paperKinds));
        CheckDlgButton(window, settings_.dmOrientation == DMORIENT_LANDSCAPE ? landscape : portrait, true);
        SetDlgItemInt(window, copies, uint32_t(settings_.dmCopies), true);
        CheckDlgButton(window, colours, settings_.dmColor != DMCOLOR_MONOCHROME);
        // It is the spooler that makes copies, and takes the colour out of texts and pictures.
        const std::optional<Printer> printer = findPrinter(settings_.dmDeviceName);
        for (const Control each : {copies, colours})
            EnableWindow(item(each), printer && printer->port != filePort);
    }

    void command(int id, int, LPARAM) override
    {
        if (id != IDOK)
            return;
        // A field without a number reads as 0 and fails the lower bound. Nothing is stored before
        // this check, so a refused number leaves the settings as they were.
        const uint32_t count = GetDlgItemInt(window, copies, nullptr, false);
        if (count < 1 || count > mostCopies)
            return complain(copies, "The number of copies must be from 1 to " + std::to_string(mostCopies) + '.');
        settings_.dmCopies = int16_t(count);
        // Without a selection the answer is -1, which becomes the first paper.
        settings_.dmPaperSize = paperKinds[std::max<LRESULT>(ask(paperList, CB_GETCURSEL), 0)].number;
        settings_.dmOrientation = IsDlgButtonChecked(window, landscape) ? DMORIENT_LANDSCAPE : DMORIENT_PORTRAIT;
        settings_.dmColor = IsDlgButtonChecked(window, colours) ? DMCOLOR_COLOR : DMCOLOR_MONOCHROME;
        EndDialog(window, 1);
    }

    DEVMODE& settings_;
};

class PrinterDialog : public CommonDialog {
public:
    explicit PrinterDialog(Printer& chosen) : CommonDialog(&chosen, false, nullptr), chosen_(chosen) {}

private:
    void fill() override
    {
        for (const std::string& name : PrinterNames())
            askWithText(printerList, LB_ADDSTRING, name);
        const LRESULT line = askWithText(printerList, LB_FINDSTRINGEXACT, chosen_.name);
        // -1, when the printer in use isn't in the list, selects the first line instead.
        ask(printerList, LB_SETCURSEL, WPARAM(std::max<LRESULT>(line, 0)));
    }

    void command(int id, int, LPARAM) override
    {
        if (id != IDOK && id != properties)
            return;
        const auto printer = findPrinter(listText(item(printerList), int(ask(printerList, LB_GETCURSEL))));
        if (!printer)
            return fail(PDERR_NODEFAULTPRN);
        // The same printer is not copied again: that would lose settings made with Properties, and
        // the port that PrintDlg took from the profile.
        if (printer->name != chosen_.name)
            chosen_ = *printer;
        if (id == properties)
            askForPrinterSettings(window, chosen_.defaults);
        else
            EndDialog(window, 1);
    }

    Printer& chosen_;
};

}

bool askForPrinterSettings(HWND owner, DEVMODE& settings)
{
    return SettingsDialog(settings).run(0, settingsTemplate, owner);
}

bool PrintDlg(PRINTDLG* request)
{
    const PrinterEntry current = PrinterEntry::current();
    Printer printer = findPrinter(current.name).value_or(Printer());
    // Only a port that is itself a file replaces the printer's own; findPrinter() knows nothing of
    // it.
    if (NamesFile(current.port))
        printer.port = current.port;
    if (!(request->Flags & PD_RETURNDEFAULT) && !PrinterDialog(printer).run(0, printerTemplate, request->hwndOwner))
        return false;
    // Reached without a name when the dialog was skipped and the printer in use doesn't exist.
    if (printer.name.empty())
        return refuseDialog(PDERR_NODEFAULTPRN);
    request->settings = printer.defaults;
    if (!(request->Flags & PD_RETURNDC))
        return true;
    // Name and port are passed separately, so a file named by the profile's port still holds in
    // the new context.
    request->hDC = CreateDC(printerDriver, printer.name.c_str(), printer.port.c_str(), &request->settings);
    return request->hDC || refuseDialog(CDERR_MEMALLOCFAILURE);
}

}
