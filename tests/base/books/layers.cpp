// Pages, backgrounds and the tables of their objects.

#include "tests/base/editing.h"

#include "base/model/textrecords.h"
#include "platform/endrequest.h"
#include "platform/memory.h"

namespace {

// An object that nobody lists yet.
uint16_t looseBox(OP layer, uint32_t id)
{
    // The low word of the answer is the new record's offset within the layer. The id is written
    // straight into the record, so neither of the layer's tables knows of the box until a test
    // enters it.
    const OP box = ObjNearToOP(layer, LOWORD(must(GraphicNewRecord(layer, ObjectClass::Rectangle, uint16_t(40)))));
    scriptedOf(box).id = id;
    return nearOffsetOf(box);
}

// Gives the ids as they stand in the table, unsorted, so that comparing them checks the order too.
Ids idsInTable(OP layer)
{
    Ids ids;
    for (const IdEntry& entry : idTableEntries(idTableOfLayer(layer)))
        ids.push_back(entry.id);
    return ids;
}

// A text as the layers see it, without what the text engine adds.
uint16_t addText(OP page, uint32_t recordField)
{
    // Room for the whole record text is taken, though just the leading TEXTBLOCK is filled in. The
    // offset is returned so that a test can tell which text a field shows.
    const uint16_t text = must(ask(ObjNewNear, page, uint16_t(0), uint32_t(sizeof(RecordTextBlock))));
    *static_cast<TEXTBLOCK*>(ObjNearToOP(page, text)) = {noNearHandle, noNearHandle};
    must(PageAddRecordText(recordField, page, text));
    return text;
}

}

TEST_CASE("the ID table is ordered by unsigned ids, and grows and shrinks in fives")
{
    EditedBook book;
    const OP page = book.layer();
    // The ids come in no order, and two of them lie on either side of the sign bit: compared as
    // signed numbers, 0x80000000 would come before 3.
    for (const uint32_t id : {7u, 0x80000000u, 3u, 5u, 0x7FFFFFFFu, 4u})
        must(ask(IdTableInsert, looseBox(page, id), id, page, nullptr, 1));
    // The id 5 is there already, so this must not add a second entry.
    must(ask(IdTableInsert, book.offset(5), 5u, page, nullptr, 1));
    const Ids all{3, 4, 5, 7, 0x7FFFFFFF, 0x80000000};
    CHECK(idsInTable(page) == all);
    // Six entries are more than five, so the table has grown once, to ten.
    CHECK(idTableOfLayer(page)->capacity == 10);
    CHECK(LOWORD(must(sendMessage(page, StoreMessage::FindMember, FindBy::Id, 6))) == 0);

    IdTableRemove(3, page, nullptr);
    IdTableRemove(7, page, nullptr);
    CHECK(idsInTable(page) == Ids{4, 5, 0x7FFFFFFF, 0x80000000});
    // Four entries fit into five places again, so the second five are given back.
    CHECK(idTableOfLayer(page)->capacity == 5);
}

TEST_CASE("the last id is never given out")
{
    EditedBook book;
    // The next id is set to the last one that may be used. The first drawing takes it, which
    // leaves noObjectId as the next, and that one stands for no object.
    book.send(*book.shownPage(), StoreMessage::SetNextId, 0, noObjectId - 1);
    CHECK(book.draw(ObjectClass::Rectangle, {{0, 0}, {300, 300}}) == noObjectId - 1);
    const OBJATTRS attributes;
    CHECK(ask(CdbNewObject, book.instance, ObjectClass::Rectangle, 0, nullptr, &attributes, 0).status()
          == Status::NoMoreIds);
    // The refused object has left no entry behind.
    CHECK(IdTableCount(book.layer()) == 1);
}

TEST_CASE("a member moves in the drawing order, but never past the stop")
{
    // Stands for no stop, and is sent as the offset 0.
    constexpr int none = -1;
    // The orders run from back to front, starting from "0 1 2 3 4". With 4 as the stop, member 1
    // moves up to the place just behind it: "0 2 3 1 4". With 0 as the stop it goes all the way,
    // because a stop that isn't in its path doesn't count. Where the stop is the direct neighbour,
    // the member stays where it is.
    const struct {
        uint32_t member;
        Reorder direction;
        int stop;
        std::string_view order;
    } cases[] = {
        // clang-format off
        {1, Reorder::ToFront, none, "0 2 3 4 1"}, {1, Reorder::ToFront, 4, "0 2 3 1 4"}, {1, Reorder::ToFront, 0, "0 2 3 4 1"},
        {3, Reorder::ToBack, none, "3 0 1 2 4"},  {3, Reorder::ToBack, 0, "0 3 1 2 4"},  {3, Reorder::ToBack, 2, "0 1 2 3 4"},
        {1, Reorder::Closer, none, "0 2 1 3 4"},  {1, Reorder::Closer, 2, "0 1 2 3 4"},  {4, Reorder::Closer, none, "0 1 2 3 4"},
        {2, Reorder::Farther, 0, "0 2 1 3 4"},    {2, Reorder::Farther, 1, "0 1 2 3 4"}, {0, Reorder::Farther, none, "0 1 2 3 4"},
        // clang-format on
    };
    EditedBook book;
    book.drawBoxes(5);
    const OP page = book.layer();
    // The order is restored from this block after each case, so that the cases don't build on one
    // another. Restoring doesn't use the block up, so it is freed once, at the end.
    const auto before = HGLOBAL(must(sendMessage(page, StoreMessage::SaveDrawingOrder)));
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        const uint16_t stop = c.stop == none ? 0 : book.offset(uint32_t(c.stop));
        // The stop goes into the low word and the member to move into the high word.
        must(sendMessage(page, StoreMessage::ReorderMember, MAKELONG(stop, book.offset(c.member)), c.direction));
        CHECK(book.order() == c.order);
        must(sendMessage(page, StoreMessage::RestoreDrawingOrder, before));
    }
    GlobalFree(before);
}

TEST_CASE("members are found by place and by name, and an empty layer has none")
{
    EditedBook book;
    const OP page = book.layer();
    // FindMember answers with an offset, where 0 can mean nothing. FindMemberId needs a status for
    // that, since 0 is the id of a real object.
    CHECK(LOWORD(must(sendMessage(page, StoreMessage::FindMember, FindBy::Position, 0))) == 0);
    CHECK(sendMessage(page, StoreMessage::FindMemberId, FindBy::Position, 0).status() == Status::NotFound);
    book.drawBoxes(3);
    must(setProperty(book.at(1), Property::Name, "Door"));
    // A position past the end means the last member, here the one with id 2. In the empty layer
    // above there is no last one, so even position 0 fails.
    CHECK(must(sendMessage(page, StoreMessage::FindMemberId, FindBy::Position, 99)) == 2);
    CHECK(must(sendMessage(page, StoreMessage::FindMemberId, FindBy::Name, "DOOR")) == 1);
    // A name has to match as a whole, though in any case. The empty name finds nothing, even with
    // two boxes that have no name.
    for (const char* other : {"Doo", "Doors", ""})
        CHECK(sendMessage(page, StoreMessage::FindMemberId, FindBy::Name, other).status() == Status::NotFound);
}

TEST_CASE("an enumeration enters groups when and in the direction that it is told")
{
    using enum ObjectEnumeration::Descent;
    const struct {
        ObjectEnumeration how;
        Ids visited;
    } cases[] = {
        {{.descent = AtOnce}, {0, 4, 1, 2, 3}},
        {{.descent = AfterLevel}, {0, 4, 3, 1, 2}},
        {{.descent = Never}, {0, 4, 3}},
        {{.descent = AtOnce, .backwards = true}, {3, 4, 2, 1, 0}},
    };
    EditedBook book;
    book.drawBoxes(4);
    // The group gets the id 4 and takes the place of its members, so the layer itself has 0, 4 and
    // 3. Entered at once, 1 and 2 follow directly after 4; after the level, they follow 3.
    // Backwards the group still comes before its members, but these are turned round as well: 4,
    // 2, 1.
    book.group({1, 2});
    for (const auto& c : cases) {
        Ids visited;
        // The visitor returns false to go on. The enumeration gives false in turn when no visitor
        // has stopped it.
        CHECK(!must(forEachObject(book.layer(), c.how,
                                  [&](OP object) { return visited.push_back(scriptedOf(object).id), false; })));
        CHECK(visited == c.visited);
    }
    ListedObject room[3];
    // The low word tells how many entries the array has room for, the high word which class is
    // wanted. There are four rectangles, but the list ends when its three places are full.
    CHECK(must(sendMessage(book.layer(), StoreMessage::LayerListClass, MAKELONG(3, uint16_t(ObjectClass::Rectangle)),
                           room))
          == 3);
    // The listing enters groups too: 0, 1 and 2, of which the last two are members of the group.
    CHECK(room[2].id == 2);
    // Four boxes and the group itself.
    CHECK(book.get(*book.shownPage(), Property::ObjectCount) == 5);
}

TEST_CASE("a layer's properties are saved, and its name and skip flag reach the book's lists")
{
    EditedBook book;
    (void)book.addPage();
    (void)book.addPage();
    book.save();
    const Reference background = book.background(), second = book.page(1);
    CHECK(book.get(*background, Property::PageCount) == 3);
    book.set(*background, Property::RgbFill, RGB(1, 2, 3));
    book.set(*background, Property::Size, 3000, 1500);
    book.set(*background, Property::BackdropStyle, 3);
    book.set(*second, Property::Name, "a name that is longer than thirty-two characters");
    book.set(*second, Property::SkipNavigation, 1);
    book.reopen();

    // The colour was set on the background, and the page tells it as its own.
    CHECK(book.get(*second, Property::BackgroundColor) == RGB(1, 2, 3));
    CHECK(book.get(*background, Property::Size) == MAKELONG(3000, 1500));
    CHECK(book.get(*background, Property::BackdropStyle) == 3);
    // The size belongs to the background, so a page with a background of its own size refuses the
    // question.
    CHECK(getProperty(book.instance, *second, Property::Size).status() == Status::NotSupported);
    // The name is cut to 32 characters when it is set. The search below therefore uses the cut
    // name, in another case.
    CHECK(book.nameOf(*second) == "a name that is longer than thirt");
    const auto byName = [&] {
        return askReference(CdbCreatePageRef, *book.book(), PageBy::Name, toArg("A NAME that is longer than thirt"));
    };
    CHECK(*must(byName()) == *second);
    // Page 1 is to be skipped, so the next one after page 0 is page 2.
    CHECK(*must(askReference(CdbCreatePageRef, *book.book(), PageBy::NextUnskipped, toArg(*book.page(0))))
          == *book.page(2));
    book.set(*second, Property::Name, "");
    CHECK(byName().status() == Status::NotFound);
    CHECK(book.findings() == "");
}

TEST_CASE("new widget lists are no change of the book, and the stamp outlives the first version of its block")
{
    EditedBook book;
    book.save();
    const OP page = book.layer();
    // Plants a block of the first version's size, with a stamp in it, as an older book would have.
    layerOf(page).extra = must(ask(ObjNewNear, page, uint16_t(0), uint32_t{LayerExtra::firstVersionSize}));
    auto* const old = static_cast<LayerExtra*>(ObjNearToOP(page, layerOf(page).extra));
    old->version = 1;
    old->widgetStamp = 77;
    // Building the old block may have marked the file as changed. The mark is cleared so that the
    // last check sees just what the calls below do.
    must(ObjClearFileDirty(book.file()));

    // The pointer to the old block isn't used after this, as the block may be replaced by a larger
    // one.
    must(LayerExtraEnsure(page));
    CHECK(must(getProperty(page, Property::WidgetStamp)) == 77);
    // The stamp 78 differs from the kept 77, so the answer is 1 and the new stamp is stored. A
    // second question with 78 isn't asked here.
    CHECK(must(sendMessage(page, StoreMessage::CheckWidgetLists, 78)) == 1);
    CHECK(must(getProperty(page, Property::WidgetStamp)) == 78);
    CHECK((must(ask(CdbFileStatus, book.instance)) & OBJ_DIRTY) == 0);
}

TEST_CASE("a page of version 512 is brought up to date when it is loaded")
{
    EditedBook book;
    (void)book.addPage();
    book.show(1);
    book.drawBoxes(3);
    must(setProperty(book.at(1), Property::Name, "old"));
    book.group({0, 1});
    const std::string before = book.contents();
    const OH handle = handleOfRecord(book.layer());
    // The page has to be left first, or showing it again wouldn't load it and nothing would be
    // brought up to date.
    book.show(0);
    {
        const RecordLock page = must(lockRecord(book.file(), handle));
        LAYERREC& record = layerOf(page.op());
        record.version = LAYERREC::lastNearVersion;
        record.userProperties = 0;
        // The objects are turned back before the tables, since they are looked up through these
        // tables in their present form.
        for (const uint32_t id : idsInTable(page.op()))
            must(ScriptedObjDowngrade(findObjectOfLayer(page.op(), id)));
        must(ObjTableToNear(objectTableOfLayer(page.op())));
        must(IdTableToNear(idTableOfLayer(page.op())));
    }
    // The old form is now what the file has. Bringing the page up to date on loading must leave
    // the file unmarked, which is checked below.
    book.save();

    book.show(1);
    CHECK(book.contents() == before);
    CHECK(layerOf(book.layer()).version == LAYERREC::currentVersion);
    CHECK((must(ask(CdbFileStatus, book.instance)) & OBJ_DIRTY) == 0);
    CHECK(book.findings() == "");
}

TEST_CASE("record fields show the texts of the page that is held, found by their ids")
{
    EditedBook book;
    book.useBareFields();
    (void)book.addPage();
    const OP background = book.enter().background, first = book.enter().page;
    const Reference secondPage = book.page(1);
    const OP second = CdbObjectOfVALUE(*secondPage);
    // Lets the background's fields take the texts of the given page, then gives the text offset of
    // each field in the order of the ids. A field without a text has 0.
    const auto shownBy = [&](OP page) {
        must(BackgroundSyncRecordFields(background, page, HIWORD(handleOfRecord(page)), 0));
        std::vector<uint16_t> texts;
        for (const uint32_t id : idsInTable(background))
            texts.push_back(fieldOf(findObjectOfLayer(background, id)).text);
        return texts;
    };
    for (int i = 0; i < 3; i++)
        book.draw(ObjectClass::RecordField);
    // The texts are added in the order 2, 0, 1, so that the fields get the right ones by id and
    // not by the order of arrival.
    const uint16_t a2 = addText(first, 2), a0 = addText(first, 0), a1 = addText(first, 1), b1 = addText(second, 1);
    CHECK(shownBy(first) == std::vector{a0, a1, a2});
    CHECK(shownBy(second) == std::vector<uint16_t>{0, b1, 0});
    CHECK(shownBy(first) == std::vector{a0, a1, a2});

    must(sendMessage(background, StoreMessage::RemoveObject, nearOffsetOf(findObjectOfLayer(background, 1))));
    // The new field gets the id 3 and not the free 1, so it can't take over the text of the
    // removed one.
    book.draw(ObjectClass::RecordField);
    CHECK(backgroundOf(background).recordFieldCount == 3);
    CHECK(shownBy(first) == std::vector<uint16_t>{a0, a2, 0});
    // The text of field 1 went when the page was synchronized, not when the field was removed. The
    // second page loses its own text in the same way, when its turn comes.
    CHECK(recordTextsOfPage(first).size() == 2);
    CHECK(shownBy(second) == std::vector<uint16_t>{0, 0, 0});
    CHECK(recordTextsOfPage(second).empty());
    shownBy(first);
    // Without a page the fields let go of their texts, but the texts stay on the page, as the next
    // line shows.
    CHECK(shownBy(nullptr) == std::vector<uint16_t>{0, 0, 0});
    CHECK(shownBy(first) == std::vector<uint16_t>{a0, a2, 0});
}

TEST_CASE("a search goes through the fields that it may, from its start to its stop")
{
    using enum ObjectClass;
    EditedBook book;
    // The search context tells whose text matches: the id + 10 of one of the page.
    static std::string searched;
    book.useBareFields([](STATUS* status, OP field, StoreMessage message, ARG first, ARG second) -> ARG {
        if (message != StoreMessage::SearchField)
            return GraphicMsgProc(status, field, message, first, second);
        // Ids start at 0 on both layers, so 10 is added for a field on the page: field 2 of the
        // page is 12, the one of the background is 2.
        const ARG number = scriptedOf(field).id + (classOf(principalOf(field)) == Page ? 10 : 0);
        // The plus sign marks a field that is searched from an offset other than 0.
        searched += std::to_string(number) + (second ? "+ " : " ");
        return number == first ? 5 : 0xFFFF;
    });
    must(ask(CdbViewBkgnd, book.instance));
    for (const ObjectClass objectClass : {Field, RecordField, RecordField})
        book.draw(objectClass);
    book.show(0);
    for (const ObjectClass objectClass : {Field, Button, Field, Field})
        book.draw(objectClass);
    book.group({1, 2});

    const auto run = [&](PageSearch& search, ARG matching) {
        searched.clear();
        return must(sendMessage(book.layer(), StoreMessage::SearchPage, matching, &search));
    };
    PageSearch search;
    search.backgroundFields = search.pageFields = search.recordFields = true;
    CHECK(run(search, 12) == 5);
    // The background's fields come first, then the page's. The button, 11, is left out, and 12 is
    // found although it lies in a group.
    CHECK(searched == "0 1 2 10 12 ");
    CHECK(search.match == PageSearch::Place{Field, 2, false});

    const uint32_t listed[] = {2};
    search.backgroundFields = false;
    search.recordFieldIds = listed;
    // The stop is itself still searched: 10 is visited, and 13 after it is not.
    search.stop = {Field, 0, false};
    CHECK(run(search, 13) == -1);
    CHECK(searched == "2 10 ");
    // The failed search has left the last match as it was, so it can serve as the start.
    search.start = search.match;
    search.startOffset = 6;
    CHECK(run(search, 99) == -1);
    // The offset counts for the first field only. The stop lies before the start here, so the
    // search runs to the end of the page and doesn't begin again at the front.
    CHECK(searched == "12+ 13 ");

    std::atomic<uint8_t> bothShiftKeys{1};
    SetBreakFlag(&bothShiftKeys);
    CHECK(sendMessage(book.layer(), StoreMessage::SearchPage, 99, &search).status() == Status::Cancelled);
    // The flag is a local variable, so its address must be taken back before the test ends.
    SetBreakFlag(nullptr);
}

TEST_CASE("a page's objects count in the book that it is copied to, and no longer once it is deleted")
{
    EditedBook book, target;
    (void)book.addPage();
    book.show(1);
    book.drawBoxes(3);
    book.group({0, 1});
    const OP page = book.layer();
    {
        const RecordLock copy =
            must(lockRecord(target.file(), must(ObjCopySeg(book.file(), handleOfRecord(page), target.file()))));
        // The message goes to the original page and carries the copy with it, together with both
        // files and the record of the target book.
        const RebindRequest rebind{book.file(), target.file(), target.thread().book->record, copy.op()};
        must(sendMessage(page, StoreMessage::RebindToBook, &rebind));
    }
    CHECK(target.recordsOf(ObjectClass::Rectangle) == 3);

    PagePlace place;
    // Read before another page is shown, as the page's record isn't to be used after that.
    const uint32_t id = layerOf(page).id;
    book.show(0);
    book.send(*book.book(), StoreMessage::DeletePage, id, &place);
    // The group and its members are counted by class, so both sums have to come down to nothing.
    CHECK(book.recordsOf(ObjectClass::Rectangle) + book.recordsOf(ObjectClass::Group) == 0);
    CHECK(book.findings() == "");
}

TEST_CASE("the check finds what is wrong with a layer's tables, and mends what it can")
{
    const auto entries = [](OP page) { return idTableEntries(idTableOfLayer(page)); };
    // Each damage is done to a page with three boxes, whose ID table has room for five entries. So
    // a fourth entry still fits, while a count of 6 claims more than there is.
    const struct {
        const char* name;
        std::function<void(OP page)> damage;
        bool mendable;
    } cases[] = {
        {"next id too low", [](OP page) { objectTableOfLayer(page)->nextId = 1; }, true},
        {"entry with another id", [&](OP page) { entries(page)[1].id = 9; }, true},
        {"two objects with one id",
         [&](OP page) { entries(page)[1].id = scriptedOf(findObjectOfLayer(page, 1)).id = 0; }, true},
        {"entries out of order", [&](OP page) { std::swap(entries(page)[0], entries(page)[2]); }, true},
        {"an object entered twice",
         [&](OP page) {
             // The count goes up first, so that the entries reach as far as the new one at index
             // 3. It names the first box a second time, under the unused id 3.
             ++idTableOfLayer(page)->count, entries(page)[3] = {3, entries(page)[0].object};
         },
         true},
        {"an empty place in the order", [](OP page) { ++objectTableOfLayer(page)->count, membersOfLayer(page)[3] = 0; },
         true},
        {"wrong page count", [](OP) { ++backgroundOf(storeContext.background).pageCount; }, true},
        {"a held page that is none", [](OP) { backgroundOf(storeContext.background).heldPage = 0x1234; }, true},
        {"the page among its objects", [&](OP page) { entries(page)[1].object = nearOffsetOf(page); }, false},
        {"more entries than room", [](OP page) { idTableOfLayer(page)->count = 6; }, false},
        {"the page as its own table", [](OP page) { layerOf(page).objectTable = nearOffsetOf(page); }, false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        // A new book for each case, so that no damage reaches the next one.
        EditedBook book;
        book.drawBoxes(3);
        c.damage(book.layer());
        CHECK(book.findings() != "");
        book.findings(WALK_MAY_REPAIR);
        // The second walk repaired what it could, so the third one tells whether that was enough.
        // For damage that can't be mended it has to go on reporting.
        CHECK((book.findings() == "") == c.mendable);
    }
}
