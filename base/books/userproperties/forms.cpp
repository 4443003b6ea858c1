// Lists of user properties between the form of old books, where near offsets name their
// blocks, and the present one with near handles. The bytes are the same otherwise.

#include "base/books/inner/userproplist.h"

#include "base/model/blocks.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

// What differs between the two forms. Copying and freeing are written once against it, so one
// function converts in both directions.
struct Form {
    // The number that means no block. It differs between the forms, so it must be translated and
    // not copied.
    uint16_t none;
    OP (*find)(OP anyOfSegment, uint16_t block);
    Result<uint16_t> (*allocate)(OP anyOfSegment, size_t size);
    Result<int> (*free)(OP anyOfSegment, uint16_t block);
};

constexpr Form nearForm = {0, ObjNearToOP, newNearBlock, freeNearBlock};
constexpr Form handleForm = {noNearHandle, ObjNearHandleToOP, newHandleBlock, ObjFreeNearHandle};

std::span<std::byte> blockAt(OP owner, const Form& form, uint16_t block)
{
    const OP place = form.find(owner, block);
    return {static_cast<std::byte*>(place), storedBytesFrom(place)};
}

void freeBlock(OP owner, const Form& form, uint16_t block)
{
    const OP place = form.find(owner, block);
    // Nothing can be read there, so there is nothing to free.
    if (storedBytesFrom(place) == 0)
        return;
    // Old books have left other numbers in front of these blocks, and no class is to be asked.
    if (&form == &nearForm)
        ObjSetNearTag(place, uint16_t(ObjectClass::MemoryBlock));
    (void)form.free(owner, block);
}

// Frees the blocks only. For a huge value the block just names its data, and a converted copy
// names the same data, so releasing that here would take it from the other list.
void freeEntries(OP owner, const Form& form, std::span<const UserPropEntry> entries)
{
    for (const UserPropEntry& entry : entries) {
        freeBlock(owner, form, entry.value);
        freeBlock(owner, form, entry.name);
    }
}

void freeList(OP owner, const Form& form, uint16_t list)
{
    if (const auto entries = userPropEntriesIn(blockAt(owner, form, list))) {
        // The entries are copied first, since freeing their blocks may move the list that holds
        // them.
        freeEntries(owner, form, std::vector(entries->begin(), entries->end()));
        freeBlock(owner, form, list);
    }
}

Result<uint16_t> makeBlock(OP owner, const Form& form, std::span<const std::byte> from)
{
    // The bytes may lie in the same segment, where the allocation can move them, so they are taken
    // out before it.
    const std::vector bytes(from.begin(), from.end());
    TRY_SET(const uint16_t block, form.allocate(owner, bytes.size()));
    std::ranges::copy(bytes, static_cast<std::byte*>(form.find(owner, block)));
    return block;
}

Status copyEntry(OP owner, const Form& from, UserPropEntry original, const Form& to, UserPropEntry& copy)
{
    // Both numbers start as none, so when a later step fails the caller can free a half-made copy.
    copy = {original.kind, 0, to.none, to.none, original.hash};
    if (original.value != from.none) {
        // Only the bytes in use are copied: a near value of 5 bytes gives a block of 7, however
        // large the old block was.
        TRY_SET(const auto value, userPropBlock(original.kind, blockAt(owner, from, original.value)));
        TRY_SET(copy.value, makeBlock(owner, to, value));
    }
    if (original.name != from.none) {
        TRY_SET(const std::string_view name, storedText(from.find(owner, original.name)));
        // One byte more than the length, to take the closing NUL along.
        TRY_SET(copy.name, makeBlock(owner, to, std::as_bytes(std::span(name.data(), name.size() + 1))));
    }
    return Status::Ok;
}

// Leaves the original list as it is; the caller frees it in its own form. Everything new is freed
// again if a step fails.
Result<uint16_t> copyList(OP owner, const Form& from, uint16_t list, const Form& to)
{
    if (list == from.none)
        return to.none;
    TRY_SET(const auto stored, userPropEntriesIn(blockAt(owner, from, list)));
    // Head and entries are copied out before the first allocation, after which the pointers into
    // the list may be stale.
    const UserPropHead head = *static_cast<const UserPropHead*>(from.find(owner, list));
    const std::vector originals(stored.begin(), stored.end());

    // One entry for each place of the capacity, not only for those in use. With a capacity of 8
    // and a count of 3, five entries stay empty, and the new list has the same room to grow.
    std::vector copies(head.capacity, UserPropEntry{UserPropKind::Near, 0, to.none, to.none, {}});
    AtExit undo([&] { freeEntries(owner, to, copies); });
    for (size_t i = 0; i < originals.size(); i++)
        TRY(copyEntry(owner, from, originals[i], to, copies[i]));
    TRY_SET(const uint16_t made, to.allocate(owner, userPropListBytes(copies.size())));
    // From here on nothing can fail, and the blocks belong to the new list.
    undo.cancel();
    auto* const madeHead = static_cast<UserPropHead*>(to.find(owner, made));
    *madeHead = head;
    std::ranges::copy(copies, reinterpret_cast<UserPropEntry*>(madeHead + 1));
    return made;
}

}

Result<uint16_t> UserPropListToHandle(OP owner, uint16_t nearOffset)
{
    return copyList(owner, nearForm, nearOffset, handleForm);
}

Result<uint16_t> UserPropListToNear(OP owner, uint16_t list) { return copyList(owner, handleForm, list, nearForm); }

void UserPropListFree(OP owner, uint16_t nearOffset) { freeList(owner, nearForm, nearOffset); }

void UserPropListFreeHandle(OP owner, uint16_t list) { freeList(owner, handleForm, list); }

}
