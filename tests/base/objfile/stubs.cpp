// Books behind stubs, the stubs' icons and versions.

#include "base/objfile/stubs.h"
#include "common/records.h"
#include "platform/module.h"
#include "tests/must.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

namespace {

// A program file held in a string, so that tests can damage, cut and compare its bytes directly.
// Editing never makes the string shorter.
class MemoryFile final : public CExeFile {
public:
    MemoryFile() = default;
    explicit MemoryFile(std::string bytes) : bytes(std::move(bytes)) {}

    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        // The sum is taken in 64 bits: 0xFFFFFFF0 + 0x20 would wrap to 0x10 in 32 bits and pass
        // for a position inside the file. A read that would go past the end copies nothing.
        if (uint64_t{position} + count > bytes.size())
            return Status::ReadFailed;
        std::copy_n(&bytes[position], count, static_cast<char*>(buffer));
        return {};
    }
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override
    {
        bytes.resize(std::max<size_t>(bytes.size(), position + count));
        std::copy_n(static_cast<const char*>(buffer), count, &bytes[position]);
        return {};
    }

    std::string bytes;
};

// The fields are taken as given and not checked against each other, so a test can describe an
// image of any length from the 40 bytes of its header upwards.
struct Image {
    int size, colours, bits;
    size_t bytes;
};

// An icon file whose images hold the given letter behind their headers.
std::vector<std::byte> iconFile(const std::vector<Image>& images, char letter)
{
    RecordWriter writer;
    writer.fields(uint16_t(0), uint16_t(1), uint16_t(images.size()));
    // The images start behind the 6 bytes of the directory and its 16-byte entries: with two
    // images the first lies at 38, and a first one of 744 bytes puts the second at 782.
    auto offset = uint32_t(6 + 16 * images.size());
    for (const Image& i : images) {
        writer.fields(uint8_t(i.size), uint8_t(i.size), uint8_t(i.colours), uint8_t(0), uint16_t(1), uint16_t(i.bits));
        writer.fields(uint32_t(i.bytes), offset);
        offset += uint32_t(i.bytes);
    }
    for (const Image& i : images) {
        // The height is doubled because an icon's bitmap header counts the colour rows and the
        // mask rows together.
        writer.fields(uint32_t(40), uint32_t(i.size), uint32_t(2 * i.size), uint16_t(1), uint16_t(i.bits));
        // 16 bytes of the header are written by now; these 24 zeros complete its 40. The letters
        // then fill the image up to the length that the directory gave.
        writer.out.resize(writer.out.size() + 24);
        writer.out.resize(writer.out.size() + i.bytes - 40, std::byte(letter));
    }
    return writer.out;
}

// Looks the resource up through the file's own tables and cuts its bytes out of the string. A
// missing format or resource ends the test.
std::string resource(MemoryFile& file, ResourceKey type, ResourceKey name)
{
    const auto format = file.format();
    REQUIRE(format);
    const auto place = (*format)->findResource(type, name);
    REQUIRE(place);
    return file.bytes.substr(place->data, place->size);
}

// Gathers the four output parameters in one value that can be compared; a failure comes back as
// its status.
Result<std::array<uint16_t, 4>> versionOf(MemoryFile& file)
{
    std::array<uint16_t, 4> v;
    TRY(ExeGetVersion(file, &v[0], &v[1], &v[2], &v[3]));
    return v;
}

std::string stub(int kind)
{
    MemoryFile file;
    must(writeStub(file, kind, {}, 0, 0));
    return file.bytes;
}

}

TEST_CASE("a book behind each stub is found again, with its version and flag")
{
    const auto icon = iconFile({{32, 16, 4, 744}, {16, 16, 4, 296}}, 'n');
    for (const int kind : {0, 1, 2, 3, 9}) {
        CAPTURE(kind);
        MemoryFile file;
        const uint32_t location = must(writeStub(file, kind, icon, 0x8000, 7));
        // The stub may end before the place kept for the book. The gap is filled with zeros, and
        // the check behind it fails if the stub reaches beyond that place.
        file.bytes.resize(std::max<size_t>(file.bytes.size(), location));
        CHECK(location == file.bytes.size());
        file.bytes += "\x03JBO";

        // A new object over the same bytes, so that the answers come from the file and not from
        // anything remembered while it was written.
        MemoryFile reopened(file.bytes);
        CHECK(must(ExeBookLocation(reopened)) == location);
        CHECK(resource(reopened, 10, "ZZZVLKFLAGS")[0] == 1);
        CHECK(must(versionOf(reopened)) == std::array<uint16_t, 4>{9, 0, 1, 7});
        // The first 40 bytes are the image's header. Of the 744, 704 letters follow, of which 700
        // are compared.
        CHECK(resource(reopened, 3, kind == 2 ? 1 : 3).substr(40, 700) == std::string(700, 'n'));
    }
}

TEST_CASE("a new icon replaces those of its kinds and leaves the others")
{
    // The largest has a size that the stub hasn't.
    const auto icon = iconFile({{16, 16, 4, 296}, {32, 2, 1, 304}, {48, 0, 8, 5000}}, 'n');
    MemoryFile file(stub(0));
    const std::string before = resource(file, 3, 1);
    auto length = uint32_t(file.bytes.size());
    must(ExeReplaceIcon(file, icon, &length));
    CHECK(length == file.bytes.size());
    // The image with number 1 must come through unchanged, while 5 and 6 now end in the new
    // letter.
    CHECK(resource(file, 3, 1) == before);
    CHECK(resource(file, 3, 5).back() == 'n');
    CHECK(resource(file, 3, 6).back() == 'n');

    const std::string group = resource(file, 14, "MYICON");
    // A group has 6 bytes of header, with the count at 4, and then 14 bytes for each image: the
    // width first, the image's number 12 bytes on. So the entries start at 6 and 20, and their
    // numbers lie at 18 and 32.
    CHECK(group[4] == 2);
    CHECK(group[6] == 32);
    CHECK(loadNumber<uint16_t>(&group[18]) == 5);
    CHECK(group[20] == 16);
    CHECK(loadNumber<uint16_t>(&group[32]) == 6);
}

TEST_CASE("an icon file that lies about its images changes nothing")
{
    const auto icon = iconFile({{32, 16, 4, 744}}, 'n');
    // The sizes end inside the 6-byte directory, inside the first entry (6 + 16 = 22 bytes) and
    // one byte before the end of the image.
    for (const size_t size : {size_t{5}, size_t{20}, icon.size() - 1}) {
        CAPTURE(size);
        for (const int kind : {0, 2}) {
            MemoryFile file(stub(kind));
            const std::string before = file.bytes;
            auto length = uint32_t(before.size());
            CHECK(ExeReplaceIcon(file, std::span(icon).first(size), &length).status() == Status(2));
            CHECK(file.bytes == before);
        }
    }
}

TEST_CASE("a version text must be shorter than its room")
{
    for (const int kind : {0, 2}) {
        CAPTURE(kind);
        const bool wide = kind == 0;
        MemoryFile file(stub(kind));
        // The lengths are given because the wide key has zeros inside, at which a plain C string
        // would end: 11 letters and the terminator make 24 bytes, or 12 in the narrow form.
        const std::string key =
            wide ? std::string("F\0i\0l\0e\0V\0e\0r\0s\0i\0o\0n\0\0\0", 24) : std::string("FileVersion\0", 12);
        // Steps back from the key to the start of its block. Three 16-bit fields precede the key
        // in the wide form, two in the narrow one; the second, at + 2, is the length of the value.
        const size_t text = file.bytes.find(key) - (wide ? 6 : 4);
        REQUIRE(text < file.bytes.size());

        storeNumber<uint16_t>(&file.bytes[text + 2], 9);
        MemoryFile small(file.bytes);
        const auto tooLong = Status(wide ? 246 : 18);
        CHECK(ExeSetVersion(small, 10, 20, 30, 4, 1).status() == tooLong);  // 10 characters
        // A refused version must leave no part of itself behind.
        CHECK(small.bytes == file.bytes);
        CHECK(ExeSetVersion(small, 10, 20, 3, 4, 1).status() == tooLong);  // 9
        must(ExeSetVersion(small, 10, 2, 3, 4, 1));                        // 8
        MemoryFile reopened(small.bytes);
        CHECK(must(versionOf(reopened)) == std::array<uint16_t, 4>{10, 2, 3, 4});
    }
}

TEST_CASE("what is no book is refused, each with its reason")
{
    const auto changed = [](int kind, const std::function<void(std::string&)>& change) {
        std::string bytes = stub(kind);
        change(bytes);
        return bytes;
    };
    // Both names must have the same length, or the bytes behind them would move away from the
    // offsets in the tables.
    const auto rename = [](const char* from, const char* to) {
        return [=](std::string& bytes) { bytes.replace(bytes.find(from), std::strlen(from), to); };
    };
    const struct {
        std::string name, bytes;
        // The statuses expected from ExeBookLocation and from ExeGetVersion. A plain book is a
        // success at location 0, so only the status tells it from a refusal. The marker's name is
        // matched with its case, and a stub without it still has a version.
        STATUS location, version;
    } cases[] = {
        {"plain book", std::string("\x03JBO\x01\0\0\x09", 8), 0, 121},
        {"empty", "", 3, 3},
        {"text", "This is a letter.", 3, 3},
        {"program of the oldest kind", std::string("MZ") + std::string(100, '\0'), 3, 3},
        {"16-bit library", changed(2, [](std::string& b) { b[64 + 13] |= char(0x80); }), 3, 3},
        {"marker in other letters", changed(2, rename("ZZZVLKBOOKLOC", "ZZZVLKBookLoc")), 3, 0},
        {"no resources", changed(0, rename(".rsrc", ".data")), 3, 66},
        {"headers cut off", stub(0).substr(0, 0x100), 11, 11},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        MemoryFile file(c.bytes);
        const auto location = ExeBookLocation(file);
        CHECK(location.valueOr(0) == 0);
        CHECK(location.status() == Status(c.location));
        CHECK(versionOf(file).status() == Status(c.version));
    }
}

// Every byte of the tables is changed; what comes of it stays near the file.
TEST_CASE("damaged stubs are read and edited without harm")
{
    const auto icon = iconFile({{32, 16, 4, 744}, {16, 16, 4, 296}}, 'n');
    for (const int kind : {0, 2}) {
        const std::string whole = stub(kind);
        const size_t tables = kind == 2 ? 0x200 : 0x6A0;
        size_t largest = 0;
        for (size_t i = 0; i < tables; i++) {
            for (const char value : {'\0', '\x7F', '\xFF'}) {
                // A new copy each time, so that exactly one byte is wrong. The three edits then
                // run on the same damaged file, whatever the ones before them answered.
                MemoryFile file(whole);
                file.bytes[i] = value;
                auto length = uint32_t(whole.size());
                (void)ExeWriteBookLocation(file, length);
                (void)ExeSetVersion(file, 1, 2, 3, 4, 1);
                (void)ExeReplaceIcon(file, icon, &length);
                // The results don't matter here. A damaged offset or size must not blow the file
                // up, which the limit of 1 MiB below checks.
                largest = std::max(largest, file.bytes.size());
            }
        }
        CHECK(largest < 1 << 20);
    }
}

TEST_CASE("other programs see the resources of the 32-bit stub")
{
    const std::string path = std::string(std::getenv("VELLUMIA_HOME")) + "/stub.exe";
    std::FILE* out = std::fopen(path.c_str(), "wb");
    const std::string bytes = stub(0);
    std::fwrite(bytes.data(), 1, bytes.size(), out);
    // Closing writes out what is still buffered; objdump, which starts next, would otherwise see
    // an incomplete file.
    std::fclose(out);

    std::string listing;
    std::FILE* objdump = popen(("objdump -p " + path).c_str(), "r");
    // The output is read to its end before pclose, whose result then tells whether objdump
    // accepted the file.
    for (int c; (c = std::fgetc(objdump)) != EOF;)
        listing += char(c);
    REQUIRE(pclose(objdump) == 0);
    // The last entry is the type number 16, that of version resources.
    for (const std::string name : {"ZZZVLKBOOKLOC", "ZZZVLKFLAGS", "MYICON", "ID: 0x000010"}) {
        CAPTURE(name);
        CHECK(listing.find(name) != std::string::npos);
    }
}
