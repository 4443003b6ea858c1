// Which printers there are, how the profile names them, and their settings.

#include "platform/inner/printer.h"

#include "platform/control.h"
#include "platform/inner/answer.h"
#include "platform/inner/handle.h"
#include "platform/inner/made.h"
#include "platform/inner/profile.h"
#include "platform/inner/wide.h"
#include "platform/module.h"
#include "platform/printing/desktop/printers.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <QLocale>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <future>
#include <thread>

namespace platform {
namespace {

// Puts together the list of printers, the PDF printer first and then the desktop's, and answers
// from it what the profile, the dialogs and the contexts ask. The desktop's part comes from a
// thread that may answer late, so a printer missing in one call can be there in the next.
// PrinterNames() compares its list with the last one and tells the windows. An opened printer is a
// copy and doesn't follow such changes.
constexpr const char* fileName = "PDF";
constexpr const char* spoolerPort = "SPOOL:";
// As a printer has, so that headers keep off the edge of a file that is put on paper later.
constexpr double fileBorderInches = 0.25;

// While this is empty, the profile decides.
std::string chosenPrinter;

Table<Printer, Kind::Printer>& openPrinters()
{
    static Table<Printer, Kind::Printer> table;
    return table;
}

// A queue that is called like the PDF printer, in whatever letter case, gets an addition to its
// name, since findPrinter() keeps the plain one for the file. The queue's own name is kept for lp.
// The border is rounded up, so that it is never too narrow: 0.125 inches are 37.5 pixels and
// become 38.
Printer printerOf(const DesktopPrinter& described, const char* port)
{
    const std::string queue = FromUtf8(described.name);
    Printer printer{port != filePort && sameLetters(queue, fileName) ? queue + " (spooler)" : queue,
                    queue,
                    port,
                    described.isDefault,
                    int(std::ceil(described.borderInches * printerPixelsPerInch)),
                    {}};
    CopyText(printer.defaults.dmDeviceName, sizeof printer.defaults.dmDeviceName, printer.name);
    printer.defaults.dmPaperSize = described.usesLetter ? DMPAPER_LETTER : DMPAPER_A4;
    printer.defaults.dmColor = described.hasColours ? DMCOLOR_COLOR : DMCOLOR_MONOCHROME;
    return printer;
}

Printer filePrinter()
{
    // In a test the paper is A4 whatever the system's locale, so that its results are the same
    // everywhere.
    const bool letter = !isAnsweredByTest() && QLocale::system().measurementSystem() == QLocale::ImperialUSSystem;
    return printerOf({.name = fileName, .usesLetter = letter, .borderInches = fileBorderInches}, filePort);
}

// A print server may take minutes to say that it doesn't answer. So a thread asks, one question at a time.
std::vector<DesktopPrinter> desktopPrinters()
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds patience(5), staysTrue(5);
    // When this is null, nobody is asked and the list stays empty.
    static const auto list = reinterpret_cast<decltype(&ListDesktopPrinters)>(
        GetProcAddress(LoadLibrary("VLPLATFORMPRINTERS.DLL"), "ListDesktopPrinters"));
    static std::vector<DesktopPrinter> known;
    static std::future<std::vector<DesktopPrinter>> asked;
    static std::optional<Clock::time_point> answered;
    // The future stays valid until its answer is fetched, so no second thread starts while one is
    // still waiting.
    if (list && !asked.valid() && (!answered || Clock::now() - *answered > staysTrue)) {
        // The future of std::async would wait for its thread when it goes; that of a packaged task
        // lets a detached thread be left behind.
        std::packaged_task<std::vector<DesktopPrinter>()> question([] {
            std::vector<DesktopPrinter> printers;
            list(&printers);
            return printers;
        });
        asked = question.get_future();
        std::thread(std::move(question)).detach();
        asked.wait_for(patience);
    }
    // Fetches a late answer too. If the server takes 12 seconds, the first call gives up after 5
    // with the old list, one at 8 seconds gets that at once, and one at 13 the new list.
    if (asked.valid() && asked.wait_for(patience.zero()) == std::future_status::ready) {
        known = asked.get();
        answered = Clock::now();
    }
    return known;
}

std::vector<Printer> allPrinters()
{
    std::vector<Printer> printers{filePrinter()};
    // A test puts nothing on real paper.
    if (isAnsweredByTest())
        return printers;
    // A comma or an equals sign in the name would break the profile's lines, which are split at
    // these.
    for (const DesktopPrinter& printer : desktopPrinters())
        if (printer.name.find_first_of(",=") == std::string::npos)
            printers.push_back(printerOf(printer, spoolerPort));
    return printers;
}

std::map<std::string, std::string> listedPrinters()
{
    std::map<std::string, std::string> lines;
    for (const Printer& printer : allPrinters())
        lines[printer.name] = std::string(printerDriver) + ',' + printer.port;
    return lines;
}

std::map<std::string, std::string> usualPrinter()
{
    const std::vector<Printer> printers = allPrinters();
    const auto chosen = std::ranges::find_if(printers, &Printer::isDefault);
    // The PDF printer is never marked as the default, so it is used only when the desktop names
    // none. The list always holds it, so front() exists.
    const Printer& printer = chosen == printers.end() ? printers.front() : *chosen;
    return {{"device", PrinterEntry{printer.name, printerDriver, printer.port}.text()}};
}

// The value is of no interest: its initialization registers both parts of the profile before they
// can be asked for.
const bool printersAreOffered =
    (OfferProfile("devices", listedPrinters), OfferProfile("windows", usualPrinter, "device"), true);

}

const PaperKind& paperOf(const DEVMODE& settings)
{
    const auto found = std::ranges::find(paperKinds, settings.dmPaperSize, &PaperKind::number);
    // An unknown number gets the first paper, so callers need no check.
    return found == std::end(paperKinds) ? paperKinds[0] : *found;
}

std::optional<Printer> findPrinter(std::string_view name)
{
    // Answered without asking the desktop, so the PDF printer never waits for a print server.
    if (sameLetters(name, fileName))
        return filePrinter();
    for (Printer& printer : allPrinters())
        if (sameLetters(printer.name, name))
            return printer;
    return std::nullopt;
}

PrinterEntry PrinterEntry::parse(std::string_view text)
{
    // Cuts off the text up to the next comma and the blanks behind it. Without a comma it takes
    // all and leaves nothing, so missing parts come out empty. "A, B,C,D" gives "A", "B" and the
    // port "C,D".
    const auto take = [&] {
        const size_t comma = std::min(text.find(','), text.size());
        const std::string item(text.substr(0, comma));
        text.remove_prefix(std::min(text.find_first_not_of(' ', comma + 1), text.size()));
        return item;
    };
    // The braces matter: they evaluate from left to right, so both parts are taken before the rest
    // is copied.
    return {take(), take(), std::string(text)};
}

PrinterEntry PrinterEntry::current()
{
    PrinterEntry entry = parse(chosenPrinter.empty() ? GetProfileString("windows", "Device", "") : chosenPrinter);
    // A bare name is completed from the list; one that isn't there keeps its empty port.
    if (entry.port.empty())
        if (const std::optional<Printer> printer = findPrinter(entry.name))
            entry = {printer->name, printerDriver, printer->port};
    return entry;
}

bool NamesFile(std::string_view port) { return port.find_first_of("\\/") != port.npos; }

bool PrintsToFile(std::string_view port) { return sameLetters(port, filePort) || NamesFile(port); }

void PrinterEntry::choose(std::string_view text) { chosenPrinter = text; }

std::vector<std::string> PrinterNames()
{
    static std::vector<std::string> known;
    std::vector<std::string> names;
    for (const Printer& printer : allPrinters())
        names.push_back(printer.name);
    // The new list is stored before the message goes out, so a handler that calls this again
    // doesn't send another. The first call has nothing to compare with and sends none.
    if (const auto before = std::exchange(known, names); !before.empty() && before != names)
        SendMessage(HWND_BROADCAST, WM_WININICHANGE, 0, reinterpret_cast<LPARAM>("devices"));
    return names;
}

bool OpenPrinter(const char* name, HANDLE* printer)
{
    const std::optional<Printer> found = findPrinter(name ? name : "");
    *printer = found ? openPrinters().add(std::make_shared<Printer>(*found)) : 0;
    return *printer != 0;
}

bool ClosePrinter(HANDLE printer) { return openPrinters().close(printer); }

int DocumentProperties(HWND owner, HANDLE handle, DEVMODE* out, const DEVMODE* in, uint32_t mode)
{
    const std::shared_ptr<Printer> printer = openPrinters().get(handle);
    if (!printer)
        return -1;
    if (mode == 0)
        return sizeof(DEVMODE);
    DEVMODE settings = mode & DM_IN_BUFFER && in ? *in : printer->defaults;
    // Settings that came from another printer get this one's name, by which the dialog also looks
    // it up.
    CopyText(settings.dmDeviceName, sizeof settings.dmDeviceName, printer->name);
    // Cancelling leaves the caller's settings untouched.
    if (mode & DM_IN_PROMPT && !askForPrinterSettings(owner, settings))
        return IDCANCEL;
    if (mode & DM_OUT_BUFFER && out)
        *out = settings;
    return IDOK;
}

}
