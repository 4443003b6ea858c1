// Undo: single changes, groups of them, and objects that come and go.

#include "tests/base/editing.h"

#include "base/model/builtins.h"
#include "base/tables/notice.h"
#include "common/guards.h"

#include <random>

namespace {

// As the command Clear does it.
void deleteSelected(const EditedBook& book)
{
    const OP layer = book.layer();
    // Has to be taken while the objects are still in the layer, since it must tell where they
    // were.
    auto order = must(saveOrderForUndo(&book.thread(), nullptr));
    for (const OP object : selectedObjects(&book.thread())) {
        // The object leaves the layer before its contents are removed; its pointer is used for
        // both steps.
        must(sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(object)));
        removeContentsOfObject(object);
    }
    // One entry for the whole deletion, made only when every removal has succeeded.
    recordOrderForUndo(&book.thread(), UndoType::Clear, std::move(order));
}

}

TEST_CASE("a group of changes is undone, redone and undone as one")
{
    EditedBook book;
    book.drawBoxes(12);
    book.select({1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    const std::string first = book.contents();
    const Ids selected = book.selected();

    // From here to EndGroup all changes belong to one entry. They end with the deletion of the
    // very group they made, so that undo has to bring back objects, order, places and properties
    // together.
    book.undo(UndoCommand::BeginGroup);
    for (const SelectCommand step : {SelectCommand::BeginMove, SelectCommand::Move, SelectCommand::EndMove})
        must(book.command(step, 150, 45));
    must(book.command(SelectCommand::Group));
    book.setSelected(Property::RgbFill, RGB(255, 0, 0));
    book.setSelected(Property::Size, 2850, 11400);
    // Doubles the width and halves the height just set, so the members are scaled twice, and undo
    // must still restore their exact places.
    book.setSelected(Property::Size, 5700, 5700);
    book.setSelected(Property::Name, "all");
    must(book.command(SelectCommand::ChangeOrder, Reorder::ToFront));
    deleteSelected(book);
    book.undo(UndoCommand::EndGroup);
    const std::string last = book.contents();
    CHECK(book.order() == "0 11");

    // The same command undoes and redoes in turn. The high word of the state is set while the next
    // one would redo. The selection comes back with the objects, and is empty after the redo
    // because they are deleted again.
    for (const bool undone : {true, false, true}) {
        book.undo();
        CHECK(book.contents() == (undone ? first : last));
        CHECK(book.selected() == (undone ? selected : Ids()));
        CHECK(HIWORD(book.thread().undo.state()) == undone);
        CHECK(book.findings() == "");
    }
    // The loop ends with the changes undone, so the reopened book must hold the first contents and
    // no record of the group.
    book.reopen();
    CHECK(book.contents() == first);
    CHECK(book.recordsOf(ObjectClass::Group) == 0);
}

TEST_CASE("any step among nested groups is taken back exactly, and nothing is left over")
{
    EditedBook book;
    book.drawBoxes(40);
    // A fixed seed, so that a failing step comes again at the same number.
    std::minstd_rand random(7);
    for (int step = 0; step < 150; step++) {
        const auto entries = idTableEntries(idTableOfLayer(book.layer()));
        // The container is the owner of a random object, so it has at least one member. All chosen
        // objects come from it, since a selection can't reach into other groups.
        const OP container = ownerOf(book.at(entries[random() % entries.size()].id));
        const auto members = must(objectsOfContainer(container));
        Ids chosen;
        // One to three picks, and the same member may be picked twice. The deletion below runs
        // only if at least two members are left over: with four members and three picks, 4 > 4
        // fails and nothing is deleted.
        for (int count = 1 + int(random() % 3); count > 0; count--)
            chosen.push_back(scriptedOf(members[random() % members.size()]).id);
        book.select(chosen);

        const std::string before = book.contents();
        const auto what = random() % 12;
        CAPTURE(step);
        CAPTURE(what);
        // The status of Group and Ungroup is dropped, since the choice may be a single object or
        // hold no group. Even after such a step, undo must lead to the contents from before it.
        if (what < 4)
            (void)book.command(SelectCommand::Group);
        else if (what < 7)
            (void)book.command(SelectCommand::Ungroup);
        else if (what < 8)
            must(book.command(SelectCommand::ChangeOrder, random() % 4));
        else if (what < 9)
            must(book.command(SelectCommand::Align, random() % 6));
        else if (what < 11)
            book.setSelected(what == 9 ? Property::RgbFill : Property::Transparent, random() % 2);
        else if (members.size() > chosen.size() + 1)
            deleteSelected(book);
        const std::string after = book.contents();
        book.undo();
        REQUIRE(book.contents() == before);
        // Three steps in four are redone and the next one builds on the change; the others stay
        // undone.
        if (random() % 4) {
            book.undo();
            REQUIRE(book.contents() == after);
        }
    }
    // Objects kept for undo still have records. Only after they are discarded can the records of
    // boxes and groups be as many as the ids in the table.
    book.undo(UndoCommand::Discard);
    CHECK(book.findings() == "");
    CHECK(book.recordsOf(ObjectClass::Rectangle) + book.recordsOf(ObjectClass::Group) == IdTableCount(book.layer()));
}

TEST_CASE("properties of objects, layers, viewers and the book get their old values back")
{
    EditedBook book;
    const OP button = book.at(book.draw(ObjectClass::Button, {{0, 0}, {900, 300}}));
    const StoreContext current = book.enter();
    // The low word of the answer is the viewer's near offset in the block of viewers.
    const OP viewer = ObjNearToOP(
        book.thread().book->viewers,
        LOWORD(must(sendMessage(current.book, StoreMessage::FindMember, FindBy::Id, bookOf(current.book).mainViewer))));
    // A caption is set by one property and read by another, hence readBy. The second value is for
    // sizes, which take two numbers.
    const struct {
        OP record;
        Property property, readBy;
        Argument old, fresh, second = {};
    } cases[] = {
        {button, Property::Caption, Property::CaptionText, "", "new"},
        {button, Property::Name, Property::Name, "old", ""},
        {button, Property::FontSize, Property::FontSize, 12, 20},
        {button, Property::Enabled, Property::Enabled, 1, 0},
        {current.page, Property::Name, Property::Name, "old", "new"},
        {current.page, Property::SkipNavigation, Property::SkipNavigation, 0, 1},
        {current.background, Property::Pattern, Property::Pattern, 7, 254},
        {current.background, Property::Size, Property::Size, 0, 3000, 3000},
        {current.book, Property::Size, Property::Size, 1500, 3000, 3000},
        {current.book, Property::Caption, Property::CaptionText, "old", "new"},
        {viewer, Property::Caption, Property::CaptionText, "old", "new"},
        {viewer, Property::ImageBuffers, Property::ImageBuffers, 1, 2},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        // Joins number and text, so that one comparison serves both kinds; for a number the text
        // stays empty.
        const auto value = [&] {
            char text[20] = "";
            const bool isText = c.readBy == Property::Name || c.readBy == Property::CaptionText;
            const ARG number = must(getProperty(c.record, c.readBy, isText ? text : nullptr, isText ? sizeof text : 0));
            return std::to_string(number) + text;
        };
        book.enter();
        // For a size, the old value serves for both numbers: the book starts at 1500 by 1500.
        must(setProperty(c.record, c.property, c.old, c.second.word ? c.old : 0));
        const std::string old = value();
        must(setProperty(c.record, c.property, c.fresh, c.second));
        const std::string fresh = value();
        CHECK(fresh != old);
        // Outside a group only the last change is kept, so the first undo leads to the old value
        // and not past it.
        CHECK(book.thread().undo.entries.size() == 1);
        book.undo();
        CHECK(value() == old);
        book.undo();
        CHECK(value() == fresh);
    }
}

TEST_CASE("whatever another client has done to the page meanwhile, a step is undone and redone, and that stays")
{
    EditedBook book;
    book.save();
    book.drawBoxes(4);
    const EditedBook other(book.path);
    const auto removeAsOther = [&](const Ids& ids) {
        other.select(ids);
        deleteSelected(other);
    };
    book.select({1, 2});
    // Leaves 0 3. The other client adds 4 and removes 0, which makes 3 4. Undo must put 1 and 2
    // back before 3 without reviving 0, and redo must leave 4 alone.
    deleteSelected(book);
    other.drawBoxes(1);
    removeAsOther({0});
    book.undo();
    CHECK(book.order() == "1 2 3 4");
    book.undo();
    CHECK(book.order() == "3 4");
    book.undo();
    CHECK(book.order() == "1 2 3 4");

    other.drawBoxes(2);
    // The group gets id 7 and stands after 3, where its last member 4 was. That member is then
    // deleted by the other client, so undo frees only 1 and 2, and redo groups just these two
    // again.
    book.group({1, 2, 4});
    other.drawBoxes(1);
    removeAsOther({4});
    CHECK(book.order() == "3 7(1 2) 5 6 8");
    book.undo();
    CHECK(book.order() == "1 2 3 5 6 8");
    book.undo();
    CHECK(book.order() == "3 7(1 2) 5 6 8");
    CHECK(book.findings() == "");
}

TEST_CASE("a group that another client has taken away, or left one member of, doesn't come back")
{
    EditedBook book;
    book.save();
    book.drawBoxes(4);
    const EditedBook other(book.path);
    const uint32_t group = book.group({1, 2, 3});
    book.select({3});
    deleteSelected(book);
    other.select({group});
    deleteSelected(other);
    // Box 3 belonged to group 4, which is gone, so it can't return. When the other client undoes
    // its own deletion, the group comes back as it was then, with 1 and 2.
    book.undo();
    CHECK(book.order() == "0");
    other.undo();
    CHECK(book.order() == "0 4(1 2)");

    book.select({group});
    must(book.command(SelectCommand::Ungroup));
    other.select({1});
    deleteSelected(other);
    // Only box 2 is left of the group's members, and a group of one isn't made again.
    book.undo();
    // Box 1 is still held for the other client's undo; its record must go before the records are
    // counted.
    other.undo(UndoCommand::Discard);
    CHECK(book.order() == "0 2");
    CHECK(book.findings() == "");
    CHECK(book.recordsOf(ObjectClass::Rectangle) + book.recordsOf(ObjectClass::Group) == 2);
}

TEST_CASE("what undo has brought back stays in the book, though an object's window can't be found")
{
    EditedBook book;
    book.drawBoxes(3);
    const uint32_t group = book.group({1, 2});
    must(book.command(SelectCommand::Ungroup));
    CLASSROW& row = book.enter().classes->rows[size_t(ObjectClass::Rectangle)];
    // Rectangles now pass for objects with a window, so that undo has a reason to ask for one. The
    // handler below refuses just that question and passes on the rest.
    row.behaviours.add(Behaviour::WindowAbove);
    const MessageHandler withoutWindow = [](STATUS* status, OP object, StoreMessage message, ARG first,
                                            ARG second) -> ARG {
        *status = message == StoreMessage::GetObjectWindow ? STATUS(Status::Failed) : 0;
        return *status ? 0 : GraphicMsgProc(status, object, message, first, second);
    };
    const Replaced broken(row.handlers.message, withoutWindow);
    (void)ask(CdbSendUndo, book.instance, UndoCommand::Undo);
    CHECK(book.order() == "0 " + std::to_string(group) + "(1 2)");
    CHECK(book.findings() == "");
}

TEST_CASE("an object that has taken the place of a changed or deleted one isn't changed or deleted by undo")
{
    for (const bool deletes : {false, true}) {
        EditedBook book;
        book.save();
        book.drawBoxes(1);
        const EditedBook other(book.path);
        const uint16_t place = book.offset(0);
        // The pending step is a redo that would delete box 0, or an undo that would change its
        // line style.
        if (deletes) {
            deleteSelected(book);
            book.undo();
        } else {
            book.setSelected(Property::LineStyle, 1);
        }
        // Only this view's selection loses the box; it stays in the layer for the other client to
        // select and delete.
        must(book.command(SelectCommand::RemoveQuietly, place));
        other.select({0});
        deleteSelected(other);
        // Frees the deleted box's record, so that the next box can take its place. If it didn't,
        // the test would prove nothing, hence the REQUIRE.
        other.undo(UndoCommand::Discard);
        other.drawBoxes(1);
        REQUIRE(other.offset(1) == place);
        const std::string before = book.contents();
        // The newcomer at the same offset has id 1, not 0. The entry must not be applied to it,
        // and is dropped.
        book.undo();
        CHECK(book.contents() == before);
        CHECK(book.thread().undo.state() == 0);
    }
}

TEST_CASE("what is kept for undo is not saved")
{
    EditedBook book;
    book.save();
    book.drawBoxes(2);
    // Drawing leaves the last box selected, so one of the two is deleted.
    deleteSelected(book);
    book.reopen();
    CHECK(book.recordsOf(ObjectClass::Rectangle) == 1);
}

TEST_CASE("without memory for an entry, the client says whether the group goes on")
{
    for (const bool goesOn : {false, true}) {
        EditedBook book;
        book.drawBoxes(2);
        book.select({0, 1});
        const std::string before = book.contents();
        book.client = [&](Notice notice, ARG, ARG) { return notice != Notice::ConfirmWithoutUndo || goesOn; };
        book.undo(UndoCommand::BeginGroup);
        book.setSelected(Property::RgbFill, 1);
        {
            // Stands in for a lack of memory: the old value can't be read for the undo entry. The
            // block ends the replacement, so that later steps read properly again.
            const PropertyHandler cannotRead = [](STATUS* status, OP, Property, ARG, ARG) -> ARG {
                *status = STATUS(Status::NoMemory);
                return 0;
            };
            const Replaced full(book.enter().classes->rows[size_t(ObjectClass::Rectangle)].handlers.get, cannotRead);
            CHECK(ask(CdbSetSelectProp, book.instance, Property::RgbFill, 2, 0).status()
                  == (goesOn ? Status::Ok : Status::NoMemory));
        }
        if (goesOn)
            book.setSelected(Property::RgbFill, 2);
        book.undo(UndoCommand::EndGroup);
        // If the client refuses, the whole group is taken back, with the first fill too. If it
        // agrees, the changes stay. Either way nothing is left to undo.
        CHECK((book.contents() == before) == !goesOn);
        CHECK(book.thread().undo.state() == 0);
    }
}
