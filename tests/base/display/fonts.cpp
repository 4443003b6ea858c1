// The font cache, and the fonts that books carry.

#include "base/display/fontcache.h"

#include "base/display/embeddedfonts.h"
#include "common/guards.h"
#include "platform/font.h"
#include "platform/settings.h"
#include "platform/window.h"
#include "tests/base/book.h"
#include "util/units.h"

#include <filesystem>
#include <fstream>

namespace {

// Holds one lock on a font for the length of a scope, so the index stays valid while a test uses
// it. Copying is ruled out because two copies would give back the same lock twice.
struct CachedFont {
    CachedFont(const TestBook& book, std::string_view face, int16_t size, uint8_t style = 0, uint8_t charset = 0)
    {
        FDESC description{.size = size, .charset = charset, .style = style};
        description.setFace(face);
        index = must(ask(CdbLockFont, book.instance, &description));
    }
    ~CachedFont() { UnlockFont(index); }
    CachedFont(const CachedFont&) = delete;

    const FONTENTRY* operator->() const { return GetFontEntry(index); }
    LONG heightOf(HFONT handle) const
    {
        LOGFONT made;
        GetObject(handle, sizeof made, &made);
        return made.lfHeight;
    }

    uint16_t index = 0;
};

// One of fixed pitch under another name, which is as long. No machine has the usual ones.
std::vector<std::byte> fontResource(uint16_t kind, bool installOnOpen = true, std::string face = "")
{
    if (face.empty())
        face = kind == FontResourceHead::privateKind ? "Xiberation Mono" : "Yiberation Mono";
    std::ifstream file("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf", std::ios::binary);
    std::string font(std::istreambuf_iterator<char>(file), {});
    // Name tables in TrueType files hold text as big-endian UTF-16 too, so the name has to be
    // replaced in both forms.
    const auto wide = [](std::string_view text) {
        std::string both;
        for (const char c : text)
            both += {'\0', c};
        return both;
    };
    // The new name must be as long as these 15 characters, or the tables behind it would shift
    // away from their offsets. It must also differ, or the search below would find its own
    // replacement for ever.
    const std::string before = "Liberation Mono";
    for (const auto& [from, to] : {std::pair(before, face), std::pair(wide(before), wide(face))})
        for (size_t at = 0; (at = font.find(from, at)) != font.npos;)
            font.replace(at, from.size(), to);
    for (char& byte : font)
        byte ^= 0x3C;

    // The explicit length of 9 keeps the zero bytes, at which a plain literal would end.
    const std::string body = face + std::string("\0Regular\0", 9) + font;
    FontResourceHead head{};
    head.installOnOpen = installOnOpen;
    head.kind = kind;
    head.scrambled = true;
    head.fontSize = uint32_t(font.size());
    head.weight = FW_NORMAL;
    // Counted from behind the head: 15 characters and a zero put the style at 16, and Regular with
    // its zero puts the font at 24. A face of another length would need other offsets.
    head.styleOffset = 16;
    head.fontOffset = 24;
    std::vector<std::byte> data(sizeof head + body.size());
    std::memcpy(data.data(), &head, sizeof head);
    std::memcpy(data.data() + sizeof head, body.data(), body.size());
    return data;
}

Status install(uint16_t book, std::span<const std::byte> data, FontRequest request = FontRequest::InstallAll)
{
    const RESREF font{ResourceType::Font, 100, book};
    return InstallFontResource(&font, data, request).status();
}

bool isInstalled(const char* face)
{
    FDESC found;
    return must(ask(wwFontFaceLookup, &found, face, 0));
}

// Tests compare this count with one taken before, so files from elsewhere don't matter.
// VELLUMIA_HOME must be set, and the extension counts in capitals.
int fontFilesInHome()
{
    const std::filesystem::recursive_directory_iterator all(std::getenv("VELLUMIA_HOME"));
    return int(std::ranges::count_if(all, [](const auto& file) { return file.path().extension() == ".TTF"; }));
}

}

TEST_CASE("a cached font has the widths and the height that it is drawn with")
{
    const TestBook book;
    const HDC dc = CreateCompatibleDC(0);
    for (const char* face : {"Arial", "Courier New"}) {
        CAPTURE(face);
        const CachedFont font(book, face, -250);
        // 250 twips are 16.7 pixels at 15 twips each, which gives a whole height of 17.
        CHECK(font.heightOf(GetFontHandle(font.index)) == -17);  // 13 points
        // The old font goes back into the device context before the lock ends, since GDI doesn't
        // delete a font that is selected.
        const HGDIOBJ before = SelectObject(dc, GetFontHandle(font.index));
        SIZE extent;
        GetTextExtentPoint32(dc, "Wi\xE4", 3, &extent);
        SelectObject(dc, before);
        // The extent is in pixels and the cache in twips, hence the factor 15. The third letter
        // lies above 127 and would show up a byte taken as signed.
        CHECK(FontCharWidth(font.index, 'W') + FontCharWidth(font.index, 'i') + FontCharWidth(font.index, 0xE4)
              == extent.cx * 15);
        CHECK(FontAscent(font.index) + FontDescent(font.index) == extent.cy * 15);
    }
    DeleteDC(dc);

    const CachedFont lowered(book, "Arial", -240, FDESC::Subscript), raised(book, "Arial", -240, FDESC::Superscript);
    // 240 twips are 16 pixels, and the subscript is made half as high. The shift counts downwards,
    // so it is positive for the lowered font and negative for the raised one.
    CHECK(lowered.heightOf(lowered->screenFont) == -8);
    CHECK(lowered->baselineShift == lowered->descent);
    CHECK(raised->baselineShift == -raised->ascent);
}

TEST_CASE("the character set tells fonts apart, except those of dialogs")
{
    const TestBook book;
    // Both temporaries live to the end of the expression, so the second can't simply get an index
    // that the first has freed.
    CHECK(CachedFont(book, "Arial", -240).index != CachedFont(book, "Arial", -240, 0, 238).index);
    const CachedFont western(book, "MS Shell Dlg", -240), eastern(book, "MS Shell Dlg", -240, 0, 238);
    CHECK(western.index == eastern.index);
}

TEST_CASE("letters are as wide for the layout at any zoom and while something is printed")
{
    const TestBook book;
    // Locks a font under another zoom. The font is declared last and so unlocked first, before the
    // metrics are put back.
    const auto widthsAt = [&](int zoom) {
        GDIMETRICS before;
        GetGDIMetrics(&before);
        AtExit putBack([&] { RestoreGDIMetrics(&before); });
        GDIMETRICS zoomed = before;
        zoomed.zoom = zoom;
        RestoreGDIMetrics(&zoomed);
        const CachedFont font(book, "Times New Roman", -200);
        return std::pair(font->widths[size_t(WidthSet::Screen)].single, font->widths[size_t(WidthSet::Page)].single);
    };
    const CachedFont early(book, "Arial", -200);
    CHECK(!early->hasPageWidths);

    bookOf(book.enter().book).wordWrapUnits = 2;
    // The entry was made and locked under the earlier setting, so the rebuild has to bring it up
    // to date in place.
    FontTableRebuildForScreen(storeContext.book);
    CHECK(FontEntryGetCharWidth(early.operator->(), "i", WidthSet::Screen) == 45);
    CHECK(FontEntryGetCharWidth(early.operator->(), "i", WidthSet::Page) == 44);

    const auto normal = widthsAt(100);
    CHECK(normal == widthsAt(200));
    const HDC screen = GetDC(0), printer = CreateDC("VLPRINT", "PDF", "FILE:", nullptr);
    REQUIRE(CreatePrinterFontCache(screen));
    SetConversionDC(printer);
    CHECK(normal == widthsAt(48));
    FreePrinterFonts(screen);
    DeleteDC(printer);
    ReleaseDC(0, screen);
}

TEST_CASE("while printing, an index names the printer's font and the screen's stays as it is")
{
    const TestBook book;
    const HDC screen = GetDC(0), printer = CreateCompatibleDC(0);
    const CachedFont old(book, "Arial", -240);
    const HFONT onScreen = GetFontHandle(old.index);
    CHECK(FreePrinterFonts(screen) == 0);

    REQUIRE(CreatePrinterFontCache(screen));
    HFONT addedOnPaper = 0;
    {
        const CachedFont added(book, "Courier New", -400), again(book, "Arial", -240);
        CHECK(added.index != old.index);
        CHECK(again.index == old.index);
        REQUIRE(CreatePrinterFont(printer, added.index, 1));
        addedOnPaper = FmGetPageFontHandle(added.index);
        CHECK(GetObjectType(addedOnPaper) == OBJ_FONT);
    }
    // The last unlock also deletes the printer's font, so its handle is dead by now.
    CHECK(GetObjectType(addedOnPaper) == 0);

    REQUIRE(CreatePrinterFont(printer, old.index, 0));
    const HFONT onPaper = GetFontHandle(old.index);
    CHECK(onPaper != onScreen);
    // On paper the height is in twips, so 240 stays 240 where the screen has 16 pixels.
    CHECK(old.heightOf(FmGetPageFontHandle(old.index)) == -240);
    SwapSavedFonts();
    CHECK(GetFontHandle(old.index) == onScreen);

    CHECK(FreePrinterFonts(screen) == 1);
    CHECK(GetObjectType(onPaper) == 0);
    CHECK(GetFontHandle(old.index) == onScreen);
    DeleteDC(printer);
    ReleaseDC(0, screen);
}

TEST_CASE("a private font is there from the first book that has it to the last")
{
    const TestBook book;
    const int filesBefore = fontFilesInHome();
    const auto data = fontResource(FontResourceHead::privateKind, false);
    CHECK(install(1, data) == Status::Ok);
    // Without installOnOpen a request for all fonts passes this one over; it has to be asked for
    // by itself.
    CHECK(!isInstalled("Xiberation Mono"));

    CHECK(install(1, data, FontRequest::InstallOne) == Status::Ok);
    CHECK(install(2, data, FontRequest::InstallOne) == Status::Ok);
    CHECK(fontFilesInHome() == filesBefore + 1);
    // Book 2 still has the font, so it and its one file must outlast this.
    must(RemoveBookFonts(1));
    {
        const CachedFont font(book, "Xiberation Mono", -240);
        // At 16 pixels a letter 0.6 em wide takes 9.6 pixels, rounded to 10, which are 150 twips.
        CHECK(font->widths[0].fixed == 150);
        CHECK(FontIsEmbedded(&font->description) == 0x80);
    }
    must(RemoveBookFonts(2));
    CHECK(!isInstalled("Xiberation Mono"));
    CHECK(fontFilesInHome() == filesBefore);
}

TEST_CASE("a public font stays among the user's fonts")
{
    const TestStore store;
    CHECK(install(1, fontResource(0)) == Status::Ok);
    must(RemoveBookFonts(1));
    CHECK(isInstalled("Yiberation Mono"));
    const std::string file = GetProfileString("Fonts", "Yiberation Mono Regular (TrueType)", "");
    CHECK(file.starts_with(GetFontsDirectory() + "\\_"));
    CHECK(RemoveFontResource(file.c_str()));
}

TEST_CASE("a font resource that is cut short or holds no font leaves nothing behind")
{
    const TestStore store;
    const int filesBefore = fontFilesInHome();
    std::vector<std::byte> data = fontResource(FontResourceHead::privateKind);
    for (const size_t size : {size_t{29}, size_t{40}, data.size() - 1})
        CHECK(install(1, std::vector(data.begin(), data.begin() + size)) == Status::BadResource);
    // The length still agrees with the head, so the refusal has to come from the contents.
    std::fill(data.begin() + 60, data.end(), std::byte{7});
    CHECK(install(1, data) == Status::BadResource);
    CHECK(fontFilesInHome() == filesBefore);
}
