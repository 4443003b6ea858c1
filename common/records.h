// Stored records, described once for reading, writing and measuring:
//
//     struct Extent {
//         uint32_t position = 0, length = 0;
//         static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.position, e.length); }
//     };
//
// Numbers are little-endian and packed. A record that is cut short is damage,
// not zeros.
#pragma once

#include "common/result.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

// Numbers in a row of bytes, at any place: nothing in a file is aligned.
template<class T> T loadNumber(const void* from)
{
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    T number;
    std::memcpy(&number, from, sizeof number);
    return number;
}

template<class T> void storeNumber(void* to, std::type_identity_t<T> number)
{
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    std::memcpy(to, &number, sizeof number);
}

// The three things that a layout is used for. A field is a number, an
// enumeration, an array of them, or a record with a layout of its own.

struct RecordSize {
    size_t total = 0;

    constexpr void fields(const auto&... f) { (add(f), ...); }
    constexpr void unused(size_t n) { total += n; }

private:
    template<class T> constexpr void add(const T& f)
    {
        if constexpr (requires { T::layout(*this, f); }) {
            T::layout(*this, f);
        } else if constexpr (std::is_array_v<T>) {
            for (const auto& element : f)
                add(element);
        } else {
            total += sizeof f;
        }
    }
};

struct RecordWriter {
    std::vector<std::byte> out;

    void fields(const auto&... f) { (put(f), ...); }
    void unused(size_t n) { out.resize(out.size() + n); }

private:
    template<class T> void put(const T& f)
    {
        if constexpr (requires { T::layout(*this, f); }) {
            T::layout(*this, f);
        } else if constexpr (std::is_array_v<T>) {
            for (const auto& element : f)
                put(element);
        } else {
            const auto* bytes = reinterpret_cast<const std::byte*>(&f);
            out.insert(out.end(), bytes, bytes + sizeof f);
        }
    }
};

struct RecordReader {
    std::span<const std::byte> in;
    bool complete = true;

    void fields(auto&... f) { (get(f), ...); }
    void unused(size_t n) { take(n); }

    // The next n bytes, or none and the record is not complete.
    std::span<const std::byte> take(size_t n)
    {
        complete = complete && n <= in.size();
        const auto part = in.first(complete ? n : 0);
        in = in.subspan(part.size());
        return part;
    }

private:
    template<class T> void get(T& f)
    {
        if constexpr (requires { T::layout(*this, f); }) {
            T::layout(*this, f);
        } else if constexpr (std::is_array_v<T>) {
            for (auto& element : f)
                get(element);
        } else if (const auto bytes = take(sizeof f); complete) {
            std::memcpy(&f, bytes.data(), sizeof f);
        }
    }
};

template<class R> constexpr size_t storedSize()
{
    RecordSize size;
    R record;
    R::layout(size, record);
    return size.total;
}

template<class R> std::vector<std::byte> writeRecord(const R& record)
{
    RecordWriter writer;
    R::layout(writer, record);
    return std::move(writer.out);
}

// The record at the beginning of the bytes; there may be more behind it.
template<class R> Result<R> readRecord(std::span<const std::byte> bytes)
{
    RecordReader reader{bytes};
    R record;
    R::layout(reader, record);
    if (!reader.complete)
        return Status::Damaged;
    return record;
}
