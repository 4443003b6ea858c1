// Files of all kinds become resources and files again. files/make.sh tells where the pictures come from.

#include "tests/base/resources.h"

#include "base/display/embeddedfonts.h"
#include "common/guards.h"
#include "platform/font.h"
#include "platform/image.h"
#include "platform/test.h"

#include <fstream>

namespace {

using enum ResourceType;
using namespace std::string_literals;

// None of the squares has this colour, so a pixel that shows it was left uncovered.
constexpr COLORREF ground = RGB(10, 120, 130);
constexpr COLORREF squares[2][3] = {{RGB(255, 0, 0), RGB(0, 255, 0), RGB(0, 0, 255)},
                                    {RGB(255, 255, 0), RGB(255, 255, 255), RGB(0, 0, 0)}};

std::string sample(const std::string& name) { return "C:" TEST_FOLDER "/files/" + name; }

// The standard streams need a path of the host. The first two characters are dropped unseen, so
// the path must begin with a drive: "C:\home\made" becomes "/home/made".
std::string native(std::string path)
{
    std::ranges::replace(path, '\\', '/');
    return path.substr(2);
}

// A file that can't be opened gives an empty string and no error, so a wrong path shows up only in
// what is done with the contents.
std::string contentsOf(const std::string& path)
{
    std::ifstream file(native(path), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// There is just one such file: each call overwrites what the one before it wrote, so use a path
// before calling again. The stream is a temporary that closes at the end of its statement, so the
// contents are complete when the path is returned.
std::string fileWith(const std::string& contents)
{
    const std::string path = pathInHome("made");
    std::ofstream(native(path), std::ios::binary) << contents;
    return path;
}

// The path in how is replaced here, so callers set only the other options. A second export under
// the same name overwrites the first.
std::string exported(const RESREF& resource, const std::string& name = "out", ResourceExport how = {})
{
    const std::string path = pathInHome(name);
    how.path = path.c_str();
    must(ask(ResMgrExport, &resource, nullptr, &how));
    return path;
}

// For questions whose answer is a number. The empty span leaves no room for text, so names are
// asked with a buffer of their own.
uint32_t answerTo(const RESREF& resource, ResourceQuestion question)
{
    return must(askResource(&resource, question, std::span<char>()));
}

// A resource drawn over the ground.
class Drawn {
public:
    // The bitmap has to be selected before the ground is filled in, because a new memory DC holds
    // only a single monochrome pixel. The ground comes before the resource, so that it remains
    // wherever the resource is transparent.
    Drawn(const RESREF& resource, SIZE size, ResourceRequest how = ResourceRequest::Render)
        : hdc_(CreateCompatibleDC(0)), bitmap_(CreateBitmap(size.cx, size.cy, 1, 32, nullptr))
    {
        const RECT all{0, 0, size.cx, size.cy};
        const HBRUSH brush = CreateSolidBrush(ground);
        SelectObject(hdc_, bitmap_);
        FillRect(hdc_, &all, brush);
        DeleteObject(brush);
        status = sendRequest(requestAbout(resource, how, hdc_, toArg(&all))).status();
    }
    // The DC goes first, since a bitmap can't be deleted while it is selected into one.
    ~Drawn()
    {
        DeleteDC(hdc_);
        DeleteObject(bitmap_);
    }

    COLORREF at(int x, int y) const { return GetPixel(hdc_, x, y); }
    // In any channel of any pixel.
    int worstDeviation(SIZE size, auto colorAt) const
    {
        // The channels are compared one by one, as a difference of whole colours would mean
        // nothing. The bytes are widened to int before they are subtracted, so 251 against 255
        // gives 4 and doesn't wrap.
        int worst = 0;
        for (int y = 0; y < size.cy; y++)
            for (int x = 0; x < size.cx; x++)
                for (const int shift : {0, 8, 16})
                    worst = std::max(worst, std::abs(uint8_t(at(x, y) >> shift) - uint8_t(colorAt(x, y) >> shift)));
        return worst;
    }

    // Kept and not checked, so that a test can draw damaged data and look at the outcome itself.
    Status status;

private:
    HDC hdc_;
    HBITMAP bitmap_;
};

// The last column of squares is 7 pixels wide, not 8. With 3 bytes to a pixel a row takes 69 bytes
// and is padded to 72, so a reader that forgets the padding gets a slanted picture.
constexpr SIZE squaresSize{23, 16};

// Only for points inside squaresSize; others would read past the table. The point 17, 3 lies in
// squares[0][2], the blue one.
COLORREF squareAt(int x, int y) { return squares[y / 8][x / 8]; }

}

TEST_CASE("pictures of other programs look the same, also after an export")
{
    const struct {
        std::string file;
        uint32_t depth;
        int tolerance;
    } cases[] = {{"plain.bmp", 24, 0},   {"core.bmp", 24, 0},      {"alpha.bmp", 32, 0},
                 {"sixteen.bmp", 16, 0}, {"table.bmp", 4, 0},      {"runs.bmp", 8, 0},
                 {"plain.gif", 8, 0},    {"interlaced.gif", 8, 0}, {"photo.jpg", 24, 4}};
    ResourceBook book;
    // Each picture is drawn three times: as imported, after an export without an extension, and
    // after one as GIF. Only the JPEG may deviate, by up to 4 in a channel, because its
    // compression loses detail.
    for (const auto& c : cases) {
        CAPTURE(c.file);
        const RESREF bitmap = must(book.import(Bitmap, sample(c.file)));
        CHECK(answerTo(bitmap, ResourceQuestion::Size) == MAKELONG(23, 16));
        CHECK(answerTo(bitmap, ResourceQuestion::ColorDepth) == c.depth);
        const RESREF again[] = {bitmap, must(book.import(Bitmap, exported(bitmap))),
                                must(book.import(Bitmap, exported(bitmap, "out.GIF")))};
        for (const RESREF& resource : again)
            CHECK(Drawn(resource, squaresSize).worstDeviation(squaresSize, squareAt) <= c.tolerance);
    }
}

TEST_CASE("the ground shows through icons, and through a bitmap's chroma key")
{
    // An icon is 32 pixels wide and high, but its picture only 23 by 16. The bounds are tested
    // first, which keeps squareAt from being called outside its table.
    const auto withoutWhite = [](int x, int y) {
        return x >= squaresSize.cx || y >= squaresSize.cy || squareAt(x, y) == RGB(255, 255, 255) ? ground
                                                                                                  : squareAt(x, y);
    };
    ResourceBook book;
    for (const std::string file : {"table.ico", "sizes.ico"}) {
        CAPTURE(file);
        const RESREF icon = must(book.import(Icon, sample(file)));
        CHECK(answerTo(icon, ResourceQuestion::Size) == MAKELONG(32, 32));
        CHECK(Drawn(icon, {32, 32}).worstDeviation({32, 32}, withoutWhite) == 0);
        // At ten times the size, 225, 5 falls on pixel 22, 0 of the icon. That is the last column
        // of the blue square, so a scale that is slightly off would show the ground here.
        CHECK(Drawn(icon, {320, 320}, ResourceRequest::Print).at(225, 5) == squares[0][2]);
    }
    const RESREF large = must(book.import(Icon, sample("large.ico")));
    CHECK(Drawn(large, {32, 32}).worstDeviation({32, 32}, withoutWhite) == 0);
    const RESREF bitmap = must(book.import(Bitmap, sample("sixteen.bmp")));
    // Setting the colour and switching its use on are two separate requests, and the check below
    // needs both.
    must(ask(ResMgrSetChromaColor, RGB(255, 255, 255), &bitmap));
    must(ask(ResMgrSetUseChromaKey, 1, &bitmap));
    CHECK(Drawn(bitmap, squaresSize).worstDeviation(squaresSize, withoutWhite) == 0);
    // The preview is centred: 43 - 23 leaves 20 pixels, 10 on either side. So x = 9 is still
    // ground, and x = 10 is the first red pixel.
    const Drawn preview(bitmap, {43, 16}, ResourceRequest::Preview);
    CHECK(preview.at(9, 0) == ground);
    CHECK(preview.at(10, 0) == squares[0][0]);
}

TEST_CASE("a large GIF keeps 256 colours exactly and more of them nearly, or takes those of the book")
{
    constexpr SIZE size{201, 99};
    // The whole colour follows from one byte, so there are at most 256 of them, in no order that a
    // GIF could profit from. For 1, 0 the product is 7919, shifted by 7 it is 61, and the colour
    // is RGB(61, 183, 194). The multiplication is unsigned because it may overflow.
    const auto noise = [](int x, int y) {
        const auto index = uint8_t(uint32_t(x * 7919 + y) * uint32_t(x + y * 104729) >> 7);
        return RGB(index, uint8_t(index * 3), uint8_t(~index));
    };
    // Each pixel has a colour of its own, 201 * 99 = 19899 in all, far more than a GIF's table can
    // hold.
    const auto slope = [](int x, int y) { return RGB(x, y, 0); };
    ResourceBook book;
    // Adds the picture to the book, exports it as GIF and imports that file as a new bitmap, so
    // writer and reader are tested together.
    const auto throughGif = [&](auto colorAt, ResourceExport how) {
        return must(book.import(Bitmap, exported(must(book.add(Bitmap, bitmapData(size, colorAt))), "out.gif", how)));
    };
    CHECK(Drawn(throughGif(noise, {}), size).worstDeviation(size, noise) == 0);
    CHECK(Drawn(throughGif(noise, {.interlaced = true}), size).worstDeviation(size, noise) == 0);

    // The first of its 256 colours is made transparent: that one becomes white, and the others stay.
    constexpr size_t tableAt = 13;
    std::string file = contentsOf(exported(must(book.add(Bitmap, bitmapData(size, noise))), "clear.gif"));
    const COLORREF first = RGB(uint8_t(file[tableAt]), uint8_t(file[tableAt + 1]), uint8_t(file[tableAt + 2]));
    // The table has 3 bytes to a colour and ends at 13 + 768 = 781, so the inserted block comes
    // between the table and the picture that it applies to. The s keeps the zero bytes, at which a
    // plain literal would end.
    file.insert(tableAt + 3 * 256, "!\xF9\4\1\0\0\0\0"s);
    // Noise contains no white itself, because its red and blue always add up to 255. A white pixel
    // can thus only come from the transparent colour.
    const auto onWhite = [&](int x, int y) { return noise(x, y) == first ? RGB(255, 255, 255) : noise(x, y); };
    CHECK(Drawn(must(book.import(Bitmap, fileWith(file))), size).worstDeviation(size, onWhite) == 0);

    // The book gets a palette of just two colours, which an export without ownColors then has to
    // use.
    const PALETTEENTRY two[] = {{0, 0, 0}, {200, 90, 0}};
    const ResourceConversion from{.source = CreatePalette(two), .form = PictureForm::Handle};
    RESREF palette;
    must(ask(ResMgrImport, &palette, book.number(), Palette, nullptr, ResourceSource::Converted, toArg(&from)));
    // The import leaves the palette's handle with the test, which deletes it only after the
    // request that reads it.
    DeleteObject(from.source);
    book.set(*book.book(), Property::Palette, 0, &palette);
    // The slope has RGB(150, 80, 0) here. That is 50 and 10 away from the second colour but 150
    // and 80 from black, so the second must be chosen.
    CHECK(Drawn(throughGif(slope, {}), size).at(150, 80) == RGB(200, 90, 0));
    // With ownColors the book's two colours no longer count. 256 colours have to serve for 19899,
    // hence the tolerance of 8.
    CHECK(Drawn(throughGif(slope, {.ownColors = true}), size).worstDeviation(size, slope) <= 8);
}

TEST_CASE("a file comes out of a saved book as it went in")
{
    // Makes a cursor file out of an icon file: the type at offset 2 changes, and the four bytes at
    // 10 become the hot spot 3, 5, low bytes first. Both replacements keep the length, so the
    // offsets further on stay right.
    std::string cursor = contentsOf(sample("table.ico"));
    cursor.replace(2, 1, "\2").replace(10, 4, "\3\0\5\0"s);
    // The answers are for the resource as it lies in the book. For the bitmap that is a file
    // header of 14 bytes, an information header of 40 and 16 rows of 72, together 1206.
    const struct {
        ResourceType type;
        std::string file;
        ResourceQuestion question;
        uint32_t answer;
    } cases[] = {
        {Bitmap, contentsOf(sample("plain.bmp")), ResourceQuestion::ByteCount, 14 + 40 + 72 * 16},
        {Icon, contentsOf(sample("sizes.ico")), ResourceQuestion::ColorDepth, 32},
        {Cursor, cursor, ResourceQuestion::HotSpot, MAKELONG(3, 5)},
        {Palette, "RIFF\x18\0\0\0PAL data\x0C\0\0\0\0\3\2\0\1\2\3\0\4\5\6\0"s, ResourceQuestion::PaletteSize, 2},
        {Menu, "\1\0\3\0\1\0\1\0\x24\0\0\0\0\0\x80\0\0\0\0\0\0\0\0\0\0\0\0\0Go\0"s, ResourceQuestion::ByteCount, 31},
    };
    for (const auto& c : cases) {
        CAPTURE(c.type);
        ResourceBook book;
        RESREF resource = must(book.import(c.type, fileWith(c.file)));
        // The chroma key is stored along with the bitmap and makes it longer by a CHROMAKEYINFO.
        // The export must leave it out again, or the file would differ from the one that went in.
        if (c.type == Bitmap)
            must(ask(ResMgrSetChromaColor, ground, &resource));
        book.reopen();
        // The number belongs to the open book, so the reference needs the new one after reopening.
        // The resource's id still holds.
        resource.book = book.number();
        CHECK(answerTo(resource, c.question) == c.answer + (c.type == Bitmap ? sizeof(CHROMAKEYINFO) : 0));
        CHECK(contentsOf(exported(resource)) == c.file);
        // So whoever has a file of unknown kind can try one type after the other.
        for (const ResourceType other : {Bitmap, Icon, Cursor, Palette, Menu, Font, SharedScript})
            if (other != c.type)
                CHECK(book.import(other, fileWith(c.file)).status() == Status::BadResource);
    }
}

TEST_CASE("a font is scrambled in the book, tells its names, and is installed when the book opens")
{
    // The name occurs in single bytes and in pairs with a zero in front, so the L is at 0 in one
    // pattern and at 1 in the other. Changing only this letter keeps the length, and with it all
    // offsets in the font. A changed place no longer matches, so the search moves on.
    std::string font = contentsOf("C:/usr/share/fonts/truetype/liberation/LiberationMono-Bold.ttf");
    // A face that the machine doesn't have.
    for (const std::string& name : {"Liberation"s, "\0L\0i\0b\0e\0r\0a\0t\0i\0o\0n"s})
        for (size_t at = 0; (at = font.find(name, at)) != font.npos;)
            font[at + name.find('L')] = 'V';
    // One that can't be installed doesn't keep it out.
    std::string damaged = font;
    // Takes the name of one table away without moving anything. The import still accepts this
    // font, which is added first so that its failure comes before the good one's turn.
    damaged.replace(damaged.find("head"), 4, "----");
    ResourceBook book;
    must(book.import(Font, fileWith(damaged)));
    RESREF resource = must(book.import(Font, fileWith(font)));
    const ResourceBytes stored = dataOf(resource);
    // If the font's first 64 bytes occur nowhere in the stored data, it was not stored as it is.
    CHECK(std::ranges::search(stored, std::as_bytes(std::span(font).first(64))).empty());
    CHECK(book.import(Font, fileWith(font.substr(0, font.size() / 2))).status() == Status::BadResource);

    FDESC description{.style = FDESC::Bold};
    description.setFace("Viberation Mono");
    // Importing alone doesn't install a font; that happens when the book is opened again. This
    // check also shows that the machine has no such face, without which the later one would prove
    // nothing.
    CHECK(!FontIsEmbedded(&description));
    book.reopen();
    resource.book = book.number();
    CHECK(FontIsEmbedded(&description));
    char name[64];
    must(askResource(&resource, ResourceQuestion::FontFullName, std::span<char>(name)));
    CHECK(std::string(name) == "Viberation Mono Bold");
    // The export has to undo the scrambling to the last byte.
    CHECK(contentsOf(exported(resource)) == font);
}

TEST_CASE("a book's own font is used in place of the one that would stand in for it")
{
    // One of fixed pitch under a name whose stand-in is not.
    std::string font = contentsOf("C:/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf");
    // Puts a zero before each character, the two-byte form in which a font also holds its names:
    // "Li" becomes 0, L, 0, i.
    const auto wide = [](std::string_view text) {
        std::string both;
        for (const char c : text)
            both += {'\0', c};
        return both;
    };
    // Both names have 15 characters. With names of different lengths the replacement would move
    // the font's tables away from the offsets that point to them.
    const std::string own = "Liberation Mono", other = "Times New Roman";
    for (const auto& [from, to] : {std::pair(own, other), std::pair(wide(own), wide(other))})
        for (size_t at = 0; (at = font.find(from, at)) != font.npos;)
            font.replace(at, from.size(), to);
    // Asks which font really answers to the name. The two lowest bits hold the pitch, and the
    // others must be masked out before the comparison.
    const auto hasFixedPitch = [&] {
        FDESC found;
        REQUIRE(must(ask(wwFontFaceLookup, &found, other.c_str(), 0)));
        return (found.pitchAndFamily & 3) == FIXED_PITCH;
    };
    ResourceBook book;
    const RESREF resource = must(book.import(Font, fileWith(font)));
    CHECK(!hasFixedPitch());
    must(ask(ResMgrInstall, &resource, FontRequest::InstallOne));
    CHECK(hasFixedPitch());

    // Also in the first text that is drawn when another font has gone.
    const char* const another = "C:/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf";
    // Adding and removing an unrelated font changes the set of fonts just before the text is
    // measured.
    CHECK(AddFontResource(another));
    CHECK(RemoveFontResource(another));
    const HDC dc = CreateCompatibleDC(0);
    const HFONT drawn = CreateFont(-16, 0, 0, 0, FW_NORMAL, 0, 0, 0, 0, 0, 0, 0, 0, other.c_str());
    const HGDIOBJ before = SelectObject(dc, drawn);
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    CHECK(!(metrics.tmPitchAndFamily & TMPF_FIXED_PITCH));  // set where widths vary
    // A font can't be deleted while it is selected, so the earlier one goes back in first.
    SelectObject(dc, before);
    DeleteObject(drawn);
    DeleteDC(dc);
    must(RemoveBookFonts(book.number()));
    CHECK(!hasFixedPitch());
}

TEST_CASE("a clip from a file is not yet in the book, and its source is found along the media paths")
{
    ResourceBook book;
    RESREF clip;
    must(ask(ResMgrImport, &clip, book.number(), Clip, nullptr, ResourceSource::Empty, 0));
    CHECK(dataOf(clip).size() == 44);

    const std::string before = GetCurrentDirectory();
    // The clip is imported by a bare file name, which is looked up in the current folder. The old
    // folder is restored straight after, so that nothing later depends on it.
    SetCurrentDirectory(sample(""));
    const RESREF loose = must(book.import(Clip, "photo.jpg"));
    SetCurrentDirectory(before);
    // The one id is that of the empty clip made above: the clip from the file exists only as data
    // until it is put in place of that one.
    CHECK(book.ids(Clip).size() == 1);
    const ResourceDataSource data{.block = loose.data};
    must(ResMgrReplace(&clip, &data));

    char source[16] = "";
    must(askResource(&clip, ResourceQuestion::ClipSourceName, std::span<char>(source)));
    CHECK(std::string(source) == "photo.jpg");

    // The answer 0 means that the source was found, and its path is then in search.found.
    const auto isFound = [&](ClipSearch& search) {
        return must(sendRequest(
                   requestAbout(clip, ResourceRequest::Ask, toArg(ResourceQuestion::ClipSource), toArg(&search))))
            == 0;
    };
    // The first folder doesn't exist, so the search has to go on to the second, where <BookPath>
    // stands for the book's folder. With another book folder the same paths lead nowhere.
    ClipSearch search{"C:\\nowhere;<BookPath>\\files", "", GetFullPathName("C:" TEST_FOLDER), ""};
    CHECK(isFound(search));
    CHECK(SameFile(search.found, sample("photo.jpg")));
    search.bookFolder = pathInHome("");
    CHECK(!isFound(search));
}

TEST_CASE("pictures in memory become resources")
{
    ResourceBook book;
    const auto looksRight = [&](const RESREF& bitmap) {
        return Drawn(bitmap, squaresSize).worstDeviation(squaresSize, squareAt) == 0;
    };
    // Brings a handle into the book as a new bitmap; the form says what kind of handle it is.
    const auto converted = [&](HANDLE source, PictureForm form) {
        const ResourceConversion from{.source = source, .form = form};
        RESREF made;
        must(ask(ResMgrImport, &made, book.number(), Bitmap, nullptr, ResourceSource::Converted, toArg(&from)));
        return made;
    };
    const std::string path = sample("runs.bmp");
    auto packed =
        HGLOBAL(must(sendRequest(requestAbout({.type = Bitmap}, ResourceRequest::Import, toArg(path.c_str()), 1))));
    // The first call expands the picture and says 1, the second finds nothing left to do and says
    // 0. The handle is passed by address and may change, so its owner is made only after both
    // calls.
    CHECK(must(DIBExpandRLE(&packed)) == 1);
    CHECK(must(DIBExpandRLE(&packed)) == 0);
    const GlobalBlock dib(packed);
    const RESREF first = converted(packed, PictureForm::Dib);
    CHECK(looksRight(first));

    const HANDLE handle = must(ask(ResMgrExtractGDI, Bitmap, first.id, first.book));
    CHECK(looksRight(converted(handle, PictureForm::Handle)));
    // The extracted bitmap belongs to the test, which may delete it once it has been converted.
    DeleteObject(handle);

    // The view points into the block held by dib, which therefore has to live on until the view
    // has been used.
    const DibView view = must(readDib(dib.bytes()));
    const GlobalBlock keyed(must(DIBSendToBitmapHandler(&view, squares[0][0], 1)));
    // Red was given as the key colour, so the ground must show in the first square.
    CHECK(Drawn(converted(keyed.handle(), PictureForm::Finished), squaresSize).at(0, 0) == ground);
}

TEST_CASE("a picture that is cut short is refused, and no wrong byte does harm")
{
    ResourceBook book;
    for (const auto& [type, name] : {std::pair(Bitmap, "table.bmp"),
                                     {Bitmap, "runs.bmp"},
                                     {Bitmap, "core.bmp"},
                                     {Bitmap, "plain.gif"},
                                     {Bitmap, "photo.jpg"},
                                     {Icon, "table.ico"}}) {
        CAPTURE(std::string(name));
        const std::string file = contentsOf(sample(name));
        // A GIF's last byte only says that it ends.
        for (size_t length = 0; length + 1 < file.size(); length += 1 + length / 16) {
            CAPTURE(length);
            CHECK(book.import(type, fileWith(file.substr(0, length))).status() == Status::BadResource);
        }
        // In a book nobody has looked at it before.
        const RESREF resource = must(book.import(type, sample(name)));
        const GlobalBlock data = must(joinInBlock({dataOf(resource)}));
        // One byte is wrong at a time: Replaced puts it back at the end of each round. The data
        // goes in through ResMgrReplaceData and not through an import, so it is the drawing that
        // has to cope with it.
        for (std::byte& byte : data.bytes().first(80)) {
            const Replaced wrong(byte, byte ^ std::byte{0x84});
            must(ask(ResMgrReplaceData, &resource, data.handle()));
            const Status status = Drawn(resource, squaresSize).status;
            // A wrong byte may also leave a picture that can be drawn, so Ok is as good as a
            // refusal. Any other status fails.
            CHECK((status == Status::Ok || status == Status::BadResource || status == Status::NoPenOrPattern));
        }
    }
}

TEST_CASE("an export that fails leaves the old file")
{
    ResourceBook book;
    const RESREF bitmap = must(book.import(Bitmap, sample("plain.bmp")));
    const std::string path = fileWith("old");
    // Returns the status instead of insisting on success as exported does, because here failing is
    // expected.
    const auto exportTo = [&](const std::string& file) {
        const ResourceExport to{.path = file.c_str()};
        return ask(ResMgrExport, &bitmap, nullptr, &to).status();
    };
    // The bitmap's file takes 1206 bytes, so the disk is full after the writing has begun.
    TestFullDisk(100);
    CHECK(exportTo(path) == Status::DiskFull);
    TestFullDisk(-1);
    SetFileAttributes(path, FILE_ATTRIBUTE_READONLY);
    CHECK(exportTo(path) == Status::ReadOnly);
    // The attribute has to go, because later calls of fileWith write to this same path.
    SetFileAttributes(path, FILE_ATTRIBUTE_NORMAL);
    // Checked after both failures, the full disk and the protected file, so neither may have
    // touched the contents.
    CHECK(contentsOf(path) == "old");
    CHECK(exportTo(pathInHome("nowhere\\out.bmp")) == Status::BadPath);
}
