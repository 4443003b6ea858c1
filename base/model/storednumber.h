// A whole number that is a user property, where its book has it. Running scripts remember that place, since most read and
// write the same few properties again and again.
#pragma once

#include "base/objfile/changes.h"
#include "base/value/value.h"
#include "common/records.h"

namespace base {

struct StoredNumber {
    static constexpr size_t headBytes = 4;  // the length of all that follows, and the kind

    std::byte* record = nullptr;
    uint64_t places = 0;  // bookChanges.ofPlaces when it lay there

    // Another value of the same length may have taken its place.
    bool isThere() const
    {
        constexpr uint64_t lengthAndKind = 0xFFFFFFFF, kindOfValue = uint64_t{0x3F} << 58;
        constexpr uint64_t wholeNumber = 6 | KindInteger << 16 | uint64_t{KindInteger} << 58;
        return places == bookChanges.ofPlaces
            && (loadNumber<uint64_t>(record) & (lengthAndKind | kindOfValue)) == wholeNumber;
    }
    VALUE value() const { return {loadNumber<uint32_t>(record + headBytes)}; }
};

#pragma GCC visibility push(default)
// To another whole number.
void changeNumber(const StoredNumber& number, VALUE value);
#pragma GCC visibility pop

}
