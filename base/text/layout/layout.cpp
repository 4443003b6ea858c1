// Breaks a text into lines: all of it, or what an edit has changed.

#include "base/text/inner/caret.h"

#include "base/store/screen.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/walker.h"

#include <algorithm>

namespace base {
namespace {

// Builds the line table, either whole or by replacing the lines that an edit has changed.
// LineSource makes one line after the other, handing each to breakLine and working out where the
// next begins. layoutLines runs it to the end; relayoutEdit stops it as soon as it meets an old
// line again, and falls back to the full layout when the old table can't be used. Both finish in
// afterLayout, which marks the layout valid, corrects the scroll position and places the caret, so
// the new lines must be in the table by then.
int inWholePixels(int height)
{
    const int pixel = storeScreen.onePixelY;
    return (height + pixel / 2) / pixel * pixel;
}

// What all lines begin with. One that scrolls sideways doesn't change its height meanwhile.
TextLine emptyLine(const TextLines& text)
{
    // A sideways scrolling line takes the tallest of all runs, including those out of sight. The
    // default line ends a paragraph, which is cleared here because breakLine leaves the flag alone
    // when it takes nothing.
    TextLine line = text.defaultLineMetrics();
    LineMetrics metrics{line.ascent, line.descent};
    for (int run = 0; text.scrollsSideways() && run < text.runCount(); run++)
        if (const FONTENTRY* const font = GetFontEntry(text.fontSlot(text.runFormat(run).font)))
            metrics.include(metricsOf(*font, text.runGraphic(run)));
    line.ascent = metrics.ascent;
    line.descent = metrics.descent;
    line.endsParagraph = false;
    return line;
}

// Makes one line after the other, from the start of a paragraph.
class LineSource {
public:
    // The first line gets the first-line indent, so a start inside a paragraph would be indented
    // wrongly.
    LineSource(const TextLines& text, int first)
        : field_(text.field()),
          empty_(emptyLine(text)),
          left_(text.textRect().left),
          walker_(text),
          width_(text.textWidth()),
          next_(first)
    {
    }

    bool hasMore() const { return next_ >= 0 && walker_.status() == Status::Ok; }
    Status status() const { return walker_.status(); }
    int nextStart() const { return next_; }
    bool startsParagraph() const { return startsParagraph_; }

    TextLine take()
    {
        const int indent = startsParagraph_ ? field_.firstIndent : field_.leftIndent;
        TextLine line = empty_;
        line.first = next_;
        // A width of 3000 with a right indent of 100 and an indent of 200 leaves 2700.
        line.available = width_ - field_.rightIndent - indent;
        breakLine(walker_, line, left_ + indent);
        // Run metrics come in unrounded. With pixels of 15, 37 becomes 30 and 38 becomes 45.
        if (line.ascent != empty_.ascent || line.descent != empty_.descent) {
            line.ascent = inWholePixels(line.ascent);
            line.descent = inWholePixels(line.descent);
        }
        next_ = startBehind(line);
        // The last line ends a paragraph even without a line break, and so does every line that
        // doesn't wrap. lineAlignment and relayoutEdit rely on this.
        startsParagraph_ = line.endsParagraph |= field_.noWrap || next_ < 0;
        return line;
    }

private:
    int startBehind(const TextLine& line) const
    {
        const std::string_view all = walker_.text();
        // A line that took nothing ends the text; going on from the same place would never stop.
        if (field_.singleLine || line.end == line.first)
            return -1;
        // What doesn't fit is skipped: if "abcdef", CR LF, "xy" is cut at 3, the LF is at 7 and
        // the next line starts at 8.
        if (field_.noWrap && all[size_t(line.end) - 1] != '\n') {
            const size_t lineBreak = all.find('\n', size_t(line.end));
            return lineBreak == all.npos ? -1 : int(lineBreak) + 1;
        }
        // Behind a final LF comes one more, empty line, where the caret can stand. It starts at
        // the text's length and takes nothing, which ends the series.
        return size_t(line.end) < all.size() || all.back() == '\n' ? line.end : -1;
    }

    const FieldRecord& field_;
    const TextLine empty_;
    const int left_;
    RunWalker walker_;
    int width_, next_;
    bool startsParagraph_ = true;
};

// Compares positions as they are, so after an insertion the lines behind it count as different
// though their letters are the same.
bool looksTheSame(const TextLine& a, const TextLine& b)
{
    return a.first == b.first && a.end == b.end && a.used == b.used && a.ascent == b.ascent && a.descent == b.descent;
}

int heightOf(std::span<const TextLine> lines)
{
    int height = 0;
    for (const TextLine& line : lines)
        height += line.height();
    return height;
}

}

CurrentText::CurrentText(OP record, WithLayout layout) : TextLines(record)
{
    if (record_ && layout == WithLayout::Yes)
        status_ = ensureLayout();
}

bool CurrentText::isUpToDate() const
{
    return !record_->layoutStale && record_->layoutComplete && (lineTable() || text().empty());
}

void CurrentText::afterLayout(int caretLine)
{
    // The flags are set even when layoutLines stopped early, so a text with too many lines isn't
    // broken again at each ensureLayout.
    FieldRecord& field = *record_;
    field.layoutStale = false;
    field.layoutComplete = true;
    // A text that has got shorter fills the field, so that a reader who had scrolled down doesn't take it for empty.
    if (topLine() > lastTopLine())
        storeTopLine(topLineEndingWith(lastLine()));
    if (LINETABLE* const table = lineTable())
        table->paintedTop = -1;
    placeCaret(caretLine);
}

int CurrentText::firstVisible() const
{
    // A text that has become shorter than the scroll position starts from 0 again. A start on a
    // trail byte moves on by one, so that no character is cut in half.
    int first = scrollsSideways() ? line(0).first : 0;
    if (first > textLength())
        first = 0;
    return first + isTrailByte(first);
}

Status CurrentText::relayOutAll()
{
    const Status laidOut = layoutLines();
    damageAll();
    return laidOut;
}

TextLine TextLines::defaultLineMetrics() const
{
    const FieldRecord& field = *record_;
    TextLine line{
        .available = textWidth() - field.rightIndent - field.firstIndent, .descent = 1, .endsParagraph = true};
    if (const FONTENTRY* const font = GetFontEntry(fontSlot(defaultFont))) {
        // Spacing 0, 1 and 2 give one, one and a half and two times the height: an ascent of 200
        // becomes 300 at 1. Runs are measured against this as a minimum, so a run of 250 doesn't
        // raise that line.
        const int halves = 2 + std::min<int>(field.spacing, 2);
        line.ascent = inWholePixels(metricsOf(*font).ascent * halves / 2);
        line.descent = inWholePixels(metricsOf(*font).descent * halves / 2);
    }
    return line;
}

void StoredText::markLayoutStale()
{
    record_->layoutStale = true;
    record_->layoutComplete = false;
}

Status CurrentText::layoutLines()
{
    // The mark is read first, since freeing the table loses it.
    if (text().empty()) {
        // Only a mark needs a table: a combo box shows the focus by it.
        const bool selected = line(0).selected;
        ensureLineTable();  // in place of another page's, which is remembered
        freeLineTable(record_);
        if (selected)
            ensureLineTable().lines[0].selected = true;
        afterLayout(0);
        return Status::Ok;
    }

    keepLineBreaksWhole();
    LINETABLE& table = ensureLineTable();
    std::vector<TextLine> lines;
    LineSource source(*this, firstVisible());
    while (source.hasMore() && mayHaveMoreLines(*record_, lines.size()))
        lines.push_back(source.take());

    // Marks go by line number, not by text; those beyond the new last line are lost.
    for (size_t i = 0; i < std::min(lines.size(), table.lines.size()); i++)
        lines[i].selected = table.lines[i].selected;
    table.lines = std::move(lines);
    afterLayout(isFocusField() ? selection().caretLine : 0);
    // hasMore() is also false after a failure, so TooManyLines means the limit alone stopped it.
    return source.hasMore() ? Status::TooManyLines : source.status();
}

Status CurrentText::ensureLayout() { return isUpToDate() ? Status::Ok : layoutLines(); }

// From the start of its paragraph, since a word that is longer than a line reaches back over
// several, to the first line behind the edit that starts as it did before.
Status CurrentText::relayoutEdit(int position, int removed, int inserted)
{
    // Expects the text already changed and the table still as it was before the edit.
    keepLineBreaksWhole();
    if (!isUpToDate() || text().empty() || record_->singleLine)
        return relayOutAll();

    std::vector<TextLine>& lines = lineTable()->lines;
    const int touched = lineOfChar(position - 1), shift = inserted - removed;
    size_t first = size_t(touched);
    while (first > 0 && !lines[first - 1].endsParagraph)
        first--;

    std::vector<TextLine> fresh;
    LineSource source(*this, lines[first].first);
    // Old lines from here on are kept. With starts at 0, 10, 20 and 30 in one paragraph and 3
    // bytes inserted at 12, the second new line may end at 23, which is 20 shifted; then two lines
    // are replaced, and the rest become 23 and 33.
    size_t kept = first + 1;
    for (bool inStep = false; source.hasMore() && !inStep;) {
        fresh.push_back(source.take());
        const int next = source.nextStart();
        while (kept < lines.size() && (next < 0 || lines[kept].first + shift < next))
            kept++;
        // The start must lie behind the insertion, so that the old line began behind what was
        // removed. The paragraph state must agree too, since it decides that line's indent.
        inStep = next > position + inserted && kept < lines.size() && lines[kept].first + shift == next
            && lines[kept - 1].endsParagraph == source.startsParagraph();
    }
    if (source.status() != Status::Ok)
        return relayOutAll();

    // This span looks into the table, so everything that needs the old lines comes before the
    // erase below.
    const std::span<const TextLine> old(&lines[first], kept - first);
    const auto same = std::ranges::mismatch(old, fresh, looksTheSame).in1 - old.begin();
    // What lies above the field moves nothing.
    const size_t hidden = std::min(size_t(std::max(topLine() - int(first), 0)), old.size());
    // Equal counts are checked first; they also keep the second subspan within the new lines.
    const bool restStays =
        old.size() == fresh.size() && heightOf(old.subspan(hidden)) == heightOf(std::span(fresh).subspan(hidden));
    for (TextLine& line : std::span(lines).subspan(kept)) {
        line.first += shift;
        line.end += shift;
    }
    lines.insert(lines.erase(lines.begin() + ptrdiff_t(first), lines.begin() + ptrdiff_t(kept)), fresh.begin(),
                 fresh.end());

    const int before = topLine();
    // The caret's line is looked up in the new table, with the caret as it stands in the changed
    // text.
    afterLayout(isFocusField() ? lineOfChar(selection().caret) : 0);
    if (before != topLine())
        damageAll();
    // The touched line is redrawn even if it looks the same, as a letter may have given way to
    // another of equal width. If the rest has moved, the damage runs on to the end.
    damageLines(std::min(int(first + size_t(same)), touched), restStays ? int(first + fresh.size()) - 1 : mostLines);
    if (!restStays)
        damageScrollBar();
    return Status::Ok;
}

}
