// Books for tests, cut into parts.
#pragma once

#include "common/records.h"
#include "pcode/property.h"
#include "platform/inner/path.h"
#include "tests/base/book.h"

#include <fstream>
#include <sstream>
#include <zlib.h>

constexpr uint16_t packedParts = 0x8000;

// The bytes of a saved book whose pages, from the second on, are named "page 1", "page 2" ...
inline std::string bookOfPages(int pages)
{
    TestBook book;
    for (int i = 1; i < pages; i++)
        book.set(*book.addPage(true), Property::Name, Format("page %d", i).c_str());
    book.save();
    book.close();
    return (std::ostringstream() << std::ifstream(NativePath(book.path)).rdbuf()).str();
}

inline std::string packed(const std::string& bytes)
{
    uLongf size = compressBound(bytes.size());
    std::string stream(size, 0);
    compress(reinterpret_cast<Bytef*>(stream.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()),
             bytes.size());
    return std::string("\1\0\0\0", 4) + stream.substr(0, size);
}

// Of packed parts, every other one is only stored. Answers the book with its new header.
inline std::string cutIntoParts(std::string book, const std::string& base, uint16_t format)
{
    storeNumber<uint16_t>(&book[book.find("\x03JBO") + 230], format);
    const size_t size = uint8_t(format) * 1024u;
    std::ofstream(base + ".vlk") << book.substr(0, size);
    for (size_t n = 1; n * size < book.size(); n++) {
        const std::string part = book.substr(n * size, size);
        std::ofstream(Format("%s.%03d", base, n)) << (!(format & packedParts) ? part
                                                          : n % 2             ? packed(part)
                                                                              : std::string(4, 0) + part);
    }
    return book;
}
