// The font table of a book.

#include "base/model/fonts.h"

#include "base/display/fontcache.h"
#include "platform/memory.h"
#include "tests/base/book.h"
#include "tests/base/walker.h"

namespace {

// What isn't chosen here keeps the defaults of FDESC, so two calls with the same arguments
// describe the same font.
FDESC font(std::string_view face, int16_t size = -240, uint8_t style = 0)
{
    FDESC description{.size = size, .style = style};
    description.setFace(face);
    return description;
}

// Takes one reference to the font, which a test gives back with BookFontRelease.
FontId add(const FDESC& description) { return must(ask(BookFontAddRef, &description)); }

}

TEST_CASE("a font is in its book once, for as long as it is used")
{
    TestBook book;
    const OP record = book.enter().book;
    const FontId id = add(font("Arial")), bold = add(font("Arial", -240, FDESC::Bold));
    // Neither the case of the face nor the Scalable bit makes another font. This add finds the
    // first one and raises its count to 2, so the releases below return 1 and then 0.
    CHECK(add(font("ARIAL", -240, FDESC::Scalable)) == id);
    CHECK(BookFontTableCount(record) == 3);  // with the book's own

    // Taken while the id is still valid, as the cache is asked about it after the last release
    // too.
    const uint16_t cached = BookFontGetHandle(id);
    CHECK(BookFontRelease(id) == 1);
    CHECK(FontAscent(cached) > 0);
    CHECK(BookFontRelease(id) == 0);
    CHECK(GetFontEntry(cached) == nullptr);
    CHECK(BookFontTableCount(record) == 2);

    // An id from a damaged record changes nothing, and the check finds it.
    CHECK(BookFontRelease(nearOffsetOf(record)) == 0);
    TestWalker walker(book.file());
    CHECK(BookFontCheckRef(record, bold, 2, &walker).status() == Status::Ok);
    // The id was released down to zero, so a reference to it is damage, while bold still has its
    // entry.
    CHECK(BookFontCheckRef(record, id, 2, &walker).status() == Status::Damaged);
    CHECK(walker.findings == "class 1: kind 1 in FDESC; ");
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("two books have fonts of their own in the cache, from opening to closing")
{
    TestBook one, other;
    one.enter();
    const FontId id = add(font("Times New Roman"));
    // The request names no book: it goes to the one entered last, so this font belongs to the
    // other book.
    other.enter();
    const uint16_t others = BookFontGetHandle(add(font("Times New Roman")));

    one.reopen();
    one.enter();
    // The id is still good after the reopening, but the cache handle has to be asked for again.
    const uint16_t cached = BookFontGetHandle(id);
    CHECK(cached != others);
    CHECK(GetFontEntry(cached)->description.face() == "Times New Roman");
    one.close();
    CHECK(GetFontEntry(cached) == nullptr);
    CHECK(GetFontEntry(others) != nullptr);
}

TEST_CASE("the list of a book's fonts tells each face once, with the styles that are used")
{
    TestBook book;
    book.enter();
    add(font("Arial", -240, FDESC::Italic | FDESC::Underline));
    add(font("arial", -400, FDESC::Bold | FDESC::Italic));
    HGLOBAL list = 0;
    must(BookFontListToGlobal(&list));
    RecordReader bytes{{static_cast<std::byte*>(GlobalLock(list)), GlobalSize(list)}};
    uint16_t count = 0;
    FontListEntry entries[2];
    bytes.fields(count, entries);
    GlobalFree(list);

    CHECK(count == 2);
    // The first entry is the book's own font, the second joins both spellings of Arial.
    CHECK(entries[0].uses == FontListEntry::Plain);
    CHECK(std::string(entries[1].faceName) == "Arial");
    // Underline isn't reported, and bold with italic is a style of its own, not the two single
    // ones together.
    CHECK(entries[1].uses == (FontListEntry::Italic | FontListEntry::BoldItalic));
}
