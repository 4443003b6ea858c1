// Where characters of the current text show, as scripts ask it: the text line at a point,
// and how many lie outside the field.

#include "base/text/inner/ranges.h"

#include "base/text/inner/caret.h"
#include "base/text/inner/linetable.h"
#include "base/value/chunks.h"
#include "base/value/stack.h"
#include "base/value/value.h"

#include <algorithm>

namespace text {

namespace {

int charactersIn(TextRange range) { return wwChunkCount(ChunkCharacter, range); }

std::vector<int32_t> bytesRightOfLines()
{
    if (scrollsSideways())
        return {wwTextLength() - wwLine(0).end};
    std::vector<int32_t> hidden;
    const int bottom = wwTextRect().bottom;
    int y = wwTextRect().top;
    for (int number = wwField().topLine; number < wwLineCount() && y < bottom; number++) {
        const TextLine line = wwLine(number);
        hidden.push_back(wwNextLineStart(number) - line.end + line.tooNarrow);
        y += line.height();
    }
    return hidden;
}

}

TextLinePlace wwTextLineOf(int position)
{
    const std::string_view before = wwTextOf({0, position});
    TextLinePlace place{1, 0};
    for (size_t end; (end = before.find("\r\n", size_t(place.start))) != before.npos;)
        place = {place.line + 1, int(end) + 2};
    return place;
}

ARG wwTextLineAtPoint(POINT point)
{
    const RECT area = wwTextRect();
    if (point.x < area.left || point.x > area.right || point.y < area.top || point.y > area.bottom)
        return uint32_t(-1);
    if (wwTextLength() == 0)
        return 0;
    const int line = wwLineAtY(point.y);
    const int position = line < wwLineCount() ? wwCharFromX(line, point.x, Boundary::Before).position : wwTextLength();
    const TextLinePlace place = wwTextLineOf(position);
    const int character = charactersIn({place.start, std::min(position + 1, wwTextLength())});
    return MAKELONG(place.line, std::max(character, 1));
}

int wwTextOverflow()
{
    if (scrollsSideways())
        return charactersIn({wwLine(0).end, wwTextLength()});
    int room = wwTextHeight();
    for (int number = wwField().topLine; number < wwLineCount(); number++)
        if ((room -= wwLine(number).height()) < 0)
            return charactersIn({wwLine(number).first, wwTextLength()});
    return 0;
}

int wwTextUnderflow() { return charactersIn({0, wwLine(wwField().topLine).first}); }

Result<VALUE> wwTextRightOverflow(ENVPACKET* packet)
{
    const std::vector<int32_t> hidden = bytesRightOfLines();
    VALUE list;
    const bool made = hidden.empty()
        ? VALUEnewSTACK(packet, &list, 0) && STACKpushOne(packet, list, emptyValue)
        : VALUEstackFromIntegerArray(packet, &list, hidden.data(), uint16_t(hidden.size()), sizeof(int32_t), 1);
    return made ? Result(list) : Status::NoMemory;
}

}
