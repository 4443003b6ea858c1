// Fields of records that are used where they lie, in a locked segment. Nothing
// there is aligned. A struct made only of bytes, bit fields of bytes and
// Stored members has no gaps and may lie anywhere:
//
//     struct Extent {
//         Stored<uint32_t> position;
//         uint8_t fixed : 1, : 7;     // from bit 0 upwards
//     };
//     static_assert(liesInPlace<Extent>(5));
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <type_traits>

static_assert(std::endian::native == std::endian::little);

// A number, or a struct of numbers without gaps. It is read and written whole.
template<class T> class Stored {
    static_assert(std::has_unique_object_representations_v<T>);
    using Bytes = std::array<std::byte, sizeof(T)>;

    struct Copy {
        const T value;
        constexpr const T* operator->() const { return &value; }
    };

public:
    constexpr Stored() = default;
    constexpr Stored(T value) : bytes_(std::bit_cast<Bytes>(value)) {}

    constexpr T get() const { return std::bit_cast<T>(bytes_); }
    constexpr operator T() const { return get(); }
    constexpr Copy operator->() const { return {get()}; }

    constexpr Stored& operator+=(int64_t amount) { return *this = T(get() + amount); }
    constexpr Stored& operator-=(int64_t amount) { return *this = T(get() - amount); }
    constexpr Stored& operator|=(T bits) { return *this = T(get() | bits); }
    constexpr Stored& operator&=(T bits) { return *this = T(get() & bits); }
    constexpr Stored& operator++() { return *this += 1; }
    constexpr Stored& operator--() { return *this -= 1; }

private:
    Bytes bytes_{};
};

template<class R> constexpr bool liesInPlace(size_t storedSize)
{
    return sizeof(R) == storedSize && alignof(R) == 1 && std::is_trivially_copyable_v<R>;
}
