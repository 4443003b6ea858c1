// What is selected, and what the client hears of it.

#include "tests/base/editing.h"

#include "base/tables/notice.h"

TEST_CASE("the selection keeps the drawing order, and the client is told what it holds")
{
    EditedBook book;
    book.drawBoxes(3);
    SelectionInfo told;
    std::optional<OBJATTRS> looks;
    // Only the latest notice is kept, as copies. The second argument is null when there are no
    // attributes to tell, and looks is then empty.
    book.client = [&](Notice notice, ARG first, ARG second) {
        if (notice == Notice::SelectionChanged) {
            told = *pointerIn<SelectionInfo>(first);
            looks = second ? std::optional(*pointerIn<OBJATTRS>(second)) : std::nullopt;
        }
        return 1;
    };

    // Box 2 is named twice but counts once, and the order asked for is dropped for the drawing
    // order. Box 2 ends at 1500, hence the bounds. Several objects have no common attributes to
    // tell, nor a single property to read.
    book.select({2, 0, 2});
    CHECK(book.selected() == Ids{0, 2});
    CHECK((told.kind == SelectionInfo::several && told.count == 2 && told.bounds == RECT{0, 0, 1500, 1500} && !looks));
    CHECK(ask(CdbGetSelectProp, book.instance, Property::LineStyle, 0, 0).status() == Status::SeveralSelected);

    book.select({1});
    book.setSelected(Property::LineStyle, 6);
    CHECK((told.kind == int(ObjectClass::Rectangle) && told.undoState == uint32_t(UndoType::Property)));
    CHECK((looks && looks->id == 1 && looks->lineStyle == 6));

    must(book.command(SelectCommand::SelectLayer));
    CHECK((told.kind == int(ObjectClass::Page) && told.count == 1 && told.undoState == 0));
    book.select({});
    // With nothing selected, the two questions about the first object fail with different
    // statuses.
    CHECK(book.command(SelectCommand::ClassAt, 0).status() == Status::NothingSelected);
    CHECK(book.command(SelectCommand::IdAt, 0).status() == Status::NotFound);
}

TEST_CASE("many are selected by class or by place, but none that is hidden")
{
    EditedBook book;
    book.drawBoxes(3);
    book.draw(ObjectClass::Ellipse, {{0, 0}, {900, 900}});
    book.select({0});
    // Hiding an object also takes it out of the selection.
    book.setSelected(Property::Visible, 0);
    CHECK(book.selected() == Ids());
    CHECK(book.command(SelectCommand::Add, book.offset(0)).status() == Status::ObjectHidden);

    CHECK(must(book.command(SelectCommand::SelectClass, ObjectClass::Rectangle)) == 2);
    // Box 2 ends at 1500, one past the right edge of 1499, so it stays out. Box 1 and the ellipse
    // both end at 900 and are taken; box 0 would fit but is hidden.
    must(book.command(SelectCommand::SelectInside, packPoint(0, 0), packPoint(1499, 1500)));
    CHECK(book.selected() == Ids{1, 3});
    book.group({1, 3});
    must(book.command(SelectCommand::SelectAll));
    // The selection is now the group and box 2. The count looks into groups, so box 1 inside is
    // counted as well.
    CHECK(must(book.command(SelectCommand::CountOfClass, ObjectClass::Rectangle)) == 2);
}

TEST_CASE("a selected member enters its group: new objects join it, those of others stay out")
{
    EditedBook book;
    book.drawBoxes(4);
    const uint32_t group = book.group({0, 1});
    book.group({2, 3});
    // Selecting box 0 enters group 4. Box 2 is in group 5 and is refused, while the line, id 6,
    // joins group 4 and stretches its bounds to 4500. SelectAll then takes the three members only,
    // and EnterGroup with 0 goes back out, leaving the group selected.
    book.select({0});
    CHECK(book.command(SelectCommand::Add, book.offset(2)).status() == Status::OutsideGroup);
    book.draw(ObjectClass::Line, {{3000, 0}, {4500, 300}});
    CHECK(book.order() == "4(0 1 6) 5(2 3)");
    CHECK(book.bounds(group) == RECT16{0, 0, 4500, 900});
    CHECK(must(book.command(SelectCommand::SelectAll)) == 3);
    must(book.command(SelectCommand::EnterGroup, 0));
    CHECK(book.selected() == Ids{group});
}

TEST_CASE("a reference into another layer selects nothing")
{
    EditedBook book;
    book.drawBoxes(1);
    const Reference onFirstPage = book.object(ObjectClass::Rectangle, 0);
    (void)book.addPage();
    book.show(1);
    // This box has id 0 as well, as ids are counted for each layer: a comparison by id alone would
    // confuse the two. Drawing leaves it selected, and removing the foreign reference succeeds
    // without touching it.
    book.drawBoxes(1);
    CHECK(book.command(SelectCommand::AddReference, *onFirstPage).status() == Status::BadValue);
    must(book.command(SelectCommand::RemoveReference, *onFirstPage));
    CHECK(book.selected() == Ids{0});
}

TEST_CASE("the selection of another view follows when its objects are grouped or removed")
{
    EditedBook book;
    book.save();
    book.drawBoxes(3);
    const EditedBook other(book.path);
    other.select({0, 2});
    // The other view had only box 0 of the two selected, but gets the whole group in its place,
    // and so both members after ungrouping.
    const uint32_t group = book.group({0, 1});
    CHECK(other.selected() == Ids{group, 2});
    must(book.command(SelectCommand::Ungroup));
    CHECK(other.selected() == Ids{0, 1, 2});
    must(sendMessage(book.layer(), StoreMessage::RemoveObject, book.offset(1)));
    CHECK(other.selected() == Ids{0, 2});
}
