// Finding, reading, setting and deleting the user properties of a record.
//
// Blocks with near handles may move whenever another is allocated or freed, so entries
// are found again, by their index, after each such step. A set makes all that it needs
// before it changes the list.

#include "base/books/inner/userproplist.h"

#include "base/books/inner/scriptlist.h"
#include "base/model/answer.h"
#include "base/model/blocks.h"
#include "base/model/loaded.h"
#include "base/model/storedreferences.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

constexpr size_t lengthBytes = sizeof(uint16_t);
// 32768 - 2 = 32766, so that a value and the length in front of it fit into a block of 32768
// bytes.
constexpr size_t largestNearValue = 32768 - lengthBytes;

// What can't be freed is lost room, and no reason to keep what it belonged to.
void freeBlock(OP owner, uint16_t handle)
{
    if (handle != noNearHandle)
        (void)ObjFreeNearHandle(owner, handle);
}

// The id of huge data is stored in the value's block, so the data must go before the block does.
// The entry is passed as a copy because freeing may move the list. Its name is left to the caller.
void freeValue(OP owner, UserPropEntry entry)
{
    if (entry.kind == UserPropKind::Huge)
        if (const auto huge = storedByHandle<UserPropHuge>(owner, entry.value))
            (void)HugeFreeData(fileOfRecord(owner), (*huge)->id);
    freeBlock(owner, entry.value);
}

Result<UserPropEntry> makeNearValue(OP owner, std::span<const std::byte> value)
{
    // The value may be that of another property, which the allocation moves.
    const std::vector<std::byte> bytes(value.begin(), value.end());
    TRY_SET(const uint16_t handle, newHandleBlock(owner, lengthBytes + bytes.size()));
    // Looked up only after the allocation, and used before another one can move the block.
    auto* const block = static_cast<std::byte*>(ObjNearHandleToOP(owner, handle));
    storeNumber<uint16_t>(block, uint16_t(bytes.size()));
    std::ranges::copy(bytes, block + lengthBytes);
    // Name and hash are left for storeUserProp to fill in, which knows whether the entry is new.
    return UserPropEntry{UserPropKind::Near, 0, handle, {}, {}};
}

// Stores the bytes as huge data and makes a small near block with their first byte, size and id.
// The value mustn't be empty, since its first byte is read.
Result<UserPropEntry> makeHugeValue(OP owner, std::span<const std::byte> value)
{
    const ObjFile file = fileOfRecord(owner);
    UserPropHuge huge{uint8_t(value[0]), uint32_t(value.size()), {}};
    TRY_SET(huge.id, HugeNewData(file, huge.size));
    // Gives the data back when writing it or making the block fails.
    AtExit undo([&] { (void)HugeFreeData(file, huge.id); });
    TRY(HugePutData(file, huge.id, value.data(), huge.size));
    TRY_SET(const uint16_t handle, newHandleBlock(owner, sizeof huge));
    *static_cast<UserPropHuge*>(ObjNearHandleToOP(owner, handle)) = huge;
    undo.cancel();
    return UserPropEntry{UserPropKind::Huge, 0, handle, {}, {}};
}

// An entry without a name.
Result<UserPropEntry> makeValue(OP owner, std::span<const std::byte> value)
{
    // 32766 bytes still go into a near block, 32767 don't. A smaller value also becomes huge data
    // when no near block can be made for it.
    if (value.size() <= largestNearValue)
        if (const auto near = makeNearValue(owner, value))
            return near;
    return makeHugeValue(owner, value);
}

// Looks at no more of it than the name is long: thousands may share one of some megabytes.
bool isNamed(OP owner, const UserPropEntry& entry, std::string_view name)
{
    const std::span<std::byte> stored = recordOfNearHandle(owner, entry.name);
    // The NUL must stand exactly where the name ends, so "col" doesn't match a stored "color",
    // whose fourth byte is an o. Letters are then compared without regard to case.
    return stored.size() > name.size() && stored[name.size()] == std::byte{}
    && lstrcmpi({reinterpret_cast<const char*>(stored.data()), name.size()}, name) == 0;
}

// Null: there is none.
Result<UserPropEntry*> findEntry(OP owner, uint16_t list, std::string_view name, uint16_t hash)
{
    // The pointer returned leads into the list's block, so it holds only until the next allocation
    // or free.
    TRY_SET(const auto entries, userPropEntries(owner, list));
    // For some names the hash isn't reliable. Then each entry is compared by its name, whatever
    // hash it was stored with.
    const bool anyHash = !HashTellsName(name);
    for (UserPropEntry& entry : entries) {
        if ((entry.hash == hash || anyHash) && isNamed(owner, entry, name))
            return &entry;
    }
    return nullptr;
}

UserPropHead& headOf(OP owner, uint16_t list) { return *static_cast<UserPropHead*>(ObjNearHandleToOP(owner, list)); }

// Of a list that has been looked at.
UserPropEntry& entryAt(OP owner, uint16_t list, size_t index)
{
    // The entries follow the head directly. An index equal to the count is allowed as the place
    // for a new entry or as an end.
    return reinterpret_cast<UserPropEntry*>(&headOf(owner, list) + 1)[index];
}

// Makes sure that one more entry fits. It may create the list and so change the handle, which the
// caller has to keep, and it may move the list, so earlier pointers into it are stale.
Status ensureRoom(OP owner, uint16_t& list)
{
    if (list == noNearHandle) {
        TRY_SET(list, newHandleBlock(owner, userPropListBytes(UserPropHead::growth)));
        headOf(owner, list).capacity = UserPropHead::growth;
    } else if (const UserPropHead head = headOf(owner, list); head.count == head.capacity) {
        const size_t capacity = head.capacity + UserPropHead::growth;
        // Refused before the block is enlarged, so a full list stays usable as it was.
        if (capacity >= UserPropHead::capacityLimit)
            return Status::TooLarge;
        TRY(ObjReallocNearHandle(owner, list, userPropListBytes(capacity)));
        headOf(owner, list).capacity = uint16_t(capacity);
    }
    return Status::Ok;
}

// Whether there was one.
Result<bool> remove(OP owner, uint16_t list, const USERPROPREQ& request)
{
    TRY_SET(UserPropEntry* const entry, findEntry(owner, list, request.name, request.hash));
    if (!entry)
        return false;
    // Copied before the entries behind it slide over it.
    const UserPropEntry gone = *entry;
    UserPropHead& head = headOf(owner, list);
    // Closes the gap and keeps the order: with five entries and the second removed, the third to
    // fifth move down by one and the count becomes 4. This is finished before anything is freed,
    // because freeing may move the list.
    std::copy(entry + 1, &entryAt(owner, list, head.count), entry);
    --head.count;
    freeValue(owner, gone);
    freeBlock(owner, gone.name);
    return true;
}

const BookEntry* holderOf(OP owner) { return BookFindByNumber(fileOfRecord(owner)); }

VALUE loadValue(ENVPACKET* packet, OP owner, std::span<const std::byte> stream)
{
    // Loading a value may need to know its book, which is set for the length of this call only.
    const Replaced holder(bookOfStoredValues, holderOf(owner));
    return VALUEloadFromStream(packet, stream);
}

// In the form of a stored string: its kind, its length, the text and a NUL.
Result<std::vector<std::byte>> streamOfText(std::span<const std::byte> buffer)
{
    if (lengthBytes + buffer.size() > largestNearValue)
        return Status::BufferTooSmall;
    // The buffer begins with two bytes of length, which are skipped. The text ends at the first
    // NUL or at the end of the buffer, and min keeps a buffer shorter than two bytes from being
    // overrun.
    const auto room = buffer.subspan(std::min(buffer.size(), lengthBytes));
    const std::span text(room.begin(), std::ranges::find(room, std::byte{}));
    // For "abc" that is 2 + 2 + 3 + 1 = 8 bytes. The vector starts as zeros, so the closing NUL is
    // already there.
    std::vector<std::byte> stream(2 * lengthBytes + text.size() + 1);
    storeNumber<uint16_t>(&stream[0], KindString);
    storeNumber<uint16_t>(&stream[lengthBytes], uint16_t(text.size()));
    std::ranges::copy(text, &stream[2 * lengthBytes]);
    return stream;
}

// No bytes: there is nothing to keep.
Result<std::vector<std::byte>> streamOf(OP owner, const USERPROPREQ& request)
{
    const Replaced holder(bookOfStoredValues, holderOf(owner));
    // No value but a buffer: the caller has given the text itself.
    if (request.value == noValue && request.data)
        return streamOfText({static_cast<const std::byte*>(request.data), request.length});
    std::vector<std::byte> stream;
    if (request.value == emptyValue || request.value == noValue)
        return stream;
    stream.resize(VALUEstreamSize(request.packet, request.value));
    // A size of 0 for a string with characters means that it couldn't be streamed. It has to fail
    // here, for set takes an empty stream as a wish to delete the property.
    const bool isTooLong = stream.empty() && isString(request.value) && !textOf(request.packet, request.value).empty();
    if (isTooLong || (!stream.empty() && !VALUEstoreToStream(request.packet, request.value, stream)))
        return Status::Failed;
    return stream;
}

// Whether that has changed the list.
Result<bool> set(OP owner, uint16_t& list, const USERPROPREQ& request)
{
    if (!request.name || !*request.name)
        return Status::BadValue;
    // Declared out here because value points into it until storeUserProp is done.
    std::vector<std::byte> stream;
    std::span value(static_cast<const std::byte*>(request.data), request.data ? request.length : 0);
    if (request.mode != USERPROPREQ::Mode::Bytes) {
        TRY_SET(stream, streamOf(owner, request));
        value = stream;
    }
    if (value.empty())
        return remove(owner, list, request);
    TRY(storeUserProp(owner, list, request.name, request.hash, value));
    return true;
}

// The value without the length in front of it, in place and not copied. For entries that aren't
// huge; unknown kinds end as Damaged in userPropBlock.
Result<std::span<std::byte>> nearBytes(OP owner, const UserPropEntry& entry)
{
    TRY_SET(const auto block, userPropBlock(entry.kind, recordOfNearHandle(owner, entry.value)));
    return block.subspan(lengthBytes);
}

Result<uint32_t> lengthOf(OP owner, const UserPropEntry& entry)
{
    if (entry.kind != UserPropKind::Huge) {
        TRY_SET(const auto bytes, nearBytes(owner, entry));
        return uint32_t(bytes.size());
    }
    TRY_SET(const auto* const huge, storedByHandle<UserPropHuge>(owner, entry.value));
    // Called without a buffer, to learn how many bytes are stored. Fewer than the block claims
    // means damage; more is accepted, and the block's size counts.
    TRY_SET(const uint32_t stored, ask(HugeGetData, fileOfRecord(owner), huge->id, nullptr, 0));
    if (stored < huge->size)
        return Status::Damaged;
    return huge->size.get();
}

// The buffer has the value's length.
Status readInto(std::span<std::byte> buffer, OP owner, const UserPropEntry& entry)
{
    if (entry.kind == UserPropKind::Huge) {
        TRY_SET(const auto* const huge, storedByHandle<UserPropHuge>(owner, entry.value));
        return ask(HugeGetData, fileOfRecord(owner), huge->id, buffer.data(), uint32_t(buffer.size())).status();
    }
    TRY_SET(const auto bytes, nearBytes(owner, entry));
    std::ranges::copy(bytes, buffer.begin());
    return Status::Ok;
}

Answer listNames(ENVPACKET* packet, OP owner, uint16_t list)
{
    const auto entries = userPropEntries(owner, list);
    if (!entries)
        return {emptyValue, entries.status()};
    std::vector<ListItem> names;
    // An entry whose name can't be read is passed over, so one damaged name doesn't hide the
    // others.
    for (const UserPropEntry& entry : *entries)
        if (const auto name = userPropName(owner, entry); name && !isSystemProperty(*name))
            names.emplace_back(name->data());
    return names.empty() ? emptyValue : makeList(packet, names);
}

// False: the call-back wants no more.
Result<bool> tellText(ENVPACKET* packet, OP owner, UserPropEntry entry, UserPropTextCallback callback, void* user)
{
    if (entry.kind != UserPropKind::Near || entry.value == noNearHandle || entry.name == noNearHandle)
        return true;
    TRY_SET(const std::string_view stored, userPropName(owner, entry));
    // Loading the value may move the block that holds the name, so the name is copied.
    const std::string name(stored);
    if (isSystemProperty(name))
        return true;
    TRY_SET(const auto stream, loadUserProp(owner, entry));
    const VALUE value = loadValue(packet, owner, stream);
    if (value == noValue || value == emptyValue)
        return true;
    const AtExit freeValue([&] { VALUEfree(packet, value); });
    VALUE text;
    // The guard lasts for the whole if, so a value that can't be converted raises no error for the
    // user.
    if (const ErrorsOff quiet; kindOf(value) == KindArray || !VALUEtoSTRING(packet, &text, value))
        return true;
    const std::string characters(textOf(packet, text));
    // The conversion may hand back the value itself, which the guard above frees already; freeing
    // it here too would free it twice.
    if (text != value)
        VALUEfree(packet, text);
    TRY_SET(const int goOn, ask(callback, name.c_str(), characters.c_str(), uint32_t(characters.size()), user));
    return goOn != 0;
}

}

Result<std::span<UserPropEntry>> userPropEntriesIn(std::span<std::byte> list)
{
    auto* const head = reinterpret_cast<UserPropHead*>(list.data());
    // The order matters: the head is read only once the block is large enough for it, then the
    // capacity must fit into the block, and last the count into the capacity. A count of 9 with a
    // capacity of 8 is damage.
    if (list.size() < sizeof *head || list.size() < userPropListBytes(head->capacity) || head->count > head->capacity)
        return Status::Damaged;
    return std::span(reinterpret_cast<UserPropEntry*>(head + 1), head->count);
}

Result<std::span<UserPropEntry>> userPropEntries(OP owner, uint16_t list)
{
    return list == noNearHandle ? std::span<UserPropEntry>() : userPropEntriesIn(recordOfNearHandle(owner, list));
}

Result<std::string_view> userPropName(OP owner, const UserPropEntry& entry)
{
    // An entry without a name block has an empty name, which is no error. A block without a NUL is
    // damaged, so a name that is returned can also be used as a C string.
    const auto block = recordOfNearHandle(owner, entry.name);
    if (!block.data())
        return std::string_view("");
    const std::string_view text(reinterpret_cast<const char*>(block.data()), block.size());
    const size_t length = text.find('\0');
    if (length == text.npos)
        return Status::Damaged;
    return text.substr(0, length);
}

// Cuts a block down to the bytes in use, the length included: a near block of 20 bytes whose
// length says 5 gives the first 7.
Result<std::span<std::byte>> userPropBlock(UserPropKind kind, std::span<std::byte> block)
{
    size_t size = kind == UserPropKind::Huge ? sizeof(UserPropHuge) : lengthBytes;
    // The length is read only when its two bytes are there; a shorter block fails in the next
    // test.
    if (kind == UserPropKind::Near && size <= block.size())
        size += loadNumber<uint16_t>(block.data());
    if (kind > UserPropKind::Huge || size > block.size())
        return Status::Damaged;
    return block.first(size);
}

// Always a copy, which stays valid when the blocks of the record move.
Result<std::vector<std::byte>> loadUserProp(OP owner, const UserPropEntry& entry)
{
    if (entry.kind != UserPropKind::Huge) {
        TRY_SET(const auto bytes, nearBytes(owner, entry));
        return std::vector(bytes.begin(), bytes.end());
    }
    TRY_SET(const uint32_t length, lengthOf(owner, entry));
    std::vector<std::byte> bytes(length);
    TRY(readInto(bytes, owner, entry));
    return bytes;
}

// Takes one of three ways: overwrites a near value of the same length, gives an existing entry a
// new value block, or appends a new entry. The list's handle may change, so the caller must store
// it afterwards.
Status storeUserProp(OP owner, uint16_t& list, const char* name, uint16_t hash, std::span<const std::byte> value)
{
    TRY_SET(UserPropEntry * entry, findEntry(owner, list, name, hash));
    // Most values are as long as the one before.
    if (const auto old = entry && entry->kind == UserPropKind::Near ? nearBytes(owner, *entry) : Status::NotFound;
        old && old->size() == value.size()) {
        // The new bytes may overlap the old ones when a property is set from its own value, which
        // memcpy wouldn't allow.
        std::memmove(old->data(), value.data(), value.size());
        return Status::Ok;
    }
    TRY_SET(UserPropEntry made, makeValue(owner, value));
    if (entry) {
        // Making the value may have moved the list, so the earlier pointer can't be used any more.
        TRY_SET(entry, findEntry(owner, list, name, hash));
        const UserPropEntry old = *entry;
        entry->kind = made.kind;
        entry->value = made.value;
        // Freed last, when the entry already names the new value.
        freeValue(owner, old);
        return Status::Ok;
    }

    // If making the name fails, undo runs with this number, and freeBlock passes over it.
    made.name = noNearHandle;
    made.hash = hash;
    AtExit undo([&] {
        freeValue(owner, made);
        freeBlock(owner, made.name);
    });
    TRY_SET(made.name, ObjSetIndexedString(owner, noNearHandle, name));
    // The last step that can fail, so the list isn't changed for an entry that would then be
    // undone.
    TRY(ensureRoom(owner, list));
    undo.cancel();
    // Looked up after ensureRoom, which may have made or moved the list.
    UserPropHead& head = headOf(owner, list);
    entryAt(owner, list, head.count) = made;
    ++head.count;
    return Status::Ok;
}

// The property decides what first points to: the packet for the list of names, a name for the
// size, and a whole request for anything else.
Answer answerUserPropertyGet(OP owner, uint16_t list, Property property, ARG first)
{
    if (property == Property::UserProperties)
        return listNames(pointerIn<ENVPACKET>(first), owner, list);
    if (property == Property::UserPropertySize)
        return UserPropGetSize(owner, list, pointerIn<const char>(first));
    return UserPropGet(owner, list, pointerIn<USERPROPREQ>(first));
}

Result<void> changeUserProperty(OP owner, Stored<uint16_t>& list, const USERPROPREQ& request)
{
    // The record's field is written only after success. The record is touched only when the list
    // has changed, so deleting a property that isn't there leaves it untouched.
    uint16_t handle = list;
    TRY_SET(const bool hasChanged, set(owner, handle, request));
    list = handle;
    if (hasChanged)
        touch(owner);
    return {};
}

// A missing property is no error: it gives emptyValue, no data and a length of 0, and still
// returns 1.
Result<int> UserPropGet(OP owner, uint16_t list, USERPROPREQ* request)
{
    TRY_SET(const UserPropEntry* const found,
            findEntry(owner, list, request->name ? request->name : "", request->hash));
    if (!found) {
        request->value = emptyValue;
        request->data = nullptr;
        request->length = 0;
        return 1;
    }
    const UserPropEntry entry = *found;
    if (request->mode == USERPROPREQ::Mode::Value) {
        if (entry.kind == UserPropKind::Near) {
            TRY_SET(const auto bytes, nearBytes(owner, entry));
            // Numbers are recognized in their stored bytes and answered without loading a stream.
            // The request keeps where the number lies, which is what changeNumber later writes to.
            request->number = StoredNumber::in(bytes);
        }
        if (request->number.isThere()) {
            request->value = request->number.value();
            return 1;
        }
        // A copy: making the value may take the memory of the page.
        TRY_SET(const auto stream, loadUserProp(owner, entry));
        request->value = loadValue(request->packet, owner, stream);
        return 1;
    }
    TRY_SET(const uint32_t length, lengthOf(owner, entry));
    // The request gets the true length in either case, and its former one is compared. With room
    // for 10 bytes and a value of 25, the caller finds 25 next to BufferTooSmall and can ask
    // again.
    if (length > std::exchange(request->length, length))
        return Status::BufferTooSmall;
    if (request->data)
        TRY(readInto({static_cast<std::byte*>(request->data), length}, owner, entry));
    return 1;
}

// The bytes are those of the record, not a copy, so they hold only until its blocks next move. A
// missing property, a huge one and a damaged one all give an empty span.
std::span<std::byte> UserPropGetText(OP owner, uint16_t list, const char* name)
{
    const auto entry = findEntry(owner, list, name, uint16_t(nameHash(name)));
    if (!entry || !*entry || (*entry)->kind != UserPropKind::Near)
        return {};
    const auto bytes = nearBytes(owner, **entry);
    return bytes ? *bytes : std::span<std::byte>();
}

// Writes the new number over the old one without a search or an allocation. The number must come
// from a UserPropGet after which no block of the record has moved.
void changeNumber(const StoredNumber& number, VALUE value)
{
    storeNumber<uint32_t>(number.stored + StoredNumber::kindBytes, value.word);
    const Replaced kind(bookChanges.onlyValues, true);
    // The stored number begins after the length, so two bytes back is the start of its block.
    touch(number.stored - lengthBytes);
}

Result<uint32_t> UserPropGetSize(OP owner, uint16_t list, const char* name)
{
    auto request = USERPROPREQ::ofBytes(name ? name : "", nullptr, 0);
    // Asked with no room at all, so BufferTooSmall is the usual outcome for a value with bytes and
    // has left its length in the request. A missing property has size 0.
    if (const auto got = UserPropGet(owner, list, &request); !got && got.status() != Status::BufferTooSmall)
        return Status::NotFound;
    return request.length;
}

Result<void> UserPropDeleteAll(OP owner, uint16_t list)
{
    TRY_SET(const auto entries, userPropEntries(owner, list));
    // Copied, for the list moves meanwhile, and in a damaged book it may be one of its values.
    for (const UserPropEntry& entry : std::vector(entries.begin(), entries.end())) {
        // Unlike the freeing in forms.cpp this also releases huge data, for here no other list
        // names it.
        freeValue(owner, entry);
        freeBlock(owner, entry.name);
    }
    freeBlock(owner, list);
    return {};
}

Result<int> UserPropEnumText(ENVPACKET* packet, OP owner, uint16_t list, UserPropTextCallback callback, void* user)
{
    if (!packet)
        return 0;
    for (size_t i = 0;; i++) {
        // The list is looked up in each round, since the call-back and the loading of values may
        // move or change it. If the call-back deletes the current entry, the next one slides into
        // its place and is passed over.
        TRY_SET(const auto entries, userPropEntries(owner, list));
        if (i >= entries.size())
            return 1;
        TRY_SET(const bool goOn, tellText(packet, owner, entries[i], callback, user));
        // 0 tells the caller that the call-back has stopped early, 1 that the end was reached.
        if (!goOn)
            return 0;
    }
}

}
