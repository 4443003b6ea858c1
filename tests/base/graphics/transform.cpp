// Resizing by a handle, turning and flipping.

#include "base/model/transform.h"

#include "base/display/geometry.h"
#include "tests/base/graphics/shapes.h"

TEST_CASE("a handle that is dragged across the opposite side becomes the opposite handle")
{
    using enum ResizeHandle;
    // Each step names the movement, the handle expected afterwards and the bounds expected
    // afterwards.
    struct Step {
        POINT by;
        ResizeHandle held;
        const char* bounds;
    };
    // In the first drag the top goes from 0 to 150, past the bottom at 100, so the box spans 100
    // to 150 and is held at its bottom; the 7 sideways doesn't count for Top. In the second the
    // right side lands on the left one at 0 and stays Right; only the next step, to -1, makes it
    // Left. In the last, 100 - 90 would leave 10 but 60 is kept, and the next 20 count from there:
    // 80.
    const struct {
        int lineStyle;
        ResizeHandle first;
        std::vector<Step> steps;
    } drags[] = {
        {4, Top, {{{7, 150}, Bottom, "0,100,100,150"}, {{0, -60}, Top, "0,90,100,100"}}},
        {4, BottomRight, {{{-100, -130}, TopRight, "0,-30,0,0"}, {{-1, 0}, TopLeft, "-1,-30,0,0"}}},
        // Three pixels of outline need 60 units, until the pointer has passed the other side.
        {6, Top, {{{0, 50}, Top, "0,40,100,100"}, {{0, 50}, Top, "0,40,100,100"}, {{0, 1}, Bottom, "0,40,100,100"}}},
        {6, Right, {{{-90, 0}, Right, "0,0,60,100"}, {{20, 0}, Right, "0,0,80,100"}, {{-30, 0}, Right, "0,0,60,100"}}},
    };
    ShapeBook book;
    for (const auto& drag : drags) {
        CAPTURE(&drag - drags);
        const Reference box = book.newObject(ObjectClass::Rectangle, {0, 0, 100, 100});
        book.set(*box, Property::LineStyle, drag.lineStyle);
        // The low word is the handle, the high word a number that must come back unchanged. The
        // result of each step is the input of the next, so a change of handle carries on through
        // the drag.
        ARG held = MAKELONG(uint16_t(drag.first), 77);
        for (const Step& step : drag.steps) {
            held = book.send(*box, StoreMessage::ResizeByHandle, packPoint(step.by.x, step.by.y), held);
            CHECK(held == MAKELONG(uint16_t(step.held), 77));
            CHECK(book.boundsOf(box) == step.bounds);
        }
    }
}

TEST_CASE("bounds, vertices, arcs and the members of a group all turn the same way")
{
    // About 500,500. The arc runs from its right to its top; ends that are put on an ellipse lie just inside it.
    const struct {
        // Expected texts after one transform. TurnLeft, for example, takes x,y to y,1000 - x: the
        // triangle's first corner 400,450 goes to 450,600. MirrorFalling swaps x and y, so the
        // same corner goes to 450,400.
        TransformKind kind;
        const char *box, *triangle, *arc, *member;
    } cases[] = {
        {TransformKind::FlipHorizontal, "400,450,600,550", "600,450,400,450,400,550", "500,451,401,500",
         "560,450,600,470"},
        {TransformKind::FlipVertical, "400,450,600,550", "400,550,600,550,600,450", "500,549,599,500",
         "400,530,440,550"},
        {TransformKind::MirrorRising, "450,400,550,600", "550,600,550,400,450,400", "549,500,500,401",
         "530,560,550,600"},
        {TransformKind::MirrorFalling, "450,400,550,600", "450,400,450,600,550,600", "451,500,500,599",
         "450,400,470,440"},
        {TransformKind::TurnLeft, "450,400,550,600", "450,600,450,400,550,400", "500,401,451,500", "450,560,470,600"},
        {TransformKind::HalfTurn, "400,450,600,550", "600,550,400,550,400,450", "401,500,500,549", "560,530,600,550"},
        {TransformKind::TurnRight, "450,400,550,600", "550,400,550,600,450,600", "500,599,549,500", "530,400,550,440"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.kind);
        ShapeBook book;
        const Reference box = book.newObject(ObjectClass::Rectangle, {400, 450, 600, 550});
        const Reference triangle = book.draw(ObjectClass::IrregularPolygon, {{400, 450}, {600, 450}, {600, 550}});
        const Reference arc = book.draw(ObjectClass::Arc, {{600, 500}, {600, 400}, {500, 450}});
        // The two members together span 400,450 to 600,550, the same as the box, so one expected
        // text serves both the box and the group.
        const Reference member = book.newObject(ObjectClass::Rectangle, {400, 450, 440, 470});
        const Reference other = book.newObject(ObjectClass::Ellipse, {500, 500, 600, 550});
        const Reference group = book.group({member, other});

        // Only the group gets the message; the member's bounds below show that it is passed on.
        for (const Reference& object : {box, triangle, arc, group})
            book.send(*object, StoreMessage::Transform, c.kind);
        CHECK(book.boundsOf(box) == c.box);
        CHECK(book.verticesOf(triangle) == c.triangle);
        // Flips and mirrors swap the ends so that the arc still runs the same way round: after
        // FlipHorizontal the top comes first and the left second. Turns keep the order of the
        // ends. The triangle keeps its order of corners in all cases.
        CHECK(book.verticesOf(arc) == c.arc);
        CHECK(book.boundsOf(group) == c.box);
        CHECK(book.boundsOf(member) == c.member);
    }
}

// A turn about the middle gives halves when one side is odd and the other even. With 11 by 20 the
// middle is 5.5,10, and TurnLeft takes 0,0 to -4.5,15.5 and the corner to 15.5,4.5. Both ends must
// be rounded the same way, or the line would change its length: here x goes up and y down, giving
// -4,15 and 16,4.
TEST_CASE("a middle between two units is rounded by which of the sides is odd")
{
    ShapeBook book;
    const auto turned = [&](POINT corner, TransformKind kind) {
        const Reference line = book.draw(ObjectClass::AngledLine, {{0, 0}, corner});
        book.send(*line, StoreMessage::Transform, kind);
        return book.verticesOf(line);
    };
    CHECK(turned({11, 20}, TransformKind::TurnLeft) == "-4,15,16,4");
    // With the height odd instead, the exact points are -5.5,15.5 and 15.5,5.5, and now x goes
    // down and y up.
    CHECK(turned({10, 21}, TransformKind::TurnLeft) == "-6,16,15,6");
    // A mirror rounds the other way from a turn: for the odd width x goes down and y up, so
    // -4.5,4.5 becomes -5,5.
    CHECK(turned({11, 20}, TransformKind::MirrorFalling) == "-5,5,15,16");
    CHECK(turned({10, 21}, TransformKind::MirrorFalling) == "-5,5,16,15");
}

TEST_CASE("an arrowhead stays at its end of a flipped arc")
{
    ShapeBook book;
    OBJATTRS attributes = book.plainAttributes();
    // The head is put on the first end, the one at 6000,5000.
    attributes.lineEnds[0] |= LINEEND_OPEN_HEAD;
    const Reference arc = book.draw(ObjectClass::Arc, {{6000, 5000}, {6000, 4000}, {5000, 4500}}, attributes);
    book.send(*arc, StoreMessage::Transform, TransformKind::FlipHorizontal);
    const OP record = CdbObjectOfVALUEex(*arc);
    // The flip about x 5000 takes 6000 to 4000, and the end lies one unit inside the ellipse, at
    // 4001. As the flip swaps the order of the ends, the head has to change places with them.
    CHECK(lineEndsOn(record, mappedSweep(record)).at(0).tip == POINT{4001, 5000});
}

TEST_CASE("a group follows a member that was moved or resized")
{
    ShapeBook book;
    const Reference member = book.newObject(ObjectClass::Rectangle, {0, 0, 100, 100});
    const Reference group = book.group({member, book.newObject(ObjectClass::Rectangle, {200, 200, 300, 300})});
    book.send(*member, StoreMessage::MoveBy, 50, 0);
    // The bounds of the group are asked for only after the end message, here and after the resize
    // below.
    book.send(*member, StoreMessage::EndMove);
    CHECK(book.boundsOf(group) == "50,0,300,300");
    book.send(*member, StoreMessage::ResizeByHandle, packPoint(0, -40), ResizeHandle::Top);
    book.send(*member, StoreMessage::EndResize);
    // The member now spans 50,-40 to 150,100, which sets the left and top of the group; the other
    // member holds the right and bottom at 300.
    CHECK(book.boundsOf(group) == "50,-40,300,300");
}
