// A text in a cell of a report, a header or a footer: measured once, then printed sheet by sheet.
//
// Between calls:
// - The record is as the book has it. Its lines for the printer wait here, under the field's name, so
//   that a paint, a save or another field's printing may come between.

#include "base/text/inner/printing.h"

#include "base/store/stored.h"
#include "base/text/inner/drawing.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/printlayout.h"
#include "base/text/inner/walker.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "util/units.h"

#include <map>

namespace text {

namespace {

using FieldName = std::pair<ObjFile, OH>;
std::map<FieldName, std::vector<TextLine>> measuredTexts;

FieldName currentName() { return {fileOfRecord(&wwField()), handleOfRecord(&wwField())}; }

int widthOf(const RECT& rect) { return rect.right - rect.left; }

// While it lives the current text has no border, lies in another rectangle and has other lines.
class [[nodiscard]] PrintLayout {
public:
    PrintLayout(const RECT& bounds, std::vector<TextLine> lines)
        : linesBefore_(std::exchange(ensureLineTable().lines, std::move(lines)))
    {
        GetGDIMetrics(&metrics_);
        field_.bounds =
            RECT16{clamp16(bounds.left), clamp16(bounds.top), clamp16(bounds.right), clamp16(bounds.bottom)};
        field_.border = BORDER_NONE;
    }
    ~PrintLayout()
    {
        RestoreGDIMetrics(&metrics_);
        field_.bounds = before_.bounds;
        field_.border = before_.border;
        field_.alignment = before_.alignment;
        field_.topLine = before_.topLine;
        ensureLineTable().lines = std::move(linesBefore_);
        wwMarkLayoutStale();
    }
    PrintLayout(const PrintLayout&) = delete;
    PrintLayout& operator=(const PrintLayout&) = delete;

private:
    FieldRecord& field_ = wwField();
    const FieldRecord before_ = field_;
    std::vector<TextLine> linesBefore_;
    GDIMETRICS metrics_;
};

// One line keeps the width that it has on the page, and stands in the cell as it is aligned.
RECT placeIn(const RECT& cell, bool oneLine)
{
    if (!oneLine)
        return cell;
    const int width = widthOf(widened(wwField().bounds.get())), spare = widthOf(cell) - width;
    const uint8_t alignment = wwField().alignment;
    const int left = cell.left + (alignment == ALIGN_RIGHT ? spare : alignment == ALIGN_CENTER ? spare / 2 : 0);
    return {left, cell.top, left + width, cell.bottom};
}

Status measureAgain(TextLine& line)
{
    const TextLine empty = wwDefaultLineMetrics();
    LineMetrics metrics{empty.ascent, empty.descent};
    RunWalker walker;
    const int left = wwTextRect().left + wwLineIndent(wwLineOfChar(line.first));
    walker.start(line.first, line.end, left);
    while (walker.next())
        metrics.include(metricsOf(*walker.run().font, walker.run().graphic));
    line.used = walker.x() - left;
    line.ascent = metrics.ascent;
    line.descent = metrics.descent;
    return walker.status();
}

Result<std::vector<TextLine>> breakForPrinter(bool oneLine)
{
    // One line ends where it does on the screen.
    const bool swapped = oneLine && SwapSavedFonts();
    const Status laidOut = wwLayoutLines();
    if (swapped)
        SwapSavedFonts();
    TRY(laidOut);

    std::vector<TextLine> lines;
    for (int line = 0; line < std::min(wwLineCount(), oneLine ? 2 : mostLines); line++) {
        lines.push_back(wwLine(line));
        if (oneLine)
            TRY(measureAgain(lines.back()));
    }
    return lines;
}

// Answers the height that it has used. The text's top is that of the record.
Result<int> printLines(ReportCell& cell)
{
    const int height = std::min<int>(cell.bounds.bottom, INT16_MAX) - cell.bounds.top, top = wwTextRect().top;
    const bool onlyOne = cell.oneLine || wwField().singleLine;
    int used = 0, line = std::max(cell.nextLine, 0);
    for (const int first = line; line < wwLineCount() && !(onlyOne && line > first); line++) {
        if (used + wwLine(line).height() > height) {
            if (!cell.forceLine || line > first)
                break;
            const RECT& area = cell.toScreen ? cell.drawn : cell.bounds;
            const RECT clip = cell.toScreen ? area : pixelsBetween(area);
            IntersectClipRect(cell.device, clip.left, clip.top, clip.right, clip.bottom);
        }
        TRY((cell.toScreen && cell.reduced ? wwGreekLine : wwPrintLine)(cell, line, top + used));
        used += wwLine(line).height();
    }
    cell.nextLine = line >= wwLineCount() || onlyOne || wwText().empty() ? ReportCell::allPrinted : line;
    return std::min(used, height);
}

}

Result<ARG> wwPrintMeasure(ReportCell& cell, HDC printer)
{
    measuredTexts.erase(currentName());
    const PrintLayout layout(placeIn(cell.bounds, cell.oneLine), {TextLine()});
    SetConversionDC(printer);
    for (int run = -1; run < wwRunCount(); run++)
        if (!CreatePrinterFont(printer, wwFontSlot(wwRunFormat(run).font), cell.toScreen))
            return Status::TableFull;
    TRY_SET(std::vector<TextLine> lines, breakForPrinter(cell.oneLine));

    int bottom = cell.bounds.top;
    for (const TextLine& line : std::span(lines).first(cell.oneLine ? 1 : lines.size()))
        bottom += line.height();
    cell.bounds.bottom = std::min<int>(cell.bounds.bottom, bottom);
    measuredTexts[currentName()] = std::move(lines);
    return std::max(bottom, 1);
}

Result<ARG> wwPrintText(ReportCell& cell)
{
    const auto measured = measuredTexts.find(currentName());
    if (measured == measuredTexts.end() || cell.nextLine == ReportCell::allPrinted)
        return 0;
    const PrintLayout layout(placeIn(cell.toScreen && !cell.reduced ? cell.drawn : cell.bounds, cell.oneLine),
                             measured->second);
    if (cell.oneLine && wwField().alignment == ALIGN_JUSTIFIED)
        wwField().alignment = ALIGN_LEFT;

    const AtExit restore([&, level = SaveDC(cell.device)] { RestoreDC(cell.device, level); });
    if (!cell.toScreen) {
        SetConversionDC(cell.device);
        SetMapMode(cell.device, MM_TEXT);
    }
    SetBkMode(cell.device, TRANSPARENT);
    TRY_SET(const int used, printLines(cell));
    if (cell.nextLine == ReportCell::allPrinted)
        cell.bounds.bottom = cell.bounds.top + used;
    return 1;
}

Result<ARG> wwPrintEnd(ReportCell&) { return ARG(measuredTexts.erase(currentName())); }

}
