// The dialog "Print Setup": which printer the profile names, and its settings for this run.

#include "runtime/printing/inner/printdialogs.h"

#include "platform/settings.h"
#include "platform/text.h"

namespace runtime {
namespace {

// Lists the printers that the profile names, with a line for each port, and on OK makes the
// selected one current. open fills lines_ and printerList in step, so a selected line is also an
// index into lines_. Settings the user makes for a printer wait in its line; OK hands on those of
// the selected line and drops the others.
constexpr uint16_t setupTemplate = 707;
enum Control { setupButton = 1801, printerList = 1802 };
constexpr size_t longestListedName = 252;

// It stays from one opening to the next, for when the current printer is not among those listed.
int initialSelection = 0;

class SetupDialog : public Dialog {
    struct Line {
        PrinterEntry printer;
        // Empty until the user asks for them; OK then leaves printerSettings as they are.
        std::optional<DEVMODE> settings;
    };

    bool open() override;
    void command(int id, int notice) override;
    void listPorts(const std::string& name, std::string driverAndPorts);
    void askForSettings(Line& line) const;

    std::vector<Line> lines_;
};

bool SetupDialog::open()
{
    const PrinterEntry current = PrinterEntry::current();
    if (current.name.empty())
        initialSelection = LB_ERR;
    const std::string section = runtimeText(RuntimeText::PrintersSection);
    // With a null key the answer is the names of all keys in the section, each ended by a zero, so
    // the loop steps by strlen + 1.
    const std::string names = GetProfileString(section.c_str(), nullptr, "");
    for (const char* name = names.c_str(); name < names.data() + names.size(); name += strlen(name) + 1)
        if (strlen(name) <= longestListedName)
            listPorts(name, GetProfileString(section.c_str(), name, ""));
    if (NamesFile(current.port))
        lines_.push_back({current, {}});
    for (int index = 0; const auto& [printer, settings] : lines_) {
        addLine(printerList, FormatPrinterName(printer));
        // Name and port must both match, as one printer may have several lines. If more than one
        // matches, the last wins.
        if (printer.name == current.name && printer.port == current.port)
            initialSelection = index;
        index++;
    }
    send(printerList, LB_SETCURSEL, initialSelection);
    return true;
}

// From the last to the first.
void SetupDialog::listPorts(const std::string& name, std::string driverAndPorts)
{
    const std::string driver = driverAndPorts.substr(0, driverAndPorts.find(','));
    // Each round takes the last port and cuts it off with its comma: "drv,LPT1:,LPT2:" gives
    // LPT2:, then LPT1:, and ends at "drv". An entry without a comma adds no line.
    for (size_t comma; (comma = driverAndPorts.rfind(',')) != std::string::npos; driverAndPorts.resize(comma))
        lines_.push_back({{name, driver, driverAndPorts.substr(comma + 1)}, {}});
}

void SetupDialog::command(int id, int notice)
{
    const int selected = selectedLine(printerList);
    Line* const line = selected == LB_ERR ? nullptr : &lines_[size_t(selected)];
    if (line && (id == setupButton || (id == printerList && notice == LBN_DBLCLK)))
        askForSettings(*line);
    if (id != IDOK)
        return;
    const PrinterEntry current = PrinterEntry::current();
    // The profile is written only for a real change of printer or port, since this entry is the
    // user's default printer for other programs too.
    if (line && (line->printer.name != current.name || line->printer.port != current.port)) {
        WriteProfileString("windows", "Device", line->printer.text().c_str());
        PrinterEntry::choose("");
    }
    if (line && line->settings)
        printerSettings = line->settings;
    EndDialog(window, 1);
}

void SetupDialog::askForSettings(Line& line) const
{
    HANDLE printer;
    if (!OpenPrinter(line.printer.name.c_str(), &printer))
        return;
    // The first time, the line starts from printerSettings if they are for this printer, else from
    // the driver's defaults. Later it starts from the user's last answers.
    if (!line.settings) {
        const bool isCurrent =
            printerSettings && lstrcmpi(printerSettings->dmDeviceName, line.printer.name.c_str()) == 0;
        DocumentProperties(window, printer, &line.settings.emplace(), isCurrent ? &*printerSettings : nullptr,
                           DM_OUT_BUFFER | (isCurrent ? DM_IN_BUFFER : 0));
    }
    // Input and output are the same structure, so the answers replace what the prompt started
    // from.
    DocumentProperties(window, printer, &*line.settings, &*line.settings, DM_IN_PROMPT | DM_IN_BUFFER | DM_OUT_BUFFER);
    ClosePrinter(printer);
    focusOn(printerList);  // Return means OK now, and not the same button once more
}

}

bool PrintSetupDialog(HWND owner) { return SetupDialog().run(owner, setupTemplate) != 0; }

}
