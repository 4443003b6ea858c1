// Groups, and the commands that arrange and drag selected objects.

#include "tests/base/editing.h"

#include "base/display/geometry.h"
#include "base/display/hit.h"
#include "base/model/button.h"
#include "base/tables/notice.h"

// Groups, arranges and drags objects through the same commands and messages that serve the user
// interface, then reads back order, bounds and status. Each test fills a new book; drawBoxes puts
// box i at 600i on both axes with sides of 300, which explains most of the coordinates. Ids count
// up from 0 and groups take the next free one. An order such as "2 5(0 1 3) 4" runs from back to
// front, with the members of a group in brackets. Tests that damage member lists in memory put
// them back before they end.
TEST_CASE("a group takes the place of its foremost member, and gives it back to all of them")
{
    EditedBook book;
    book.drawBoxes(5);
    // The order of selecting doesn't count: the members keep their stacking order 0 1 3, and the
    // group stands where 3 stood, between 2 and 4.
    const uint32_t group = book.group({3, 0, 1});
    CHECK(book.order() == "2 5(0 1 3) 4");
    CHECK(book.bounds(group) == RECT16{0, 0, 2100, 2100});
    book.group({0, 3});
    CHECK(book.order() == "2 5(1 6(0 3)) 4");
    book.reopen();
    CHECK(book.findings() == "");

    // Taken while the group still exists, since the same reference must answer NotFound after
    // ungrouping and find the group again after undo.
    const Reference gone = book.object(ObjectClass::Group, group);
    book.select({group});
    must(book.command(SelectCommand::Ungroup));
    CHECK(book.order() == "2 1 6(0 3) 4");
    CHECK(book.selected() == Ids{1, 6});
    CHECK(getProperty(book.instance, *gone, Property::Visible).status() == Status::NotFound);
    book.undo();
    CHECK(book.get(*gone, Property::MemberCount) == 2);
}

TEST_CASE("what can't be grouped or ungrouped is refused")
{
    // One object is too few for a group, and box 2 is no group to dissolve. Boxes 0 and 1 are
    // already all of group 3, while 2 and 0 stand in different containers.
    const struct {
        Ids selected;
        SelectCommand command;
        Status status;
    } cases[] = {
        {{2}, SelectCommand::Group, Status::NothingSelected},
        {{2}, SelectCommand::Ungroup, Status::NothingSelected},
        {{0, 1}, SelectCommand::Group, Status::BadGrouping},
        {{2, 0}, SelectCommand::Group, Status::BadGrouping},
    };
    EditedBook book;
    book.drawBoxes(3);
    book.group({0, 1});
    for (const auto& c : cases) {
        book.select(c.selected);
        CHECK(book.command(c.command).status() == c.status);
        CHECK(book.order() == "3(0 1) 2");
    }
}

TEST_CASE("groups nest only so deep, and never in themselves")
{
    EditedBook book;
    book.drawBoxes(20);
    const uint32_t innermost = book.group({0, 1, 2});
    uint32_t outer = innermost;
    // Fourteen rounds about the innermost group make fifteen levels. A further group inside is
    // refused there, but one more round the outside is taken as the sixteenth, and the next is
    // refused.
    for (uint32_t next = 3; next < 17; next++)
        outer = book.group({outer, next});
    book.select({0, 1});
    CHECK(book.command(SelectCommand::Group).status() == Status::GroupsTooDeep);
    outer = book.group({outer, 17});
    book.select({outer, 18});
    CHECK(book.command(SelectCommand::Group).status() == Status::GroupsTooDeep);

    book.select({outer});
    book.setSelected(Property::Size, 3000, 3000);
    book.setSelected(Property::Position, packPoint(15, 15));
    must(book.command(SelectCommand::Transform, 0));
    // The outer group can't go into a group that it holds itself. The new group of 18 and 19
    // could, but would be a seventeenth level.
    const OH into = handleOfRecord(book.at(innermost));
    CHECK(sendMessage(book.at(outer), StoreMessage::MoveToContainer, into).status() == Status::BadGrouping);
    CHECK(sendMessage(book.at(book.group({18, 19})), StoreMessage::MoveToContainer, into).status()
          == Status::GroupsTooDeep);
    CHECK(book.findings() == "");
}

TEST_CASE("a group that contains itself ends every request with a status")
{
    EditedBook book;
    book.drawBoxes(2);
    const OP group = book.at(book.group({0, 1}));
    const auto members = membersOfGroup(group);
    // A copy, because members looks straight into the record that the next line overwrites. It
    // goes back at the end, so that nothing later meets the loop.
    const std::vector sound(members.begin(), members.end());
    members[0].object = members[1].object = nearOffsetOf(group);
    CHECK(sendMessage(book.layer(), StoreMessage::AboutToSave).status() == Status::Damaged);
    CHECK(sendMessage(group, StoreMessage::MoveBy, 15, 15).status() == Status::Damaged);
    CHECK(setProperty(group, Property::LineStyle, 5).status() == Status::Damaged);
    CHECK(setProperty(group, Property::Size, 900, 900).status() == Status::Damaged);
    CHECK(book.findings() != "");
    std::ranges::copy(sound, members.begin());
}

TEST_CASE("groups that list each other many times over are refused before all are seen")
{
    EditedBook book;
    book.drawBoxes(40);
    // Thirteen groups, each holding the one before and three boxes. That is within the permitted
    // depth, so depth alone can't give the damage away once all four entries name the group
    // before: a full walk would then reach box 39 4^13 times, about 67 million.
    std::vector<uint32_t> groups{39};
    for (uint32_t next = 0; next < 39; next += 3)
        groups.push_back(book.group({groups.back(), next, next + 1, next + 2}));
    std::vector<std::pair<std::span<GroupMember>, std::vector<GroupMember>>> sound;
    for (size_t i = 1; i < groups.size(); i++) {
        const auto members = membersOfGroup(book.at(groups[i]));
        sound.push_back({members, {members.begin(), members.end()}});
        for (GroupMember& member : members)
            member.object = nearOffsetOf(book.at(groups[i - 1]));
    }
    CHECK(depthOfGroup(book.at(groups.back())).status() == Status::Damaged);
    for (const auto& [members, before] : sound)
        std::ranges::copy(before, members.begin());
}

TEST_CASE("members are scaled from where they stood, so that rounding doesn't add up")
{
    EditedBook book;
    book.drawBoxes(2);
    book.group({0, 1});
    const std::string before = book.contents();
    book.setSelected(Property::Size, 1800, 450);
    CHECK(book.bounds(1) == RECT16{1200, 300, 1800, 450});
    // At 7 units wide, box 1 starts at 4 or 5. Scaled back from there by 900/7 it would land near
    // 514 or 643, not on its old 600.
    book.setSelected(Property::Size, 7, 7);
    book.setSelected(Property::Size, 900, 900);
    CHECK(book.contents() == before);
}

TEST_CASE("a group's bounds follow its members through the groups round it")
{
    EditedBook book;
    book.drawBoxes(4);
    const uint32_t inner = book.group({1, 2}), outer = book.group({0, inner});
    book.select({2});
    must(book.command(SelectCommand::Move, 3000, 0));
    must(book.command(SelectCommand::EndMove));
    CHECK(book.bounds(outer) == RECT16{0, 0, 4500, 1500});

    // Changing containers must renew both the bounds and the places that scaling starts from. Box
    // 3, at 1800 to 2100 in a group 2100 wide, therefore doubles to 3600 to 4200 below.
    must(sendMessage(book.at(2), StoreMessage::MoveToContainer, handleOfRecord(book.layer())));
    must(sendMessage(book.at(3), StoreMessage::MoveToContainer, handleOfRecord(book.at(inner))));
    CHECK(book.order() == "5(0 4(1 3)) 2");
    CHECK(book.bounds(outer) == RECT16{0, 0, 2100, 2100});
    // And are scaled from there.
    must(setProperty(book.at(outer), Property::Size, 4200, 4200));
    CHECK(book.bounds(3) == RECT16{3600, 3600, 4200, 4200});

    // Box 0 alone would fit at 30000, but the group's right edge would come to 34200, beyond 16
    // bits, so no member moves.
    CHECK(sendMessage(book.at(outer), StoreMessage::MoveBy, 30000, 0).status() == Status::OutOfRange);
    CHECK(book.bounds(0).left == 0);
    CHECK(book.findings() == "");
}

TEST_CASE("a group passes a property on to the members that have it, and keeps one radio button checked")
{
    EditedBook book;
    OBJATTRS radio = book.plainAttributes();
    radio.face = uint16_t(ButtonFace::RadioButton);
    book.drawBoxes(1);
    for (const int top : {0, 600})
        book.draw(ObjectClass::Button, {{0, top}, {900, top + 300}}, radio);
    book.group({0, 1, 2});
    book.setSelected(Property::Caption, "both");
    CHECK(buttonOf(book.at(2)).caption != 0);
    // The second click must also clear the first button, which it can do because both are in one
    // group.
    for (const uint32_t clicked : {1u, 2u})
        must(sendMessage(book.at(clicked), StoreMessage::Mnemonic));
    CHECK(!buttonOf(book.at(1)).checked);
    CHECK(bool(buttonOf(book.at(2)).checked));
}

TEST_CASE("selected objects change their order together, and undo puts them back")
{
    // Selected objects keep their order among themselves. Closer lifts 0 over 1, and 2 and 3
    // together over 4; Farther leaves 0 at the back and takes 2 and 3 behind 1, which here equals
    // ToBack.
    const std::pair<Reorder, std::string_view> cases[] = {{Reorder::ToFront, "1 4 0 2 3"},
                                                          {Reorder::ToBack, "0 2 3 1 4"},
                                                          {Reorder::Closer, "1 0 4 2 3"},
                                                          {Reorder::Farther, "0 2 3 1 4"}};
    EditedBook book;
    book.drawBoxes(5);
    for (const auto& [direction, order] : cases) {
        book.select({3, 0, 2});
        must(book.command(SelectCommand::ChangeOrder, direction));
        CHECK(book.order() == order);
        CHECK(book.selected() == Ids{0, 2, 3});
        book.undo();
        CHECK(book.order() == "0 1 2 3 4");
    }
}

TEST_CASE("objects are aligned with the outermost of them and keep their size")
{
    const std::pair<Alignment, RECT16> cases[] = {
        {Alignment::Left, {100, 400, 300, 500}},
        {Alignment::Right, {900, 400, 1100, 500}},
        {Alignment::Top, {200, 100, 400, 200}},
        {Alignment::Bottom, {200, 900, 400, 1000}},
        {Alignment::VerticalCentres, {200, 500, 400, 600}},
        {Alignment::HorizontalCentres, {500, 400, 700, 500}},
    };
    EditedBook book;
    book.draw(ObjectClass::Rectangle, {{100, 100}, {1100, 1000}});
    book.draw(ObjectClass::Ellipse, {{200, 400}, {400, 500}});
    book.select({0, 1});
    // Undo after each case lets the ellipse start from the same place. For the centres, the
    // rectangle's middle is (600, 550), so an ellipse of 200 by 100 gets its left at 500 or its
    // top at 500.
    for (const auto& [alignment, bounds] : cases) {
        CAPTURE(int(alignment));
        must(book.command(SelectCommand::Align, alignment));
        CHECK(book.bounds(1) == bounds);
        book.undo();
    }
}

TEST_CASE("a move that one object can't make is made by none")
{
    EditedBook book;
    book.drawBoxes(2);
    book.select({0, 1});
    // The right edge of box 1 is at 900, so this is one unit past the limit of 32767 - 75. The
    // command still succeeds, and neither box moves, not even box 0, which has room.
    must(book.command(SelectCommand::Move, 32767 - 75 - 900 + 1, 0));
    CHECK(book.bounds(0).left == 0);
    must(book.command(SelectCommand::Move, 32767 - 75 - 900, 0));
    CHECK(book.bounds(1).right == 32767 - 75);
}

TEST_CASE("whatever a drag has done to a shape, undo takes back and does again")
{
    using enum SelectCommand;
    const struct {
        ObjectClass objectClass;
        std::vector<SelectCommand> steps;
    } cases[] = {
        {ObjectClass::Rectangle, {BeginResize, Resize, Resize, EndResize}},
        {ObjectClass::Line, {BeginResize, Resize, EndResize}},
        {ObjectClass::IrregularPolygon, {BeginDragVertex, DragVertex, EndDragVertex}},
        {ObjectClass::AngledLine, {BeginDragVertex, DragVertex, EndDragVertex}},
        {ObjectClass::AngledLine, {InsertVertex}},
        {ObjectClass::AngledLine, {DeleteVertex}},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        EditedBook book;
        const uint32_t id = book.draw(c.objectClass, {{900, 300}, {300, 900}, {1500, 1200}, {1200, 600}});
        const auto shape = [&] { return GraphicMapVertices(book.at(id)); };
        const auto before = shape();
        // Every step gets the same distance and the same handle: number 0 in the low word, the
        // object's offset in the high word. However many steps a drag has, a single undo must
        // cover it, and a second undo redoes it.
        for (const SelectCommand step : c.steps)
            must(book.command(step, packPoint(-150, 90), MAKELONG(0, book.offset(id))));
        const auto after = shape();
        CHECK(after != before);
        book.undo();
        CHECK(shape() == before);
        book.undo();
        CHECK(shape() == after);
    }
}

TEST_CASE("the client draws the handles, and the foremost object's are hit first")
{
    EditedBook book;
    for (int i = 0; i < 2; i++)
        book.draw(ObjectClass::AngledLine, {{300, 300}, {600, 900}, {900, 300}});
    must(book.command(SelectCommand::ShowVertexHandles));
    book.select({0, 1});
    must(book.command(SelectCommand::ShowHandles));
    CHECK(std::ranges::count(book.notices, Notice::DrawVertexHandle) == 3);
    CHECK(std::ranges::count(book.notices, Notice::DrawResizeHandle) == 16);
    HITINFO hit;
    // Both lines have their bottom right handle, number 7, at this point. The high word of the
    // answer tells that the foremost line, 1, was hit.
    CHECK(must(book.command(SelectCommand::HitHandle, packPoint(900, 900), &hit)) == MAKELONG(7, book.offset(1)));
    CHECK(book.command(SelectCommand::HitVertex, packPoint(300, 300), &hit).status() == Status::SeveralSelected);
}
