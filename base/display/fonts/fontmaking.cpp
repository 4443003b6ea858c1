// Makes the fonts of a cache entry and measures them.
//
// Every width is taken in whole pixels first and only then turned into page units.
// Where lines break depends on that rounding.

#include "base/display/inner/fontmaking.h"

#include "base/display/embeddedfonts.h"
#include "base/model/book.h"
#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "common/guards.h"
#include "platform/font.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/language.h"
#include "util/units.h"

namespace base {
namespace {

// Makes Windows fonts from descriptions and fills in the widths and line metrics of a cache entry.
// makeScreenFont creates the font, measures it through a Probe and takes its metrics; if the book
// has another resolution and the font can be scaled, measurePageWidths then measures a second
// font, of the size it would have there. measureAtPageResolution repeats only that last part. For
// a printer two fonts are made, one in device pixels and one in page units, and matchPageFont can
// replace the second by what the printer chose.
constexpr int unitsPerInch = 1440, unitsPerPoint = 20;
constexpr int coarsestPixel = 49;  // page units; a book's setting above this was meant as pixels per inch
constexpr uint8_t preferTrueType = 4;
constexpr std::string_view doubleByteSample = "\x8A\xBF";

// A font in a device, with what can be asked of it there.
class Probe {
public:
    // The font is selected while the members are initialised, so the metrics read in the body are
    // already its own. Windows can't properly delete a font that is selected, so a Probe must end
    // before its font is deleted.
    Probe(HDC device, HFONT font) : device_(device), before_(SelectObject(device, font))
    {
        GetTextMetrics(device, &metrics);
    }
    ~Probe() { SelectObject(device_, before_); }
    Probe(const Probe&) = delete;
    Probe& operator=(const Probe&) = delete;

    std::string face() const { return GetTextFace(device_); }
    int width(std::string_view text) const
    {
        SIZE extent;
        GetTextExtentPoint32(device_, text.data(), int(text.size()), &extent);
        return extent.cx;
    }
    int widthOfBlanks(size_t count) const { return width(std::string(count, char(metrics.tmBreakChar))); }
    // Of the 256 characters with that lead byte; 0 for those of one byte.
    bool row(int leadByte, std::span<int32_t, 256> widths) const
    {
        // For lead byte 0x8A this asks for codes 35328 to 35583. Lead byte 0 gives the characters
        // of one byte.
        return GetCharWidth32(device_, leadByte * 256, leadByte * 256 + 255, widths.data());
    }

    TEXTMETRIC metrics;

private:
    HDC device_;
    HGDIOBJ before_;
};

int roundedToPoints(int size)
{
    // Halves go away from zero, for negative sizes too: 249 becomes 240, 250 becomes 260 and -250
    // becomes -260.
    return (size + (size < 0 ? -unitsPerPoint : unitsPerPoint) / 2) / unitsPerPoint * unitsPerPoint;
}

// Raised and lowered text is half as large.
int atScriptSize(int length, const FDESC& font) { return font.style & FDESC::ScriptPosition ? length / 2 : length; }

// A negative height asks for that size of the letters, a positive one for that of the whole cell.
// Dialog faces are names that Windows maps to real fonts, so charset and pitch are left open for
// them.
HFONT makeFont(int height, const FDESC& font)
{
    const bool forDialogs = isDialogFace(font.face());
    return CreateFont(height, 0, 0, 0, font.style & FDESC::Bold ? FW_BOLD : FW_NORMAL, bool(font.style & FDESC::Italic),
                      bool(font.style & FDESC::Underline), bool(font.style & FDESC::Strikeout),
                      forDialogs ? DEFAULT_CHARSET : font.charset, 0, FontIsEmbedded(&font), 0,
                      forDialogs ? 0 : font.pitchAndFamily | preferTrueType, font.faceName);
}

uint8_t styleOf(const TEXTMETRIC& metrics)
{
    return (metrics.tmWeight >= FW_BOLD ? FDESC::Bold : 0) | (metrics.tmItalic ? FDESC::Italic : 0)
        | (metrics.tmUnderlined ? FDESC::Underline : 0) | (metrics.tmStruckOut ? FDESC::Strikeout : 0);
}

FDESC describe(const Probe& font)
{
    FDESC description;
    description.setFace(font.face());
    // Without the internal leading this is the size of the letters, and the minus sign says so to
    // CreateFont.
    description.size = int16_t(-FmCYTtoPYT(font.metrics.tmHeight - font.metrics.tmInternalLeading));
    description.pitchAndFamily = font.metrics.tmPitchAndFamily;
    description.charset = font.metrics.tmCharSet;
    description.style = styleOf(font.metrics);
    return description;
}

FDESC defaultFontOf(HDC device) { return describe(Probe(device, GetStockObject(DEVICE_DEFAULT_FONT))); }

// Empty when no row can be measured.
std::vector<int32_t> measurePairs(const Probe& font, WidthSet set, int sample, const auto& inPageUnits)
{
    // Filled with the sample width, already in page units, so rows that can't be measured still
    // have a usable value.
    std::vector<int32_t> pairs((256 - firstLeadByte) * 256, sample);
    bool any = false;
    for (int lead = firstLeadByte; lead < 256; ++lead) {
        std::array<int32_t, 256> pixels;
        if (!font.row(lead, pixels))
            continue;
        any = true;
        if (set == WidthSet::Screen)
            pixels[0] = std::ranges::max(pixels);  // for a lead byte that waits for its second
        std::ranges::transform(pixels, pairs.begin() + (lead - firstLeadByte) * 256, inPageUnits);
    }
    return any ? pairs : std::vector<int32_t>();
}

FontWidths measure(const Probe& font, WidthSet set, int resolution)
{
    const TEXTMETRIC& metrics = font.metrics;
    // In spite of its name, this bit is set when the pitch varies.
    const bool varies = metrics.tmPitchAndFamily & TMPF_FIXED_PITCH;
    // Bold and italic that the device makes up itself hang over by more than it tells.
    const bool madeUp =
        varies && !(metrics.tmPitchAndFamily & TMPF_TRUETYPE) && (metrics.tmWeight >= FW_BOLD || metrics.tmItalic);
    // Each measured text holds the overhang once. If a blank is 5 wide with an overhang of 1, one
    // blank measures 6 and two measure 11, and 2 * 6 - 11 gives the 1.
    const int overhang = madeUp ? 2 * font.widthOfBlanks(1) - font.widthOfBlanks(2) : metrics.tmOverhang;
    // At a page resolution of 96, 10 pixels without overhang become 10 * 1440 / 96 = 150 units.
    const auto inPageUnits = [&](int pixels) {
        return set == WidthSet::Screen ? FmCXTtoPXT(pixels - overhang)
                                       : MulDiv(pixels - overhang, unitsPerInch, resolution);
    };

    FontWidths widths;
    widths.sample = inPageUnits(font.width(doubleByteSample));
    if (!varies) {
        // The tables stay 0, which is why FontEntryGetCharWidth looks at fixed first.
        widths.fixed = int16_t(inPageUnits(font.widthOfBlanks(1)));
        return widths;
    }
    // When the device can't give the widths as a table, each character is measured as a text of
    // its own.
    if (!font.row(0, widths.single))
        for (int byte = 0; byte < 256; ++byte)
            widths.single[byte] = font.width(std::string(1, char(byte)));
    std::ranges::transform(widths.single, widths.single.begin(), inPageUnits);
    if (IsDBCS(metrics.tmCharSet))
        widths.pairs = measurePairs(font, set, widths.sample, inPageUnits);
    return widths;
}

int inWholePixels(int heightTwips) { return FmCYTtoPYT(FmPYTtoCYT(heightTwips)); }

void takeMetrics(FONTENTRY& entry, const TEXTMETRIC& metrics, int size, int resolution)
{
    // A font that came out smaller than asked for still gets a line of the full height.
    const int lacking = std::abs(size) - MulDiv(metrics.tmHeight - metrics.tmInternalLeading, unitsPerInch, resolution);
    // At 96 pixels per inch, size 240 with letters of 15 pixels, or 225 units, lacks 15, which is
    // one whole pixel and moves the line. A lack of 10 is less than a pixel and counts as 0.
    int shift = resolution * lacking / unitsPerInch > 0 ? inWholePixels(lacking) : 0;
    entry.letterAscent = int16_t(FmCYTtoPYT(metrics.tmAscent));
    entry.ascent = int16_t(entry.letterAscent + shift);
    entry.descent = int16_t(FmCYTtoPYT(metrics.tmDescent));
    entry.overhang = int16_t(FmCXTtoPXT(metrics.tmOverhang));

    // The ascent already includes the shift for a lack of height, so for raised text the two
    // cancel and the baseline moves by letterAscent alone.
    const int position = entry.description.style & FDESC::ScriptPosition;
    if (position == FDESC::Subscript)
        shift += entry.descent;
    else if (position == FDESC::Superscript)
        shift -= entry.ascent;
    entry.baselineShift = int16_t(shift);
}

// In pixels per inch. Settings that can't be page units to the pixel are put right on the way.
int pageResolution(OP book, int screenResolution)
{
    BookRecord& record = bookOf(book);
    // Read before the loop, which may set the stored value to 0.
    const int setting = record.wordWrapUnits;
    for (Stored<uint16_t>* const units : {&record.wordWrapUnits, &record.wordWrapUnitsLow}) {
        if (*units > coarsestPixel) {
            *units = 0;
            touch(book);
        }
    }
    // A setting of 15 units to the pixel means 1440 / 15 = 96, while 120 is taken as the
    // resolution itself. Testing for 0 first keeps it out of the division.
    return setting == 0 ? screenResolution : setting > coarsestPixel ? setting : unitsPerInch / setting;
}

class ScreenDC {
public:
    ScreenDC() = default;
    ~ScreenDC() { ReleaseDC(0, dc); }
    ScreenDC(const ScreenDC&) = delete;
    ScreenDC& operator=(const ScreenDC&) = delete;

    const HDC dc = GetDC(0);
    // Must be declared after dc, as members are initialised in that order.
    const int resolution = GetDeviceCaps(dc, LOGPIXELSY);
};

void measurePageWidths(FONTENTRY& entry, const FDESC& font, const ScreenDC& screen, int resolution)
{
    // The size is stretched so that the screen's pixels can stand for the page's. Size 240 for a
    // page of 120 on a screen of 96 becomes 300, and that is 20 pixels, just what 240 units take
    // at 120 per inch.
    const int size = MulDiv(atScriptSize(roundedToPoints(font.size), font), resolution, screen.resolution);
    const HFONT handle = makeFont(MulDiv(size, screen.resolution, unitsPerInch), font);
    if (!handle)
        return;
    // Declared before the Probe so that it runs after it, when the font is no longer selected.
    AtExit drop([&] { DeleteObject(handle); });
    const Probe probe(screen.dc, handle);
    const int lineHeight = MulDiv(probe.metrics.tmAscent + probe.metrics.tmDescent, unitsPerInch, resolution);
    // Measured against the present ascent and descent, so doing this again for another resolution
    // corrects the last result rather than adding to it.
    const int correction = inWholePixels(lineHeight - entry.descent - entry.ascent);
    entry.ascent = int16_t(entry.ascent + correction);
    entry.baselineShift = int16_t(entry.baselineShift + correction);
    entry.widths[size_t(WidthSet::Page)] = measure(probe, WidthSet::Page, resolution);
    entry.hasPageWidths = true;
}

HFONT makeFontFor(const FDESC& font)
{
    // The size is halved after conversion to pixels here, while the page font in makePrinterFont
    // is halved in page units.
    return makeFont(atScriptSize(FmPYTtoCYT(roundedToPoints(font.size)), font), font);
}

}

bool isDialogFace(std::string_view face)
{
    return lstrcmpi(face, "MS Shell Dlg") == 0 || lstrcmpi(face, "MS Shell Dlg 2") == 0;
}

bool makeScreenFont(FONTENTRY& entry, HDC device)
{
    const FDESC font = entry.description;
    entry.screenFont = makeFontFor(font);
    if (!entry.screenFont)
        return false;

    const ScreenDC screen;
    const Probe probe(device, entry.screenFont);
    // Both sets get the screen's widths, so a lookup for the page has values even when nothing is
    // measured at its resolution.
    std::ranges::fill(entry.widths, measure(probe, WidthSet::Screen, screen.resolution));
    takeMetrics(entry, probe.metrics, atScriptSize(roundedToPoints(font.size), font), screen.resolution);
    entry.scalable = probe.metrics.tmPitchAndFamily & (TMPF_VECTOR | TMPF_TRUETYPE);
    const int resolution = pageResolution(entry.owner, screen.resolution);
    if (entry.scalable && resolution != screen.resolution)
        measurePageWidths(entry, font, screen, resolution);
    return true;
}

PrinterFont makePrinterFont(const FONTENTRY& entry, HDC printer)
{
    FDESC font = entry.description;
    // Printers don't have the screen's system font; their own stands in.
    if (lstrcmpi(font.face(), "System") == 0) {
        const FDESC printersOwn = defaultFontOf(printer);
        font.setFace(printersOwn.face());
        font.pitchAndFamily = printersOwn.pitchAndFamily;
        font.charset = printersOwn.charset;
    }
    // The first height is in pixels of the conversion device, which the caller must have set to
    // the printer; the second stays in page units.
    return {makeFontFor(font), makeFont(atScriptSize(roundedToPoints(font.size), font), font)};
}

void measureAtPageResolution(FONTENTRY& entry)
{
    const ScreenDC screen;
    measurePageWidths(entry, entry.description, screen, pageResolution(entry.owner, screen.resolution));
}

bool matchPageFont(PrinterFont& font, HDC printer)
{
    const int level = SaveDC(printer);
    // With 1440 logical units to the inch, the metrics read below come out in page units, as
    // pageFont was made.
    SetMapMode(printer, MM_ANISOTROPIC);
    SetWindowExtEx(printer, unitsPerInch, unitsPerInch, nullptr);
    SetViewportExtEx(printer, LOWORD(GetPPIXY()), HIWORD(GetPPIXY()), nullptr);
    // The lambda ends the Probe before the device is restored and before pageFont may be deleted.
    const auto [chosen, height] = [&] {
        const Probe probe(printer, font.pageFont);
        return std::pair(describe(probe), probe.metrics.tmHeight);
    }();
    RestoreDC(printer, level);

    // The height is that of the whole cell, hence positive; the size in the description isn't
    // used.
    const HFONT matched = makeFont(height, chosen);
    // The old font goes only once there is a new one. After a failure it is still in place, and
    // CreatePrinterFont frees it.
    if (matched)
        DeleteObject(std::exchange(font.pageFont, matched));
    return matched != 0;
}

}
