// The drawn shapes and their base classes, in a real book.

#include "tests/base/graphics/shapes.h"

#include "base/authoring/drawnobjects.h"
#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/display/hit.h"
#include "base/display/pens.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/model/userproperties.h"
#include "base/objfile/near.h"
#include "base/tables/notice.h"
#include "generated/scriptmessage.h"
#include "tests/base/sheet.h"
#include "tests/base/walker.h"

// Takes the drawn shapes through their whole life in a real book: drawing, changing, saving,
// freeing, hit testing and damage. The tests work through properties and messages, as other code
// would, and look into the records just where the stored form matters. Where a request may be
// refused, trySet and trySend give its status, while set and send serve the requests that should
// succeed. The last tests overwrite records in memory, to show that the check names the damage and
// that drawing copes with it.
TEST_CASE("every shape looks as it should, in every kind of line")
{
    const struct {
        uint16_t lineStyle, pattern, start, end;
    } looks[] = {{PEN_THIN, PATTERN_SOLID_FILL, 0, 0},
                 {PEN_DOTTED, 60, 0, 0},
                 {PEN_DASHED, PATTERN_NONE, 0, 0},
                 {PEN_NONE, PATTERN_SOLID_STROKE, 0, 0},
                 {7, PATTERN_SOLID_FILL, 0, 0},
                 {PEN_THIN, 25, 20 << 8 | LINEEND_SOLID_HEAD, 20 << 8 | LINEEND_OPEN_HEAD}};
    ShapeBook book;
    // Shapes are added look by look and class by class, so the order of both lists decides where
    // each one lands. A change to either needs a new reference picture.
    Sheet sheet({76, 76}, std::size(shapeClasses), std::size(looks));
    for (const auto& look : looks) {
        OBJATTRS attributes = book.plainAttributes();
        attributes.lineStyle = look.lineStyle;
        attributes.pattern = look.pattern;
        attributes.lineEnds[0] = look.start;
        attributes.lineEnds[1] = look.end;
        attributes.strokeColor = RGB(0, 0, 160);
        attributes.fillColor = RGB(255, 200, 0);
        for (const ObjectClass kind : shapeClasses)
            sheet.add(rendered(book, *book.sample(kind, attributes)));
    }
    CHECK(looksLike(sheet.image, "shapes"));
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("a changed shape is the same after the book was saved and opened")
{
    ShapeBook book;
    // Puts into one string what must survive saving, so that a single comparison covers it and a
    // failure shows both states.
    const auto describe = [&](const Reference& shape) {
        std::string text = book.nameOf(*shape) + " " + book.boundsOf(shape) + " " + book.verticesOf(shape);
        for (const Property property :
             {Property::FillColor, Property::StrokeColor, Property::LineStyle, Property::Layer, Property::Transparent,
              Property::DrawDirect, Property::DefaultAllowDrop})
            text += " " + std::to_string(book.get(*shape, property));
        return text;
    };
    std::vector<std::tuple<Reference, std::string, QImage>> made;
    book.save();
    for (const ObjectClass kind : shapeClasses) {
        const Reference shape = book.sample(kind);
        // Left and right are given the wrong way round on purpose; the bounds come back as 300 to
        // 2100.
        book.setBounds(shape, {2100, -300, 300, 600});
        book.set(*shape, Property::Name, "shape");
        book.set(*shape, Property::FillColor, RGB(1, 2, 3));
        book.set(*shape, Property::StrokeColor, RGB(200, 5, 6));
        book.set(*shape, Property::LineStyle, 6);
        for (const Property flag : {Property::Transparent, Property::DrawDirect, Property::DefaultAllowDrop})
            book.set(*shape, flag, true);
        // RGB(1, 2, 3) is 1 + 2 * 256 + 3 * 65536 = 197121. The layer equals the number of shapes
        // made before, as each new one goes to the front. The vertices are compared with
        // themselves here, so they are really tested after the book is reopened.
        CHECK(describe(shape)
              == Format("shape 300,-300,2100,600 %s 197121 394696 6 %d 1 1 1", book.verticesOf(shape), made.size()));
        made.emplace_back(shape, describe(shape), rendered(book, *shape));
    }

    book.reopen();
    CHECK(checkBook(book.file()) == "");
    for (const auto& [shape, description, picture] : made) {
        CHECK(describe(shape) == description);
        CHECK(rendered(book, *shape) == picture);
    }
}

TEST_CASE("a freed shape gives back all that hung off it")
{
    ShapeBook book;
    // Gives each shape a name, a user property and rare data, which are kept outside its record,
    // frees it, and returns the room left in the page's near heap.
    const auto usedBy = [&](int shapes) {
        for (int i = 0; i < shapes; ++i) {
            const Reference shape = book.sample(shapeClasses[i % std::size(shapeClasses)]);
            const USERPROPREQ note = USERPROPREQ::ofBytes("note", "text", 4);
            book.set(*shape, Property::Name, std::string(30, 'n').c_str());
            book.set(*shape, Property::UserProperty, &note);
            book.set(*shape, Property::DefaultAllowDrag, true);
            book.free(shape);
        }
        return must(ObjSegNearHeapFree(book.file(), book.thread().page->handle));
    };
    // The measure is taken after a few shapes and not before the first, so that anything set up
    // once for the whole page doesn't count as lost. Among 500 more, even a small block left
    // behind by each would show.
    const uint32_t roomAfterFew = usedBy(10);
    CHECK(usedBy(500) == roomAfterFew);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("no change of place or size leaves the 16 bits of the bounds")
{
    ShapeBook book;
    const Reference box = book.newObject(ObjectClass::RoundedRectangle, {30000, 0, 30300, 90});
    // The corners are a tenth of the size: 30 for a width of 300 here, and 60 after the height
    // becomes 600 below.
    CHECK(recordOf<RoundedRecord>(box).cornerWidth == 30);

    // Each of these would put the right edge beyond 32767: at 33000, 32900 and 32800. In the last
    // two the left edge alone would still fit, so testing only the new corner wouldn't do.
    CHECK(book.trySet(box, Property::Size, 3000, 10) == Status::OutOfRange);
    CHECK(book.trySet(box, Property::Position, packPoint(32600, 0)) == Status::OutOfRange);
    CHECK(book.trySend(box, StoreMessage::MoveBy, 2500, 0) == Status::OutOfRange);
    CHECK(book.boundsOf(box) == "30000,0,30300,90");

    // The distance itself doesn't fit 16 bits, but the result does, so the sum has to be worked
    // out in a wider type before the range is tested.
    book.send(*box, StoreMessage::MoveBy, -60000, -5);
    book.set(*box, Property::Size, 180, 600);
    CHECK(book.boundsOf(box) == "-30000,-5,-29820,595");
    CHECK(book.get(*box, Property::Position) == packPoint(-30000, -5));
    CHECK(recordOf<RoundedRecord>(box).cornerHeight == 60);
}

TEST_CASE("a list replaces as many sides of the bounds as it tells")
{
    ShapeBook book;
    const Reference box = book.newObject(ObjectClass::Rectangle, {0, 0, 900, 900});
    // The second number of the list tells how many sides follow, from the left on: "4,2,10,20"
    // sets left and top and leaves right and bottom at 900.
    const auto setFrom = [&](std::string_view text) {
        VALUE list;
        VALUEfromSTRING(&book.values.packet, KindStack, &list, book.values.string(text));
        return book.trySend(box, StoreMessage::SetBoundsFromList, &book.values.packet, list);
    };
    CHECK(setFrom("4,2,10,20") == Status::Ok);
    // In turn: another first number, more than four sides, a side that isn't a number, and fewer
    // sides than told. The last two begin with a good left side of 5, yet the bounds stay as they
    // were, so a list is read in full before it is applied.
    for (const char* bad : {"3,1,5", "4,5,1,2,3,4,5", "4,2,5,five", "4,2,5"})
        CHECK(setFrom(bad) == Status::Failed);
    CHECK(book.boundsOf(box) == "10,20,900,900");
}

TEST_CASE("what a class lacks is not supported")
{
    ShapeBook book;
    const POINT points[2];
    // These are refused because of the class, whatever the value: the last two requests carry none
    // at all and still get NotSupported.
    CHECK(book.trySet(book.sample(ObjectClass::Line), Property::Pattern, 1) == Status::NotSupported);
    CHECK(book.trySet(book.sample(ObjectClass::Ellipse), Property::Vertices, points, 2) == Status::NotSupported);
    CHECK(book.trySet(book.sample(ObjectClass::Pie), Property::LineEnds) == Status::NotSupported);
    CHECK(book.trySend(book.sample(ObjectClass::Line), StoreMessage::InsertVertex) == Status::NotSupported);
}

TEST_CASE("vertices come and go, those of a curve in pairs")
{
    using enum StoreMessage;
    // Point i is (10i, i), so the expected lists show at once which points were kept.
    const std::vector<POINT> two{{0, 0}, {10, 1}}, three{{0, 0}, {10, 1}, {20, 2}},
        five{{0, 0}, {10, 1}, {20, 2}, {30, 3}, {40, 4}};
    const struct {
        ObjectClass kind;
        const std::vector<POINT>& points;
        StoreMessage message;
        int index;
        const char* after;
    } cases[] = {
        {ObjectClass::AngledLine, three, InsertVertex, 0, "0,0,90,0,10,1,20,2"},
        {ObjectClass::AngledLine, three, DeleteVertex, 1, "0,0,20,2"},
        {ObjectClass::AngledLine, two, AppendVertex, 0, "0,0,10,1,10,1"},
        {ObjectClass::IrregularPolygon, three, DeleteVertex, 1, "0,0,10,1,20,2"},
        {ObjectClass::Curve, two, DeleteVertex, 0, "0,0,10,1"},
        {ObjectClass::Curve, two, InsertVertex, 0, "0,0,90,0,360,0,10,1"},
        {ObjectClass::Curve, two, InsertVertex, 1, "0,0,10,1,100,1"},
        {ObjectClass::Curve, five, DeleteVertex, 2, "0,0,10,1,40,4"},
        {ObjectClass::Curve, five, DeleteVertex, 3, "0,0,10,1,40,4"},
        {ObjectClass::Curve, five, DeleteVertex, 4, "0,0,10,1,20,2,30,3"},
    };
    ShapeBook book;
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        const Reference shape = book.draw(c.kind, c.points);
        book.send(*shape, c.message, 0, c.index);
        CHECK(book.verticesOf(shape) == c.after);
    }

    // They start from where a resized shape has them.
    const Reference shape = book.draw(ObjectClass::IrregularPolygon, five);
    // The bounds were 40 by 4 and become 400 by 40, so the points are now 100 apart across and 10
    // down. Deleting the first must work on these places, and the bounds then shrink to the points
    // that remain.
    book.setBounds(shape, {100, 100, 500, 140});
    book.send(*shape, DeleteVertex, 0, 0);
    CHECK(book.verticesOf(shape) == "200,110,300,120,400,130,500,140");
    CHECK(book.boundsOf(shape) == "200,110,500,140");
    // Four points are left, so 3 is the last index.
    CHECK(book.trySend(shape, DeleteVertex, 0, 4) == Status::OutOfRange);
}

TEST_CASE("no list grows beyond 513 vertices")
{
    ShapeBook book;
    const Reference curve = book.draw(ObjectClass::Curve, std::vector<POINT>(512));
    // An insert here would add a pair and make 514, so it is refused although there is room for
    // one. The append below adds that one and reaches the limit exactly.
    CHECK(book.trySend(curve, StoreMessage::InsertVertex, 0, 0) == Status::OutOfRange);
    book.send(*curve, StoreMessage::AppendVertex);
    CHECK(book.trySend(curve, StoreMessage::InsertVertex, 0, 0) == Status::OutOfRange);
    CHECK(book.trySend(curve, StoreMessage::AppendVertex) == Status::OutOfRange);
    CHECK(book.get(*curve, Property::Npoints) == 513);
}

TEST_CASE("shapes drawn by hand follow the pointer from step to step")
{
    const struct {
        ObjectClass kind;
        CreateCommand start, step;
        const char* vertices;
    } cases[] = {
        {ObjectClass::Rectangle, CreateCommand::DragStart, CreateCommand::Drag, "1000,700,1300,1000"},
        {ObjectClass::Rectangle, CreateCommand::DragStartCentred, CreateCommand::DragCentred, "700,700,1300,1300"},
        {ObjectClass::Polygon, CreateCommand::DragStart, CreateCommand::Drag, "1300,700,700,701,701,1300,1300,1299"},
        {ObjectClass::IrregularPolygon, CreateCommand::DragStart, CreateCommand::Drag, "1000,1000,1300,700"},
    };
    ShapeBook book;
    const OBJATTRS attributes = book.plainAttributes();
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        // The first call passes the class in which, and the later ones pass the id that it
        // returned.
        const auto create = [&](uint32_t which, CreateCommand command, Argument first, Argument second) {
            return must(ask(CdbSendCreate, book.instance, which, command, first.word, second.word));
        };
        const auto id = uint32_t(create(uint32_t(c.kind), CreateCommand::Start, packPoint(1000, 1000), &attributes));
        // The points are distances from the step before, here 300 right and 300 up in all from
        // (1000, 1000). The pointer passes above the start, so another corner may be held
        // afterwards; that is why each answer goes into the next call.
        ARG held = create(id, c.start, packPoint(100, 200), ResizeHandle::BottomRight);
        held = create(id, c.step, packPoint(200, -500), held);
        CHECK(book.verticesOf(book.object(c.kind, id)) == c.vertices);
        create(id, CreateCommand::Finish, true, held);
    }
}

TEST_CASE("the handles that an object lists are those that are hit")
{
    ShapeBook book;
    const Reference box = book.sample(ObjectClass::Rectangle),
                    line = book.draw(ObjectClass::Line, {{0, 900}, {900, 0}});
    // Handles count row by row from the top left, 0 to 7, leaving out the middle. The line runs
    // from bottom left to top right and lists its first point first, hence 5 before 2.
    const struct {
        Reference object;
        StoreMessage list, hit;
        std::vector<int> numbers;
    } cases[] = {
        {box, StoreMessage::GetResizeHandles, StoreMessage::HitResizeHandle, {0, 1, 2, 3, 4, 5, 6, 7}},
        {line, StoreMessage::GetResizeHandles, StoreMessage::HitResizeHandle, {5, 2}},
        {book.sample(ObjectClass::Curve),
         StoreMessage::GetVertexHandles,
         StoreMessage::HitVertexHandle,
         {0, 1, 2, 3, 4}},
        {book.sample(ObjectClass::Pie), StoreMessage::GetVertexHandles, StoreMessage::HitVertexHandle, {0, 1}},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        std::vector<RECT> squares(c.numbers.size());
        // One square too few must be refused, not filled in part.
        CHECK(book.trySend(c.object, c.list, squares.data(), squares.size() - 1) == Status::BufferTooSmall);
        REQUIRE(book.send(*c.object, c.list, squares.data(), squares.size()) == std::ssize(squares));
        for (size_t i = 0; i < squares.size(); ++i) {
            HITINFO hit;
            const ARG answer = book.send(*c.object, c.hit, packPoint(squares[i].left, squares[i].top), &hit);
            // The low word is the handle's number and the high word the record's offset. So a hit
            // on handle 0 still differs from the 0 that means no hit.
            CHECK(answer == MAKELONG(c.numbers[i], nearOffsetOf(CdbObjectOfVALUE(*c.object))));
            CHECK(hit.objectId == book.get(*c.object, Property::IdNumber));
        }
        // The right and bottom edges don't belong to the square. The HITINFO may be null.
        CHECK(book.send(*c.object, c.hit, packPoint(squares[0].right, squares[0].bottom), nullptr) == 0);
    }

    // The line's first point, dragged past the second, is in another corner.
    CHECK(book.send(*line, StoreMessage::ResizeByHandle, packPoint(1000, 0), 5) == 7);
    // The points keep their order in the list, although the corners they stand in have changed.
    CHECK(book.verticesOf(line) == "1000,900,900,0");
}

TEST_CASE("rare data are made when they are first set, and old ones grow")
{
    ShapeBook book;
    const Reference box = book.sample(ObjectClass::Rectangle);
    const OP record = CdbObjectOfVALUEex(*box);
    RESREF resource;
    CHECK(book.get(*box, Property::DragImage, &resource) == 0);
    CHECK(book.get(*box, Property::DefaultAllowDrop) == 0);
    // Reading gives defaults and must not make the rare data as a side effect.
    CHECK(scriptedOf(record).rareData == noNearHandle);

    book.set(*box, Property::DefaultAllowDrop, true);
    // Turns the data into an old, shorter version with a leftover value behind its end. The next
    // set makes them grow, and must clear that part while keeping the drop flag; otherwise script
    // 101 would suddenly appear.
    rareDataOf(record)->version = 1;
    rareDataOf(record)->sharedScriptId = 101;  // no part of that version
    CHECK(book.get(*box, Property::SharedScript, &resource) == 0);
    book.set(*box, Property::DefaultAllowDrag, true);
    CHECK(book.get(*box, Property::SharedScript, &resource) == 0);
    CHECK(book.get(*box, Property::DefaultAllowDrop) == 1);

    resource = {ResourceType::Menu, 100, 1};
    CHECK(book.trySet(box, Property::DragImage, 0, &resource) == Status::WrongResourceType);
}

TEST_CASE("the parts of an object go into the form of old layers and back")
{
    ShapeBook book;
    const Reference box = book.sample(ObjectClass::Rectangle);
    const USERPROPREQ note = USERPROPREQ::ofBytes("note", "text", 4);
    book.set(*box, Property::Name, "box");
    book.set(*box, Property::UserProperty, &note);
    book.set(*box, Property::DefaultAllowDrag, true);
    const OP record = CdbObjectOfVALUEex(*box);
    {
        // The layer passes for an old one during this block. Release then leaves the name where a
        // near offset finds it, and Prepare has to undo this before the block ends.
        const Replaced<Stored<uint16_t>> old(layerOf(principalOf(record)).version, LAYERREC::lastNearVersion);
        must(sendMessage(record, StoreMessage::Release));
        CHECK(must(storedText(ObjNearToOP(record, scriptedOf(record).name))) == "box");

        // A failure leaves it as it is.
        const ScriptedRecord before = scriptedOf(record);
        // Refers to the first byte of the rare data themselves, so it can be set right below only
        // because the failed Prepare left them in place.
        uint8_t& rareVersion = *static_cast<uint8_t*>(ObjNearToOP(record, before.rareData));
        rareVersion = 3;
        CHECK(sendMessage(record, StoreMessage::Prepare).status() == Status::Damaged);
        CHECK(std::memcmp(&before, record, sizeof before) == 0);
        rareVersion = 2;
        CHECK(must(sendMessage(record, StoreMessage::Prepare)) == 1);
    }
    CHECK(book.nameOf(*box) == "box");
    CHECK(book.get(*box, Property::UserPropertySize, "note") == 4);
    CHECK(book.get(*box, Property::DefaultAllowDrag) == 1);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("the client hears of a click and of a mnemonic")
{
    ShapeBook book;
    const Reference box = book.sample(ObjectClass::Rectangle);
    std::vector<std::tuple<ScriptMessage, ARG, ARG>> heard;
    book.client = [&](Notice notice, ARG, ARG second) {
        // The second argument is an ObjectEvent just for this notice, so the notice is compared
        // before the event is read.
        if (const auto* event = pointerIn<ObjectEvent>(second); notice == Notice::ObjectEvent && event->object == *box)
            heard.emplace_back(ScriptMessage(event->message), event->first, event->second);
        return 1;
    };
    // The event gets the low word of 0x70008, which is 8. The mnemonic's letter isn't passed on:
    // its event carries -1 and 0.
    book.send(*box, StoreMessage::MouseUp, packPoint(5, 6), 0x70008);
    book.send(*box, StoreMessage::Mnemonic, 'a');
    CHECK(heard
          == decltype(heard){{ScriptMessage::ButtonClick, packPoint(5, 6), 8}, {ScriptMessage::KeyMnemonic, -1, 0}});
}

TEST_CASE("the book's check finds a damaged shape")
{
    // Each case breaks one rule, such as left not beyond right, corners a tenth of the size, or at
    // most 513 vertices. The finding starts with the class number and names the part if the fault
    // lies outside the record.
    const struct {
        ObjectClass kind;
        void (*damage)(OP record);
        const char* finding;
    } cases[] = {
        {ObjectClass::Rectangle, [](OP r) { scriptedOf(r).id += 7; }, "class 8: kind 6; "},
        {ObjectClass::Rectangle, [](OP r) { scriptedOf(r).name = 999; }, "class 8: kind 1; "},
        {ObjectClass::Rectangle,
         [](OP r) {
             graphicOf(r).bounds = RECT16{5, 0, 4, 0};
         },
         "class 8: kind 6; "},
        {ObjectClass::Rectangle, [](OP r) { must(GraphicRareEnsure(r))->version = 3; },
         "class 8: kind 6 in GOBJRARE; "},
        {ObjectClass::Rectangle, [](OP r) { must(GraphicRareEnsure(r))->dragImageId = 101; },
         "class 8: kind 4 in GOBJRARE; "},
        {ObjectClass::Ellipse, [](OP r) { static_cast<BoxRecord*>(r)->pen.style = 10; }, "class 12: kind 6; "},
        {ObjectClass::RoundedRectangle, [](OP r) { static_cast<RoundedRecord*>(r)->cornerHeight += 1; },
         "class 13: kind 6; "},
        {ObjectClass::Line, [](OP r) { static_cast<LineRecord*>(r)->direction = 3; }, "class 14: kind 6; "},
        {ObjectClass::Polygon, [](OP r) { static_cast<PolygonRecord*>(r)->vertices.count = 600; },
         "class 15: kind 1; "},
        {ObjectClass::Arc, [](OP r) { static_cast<ArcRecord*>(r)->direction = 8; }, "class 17: kind 6; "},
        {ObjectClass::Pie, [](OP r) { static_cast<PieRecord*>(r)->brush.pattern = 129; }, "class 18: kind 6; "},
        {ObjectClass::Curve,
         [](OP r) {
             static_cast<PolylineRecord*>(r)->ends = {1, {11, 1}, {}};
         },
         "class 20: kind 6 in LINENDINFO; "},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        ShapeBook book;
        const OP record = CdbObjectOfVALUEex(*book.sample(c.kind));
        // Copies all that is stored from the record on, not just its fixed part, so that
        // everything the damage touched can be put back.
        std::vector<char> before(static_cast<char*>(record), static_cast<char*>(record) + storedBytesFrom(record));
        c.damage(record);
        TestWalker walker(book.file());
        CHECK(!walker.walk(handleOfRecord(record), WalkMode::Check));
        // Comparing the whole text also proves that one fault gives one finding.
        CHECK(walker.findings == c.finding);
        std::ranges::copy(before, static_cast<char*>(record));
    }
}

TEST_CASE("whichever byte of a shape or button is damaged, it can be checked, measured and drawn")
{
    ShapeBook book;
    OBJATTRS attributes = book.plainAttributes();
    // Line ends and a caption are switched on so that the code drawing them is reached as well.
    attributes.lineEnds[1] |= LINEEND_SOLID_HEAD;
    attributes.caption = "&Go";
    const OwnedDrawCtx ctx(NewDrawCtx());
    DRAWPASS pass{.ctx = ctx.get()};
    std::vector<ObjectClass> kinds = shapeClasses;
    kinds.push_back(ObjectClass::Button);

    for (const ObjectClass kind : kinds) {
        const OP record = CdbObjectOfVALUEex(*book.sample(kind, attributes));
        // Goes over the fixed part of the record, each byte with the smallest, the largest and the
        // two values round the sign bit.
        for (uint8_t& byte : std::span(static_cast<uint8_t*>(record), ClassRowOfObject(record).constants.instanceSize))
            for (const uint8_t value : {0x00, 0x7F, 0x80, 0xFF}) {
                // Holds for one round, so that just one byte is wrong at a time.
                const Replaced<uint8_t> damaged(byte, value);
                // The answers of the check and of the requests below don't matter, as they depend
                // on the byte; they only have to return. Drawing alone must also succeed.
                TestWalker(book.file()).walk(handleOfRecord(record), WalkMode::Check);
                char name[8];
                RESREF resource;
                (void)getProperty(record, Property::Name, name, sizeof name);
                (void)getProperty(record, Property::SharedScript, &resource);
                (void)getProperty(record, Property::Layer);
                (void)sendMessage(record, StoreMessage::HitVertexHandle, packPoint(0, 0));
                CHECK(sendMessage(record, StoreMessage::Draw, &pass));
            }
    }
}
