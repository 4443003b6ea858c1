// Fonts and text output.

#include <doctest/doctest.h>

#include "platform/endrequest.h"
#include "platform/font.h"
#include "platform/fontfile.h"
#include "platform/inner/path.h"
#include "platform/inner/surface.h"
#include "platform/test.h"

#include "tests/platform/picture.h"

#include <QtEndian>

#include <atomic>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <sys/resource.h>

using namespace platform;

namespace {

struct Page {
    explicit Page(int width, int height)
        : surface(MakeSurface(width, height, false)), context(MakeContext(surface, {}, surface->rect(), {}))
    {
    }
    ~Page() { DeleteDC(context); }
    Page(const Page&) = delete;
    Page& operator=(const Page&) = delete;

    void select(int height, const char* face, int weight = FW_NORMAL, bool italic = false, int turned = 0)
    {
        const HFONT font = CreateFont(height, 0, turned, 0, weight, italic, 0, 0, 0, 0, 0, 0, 0, face);
        const HGDIOBJ before = SelectObject(context, font);
        DeleteObject(before);
    }

    void write(int x, int y, std::string_view text) { CHECK(TextOut(context, x, y, text.data(), int(text.size()))); }

    std::shared_ptr<Surface> surface;
    HDC context;
};

}

TEST_CASE("text stands where its alignment, format and turn put it")
{
    Page page(340, 166);
    const HDC c = page.context;
    SetBkColor(c, RGB(255, 240, 160));
    page.select(-13, "Arial");
    const auto cross = [&](int x, int y) {
        PatBlt(c, x - 3, y, 7, 1, PATINVERT);
        PatBlt(c, x, y - 3, 1, 7, PATINVERT);
    };
    int y = 12;
    for (const uint32_t align : {TA_LEFT | TA_TOP, TA_CENTER | TA_BASELINE, TA_RIGHT | TA_BOTTOM}) {
        SetTextAlign(c, align);
        page.write(60, y, "Align\xE9");
        cross(60, y);
        y += 28;
    }
    SetTextAlign(c, TA_LEFT);
    SetTextColor(c, RGB(160, 0, 0));
    SetTextJustification(c, 20, 3);
    page.write(4, 88, "three gaps are wide");
    SetTextJustification(c, 0, 0);
    const int steps[] = {12, 14, 16, 18, 20};
    CHECK(ExtTextOut(c, 4, 108, 0, nullptr, "steps", 5, steps));
    const RECT part{4, 130, 60, 140};
    CHECK(ExtTextOut(c, 8, 127, ETO_OPAQUE | ETO_CLIPPED, &part, "clipped text", 12, nullptr));

    SetBkMode(c, TRANSPARENT);
    SetTextColor(c, 0);
    const struct {
        RECT place;
        uint32_t format;
        const char* text;
    } boxes[] = {
        {{130, 4, 240, 60}, DT_WORDBREAK | DT_CENTER, "words that break where the box ends"},
        {{130, 66, 240, 90}, DT_SINGLELINE | DT_VCENTER | DT_RIGHT, "&File && more"},
        {{130, 96, 240, 120}, DT_SINGLELINE | DT_BOTTOM | DT_NOPREFIX, "&File cut at the end"},
        {{130, 126, 240, 160}, DT_EXPANDTABS, "a\tb\tc\r\nlonger\tb"},
    };
    for (const auto& box : boxes) {
        FrameRect(c, &box.place, HBRUSH(GetStockObject(LTGRAY_BRUSH)));
        RECT place = box.place;
        CHECK(DrawText(c, box.text, -1, &place, box.format) % 15 == 0);
    }
    page.select(-13, "Times New Roman", FW_BOLD, true);
    page.write(4, 150, "Slanted, bold");
    page.select(-13, "Courier New", FW_NORMAL, false, 2700);
    page.write(280, 10, "downwards");
    page.select(-13, "Arial", FW_NORMAL, false, 450);
    page.write(290, 100, "upwards");
    CHECK(looksLike(page.surface->image, "text"));
}

TEST_CASE("a scaled context draws and measures fonts at its scale")
{
    Page plain(200, 40), scaled(200, 40);
    SetMapMode(scaled.context, MM_ANISOTROPIC);
    SetWindowExtEx(scaled.context, 1440, 1440, nullptr);
    SetViewportExtEx(scaled.context, 96, 96, nullptr);
    plain.select(-16, "Arial");
    scaled.select(-16 * 15, "Arial");
    plain.write(10, 5, "Page units");
    scaled.write(150, 75, "Page units");
    CHECK(scaled.surface->bits == plain.surface->bits);
    SIZE pixels, units;
    GetTextExtentPoint32(plain.context, "Page", 4, &pixels);
    GetTextExtentPoint32(scaled.context, "Page", 4, &units);
    CHECK(units == SIZE{pixels.cx * 15, pixels.cy * 15});
}

TEST_CASE("cells hold what is drawn, and their widths add up")
{
    std::string all;
    for (int i = 33; i < 256; i++)
        all += char(i);
    for (const char* face : {"Arial", "Times New Roman", "Courier New"})
        for (int size = 8; size <= 72; size += size < 20 ? 1 : 13)
            for (const int height : {size, -size}) {
                CAPTURE(face);
                CAPTURE(height);
                Page page(size * 260, size * 3);
                page.select(height, face);
                TEXTMETRIC metrics;
                REQUIRE(GetTextMetrics(page.context, &metrics));
                CHECK(metrics.tmAscent + metrics.tmDescent == metrics.tmHeight);
                if (height > 0)
                    CHECK(metrics.tmHeight == height);
                int widths[256], sum = 0;
                REQUIRE(GetCharWidth32(page.context, 0, 255, widths));
                for (const char c : all)
                    sum += widths[uint8_t(c)];
                SIZE extent;
                REQUIRE(GetTextExtentPoint32(page.context, all.data(), int(all.size()), &extent));
                CHECK(extent == SIZE{sum, metrics.tmHeight});

                page.write(0, size, all);
                const auto drawn = [&](int from, int to) {
                    return std::any_of(page.surface->row(from), page.surface->row(to),
                                       [](uint32_t p) { return p != 0xFFFFFFFF; });
                };
                CHECK_FALSE(drawn(0, size));
                CHECK(drawn(size, size + metrics.tmHeight));
                CHECK_FALSE(drawn(size + metrics.tmHeight, size * 3));

                if (size == 8)
                    continue;
                // Accents of capitals must not be lost on the way.
                Page plain(size * 2, size * 2), accent(size * 2, size * 2);
                plain.select(height, face);
                accent.select(height, face);
                plain.write(0, 0, "O");
                accent.write(0, 0, "\xD6");
                CHECK(plain.surface->bits != accent.surface->bits);
            }
}

namespace {

// A font that nobody has: a copy of one with letters of equal width, renamed.
std::string makeFontFile(const std::string& folder)
{
    for (const auto& file : std::filesystem::recursive_directory_iterator("/usr/share/fonts"))
        if (file.path().filename() == "LiberationMono-Regular.ttf") {
            std::ostringstream read;
            read << std::ifstream(file.path(), std::ios::binary).rdbuf();
            std::string bytes = read.str();
            const std::string before = "Liberation Mono", after = "Vellumia Script";
            const auto rename = [&](const std::string& from, const std::string& to) {
                for (size_t at = 0; (at = bytes.find(from, at)) != std::string::npos; at += to.size())
                    bytes.replace(at, from.size(), to);
            };
            const auto wide = [](const std::string& text) {
                std::string result;
                for (const char c : text)
                    result += {0, c};
                return result;
            };
            rename(before, after);
            rename(wide(before), wide(after));
            std::ofstream(folder + "/script.ttf", std::ios::binary) << bytes;
            return DrivePath(folder + "/script.ttf");
        }
    return {};
}

std::string bigEndian(size_t number, size_t bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += char(number >> 8 * bytes);
    return text;
}

void replaceInTable(std::string& font, const char* table, size_t place, const std::string& bytes)
{
    const size_t tableAt = qFromBigEndian<quint32>(&font[font.find(table) + 8]);
    font.replace(tableAt + place, bytes.size(), bytes);
}

int countFamily(const ENUMLOGFONT* font, const TEXTMETRIC* metrics, uint32_t type, LPARAM count)
{
    if (std::string_view(font->elfLogFont.lfFaceName) == "Vellumia Script"
        && !(metrics->tmPitchAndFamily & TMPF_FIXED_PITCH) && type == TRUETYPE_FONTTYPE)
        ++*reinterpret_cast<int*>(count);
    return 1;
}

}

TEST_CASE("a font from a file changes texts at once, and its removal brings them back")
{
    const std::string folder = FolderPath(Folder::Temporary) + "/fonts";
    std::filesystem::create_directories(folder);
    const std::string file = makeFontFile(folder), resource = DrivePath(folder + "/script.fot");
    REQUIRE_MESSAGE(!file.empty(), "the Liberation fonts are needed");
    CHECK(CreateScalableFontResource(0, resource.c_str(), file.c_str(), nullptr));

    Page page(200, 20);
    page.select(-13, "Vellumia Script");
    const auto seen = [&] {
        SIZE extent;
        GetTextExtentPoint32(page.context, "iiiMMM", 6, &extent);
        int listed = 0;
        EnumFontFamilies(page.context, nullptr, countFamily, reinterpret_cast<LPARAM>(&listed));
        return GetTextFace(page.context) + ' ' + std::to_string(extent.cx) + ' ' + std::to_string(listed);
    };
    const std::string missing = "Liberation Sans 42 0", there = "Vellumia Script 48 1";
    CHECK(seen() == missing);
    for (const std::string& path : {file, resource}) {
        CHECK(AddFontResource(path.c_str()) == 1);
        CHECK(seen() == there);
        CHECK(AddFontResource(path.c_str()) == 1);  // counted
        CHECK(RemoveFontResource(path.c_str()));
        CHECK(seen() == there);
        CHECK(RemoveFontResource(path.c_str()));
        CHECK(seen() == missing);
        CHECK_FALSE(RemoveFontResource(path.c_str()));
    }
    CHECK(AddFontResource("C:\\missing.ttf") == 0);
}

TEST_CASE("who wants it to end doesn't wait for the last letter of a long line")
{
    Page page(60, 60);
    page.select(-200, "Liberation Sans");
    std::atomic<uint8_t> bothShiftKeys = 3;
    SetBreakFlag(&bothShiftKeys);
    const std::clock_t before = std::clock();
    page.write(0, 0, std::string(1'000'000, 'W'));
    CHECK(double(std::clock() - before) / CLOCKS_PER_SEC < 10);
    SetBreakFlag(nullptr);
}

TEST_CASE("a letter of many strokes is drawn, sharp text or not")
{
    const std::string folder = FolderPath(Folder::Temporary) + "/strokes";
    std::filesystem::create_directories(folder);
    const std::string file = makeFontFile(folder), path = NativePath(file);
    std::ostringstream read;
    read << std::ifstream(path, std::ios::binary).rdbuf();
    std::string font = read.str();

    // One outline, which goes up and down.
    constexpr size_t corners = 800, letterA = 36, letters = 675;
    std::string outline = bigEndian(1, 2) + std::string(8, '\0') + bigEndian(corners - 1, 2) + bigEndian(0, 2)
        + std::string(corners, '\1'),
                places;
    for (size_t i = 0; i < corners; i++)
        outline += bigEndian(1, 2);
    for (size_t i = 0; i < corners; i++)
        outline += bigEndian(size_t(i % 2 ? -1000 : 1000), 2);
    for (size_t i = 0; i < letters; i++)
        places += bigEndian(i > letterA ? outline.size() / 2 : 0, 2);
    replaceInTable(font, "glyf", 0, outline);
    replaceInTable(font, "loca", 0, places);
    std::ofstream(path, std::ios::binary) << font;

    REQUIRE(AddFontResource(file.c_str()) == 1);
    Page page(60, 60);
    PatBlt(page.context, 0, 0, 60, 60, WHITENESS);
    page.select(-40, "Vellumia Script");
    SetROP2(page.context, R2_MASKPEN);  // never smooth
    page.write(0, 0, "A");
    CHECK(std::ranges::count(page.surface->bits, page.surface->bits.back()) < 60 * 60);
    CHECK(RemoveFontResource(file.c_str()));
}

TEST_CASE("the styles of a stranger's font are as wide as they are in the files")
{
    const std::string own = "Liberation Sans", face = firstFamilyMark + own;
    std::vector<std::string> added;
    for (const std::string style : {"Regular", "Bold"}) {
        std::ifstream file("/usr/share/fonts/truetype/liberation/LiberationSans-" + style + ".ttf", std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        const auto harmless = GetHarmlessFont(std::as_bytes(std::span(bytes)), face, style);
        added.push_back(FolderPath(Folder::Temporary) + "/" + style + ".ttf");
        std::ofstream(NativePath(added.back()), std::ios::binary)
            .write(reinterpret_cast<const char*>(harmless.data()), std::streamsize(harmless.size()));
        REQUIRE(AddFontResource(added.back().c_str()) == 1);
    }
    Page page(60, 60);
    for (const int weight : {FW_NORMAL, FW_BOLD}) {
        const auto widthIn = [&](const std::string& which) {
            page.select(-100, which.c_str(), weight);
            SIZE extent;
            GetTextExtentPoint32(page.context, "Hamburg", 7, &extent);
            return extent.cx;
        };
        CHECK(widthIn(face) == widthIn(own));
    }
    for (const std::string& path : added)
        CHECK(RemoveFontResource(path.c_str()));
}

TEST_CASE("a font whose letters would hold the reader up is refused, and none brings programs of its own")
{
    std::ifstream file("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf", std::ios::binary);
    const std::string good(std::istreambuf_iterator<char>(file), {});
    const std::string face = firstFamilyMark + std::string("Liberation Mono");
    const auto quickJustNow = [&](const std::string& font) {
        const std::vector<std::byte> bytes = GetHarmlessFont(std::as_bytes(std::span(font)), face, "Regular");
        return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    const auto quick = [&](const std::string& font) {
        TestClock(60'000);  // those before it are forgotten
        return quickJustNow(font);
    };
    const auto workOf = [](auto whose) {
        rusage used{};
        getrusage(whose, &used);
        return double(used.ru_utime.tv_sec) + double(used.ru_utime.tv_usec) / 1e6;
    };
    const double own = workOf(RUSAGE_SELF), ofOthers = workOf(RUSAGE_CHILDREN);
    CHECK(good.find("fpgm") != good.npos);
    CHECK(!quick(good).empty());
    CHECK(quick(good).find("fpgm") == good.npos);

    const auto with = [&](const char* table, size_t place, const std::string& bytes) {
        std::string font = good;
        replaceInTable(font, table, place, bytes);
        return font;
    };
    CHECK(quick(with("head", 18, {1, 0})).empty());  // eight times as large
    CHECK(quick(with("hhea", 34, {0, 0})).empty());  // without widths

    // The letter A, some ten times its size off its place.
    const auto withLetterAstray = [](std::string font) {
        const std::string triangle = bigEndian(1, 2) + std::string(8, '\0') + bigEndian(2, 2) + bigEndian(0, 2)
            + "\1\1\1" + bigEndian(30'000, 2) + bigEndian(100, 2) + bigEndian(0, 2) + bigEndian(0, 2) + bigEndian(0, 2)
            + bigEndian(100, 2) + '\0';
        std::string places;
        for (size_t i = 0; i < 675; i++)
            places += bigEndian(i > 36 ? triangle.size() / 2 : 0, 2);
        replaceInTable(font, "head", 50, {0, 0});
        replaceInTable(font, "loca", 0, places);
        replaceInTable(font, "glyf", 0, triangle);
        return font;
    };
    CHECK(quick(withLetterAstray(good)).empty());

    // Where no trial shows it, as at another size, it is drawn as the shape that it is.
    std::string farAstray = withLetterAstray(quick(good));
    replaceInTable(farAstray, "head", 18, {0, 16});  // of its units make a letter's height
    const std::string path = FolderPath(Folder::Temporary) + "/astray.ttf";
    std::ofstream(NativePath(path), std::ios::binary) << farAstray;
    REQUIRE(AddFontResource(path.c_str()) == 1);
    Page page(60, 60);
    page.select(-20, face.c_str());
    CHECK(GetTextFace(page.context) == face);
    page.write(0, 0, "A");
    CHECK(RemoveFontResource(path.c_str()));

    // Without a name of its own it is called as its book says. The ring over a letter overlaps that, and leaves no
    // hole.
    std::ofstream(NativePath(path), std::ios::binary) << quick(with("name", 2, {0, 0}));
    REQUIRE(AddFontResource(path.c_str()) == 1);
    const auto darkIn = [](const char* which) {
        Page large(200, 300);
        PatBlt(large.context, 0, 0, 200, 300, WHITENESS);
        large.select(-250, which);
        large.write(0, 0, "\xC5");
        return std::ranges::count_if(large.surface->bits, [](uint32_t pixel) { return (pixel & 0xFF) < 0x80; });
    };
    CHECK(std::abs(darkIn(face.c_str()) - darkIn("Liberation Mono")) < 100);
    CHECK(RemoveFontResource(path.c_str()));

    // Each letter is twice the next one. FreeType takes them in any order, and places of four bytes for any format but
    // 0.
    const struct {
        size_t format;
        bool isBackwards;
    } nestings[] = {{0, false}, {0, true}, {0x100, false}};
    for (const auto& [format, isBackwards] : nestings) {
        CAPTURE(format);
        CAPTURE(isBackwards);
        constexpr size_t count = 100, first = 0x10000;
        std::string outlines, places;
        for (size_t next = 1; next <= count; next++) {
            const std::string outline = bigEndian(0xFFFF, 2) + std::string(8, '\0') + std::string("\0\x22", 2)
                + bigEndian(next, 2) + std::string("\0\0\0\2", 4) + bigEndian(next, 2) + std::string(2, '\0');
            const size_t place = first + (isBackwards ? count - next : next - 1) * outline.size();
            places += format == 0 ? bigEndian(place / 2, 2) : bigEndian(place, 4);
            outlines = isBackwards ? outline + outlines : outlines + outline;
        }
        std::string nested = with("head", 50, bigEndian(format, 2));
        replaceInTable(nested, "loca", 0, places + std::string(8, '\0'));
        replaceInTable(nested, "glyf", 0, std::string(first, '\0') + outlines);
        CHECK(quick(nested).empty());
    }

    // Each letter is a call of a routine that calls another 100 times, which does the same: 20 million steps, quick or
    // slow ones.
    const auto index = [&](const std::vector<std::string>& items) {
        std::string ends = bigEndian(1, 4), all;
        for (const std::string& item : items)
            ends += bigEndian((all += item).size() + 1, 4);
        return items.empty() ? std::string(2, '\0') : bigEndian(items.size(), 2) + '\4' + ends + all;
    };
    const auto times = [](int count, const std::string& code) {
        std::string all;
        for (int i = 0; i < count; i++)
            all += code;
        return all;
    };
    const std::string hints = times(48, "\x9F") + '\x12', hintsInUse = "\x14\xFF\xFF\xFF";
    const struct {
        std::string start, step;
    } programs[] = {{"", "\x1C\x7F\xFF\x0C\x1A\x0C\x12"}, {hints, hintsInUse}};
    for (const auto& [start, step] : programs) {
        CAPTURE(step.size());
        const size_t letters = 674;
        const std::string end(1, '\x0B'),
            routines = index({times(100, "!\x1D") + end, times(100, "\"\x1D") + end, times(2000, step) + end});
        const auto headWith = [&](size_t places) {
            return std::string("\1\0\4\4", 4) + index({"Slow"})
                + index({'\x1D' + bigEndian(places, 4) + "\x0F\x1D" + bigEndian(places + 5, 4) + '\x11'}) + index({})
                + routines;
        };
        std::string slow = with("glyf", 0,
                                headWith(headWith(0).size()) + '\2' + bigEndian(1, 2) + bigEndian(letters - 2, 2)
                                    + index(std::vector<std::string>(letters, start + " \x1D\x0E")));
        slow.replace(0, 4, "OTTO").replace(slow.find("glyf"), 4, "CFF ");
        CHECK(quick(slow).empty());
    }
    CHECK(workOf(RUSAGE_SELF) - own < (workOf(RUSAGE_CHILDREN) - ofOthers) / 4);  // they had the work

    // However quick each of them is, a page of hundreds would take too long.
    constexpr int many = 2000;
    int taken = 0;
    TestClock(60'000);
    while (taken < many && !quickJustNow(with("head", 4, bigEndian(size_t(taken + 1), 4))).empty())
        taken++;
    CHECK(taken > 3);  // some hundred, but on a busy machine
    CHECK(taken < many);
    CHECK(!quickJustNow(good).empty());  // known from before
    CHECK(!quick(with("head", 4, bigEndian(many + 1, 4))).empty());
    TestClock(-1);
}
