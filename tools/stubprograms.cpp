// stubprograms <folder>
//
// Writes the small programs that stand in front of books saved as programs, and
// the texts that make them resources of the object store (stubs-store.txt) and
// of the language library (stubs-language.txt).
//
// They are programs of another system: 16-bit ("NE") and 32-bit ("PE"). When
// run they end at once. What counts are their resources: two markers for the
// place and the flags of the book, an icon in six kinds that a book's own icon
// can replace, and a version whose text has room for any other.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

struct Bytes : std::string {
    using std::string::string;

    Bytes& number(uint64_t value, int width)
    {
        for (int i = 0; i < width; i++)
            *this += char(value >> 8 * i);
        return *this;
    }
    Bytes& words(std::initializer_list<uint32_t> values)
    {
        for (const uint32_t value : values)
            number(value, 2);
        return *this;
    }
    Bytes& longs(std::initializer_list<uint32_t> values)
    {
        for (const uint32_t value : values)
            number(value, 4);
        return *this;
    }
    Bytes& align(size_t unit)
    {
        resize((size() + unit - 1) / unit * unit);
        return *this;
    }
    Bytes& wide(std::string_view text)
    {
        for (const char c : text)
            number(uint8_t(c), 2);
        return *this;
    }
};

enum Width { Narrow, Wide };  // texts of 16-bit and of 32-bit programs

struct Resource {
    uint16_t type, id;
    std::string name;  // instead of the id
    Bytes data;
};

struct IconKind {
    int size, bits, colours;
};

// A new icon replaces the one of its kind with the same number of bytes.
constexpr IconKind iconKinds[] = {{48, 8, 0}, {32, 8, 0}, {32, 4, 16}, {32, 4, 8}, {32, 1, 2}, {16, 4, 16}};

// A closed book: spine, cover and a label.
int colourAt(double x, double y)
{
    enum { none, navy = 4, grey = 8, white = 15 };
    const auto inside = [&](double left, double top, double right, double bottom) {
        return x > left && x < right && y > top && y < bottom;
    };
    if (inside(0.4, 0.25, 0.75, 0.45))
        return white;
    if (inside(0.15, 0.08, 0.28, 0.92))
        return grey;
    return inside(0.28, 0.08, 0.86, 0.92) ? navy : none;
}

Bytes iconImage(const IconKind& kind)
{
    static constexpr uint32_t basic[] = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080, 0x800080,
                                         0x008080, 0xC0C0C0, 0x808080, 0xFF0000, 0x00FF00, 0xFFFF00,
                                         0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};
    Bytes image;
    image.longs({40, uint32_t(kind.size), uint32_t(kind.size) * 2})
        .words({1, uint32_t(kind.bits)})
        .longs({0, 0, 0, 0, 0, 0});
    for (int i = 0; i < 1 << kind.bits; i++)
        image.number(kind.bits == 1 ? basic[i * 15] : i < 16 ? basic[i] : uint32_t(i) * 0x010101, 4);

    const auto rows = [&](int bits, auto pixel) {
        for (int y = kind.size - 1; y >= 0; y--) {
            const size_t start = image.size();
            unsigned byte = 0;
            for (int x = 0; x < kind.size; x++) {
                byte = byte << bits | pixel((x + 0.5) / kind.size, (y + 0.5) / kind.size);
                if ((x + 1) * bits % 8 == 0)
                    image += char(byte);
            }
            image.resize(start + (image.size() - start + 3) / 4 * 4);
        }
    };
    rows(kind.bits,
         [&](double x, double y) { return unsigned(kind.bits == 1 ? colourAt(x, y) == 15 : colourAt(x, y)); });
    rows(1, [](double x, double y) { return unsigned(colourAt(x, y) == 0); });
    return image;
}

// One block of a version resource, with those inside it.
Bytes versionBlock(Width width, std::string_view key, const Bytes& value, uint16_t valueLength,
                   const std::vector<Bytes>& inner)
{
    Bytes block;
    block.words({0, valueLength});
    if (width == Wide) {
        block.number(value.size() != valueLength, 2);
        block.wide(key).number(0, 2);
    } else {
        block += key;
        block += '\0';
    }
    block.align(4) += value;
    for (const Bytes& child : inner)
        block.align(4) += child;
    block[0] = char(block.size());
    block[1] = char(block.size() >> 8);
    return block;
}

Bytes versionText(Width width, std::string_view key, std::string_view text, size_t room)
{
    Bytes value;
    if (width == Wide)
        value.wide(text).resize(2 * room);
    else
        value.append(text).resize(room);
    return versionBlock(width, key, value, uint16_t(room), {});
}

Bytes versionData(Width width)
{
    Bytes numbers;
    numbers.longs({0xFEEF04BD, 0x10000, 9 << 16, 1 << 16, 9 << 16, 1 << 16, 0x3F, 0});
    numbers.longs({width == Wide ? 0x40004u : 0x10001u, 1, 0, 0, 0});
    const Bytes table = versionBlock(width, "040904E4", {}, 0,
                                     {
                                         versionText(width, "FileDescription", "Vellumia book", 14),
                                         versionText(width, "FileVersion", "9.0.1.0", 32),
                                         versionText(width, "ProductName", "Vellumia", 9),
                                     });
    return versionBlock(width, "VS_VERSION_INFO", numbers, uint16_t(numbers.size()),
                        {versionBlock(width, "StringFileInfo", {}, 0, {table})});
}

// In the order in which both kinds of tables want them: by type, names before numbers.
std::vector<Resource> resourcesOf(Width width)
{
    std::vector<Resource> all;
    Bytes group;
    group.words({0, 1, uint32_t(std::size(iconKinds))});
    for (uint16_t id = 1; const IconKind& kind : iconKinds) {
        all.push_back({3, id, "", iconImage(kind)});
        for (const int byte : {kind.size, kind.size, kind.colours, 0})
            group += char(byte);
        group.words({1, uint32_t(kind.bits)}).longs({uint32_t(all.back().data.size())}).words({id});
        id++;
    }
    all.push_back({10, 0, "ZZZVLKBOOKLOC", Bytes(4, '\0')});
    all.push_back({10, 0, "ZZZVLKFLAGS", Bytes(1, '\0')});
    all.push_back({14, 0, "MYICON", group});
    all.push_back({16, 1, "", versionData(width)});
    return all;
}

template<class Action> void eachType(const std::vector<Resource>& resources, Action action)
{
    for (size_t first = 0; first < resources.size();) {
        size_t end = first;
        while (end < resources.size() && resources[end].type == resources[first].type)
            end++;
        action(first, end);
        first = end;
    }
}

// Types, then names, then languages, each a directory; behind them the places
// of the data, the names and the data.
Bytes resourceSection(const std::vector<Resource>& resources, uint32_t address)
{
    constexpr uint32_t directory = 0x80000000, english = 1033;
    uint32_t types = 0, names = 0;
    eachType(resources, [&](size_t, size_t) { types++; });
    const auto count = uint32_t(resources.size());
    const uint32_t languages = 16 + 8 * types + 16 * types + 8 * count;
    const uint32_t places = languages + 24 * count;
    const uint32_t texts = places + 16 * count;
    for (const Resource& r : resources)
        names += r.name.empty() ? 0 : uint32_t(2 + 2 * r.name.size());

    Bytes root, named, last, place, text;
    root.longs({0, 0, 0}).words({0, types});
    eachType(resources, [&](size_t first, size_t end) {
        root.longs({resources[first].type, directory | uint32_t(16 + 8 * types + named.size())});
        const auto texted =
            uint32_t(std::count_if(&resources[first], &resources[0] + end, [](auto& r) { return !r.name.empty(); }));
        named.longs({0, 0, 0}).words({texted, uint32_t(end - first) - texted});
        for (size_t i = first; i < end; i++) {
            const std::string& name = resources[i].name;
            named.longs({name.empty() ? resources[i].id : directory | uint32_t(texts + text.size()),
                         directory | uint32_t(languages + 24 * i)});
            if (!name.empty())
                text.words({uint32_t(name.size())}).wide(name);
        }
    });
    Bytes data;
    const uint32_t dataStart = (texts + names + 3) / 4 * 4;
    for (uint32_t i = 0; i < count; i++) {
        last.longs({0, 0, 0}).words({0, 1}).longs({english, places + 16 * i});
        place.longs({address + dataStart + uint32_t(data.size()), uint32_t(resources[i].data.size()), 0, 0});
        data += resources[i].data;
        data.align(4);
    }
    Bytes section;
    section += root + named + last + place + text;
    section.align(4) += data;
    return section;
}

// Begins as a program of an even older system, with the place of the real header.
Bytes oldHeader()
{
    Bytes header;
    header.words({0x5A4D, 0x40, 1, 0, 4, 0, 0xFFFF, 0, 0xB8, 0, 0, 0, 0x40});
    header.resize(60);
    header.number(64, 4);
    return header;
}

Bytes program32(const Bytes& code)
{
    constexpr uint32_t page = 0x1000, block = 0x200;
    const auto blocks = [](size_t size) { return uint32_t((size + block - 1) / block * block); };
    const Bytes resources = resourceSection(resourcesOf(Wide), 2 * page);
    const uint32_t imageSize = uint32_t(2 * page + (resources.size() + page - 1) / page * page);

    Bytes out = oldHeader();
    out.append("PE\0\0", 4);
    out.words({0x14C, 2}).longs({0, 0, 0}).words({224, 0x10F});
    out.words({0x10B, 9}).longs({blocks(code.size()), blocks(resources.size()), 0, page, page, 2 * page});
    out.longs({0x400000, page, block}).words({4, 0, 9, 0, 4, 0}).longs({0, imageSize, block, 0});
    out.words({2, 0}).longs({0x100000, 0x1000, 0x100000, 0x1000, 0, 16});
    out.longs({0, 0, 0, 0, 2 * page, uint32_t(resources.size())});
    out.resize(out.size() + 13 * 8);

    const auto section = [&](std::string name, const Bytes& data, uint32_t address, uint32_t place, uint32_t flags) {
        name.resize(8);
        out += name;
        out.longs({uint32_t(data.size()), address, blocks(data.size()), place, 0, 0, 0, flags});
    };
    section(".text", code, page, block, 0x60000020);
    section(".rsrc", resources, 2 * page, block + blocks(code.size()), 0xC0000040);
    out.align(block) += code;
    out.align(block) += resources;
    return out.align(block);
}

Bytes program16()
{
    constexpr uint32_t unitShift = 4, unit = 1 << unitShift, header = 64;
    const std::vector<Resource> resources = resourcesOf(Narrow);
    const Bytes code("\xB8\x00\x4C\xCD\x21", 5);  // end with 0

    Bytes names;
    size_t types = 0;
    eachType(resources, [&](size_t, size_t) { types++; });
    const size_t namesStart = 2 + 8 * types + 12 * resources.size() + 2;
    const size_t tableSize = namesStart + [&] {
        size_t size = 1;
        for (const Resource& r : resources)
            size += r.name.empty() ? 0 : r.name.size() + 1;
        return size;
    }();

    const uint32_t segments = 64, table = segments + 8, residents = uint32_t(table + tableSize);
    Bytes resident;
    resident.append("\x08VLBOOK16\0\0\0", 12);
    const uint32_t entries = uint32_t(residents + resident.size());
    const uint32_t codeStart = (header + entries + 2 + unit - 1) / unit;

    Bytes data;
    data += code;
    data.align(unit);
    Bytes rows;
    rows.words({unitShift});
    eachType(resources, [&](size_t first, size_t end) {
        rows.words({0x8000u | resources[first].type, uint32_t(end - first), 0, 0});
        for (size_t i = first; i < end; i++) {
            const Resource& r = resources[i];
            const auto id = r.name.empty() ? 0x8000u | r.id : uint32_t(namesStart + names.size());
            if (!r.name.empty()) {
                names += char(r.name.size());
                names += r.name;
            }
            rows.words({uint32_t(codeStart + data.size() / unit), uint32_t((r.data.size() + unit - 1) / unit), 0x0C50,
                        id, 0, 0});
            data += r.data;
            data.align(unit);
        }
    });
    rows.words({0});
    rows += names;
    rows += '\0';

    Bytes out = oldHeader();
    out.words({0x454E, 9});
    out.words({entries, 2}).longs({0}).words({0x0302, 0, 0x400, 0x1000}).longs({0x10000, 0});
    out.words({1, 0, 0, segments, table, residents, entries, entries}).longs({header + residents});
    out.words({0, unitShift, 0, 2, 0, 0, 0, 0x30A});
    out.words({codeStart, uint32_t(code.size()), 0x0D50, uint32_t(code.size())});
    out += rows;
    out += resident;
    out.number(0, 2).align(unit) += data;
    return out;
}

void write(const std::filesystem::path& path, std::string_view contents)
{
    std::ofstream out(path, std::ios::binary);
    out.write(contents.data(), std::streamsize(contents.size()));
    out.close();
    if (!out) {
        std::fprintf(stderr, "%s can't be written\n", path.c_str());
        std::exit(1);
    }
}

// As the store keeps them: the length in front.
void writeStub(const std::filesystem::path& path, const Bytes& program)
{
    Bytes out;
    out.number(program.size(), 4);
    write(path, out + program);
}

}

int main(int argc, char** argv)
{
    if (argc != 2)
        return 2;
    const std::filesystem::path folder = argv[1];
    std::filesystem::create_directories(folder);

    const Bytes code("\x31\xC0\xC3", 3);  // answer 0
    Bytes loader = code;
    loader.append(std::string_view("\0ZZZVLKSPAWNPATH\0ZZZVLKALTPATH\0", 32));
    writeStub(folder / "stub16.bin", program16());
    writeStub(folder / "stub32.bin", program32(code));
    writeStub(folder / "stub-loader.bin", program32(loader));
    write(folder / "stubs-store.txt", "file 713 712 stub16.bin\nfile 713 714 stub32.bin\n");
    write(folder / "stubs-language.txt", "file 713 7000 stub-loader.bin\n");
}
