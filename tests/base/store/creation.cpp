// New objects, made at once or drawn by hand, and who may edit a book.

#include "tests/base/editing.h"

#include "base/authoring/drawnobjects.h"
#include "base/display/geometry.h"

// Makes objects from lists of points, in one call or step by step with the create commands, and
// then reads back their bounds, vertices and records. A refusal is tested as closely as a success,
// because a record that was begun and not removed would stay in the page unlisted. The drawing by
// hand has to keep to its order of start, drag, append and finish, under the number that the start
// returned. The last test opens one file from two clients and passes the right to edit between
// them.
TEST_CASE("each class of shape is made from its points, and saved so")
{
    using enum ObjectClass;
    const struct {
        ObjectClass objectClass;
        std::vector<POINT> points;
        // Expected in order whatever the order of the points: {900, 600} and {300, 300} give {300,
        // 300, 900, 600}. The points of the Polygon are its centre and a corner, so 300 from the
        // centre (600, 600) gives 300 to 900 both ways.
        RECT16 bounds;
        // Zero means that the class isn't asked for its vertices.
        int vertices;
    } cases[] = {
        {Rectangle, {{900, 600}, {300, 300}}, {300, 300, 900, 600}, 0},
        {Button, {{300, 300}, {900, 600}}, {300, 300, 900, 600}, 0},
        {Line, {{900, 300}, {300, 600}}, {300, 300, 900, 600}, 2},
        {Polygon, {{600, 600}, {600, 900}}, {300, 300, 900, 900}, 4},
        {IrregularPolygon, {{300, 300}, {900, 450}, {450, 600}}, {300, 300, 900, 600}, 3},
        {AngledLine, {{300, 300}, {900, 450}, {450, 600}}, {300, 300, 900, 600}, 3},
    };
    EditedBook book;
    for (const auto& c : cases)
        book.draw(c.objectClass, c.points);
    CHECK(book.selected() == Ids{5});
    book.reopen();
    for (const auto& c : cases) {
        // The objects were drawn in the order of the table and are numbered from 0, so the index
        // of a case is also the number of its object.
        const auto id = uint32_t(&c - cases);
        CAPTURE(id);
        CHECK(book.bounds(id) == c.bounds);
        CHECK((c.vertices == 0 || GraphicGetVertexCount(book.at(id)) == c.vertices));
    }
    CHECK(book.findings() == "");
}

TEST_CASE("nothing is left of an object that is refused")
{
    using enum ObjectClass;
    const std::vector<POINT> two{{0, 0}, {300, 300}};
    const struct {
        ObjectClass objectClass;
        std::vector<POINT> points;
        uint16_t lineStyle;
        Status status;
    } cases[] = {
        {ObjectClass(30), two, 4, Status::UnknownClass},
        {Page, two, 4, Status::CannotBeDrawn},
        {Rectangle, {{0, 0}, {32767 - 74, 0}}, 4, Status::BeyondLimits},
        {Curve, std::vector<POINT>(513), 4, Status::OutOfRange},
        {Curve, two, 10, Status::BadValue},
    };
    EditedBook book;
    book.draw(Curve, two);
    for (const auto& c : cases) {
        OBJATTRS attributes;
        attributes.lineStyle = c.lineStyle;
        CHECK(
            ask(CdbNewObject, book.instance, c.objectClass, uint16_t(c.points.size()), c.points.data(), &attributes, 0)
                .status()
            == c.status);
    }
    CHECK(book.order() == "0");
    // The order alone wouldn't show a record that was left behind without being listed, so the
    // records are counted too. The one Curve is that drawn before the refusals.
    CHECK(book.recordsOf(Curve) == 1);
}

TEST_CASE("a page that is full takes no more objects or groups, and stays sound")
{
    EditedBook book;
    const std::vector<POINT> many(500);
    const OBJATTRS attributes;
    // Large objects go in until one is refused, then smaller ones fill what is left. At the end
    // not even two points fit.
    for (const int count : {500, 50, 2})
        while (
            ask(CdbNewObject, book.instance, ObjectClass::AngledLine, uint16_t(count), many.data(), &attributes, 0)) {}
    const std::string full = book.contents();
    must(book.command(SelectCommand::SelectAll));
    CHECK(book.command(SelectCommand::Group).status() == Status::TooLarge);
    CHECK(book.contents() == full);
    // A record made for the refused group or for an object that didn't fit would raise the sum on
    // the left above the number of listed objects.
    CHECK(book.recordsOf(ObjectClass::AngledLine) + book.recordsOf(ObjectClass::Group) == IdTableCount(book.layer()));
    CHECK(book.findings() == "");
}

TEST_CASE("an object is drawn by hand, one at a time, and stays only when it is accepted")
{
    EditedBook book;
    const OBJATTRS attributes;
    const auto send = [&](uint32_t which, CreateCommand command, Argument first = {}, Argument second = {}) {
        return ask(CdbSendCreate, book.instance, which, command, first.word, second.word);
    };
    for (const bool accepted : {false, true}) {
        const auto id = uint32_t(
            must(send(uint32_t(ObjectClass::AngledLine), CreateCommand::Start, packPoint(300, 300), &attributes)));
        CHECK(send(id + 1, CreateCommand::Drag).status() == Status::WrongState);
        // Positions are counted from the start at (300, 300), so (600, 0) puts the vertex at (900,
        // 300). The next drag is refused across and keeps 900, and 600 down gives (900, 900).
        must(send(id, CreateCommand::DragStart, packPoint(600, 0), 7));
        must(send(id, CreateCommand::AppendVertex));
        // Too far across: only the way down counts.
        must(send(id, CreateCommand::Drag, packPoint(32000, 600), 7));
        must(send(id, CreateCommand::AppendVertex));
        must(send(id, CreateCommand::Finish, accepted, 7));
    }
    // The refused object had the number 0, which isn't given out again, so the accepted one is
    // number 1.
    CHECK(book.order() == "1");
    CHECK(GraphicMapVertices(book.at(1)) == std::vector<POINT>{{300, 300}, {900, 300}, {900, 900}});
    book.setSelected(Property::LineStyle, 6);
    CHECK(book.thread().undo.entries.size() == 1);
}

TEST_CASE("one client at a time edits a book")
{
    TestBook book;
    book.save();
    const TestBook other(book.path);
    must(ask(CdbEditBook, book.instance));
    CHECK(ask(CdbEditBook, book.instance).status() == Status::WrongState);
    // While one client edits, the other can neither edit nor view. The right is free again once
    // its holder goes back to viewing, and a second request by the same client is a wrong state.
    CHECK(ask(CdbEditBook, other.instance).status() == Status::InUseElsewhere);
    CHECK(ask(CdbViewBook, other.instance).status() == Status::InUseElsewhere);
    CHECK((must(ask(CdbFileStatus, book.instance)) & FILE_LOCKED_TWICE) != 0);
    must(ask(CdbViewBook, book.instance));
    CHECK(ask(CdbViewBook, book.instance).status() == Status::WrongState);
    must(ask(CdbEditBook, other.instance));
    must(ask(CdbViewBook, other.instance));
}
