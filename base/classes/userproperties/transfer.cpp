// User properties on their way to another object: directly, or through a transfer stream.
//
// In a stream: the count (16 bits); unless that is 0, the list as a counted block, then for
// each entry its name and its value's block as counted blocks, and huge data as one more.
// A stream may come from any program: of its list only the kinds are believed.

#include "base/classes/inner/userproplist.h"

#include "base/graphics/graphic.h"
#include "base/graphics/transfer.h"
#include "base/store/classes.h"
#include "common/guards.h"

#include <algorithm>

using namespace classes;

namespace {

using Bytes = std::vector<std::byte>;

Status writeBlock(XFERSTREAM* stream, const void* bytes, size_t count)
{
    return XferWriteBlock(stream, bytes, uint32_t(count)) ? Status::Ok : Status::NoMemory;
}

Result<void> write(XFERSTREAM* stream, OP owner, uint16_t list)
{
    TRY_SET(const auto entries, userPropEntries(owner, list));
    if (!XferWriteWord(stream, uint16_t(entries.size())))
        return Status::NoMemory;
    if (entries.empty())
        return {};
    const auto* const head = static_cast<const UserPropHead*>(ObjNearHandleToOP(owner, list));
    TRY(writeBlock(stream, head, userPropListBytes(head->capacity)));
    for (const UserPropEntry& entry : entries) {
        TRY_SET(const std::string_view name, userPropName(owner, entry));
        TRY(writeBlock(stream, name.data(), name.size() + 1));
        TRY_SET(const auto block, userPropBlock(entry.kind, ObjNearHandleToOP(owner, entry.value)));
        TRY(writeBlock(stream, block.data(), block.size()));
        if (entry.kind == UserPropKind::Huge) {
            TRY_SET(const Bytes data, loadUserProp(owner, entry));
            TRY(writeBlock(stream, data.data(), data.size()));
        }
    }
    return {};
}

// No memory is taken for more than the stream has left.
Result<Bytes> readBlock(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t count, ask(XferReadLong, stream));
    if (count > stream->limit - stream->position)
        return Status::EndOfStream;
    Bytes bytes(count);
    XferRead(stream, bytes.data(), count);
    return bytes;
}

Result<std::vector<UserPropKind>> readKinds(XFERSTREAM* stream, uint16_t count)
{
    TRY_SET(const Bytes block, readBlock(stream));
    if (block.size() < userPropListBytes(count))
        return Status::EndOfStream;
    const auto* const head = reinterpret_cast<const UserPropHead*>(block.data());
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
    if (block.size() < 2 || std::ranges::find(block, std::byte{}) != block.end() - 1)
        return Status::EndOfStream;
    return std::string(reinterpret_cast<const char*>(block.data()));
}

Result<Bytes> readValue(XFERSTREAM* stream, UserPropKind kind)
{
    constexpr size_t lengthBytes = sizeof(uint16_t);
    TRY_SET(Bytes block, readBlock(stream));
    if (kind == UserPropKind::Near && block.size() > lengthBytes
        && loadNumber<uint16_t>(block.data()) == block.size() - lengthBytes)
        return Bytes(block.begin() + lengthBytes, block.end());
    if (kind != UserPropKind::Huge || block.size() != sizeof(UserPropHuge))
        return Status::EndOfStream;
    TRY_SET(Bytes data, readBlock(stream));
    if (data.empty() || data.size() != reinterpret_cast<const UserPropHuge*>(block.data())->size)
        return Status::EndOfStream;
    return data;
}

Result<uint16_t> read(XFERSTREAM* stream, OP owner)
{
    uint16_t list = noNearHandle;
    TRY_SET(const uint16_t count, ask(XferReadWord, stream));
    if (count == 0)
        return list;
    TRY_SET(const auto kinds, readKinds(stream, count));
    AtExit undo([&] { (void)ask(UserPropDeleteAll, owner, list); });
    for (const UserPropKind kind : kinds) {
        TRY_SET(const std::string name, readName(stream));
        TRY_SET(const Bytes value, readValue(stream, kind));
        TRY(storeUserProp(owner, list, name, uint16_t(nameHash(name)), value));
    }
    undo.cancel();
    return list;
}

Result<int> copy(OP target, OP source)
{
    // Found again each time: the target may lie in the same segment.
    for (size_t i = 0;; i++) {
        TRY_SET(const auto entries, userPropEntries(source, scriptedOf(source).userProperties));
        if (i >= entries.size())
            return 1;
        TRY_SET(const std::string_view stored, userPropName(source, entries[i]));
        const std::string name(stored);
        TRY_SET(const Bytes value, loadUserProp(source, entries[i]));
        const auto request = USERPROPREQ::ofBytes(name.c_str(), value.data(), value.size());
        TRY(setProperty(target, Property::UserProperty, &request));
    }
}

}

int UserPropCopyToObject(STATUS* status, OP target, OP source)
{
    return answer(status, [&] { return copy(target, source); });
}

int UserPropWriteStream(XFERSTREAM* stream, OP owner, uint16_t list)
{
    STATUS status;
    answer(&status, [&] { return write(stream, owner, list); });
    return status == Status::Ok;
}

uint16_t UserPropReadStream(STATUS* status, XFERSTREAM* stream, OP owner)
{
    const uint16_t list = answer(status, [&] { return read(stream, owner); });
    return *status == Status::Ok ? list : noNearHandle;
}
