// A script value in the form in which an array keeps its elements.
#pragma once

#include "base/value/value.h"

#include <optional>

namespace runtime {

class TypedElement {
public:
    // Nothing: the value is not of the array's type, or this is no array; an error
    // was recorded.
    static std::optional<TypedElement> of(VALUE array, VALUE value);

    // For ValueArraySet.
    const void* data() const { return words_; }

private:
    alignas(8) uint32_t words_[5] = {};
};

}
