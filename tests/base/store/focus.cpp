// Who gets the focus, and when it is lost.

#include "tests/base/editing.h"

#include "base/model/textrecords.h"
#include "base/tables/notice.h"

namespace {

// Buttons: "&Back" on the background; on the page "&One", "&Two" and "&Too" in a group, and "&Last".
struct ButtonBook : EditedBook {
    ButtonBook()
    {
        must(ask(CdbViewBkgnd, instance));
        addButton("&Back");
        show(0);
        // These are objects 0 to 3 of the page. A doubled ampersand is a plain character, so the
        // mnemonic of the third is T, the same as that of the second.
        for (const char* caption : {"&One", "&Two", "A&&B &Too", "&Last"})
            addButton(caption);
        // The group becomes object 4. Tests hide it to reach both buttons at once.
        group({1, 2});
        // Set last, so that the drawing above isn't heard. From then on told has what the latest
        // change of focus reported.
        client = [this](Notice notice, ARG first, ARG) {
            if (notice == Notice::FocusChanged)
                told = *pointerIn<FocusInfo>(first);
            return 1;
        };
    }
    // The client writes into told, which is gone before the base class ends the book.
    ~ButtonBook() { client = nullptr; }

    void addButton(const char* caption) const
    {
        OBJATTRS attributes = plainAttributes();
        attributes.caption = caption;
        draw(ObjectClass::Button, {{0, 0}, {900, 300}}, attributes);
    }
    Status focus(FocusMode mode, Argument which = {}, FocusLevel level = FocusLevel::WithCaret) const
    {
        return ask(CdbSetFocus, instance, mode, which.word, uint16_t(level)).status();
    }
    // All that are reached from no focus: "b0" on the background, "p0" on the page.
    std::string tabOrder(FocusMode mode) const
    {
        // Starts from no focus, moves on until there is no further stop, and reads each stop from
        // what the client was told. A button on the background followed by two on the page gives
        // "b0p0p1".
        focus(FocusMode::None);
        std::string stops;
        while (focus(mode) == Status::Ok)
            stops += (told.layerClass == ObjectClass::Page ? "p" : "b") + std::to_string(told.id);
        return stops;
    }

    FocusInfo told;
};

}

TEST_CASE("Tab goes through the background and then the page, past what a reader can't use")
{
    ButtonBook book;
    // The group, object 4, is no stop of its own. The background comes first, and going backwards
    // gives the exact reverse.
    CHECK(book.tabOrder(FocusMode::Next) == "b0p0p1p2p3");
    CHECK(book.tabOrder(FocusMode::Previous) == "p3p2p1p0b0");
    CHECK(book.tabOrder(FocusMode::NextField) == "");

    // Each row changes one property, which is put back afterwards so that the rows don't add up.
    // Hiding object 4, the group, takes out its members 1 and 2.
    const struct {
        uint32_t object;
        Property property;
        bool value;
        std::string_view order;
    } cases[] = {
        {0, Property::Enabled, false, "b0p1p2p3"},
        {1, Property::ExcludeTab, true, "b0p0p2p3"},
        {3, Property::ReaderVisible, false, "b0p0p1p2"},
        {4, Property::Visible, false, "b0p0p3"},
    };
    for (const auto& c : cases) {
        must(setProperty(book.at(c.object), c.property, c.value));
        CHECK(book.tabOrder(FocusMode::Next) == c.order);
        must(setProperty(book.at(c.object), c.property, !c.value));
    }
}

TEST_CASE("which fields are stops depends on their layer, on what is shown and on who asks")
{
    using enum ObjectClass;
    ButtonBook book;
    book.useBareFields();
    must(ask(CdbViewBkgnd, book.instance));
    // These become objects 1 to 4 of the background, behind the button that is 0.
    for (const ObjectClass objectClass : {Field, Field, RecordField, ComboBox})
        book.draw(objectClass);
    fieldOf(book.at(2)).selectsLines = true;
    // While the background itself is shown, the record field b3 is no stop, and Tab among the
    // other objects finds just the button.
    CHECK(book.tabOrder(FocusMode::NextField) == "b1b2b4");
    CHECK(book.tabOrder(FocusMode::Next) == "b0");

    book.show(0);
    book.draw(Field);
    // The page's fields are 5 and 6, as the buttons and their group have 0 to 4. The second one is
    // activated.
    fieldOf(book.at(book.draw(Field))).activated = true;
    CHECK(book.tabOrder(FocusMode::NextField) == "b3p5p6");
    // From the page, b3 and b4 are reached, and b2 because it selects lines, but not the plain b1.
    // On the page the activated p6 is passed over, while p5 is a stop.
    CHECK(book.tabOrder(FocusMode::Next) == "b0b2b3b4p0p1p2p3p5");
    CHECK(book.tabOrder(FocusMode::NextAnyField) == "b1b2b3b4p5p6");
}

TEST_CASE("the client shows a caret only while a text has the focus in an active window")
{
    EditedBook book;
    book.useBareFields();
    const uint32_t field = book.draw(ObjectClass::Field), button = book.draw(ObjectClass::Button);
    findInstance(book.instance)->text.caretSize = {15, 240};
    // No step expects -1, so a notice that never came isn't taken for a caret of size 0.
    ARG size = -1;
    book.client = [&](Notice notice, ARG, ARG second) { return size = notice == Notice::SetCaret ? second : size, 1; };
    // The field keeps the focus in the second step, but at a level that has no caret, and the size
    // goes to 0. It comes back with the level, and a button has none at all.
    const std::tuple<uint32_t, FocusLevel, ARG> steps[] = {{field, FocusLevel::WithCaret, packPoint(15, 240)},
                                                           {field, FocusLevel::Shown, 0},
                                                           {field, FocusLevel::WithCaret, packPoint(15, 240)},
                                                           {button, FocusLevel::WithCaret, 0}};
    for (const auto& [object, level, shown] : steps) {
        must(ask(CdbSetFocus, book.instance, FocusMode::OnPage, object, uint16_t(level)));
        CHECK(size == shown);
    }
}

TEST_CASE("an object is given the focus by its id if it can have it, and gets what is sent there")
{
    ButtonBook book;
    CHECK(ask(CdbGetFocusProp, book.instance, Property::IdNumber, 0, 0).status() == Status::NoFocus);
    CHECK(book.focus(FocusMode::OnPage, 2) == Status::Ok);
    must(setProperty(book.at(0), Property::Enabled, 0));
    // Neither a disabled button nor a group takes the focus.
    CHECK(book.focus(FocusMode::OnPage, 0) == Status::CannotTakeFocus);
    CHECK(book.focus(FocusMode::OnPage, 4) == Status::CannotTakeFocus);
    // An id that no object has is no error. The checks below find the focus still on object 2, so
    // neither this call nor the refused ones have moved it.
    CHECK(book.focus(FocusMode::OnPage, 99) == Status::Ok);
    // Keeps the object and changes just the level.
    CHECK(book.focus(FocusMode::Keep, 0, FocusLevel::Shown) == Status::Ok);
    must(ask(CdbSetFocusProp, book.instance, Property::Invert, 1, 0));
    CHECK((book.told.id == 2 && book.told.level == FocusLevel::Shown && book.told.pressed));

    must(ask(CdbSendFocus, book.instance, FocusCommand::MouseUp, 0, 0));
    CHECK(std::ranges::count(book.notices, Notice::ObjectEvent) == 1);
    // The object is given directly, so no instance has to be named.
    must(ask(CdbSetFocus, 0, FocusMode::Object, toArg(book.at(3)), 0));
    CHECK(book.told.id == 3);
}

TEST_CASE("the focus leaves an object that can't keep it")
{
    // Four ways to lose it: the button is disabled, its group is hidden, it is removed, or the
    // page is shown again.
    const std::function<void(ButtonBook&)> changes[] = {
        [](ButtonBook& book) {
            must(setProperty(book.at(1), Property::Enabled, 0));
            FocusRefreshForObject(book.at(1));
        },
        [](ButtonBook& book) { book.set(*book.object(ObjectClass::Group, 4), Property::Visible, 0); },
        [](ButtonBook& book) { book.send(*book.shownPage(), StoreMessage::RemoveObject, book.offset(1)); },
        [](ButtonBook& book) { book.show(0); },
    };
    for (const auto& change : changes) {
        CAPTURE(&change - changes);
        // A new book for each change, since a removed object can't be put back.
        ButtonBook book;
        book.focus(FocusMode::OnPage, 1);
        change(book);
        // This class in the notice means that nothing has the focus.
        CHECK(book.told.objectClass == ObjectClass::MemoryBlock);
    }
}

TEST_CASE("a mnemonic is looked for behind the focus, with the first of all to fall back on")
{
    constexpr int none = -1;
    // Buttons 1 and 2 share T. From 1 the search goes on to 2, whatever the case of the key. From
    // 2 nothing follows, and the fallback names 1 again. With the focus on the page, B doesn't
    // find the button of the background.
    const struct {
        char key;
        int focused, result, fallback;
    } cases[] = {{'t', none, 1, 1}, {'T', 1, 2, 1}, {'t', 2, none, 1}, {'b', none, 0, 0}, {'b', 0, none, none}};
    ButtonBook book;
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        book.focus(c.focused == none ? FocusMode::None : FocusMode::OnPage, c.focused);
        MnemonicSearch search{.character = uint8_t(c.key), .afterFocus = true, .result = {}, .fallback = {}};
        CHECK(book.focus(FocusMode::FindMnemonic, &search) == Status::Ok);
        // The id counts only if something was found, so it is turned into -1 otherwise.
        CHECK((search.result.found ? int(search.result.id) : none) == c.result);
        CHECK((search.fallback.found ? int(search.fallback.id) : none) == c.fallback);
    }
}

TEST_CASE("a client may end its instance whenever it hears of the focus")
{
    // The instance is ended at the first notice, then at the second and so on up to the seventh,
    // so that each place that calls the client is followed by one that must not use the instance
    // any more.
    for (int notice = 1; notice < 8; notice++) {
        ButtonBook book;
        // The first button has the focus before the client is replaced, so the move below reports
        // both a loss and a gain.
        book.focus(FocusMode::Next);
        book.client = [&, left = notice](Notice, ARG, ARG) mutable {
            if (--left == 0) {
                book.close();
                must(ask(CdbDestroyInstance, book.instance));
            }
            return 1;
        };
        // What it returns doesn't matter. The test is that it comes back at all.
        book.focus(FocusMode::Next);
        // If fewer notices came than were counted down, the client must not end the instance while
        // the book is being destroyed.
        book.client = nullptr;
    }
}
