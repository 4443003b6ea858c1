// The characters of the current text. An empty text has no block for them.

#include "base/text/inner/blocks.h"

#include "base/text/inner/linetable.h"
#include "platform/text.h"

#include <cstring>

namespace text {

namespace {

constexpr int growth = 32;

TEXTDATA& dataOf(const TEXTBLOCK& block)
{
    return *static_cast<TEXTDATA*>(ObjNearHandleToOP(wwHolder(), block.characters));
}

Status makeRoom(TEXTBLOCK& block, int length)
{
    int capacity = length;
    if (block.characters == noNearHandle) {
        TRY_SET(block.characters, ask(ObjNewNearHandle, wwHolder(), plainBlock, textBlockSize(capacity)));
        dataOf(block).length = 0;
    } else if (length > dataOf(block).capacity || storedBytesFrom(&dataOf(block)) < sizeof(TEXTDATA) + length) {
        capacity = (length + growth - 1) / growth * growth;
        TRY(ask(ObjReallocNearHandle, wwHolder(), block.characters, textBlockSize(capacity)));
    } else {
        return Status::Ok;
    }
    dataOf(block).capacity = uint16_t(capacity);
    return Status::Ok;
}

// The lines of a list are other lines now. That of a combo box shows the focus, not a choice.
void noteChange()
{
    touch(wwHolder());
    if (isList(wwField()))
        forgetChosenLines();
}

}

Result<std::span<char>> charactersOf(const TEXTBLOCK* block)
{
    if (!block || block->characters == noNearHandle)
        return std::span<char>();
    TRY_SET(TEXTDATA* const data, storedByHandle<TEXTDATA>(block, block->characters));
    if (data->length > longestText + 1)
        return Status::Damaged;
    return storedBehind<char>(data, data->length);
}

std::string_view wwText()
{
    const auto characters = charactersOf(wwTextBlock());
    return characters ? std::string_view(characters->data(), characters->size()) : std::string_view();
}

uint8_t wwTextCharAt(int position)
{
    const std::string_view all = wwText();
    return size_t(position) < all.size() ? all[position] : 0;
}

// What is no lead byte ends a character, and those that look like one pair up from there.
bool wwIsTrailByte(int position)
{
    const std::string_view all = wwText();
    if (size_t(position) >= all.size())
        return false;
    int first = position;
    while (first > 0 && IsDBCSLeadByte(all[first - 1]))
        first--;
    return (position - first) % 2 == 1;
}

Status wwTextInsert(std::string_view bytes, int position)
{
    TRY_SET(const std::span<char> before, charactersOf(wwTextBlock()));
    if (bytes.empty())
        return Status::Ok;
    if (bytes.size() + before.size() > longestText)
        return Status::TextTooLong;
    const std::string copy(bytes);  // they may lie in the text itself
    const int length = int(before.size()), count = int(copy.size());
    position = std::clamp(position, 0, length);

    TRY_SET(TEXTBLOCK* const block, wwNewTextBlock());
    TRY(makeRoom(*block, length + count));
    TEXTDATA& data = dataOf(*block);
    char* const place = reinterpret_cast<char*>(&data + 1) + position;
    std::memmove(place + count, place, size_t(length - position));
    copy.copy(place, copy.size());
    data.length += count;
    noteChange();
    return Status::Ok;
}

void wwTextDelete(int count, int position)
{
    TEXTBLOCK* const block = wwTextBlock();
    const auto characters = charactersOf(block);
    if (!characters || size_t(position) >= characters->size() || count <= 0)
        return;
    const std::span<char> rest = characters->subspan(size_t(position));
    count = std::min(count, int(rest.size()));
    std::memmove(rest.data(), rest.data() + count, rest.size() - size_t(count));
    if ((dataOf(*block).length -= count) == 0)
        (void)ask(ObjFreeNearHandle, wwHolder(), std::exchange(block->characters, noNearHandle).get());
    noteChange();
}

}
