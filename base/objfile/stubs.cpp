// The small program in front of a book that was saved as a program. It comes
// from a resource and is edited in place, so its tables keep their sizes: an
// icon replaces one of the same number of bytes, and a version text one with
// more room. Only a 16-bit stub grows by a new icon.

#include "base/objfile/stubs.h"

#include "base/objfile/streams.h"
#include "common/records.h"
#include "platform/module.h"
#include "util/language.h"

#include <array>
#include <string>
#include <vector>

namespace base {
namespace {

struct IconFileHeader {
    uint16_t reserved = 0, type = 1, count = 0;
    static constexpr void layout(auto& bytes, auto& h) { bytes.fields(h.reserved, h.type, h.count); }
};

// How an icon looks, as files and groups tell it.
struct IconLook {
    uint8_t width = 0, height = 0, colours = 0, reserved = 0;
    uint16_t planes = 0, bits = 0;
    static constexpr void layout(auto& bytes, auto& l)
    {
        bytes.fields(l.width, l.height, l.colours, l.reserved, l.planes, l.bits);
    }
};

struct IconFileEntry {
    IconLook look;
    uint32_t size = 0, offset = 0;
    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.look, e.size, e.offset); }
};

struct IconGroupEntry {
    IconLook look;
    uint32_t size = 0;
    uint16_t id = 0;
    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.look, e.size, e.id); }
};

struct IconImage {
    IconLook look;
    std::span<const std::byte> data;
};

struct IconKind {
    uint8_t size, colours;
};

// In the order in which they replace those of a 32-bit stub.
constexpr IconKind iconKinds[] = {{48, 0}, {32, 0}, {32, 16}, {32, 8}, {32, 2}, {16, 16}};

constexpr size_t bitmapHeaderBytes = 40;

Result<std::vector<IconImage>> imagesOf(std::span<const std::byte> icon)
{
    const auto header = readRecord<IconFileHeader>(icon);
    if (!header || header->reserved != 0 || header->type != 1)
        return Status::BadArgument;
    std::vector<IconImage> images;
    for (size_t i = 0; i < header->count; i++) {
        const size_t at = storedSize<IconFileHeader>() + i * storedSize<IconFileEntry>();
        const auto entry = readRecord<IconFileEntry>(icon.subspan(std::min(at, icon.size())));
        if (!entry || entry->size < bitmapHeaderBytes || uint64_t{entry->offset} + entry->size > icon.size())
            return Status::BadArgument;
        images.push_back({entry->look, icon.subspan(entry->offset, entry->size)});
    }
    return images;
}

template<class R> Result<void> writeAt(CExeFile& file, uint32_t position, const R& record)
{
    const auto bytes = writeRecord(record);
    return file.write(position, bytes.data(), uint32_t(bytes.size()));
}

Result<void> replaceIcon32(CExeFile& file, CExeFormat& format, const std::vector<IconImage>& images)
{
    TRY_SET(const FoundResource place, format.findResource(iconGroupResource, "MYICON"));
    std::vector<std::byte> bytes(std::min<uint32_t>(place.size, 65535));
    TRY(file.read(place.data, bytes.data(), uint32_t(bytes.size())));
    auto header = readRecord<IconFileHeader>(bytes);
    if (!header)
        return Status::NotABook;
    std::vector<IconGroupEntry> group;
    for (size_t i = 0; i < std::min<size_t>(header->count, std::size(iconKinds)); i++) {
        const size_t at = storedSize<IconFileHeader>() + i * storedSize<IconGroupEntry>();
        const auto entry = readRecord<IconGroupEntry>(std::span(bytes).subspan(std::min(at, bytes.size())));
        if (!entry)
            return Status::NotABook;
        group.push_back(*entry);
    }

    // Those that are replaced move to the front and are not offered again.
    size_t replaced = 0;
    for (const IconKind& kind : iconKinds) {
        const auto image = std::ranges::find_if(images, [&](const IconImage& i) {
            return i.look.width == kind.size && i.look.height == kind.size && i.look.colours == kind.colours;
        });
        if (image == images.end())
            continue;
        for (size_t i = replaced; i < group.size(); i++) {
            TRY_SET(const FoundResource old, format.findResource(iconResource, group[i].id));
            if (old.size != image->data.size())
                continue;
            // A place behind the end would blow the file up.
            if (!file.number<uint8_t>(uint64_t{old.data} + old.size - 1))
                return Status::NotABook;
            TRY(file.write(old.data, image->data.data(), old.size));
            group[i].look = image->look;
            std::swap(group[i], group[replaced++]);
            break;
        }
    }
    if (replaced == 0)
        return {};
    header->count = uint16_t(replaced);
    RecordWriter writer;
    writer.fields(*header);
    for (size_t i = 0; i < replaced; i++)
        writer.fields(group[i]);
    return file.write(place.data, writer.out.data(), uint32_t(writer.out.size()));
}

// Place and length of a resource in the table of a 16-bit stub, in units.
struct NePlace {
    uint16_t offset = 0, length = 0;
    static constexpr void layout(auto& bytes, auto& p) { bytes.fields(p.offset, p.length); }
};

Result<void> replaceIcon16(CExeFile& file, CExeFormat& format, const std::vector<IconImage>& images, uint32_t* length)
{
    constexpr size_t imagesAtMost = 4;
    constexpr uint32_t unitAtMost = 65536;  // larger ones would blow the file up
    const auto unit = format.unit();
    if (!unit || *unit > unitAtMost)
        return Status::NotABook;
    const auto units = [&](uint64_t bytes) { return (bytes + *unit - 1) / *unit; };
    const size_t count = std::min(images.size(), imagesAtMost);

    struct Piece {
        ResourceKey type, name;
        std::span<const std::byte> data;
    };
    RecordWriter group;
    group.fields(IconFileHeader{.count = uint16_t(count)});
    std::vector<Piece> pieces;
    for (size_t i = 0; i < count; i++) {
        IconLook look = images[i].look;  // planes and bits as the bitmap itself has them
        look.planes = loadNumber<uint16_t>(&images[i].data[12]);
        look.bits = loadNumber<uint16_t>(&images[i].data[14]);
        group.fields(look, uint32_t(images[i].data.size()), uint32_t(i + 1));
        pieces.push_back({iconResource, int(i + 1), images[i].data});
    }
    pieces.insert(pieces.begin(), {iconGroupResource, "MYICON", group.out});

    uint64_t at = units(*length);
    for (const Piece& piece : pieces) {
        TRY_SET(const FoundResource old, format.findResource(piece.type, piece.name));
        const uint64_t size = units(piece.data.size());
        if (at > UINT16_MAX || size > UINT16_MAX)
            return Status::TooLarge;
        TRY(file.write(uint32_t(at * *unit), piece.data.data(), uint32_t(piece.data.size())));
        TRY(writeAt(file, old.entry, NePlace{uint16_t(at), uint16_t(size)}));
        at += size;
    }
    *length = uint32_t(at * *unit);
    return {};
}

Result<FoundResource> marker(CExeFile& file, const char* name)
{
    TRY_SET(CExeFormat* const format, file.format());
    const auto place = format->findResource(rawResource, name);
    return place.status() == Status::NotFound ? Status::NotABook : place;
}

std::span<const std::byte> stubOfKind(int kind)
{
    const bool fromLanguage = kind == 1 || kind == 3;
    const HMODULE module = fromLanguage ? GetRuntimeLocalizedDLL() : GetModuleHandle("VLBASE.DLL");
    const HRSRC resource = FindResource(module, fromLanguage ? 7000 : kind == 2 ? 712 : 714, 713);
    const auto* bytes =
        static_cast<const std::byte*>(resource ? LockResource(LoadResource(module, resource)) : nullptr);
    return bytes ? std::span(bytes + 4, loadNumber<uint32_t>(bytes)) : std::span<const std::byte>();
}

size_t aligned(size_t place) { return (place + 3) & ~size_t{3}; }

}

// A stub's version resource: blocks inside blocks, each with a key, a value and
// those inside it. It is changed in memory and written back as a whole.
class CVersionInfo {
public:
    static Result<std::unique_ptr<CVersionInfo>> load(CExeFile& file);

    std::array<uint16_t, 4> numbers() const;
    Result<void> setNumbers(const std::array<uint16_t, 4>& numbers);
    Result<void> store(CExeFile& file) const { return file.write(position_, bytes_.data(), uint32_t(bytes_.size())); }

private:
    // Places are counted from the begin of the resource.
    struct CVersionBlock {
        std::string key;
        size_t value = 0, valueBytes = 0;
        size_t inner = 0, end = 0;
        uint16_t valueLength = 0;  // characters, for a text
    };

    Result<CVersionBlock> block(size_t at, size_t limit) const;
    Result<std::vector<CVersionBlock>> blocksIn(const CVersionBlock& outer) const;
    Result<void> setText(const CVersionBlock& text, const std::string& version);

    uint32_t position_ = 0;
    bool isWide_ = false;  // texts of 32-bit stubs
    std::vector<std::byte> bytes_;
    CVersionBlock root_;
};

Result<std::unique_ptr<CVersionInfo>> CVersionInfo::load(CExeFile& file)
{
    TRY_SET(CExeFormat* const format, file.format());
    if (format->isPlainBook())
        return Status::NoVersion;
    TRY_SET(const FoundResource place, format->findResource(versionResource, 1));

    auto info = std::make_unique<CVersionInfo>();
    info->position_ = place.data;
    info->isWide_ = format->isPE();
    const auto length = file.number<uint16_t>(place.data);
    if (!length || *length > place.size)
        return Status::NotABook;
    info->bytes_.resize(*length);
    TRY(file.read(place.data, info->bytes_.data(), *length));

    const auto root = info->block(0, info->bytes_.size());
    if (!root || root->key != "VS_VERSION_INFO" || root->valueBytes < 16
        || loadNumber<uint32_t>(&info->bytes_[root->value]) != 0xFEEF04BD
        || loadNumber<uint32_t>(&info->bytes_[root->value + 4]) <= 41)
        return Status::NotABook;
    info->root_ = *root;
    return info;
}

Result<CVersionInfo::CVersionBlock> CVersionInfo::block(size_t at, size_t limit) const
{
    if (at + 4 > limit)
        return Status::NotABook;
    const auto length = loadNumber<uint16_t>(&bytes_[at]);
    if (length < 4 || at + length > limit)
        return Status::NotABook;
    CVersionBlock block;
    block.end = at + length;
    block.valueLength = loadNumber<uint16_t>(&bytes_[at + 2]);

    size_t place = at + (isWide_ ? 6 : 4);
    const size_t step = isWide_ ? 2 : 1;
    for (;; place += step) {
        if (place + step > block.end)
            return Status::NotABook;
        const uint16_t c = isWide_ ? loadNumber<uint16_t>(&bytes_[place]) : uint16_t(bytes_[place]);
        if (c == 0)
            break;
        block.key += c < 256 ? char(c) : '?';
    }
    const bool isText = isWide_ && loadNumber<uint16_t>(&bytes_[at + 4]) == 1;
    block.value = std::min(aligned(place + step), block.end);
    block.valueBytes = block.valueLength * (isText ? 2u : 1u);
    if (block.value + block.valueBytes > block.end)
        return Status::NotABook;
    block.inner = aligned(block.value + block.valueBytes);
    return block;
}

Result<std::vector<CVersionInfo::CVersionBlock>> CVersionInfo::blocksIn(const CVersionBlock& outer) const
{
    std::vector<CVersionBlock> blocks;
    for (size_t at = outer.inner; at < outer.end; at = aligned(blocks.back().end)) {
        TRY_SET(CVersionBlock next, block(at, outer.end));
        blocks.push_back(std::move(next));
    }
    return blocks;
}

std::array<uint16_t, 4> CVersionInfo::numbers() const
{
    const auto most = loadNumber<uint32_t>(&bytes_[root_.value + 8]),
               least = loadNumber<uint32_t>(&bytes_[root_.value + 12]);
    return {HIWORD(most), LOWORD(most), HIWORD(least), LOWORD(least)};
}

Result<void> CVersionInfo::setText(const CVersionBlock& text, const std::string& version)
{
    if (version.size() >= text.valueLength)
        return isWide_ ? Status::VersionTooLong : Status::BufferTooSmall;
    std::fill_n(&bytes_[text.value], text.valueBytes, std::byte{0});
    for (size_t i = 0; i < version.size(); i++)
        bytes_[text.value + i * text.valueBytes / text.valueLength] = std::byte(version[i]);
    return {};
}

Result<void> CVersionInfo::setNumbers(const std::array<uint16_t, 4>& numbers)
{
    const std::string version = std::to_string(numbers[0]) + '.' + std::to_string(numbers[1]) + '.'
        + std::to_string(numbers[2]) + '.' + std::to_string(numbers[3]);
    CVersionInfo changed = *this;  // all of it or nothing
    storeNumber<uint32_t>(&changed.bytes_[root_.value + 8], MAKELONG(numbers[1], numbers[0]));
    storeNumber<uint32_t>(&changed.bytes_[root_.value + 12], MAKELONG(numbers[3], numbers[2]));

    TRY_SET(const auto parts, blocksIn(root_));
    bool found = false;
    for (const CVersionBlock& part : parts) {
        if (part.key != "StringFileInfo")
            continue;
        TRY_SET(const auto tables, blocksIn(part));
        for (const CVersionBlock& table : tables) {
            TRY_SET(const auto texts, blocksIn(table));
            for (const CVersionBlock& text : texts) {
                if (text.key != "FileVersion")
                    continue;
                TRY(changed.setText(text, version));
                found = true;
            }
        }
    }
    if (!found)
        return Status::NoVersionText;
    bytes_ = std::move(changed.bytes_);
    return {};
}

CExeFile::CExeFile() = default;
CExeFile::~CExeFile() = default;

Result<CVersionInfo*> CExeFile::version()
{
    if (!version_) {
        TRY_SET(version_, CVersionInfo::load(*this));
    }
    return version_.get();
}

Result<void> CStreamExeFile::read(uint32_t position, void* buffer, uint32_t count)
{
    return ObjFileReadLong(stream_, position, buffer, count);
}

Result<void> CStreamExeFile::write(uint32_t position, const void* buffer, uint32_t count)
{
    return ObjFileWriteLong(stream_, position, buffer, count);
}

Result<uint32_t> ExeBookLocation(CExeFile& file) { return file.bookLocation(); }

Result<void> ExeWriteBookLocation(CExeFile& file, uint32_t location)
{
    TRY_SET(const FoundResource place, marker(file, bookLocationMarker));
    TRY(file.number<uint32_t>(place.data));
    return file.write(place.data, &location, sizeof location);
}

Result<void> ExeWriteBookFlag(CExeFile& file, int on)
{
    TRY_SET(const FoundResource place, marker(file, bookFlagsMarker));
    TRY_SET(uint8_t flags, file.number<uint8_t>(place.data));
    flags = uint8_t((flags & ~1) | (on != 0));
    return file.write(place.data, &flags, sizeof flags);
}

Result<void> ExeReplaceIcon(CExeFile& file, std::span<const std::byte> icon, uint32_t* length)
{
    TRY_SET(CExeFormat* const format, file.format());
    if (format->isPlainBook())
        return Status::NotABook;
    TRY_SET(const auto images, imagesOf(icon));
    return format->isPE() ? replaceIcon32(file, *format, images) : replaceIcon16(file, *format, images, length);
}

Result<void> ExeGetVersion(CExeFile& file, uint16_t* a, uint16_t* b, uint16_t* c, uint16_t* d)
{
    *a = *b = *c = *d = 0;
    TRY_SET(const CVersionInfo* const version, file.version());
    const auto numbers = version->numbers();
    *a = numbers[0], *b = numbers[1], *c = numbers[2], *d = numbers[3];
    return {};
}

Result<void> ExeSetVersion(CExeFile& file, uint16_t a, uint16_t b, uint16_t c, uint16_t d, int write)
{
    TRY_SET(CVersionInfo* const version, file.version());
    TRY(version->setNumbers({a, b, c, d}));
    return write ? version->store(file) : Result<void>();
}

Result<uint32_t> writeStub(CExeFile& file, int kind, std::span<const std::byte> icon, uint32_t bookFlags,
                           uint16_t minorVersion)
{
    const auto stub = stubOfKind(kind);
    if (stub.empty())
        return Status::NotFound;
    auto length = uint32_t(stub.size());
    TRY(file.write(0, stub.data(), length));

    if (!icon.empty())
        TRY(ExeReplaceIcon(file, icon, &length));
    TRY(ExeWriteBookLocation(file, length));
    TRY(ExeWriteBookFlag(file, bookFlags >> 15 & 1));
    uint16_t a, b, c, d;
    TRY(ExeGetVersion(file, &a, &b, &c, &d));
    TRY(ExeSetVersion(file, a, b, c, minorVersion, 1));
    return length;
}

}
