// From points to characters and back, and the words and hotwords there.

#include "base/text/inner/caret.h"

#include "base/display/hit.h"
#include "base/store/stored.h"
#include "base/text/inner/walker.h"
#include "platform/text.h"

namespace text {

namespace {

constexpr std::string_view wordMarks = "\x01'^_`|~";
constexpr std::pair<uint8_t, uint8_t> upperDelimiters[] = {{129, 137}, {139, 139}, {141, 153}, {155, 155}, {157, 158},
                                                           {160, 161}, {182, 182}, {191, 191}, {215, 215}, {247, 247}};

bool isPairAt(int position) { return wwIsTrailByte(position + 1); }

}

CharPlace wwCharFromX(int line, int x, Boundary boundary)
{
    RunWalker walker;
    walker.startLine(line);
    while (walker.next()) {
        const TextCell& cell = walker.cell();
        // Of a double-byte character only the last quarter counts as its end.
        const int turn = boundary == Boundary::Before ? cell.width - 1 : cell.width * (cell.isPair() ? 3 : 2) / 4;
        if (cell.isLineBreak() || x <= cell.x + turn)
            return {cell.x, cell.position};
    }
    return {walker.x(), walker.position()};
}

int wwXOfChar(int line, int position)
{
    RunWalker walker;
    walker.startLine(line);
    while (walker.position() < position && walker.next()) {}
    return walker.x();
}

int wwCharLeftOf(int position, int distance)
{
    RunWalker walker;
    for (walker.start(0, position, 0); walker.next();) {}
    const int x = walker.x() - distance;
    for (walker.start(0, position, 0); walker.x() < x && walker.next();) {}
    return walker.position();
}

bool wwIsWordDelimiter(uint8_t byte)
{
    if (byte < 0x80)
        return !(byte >= '0' && byte <= '9') && !((byte | 0x20) >= 'a' && (byte | 0x20) <= 'z')
            && wordMarks.find(char(byte)) == wordMarks.npos;
    return IsDBCSLeadByte(byte) || std::ranges::any_of(upperDelimiters, [&](auto range) {
               return byte >= range.first && byte <= range.second;
           });
}

int wwWordStart(int position)
{
    const std::string_view all = wwText();
    if (position >= int(all.size())) {
        if (all.empty() || all.back() == '\n')
            return int(all.size());
        position = int(all.size()) - 1;
    }
    position = std::max(position, 0);
    if (wwIsTrailByte(position))
        return position - 1;
    if (wwIsWordDelimiter(all[position]))
        return position;
    while (position > 0 && !wwIsTrailByte(position - 1) && !wwIsWordDelimiter(all[position - 1]))
        position--;
    return position;
}

int wwWordEnd(int position)
{
    const std::string_view all = wwText();
    const int length = int(all.size());
    position = std::clamp(position, 0, length);
    if (position < length && wwIsWordDelimiter(all[position]))
        return isPairAt(position) ? position : position + 1;
    while (position < length && !wwIsWordDelimiter(all[position]))
        position++;
    return position;
}

}

int wwHitTestPoint(int x, int y, HITINFO* hit)
{
    using namespace text;
    if (!wwHasRuns() || wwEnsureLayout() != Status::Ok)
        return 0;
    const int line = wwField().singleLine ? 0 : wwLineAtY(y);
    if (line >= wwLineCount() || x < wwLineLeft(line) || x > wwXOfChar(line, wwLine(line).end))
        return 0;

    // On the right edge of the last character, that is still the one.
    const int position = std::min(wwCharFromX(line, x, Boundary::Before).position, wwLineTextEnd(line) - 1);
    const HotwordRecord* const hotword = wwRunHotword(wwFindRun(position).run());
    if (position < wwLine(line).first || !hotword || (hotword->disabled && !wwInEditState()))
        return 0;
    hit->objectClass = classOf(hotword);
    hit->objectId = hotword->id;
    hit->highlights = hotword->highlight;
    hit->inverted = hotword->pressed;
    hit->visible = wwField().visible;
    return 1;
}
