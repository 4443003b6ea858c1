// How wide each character is: letters by the tables of their font, tabs by where they stand,
// and the gaps of a justified line by the room that is left.

#include "base/text/inner/walker.h"

#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/resources.h"
#include "base/text/inner/painting.h"
#include "platform/text.h"
#include "util/language.h"

namespace base {
namespace {

// Measures text one character at a time, keeping the x that the walk has reached. A start sets the
// range and x; startLine also walks a justified line once unstretched, to count its gaps, before
// it starts the line for good. Font and width tables come from the run at the current position,
// while breaks, graphics, special text, tabs and gaps are measured by rules of their own. A tab's
// width depends on the x before it, so a line must be walked in order from its left edge.
char decimalCharacter()
{
    const uint8_t chosen = storeContext.instance ? storeContext.instance->view->textByte : 0;
    return chosen ? char(chosen) : '.';
}

}

LineMetrics metricsOf(const FONTENTRY& font, const RESSLOT* graphic)
{
    const int shift = font.baselineShift;
    // The shift only moves height from above the baseline to below it: height 40, descent 3 and
    // shift 5 give 35 and 8, together still 43.
    if (graphic)
        return {graphic->height - shift, font.descent + shift};
    switch (font.description.style & FDESC::ScriptPosition) {
    case FDESC::Subscript:
        return {2 * font.ascent, font.descent + shift};
    case FDESC::Superscript:
        return {font.ascent - shift, 2 * font.descent};
    default:
        return {font.ascent, font.descent};
    }
}

int RunLook::graphicRise() const { return graphic->height - font->baselineShift; }
int RunLook::letterDrop() const { return font->letterAscent - font->ascent + font->baselineShift; }

RunWalker::RunWalker(const TextLines& text)
    : text_(text), all_(text.text()), textLeft_(text.textRect().left), textWidth_(text.textWidth())
{
}

void RunWalker::start(int from, int to, int x)
{
    // The range is cut to the text, and gaps of an earlier line are dropped, or they would stretch
    // this walk too.
    position_ = std::max(from, 0);
    to_ = std::min(to, int(all_.size()));
    x_ = x;
    gaps_ = {};
}

void RunWalker::startLine(int number)
{
    const TextLine line = text_.line(number);
    Gaps gaps{.from = line.first, .to = line.end};
    const int left = text_.lineLeft(number);
    if (text_.lineAlignment(number) == ALIGN_JUSTIFIED) {
        // What stands before a tab stays where the tab has put it.
        start(line.first, line.end, left);
        while (next()) {
            // Each tab starts the count afresh: in "a b", tab, "c d e" only the two gaps behind
            // the tab share the free space.
            if (cell_.byte == '\t')
                gaps = {.from = position_, .to = line.end};
            else
                gaps.count += isGapBehind(cell_);
        }
        // A line that is already too wide has negative free space; it is left as it is, not
        // squeezed.
        gaps.space = std::max(text_.lineFreeSpace(number), 0);
    }
    // Counting has moved the position and x, so the line is started again. The gaps must be set
    // after this, because start clears them.
    start(line.first, line.end, left);
    gaps_ = gaps;
}

bool RunWalker::loadRun()
{
    RunLook run;
    run.index = text_.findRun(position_).run();
    // Whatever a damaged book says, the run holds this character.
    run.start = std::min(text_.runStart(run.index), position_);
    run.end = std::max(text_.runEnd(run.index), position_ + 1);
    run.format = text_.runFormat(run.index);
    run.slot = text_.fontSlot(run.format.font);
    run.font = GetFontEntry(run.slot);
    if (!run.font) {
        status_ = Status::NoDrawingMemory;
        return false;
    }
    run.graphic = run.format.graphic ? text_.runGraphic(run.index) : nullptr;
    run.hasPairs = IsDBCS(run.font->description.charset);
    widths_ = &run.font->widths[size_t(WidthSet::Screen)];
    // Without page widths both pointers lead to the screen table, and both widths of a letter come
    // out equal.
    pageWidths_ = run.font->hasPageWidths ? &run.font->widths[size_t(WidthSet::Page)] : widths_;
    run.isPlain = !run.graphic && !run.format.specialKind && !run.hasPairs && !widths_->fixed && !pageWidths_->fixed;
    run_ = run;
    return true;
}

void RunWalker::measureLetters(std::string_view letters)
{
    const WidthSet pageSet = run_.font->hasPageWidths ? WidthSet::Page : WidthSet::Screen;
    cell_.width = cell_.pageWidth = 0;
    for (size_t i = 0; i < letters.size(); i++) {
        const auto byte = uint8_t(letters[i]);
        // A lead byte is measured together with the byte behind it, which is then skipped. One
        // that ends the letters has no partner and is measured alone.
        if (run_.hasPairs && i + 1 < letters.size() && IsDBCSLeadByte(byte)) {
            cell_.width += FontEntryGetCharWidth(run_.font, &letters[i], WidthSet::Screen);
            cell_.pageWidth += FontEntryGetCharWidth(run_.font, &letters[i++], pageSet);
        } else {
            cell_.width += widths_->fixed ? widths_->fixed : widths_->single[byte];
            cell_.pageWidth += pageWidths_->fixed ? pageWidths_->fixed : pageWidths_->single[byte];
        }
    }
}

void RunWalker::measureSpecially()
{
    const std::string_view two = all_.substr(size_t(position_), 2);
    // A line end of two bytes is one cell, as is a double-byte character, so that the walk does
    // not stop between the halves.
    if (two == "\r\n" || (two.size() == 2 && run_.hasPairs && IsDBCSLeadByte(cell_.byte)))
        cell_.length = 2;

    if (cell_.isLineBreak()) {
        cell_.width = cell_.pageWidth = 0;
    } else if (run_.graphic) {
        cell_.width = cell_.pageWidth = std::max<int>(run_.graphic->width, 0);
    } else if (run_.format.specialKind) {
        const std::string_view replacement = specialText(text_, run_.format.specialKind);
        measureLetters(replacement.empty() ? std::string_view("", 1) : replacement);
    } else if (cell_.byte == '\t') {
        cell_.width = cell_.pageWidth = tabWidth();
    } else {
        measureLetters(two.substr(0, size_t(cell_.length)));
    }

    if (gaps_.count > 0 && cell_.position >= gaps_.from && isGapBehind(cell_)) {
        // The last gaps take the remainder, one unit each: 11 units over 4 gaps give 2, 3, 3 and
        // 3. The page width is not stretched.
        const bool isWider = gaps_.passed++ >= gaps_.count - gaps_.space % gaps_.count;
        cell_.stretch = gaps_.space / gaps_.count + isWider;
        cell_.width += cell_.stretch;
    }
}

bool RunWalker::isGapBehind(const TextCell& cell) const
{
    // Of several spaces in a row only the last is a gap, and a space that ends the range is none.
    // Double-byte characters count as well, except before a space.
    return (cell.byte == ' ' || cell.isPair()) && cell.next() < to_ && all_[size_t(cell.next())] != ' ';
}

int RunWalker::tabWidth() const
{
    const FieldRecord& field = text_.field();
    const int spacing = std::max<int>(field.tabSpacing, 0);
    if (!field.noWrap && (field.alignment == ALIGN_RIGHT || field.alignment == ALIGN_CENTER))
        return spacing / 2;
    if (spacing == 0)
        return 0;

    const int x = x_ - textLeft_;
    // The stop lies strictly beyond x, also left of the text: with spacing 40, x 40 goes to 80, x
    // -40 to 0 and x -41 to -40.
    const int stop = (x >= 0 ? x / spacing + 1 : (x + 1) / spacing) * spacing;
    const int reach = std::min(stop, textWidth_) - x;
    // What stands before the decimal point is taken off, so that the point lands on the stop: 40
    // to go and 25 of digits leave a tab of 15. Longer numbers still get one border unit.
    if (field.tabType == 1)
        return std::max(reach - widthBeforeDecimalPoint(), borderUnit());
    return stop <= textWidth_ ? reach : std::max(reach, borderUnit());
}

int RunWalker::widthBeforeDecimalPoint() const
{
    const char stops[] = {decimalCharacter(), '\t', '\r', '\n'};
    // The search begins behind the tab itself. When nothing is found, the result is the largest
    // size_t, which the minimum below turns into the end of the text.
    const size_t end = all_.find_first_of(std::string_view(stops, std::size(stops)), size_t(position_) + 1);
    // A copy walks ahead, so this walker keeps its place. Its range ends before the next tab, so
    // measuring it never comes back here.
    RunWalker ahead = *this;
    ahead.start(position_ + 1, int(std::min(end, all_.size())), 0);
    while (ahead.x() < textWidth_ && ahead.next()) {}
    return ahead.x();
}

}
