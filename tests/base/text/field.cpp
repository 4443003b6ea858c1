// A field's record: what it refuses, what it gives back, and what damage does to it.

#include "tests/base/text/fieldbook.h"

#include "base/model/containers.h"
#include "base/model/requests.h"
#include "base/model/selection.h"
#include "base/model/transfer.h"
#include "base/text/inner/richtext.h"
#include "platform/clipboard.h"
#include "tests/base/walker.h"

namespace {

// The second font ends at character 5, inside the second hotword, which runs from 4 to 7 (low word
// the start, high word the length). An edit of this text thus meets font bounds and hotword bounds
// in different places.
void addHotwordsAndFonts(const FieldBook& book)
{
    book.format(0, 5, FieldBook::typewriter(20));
    book.set(*book.field, Property::MakeHotword, MAKELONG(0, 3));
    book.set(*book.field, Property::MakeHotword, MAKELONG(4, 3));
}

// Gives the whole text as RTF, so a comparison of two results also sees formats, which the plain
// text would hide.
std::string contentsOf(const FieldBook& book)
{
    const CurrentText text = book.current();
    return must(fieldToRtf(text, nullptr, wholeText(text), PictureData::LeftOut));
}

// The order matters: the layer is looked up while the field is still in it, the contents go while
// the record can still lead to them, and the record's own block is freed last, once the layer no
// longer lists it.
void removeAndFree(OP field)
{
    const OP layer = principalOf(field);
    removeContentsOfObject(field);
    must(sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(field)));
    (void)ask(ObjFreeNear, layer, nearOffsetOf(field));
}

}

TEST_CASE("a field refuses values that it can't hold")
{
    const FieldBook book;
    // A refused value must leave no trace, so each property is read back and must still be 0.
    for (const auto& [property, value] : {std::pair{Property::BorderStyle, 6},
                                          {Property::Spacing, 3},
                                          {Property::TabType, 2},
                                          {Property::LeftIndent, -1},
                                          {Property::TextAlignment, 4}}) {
        CAPTURE(int(property));
        CHECK(setProperty(book.instance, *book.field, property, value).status() == Status::BadValue);
        CHECK(book.get(*book.field, property) == 0);
    }
    // The hotword needs a text to lie in. Its start, 1, is within the word, so it is the length of
    // 0 that gets refused, and with a status of its own.
    book.set(*book.field, Property::Text, "word");
    CHECK(setProperty(book.instance, *book.field, Property::MakeHotword, MAKELONG(1, 0)).status()
          == Status::EmptySelection);
}

TEST_CASE("the text line at a point counts paragraphs, not the lines that show")
{
    // The first paragraph wraps behind "two ", so it shows as rows 0 and 1, "four" is row 2, and
    // the empty last paragraph is row 3. Row 1 starts with character 8, so column 1 there is
    // character 9, given as 10 because places count from 1. A point below the text finds the last
    // paragraph, and one beside the field finds nothing.
    const FieldBook book("one two three\r\nfour\r\n");
    const auto at = [&](int column, int row) {
        const POINT16 point = unpackPoint(FieldBook::at(column, row));
        const ARG place = book.get(*book.field, Property::LineAtPoint, point.x, point.y);
        // Both halves are read as signed, so that the answer for no place shows as -1 and not as
        // 65535.
        return std::to_string(int16_t(LOWORD(place))) + "," + std::to_string(int16_t(HIWORD(place)));
    };
    CHECK(at(1, 1) == "1,10");
    CHECK(at(0, 2) == "2,1");
    CHECK(at(5, 8) == "3,1");
    CHECK(at(30, 0) == "-1,-1");
}

TEST_CASE("whichever allocation fails, an edit is made whole or the text stays")
{
    const std::string many(20000, 'x');
    // Characters 2 to 9 of "one two three" are replaced, which leaves "on" and "hree" around
    // whatever the command inserts.
    const struct {
        FocusCommand command;
        ARG argument;
        std::string after;
    } edits[] = {{FocusCommand::Character, 'x', "onxhree"},
                 {FocusCommand::CutText, 0, "onhree"},
                 {FocusCommand::PasteText, 0, "onone " + many + "hree"}};
    for (const auto& edit : edits) {
        // Each round starts with a new book and lets a later allocation fail. The rounds end when
        // the command succeeds, as it then needed fewer allocations than that.
        for (int failing = 1;; failing++) {
            CAPTURE(int(edit.command));
            CAPTURE(failing);
            const FieldBook book("one " + many + " two three");
            book.set(*book.field, Property::MakeHotword, MAKELONG(0, 3));
            // This cut fills the clipboard with "one " and the 20000 characters, which the paste
            // below has to find room for.
            book.select(0, 20004);
            book.input(FocusCommand::CutText, 0);
            book.set(*book.field, Property::Text, "one two three");
            addHotwordsAndFonts(book);
            book.select(2, 9);

            TestFailAllocation(failing);
            const bool done = bool(ask(CdbSendFocus, book.instance, edit.command, edit.argument, 0));
            // Switched off before the checks, so that none of their own allocations can fail.
            TestFailAllocation(0);
            CHECK((book.text() == (done ? edit.after : "one two three")));
            CHECK(checkBook(book.file()) == "");
            if (done)
                break;
        }
    }
}

TEST_CASE("however little room the page has left, undo brings back all that was cut or changes nothing")
{
    bool done = false;
    // Each round leaves the page room for one more block of a hotword's size, until undo succeeds.
    for (size_t room = 0; !done; room++) {
        CAPTURE(room);
        const FieldBook book("one two three four");
        for (const int word : {0, 4, 8, 14})
            book.set(*book.field, Property::MakeHotword, MAKELONG(word, 3));
        // The cut takes the end of the first hotword and the whole of the other three, and leaves
        // "onr".
        book.select(2, 17);
        book.input(FocusCommand::CutText, 0);
        const std::string cut = contentsOf(book);

        const OP page = book.enter().page;
        std::vector<uint16_t> others;
        // Fills the page until not even one more hotword record fits.
        while (const auto other = ask(ObjNewNear, page, uint16_t(ObjectClass::MemoryBlock), sizeof(HotwordRecord)))
            others.push_back(*other);
        const auto freeOthers = [&](size_t left) {
            for (; others.size() > left; others.pop_back())
                (void)ask(ObjFreeNear, page, others.back());
        };
        freeOthers(others.size() - room);
        done = bool(ask(CdbSendUndo, book.instance, UndoCommand::Undo));
        CHECK((done ? book.text() == "one two three four" : contentsOf(book) == cut));
        // The fillers go first, so the check sees a page with nothing but the book's own objects.
        freeOthers(0);
        CHECK(checkBook(book.file()) == "");
    }
}

TEST_CASE("text that is cut stays when the clipboard doesn't take it")
{
    const FieldBook book("one two");
    book.select(0, 3);
    // Only one window at a time can have the clipboard open, so the cut can't deliver its text
    // while this object lives.
    const OpenedClipboard byAnother(1);
    CHECK(!ask(CdbSendFocus, book.instance, FocusCommand::CutText, ARG{0}, 0));
    CHECK(book.text() == "one two");
}

TEST_CASE("a field with indents that are damage by today's check can still be copied")
{
    const FieldBook book("one");
    const OP field = book.record();
    // Written straight into the record, past the checks that setting a property makes.
    fieldOf(field).firstIndent = -300;
    must(ask(CdbSendSelect, book.instance, SelectCommand::Add, nearOffsetOf(field), 0));
    const DuplicateInfo distance{};
    must(ask(CdbSendSelect, book.instance, SelectCommand::Duplicate, toArg(&distance), 0));
    // The copy has the next id. It gets an indent of 0 instead of the damaged one.
    CHECK(fieldOf(findObjectOfLayer(book.enter().page, book.id + 1)).firstIndent == 0);
}

TEST_CASE("a field that is freed gives back its fonts and its hotwords")
{
    FieldBook book("one two three");
    // The field's first font is already counted here. The helper adds a second, and freeing the
    // field must give back both, hence one less than this at the end.
    const int fonts = BookFontTableCount(book.enter().book);
    addHotwordsAndFonts(book);
    std::vector<uint32_t> ids;
    // The callback's false lets the walk go on, so it collects the ids of the field and both
    // hotwords.
    must(forEachObject(book.enter().page, {.backwards = true},
                       [&](OP object) { return ids.push_back(scriptedOf(object).id), false; }));
    CHECK(ids == std::vector<uint32_t>{0, 2, 1});

    removeAndFree(book.record());
    CHECK(BookFontTableCount(book.enter().book) == fonts - 1);
    // Only the field was removed by name, yet the ids of its hotwords must be gone too.
    CHECK(IdTableCount(storeContext.page) == 0);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("whichever byte of its record is damaged, a field is checked, shown, edited and freed")
{
    std::string found;
    // Only the bytes that a field has beyond the common graphic record are damaged, one in each
    // round.
    for (size_t place = sizeof(GraphicRecord); place < sizeof(FieldRecord); place++) {
        CAPTURE(place);
        FieldBook book("one two three");
        addHotwordsAndFonts(book);
        // The record is looked up in the thread's current page, so the book has to be entered
        // first.
        book.enter();
        static_cast<uint8_t*>(book.record())[place] ^= 0x90;
        // One mark for each byte, in the order of the record: x where the check reports the
        // damage, a dot where it doesn't.
        found += checkBook(book.file()).empty() ? '.' : 'x';

        // What the calls from here on return doesn't matter, since a damaged field may refuse
        // them. They only have to come back and leave a field that can be freed.
        const PageWindow window(book, {120, 120}, ImageModel::OneImage);
        ListedObject hotwords[4];
        (void)getProperty(book.instance, *book.field, Property::Objects, hotwords, std::size(hotwords));
        (void)setProperty(book.instance, *book.field, Property::MakeHotword, MAKELONG(8, 3));
        (void)setProperty(book.instance, *book.field, Property::Text, "new");
        book.enter();
        removeAndFree(book.record());
    }
    // Font, text, alignment and spacing; indents; the flag of combo boxes; the hotword list.
    CHECK(found == "xxxxxx.x.x.x.....x....xxxx");
}
