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

    // A positive height is that of the whole cell, a negative one that of the letters without the
    // space above them. The turn counts tenths of a degree against the clock, so 2700 runs
    // downwards and 450 rises to the right.
    void select(int height, const char* face, int weight = FW_NORMAL, bool italic = false, int turned = 0)
    {
        const HFONT font = CreateFont(height, 0, turned, 0, weight, italic, 0, 0, 0, 0, 0, 0, 0, face);
        // The new font must be selected first: that frees the old one, which can't be deleted
        // while the context uses it.
        const HGDIOBJ before = SelectObject(context, font);
        DeleteObject(before);
    }

    void write(int x, int y, std::string_view text) { CHECK(TextOut(context, x, y, text.data(), int(text.size()))); }

    // Declared before the context, because the context is made from it.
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
    // Marks the reference point of a text. Both strokes invert the pixel in the middle, which thus
    // gets its old colour back.
    const auto cross = [&](int x, int y) {
        PatBlt(c, x - 3, y, 7, 1, PATINVERT);
        PatBlt(c, x, y - 3, 1, 7, PATINVERT);
    };
    // The reference points lie at heights 12, 40 and 68 but all at x = 60, where the first text
    // starts, the second has its middle and the third ends.
    int y = 12;
    for (const uint32_t align : {TA_LEFT | TA_TOP, TA_CENTER | TA_BASELINE, TA_RIGHT | TA_BOTTOM}) {
        SetTextAlign(c, align);
        page.write(60, y, "Align\xE9");
        cross(60, y);
        y += 28;
    }
    SetTextAlign(c, TA_LEFT);
    SetTextColor(c, RGB(160, 0, 0));
    // The text has three spaces, which share 20 additional pixels; as 20 isn't a multiple of 3,
    // they can't all grow alike.
    SetTextJustification(c, 20, 3);
    page.write(4, 88, "three gaps are wide");
    // The setting stays with the context and would widen the space in "clipped text" too.
    SetTextJustification(c, 0, 0);
    // Distances from each letter to the next: from x = 4 the letters start at 4, 16, 30, 46 and
    // 64, whatever their own widths are.
    const int steps[] = {12, 14, 16, 18, 20};
    CHECK(ExtTextOut(c, 4, 108, 0, nullptr, "steps", 5, steps));
    // Starts three pixels below the top of the text at 127, so that clipping has something to cut
    // off; the same rectangle is filled with the background colour.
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
        // The result must be a number of whole lines, which are 15 pixels high in this font,
        // however the text was placed or broken.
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
    // 1440 units become 96 pixels, so a pixel is 15 units: the point (150, 75) is pixel (10, 5),
    // and the height of 240 is 16 pixels. The mode comes first, as extents have no effect in a
    // mode with a fixed scale.
    SetMapMode(scaled.context, MM_ANISOTROPIC);
    SetWindowExtEx(scaled.context, 1440, 1440, nullptr);
    SetViewportExtEx(scaled.context, 96, 96, nullptr);
    plain.select(-16, "Arial");
    scaled.select(-16 * 15, "Arial");
    plain.write(10, 5, "Page units");
    scaled.write(150, 75, "Page units");
    // Every pixel must agree, so letters may not be drawn at one size and stretched to another.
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
    // Heights go from 8 to 20 in single steps, then to 33, 46, 59 and 72. Each is asked for twice,
    // as height of the cell and of the letters.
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
                // Only a positive height names the cell; with a negative one the cell may be
                // higher than asked for.
                if (height > 0)
                    CHECK(metrics.tmHeight == height);
                int widths[256], sum = 0;
                REQUIRE(GetCharWidth32(page.context, 0, 255, widths));
                // char may be signed, so without the cast letters from 128 on would index before
                // the array.
                for (const char c : all)
                    sum += widths[uint8_t(c)];
                SIZE extent;
                REQUIRE(GetTextExtentPoint32(page.context, all.data(), int(all.size()), &extent));
                // The extent is the plain sum of the widths, so no pair of letters may be moved
                // closer together.
                CHECK(extent == SIZE{sum, metrics.tmHeight});

                // The text starts one size below the top, which leaves empty rows above and below
                // it where strokes that leave the cell would show.
                page.write(0, size, all);
                // The row "to" is excluded, and anything but pure white counts as drawn.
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
                // The same letter with two dots above it: if these were cut off, both pages would
                // be equal.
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
            // Both names have 15 bytes. A font finds its tables by their offsets, so a name of
            // another length would shift all that follows it.
            const auto rename = [&](const std::string& from, const std::string& to) {
                for (size_t at = 0; (at = bytes.find(from, at)) != std::string::npos; at += to.size())
                    bytes.replace(at, from.size(), to);
            };
            // Fonts also hold their names in UTF-16, high byte first, which for these letters
            // means a zero before each.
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
    // No such font is installed; the caller sees it by the empty path.
    return {};
}

// Takes the lowest bytes of the number, the highest of these first: 799 in two bytes is 03 1F.
// Negative numbers work as well, since conversion to size_t keeps their low bits: -1000 becomes FC
// 18.
std::string bigEndian(size_t number, size_t bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += char(number >> 8 * bytes);
    return text;
}

// An entry in the font's directory has the table's name, a checksum and then the offset, hence the
// 8. The bytes are overwritten, not inserted, so other tables stay in place.
void replaceInTable(std::string& font, const char* table, size_t place, const std::string& bytes)
{
    const size_t tableAt = qFromBigEndian<quint32>(&font[font.find(table) + 8]);
    font.replace(tableAt + place, bytes.size(), bytes);
}

// TMPF_FIXED_PITCH is set for fonts whose widths vary, contrary to its name, so the negation asks
// for equal widths. Returning 1 lets the enumeration go on.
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
    // Selected once, before the font exists, and never again: the checks below need a selected
    // font to follow each change.
    page.select(-13, "Vellumia Script");
    // Puts face, width and number of listed families in one string. Six letters of equal width 8
    // give 48, while the substitute's narrow and wide letters give 42.
    const auto seen = [&] {
        SIZE extent;
        GetTextExtentPoint32(page.context, "iiiMMM", 6, &extent);
        int listed = 0;
        EnumFontFamilies(page.context, nullptr, countFamily, reinterpret_cast<LPARAM>(&listed));
        return GetTextFace(page.context) + ' ' + std::to_string(extent.cx) + ' ' + std::to_string(listed);
    };
    const std::string missing = "Liberation Sans 42 0", there = "Vellumia Script 48 1";
    CHECK(seen() == missing);
    // The font can be added by its own file or by the resource made from it. Two additions need
    // two removals, and a third has nothing left to remove.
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
    // Counts processor time, not time passed, so a busy machine doesn't make the test fail.
    const std::clock_t before = std::clock();
    page.write(0, 0, std::string(1'000'000, 'W'));
    CHECK(double(std::clock() - before) / CLOCKS_PER_SEC < 10);
    // The flag is a local variable, so its address must be withdrawn before it goes.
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
    // One contour: an empty bounding box, the number of its last corner, no instructions, and a
    // flag of 1 for each corner, which then has two bytes for x and two for y. Coordinates are
    // steps from the corner before: x grows by 1, while y goes up by 1000 and back down.
    std::string outline = bigEndian(1, 2) + std::string(8, '\0') + bigEndian(corners - 1, 2) + bigEndian(0, 2)
        + std::string(corners, '\1'),
                places;
    for (size_t i = 0; i < corners; i++)
        outline += bigEndian(1, 2);
    for (size_t i = 0; i < corners; i++)
        outline += bigEndian(size_t(i % 2 ? -1000 : 1000), 2);
    // The table stores half of each offset, and a letter reaches from its own entry to the next.
    // The outline has 4014 bytes, so entries up to 36 are 0 and later ones 2007: only letter 36
    // has an outline, the others are empty.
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
    // At least one pixel must differ from the last one in the corner, so an empty page fails.
    CHECK(std::ranges::count(page.surface->bits, page.surface->bits.back()) < 60 * 60);
    CHECK(RemoveFontResource(file.c_str()));
}
