// Finds the book inside an executable, and any other resource of it.
//
// A book saved as a program stands behind a small program for another system,
// 16-bit ("NE") or 32-bit ("PE"). One resource of that program says where the
// book begins. The start programs look into books without the object store, so
// this is a small library of its own.
//
// What the file says about itself is never trusted: each place is checked by
// reading it, each table ends by its count or after 64 KB.
#pragma once

#include "common/result.h"

#include <cstdint>
#include <memory>
#include <string_view>

// First number of a book.
constexpr uint32_t bookMagic = 0x4F424A03;
// Where a book names the code page of its texts: 16 bits, this far behind its beginning. 0 in older books.
constexpr uint32_t codePagePlace = 8;

// Resources of a program that carries a book: where the book begins (4 bytes),
// and a byte of flags about it.
constexpr const char* bookLocationMarker = "ZZZVLKBOOKLOC";
constexpr const char* bookFlagsMarker = "ZZZVLKFLAGS";

enum ResourceKind : uint16_t { iconResource = 3, rawResource = 10, iconGroupResource = 14, versionResource = 16 };

// Type or name of a resource: a number or a text. Texts count with their case.
struct ResourceKey {
    constexpr ResourceKey(int number) : id(uint16_t(number)) {}
    constexpr ResourceKey(const char* text) : name(text) {}

    uint16_t id = 0;
    std::string_view name = {};  // empty: the number counts
};

struct FoundResource {
    uint32_t data = 0, size = 0;  // where in the file, and bytes
    uint32_t entry = 0;           // place of its row in the resource table
};

class BookLocatorReader;

#pragma GCC visibility push(default)

// What stands at the beginning of a file: a book, or a program of one of two kinds.
class CExeFormat {
public:
    virtual ~CExeFormat() = default;

    virtual bool isPlainBook() const { return false; }
    virtual bool isNE() const { return false; }
    virtual bool isPE() const { return false; }
    virtual Result<FoundResource> findResource(ResourceKey type, ResourceKey name) = 0;
    // Of a 16-bit program: sizes and places in its table count in units of this many bytes.
    virtual Result<uint32_t> unit() { return Status::NotABook; }
};

// The bytes of a file that may hold a book.
class BookLocatorReader {
public:
    BookLocatorReader();
    virtual ~BookLocatorReader();
    BookLocatorReader(const BookLocatorReader&) = delete;
    BookLocatorReader& operator=(const BookLocatorReader&) = delete;

    // All the bytes, or the reason why not.
    virtual Result<void> read(uint32_t position, void* buffer, uint32_t count) = 0;
    virtual Result<void> write(uint32_t position, const void* buffer, uint32_t count) = 0;

    // A number of the file; places beyond 4 GiB can't be read.
    template<class T> Result<T> number(uint64_t position);

    // Recognised at the first call, kept while the reader lives.
    Result<CExeFormat*> format();
    // Where the book begins: 0 for a plain book.
    Result<uint32_t> bookLocation();

private:
    std::unique_ptr<CExeFormat> format_;
};

#pragma GCC visibility pop

template<class T> Result<T> BookLocatorReader::number(uint64_t position)
{
    T value{};
    if (position > UINT32_MAX - sizeof value)
        return Status::ReadFailed;
    TRY(read(uint32_t(position), &value, sizeof value));
    return value;
}
