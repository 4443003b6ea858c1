// One line of a report's cell. A printer gets pixels, a preview page units; in both each
// character stands where it was measured.

#include "base/text/inner/printlayout.h"

#include "base/text/inner/drawing.h"
#include "base/text/inner/walker.h"
#include "common/guards.h"
#include "platform/text.h"
#include "util/units.h"

namespace base {
namespace {

// Without the blanks, tabs and line break at its end.
int printedEnd(const TextLines& text, int line)
{
    int end = text.lineTextEnd(line);
    // A line of nothing but blanks ends at its first character, so nothing of it is printed.
    while (end > text.line(line).first && (text.textCharAt(end - 1) == ' ' || text.textCharAt(end - 1) == '\t'))
        end--;
    return end;
}

// Takes the characters of one line in order. finish() must follow the last of them, or its row
// stays unwritten.
class LinePrinter {
public:
    LinePrinter(const TextLines& text, const ReportCell& cell, int baseline)
        : text_(text), cell_(cell), baseline_(baseline)
    {
    }

    void take(const RunWalker& walker)
    {
        const TextCell& character = walker.cell();
        const RunLook& run = walker.run();
        // Letters that wait belong to the run before and need its font and baseline, so they are
        // written before either changes.
        if (std::exchange(run_, run.index) != run.index) {
            flush();
            // A preview has fonts in page units, a printer its own in pixels.
            failed_ |= !SelectObject(cell_.device, (cell_.toScreen ? FmGetPageFontHandle : GetFontHandle)(run.slot));
            const int baseline = baseline_ + run.letterDrop();
            lettersBaseline_ = cell_.toScreen ? baseline : PYTtoCYT(baseline);
        }
        const RECT& clip = cell_.toScreen ? cell_.drawn : cell_.bounds;
        // Only the left side of a character counts. With a cell from 100 to 500, one at 499 is
        // printed whole, even if it reaches beyond, and one at 500 is left out.
        const bool isOutside = character.x < clip.left || character.x >= clip.right;
        if (isOutside || run.graphic || character.byte == '\t' || character.byte == '\r') {
            flush();
            if (run.graphic && !isOutside)
                drawGraphic(character.x, baseline_ - run.graphicRise(), *run.graphic);
            return;
        }
        // The plus makes a function pointer of the lambda, so that both choices have one type.
        letters_.add(walker, cell_.toScreen ? +[](int x) { return x; } : PXTtoCXT);
    }

    Status finish()
    {
        flush();
        return failed_ ? Status::NoDrawingMemory : Status::Ok;
    }

private:
    void flush() { failed_ |= !letters_.write(cell_.device, lettersBaseline_); }

    // Pictures are always drawn in pixels, so a preview counts in those meanwhile.
    void drawGraphic(int x, int y, const RESSLOT& graphic) const
    {
        DRAWCTX ctx{.hdc = cell_.device};
        const AtExit restore([&, level = SaveDC(ctx.hdc)] { RestoreDC(ctx.hdc, level); });
        // Origin and extent are turned from page units to pixels while the viewport stays, so the
        // picture keeps its place and size in the preview.
        if (cell_.toScreen) {
            POINT origin;
            SIZE extent;
            GetWindowOrgEx(ctx.hdc, &origin);
            GetWindowExtEx(ctx.hdc, &extent);
            SetWindowOrgEx(ctx.hdc, PXTtoCXT(origin.x), PYTtoCYT(origin.y), nullptr);
            // An extent is a length, not a position. Taking off the converted 0 removes any offset
            // that the conversion adds.
            SetWindowExtEx(ctx.hdc, PXTtoCXT(extent.cx) - PXTtoCXT(0), PYTtoCYT(extent.cy) - PYTtoCYT(0), nullptr);
        }
        drawInlineGraphic(text_, &ctx, x, y, graphic);
    }

    const TextLines& text_;
    const ReportCell& cell_;
    int baseline_;
    int run_ = -1;
    // Of one run, and not written yet.
    LetterRow letters_;
    int lettersBaseline_ = 0;  // in the units of the device
    bool failed_ = false;
};

}

Status printLine(const TextLines& text, const ReportCell& cell, int line, int y)
{
    // y is the top of the line; the letters stand on a baseline one ascent below.
    LinePrinter printer(text, cell, y + text.line(line).ascent);
    RunWalker walker(text);
    walker.startLine(line);
    for (const int end = printedEnd(text, line); walker.next() && walker.cell().position < end;)
        printer.take(walker);
    TRY(walker.status());
    return printer.finish();
}

// For a preview too small to read: each character becomes a black block, at the place that it has
// in the full cell, scaled down.
Status greekLine(const TextLines& text, const ReportCell& cell, int line, int y)
{
    const RECT &full = cell.bounds, &small = cell.drawn;
    // Lengths shrink as the cell does: if it is 400 wide and drawn 100 wide, 200 becomes 50. The 1
    // keeps an empty cell from dividing by zero.
    const auto wide = [&](int x) { return MulDiv(x, small.right - small.left, std::max(full.right - full.left, 1)); };
    const auto high = [&](int y) { return MulDiv(y, small.bottom - small.top, std::max(full.bottom - full.top, 1)); };
    // Only the distance from the top of the full cell is scaled; the top of the small one is added
    // afterwards.
    const int ascent = high(text.line(line).ascent), baseline = small.top + high(y - full.top) + ascent;

    return walkRuns(text, line, [&](const TextCell& character, const RunLook& run) {
        const int x = small.left + wide(character.x - full.left);
        // Blanks leave gaps between the words. Blocks that would start outside the drawn cell are
        // skipped, and the walk goes on.
        if (std::string_view(" \t\r\n").find(char(character.byte)) != std::string_view::npos || x < small.left
            || x >= small.right)
            return true;
        const bool isTall = run.graphic || IsCharUpper(char(character.byte));
        // With an ascent of 10, capitals and pictures are 8 high and other characters 5. The
        // blocks are narrower than their characters, so that they stay apart: of a width of 20
        // they take 15 or 16.
        const int height = isTall ? ascent * 4 / 5 : ascent / 2;
        const int width = isTall ? wide(character.width) * 3 / 4 : wide(character.width) * 4 / 5;
        PatBlt(cell.device, x, baseline - height, width, height, BLACKNESS);
        return true;
    });
}

}
