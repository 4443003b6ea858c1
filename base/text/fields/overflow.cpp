// Where characters of a text show, as scripts ask it: the text line at a point,
// and how many lie outside the field.

#include "base/text/inner/ranges.h"

#include "base/text/inner/caret.h"
#include "base/value/chunks.h"
#include "base/value/stack.h"
#include "base/value/value.h"

#include <algorithm>

namespace base {
namespace {

// Ranges are in bytes but scripts are told characters, which may take two bytes, so lengths can't
// simply be subtracted.
int charactersIn(const StoredText& text, TextRange range) { return chunkCount(text, ChunkCharacter, range); }

// One number for each line that shows, from the top line down. The last may be visible only in
// part.
std::vector<int32_t> bytesRightOfLines(const TextLines& text)
{
    // A field that scrolls sideways has a single line, so one number tells it all.
    if (text.scrollsSideways())
        return {text.textLength() - text.line(0).end};
    std::vector<int32_t> hidden;
    const int bottom = text.textRect().bottom;
    int y = text.textRect().top;
    for (int number = text.topLine(); number < text.lineCount() && y < bottom; number++) {
        const TextLine line = text.line(number);
        // What lies between the end of the line and the start of the next. An end at 20 and a next
        // start at 25 give 5, and one more if the line is marked too narrow.
        hidden.push_back(text.nextLineStart(number) - line.end + line.tooNarrow);
        y += line.height();
    }
    return hidden;
}

}

TextLinePlace textLineOf(const StoredText& text, int position)
{
    const std::string_view before = textOf(text, {0, position});
    TextLinePlace place{1, 0};
    for (size_t end; (end = before.find("\r\n", size_t(place.start))) != before.npos;)
        place = {place.line + 1, int(end) + 2};
    return place;
}

ARG textLineAtPoint(const TextLines& text, POINT point)
{
    const RECT area = text.textRect();
    // The edges count as inside. Outside, the answer has all bits set, which differs from the 0
    // for an empty text.
    if (point.x < area.left || point.x > area.right || point.y < area.top || point.y > area.bottom)
        return uint32_t(-1);
    if (text.textLength() == 0)
        return 0;
    const int line = text.lineAtY(point.y);
    // A point below the last line counts as the end of the text.
    const int position =
        line < text.lineCount() ? text.charFromX(line, point.x, Boundary::Before).position : text.textLength();
    const TextLinePlace place = textLineOf(text, position);
    // One byte more, so that the character at the point is counted too. At the start of an empty
    // last line that still gives 0, which the maximum below raises to 1.
    const int character = charactersIn(text, {place.start, std::min(position + 1, text.textLength())});
    return MAKELONG(place.line, std::max(character, 1));
}

int textOverflow(const TextLines& text)
{
    if (text.scrollsSideways())
        return charactersIn(text, {text.line(0).end, text.textLength()});
    int room = text.textHeight();
    // Looks for the first line that doesn't fit entirely. With a height of 30 and lines of 12 the
    // room goes 18, 6, -6, so counting starts at the third line.
    for (int number = text.topLine(); number < text.lineCount(); number++)
        if ((room -= text.line(number).height()) < 0)
            return charactersIn(text, {text.line(number).first, text.textLength()});
    return 0;
}

// Lines scrolled off the top are the ones before the top line, so its first position ends the
// range.
int textUnderflow(const TextLines& text) { return charactersIn(text, {0, text.line(text.topLine()).first}); }

Result<VALUE> textRightOverflow(const TextLines& text, ENVPACKET* packet)
{
    const std::vector<int32_t> hidden = bytesRightOfLines(text);
    VALUE list;
    // With no line to tell of, the list still gets one item, an empty value.
    const bool made = hidden.empty()
        ? VALUEnewSTACK(packet, &list, 0) && STACKpushOne(packet, list, emptyValue)
        : VALUEstackFromIntegerArray(packet, &list, hidden.data(), uint16_t(hidden.size()), sizeof(int32_t), 1);
    return made ? Result(list) : Status::NoMemory;
}

}
