// A whole number that is a user property, where its book has it. Running scripts remember that place, since most read and
// write the same few properties again and again.
#pragma once

#include "base/objfile/changes.h"
#include "base/value/value.h"
#include "common/records.h"

#include <span>

namespace base {

struct StoredNumber {
    static constexpr size_t kindBytes = 2;

    std::byte* stored = nullptr;  // the kind, and then the value
    uint64_t places = 0;          // bookChanges.ofPlaces when it lay there

    // Of a property's value, whatever it is now.
    static StoredNumber in(std::span<std::byte> value)
    {
        return value.size() == kindBytes + sizeof(VALUE) ? StoredNumber{value.data(), bookChanges.ofPlaces}
                                                         : StoredNumber();
    }

    // Another value of the same length may have taken its place.
    bool isThere() const
    {
        return places == bookChanges.ofPlaces && loadNumber<uint16_t>(stored) == KindInteger
            && kindOf(value()) == KindInteger;
    }
    VALUE value() const { return {loadNumber<uint32_t>(stored + kindBytes)}; }
};

#pragma GCC visibility push(default)
// To another whole number.
void changeNumber(const StoredNumber& number, VALUE value);
#pragma GCC visibility pop

}
