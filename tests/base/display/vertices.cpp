/*
 * Changes vertices, bounds, positions and line ends of shapes through their properties and checks
 * what the shapes then report. All tests but the last put a shape in a book of its own, change it
 * and read vertices and bounds again from its record, so a refused change can also be shown to
 * have left no trace. The last test steers an arc through the commands of interactive drawing
 * instead.
 */
#include "tests/base/display/window.h"

#include "base/authoring/drawnobjects.h"
#include "base/display/geometry.h"
#include "base/model/shapes.h"
#include "tests/base/walker.h"

#include <cmath>

namespace {

using Points = std::vector<POINT>;

struct Drawn {
    explicit Drawn(ObjectClass shape)
        : object(newShape(book, shape, {1000, 1000, 2000, 2000}, TestBook::plainAttributes()))
    {
    }

    Points vertices() const { return GraphicMapVertices(CdbObjectOfVALUE(*object)); }
    RECT bounds() const { return widened(graphicOf(CdbObjectOfVALUE(*object)).bounds); }
    Status setVertices(const Points& points) const
    {
        // Hands back the status instead of requiring success, so that refusals can be tested too.
        return setProperty(book.instance, *object, Property::Vertices, points.data(), points.size()).status();
    }

    // Has to stand before object, whose initializer draws into this book: members are built in the
    // order of their declaration.
    TestBook book;
    Reference object;
};

}

TEST_CASE("a shape that is squeezed and stretched again has lost nothing")
{
    for (const ObjectClass shape : shapeClasses) {
        CAPTURE(int(shape));
        const Drawn drawn(shape);
        const Points vertices = drawn.vertices();
        const RECT bounds = drawn.bounds();
        // The box is 7 units wide and 0 high. Vertices scaled in place would all fall on one row,
        // and no later stretch could part them again.
        setBounds(drawn.book, *drawn.object, {40, 50, 47, 50});
        CHECK(drawn.bounds() == RECT{40, 50, 47, 50});
        setBounds(drawn.book, *drawn.object, bounds);
        CHECK(drawn.vertices() == vertices);
        CHECK(checkBook(drawn.book.file()) == "");
    }
}

TEST_CASE("line ends make room in the bounds, and the line stays where it is")
{
    const Drawn line(ObjectClass::Line);
    REQUIRE(line.setVertices({{3000, 1000}, {1000, 1000}}) == Status::Ok);
    const LineEnd head{LINEEND_OPEN_HEAD, 20}, tail{LINEEND_SOLID_TAIL, 40}, unknown{11, 20};
    line.book.set(*line.object, Property::LineEnds, &head, &tail);
    // The box reaches 400 past the second vertex at x 1000 and 100 to either side of the line, but
    // not past the first vertex at x 3000.
    CHECK(line.bounds() == RECT{600, 900, 3000, 1100});
    // Position means the corner of the box with its line ends. From (600, 900) to (700, 1900) is a
    // move by (100, 1000), which both vertices follow.
    line.book.set(*line.object, Property::Position, packPoint(700, 1900));
    CHECK(line.vertices() == Points{{3100, 2000}, {1100, 2000}});
    CHECK(setProperty(line.book.instance, *line.object, Property::LineEnds, &unknown).status() == Status::BadValue);
}

TEST_CASE("only a shape with a list changes its number of vertices, up to 511")
{
    const struct {
        ObjectClass shape;
        size_t count;
        Status status;
    } cases[] = {
        // clang-format off
        {ObjectClass::AngledLine, 511, Status::Ok},       {ObjectClass::AngledLine, 512, Status::OutOfRange},
        {ObjectClass::Curve, 0, Status::OutOfRange},      {ObjectClass::Line, 3, Status::OutOfRange},
        {ObjectClass::IrregularPolygon, 3, Status::Ok},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.count);
        const Drawn drawn(c.shape);
        const Points before = drawn.vertices();
        Points points;
        while (points.size() < c.count)
            points.push_back({LONG(10 * points.size()), LONG(points.size() % 2 * 500)});
        CHECK(drawn.setVertices(points) == c.status);
        // A refused list must leave the old vertices whole, not partly overwritten.
        CHECK(drawn.vertices() == (c.status == Status::Ok ? points : before));
    }
}

TEST_CASE("one vertex moves among the others as they lie now, no further than 16 bits reach")
{
    const Drawn drawn(ObjectClass::AngledLine);
    REQUIRE(drawn.setVertices({{0, 0}, {100, 100}, {200, 0}}) == Status::Ok);
    // Doubles the shape both ways, so the vertices now lie at (0, 0), (200, 200) and (400, 0). The
    // last one must still be at 400 after its neighbour moves.
    setBounds(drawn.book, *drawn.object, {0, 0, 400, 200});
    drawn.book.set(*drawn.object, Property::Vertex, packPoint(300, 900), 1);
    CHECK(drawn.vertices() == Points{{0, 0}, {300, 900}, {400, 0}});
    CHECK(setProperty(drawn.book.instance, *drawn.object, Property::Vertex, 0, 3).status() == Status::OutOfRange);
    // 40000 doesn't fit in 16 signed bits. The list is accepted all the same, and the right edge
    // stops at 32767.
    REQUIRE(drawn.setVertices({{0, 0}, {40000, 100}, {200, 0}}) == Status::Ok);
    CHECK(drawn.bounds().right == INT16_MAX);
}

TEST_CASE("the ends of a stretched arc stay on its ellipse")
{
    const Drawn arc(ObjectClass::Arc);
    setBounds(arc.book, *arc.object, {0, 0, 4000, 2000});
    // Neither point is on the ellipse around (2000, 1000). The first lies straight above the
    // centre and ends up at (2000, 0), the second to its left and ends up at (0, 1000), give or
    // take rounding.
    REQUIRE(arc.setVertices({{2000, -5000}, {1900, 1000}}) == Status::Ok);
    CHECK(arc.bounds() == RECT{0, 0, 4000, 2000});
    const Points ends = arc.vertices();
    CHECK(std::hypot(ends[0].x - 2000, ends[0].y) < 2);
    CHECK(std::hypot(ends[1].x, ends[1].y - 1000) < 2);
}

TEST_CASE("an arc that is being drawn is a quarter against the clock, wherever the pointer goes")
{
    TestBook book;
    const OBJATTRS attributes = TestBook::plainAttributes();
    const auto create = [&](uint32_t which, CreateCommand command, ARG first, Argument second) {
        return must(ask(CdbSendCreate, book.instance, which, command, first, second.word));
    };
    // Start takes the class where the later commands take the id that it returns.
    const auto id =
        uint32_t(create(uint32_t(ObjectClass::Arc), CreateCommand::Start, packPoint(3000, 3000), &attributes));
    const Reference arc = book.object(ObjectClass::Arc, id);
    CreateCommand command = CreateCommand::DragStart;
    for (const POINT16 by : {POINT16{900, 300}, {-1500, 0}, {0, -900}, {1000, -100}, {-1000, 1400}}) {
        create(id, std::exchange(command, CreateCommand::Drag), packPoint(by), ResizeHandle::BottomRight);
        const auto& sweep = *static_cast<const SweepRecord*>(CdbObjectOfVALUE(*arc));
        const int turn = LineAngle(sweep.centre, sweep.points[1]) - LineAngle(sweep.centre, sweep.points[0]);
        // Angles count 128 to the degree. Adding a full turn keeps the dividend positive, and 64
        // rounds to the nearest degree: a turn of -270 degrees is -34560, which gives 11584 / 128
        // = 90.
        CHECK((turn + 360 * 128 + 64) / 128 % 360 == 90);
    }
    create(id, CreateCommand::Finish, 1, ResizeHandle::BottomRight);
}
