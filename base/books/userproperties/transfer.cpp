// User properties on their way to another object: directly, or through a transfer stream.
//
// In a stream: the count (16 bits); unless that is 0, the list as a counted block, then for
// each entry its name and its value's block as counted blocks, and huge data as one more.
// A stream may come from any program: of its list only the kinds are believed.

#include "base/books/inner/userproplist.h"

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/graphic.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "common/guards.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

using Bytes = std::vector<std::byte>;

// Any failure of the stream is reported as NoMemory, so a caller sees one status for all failed
// writes.
Status writeBlock(XFERSTREAM* stream, const void* bytes, size_t count)
{
    return XferWriteBlock(stream, bytes, uint32_t(count)) ? Status::Ok : Status::NoMemory;
}

// What the ids of a layer mean is known to its own book only.
void nameFromOutside(OP owner, StoredReference& reference)
{
    // Without a book for the owner's file there is nothing to resolve against, and the reference
    // stays as it was.
    const BookEntry* const book = BookFindByNumber(fileOfRecord(owner));
    if (!book)
        return;
    // This has to be noted before the next step overwrites the book. An empty book means that the
    // reference points into the owner's own book.
    const bool isOwnBook = reference.book.empty();
    reference.book = bookPathFrom(*book, reference.book);
    const OP layer = principalOf(owner);
    // Nearness makes sense only for a target in the same book, and for an owner whose principal is
    // a layer with ids of its own.
    if (!isOwnBook || !isLayer(layer))
        return;
    using enum StoredReference::Near;
    // For a page the other layer is its background. For a background it is the page in the store
    // context, but only if the context holds this very background; otherwise there is no other
    // layer to compare with.
    const auto background = classOf(layer) == ObjectClass::Page ? lockBackgroundOf(layer) : Status::NotFound;
    const OP other = background ? background->op() : layer == storeContext.background ? storeContext.page : nullptr;
    // The owner's own layer is tried first. A reference that matches neither layer keeps the near
    // value it came with.
    if (reference.isOn(classOf(layer), layerOf(layer).id))
        reference.near = OwnLayer;
    else if (other && reference.isOn(classOf(other), layerOf(other).id))
        reference.near = OtherLayer;
}

// The counterpart of nameFromOutside for a value that comes in. References already marked as near
// are left alone, because they are found through the layer and not through a book name.
void nameFromInside(const BookEntry* book, StoredReference& reference)
{
    if (book && reference.near == StoredReference::Near::Elsewhere)
        reference.book = bookNameIn(*book, reference.book);
}

// The values of system properties are passed on byte for byte; those of the others are searched
// for references. Writing, reading and editing in place all go through here, so the three treat
// the same names alike.
Bytes edited(std::string_view name, const Bytes& value, const EditReference& edit)
{
    return isSystemProperty(name) ? value : editReferences(value, edit);
}

// Writes in the order in which UserPropReadStream reads. A change to the sequence or the sizes
// here needs the same change there.
Result<void> write(XFERSTREAM* stream, OP owner, uint16_t list)
{
    TRY_SET(const auto entries, userPropEntries(owner, list));
    if (!XferWriteWord(stream, uint16_t(entries.size())))
        return Status::NoMemory;
    // The count of 0 is already written, and the reader stops at it too. Leaving here also keeps
    // the handle of a missing list from being followed.
    if (entries.empty())
        return {};
    const auto* const head = static_cast<const UserPropHead*>(ObjNearHandleToOP(owner, list));
    // The whole capacity goes out, not just the used entries, since readKinds demands a block
    // whose size fits the capacity in its head.
    TRY(writeBlock(stream, head, userPropListBytes(head->capacity)));
    for (const UserPropEntry& entry : entries) {
        TRY_SET(const std::string_view name, userPropName(owner, entry));
        // The closing zero is counted in, because readName refuses a name without it.
        TRY(writeBlock(stream, name.data(), name.size() + 1));
        TRY_SET(const auto block, userPropBlock(entry.kind, recordOfNearHandle(owner, entry.value)));
        // A copy is taken, as the length in it is changed below and the stored record must stay as
        // it is.
        Bytes head(block.begin(), block.end());
        TRY_SET(const Bytes stored, loadUserProp(owner, entry));
        Bytes value = edited(name, stored, [&](StoredReference& reference) { nameFromOutside(owner, reference); });
        if (entry.kind == UserPropKind::Huge) {
            // Editing may have changed the length of the data. readValue compares this size with
            // the block that follows, so it has to be that of the edited data.
            reinterpret_cast<UserPropHuge*>(head.data())->size = uint32_t(value.size());
        } else {
            // The length must fit in 16 bits. An edited value of 65540 bytes would be announced as
            // 4, so the stored value goes out instead, with its references unedited.
            if (value.size() > UINT16_MAX)
                value = stored;
            // The block is rebuilt as length and bytes: a value of 10 bytes becomes a block of 12
            // that starts with the number 10.
            storeNumber<uint16_t>(head.data(), uint16_t(value.size()));
            head.resize(sizeof(uint16_t));
            head.insert(head.end(), value.begin(), value.end());
        }
        TRY(writeBlock(stream, head.data(), head.size()));
        if (entry.kind == UserPropKind::Huge)
            TRY(writeBlock(stream, value.data(), value.size()));
    }
    return {};
}

// No memory is taken for more than the stream has left.
Result<Bytes> readBlock(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t count, XferReadLong(stream));
    // The count is compared with what is left rather than added to the position, where a count
    // near 4294967295 could wrap round and pass.
    if (count > stream->limit - stream->position)
        return Status::EndOfStream;
    Bytes bytes(count);
    XferRead(stream, bytes.data(), count);
    return bytes;
}

// Returns the kinds alone. The handles in the list belong to the writer's segment, and the hashes
// are worked out again from the names.
Result<std::vector<UserPropKind>> readKinds(XFERSTREAM* stream, uint16_t count)
{
    TRY_SET(const Bytes block, readBlock(stream));
    // The size is checked first, so that the head and all the entries counted lie within the block
    // before they are looked at.
    if (block.size() < userPropListBytes(count))
        return Status::EndOfStream;
    const auto* const head = reinterpret_cast<const UserPropHead*>(block.data());
    // The count in the head must agree with the one read before the list, and the capacity with
    // the size of the block.
    if (head->count != count || block.size() != userPropListBytes(head->capacity))
        return Status::EndOfStream;
    std::vector<UserPropKind> kinds;
    for (const UserPropEntry& entry : std::span(reinterpret_cast<const UserPropEntry*>(head + 1), count))
        kinds.push_back(entry.kind);
    return kinds;
}

Result<std::string> readName(XFERSTREAM* stream)
{
    TRY_SET(const Bytes block, readBlock(stream));
    // The first zero must also be the last byte, after at least one character. "ab" with its zero
    // passes; a name with a zero inside, with none at all, or of the zero alone is refused.
    if (block.size() < 2 || std::ranges::find(block, std::byte{}) != block.end() - 1)
        return Status::EndOfStream;
    return std::string(reinterpret_cast<const char*>(block.data()));
}

Result<Bytes> readValue(XFERSTREAM* stream, UserPropKind kind)
{
    constexpr size_t lengthBytes = sizeof(uint16_t);
    TRY_SET(Bytes block, readBlock(stream));
    // The size is tested before the length is loaded, so there are two bytes to load. A block of
    // 12 that starts with 10 yields 10 bytes; a block with a length and no bytes is refused.
    if (kind == UserPropKind::Near && block.size() > lengthBytes
        && loadNumber<uint16_t>(block.data()) == block.size() - lengthBytes)
        return Bytes(block.begin() + lengthBytes, block.end());
    // A near value whose length doesn't fit ends here as well, as does every kind other than the
    // two. The exact size makes the cast below valid.
    if (kind != UserPropKind::Huge || block.size() != sizeof(UserPropHuge))
        return Status::EndOfStream;
    TRY_SET(Bytes data, readBlock(stream));
    // Only the size in the head is used. Its id isn't, since the data gets a new place when it is
    // stored.
    if (data.empty() || data.size() != reinterpret_cast<const UserPropHuge*>(block.data())->size)
        return Status::EndOfStream;
    return data;
}

}

int UserPropWriteStream(XFERSTREAM* stream, OP owner, uint16_t list)
{
    STATUS status;
    // The result is turned into a status here; the caller sees just 1 for success or 0 for
    // failure.
    answer(&status, [&] { return write(stream, owner, list); });
    return status == Status::Ok;
}

// Builds a new list in the owner's segment and returns its handle. It isn't entered in the owner's
// record: that is left to the caller, who owns the list from then on.
Result<uint16_t> UserPropReadStream(XFERSTREAM* stream, OP owner)
{
    uint16_t list = noNearHandle;
    TRY_SET(const uint16_t count, XferReadWord(stream));
    if (count == 0)
        return list;
    TRY_SET(const auto kinds, readKinds(stream, count));
    // Each early return below deletes what has been stored so far. The list is captured by
    // reference, so the handle is the one that the last storeUserProp left.
    AtExit undo([&] { (void)UserPropDeleteAll(owner, list); });
    for (const UserPropKind kind : kinds) {
        // The name has to be read before the value, as they follow each other in the stream, and
        // the kind tells how many blocks the value takes.
        TRY_SET(const std::string name, readName(stream));
        TRY_SET(const Bytes given, readValue(stream, kind));
        const BookEntry* const book = BookFindByNumber(fileOfRecord(owner));
        const Bytes value = edited(name, given, [&](StoredReference& reference) { nameFromInside(book, reference); });
        TRY(storeUserProp(owner, list, name.c_str(), uint16_t(nameHash(name)), value));
    }
    // From here the list belongs to the caller, so nothing that can fail may come after this.
    undo.cancel();
    return list;
}

void editReferencesInUserProperties(OP owner, Stored<uint16_t>& list, const EditReference& edit)
{
    for (size_t i = 0;; i++) {
        // The entries are fetched anew in each round and the entry is copied, because storing a
        // changed value may move the list.
        const auto entries = userPropEntries(owner, list);
        if (!entries || i >= entries->size())
            return;
        const UserPropEntry entry = (*entries)[i];
        const auto stored = userPropName(owner, entry);
        const auto value = loadUserProp(owner, entry);
        // A property that can't be read is passed over, and the ones after it are still edited.
        if (!stored || !value)
            continue;
        // The view points into the owner's segment, so the name is copied before storeUserProp can
        // move anything there.
        const std::string name(*stored);
        if (const Bytes changed = edited(name, *value, edit); changed != *value) {
            // The list is a Stored field, so a plain copy of the handle goes into storeUserProp
            // and is written back afterwards.
            uint16_t handle = list;
            (void)storeUserProp(owner, handle, name.c_str(), entry.hash, changed);
            list = handle;
            touchQuietly(owner);
        }
    }
}

}
