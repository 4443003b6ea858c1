// The resource tables of 16-bit and 32-bit programs, as far as it takes to find
// one resource. Nothing is kept but where the tables begin.

#include "common/locator/locator.h"

#include "common/records.h"

#include <cstring>
#include <optional>
#include <string>

namespace {

constexpr uint32_t tableLimit = 65536;  // of a 16-bit program's resource table
constexpr uint32_t english = 1033;      // the one language that markers are looked for in

// bookLocation() tests isPlainBook() first and answers 0, so it never asks this class for a
// resource.
class CPlainFormat final : public CExeFormat {
public:
    bool isPlainBook() const override { return true; }
    Result<FoundResource> findResource(ResourceKey, ResourceKey) override { return Status::NotABook; }
};

class CNeFormat final : public CExeFormat {
public:
    CNeFormat(BookLocatorReader& file, uint32_t header) : file_(file), header_(header) {}

    bool isNE() const override { return true; }
    Result<FoundResource> findResource(ResourceKey type, ResourceKey name) override;
    Result<uint32_t> unit() override;

private:
    Result<uint64_t> table();
    Result<bool> matches(uint64_t table, uint16_t id, const ResourceKey& key);

    BookLocatorReader& file_;
    // Where the "NE" mark stands in the file. The offset of the resource table counts from here,
    // not from the beginning of the file.
    uint32_t header_;
};

// Adds the 16-bit offset at header + 36 to the header's own place: a header at 0x80 with offset
// 0x40 gives 0xC0. A library (top bit of the flags) or an offset of 0 counts as no book.
Result<uint64_t> CNeFormat::table()
{
    TRY_SET(const auto flags, file_.number<uint16_t>(uint64_t{header_} + 12));
    TRY_SET(const auto offset, file_.number<uint16_t>(uint64_t{header_} + 36));
    const bool isLibrary = flags & 0x8000;
    if (isLibrary || offset == 0)
        return Status::NotABook;
    return uint64_t{header_} + offset;
}

// The first number of the table is a shift, not a size: 4 means units of 16 bytes.
Result<uint32_t> CNeFormat::unit()
{
    TRY_SET(const auto at, table());
    TRY_SET(const auto shift, file_.number<uint16_t>(at));
    // Shifting a 32-bit number by 32 or more is undefined, and the shift comes straight from the
    // file.
    if (shift >= 32)
        return Status::NotABook;
    return uint32_t{1} << shift;
}

Result<bool> CNeFormat::matches(uint64_t table, uint16_t id, const ResourceKey& key)
{
    // With the top bit set the id is a number: 0x800A fits the key 10. Without it, the id is the
    // distance from the start of the table to a text, stored as a length byte and its characters.
    if (id & 0x8000)
        return key.name.empty() && (id & 0x7FFF) == key.id;
    if (key.name.empty())
        return false;
    TRY_SET(const auto length, file_.number<uint8_t>(table + id));
    if (length != key.name.size())
        return false;
    std::string name(length, '\0');
    // The cast can't cut the place short: number() has just refused a length byte at the last
    // 32-bit place, so the one behind it still fits.
    TRY(file_.read(uint32_t(table + id + 1), name.data(), length));
    return name == key.name;
}

struct NeType {
    uint16_t id = 0, count = 0;
    // The four unused bytes belong to the stored row, which is 8 bytes long. findResource() steps
    // by this size, so leaving them out would put every later row in the wrong place.
    static constexpr void layout(auto& bytes, auto& t) { bytes.fields(t.id, t.count), bytes.unused(4); }
};

struct NeResource {
    uint16_t offset = 0, length = 0, flags = 0, id = 0;
    static constexpr void layout(auto& bytes, auto& r)
    {
        bytes.fields(r.offset, r.length, r.flags, r.id);
        bytes.unused(4);
    }
};

// Reads the whole stored size at once. The place is checked before it is cut to 32 bits, as a
// larger one would wrap round to a wrong part of the file.
template<class R> Result<R> storedRecord(BookLocatorReader& file, uint64_t position)
{
    std::byte bytes[storedSize<R>()];
    if (position > UINT32_MAX - sizeof bytes)
        return Status::ReadFailed;
    TRY(file.read(uint32_t(position), bytes, sizeof bytes));
    return readRecord<R>(bytes);
}

// Walks the blocks of the table, each a type row followed by its resource rows. A type of 0 ends
// the table and gives NotFound; running past the limit without one gives NotABook.
Result<FoundResource> CNeFormat::findResource(ResourceKey type, ResourceKey name)
{
    TRY_SET(const auto start, table());
    TRY_SET(const auto bytesEach, unit());

    // Steps over the shift that unit() has read.
    uint64_t at = start + 2;
    while (at < start + tableLimit) {
        TRY_SET(const auto block, storedRecord<NeType>(file_, at));
        if (block.id == 0)
            return Status::NotFound;
        at += storedSize<NeType>();
        TRY_SET(const auto typeFits, matches(start, block.id, type));
        // The place moves on for types that don't fit too, because the next type row stands right
        // behind these rows.
        for (int i = 0; i < block.count; i++, at += storedSize<NeResource>()) {
            if (!typeFits)
                continue;
            TRY_SET(const auto resource, storedRecord<NeResource>(file_, at));
            TRY_SET(const auto nameFits, matches(start, resource.id, name));
            if (!nameFits)
                continue;
            // Multiplied in 64 bits, as 16-bit numbers times a large unit can exceed 32. With
            // units of 16 bytes, offset 0x1234 is place 0x12340.
            const uint64_t data = uint64_t{resource.offset} * bytesEach;
            const uint64_t size = uint64_t{resource.length} * bytesEach;
            if (data + size > UINT32_MAX)
                return Status::NotABook;
            return FoundResource{uint32_t(data), uint32_t(size), uint32_t(at)};
        }
    }
    return Status::NotABook;
}

class CPeFormat final : public CExeFormat {
public:
    // Steps over the four bytes of the "PE" mark.
    CPeFormat(BookLocatorReader& file, uint32_t header) : file_(file), coff_(uint64_t{header} + 4) {}

    bool isPE() const override { return true; }
    Result<FoundResource> findResource(ResourceKey type, ResourceKey name) override;

private:
    struct Root {
        uint32_t place;    // of the resource directory in the file
        uint32_t address;  // the same in memory, when the program runs
    };

    Result<Root> root();
    Result<uint32_t> entryOf(uint64_t directory, const ResourceKey& key);
    Result<bool> hasName(uint32_t entryName, std::string_view name);

    BookLocatorReader& file_;
    uint64_t coff_;
    // Kept after the first success. hasName() reads it without a check, so root() must have
    // succeeded before entryOf() is called with a text.
    std::optional<Root> root_;
};

constexpr uint32_t isDirectory = 0x80000000;

Result<CPeFormat::Root> CPeFormat::root()
{
    if (root_)
        return *root_;
    TRY_SET(const auto sections, file_.number<uint16_t>(coff_ + 2));
    TRY_SET(const auto optionalSize, file_.number<uint16_t>(coff_ + 16));
    // The optional header begins 20 bytes behind coff_. In a 32-bit program its directories start
    // at 96, 8 bytes each, and resources are the third: 96 + 2 * 8 = 112.
    TRY_SET(const auto address, file_.number<uint32_t>(coff_ + 20 + 112));
    uint64_t section = coff_ + 20 + optionalSize;
    for (int i = 0; i < sections; i++, section += 40) {
        TRY_SET(const auto name, file_.number<uint64_t>(section));
        TRY_SET(const auto place, file_.number<uint32_t>(section + 20));
        // Section names fill 8 bytes, so they are compared as one number. The literal's own
        // closing zero is the eighth byte.
        if (name == loadNumber<uint64_t>(".rsrc\0\0")) {
            root_ = Root{place, address};
            return *root_;
        }
    }
    return Status::NotFound;
}

Result<bool> CPeFormat::hasName(uint32_t entryName, std::string_view name)
{
    // The low 31 bits count from the root of the resources, not from the directory that holds the
    // row. A 16-bit length stands there, then 16-bit characters.
    const uint64_t at = uint64_t{root_->place} + (entryName & ~isDirectory);
    TRY_SET(const auto length, file_.number<uint16_t>(at));
    if (length != name.size())
        return false;
    for (size_t i = 0; i < name.size(); i++) {
        TRY_SET(const auto character, file_.number<uint16_t>(at + 2 + 2 * i));
        // Without the cast, a character from 0x80 on could be negative and never match.
        if (character != uint8_t(name[i]))
            return false;
    }
    return true;
}

// The second number of a row: where it leads, counted from the root.
Result<uint32_t> CPeFormat::entryOf(uint64_t directory, const ResourceKey& key)
{
    TRY_SET(const auto named, file_.number<uint16_t>(directory + 12));
    TRY_SET(const auto numbered, file_.number<uint16_t>(directory + 14));
    const bool byName = !key.name.empty();
    // Rows of 8 bytes follow a head of 16, the named ones first. With 3 named rows, the numbered
    // ones begin at 16 + 24 = 40.
    uint64_t entry = directory + 16 + (byName ? 0 : 8 * uint64_t{named});
    for (int i = byName ? named : numbered; i > 0; i--, entry += 8) {
        TRY_SET(const auto id, file_.number<uint32_t>(entry));
        TRY_SET(const auto fits, byName ? hasName(id, key.name) : Result<bool>(id == key.id));
        if (fits)
            return file_.number<uint32_t>(entry + 4);
    }
    return Status::NotFound;
}

Result<FoundResource> CPeFormat::findResource(ResourceKey type, ResourceKey name)
{
    TRY_SET(const auto start, root());

    // Offset 0 marked as a directory is the root itself, so the loop starts there and goes down by
    // type, name and language.
    uint32_t offset = isDirectory;
    for (const ResourceKey& key : {type, name, ResourceKey(english)}) {
        if (!(offset & isDirectory))
            break;  // a resource that has no languages
        TRY_SET(offset, entryOf(uint64_t{start.place} + (offset & ~isDirectory), key));
    }
    // Still a directory after three levels, so there is no data row to read.
    if (offset & isDirectory)
        return Status::NotABook;

    const uint64_t entry = uint64_t{start.place} + offset;
    TRY_SET(const auto address, file_.number<uint32_t>(entry));
    TRY_SET(const auto size, file_.number<uint32_t>(entry + 4));
    // The row holds an address in memory, turned into a place in the file. With the root at
    // address 0x5000 and place 0x3000, 0x5100 becomes 0x3100. An address below the root's would
    // wrap, and the next line refuses it.
    const uint64_t data = uint64_t{address} - start.address + start.place;
    if (address < start.address || data + size > UINT32_MAX)
        return Status::NotABook;
    return FoundResource{uint32_t(data), size, uint32_t(entry)};
}

// 0 when the file doesn't begin as a program that can have resources.
Result<uint32_t> newHeaderOffset(BookLocatorReader& file)
{
    TRY_SET(const auto mark, file.number<uint16_t>(0));
    if (mark != loadNumber<uint16_t>("MZ"))
        return 0u;
    TRY_SET(const auto relocations, file.number<uint16_t>(24));
    // A header shorter than 64 bytes has no room for the number at 60 that leads to the new
    // header.
    return relocations < 64 ? Result<uint32_t>(0u) : file.number<uint32_t>(60);
}

// The formats keep a reference to the reader, which must therefore outlive them; format() ensures
// this by storing the format in the reader itself.
Result<std::unique_ptr<CExeFormat>> recognise(BookLocatorReader& file)
{
    const auto magic = file.number<uint32_t>(0);
    if (!magic)
        return Status::NotABook;  // new files are empty, which is no failure
    if (*magic == bookMagic)
        return std::unique_ptr<CExeFormat>(new CPlainFormat);
    TRY_SET(const auto header, newHeaderOffset(file));
    if (header == 0)
        return Status::NotABook;
    TRY_SET(const auto mark, file.number<uint32_t>(header));
    // This mark is only two bytes long, so the upper half of the number, which belongs to other
    // fields, is dropped.
    if (uint16_t(mark) == loadNumber<uint16_t>("NE"))
        return std::unique_ptr<CExeFormat>(new CNeFormat(file, header));
    if (mark == loadNumber<uint32_t>("PE\0"))
        return std::unique_ptr<CExeFormat>(new CPeFormat(file, header));
    return Status::NotABook;
}

}

BookLocatorReader::BookLocatorReader() = default;
BookLocatorReader::~BookLocatorReader() = default;

Result<CExeFormat*> BookLocatorReader::format()
{
    if (!format_) {
        // A failure leaves format_ empty, so the next call tries again.
        TRY_SET(format_, recognise(*this));
    }
    return format_.get();
}

Result<uint32_t> BookLocatorReader::bookLocation()
{
    TRY_SET(const auto kind, format());
    if (kind->isPlainBook())
        return 0u;
    const auto marker = kind->findResource(rawResource, bookLocationMarker);
    // A program without the marker is a sound program but no book. Other failures, such as one in
    // reading, keep their own reason.
    if (!marker)
        return marker.status() == Status::NotFound ? Status::NotABook : marker.status();
    return number<uint32_t>(marker->data);
}
