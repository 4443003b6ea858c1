// Bitmaps, palettes, cursors, icons and pictures from files.

#include "platform/image.h"

#include <doctest/doctest.h>

#include "platform/file.h"
#include "platform/inner/image.h"
#include "platform/inner/mimedata.h"
#include "platform/inner/path.h"
#include "platform/input.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "platform/test.h"

#include <QBuffer>
#include <QCborArray>
#include <QCborMap>
#include <QFile>
#include <QImageIOPlugin>
#include <QImageWriter>
#include <QtPlugin>

#include <cstring>

using namespace platform;

namespace {

using Data = std::vector<uint8_t>;

// Writes the lowest byte first, so two 16-bit fields fit in one word, the first of them in the low
// half.
void add(Data& data, std::initializer_list<uint32_t> words)
{
    for (const uint32_t word : words)
        for (int shift = 0; shift < 32; shift += 8)
            data.push_back(uint8_t(word >> shift));
}

// 5 × 3 pixels of the colours that every colour table has, the top row first.
constexpr int width = 5, height = 3;
// As 0xRRGGBB, which in memory is the order blue, green, red, unused of a 32-bit bitmap, so the
// array also serves as its bits.
constexpr uint32_t sample[height][width] = {
    {0xFF0000, 0x00FF00, 0x0000FF, 0xFFFFFF, 0x000000},
    {0x000000, 0x808080, 0xFFFF00, 0x00FFFF, 0xFF00FF},
    {0xFFFFFF, 0xFF0000, 0x000000, 0x008000, 0xC0C0C0},
};

// A header as GetDIBits takes it, with room for the colours.
Data headerFor(int bits, uint32_t compression, bool topDown, bool core)
{
    Data header;
    if (core) {
        // The short header has 12 bytes with sizes of 16 bits. They are unsigned, so it can't ask
        // for the top row first.
        add(header, {12, width | height << 16, 1 | uint32_t(bits) << 16});
    } else {
        // A negative height means that the top row comes first.
        add(header,
            {40, width, uint32_t(topDown ? -height : height), 1 | uint32_t(bits) << 16, compression, 0, 0, 0, 0, 0});
        // The masks stand for red, green and blue in this order. Those for 32 bits put red in the
        // lowest byte, the reverse of the usual layout, so code that ignores them swaps red and
        // blue.
        if (compression == BI_BITFIELDS && bits == 16)
            add(header, {0xF800, 0x07E0, 0x001F});
        else if (compression == BI_BITFIELDS)
            add(header, {0x0000FF, 0x00FF00, 0xFF0000});
    }
    // Up to 8 bits there is a table of all colours, with 3 bytes each after the short header and 4
    // after the long one. With 8 bits this makes 12 + 768 = 780 or 40 + 1024 = 1064 bytes.
    header.resize(header.size() + (bits <= 8 ? size_t{1} << bits : 0) * (core ? 3 : 4));
    return header;
}

struct Canvas {
    Canvas(int width, int height) : bitmap(CreateBitmap(width, height, 1, 32, nullptr)), context(CreateCompatibleDC(0))
    {
        SelectObject(context, bitmap);
    }
    ~Canvas()
    {
        // The context goes first, since a bitmap can't be deleted while it is selected.
        DeleteDC(context);
        DeleteObject(bitmap);
    }
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    // A COLORREF has red in its lowest byte; this turns it round to compare with the sample.
    uint32_t at(int x, int y) const
    {
        const COLORREF c = GetPixel(context, x, y);
        return uint32_t(GetRValue(c)) << 16 | uint32_t(GetGValue(c)) << 8 | GetBValue(c);
    }

    const HBITMAP bitmap;
    const HDC context;
};

// The caller deletes the bitmap.
HBITMAP sampleBitmap() { return CreateBitmap(width, height, 1, 32, sample); }

// A block that ends exactly with the data.
struct Block {
    explicit Block(const Data& data)
        : handle(GlobalAlloc(GMEM_FIXED, data.size())), start(static_cast<uint8_t*>(GlobalLock(handle)))
    {
        std::copy(data.begin(), data.end(), start);
    }
    ~Block() { GlobalFree(handle); }
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

    // Must stay before start, whose initialiser locks it.
    const HGLOBAL handle;
    uint8_t* const start;
};

// Runs, pixels as they are, ends of rows; the first also jumps over a row.
const Data runs8 = {2, 1, 0, 3, 1, 2, 1, 0, 0, 0, 0, 2, 0, 1, 5, 2, 0, 1};
// The first run alternates the two halves of its byte: 4, 0x12 gives 1 2 1 2, then 1, 0x20 adds a
// 2. After the end of the row, 0, 5 announces five pixels as they are, 0 1 2 0 1, in three bytes
// and one to fill up the 16-bit word. Last comes 5, 0x21 as 2 1 2 1 2, and 0, 1 ends the picture.
const Data runs4 = {4, 0x12, 1, 0x20, 0, 0, 0, 5, 0x01, 0x20, 0x10, 0, 0, 0, 5, 0x21, 0, 1};

// The header claims three colours: 0 is black, 1 red and 2 white. The rows therefore start at 40 +
// 3 * 4 = 52, the offset that the tests use.
Data packedPicture(int bits, uint32_t compression, const Data& rows)
{
    Data data;
    add(data, {40, width, height, 1 | uint32_t(bits) << 16, compression, uint32_t(rows.size()), 0, 0, 3, 0});
    add(data, {0, 0xFF0000, 0xFFFFFF});
    data.insert(data.end(), rows.begin(), rows.end());
    return data;
}

// A cursor file of one image. Its upper half is black, inverts in a strip, and keeps
// the ground elsewhere; so does all of the lower half.
Data cursorFile()
{
    constexpr int side = 32;
    // These 14 bytes with the two words after them make the 22 that the second word gives as the
    // place of the image. Its hot spot is (3, 4).
    Data data = {0, 0, 2, 0, 1, 0, side, side, 2, 0, 3, 0, 4, 0};
    add(data, {40 + 8 + 2 * side * 4, 22});
    // The height is doubled because two sets of rows follow, first the colours and then the mask.
    // The last two words are the colour table.
    add(data, {40, side, 2 * side, 1 | 1 << 16, 0, 0, 0, 0, 0, 0, 0, 0xFFFFFF});
    // Rows go from the bottom up. In the upper half, the second byte sets the colour of columns 8
    // to 15.
    for (int y = side - 1; y >= 0; y--)
        data.insert(data.end(), {0, uint8_t(y < 16 ? 0xFF : 0), 0, 0});
    // A mask bit of 0 covers the ground, here in columns 0 to 7 of the upper half. Where the bit
    // is 1, colour 0 keeps the ground and colour 1 inverts it, which happens in columns 8 to 15.
    for (int y = side - 1; y >= 0; y--)
        data.insert(data.end(), {uint8_t(y < 16 ? 0 : 0xFF), 0xFF, 0xFF, 0xFF});
    return data;
}

// The resources below point into these vectors, which must therefore be defined before them and
// stay unchanged.
const Data cursor = cursorFile(), bitmapResource = packedPicture(8, BI_RLE8, runs8);
// Lacks one byte of what its own directory promises.
const Data cutCursor(cursor.begin(), cursor.end() - 1);
const ResourceItem resources[] = {
    {RT_GROUP_CURSOR, 7, nullptr, cursor.data(), uint32_t(cursor.size())},
    {RT_GROUP_CURSOR, 8, nullptr, cutCursor.data(), uint32_t(cutCursor.size())},
    {RT_BITMAP, 0, "STRIP", bitmapResource.data(), uint32_t(bitmapResource.size())},
};
const ModuleInfo pictures = {.fileName = "PICTURES.DLL", .entry = nullptr, .resources = resources, .exports = {}};
MODULE(pictures);

// As desktops bring it. One for drawings opens what these name, a pipe for ever.
struct ForeignReader : QImageIOPlugin {
    Capabilities capabilities(QIODevice*, const QByteArray&) const override
    {
        // Counts each time it is asked and claims nothing, so create isn't needed; the count tells
        // whether Qt showed it any data.
        questions++;
        return {};
    }
    QImageIOHandler* create(QIODevice*, const QByteArray&) const override { return nullptr; }

    static inline int questions = 0;
};

}

TEST_CASE("a picture goes through every depth and form of header and comes back")
{
    const struct {
        int bits;
        uint32_t compression = BI_RGB;
        bool topDown = false, core = false;
    } cases[] = {{4},
                 {8},
                 {16},
                 {24},
                 {32},
                 {8, BI_RGB, true},
                 {24, BI_RGB, true},
                 {16, BI_BITFIELDS},
                 {32, BI_BITFIELDS},
                 {4, BI_RGB, false, true},
                 {24, BI_RGB, false, true}};
    const HBITMAP before = sampleBitmap();
    for (const auto& c : cases) {
        CAPTURE(c.bits);
        CAPTURE(c.compression);
        CAPTURE(c.topDown);
        CAPTURE(c.core);
        Data header = headerFor(c.bits, c.compression, c.topDown, c.core);
        // Rows are filled up to 32 bits: five pixels of 4 bits take 20 bits and thus 4 bytes, five
        // of 24 bits take 120 and thus 16.
        const size_t rowBytes = size_t(width * c.bits + 31) / 32 * 4;
        Data rows(rowBytes * height);
        // This also writes the colour table into the header, which SetDIBits needs below to
        // understand the rows.
        REQUIRE(GetDIBits(0, before, 0, height, rows.data(), header.data(), DIB_RGB_COLORS) == height);
        // In two parts, as they would come from a file.
        const HBITMAP after = CreateBitmap(width, height, 1, 32, nullptr);
        CHECK(SetDIBits(0, after, 0, 1, rows.data(), header.data(), DIB_RGB_COLORS) == 1);
        // Offers nine rows from the second on, but only two remain, and the result counts those.
        CHECK(SetDIBits(0, after, 1, 9, rows.data() + rowBytes, header.data(), DIB_RGB_COLORS) == 2);
        uint32_t pixels[height][width];
        CHECK(GetBitmapBits(after, sizeof pixels, pixels) == sizeof pixels);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++)
                // 5 bits don't hold the greys exactly.
                CHECK((pixels[y][x] & (c.bits == 16 ? 0x808080 : 0xFFFFFF))
                      == (sample[y][x] & (c.bits == 16 ? 0x808080 : 0xFFFFFF)));
        Data again(rows.size());
        CHECK(GetDIBits(0, after, 0, height, again.data(), header.data(), DIB_RGB_COLORS) == height);
        // The second reading must equal the first byte for byte, so even at 16 bits nothing more
        // is lost after the first conversion.
        CHECK(again == rows);
        CHECK(DeleteObject(after));
    }
    CHECK(DeleteObject(before));
}

TEST_CASE("bits of a bitmap are rows of 16-bit words, the top row first")
{
    // Five pixels fit in one byte, and a second fills up the word, so three rows take 6 bytes.
    const uint8_t rows[] = {0xA8, 0, 0x50, 0, 0xF8, 0};
    const HBITMAP mono = CreateBitmap(width, height, 1, 1, rows);
    uint8_t bits[8] = {};
    // A buffer may end in the middle of a row and gets just the bytes it has room for.
    CHECK(GetBitmapBits(mono, 5, bits) == 5);
    CHECK(std::memcmp(bits, rows, 5) == 0);
    // Without a buffer the result is the size that would be needed.
    CHECK(GetBitmapBits(mono, 0, nullptr) == 6);
    CHECK(DeleteObject(mono));

    const uint8_t pixel[] = {1, 2, 3, 0};
    const HBITMAP colour = CreateBitmap(1, 1, 1, 32, pixel);
    // Asks for more than there is and gets the 4 bytes of the single pixel.
    CHECK(GetBitmapBits(colour, 8, bits) == 4);
    CHECK(std::memcmp(bits, pixel, 4) == 0);
    CHECK(DeleteObject(colour));
}

TEST_CASE("run-length encoded rows are expanded, and pixels that they jump over have the first colour")
{
    // The wanted rows are listed from the top, the encoded ones start at the bottom. In runs8 the
    // two pairs 0, 0 and 0, 2, 0, 1 end the lowest row and skip the middle one, which stays in
    // colour 0, shown as dots.
    const struct {
        int bits;
        uint32_t compression;
        const Data& rows;
        std::string wanted[height];
    } cases[] = {
        {8, BI_RLE8, runs8, {"wwwww", ".....", "rrrwr"}},
        {4, BI_RLE4, runs4, {"wrwrw", ".rw.r", "rwrww"}},
    };
    for (const auto& c : cases) {
        CAPTURE(c.bits);
        const Block picture(packedPicture(c.bits, c.compression, c.rows));
        const Canvas canvas(width, height);
        CHECK(StretchDIBits(canvas.context, 0, 0, width, height, 0, 0, width, height, picture.start + 52, picture.start,
                            DIB_RGB_COLORS, SRCCOPY)
              == height);
        for (int y = 0; y < height; y++) {
            std::string row;
            for (int x = 0; x < width; x++)
                row += canvas.at(x, y) == 0xFFFFFF ? 'w' : canvas.at(x, y) == 0xFF0000 ? 'r' : '.';
            CHECK(row == c.wanted[y]);
        }
    }
}

TEST_CASE("a damaged picture of any kind is refused, or drawn from its own block alone")
{
    const HBITMAP bitmap = sampleBitmap();
    const struct {
        int bits;
        uint32_t compression;
        bool core = false;
    } kinds[] = {{1, BI_RGB},        {4, BI_RGB},        {8, BI_RGB},  {16, BI_RGB}, {24, BI_RGB},     {32, BI_RGB},
                 {16, BI_BITFIELDS}, {32, BI_BITFIELDS}, {8, BI_RLE8}, {4, BI_RLE4}, {8, BI_RGB, true}};
    for (const auto& kind : kinds) {
        CAPTURE(kind.bits);
        CAPTURE(kind.compression);
        Data whole;
        // For encoded pictures; for the others the place of the rows follows from the header's
        // size.
        size_t place = 52;
        if (kind.compression == BI_RLE8 || kind.compression == BI_RLE4) {
            whole = packedPicture(kind.bits, kind.compression, kind.bits == 8 ? runs8 : runs4);
        } else {
            whole = headerFor(kind.bits, kind.compression, false, kind.core);
            place = whole.size();
            whole.resize(place + size_t(width * kind.bits + 31) / 32 * 4 * height);
            REQUIRE(GetDIBits(0, bitmap, 0, height, &whole[place], whole.data(), DIB_RGB_COLORS) == height);
        }
        const Canvas canvas(width, height);
        // Each call gets a new block of exactly the data's size, so any byte read behind the data
        // lies outside the block.
        const auto draw = [&](const Data& data) {
            const Block block(data);
            return StretchDIBits(canvas.context, 0, 0, width, height, 0, 0, width, height, block.start + place,
                                 block.start, DIB_RGB_COLORS, SRCCOPY);
        };
        CHECK(draw(whole) == height);
        // Every shorter beginning must be refused, whether the cut falls into the header, the
        // colours or the rows.
        for (size_t length = 1; length < whole.size(); length++) {
            CAPTURE(length);
            CHECK(draw(Data(whole.begin(), whole.begin() + ptrdiff_t(length))) == 0);
        }
        // Nothing is expected of the result here: a changed byte may be just another colour or
        // spoil the header. The drawing only has to come back without leaving its block.
        for (size_t i = 0; i < whole.size(); i++)
            for (const uint8_t value : {0x00, 0x01, 0x7F, 0x80, 0xFF}) {
                Data changed = whole;
                changed[i] = value;
                draw(changed);
            }
    }
    CHECK(DeleteObject(bitmap));
}

TEST_CASE("parts of pictures are counted from the bottom row")
{
    Data header = headerFor(32, BI_RGB, false, false);
    uint32_t rows[height][width];
    // The header has a positive height, so the sample's rows are copied in reverse, the lowest
    // first.
    for (int y = 0; y < height; y++)
        std::copy_n(sample[height - 1 - y], width, rows[y]);
    const Canvas canvas(12, 8);
    // The lowest two rows of the picture, twice as large.
    StretchDIBits(canvas.context, 0, 0, 4, 4, 1, 0, 2, 2, rows, header.data(), DIB_RGB_COLORS, SRCCOPY);
    CHECK(canvas.at(1, 1) == 0x808080);
    CHECK(canvas.at(2, 0) == 0xFFFF00);
    CHECK(canvas.at(1, 2) == 0xFF0000);
    // Pixel for pixel at any scale; only the upper two rows are given.
    SetMapMode(canvas.context, MM_ANISOTROPIC);
    // Units are now two pixels wide, so (3, 2) is pixel (6, 4), while the picture itself must not
    // grow. Passing rows[1] as row 1 leaves out the lowest row.
    SetViewportExtEx(canvas.context, 2, 2, nullptr);
    CHECK(SetDIBitsToDevice(canvas.context, 3, 2, width, height, 0, 0, 1, 2, rows[1], header.data(), DIB_RGB_COLORS)
          == 2);
    // GetPixel takes units as well, so the scale must go before pixels are read.
    SetMapMode(canvas.context, MM_TEXT);
    CHECK(canvas.at(6, 4) == 0xFF0000);
    CHECK(canvas.at(7, 5) == 0x808080);
    // The place of the row that wasn't given keeps the black ground.
    CHECK(canvas.at(6, 6) == 0);
}

TEST_CASE("the rows of a section take the nearest colours of its table")
{
    Data header = headerFor(8, BI_RGB, false, false);
    // Clears the whole table, so all entries but the three set next are black.
    std::fill(header.begin() + 40, header.end(), 0);
    const uint32_t colours[] = {0, 0xFFFFFF, 0xF00000};
    std::memcpy(&header[40], colours, sizeof colours);
    void* rows;
    const HBITMAP section = CreateDIBSection(0, header.data(), DIB_RGB_COLORS, &rows, 0, 0);
    REQUIRE(rows);
    Data format = headerFor(32, BI_RGB, true, false);
    CHECK(SetDIBits(0, section, 0, height, sample, format.data(), DIB_RGB_COLORS) == height);
    // The lowest row is white, red, black, dark green and light grey. Red takes the similar
    // 0xF00000, entry 2; dark green is nearer to black than to any other, and light grey nearer to
    // white. The section starts with its lowest row, as its height is positive.
    const uint8_t lowest[] = {1, 2, 0, 0, 1};
    CHECK(std::memcmp(rows, lowest, sizeof lowest) == 0);
    CHECK(DeleteObject(section));
}

TEST_CASE("bitmaps that are too large or find no memory are refused")
{
    CHECK(CreateBitmap(32768, 1, 1, 1, nullptr) == 0);
    CHECK(CreateBitmap(-1, 1, 1, 32, nullptr) == 0);
    CHECK(CreateBitmap(1, 1, 1, 8, sample) == 0);
    TestFailAllocation(1);
    CHECK(CreateBitmap(5, 5, 1, 32, nullptr) == 0);
    CHECK(GetLastError() == ERROR_NOT_ENOUGH_MEMORY);
    TestFailAllocation(0);

    const HDC memory = CreateCompatibleDC(0);
    // A new memory context holds a bitmap of one bit per pixel, and what is made compatible with
    // it has one bit too.
    const HBITMAP mono = CreateCompatibleBitmap(memory, 9, 9);
    BITMAP description;
    CHECK(GetObject(mono, sizeof description, &description) == sizeof description);
    CHECK(description.bmBitsPixel == 1);
    CHECK(DeleteDC(memory));
    CHECK(DeleteObject(mono));
    const HBITMAP arrow = LoadBitmap(0, OBM_COMBO);
    CHECK(GetObject(arrow, sizeof description, &description) == sizeof description);
    CHECK((description.bmWidth == 9 && description.bmHeight == 9));
    CHECK(DeleteObject(arrow));
}

TEST_CASE("palettes are kept and changed")
{
    const PALETTEENTRY entries[] = {{1, 2, 3, 4}, {255, 0, 0, 0}};
    const HPALETTE palette = CreatePalette(entries);
    CHECK(ResizePalette(palette, 3));
    const PALETTEENTRY blue[] = {{0, 0, 255, 0}, {}};
    // Of the two entries from place 2 on, only the first fits into a palette of three.
    CHECK(SetPaletteEntries(palette, 2, 2, blue) == 1);
    PALETTEENTRY read[4];
    CHECK(GetPaletteEntries(palette, 0, 4, read) == 3);
    CHECK((read[0] == entries[0] && read[1] == entries[1] && read[2] == blue[0]));
    // A palette holds at most 256 colours.
    CHECK_FALSE(ResizePalette(palette, 257));
    CHECK(DeleteObject(palette));

    // One that claims more colours than its block has.
    Data claims;
    // Claims 200 colours, which would take 4 + 800 bytes, in a block of 12.
    add(claims, {0x300 | 200 << 16, 0, 0});
    CHECK(CreatePalette(reinterpret_cast<const LOGPALETTE*>(Block(claims).start)) == 0);
}

TEST_CASE("modules have cursors and bitmaps, and damaged ones are refused")
{
    const HMODULE module = GetModuleHandle("PICTURES.DLL");
    REQUIRE(module);
    const HCURSOR shape = LoadCursor(module, 7);
    REQUIRE(shape);
    // Loading again gives the same handle, so one destruction below must leave the shape usable.
    CHECK(LoadCursor(module, 7) == shape);
    CHECK(DestroyCursor(shape));  // others have it too
    CHECK(SetCursor(shape) != 0);
    // SetCursor returns the shape it replaces, which shows that the one from the module was really
    // in use; the arrow is put back with it.
    CHECK(SetCursor(LoadCursor(0, IDC_ARROW)) == shape);
    CHECK(ShapeOf(shape).hotSpot() == QPoint(3, 4));
    const QImage picture = PictureOf(shape);
    CHECK(picture.pixel(2, 2) == 0xFF000000);   // opaque
    CHECK(picture.pixel(10, 2) == 0xFF000000);  // would invert
    CHECK(picture.pixel(2, 20) == 0);
    CHECK(LoadCursor(module, 8) == 0);
    CHECK(LoadCursor(module, 9) == 0);

    // The resource is called "STRIP": names are found whatever their case.
    const HBITMAP strip = LoadBitmap(module, "strip");
    uint32_t top[width];
    CHECK(GetBitmapBits(strip, sizeof top, top) == sizeof top);
    // The bits start with the top row, which the encoded picture draws last, all in white.
    CHECK(top[4] == 0xFFFFFF);
    CHECK(DeleteObject(strip));
}

TEST_CASE("an icon keeps the ground, covers it or inverts it")
{
    const Canvas canvas(80, 40);
    const RECT left = {0, 0, 40, 40}, right = {40, 0, 80, 40};
    FillRect(canvas.context, &left, HBRUSH(GetStockObject(WHITE_BRUSH)));
    const HBRUSH green = CreateSolidBrush(RGB(0, 128, 0));
    FillRect(canvas.context, &right, green);

    // Quarters: red, ground, ground inverted, black.
    uint8_t mask[16 * 2];
    uint32_t colours[16][16];
    for (int y = 0; y < 16; y++) {
        // Bits of 0 cover the ground. Above, the left half covers it in red and the right keeps
        // it; below, the left inverts it because its colour is white, and the right covers it in
        // black.
        mask[2 * y] = y < 8 ? 0 : 0xFF;
        mask[2 * y + 1] = y < 8 ? 0xFF : 0;
        for (int x = 0; x < 16; x++)
            colours[y][x] = x >= 8 ? 0 : y < 8 ? 0xFF0000 : 0xFFFFFF;
    }
    const HICON icon = CreateIcon(0, 16, 16, 1, 32, mask, colours);
    REQUIRE(icon);
    SetTextColor(canvas.context, RGB(1, 2, 3));  // of no concern to icons
    // The 16 pixels of the icon are drawn as 32, from (24, 4) to (55, 35). Its middle falls on x =
    // 40, where the ground changes from white to green, so the left quarters lie on white and the
    // right ones on green.
    CHECK(DrawIcon(canvas.context, 24, 4, icon));
    const struct {
        int x, y;
        uint32_t colour;
    } cases[] = {{25, 5, 0xFF0000}, {41, 5, 0x008000}, {39, 21, 0},        {41, 21, 0},
                 {24, 35, 0},       {55, 35, 0},       {56, 35, 0x008000}, {39, 3, 0xFFFFFF}};
    for (const auto& c : cases) {
        CAPTURE(c.x);
        CAPTURE(c.y);
        CHECK(canvas.at(c.x, c.y) == c.colour);
    }

    // The two bitmaps in the result belong to the caller, who deletes them at the end; the copy
    // has its own.
    ICONINFO parts;
    REQUIRE(GetIconInfo(icon, &parts));
    const HICON copy = CreateIconIndirect(&parts);
    CHECK(PictureOf(copy) == PictureOf(icon));
    CHECK(DestroyIcon(icon));
    // The handle of a destroyed icon must be refused, not drawn.
    CHECK_FALSE(DrawIcon(canvas.context, 0, 0, icon));
    CHECK(DestroyIcon(copy));
    for (const HGDIOBJ object : {parts.hbmMask, parts.hbmColor, green})
        CHECK(DeleteObject(object));
}

TEST_CASE("pictures are read from files of four formats, and damaged ones are refused")
{
    const std::string folder = FolderPath(Folder::Temporary);
    QImage image(40, 30, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); y++)
        for (int x = 0; x < image.width(); x++)
            image.setPixel(x, y, x < 20 ? 0xFFFF0000 : y < 15 ? 0xFF0000FF : 0xFFFFFFFF);
    // 2 × 2 pixels: red, blue; white, black.
    const char gif[] = "GIF89a\2\0\2\0\x91\0\0\0\0\0\xFF\0\0\0\0\xFF\xFF\xFF\xFF,\0\0\0\0\2\0\2\0\0\2\3\x8C\x06\x05\0;";
    for (const std::string format : {"bmp", "png", "jpg", "gif"}) {
        CAPTURE(format);
        const std::string native = folder + "/picture." + format, path = DrivePath(native);
        if (format == "gif") {
            QFile file(QString::fromStdString(native));
            REQUIRE(file.open(QIODevice::WriteOnly));
            // The array ends with a zero that isn't part of the file.
            file.write(gif, sizeof gif - 1);
        } else {
            REQUIRE(image.save(QString::fromStdString(native), nullptr, 100));
        }
        const HGLOBAL block = ReadPictureFile(path);
        REQUIRE(block);
        const auto* const header = static_cast<const BITMAPINFOHEADER*>(GlobalLock(block));
        const Canvas canvas(header->biWidth, header->biHeight);
        const auto* const rows = reinterpret_cast<const uint8_t*>(header + 1) + header->biClrUsed * 4;
        // The block must hold the header, the colours and the rows, and nothing behind them.
        CHECK(rows + header->biSizeImage == reinterpret_cast<const uint8_t*>(header) + GlobalSize(block));
        CHECK(SetDIBits(0, canvas.bitmap, 0, 1000, rows, header, DIB_RGB_COLORS) == header->biHeight);
        const int right = header->biWidth - 1;
        // Only the upper four bits of each colour are compared, since JPEG doesn't keep colours
        // exactly.
        CHECK((canvas.at(0, 0) & 0xF0F0F0) == 0xF00000);
        CHECK((canvas.at(right, 0) & 0xF0F0F0) == 0x0000F0);
        GlobalFree(block);

        QFile file(QString::fromStdString(native));
        // The start stays intact, so the format is still recognised and the lack shows only later.
        REQUIRE(file.resize(file.size() * 2 / 3));
        CHECK(ReadPictureFile(path) == 0);
        CHECK(file.remove());
        CHECK(ReadPictureFile(path) == 0);
    }
}

TEST_CASE("no small picture takes minutes to read")
{
    const auto fileOf = [](const QImage& image, const char* format) {
        QBuffer file;
        QImageWriter writer(&file, format);
        // Makes a JPEG of several scans, so that another one behind them is still a valid
        // continuation.
        writer.setProgressiveScanWrite(true);
        REQUIRE(writer.write(image));
        return file.data();
    };
    QImage image(8, 8, QImage::Format_RGB32);
    image.fill(Qt::red);
    const QByteArray photograph = fileOf(image, "JPG"), drawing = fileOf(image, "PNG");
    // The marker that starts a scan; the last one begins here.
    const qsizetype scan = photograph.lastIndexOf("\xFF\xDA");
    const auto withScans = [&](int count) {
        // Leaves out the two bytes of the end marker, which is put back behind the copies. One
        // copy thus gives the original file, which must be readable for the refusal of 2000 to
        // mean anything.
        const QByteArray one = photograph.mid(scan, photograph.size() - scan - 2);
        const HGLOBAL read = readPictureData(photograph.left(scan) + one.repeated(count) + "\xFF\xD9");
        GlobalFree(read);
        return read != 0;
    };
    CHECK(withScans(1));
    CHECK_FALSE(withScans(2000));
    // A thousand texts may each unpack to megabytes.
    image.setText("long", QString(100000, 'x'));
    CHECK(pictureOfPng(fileOf(image, "PNG")) == pictureOfPng(drawing));
}

TEST_CASE("only readers of the formats that pictures may have see them")
{
    // What a plug-in tells of itself: 2 is its interface, 4 what it reads.
    static const QPluginMetaData::Header head;
    // Static, because the registered functions capture nothing and Qt may call them for as long as
    // the program runs.
    static const QByteArray description = QByteArray(reinterpret_cast<const char*>(&head), sizeof head)
        + QCborValue(QCborMap{{2, QImageIOHandlerFactoryInterface_iid}, {4, QCborMap{{"Keys", QCborArray{"svg"}}}}})
              .toCbor();
    static ForeignReader reader;
    qRegisterStaticPluginFunction({[]() -> QObject* { return &reader; },
                                   [] {
                                       return QPluginMetaData{description.data(), size_t(description.size())};
                                   }});
    (void)QImage::fromData(QByteArray("<svg/>"));
    // Shows first that Qt does ask this reader when it is free to choose; otherwise a count of 0
    // at the end would prove nothing. The exchange also starts the count anew.
    REQUIRE(std::exchange(ForeignReader::questions, 0) == 1);
    // Besides the bare drawing, there are some that begin like a PNG, JPEG or GIF file, so that a
    // look at the first bytes alone lets them through.
    for (const char* const data : {"<svg/>", "\x89PNG<svg/>", "\xFF\xD8<svg/>\xFF\xD9", "GIF89a<svg/>"})
        CHECK(readPictureData(data) == 0);
    CHECK(ForeignReader::questions == 0);
}

TEST_CASE("a photograph that was taken with the camera on its side stands upright")
{
    // What the camera notes behind the first two bytes: its right side was up.
    const char turned[] = "\xFF\xE1\0\x22"
                          "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0";
    const std::string native = FolderPath(Folder::Temporary) + "/turned.jpg";
    QImage image(40, 30, QImage::Format_RGB32);
    image.fill(Qt::red);
    REQUIRE(image.save(QString::fromStdString(native)));
    QFile file(QString::fromStdString(native));
    REQUIRE(file.open(QIODevice::ReadWrite));
    const QByteArray plain = file.readAll();
    file.seek(2);
    // Writing at an offset replaces what is there, so the rest of the photograph is written again
    // behind the note. The note contains zeros, hence its explicit size.
    file.write(QByteArray(turned, sizeof turned - 1) + plain.mid(2));
    file.close();

    const HGLOBAL block = ReadPictureFile(DrivePath(native));
    REQUIRE(block);
    const auto* const header = static_cast<const BITMAPINFOHEADER*>(GlobalLock(block));
    // The sides have changed places: 40 × 30 was saved.
    CHECK(header->biWidth == 30);
    CHECK(header->biHeight == 40);
    GlobalFree(block);
    CHECK(file.remove());
}

TEST_CASE("the planes of a PCX file become pixels, unless it is cut short")
{
    // In the second case 0xC1, 0xC0 is a run of one byte 0xC0, as a byte with both upper bits set
    // can't stand for itself, and 0xC3, 0 is three zeros, reaching into the last plane. The first
    // pixel has its bit in planes 0 and 2, so colour 1 + 4 = 5; the second in planes 1 and 2, so 2
    // + 4 = 6.
    const struct {
        uint8_t bits, planes;
        std::vector<uint8_t> row;  // of two pixels, two bytes to a plane
        QRgb first, second;
    } cases[] = {
        {1, 1, {0x40, 0}, 0x000000, 0xFFFFFF},
        {1, 4, {0x80, 0, 0x40, 0, 0xC1, 0xC0, 0xC3, 0}, 0x050505, 0x060606},
        {8, 3, {1, 2, 0xC2, 3, 5, 6}, 0x010305, 0x020306},
    };
    for (const auto& c : cases) {
        CAPTURE(int(c.planes));
        // The 1 at the end is the last column, counted from 0, so the picture is two pixels wide;
        // the last row stays 0, which makes one row.
        std::vector<uint8_t> file{10, 5, 1, c.bits, 0, 0, 0, 0, 1};
        file.resize(128);
        // Colour n is the grey with n in all three parts, so a pixel shows which index it got.
        // With a single bit and plane this table isn't used: 1 is white there.
        for (size_t color = 0; color < 16; color++)
            std::fill_n(&file[16 + color * 3], 3, uint8_t(color));
        file[65] = c.planes;
        file[66] = 2;
        file.insert(file.end(), c.row.begin(), c.row.end());
        const QImage image = imageOfPcx(file);
        REQUIRE(image.size() == QSize(2, 1));
        CHECK((image.pixel(0, 0) & 0xFFFFFF) == c.first);
        CHECK((image.pixel(1, 0) & 0xFFFFFF) == c.second);
        // Every shorter beginning must give no picture, even if only the last byte of the row is
        // lacking.
        for (size_t length = 0; length < file.size(); length++)
            CHECK(imageOfPcx(std::span(file).first(length)).isNull());
    }
}
