// From points to characters and back, and the words and hotwords there.

#include "base/text/inner/caret.h"

#include "base/display/hit.h"
#include "base/model/engine.h"
#include "base/model/stored.h"
#include "base/text/inner/walker.h"
#include "platform/text.h"

namespace base {
namespace {

// Converts between pixels and byte positions by walking the cells of a line, and finds the words
// and hotwords there. charFromX and xOfChar work in opposite directions on the same walk.
// wordStart and wordEnd share wwIsWordDelimiter, which counts a lead byte as a delimiter, so that
// a double-byte character stands apart from the letters around it. wwHitTestPoint needs a valid
// layout before it can go from the point to a line, a character and its run.
constexpr std::string_view wordMarks = "\x01'^_`|~";
constexpr std::pair<uint8_t, uint8_t> upperDelimiters[] = {{129, 137}, {139, 139}, {141, 153}, {155, 155}, {157, 158},
                                                           {160, 161}, {182, 182}, {191, 191}, {215, 215}, {247, 247}};

}

CharPlace TextLines::charFromX(int line, int x, Boundary boundary) const
{
    RunWalker walker(*this);
    walker.startLine(line);
    while (walker.next()) {
        const TextCell& cell = walker.cell();
        // Of a double-byte character only the last quarter counts as its end.
        const int turn = boundary == Boundary::Before ? cell.width - 1 : cell.width * (cell.isPair() ? 3 : 2) / 4;
        // A cell at 100 that is 8 wide is answered up to 104, a double-byte one 16 wide up to 112.
        // A line break answers its own position, so the caret stays before it.
        if (cell.isLineBreak() || x <= cell.x + turn)
            return {cell.x, cell.position};
    }
    return {walker.x(), walker.position()};
}

int TextLines::xOfChar(int line, int position) const
{
    RunWalker walker(*this);
    walker.startLine(line);
    while (walker.position() < position && walker.next()) {}
    return walker.x();
}

int TextLines::charLeftOf(int position, int distance) const
{
    // The first walk measures the way to the position, the second stops at the first character at
    // or behind the wanted x. With characters 8 wide, position 10 and distance 20 give x 60, and
    // so position 8.
    RunWalker walker(*this);
    for (walker.start(0, position, 0); walker.next();) {}
    const int x = walker.x() - distance;
    for (walker.start(0, position, 0); walker.x() < x && walker.next();) {}
    return walker.position();
}

bool wwIsWordDelimiter(uint8_t byte)
{
    // Setting bit 0x20 lays A to Z over a to z, so one range covers both cases.
    if (byte < 0x80)
        return !(byte >= '0' && byte <= '9') && !((byte | 0x20) >= 'a' && (byte | 0x20) <= 'z')
            && wordMarks.find(char(byte)) == wordMarks.npos;
    return IsDBCSLeadByte(byte) || std::ranges::any_of(upperDelimiters, [&](auto range) {
               return byte >= range.first && byte <= range.second;
           });
}

int wordStart(const StoredText& text, int position)
{
    const std::string_view all = text.text();
    // Behind the last character the word before it still counts, unless a line break ends the
    // text.
    if (position >= int(all.size())) {
        if (all.empty() || all.back() == '\n')
            return int(all.size());
        position = int(all.size()) - 1;
    }
    position = std::max(position, 0);
    if (text.isTrailByte(position))
        return position - 1;
    if (wwIsWordDelimiter(all[position]))
        return position;
    // A trail byte can have the value of a letter, so it is asked about before the delimiter test.
    while (position > 0 && !text.isTrailByte(position - 1) && !wwIsWordDelimiter(all[position - 1]))
        position--;
    return position;
}

int wordEnd(const StoredText& text, int position)
{
    const std::string_view all = text.text();
    const int length = int(all.size());
    position = std::clamp(position, 0, length);
    // A lead byte gives back its own position, which equals wordStart there. wordAt in mouse.cpp
    // knows a double-byte character by that empty span.
    if (position < length && wwIsWordDelimiter(all[position]))
        return text.isTrailByte(position + 1) ? position : position + 1;
    while (position < length && !wwIsWordDelimiter(all[position]))
        position++;
    return position;
}

bool hasRuns(OP field) { return StoredText(field).hasRuns(); }

int wwHitTestPoint(OP field, int x, int y, HITINFO* hit)
{
    CurrentText text(field);
    if (!text.hasRuns() || text.ensureLayout() != Status::Ok)
        return 0;
    const int line = text.field().singleLine ? 0 : text.lineAtY(y);
    if (line >= text.lineCount() || x < text.lineLeft(line) || x > text.xOfChar(line, text.line(line).end))
        return 0;

    // On the right edge of the last character, that is still the one.
    const int position = std::min(text.charFromX(line, x, Boundary::Before).position, text.lineTextEnd(line) - 1);
    const HotwordRecord* const hotword = text.runHotword(text.findRun(position).run());
    // In an empty line the position falls before the line's start, and nothing is hit. A disabled
    // hotword can be hit in the edit state alone.
    if (position < text.line(line).first || !hotword || (hotword->disabled && !isInEditState()))
        return 0;
    hit->objectClass = classOf(hotword);
    hit->objectId = hotword->id;
    hit->highlights = hotword->highlight;
    hit->inverted = hotword->pressed;
    hit->visible = text.field().visible;
    return 1;
}

}
