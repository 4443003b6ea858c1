// What scripts can't do to a combo box, and the search with a matcher of the caller's.

#include "base/text/inner/combo.h"
#include "base/text/search.h"
#include "tests/base/text/fieldbook.h"
#include "tests/base/walker.h"

namespace {

// Puts a combo box with two items beside the field of FieldBook, so one book serves tests of the
// box alone and searches that pass from the field into the box.
struct ComboBook : FieldBook {
    explicit ComboBook(const std::string& text = "") : FieldBook(text)
    {
        box = newObject(ObjectClass::ComboBox, {3000, 1000, 5000, 2000}, plainAttributes());
        boxId = uint32_t(get(*box, Property::IdNumber));
        set(*box, Property::DropDownItems, "dog\r\nold cat");
    }

    // Looks the record up by its number on each call, after entering the book, so callers needn't
    // keep a pointer across messages that change the box.
    OP boxRecord() const
    {
        enter();
        return findObjectOfLayer(thread().page->record, boxId);
    }

    Reference box;
    uint32_t boxId = 0;
};

// Follows the matcher's contract with the walk: it fills in position, consumed and resume whether
// or not the pattern is found. For "cat one" at 0 that is position 0, consumed 3 and resume 3. The
// pointer must lie within walk.text, because the position is its distance from the beginning.
bool beginsWithPattern(const char** at, SEARCHCTX& walk, int remaining)
{
    const std::string_view rest(*at, size_t(remaining));
    // Without a space or '\r' the search gives npos, the largest number, and min then takes the
    // whole rest.
    walk.consumed = int(std::min(rest.find_first_of(" \r"), rest.size()));
    walk.position = int(*at - walk.text.data());
    walk.resume = walk.position + walk.consumed;
    return rest.starts_with(walk.pattern);
}

}

TEST_CASE("a combo box stays one line high, at the side whose handle isn't dragged")
{
    const ComboBook book;
    const RECT16 before = graphicOf(book.boxRecord()).bounds;
    for (int handle = 0; handle < 8; handle++) {
        CAPTURE(handle);
        // Two steps before the end, so that an error which adds up with each step would show. The
        // bounds are compared after each handle, and the next one begins from the same place.
        for (int step = 0; step < 2; step++)
            must(sendMessage(book.boxRecord(), StoreMessage::ResizeByHandle, packPoint(0, 60), handle));
        must(sendMessage(book.boxRecord(), StoreMessage::EndResize));
        CHECK(graphicOf(book.boxRecord()).bounds.get() == before);
    }
}

TEST_CASE("items that are too long are refused, and the old ones stay")
{
    const ComboBook book;
    const std::string items(32001, 'a');
    // Calls setProperty itself because the status is what matters here, and success isn't
    // expected.
    CHECK(setProperty(book.instance, *book.box, Property::DropDownItems, items.c_str()).status()
          == Status::ListTooLong);
    CHECK(itemTextOf(book.boxRecord()) == "dog\r\nold cat");
}

TEST_CASE("whichever of its own bytes is damaged, a combo box is checked, shown, dropped down and filled")
{
    // Covers the bytes that ComboBoxRecord has beyond FieldRecord. Each gets a new book, so the
    // damage never adds up.
    for (size_t place = sizeof(FieldRecord); place < sizeof(ComboBoxRecord); place++) {
        CAPTURE(place);
        const ComboBook book;
        // Flips two bits of the byte: 0x00 becomes 0x90, and 0x90 becomes 0x00.
        static_cast<uint8_t*>(book.boxRecord())[place] ^= 0x90;
        // Bytes 68 and 69, counted from the start of the record, must be reported by the check.
        // The numbers depend on the layout of the record and have to move with it.
        if (const size_t items = 68; place == items || place == items + 1)
            CHECK(checkBook(book.file()) != "");

        const PageWindow page(book, {400, 200}, ImageModel{});
        // Focus and closing must succeed with any of the bytes damaged. The keys and the new items
        // may be refused, so their results are dropped.
        must(ask(CdbSetFocus, page.instance, FocusMode::OnPage, book.boxId, uint16_t(FocusLevel::WithCaret)));
        (void)ask(CdbSendFocus, page.instance, FocusCommand::Character, 'o', 0);
        (void)ask(CdbSendFocus, page.instance, FocusCommand::KeyDown, VK_DOWN, 0);
        must(sendMessage(book.boxRecord(), StoreMessage::CloseDropDown));
        (void)setProperty(book.instance, *book.box, Property::DropDownItems, "fox");
    }
}

TEST_CASE("the author edits the items in the window that drops down")
{
    const ComboBook book;
    const PageWindow page(book, {400, 200}, ImageModel{});
    findInstance(page.instance)->view->authorMode = true;
    must(ask(CdbSetFocus, page.instance, FocusMode::OnPage, book.boxId, uint16_t(FocusLevel::WithCaret)));
    // The point lies inside the box, 50 units from its right edge, and the click opens the list.
    must(ask(CdbSendFocus, page.instance, FocusCommand::MouseDown, packPoint(4950, 1100), 0));
    // What follows reads and writes the window that has the focus, which is the right one only if
    // the list is open.
    REQUIRE(isListOpen(book.boxRecord()));
    CHECK(GetWindowText(GetFocus()) == "dog\r\nold cat");
    SetWindowText(GetFocus(), "fox");
    must(sendMessage(book.boxRecord(), StoreMessage::CloseDropDown));
    CHECK(itemTextOf(book.boxRecord()) == "fox");
}

TEST_CASE("a walk with a matcher goes on behind each match, and ends where it began")
{
    const ComboBook book("cat one cat two");
    SEARCHCTX search;
    search.pattern = "cat";
    search.replacement = "tiger";
    search.fields = search.comboBoxes = true;
    search.matcher = beginsWithPattern;
    // The context carries the walk from call to call; the answer is the position of the match, or
    // -1 at the end.
    const auto next = [&] {
        book.enter();
        return must(sendMessage(book.thread().page->record, StoreMessage::SearchPageObjects, &search));
    };
    // The origin below takes its book from storeContext, so the book has to be entered first.
    book.enter();
    search.origin = {storeContext.book, ObjectClass::Field, book.id};
    search.wordStart = search.stop = 5;
    search.resumesAtWord = true;

    // From 5 in "cat one cat two" the next match is at 8. Then comes the box, where '\r' and '\n'
    // count as two characters and "cat" is at 9.
    CHECK(next() == 8);
    CHECK(next() == 9);
    must(sendMessage(book.boxRecord(), StoreMessage::ReplaceMatch, &search));
    CHECK(itemTextOf(book.boxRecord()) == "dog\r\nold tiger");
    CHECK(next() == -1);
    // Now the walk may begin again at the top: it finds the match at 0 and stops at 5, before it
    // would come to 8 a second time.
    search.wrapped = true;
    CHECK(next() == 0);
    CHECK(next() == -1);

    search.upToStop = true;
    search.position = 1;
    CHECK(next() == 3);
    CHECK(search.result == searchCameRound);
}

TEST_CASE("a walk keeps to its list of objects, or to the rest, and goes through groups")
{
    // The fields a and b are in a hidden group; the field c and the button d follow.
    const TestBook book;
    // Each object holds "cat" once, so a walk finds each object it visits once, and the names it
    // collects are the path it took.
    const auto add = [&](ObjectClass kind, const char* name) {
        const Reference object = book.newObject(kind, {300, 300, 3000, 900});
        book.set(*object, Property::Name, name);
        book.set(*object, kind == ObjectClass::Button ? Property::Caption : Property::Text, "cat");
        return SEARCHCTX::Listed{uint32_t(book.get(*object, Property::IdNumber)), kind};
    };
    add(ObjectClass::Field, "a");
    // The group doesn't exist yet. Its number is taken to be the next one after b, so nothing may
    // be made between b and the grouping.
    const SEARCHCTX::Listed b = add(ObjectClass::Field, "b"), group{b.id + 1, ObjectClass::Group};
    // SelectAll takes just a and b, because c and d are added later.
    for (const SelectCommand command : {SelectCommand::SelectAll, SelectCommand::Group, SelectCommand::SelectNone})
        must(ask(CdbSendSelect, book.instance, command, 0, 0));
    book.set(*book.object(ObjectClass::Group, group.id), Property::Visible, false);
    const SEARCHCTX::Listed c = add(ObjectClass::Field, "c"), d = add(ObjectClass::Button, "d");

    using enum SEARCHCTX::ListMode;
    const struct {
        std::string found;
        std::vector<SEARCHCTX::Listed> list;
        // With None the list is ignored unless a flag brings it in: listRestricts then acts like
        // Listed, and searchesRest like Rest. A group in the list stands for its members, and the
        // objects come in the order of the page, not of the list.
        SEARCHCTX::ListMode mode;
        // The default is a flag that is switched on for each case anyway, so it changes nothing.
        bool SEARCHCTX::*flag = &SEARCHCTX::fields;
    } cases[] = {
        {"abcd", {c}, None},
        {"cd", {}, None, &SEARCHCTX::skipsInvisible},
        {"abd", {d, group}, Listed},
        {"abd", {c}, Rest},
        {"cd", {group}, Rest},
        {"bc", {b, c}, None, &SEARCHCTX::listRestricts},
        {"abd", {d, group}, None, &SEARCHCTX::listRestricts},
        {"acd", {b}, None, &SEARCHCTX::searchesRest},
    };
    for (const auto& each : cases) {
        CAPTURE(&each - cases);
        SEARCHCTX search;
        search.pattern = "cat";
        search.matcher = beginsWithPattern;
        search.fields = search.buttons = search.*each.flag = true;
        search.objectList = each.list;
        search.listMode = each.mode;
        std::string found;
        // The limit of 9 ends a walk that would go round forever. No right answer has more than 4
        // letters.
        while (found.size() < 9 && book.send(*book.shownPage(), StoreMessage::SearchPageObjects, &search) != -1)
            found += search.objectName;
        CHECK(found == each.found);
        CHECK(search.listMode == each.mode);
    }
}
