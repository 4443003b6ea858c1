// The printer in use, and the measures of its paper.

#include "runtime/printing/inner/printsheet.h"

#include "platform/choose.h"
#include "platform/desktoppath.h"
#include "platform/text.h"
#include "runtime/viewers/modaldialogs.h"

namespace runtime {

// Opens the current printer and turns what the device reports in pixels into twips, 1440 to the
// inch. OpenPrinterDC makes a PrinterDevice, whose constructor reads the resolution, the paper and
// its printable part once into a Paper; the functions for size, margins and orientation work from
// that alone. These settings are passed to the driver only while they name the current printer.
std::optional<DEVMODE> printerSettings;

namespace {

constexpr int leastPostScriptResolution = 300;

bool speaksPostScript(HDC printer)
{
    char technology[128] = "";
    Escape(printer, GETTECHNOLOGY, 0, nullptr, technology);
    return lstrcmpi(technology, "PostScript") == 0;
}

}

SIZE GetPrinterPageSize(const Paper& paper)
{
    // Multiplying first keeps the fraction of an inch: 2550 pixels at 300 per inch are 12240
    // twips, not 8 whole inches.
    return {paper.pixels.cx * twipsPerInch / paper.perInch.cx, paper.pixels.cy * twipsPerInch / paper.perInch.cy};
}

Margins GetPrinterMargins(const Paper& paper)
{
    const auto twips = [](int length, int resolution) { return uint16_t(length * twipsPerInch / resolution); };
    const auto& [perInch, pixels, printable] = paper;
    // Left, right, top, bottom, unlike a RECT. The right and bottom margins are what remains of
    // the paper past the printable part.
    return {twips(printable.left, perInch.cx), twips(pixels.cx - printable.right, perInch.cx),
            twips(printable.top, perInch.cy), twips(pixels.cy - printable.bottom, perInch.cy)};
}

Margins EffectiveMargins(const Paper& paper)
{
    return settings.scaling() == Scaling::CustomMargins ? settings.customMargins : GetPrinterMargins(paper);
}

RECT insideMargins(const Paper& paper, const Margins& margins)
{
    const SIZE size = GetPrinterPageSize(paper);
    return {margins.left, margins.top, size.cx - margins.right, size.cy - margins.bottom};
}

bool IsPortraitPaper(const Paper& paper)
{
    // Each side has its own resolution, so whole inches are compared: 8 by 11 is portrait, equal
    // sides are not.
    return paper.pixels.cx / paper.perInch.cx < paper.pixels.cy / paper.perInch.cy;
}

RECT Sheet::printable() const
{
    // Left and top are converted as positions, right and bottom as lengths taken off the area's
    // far edges.
    return {x(margins.left), y(margins.top), area.right - width(margins.right), area.bottom - height(margins.bottom)};
}

PrinterDevice::PrinterDevice(HDC context) : context_(context)
{
    POINT size, offset;
    Escape(context, GETPHYSPAGESIZE, 0, nullptr, &size);
    Escape(context, GETPRINTINGOFFSET, 0, nullptr, &offset);
    paper_ = {
        {GetDeviceCaps(context, LOGPIXELSX), GetDeviceCaps(context, LOGPIXELSY)},
        {size.x, size.y},
        {offset.x, offset.y, offset.x + GetDeviceCaps(context, HORZRES), offset.y + GetDeviceCaps(context, VERTRES)}};
    // The lower of the two resolutions decides, and both are then replaced. Measuring constructs a
    // device as well, so the message can also come from currentPaper.
    if (std::min(paper_.perInch.cx, paper_.perInch.cy) < leastPostScriptResolution && speaksPostScript(context)) {
        RuntimeMessageBox(Status::ScalingIgnored, MB_ICONEXCLAMATION);
        paper_.perInch = {leastPostScriptResolution, leastPostScriptResolution};
    }
}

std::unique_ptr<PrinterDevice> OpenPrinterDC(PrinterDevice::Use use)
{
    const auto [name, driver, port] = PrinterEntry::current();
    // A script may have chosen another printer since.
    const bool hasSettings = printerSettings && lstrcmpi(printerSettings->dmDeviceName, name.c_str()) == 0;
    // Measuring needs only an information context, which can't be drawn on.
    const HDC context = (use == PrinterDevice::Use::Printing ? CreateDC : CreateIC)(
        driver.c_str(), name.c_str(), port.c_str(), hasSettings ? &*printerSettings : nullptr);
    // A device that isn't a printer has no physical page and reports zero. The user is told below,
    // so callers just pass the null on.
    if (context && GetDeviceCaps(context, PHYSICALWIDTH) > 0)
        return std::make_unique<PrinterDevice>(context);
    DeleteDC(context);
    complain(RuntimeText::NoPrinter);
    return nullptr;
}

std::string FormatPrinterName(const PrinterEntry& printer)
{
    if (!NamesFile(printer.port))
        return printer.name;
    return printer.name + runtimeText(RuntimeText::OnPort) + DesktopPath(printer.port);
}

std::optional<Paper> currentPaper()
{
    const std::unique_ptr<PrinterDevice> printer = OpenPrinterDC(PrinterDevice::Use::Measuring);
    return printer ? std::optional(printer->paper()) : std::nullopt;
}

}
