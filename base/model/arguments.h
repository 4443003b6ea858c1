// What clients and classes of the store both pass around: handles, and the two
// arguments and the answer of a message, a property or a notice.
#pragma once

#include "common/result.h"
#include "common/stored.h"
#include "common/types.h"

#include <cstddef>
#include <type_traits>

namespace base {

// An instance (even) or a further thread of one (odd); 0 is none. Where an
// instance travels in an argument, it is this handle.
using CDBID = uint16_t;
using CDBTHREAD = uint16_t;

// Whatever fits into an ARG: numbers, enumerations, pointers, values.
struct Argument {
    constexpr Argument() = default;
    constexpr Argument(std::nullptr_t) {}
    constexpr Argument(VALUE value) : word(value.word) {}
    template<class T> Argument(T* pointer) : word(reinterpret_cast<ARG>(pointer)) {}
    template<class T>
        requires std::is_integral_v<T> || std::is_enum_v<T>
    constexpr Argument(T number) : word(ARG(number))
    {
    }
    template<class T> Argument(Stored<T> stored) : Argument(stored.get()) {}

    ARG word = 0;
};

inline ARG toArg(Argument anything) { return anything.word; }
template<class T> T* pointerIn(ARG argument) { return reinterpret_cast<T*>(argument); }
constexpr VALUE valueIn(ARG argument) { return {uint32_t(argument)}; }

}
