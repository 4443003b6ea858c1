// A text in a cell of a report, a header or a footer: measured once, then printed sheet by sheet.
//
// Between calls:
// - The record is as the book has it. Its lines for the printer wait here, under the field's name, so
//   that a paint, a save or another field's printing may come between.

#include "base/text/inner/printing.h"

#include "base/model/stored.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/drawing.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/printlayout.h"
#include "base/text/inner/walker.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "util/units.h"

#include <map>

namespace base {
namespace {

using FieldName = std::pair<ObjFile, OH>;
std::map<FieldName, std::vector<TextLine>> measuredTexts;

FieldName currentName(const StoredText& text) { return {fileOfRecord(&text.field()), handleOfRecord(&text.field())}; }

int widthOf(const RECT& rect) { return rect.right - rect.left; }

// While it lives the text has no border, lies in another rectangle and has other lines.
class [[nodiscard]] PrintLayout {
public:
    PrintLayout(TextLines& text, const RECT& bounds, std::vector<TextLine> lines)
        : text_(text), linesBefore_(std::exchange(text.ensureLineTable().lines, std::move(lines)))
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
        text_.storeTopLine(topLine_);
        text_.ensureLineTable().lines = std::move(linesBefore_);
        text_.markLayoutStale();
    }
    PrintLayout(const PrintLayout&) = delete;
    PrintLayout& operator=(const PrintLayout&) = delete;

private:
    TextLines& text_;
    FieldRecord& field_ = text_.field();
    const FieldRecord before_ = field_;
    const int topLine_ = text_.topLine();
    std::vector<TextLine> linesBefore_;
    GDIMETRICS metrics_;
};

// One line keeps the width that it has on the page, and stands in the cell as it is aligned.
RECT placeIn(const StoredText& text, const RECT& cell, bool oneLine)
{
    if (!oneLine)
        return cell;
    const int width = widthOf(widened(text.field().bounds.get())), spare = widthOf(cell) - width;
    const uint8_t alignment = text.field().alignment;
    const int left = cell.left + (alignment == ALIGN_RIGHT ? spare : alignment == ALIGN_CENTER ? spare / 2 : 0);
    return {left, cell.top, left + width, cell.bottom};
}

// Answers the height that it has used. The text's top is that of the record.
Result<int> printLines(const TextLines& text, ReportCell& cell)
{
    const int height = std::min<int>(cell.bounds.bottom, INT16_MAX) - cell.bounds.top, top = text.textRect().top;
    const bool onlyOne = cell.oneLine || text.field().singleLine;
    int used = 0, line = std::max(cell.nextLine, 0);
    for (const int first = line; line < text.lineCount() && !(onlyOne && line > first); line++) {
        if (used + text.line(line).height() > height) {
            if (!cell.forceLine || line > first)
                break;
            const RECT& area = cell.toScreen ? cell.drawn : cell.bounds;
            const RECT clip = cell.toScreen ? area : pixelsBetween(area);
            IntersectClipRect(cell.device, clip.left, clip.top, clip.right, clip.bottom);
        }
        TRY((cell.toScreen && cell.reduced ? greekLine : printLine)(text, cell, line, top + used));
        used += text.line(line).height();
    }
    cell.nextLine = line >= text.lineCount() || onlyOne || text.text().empty() ? ReportCell::allPrinted : line;
    return std::min(used, height);
}

}

Result<ARG> printMeasure(CurrentText& text, ReportCell& cell, HDC printer)
{
    measuredTexts.erase(currentName(text));
    const PrintLayout layout(text, placeIn(text, cell.bounds, cell.oneLine), {TextLine()});
    for (int run = -1; run < text.runCount(); run++)
        if (!CreatePrinterFont(printer, text.fontSlot(text.runFormat(run).font), cell.toScreen))
            return Status::TableFull;
    TRY(text.layoutLines());

    const int bottom = cell.bounds.top + text.linesHeight(0, cell.oneLine ? 1 : text.lineCount());
    cell.bounds.bottom = std::min<int>(cell.bounds.bottom, bottom);
    measuredTexts[currentName(text)] = text.ensureLineTable().lines;
    return std::max(bottom, 1);
}

Result<ARG> printText(TextLines& text, ReportCell& cell)
{
    const auto measured = measuredTexts.find(currentName(text));
    if (measured == measuredTexts.end() || cell.nextLine == ReportCell::allPrinted)
        return 0;
    const PrintLayout layout(
        text, placeIn(text, cell.toScreen && !cell.reduced ? cell.drawn : cell.bounds, cell.oneLine), measured->second);
    if (cell.oneLine && text.field().alignment == ALIGN_JUSTIFIED)
        text.field().alignment = ALIGN_LEFT;

    const AtExit restore([&, level = SaveDC(cell.device)] { RestoreDC(cell.device, level); });
    if (!cell.toScreen) {
        SetConversionDC(cell.device);
        SetMapMode(cell.device, MM_TEXT);
    }
    SetBkMode(cell.device, TRANSPARENT);
    TRY_SET(const int used, printLines(text, cell));
    if (cell.nextLine == ReportCell::allPrinted)
        cell.bounds.bottom = cell.bounds.top + used;
    return 1;
}

Result<ARG> printEnd(const StoredText& text) { return ARG(measuredTexts.erase(currentName(text))); }

}
