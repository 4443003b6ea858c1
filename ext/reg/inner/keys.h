// Open keys, the names of types, and the codes that scripts see.
#pragma once

#include "ext/shared/registrypaths.h"

#include <vector>

namespace reg {

enum Code : int32_t {
    Done = 0,
    BadRequest = -1,
    Failed = -2,
    BadPath = -3,
    NoKey = -4,
    NoValue = -6,
    BadType = -7,
    Denied = -9,
    TooLong = -11,
    SmallBuffer = -12,
    Damaged = -13,
    NoMemory = -14,
    NoText = -15,
    BadBuffer = -16,
    NoData = -17,
    BadSize = -18,
    BadNumber = -19,
    BadOptions = -20,
    ValueExists = -21,
    HasSubkeys = -22,
    BadFlag = -23,
};

// What an error number of the platform means when opening or deleting a key; and when asking for a value.
Code codeAboutKey(uint32_t error);
Code codeAboutValue(uint32_t error);
Code codeOf(uint32_t error);

class Key {
public:
    Key() = default;
    ~Key();
    Key(const Key&) = delete;
    Key& operator=(const Key&) = delete;

    // Once.
    Code open(const char* path);
    Code open(const ext::KeyPath& path);
    Code create(const char* path, uint32_t options);

    HKEY handle() const { return handle_; }

    Code listSubkeys(std::vector<std::string>* names) const;
    // That of the default value is empty.
    Code listValues(std::vector<std::string>* names) const;

private:
    HKEY handle_ = 0;
    bool isRoot_ = false;
};

// Null is "REG_SZ".
std::optional<uint32_t> typeNamed(const char* name);
// "" when it has none.
std::string nameOfType(uint32_t type);

}
