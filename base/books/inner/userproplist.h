// How the user properties of a record are stored: a list in the order in which they were
// first set, and for each a block with its name and a block with its value.
#pragma once

#include "base/model/stored.h"
#include "base/model/userproperties.h"
#include "base/objfile/near.h"

#include <string>
#include <vector>

namespace base {

struct UserPropHead {
    static constexpr uint16_t growth = 4, capacityLimit = 8192;

    Stored<uint16_t> capacity, count;
};

// Near: the value's block holds a length of 16 bits and that many bytes. Huge: a UserPropHuge.
enum class UserPropKind : uint8_t { Near, Huge, Obsolete };

struct UserPropEntry {
    UserPropKind kind;
    uint8_t unused;
    Stored<uint16_t> value, name;  // near handles
    Stored<uint16_t> hash;
};
static_assert(liesInPlace<UserPropEntry>(8));

struct UserPropHuge {
    uint8_t tag;  // the first byte of the data: for a script's value its kind
    Stored<uint32_t> size;
    Stored<uint16_t> id;
};
static_assert(liesInPlace<UserPropHuge>(7));

constexpr uint32_t userPropListBytes(size_t capacity)
{
    return uint32_t(sizeof(UserPropHead) + capacity * sizeof(UserPropEntry));
}

inline bool isSystemProperty(std::string_view name) { return name.starts_with(':'); }

// What these point to is good until a block of the segment is allocated or freed.

// Those in use: of a list in either form, and of a handle that may be none.
Result<std::span<UserPropEntry>> userPropEntriesIn(std::span<std::byte> list);
Result<std::span<UserPropEntry>> userPropEntries(OP owner, uint16_t list);
Result<std::string_view> userPropName(OP owner, const UserPropEntry& entry);
// All of a value's block that counts.
Result<std::span<std::byte>> userPropBlock(UserPropKind kind, std::span<std::byte> block);

// A copy of the value, wherever it lies.
Result<std::vector<std::byte>> loadUserProp(OP owner, const UserPropEntry& entry);
// Sets it, in a list that is made when there is none. The bytes may lie in the same segment.
Status storeUserProp(OP owner, uint16_t& list, const char* name, uint16_t hash, std::span<const std::byte> value);

}
