// Points and rectangles to texts and back.

#include "ext/shared/pointtexts.h"

#include "ext/shared/lists.h"
#include "platform/input.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "util/scriptresults.h"

namespace {

std::vector<int32_t> numbersIn(std::string_view text)
{
    std::vector<int32_t> numbers;
    for (const std::string_view item : ext::partsOf(text, ",")) {
        // Bytes from 0x80 on are skipped like blanks.
        const auto start = std::ranges::find_if(item, [](char c) { return int8_t(c) > ' '; });
        if (start != item.end())
            numbers.push_back(IntegerOfText({start, item.end()}));
    }
    return numbers;
}

}

OSSTRING32 StringFromPoint(int x, int y) { return textResult(Format("%d,%d", x, y)); }

OSSTRING32 StringFromRect(int left, int top, int right, int bottom)
{
    return textResult(Format("%d,%d,%d,%d", left, top, right, bottom));
}

int PointFromString(POINT* point, const char* text)
{
    // A script that has linked this may give a block of its own that is too small.
    const HANDLE heap = GetProcessHeap();
    if (!point || orEmpty(text).empty() || (HeapValidate(heap, 0, point) && HeapSize(heap, 0, point) < sizeof *point))
        return 0;
    const std::vector<int32_t> numbers = numbersIn(text);
    if (numbers.size() != 2) {
        MessageBeep(1);
        MessageBeep(1);
        return 0;
    }
    *point = {numbers[0], numbers[1]};
    return 1;
}

int RectFromString(RECT* rect, const char* text)
{
    const std::vector<int32_t> numbers = numbersIn(orEmpty(text));
    if (numbers.size() != 4)
        return 0;
    *rect = {numbers[0], numbers[1], numbers[2], numbers[3]};
    return 1;
}
