// The characters of a text. An empty text has no block for them.

#include "base/text/inner/blocks.h"

#include "base/model/blocks.h"
#include "base/text/inner/linetable.h"
#include "platform/text.h"

#include <cstring>

namespace base {
namespace {

constexpr int growth = 32;

}

TEXTDATA& StoredText::dataOf(const TEXTBLOCK& block) const
{
    return *static_cast<TEXTDATA*>(ObjNearHandleToOP(holder_, block.characters));
}

Status StoredText::makeRoom(TEXTBLOCK& block, int length)
{
    int capacity = length;
    if (block.characters == noNearHandle) {
        TRY_SET(block.characters, newHandleBlock(holder_, textBlockSize(capacity)));
        dataOf(block).length = 0;
    } else if (length > dataOf(block).capacity || storedBytesFrom(&dataOf(block)) < sizeof(TEXTDATA) + length) {
        capacity = (length + growth - 1) / growth * growth;
        TRY(ObjReallocNearHandle(holder_, block.characters, textBlockSize(capacity)));
    } else {
        return Status::Ok;
    }
    dataOf(block).capacity = uint16_t(capacity);
    return Status::Ok;
}

// The lines of a list are other lines now. That of a combo box shows the focus, not a choice.
void StoredText::noteChange()
{
    touch(holder_);
    if (isList(*record_))
        forgetChosenLines(*record_, holder_);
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

std::string_view StoredText::text() const
{
    const auto characters = charactersOf(textBlock());
    return characters ? std::string_view(characters->data(), characters->size()) : std::string_view();
}

uint8_t StoredText::textCharAt(int position) const
{
    const std::string_view all = text();
    return size_t(position) < all.size() ? all[position] : 0;
}

// What is no lead byte ends a character, and those that look like one pair up from there.
bool StoredText::isTrailByte(int position) const
{
    const std::string_view all = text();
    if (size_t(position) >= all.size())
        return false;
    int first = position;
    while (first > 0 && IsDBCSLeadByte(all[first - 1]))
        first--;
    return (position - first) % 2 == 1;
}

Status StoredText::textInsert(std::string_view bytes, int position)
{
    TRY_SET(const std::span<char> before, charactersOf(textBlock()));
    if (bytes.empty())
        return Status::Ok;
    if (bytes.size() + before.size() > longestText)
        return Status::TextTooLong;
    const std::string copy(bytes);  // they may lie in the text itself
    const int length = int(before.size()), count = int(copy.size());
    position = std::clamp(position, 0, length);

    TRY_SET(TEXTBLOCK* const block, newTextBlock());
    TRY(makeRoom(*block, length + count));
    TEXTDATA& data = dataOf(*block);
    char* const place = reinterpret_cast<char*>(&data + 1) + position;
    std::memmove(place + count, place, size_t(length - position));
    copy.copy(place, copy.size());
    data.length += count;
    noteChange();
    return Status::Ok;
}

void StoredText::textDelete(int count, int position)
{
    TEXTBLOCK* const block = textBlock();
    const auto characters = charactersOf(block);
    if (!characters || size_t(position) >= characters->size() || count <= 0)
        return;
    const std::span<char> rest = characters->subspan(size_t(position));
    count = std::min(count, int(rest.size()));
    std::memmove(rest.data(), rest.data() + count, rest.size() - size_t(count));
    // The block keeps its size, and goes into the file as it is.
    char* const behind = rest.data() + rest.size() - count;
    std::memset(behind, 0, storedBytesFrom(behind));
    if ((dataOf(*block).length -= count) == 0)
        (void)ObjFreeNearHandle(holder_, std::exchange(block->characters, noNearHandle).get());
    noteChange();
}

}
