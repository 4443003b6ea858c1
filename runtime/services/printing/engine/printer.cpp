// The printer in use, and the measures of its paper.

#include "runtime/services/inner/printsheet.h"

#include "platform/choose.h"
#include "platform/text.h"
#include "runtime/services/inner/dialogs.h"

namespace printing {

// Opens the current printer and measures its paper. Printer::open makes a context, for printing or
// only for measuring, and the constructor reads resolution, paper size and printable area from it
// in pixels. Paper turns these into twips for margins, and Sheet turns margins back into device
// units. The settings kept here are used only while they fit the chosen printer.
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

// A twip is 1/1440 inch, so 5100 pixels at 600 per inch are 5100 * 1440 / 600 = 12240 twips.
SIZE Paper::size() const { return {pixels.cx * twipsPerInch / perInch.cx, pixels.cy * twipsPerInch / perInch.cy}; }

Margins Paper::unprintable() const
{
    const auto twips = [](int length, int resolution) { return uint16_t(length * twipsPerInch / resolution); };
    const auto [left, top, right, bottom] = printablePixels;
    // Margins are filled as left, right, top, bottom, unlike a RECT. The right and bottom ones are
    // what remains between the printable area and the paper's edge.
    return {twips(left, perInch.cx), twips(pixels.cx - right, perInch.cx), twips(top, perInch.cy),
            twips(pixels.cy - bottom, perInch.cy)};
}

Margins Paper::effectiveMargins() const
{
    return settings.scaling() == Scaling::CustomMargins ? settings.customMargins : unprintable();
}

RECT Paper::insideMargins() const
{
    const Margins margins = effectiveMargins();
    return {margins.left, margins.top, size().cx - margins.right, size().cy - margins.bottom};
}

RECT Sheet::printable() const
{
    const Margins margins = paper.effectiveMargins();
    // Left and top are positions on the sheet, but right and bottom are lengths taken off the far
    // edges of its area.
    return {x(margins.left), y(margins.top), area.right - width(margins.right), area.bottom - height(margins.bottom)};
}

Printer::Printer(HDC context) : context_(context)
{
    POINT size, offset;
    Escape(context, GETPHYSPAGESIZE, 0, nullptr, &size);
    Escape(context, GETPRINTINGOFFSET, 0, nullptr, &offset);
    // The last member is the printable rectangle, measured from the paper's corner: its far edges
    // are the offset plus the printable size.
    paper_ = {
        {GetDeviceCaps(context, LOGPIXELSX), GetDeviceCaps(context, LOGPIXELSY)},
        {size.x, size.y},
        {offset.x, offset.y, offset.x + GetDeviceCaps(context, HORZRES), offset.y + GetDeviceCaps(context, VERTRES)}};
    // One axis below 300 is enough to set both to 300. The technology is asked for only then.
    if (std::min(paper_.perInch.cx, paper_.perInch.cy) < leastPostScriptResolution && speaksPostScript(context)) {
        RuntimeMessageBox(Status::ScalingIgnored, MB_ICONEXCLAMATION);
        paper_.perInch = {leastPostScriptResolution, leastPostScriptResolution};
    }
}

std::unique_ptr<Printer> Printer::open(Use use)
{
    const auto [name, driver, port] = PrinterEntry::current();
    // A script may have chosen another printer since.
    const bool hasSettings = printerSettings && lstrcmpi(printerSettings->dmDeviceName, name.c_str()) == 0;
    // An information context is enough to measure and cannot print.
    const HDC context = (use == Use::Printing ? CreateDC : CreateIC)(driver.c_str(), name.c_str(), port.c_str(),
                                                                     hasSettings ? &*printerSettings : nullptr);
    // A context that reports no paper width is treated like no printer at all.
    if (context && GetDeviceCaps(context, PHYSICALWIDTH) > 0)
        return std::unique_ptr<Printer>(new Printer(context));
    DeleteDC(context);
    services::complain(RuntimeText::NoPrinter);
    return nullptr;
}

// Opens the printer just for this call. An empty result means that the user has already been told.
std::optional<Paper> currentPaper()
{
    const std::unique_ptr<Printer> printer = Printer::open(Printer::Use::Measuring);
    return printer ? std::optional(printer->paper()) : std::nullopt;
}

}
