// From what the utilities answer to the fields of a caller's record.

#include "thunk/inner/jobs.h"

#include "common/globalblock.h"
#include "util/scriptresults.h"

#include <cstring>

namespace thunk {
namespace {

constexpr std::string_view lineEnd = "\r\n";

int fillBuffer(F32Buffer& record, const std::string& text, size_t needed)
{
    record.wanted = record.wanted && needed <= record.size;
    record.size = uint32_t(needed);
    if (!record.wanted)
        return FILE_DONE;
    if (!InHeapBlock(record.buffer, text.size() + 1))
        return FILE_BAD_PARAMETER;
    std::memcpy(PtrOf(record.buffer), text.c_str(), text.size() + 1);
    return FILE_DONE;
}

}

int answerPath(F32Text& record, const std::string& path)
{
    const bool fits = path.size() <= MAX_PATH;
    record.text = fits ? path : "";
    return fits ? FILE_DONE : FILE_SMALL_BUFFER;
}

int answerText(F32Text& record, OSSTRING32 result)
{
    const auto [text, error] = takeResult(result);
    const int code = answerPath(record, text);
    return error ? error : code;
}

int answerLines(F32Text& record, OSSTRING32 result)
{
    const int code = answerText(record, result);
    if (!record.text.empty())
        record.text += lineEnd;
    return code;
}

int answerNumber(F32Number& record, int32_t numberOrCode)
{
    record.number = uint32_t(std::max(numberOrCode, 0));
    return numberOrCode < 0 ? numberOrCode : int{FILE_DONE};
}

int answerBuffer(F32Buffer& record, OSSTRING32 result)
{
    const auto [text, error] = takeResult(result);
    return error ? error : fillBuffer(record, text, text.size() + 1);
}

// Room is asked for a line end behind the last name too.
int answerList(F32List& record, OSSTRING32 result)
{
    const auto [text, error] = takeResult(result);
    if (error)
        return error;
    const auto found = uint16_t(text.empty() ? 0 : std::ranges::count(text, '\n') + 1);
    record.wanted = record.wanted && (record.count == 0 || found <= record.count);
    record.count = found;
    return fillBuffer(record, text, text.size() + (found ? lineEnd.size() : 0) + 1);
}

int answerBlock(HGLOBAL& block, OSSTRING32 result)
{
    auto [text, error] = takeResult(result);
    if (error)
        return error;
    text += lineEnd;
    if (block = GlobalAlloc(GHND, text.size() + 1); !block)
        return FILE_NO_MEMORY;
    std::memcpy(LockedGlobal(block).bytes().data(), text.data(), text.size());
    return FILE_DONE;
}

}
