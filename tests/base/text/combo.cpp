// What scripts can't do to a combo box, and the search with a matcher of the caller's.

#include "base/text/inner/combo.h"
#include "base/text/search.h"
#include "tests/base/text/fieldbook.h"

namespace {

struct ComboBook : FieldBook {
    explicit ComboBook(const std::string& text = "") : FieldBook(text)
    {
        box = newObject(ObjectClass::ComboBox, {3000, 1000, 5000, 2000}, plainAttributes());
        boxId = uint32_t(get(*box, Property::IdNumber));
        set(*box, Property::DropDownItems, "dog\r\nold cat");
    }

    OP boxRecord() const
    {
        enter();
        return LayerFindObject(thread().page->record, boxId);
    }

    Reference box;
    uint32_t boxId = 0;
};

}

TEST_CASE("a combo box stays one line high, at the side whose handle isn't dragged")
{
    const ComboBook book;
    const RECT16 before = graphicOf(book.boxRecord()).bounds;
    for (int handle = 0; handle < 8; handle++) {
        CAPTURE(handle);
        for (int step = 0; step < 2; step++)
            must(sendMessage(book.boxRecord(), StoreMessage::ResizeByHandle, packPoint(0, 60), handle));
        must(sendMessage(book.boxRecord(), StoreMessage::EndResize));
        CHECK(graphicOf(book.boxRecord()).bounds.get() == before);
    }
}

TEST_CASE("the author edits the items in the window that drops down")
{
    const ComboBook book;
    const PageWindow page(book, {400, 200}, ImageModel{});
    findInstance(page.instance)->view->authorMode = true;
    must(ask(CdbSetFocus, page.instance, FocusMode::OnPage, book.boxId, uint16_t(FocusLevel::WithCaret)));
    must(ask(CdbSendFocus, page.instance, FocusCommand::MouseDown, packPoint(4950, 1100), 0));
    REQUIRE(text::isListOpen(book.boxRecord()));
    CHECK(GetWindowText(GetFocus()) == "dog\r\nold cat");
    SetWindowText(GetFocus(), "fox");
    must(sendMessage(book.boxRecord(), StoreMessage::CloseDropDown));
    CHECK(text::itemTextOf(book.boxRecord()) == "fox");
}

TEST_CASE("a walk with a matcher goes on behind each match, and ends where it began")
{
    const ComboBook book("cat one cat two");
    SEARCHCTX search;
    search.pattern = "cat";
    search.replacement = "tiger";
    search.fields = search.comboBoxes = true;
    search.matcher = [](const char** at, SEARCHCTX& walk, int remaining) {
        const std::string_view rest(*at, size_t(remaining));
        walk.consumed = int(std::min(rest.find_first_of(" \r"), rest.size()));
        walk.position = int(*at - walk.text.data());
        walk.resume = walk.position + walk.consumed;
        return rest.starts_with(walk.pattern);
    };
    const auto next = [&] {
        book.enter();
        return must(sendMessage(book.thread().page->record, StoreMessage::SearchPageObjects, &search));
    };
    book.enter();
    search.origin = {storeContext.book, ObjectClass::Field, book.id};
    search.wordStart = search.stop = 5;
    search.resumesAtWord = true;

    CHECK(next() == 8);
    CHECK(next() == 9);
    must(sendMessage(book.boxRecord(), StoreMessage::ReplaceMatch, &search));
    CHECK(text::itemTextOf(book.boxRecord()) == "dog\r\nold tiger");
    CHECK(next() == -1);
    search.wrapped = true;
    CHECK(next() == 0);
    CHECK(next() == -1);

    search.upToStop = true;
    search.position = 1;
    CHECK(next() == 3);
    CHECK(search.result == searchCameRound);
}
