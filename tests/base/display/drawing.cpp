/*
 * Draws pages of shapes, patterns, pictures and backdrops in a window and compares the pixels with
 * stored pictures, with their own magnification or with what reaches the screen. The helpers first
 * fill a book with objects laid out on a grid of cells, and a window then shows the page. The
 * exact pixels of a window have hard edges, while the screen shows smoothed ones, so the two are
 * read separately and compared by different rules. Zoom and scroll are plain fields of the window,
 * and a change to them shows once the window is uncovered.
 */
#include "tests/base/display/window.h"

#include "base/display/geometry.h"
#include "base/display/inner/backdrop.h"
#include "base/model/requests.h"
#include "tests/base/pictures.h"
#include "tests/base/resources.h"
#include "tests/platform/picture.h"

#include <QPainter>

#include <set>

namespace {

// The cell size is in pixels, while objects are placed in twips, so cellAt converts.
constexpr int cell = 44, columns = 16;

// The inset is in pixels and applies to all four sides. Column 1 with the usual inset of 6 reaches
// from pixel 50 to pixel 82, and an inset of 16 leaves a square of 12 in the middle.
RECT cellAt(int column, int row, int inset = 6)
{
    const int left = column * cell + inset, top = row * cell + inset, side = cell - 2 * inset;
    return {left * twipsPerPixel, top * twipsPerPixel, (left + side) * twipsPerPixel, (top + side) * twipsPerPixel};
}

OBJATTRS colourful()
{
    OBJATTRS attributes = TestBook::plainAttributes();
    attributes.strokeColor = RGB(0, 40, 160);
    attributes.fillColor = RGB(255, 200, 60);
    attributes.vertexCount = 5;
    return attributes;
}

// A row for each shape: its line styles, then transparent, hollow, patterned and in the stroke colour over a bar.
void addShapes(const TestBook& book)
{
    const auto rows = int(std::size(shapeClasses));
    // The bars come first so that the shapes lie over them. They show what can be seen through the
    // transparent, hollow and patterned columns.
    for (int column = 9; column < 13; column++)
        (void)newBox(book, {cellAt(column, 0, 16).left, 0, cellAt(column, 0, 16).right, cellAt(0, rows - 1).bottom},
                     RGB(90, 220, 255));
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < 13; column++) {
            OBJATTRS attributes = colourful();
            // Columns 0 to 8 go through the line styles from PEN_NONE on. The columns after them
            // share one pen and differ in their filling.
            attributes.lineStyle = uint16_t(column < 9 ? PEN_NONE + column : PEN_THIN + 1);
            attributes.transparent = column == 9;
            constexpr uint16_t patterns[] = {PATTERN_NONE, 48, PATTERN_SOLID_STROKE};
            // Column 9 keeps the solid filling and is made transparent, and columns 10 to 12 take
            // the three patterns in turn.
            attributes.pattern = column > 9 ? patterns[column - 10] : uint16_t(PATTERN_SOLID_FILL);
            (void)newShape(book, shapeClasses[row], cellAt(column, row), attributes);
        }
    }
}

// Each kind on each class that has them, larger from one to the next.
void addLineEnds(const TestBook& book, int firstRow)
{
    // Each shape takes two cells across and two down, so six fit in a row of twelve. At 14 cells
    // taken, the next shape is at column 2, two rows further down.
    int cellsTaken = 0;
    for (const ObjectClass shape : {ObjectClass::Line, ObjectClass::Arc, ObjectClass::AngledLine, ObjectClass::Curve}) {
        for (int kind = LINEEND_FILLED_HEAD; kind <= LINEEND_SOLID_TAIL; kind++, cellsTaken += 2) {
            OBJATTRS attributes = colourful();
            // The low byte is the kind and the high byte the size, so the two ends of a line
            // differ in size.
            attributes.lineEnds[0] = MAKEWORD(kind, 15);
            attributes.lineEnds[1] = MAKEWORD(kind, 25);
            // A box of 48 pixels that starts 20 pixels into its 88 leaves 20 on every side for the
            // line ends, which may reach beyond the bounds.
            const RECT first = cellAt(cellsTaken % 12, firstRow + 2 * (cellsTaken / 12), 20);
            (void)newShape(book, shape,
                           {first.left, first.top, first.left + 48 * twipsPerPixel, first.top + 48 * twipsPerPixel},
                           attributes);
        }
    }
}

void addPatterns(const TestBook& book, int firstColumn)
{
    constexpr int side = 22 * twipsPerPixel, perRow = 5;
    for (int i = 0; i < PATTERN_LAST_STOCK; i++) {
        OBJATTRS attributes = colourful();
        attributes.pattern = uint16_t(i + 1);
        // Five to a row with a gap of 30 twips. The pattern at i = 7 is number 8 and goes to the
        // third place of the second row.
        const int left = cellAt(firstColumn, 0).left + i % perRow * (side + 30), top = 90 + i / perRow * (side + 30);
        (void)book.newObject(ObjectClass::Rectangle, {left, top, left + side, top + side}, attributes);
    }
}

// Each over a bar: bitmaps of every depth, then framed, keyed, transparent and cut; metafiles; stages; a scaled group.
void addPictures(const TestBook& book)
{
    for (const int row : {0, 1})
        (void)newBox(book, {0, cellAt(0, row, 18).top, cellAt(9, 0).right, cellAt(0, row, 18).bottom},
                     RGB(90, 220, 255));
    // These objects get their place after they are made. The object is returned so that a property
    // can be set on it in the same statement.
    const auto placed = [&](Reference object, const RECT& bounds) {
        setBounds(book, *object, bounds);
        return object;
    };
    // Spans from the first cell to the last with the inset on the outside only: four cells across
    // are 4 * 44 - 12 = 164 pixels wide.
    const auto cells = [](int column, int row, int across, int down) {
        const RECT first = cellAt(column, row), last = cellAt(column + across - 1, row + down - 1);
        return RECT{first.left, first.top, last.right, last.bottom};
    };
    int column = 0;
    for (const int bitCount : {1, 4, 8, 24, 32})
        book.set(*placed(newPaintObject(book, bitCount, 33), cellAt(column++, 0)), Property::LineStyle, PEN_NONE);
    book.set(*placed(newPaintObject(book, 8, 33), cellAt(5, 0)), Property::LineStyle, PEN_THIN + 1);
    const Reference keyed = placed(newPaintObject(book, 8, 33), cellAt(6, 0));
    // The key is the fill colour of the object, so both properties are needed for it to work.
    book.set(*keyed, Property::FillColor, testKey);
    book.set(*keyed, Property::UseChromakey, true);
    book.set(*placed(newPaintObject(book, 8, 33), cellAt(7, 0)), Property::Transparent, true);
    placed(newPaintObject(book, 24, 60), cellAt(8, 0));

    placed(newPicture(book), cells(0, 1, 4, 2));
    TestMetafile stretched;
    stretched.add(MetaFunction::StretchPicture, {0x20, 0xCC, 0, 16, 16, 0, 0, 100, 200, 0, 0}, testDib(4, 16));
    placed(newPicture(book, stretched), cells(4, 1, 2, 1));
    (void)book.newObject(ObjectClass::Stage, cells(6, 1, 2, 2));
    const Reference stage = book.newObject(ObjectClass::Stage, cells(8, 1, 1, 1), colourful());
    for (const Property property : {Property::Outline, Property::RoundedCorners})
        book.set(*stage, property, true);
    book.set(*stage, Property::OuterBevelWidth, 60);

    const Reference members[] = {newPicture(book),
                                 newShape(book, ObjectClass::Ellipse, {1500, 0, 2250, 750}, colourful())};
    const uint32_t ids[] = {uint32_t(book.get(*members[0], Property::IdNumber)),
                            uint32_t(book.get(*members[1], Property::IdNumber))};
    const IdList list{ids};
    book.send(*book.shownPage(), StoreMessage::GroupByIds, 2, &list);
    // The group is reached as the parent of one of its members, so this has to come after the
    // grouping. Its new bounds then scale both members.
    placed(must(askReference(CdbParentVALUE, *members[0])), cells(4, 2, 2, 1));
}

QImage imageOf(const PageWindow& window)
{
    const TestPicture picture = window.pixels();
    const auto* bits = reinterpret_cast<const uchar*>(picture.pixels.data());
    // The image is built over the pixels of a local picture, so it must be copied before that
    // picture goes at the end of the function.
    return QImage(bits, picture.width, picture.height, QImage::Format_RGB32).copy();
}

// The page, which the window shows from its corner at zoom 1, piece by piece at zoom 4.
void checkAllOfItMagnified(PageWindow& window, SIZE page)
{
    // Taken before the zoom changes, because it is the standard for all pieces.
    const QImage plain = imageOf(window);
    // At zoom 4 the window holds a quarter of its width and height. A window of 704 by 792 shows
    // pieces of 176 by 198, sixteen for a page of the same size.
    const QSize piece = plain.size() / 4;
    window.zoom = 4;
    for (int y = 0; y < page.cy; y += piece.height()) {
        for (int x = 0; x < page.cx; x += piece.width()) {
            CAPTURE(x);
            CAPTURE(y);
            // Counted in pixels of the page at zoom 1, like the pieces. The zoom stays at 4 after
            // the last piece, and the callers rely on that for their magnified picture.
            window.scroll = {x, y};
            window.uncover();
            // The last pieces may reach past the page, and only what lies on it is compared.
            // Scaling without smoothing turns each pixel into a block of 4 by 4, which the drawing
            // must match exactly.
            const QRect shown = QRect(QPoint(x, y), piece) & QRect(0, 0, page.cx, page.cy);
            CHECK(imageOf(window).copy({{}, shown.size() * 4}) == plain.copy(shown).scaled(shown.size() * 4));
        }
    }
}

bool showsPicture(const PageWindow& window, const char* name) { return looksLike(imageOf(window), name); }

}

TEST_CASE("a page with every shape, line style, pattern and line end looks as it did")
{
    constexpr SIZE page{columns * cell, 18 * cell};
    TestBook book;
    book.set(*book.book(), Property::Size, page.cx * twipsPerPixel, page.cy * twipsPerPixel);
    book.set(*book.background(), Property::FillColor, RGB(245, 245, 235));
    addShapes(book);
    addLineEnds(book, 10);
    addPatterns(book, 13);
    // What is drawn has been saved and read back, so a setting that gets lost in the file would
    // show in the picture.
    book.reopen();

    PageWindow window(book, page, ImageModel::TwoImages);
    CHECK(showsPicture(window, "shapes"));
    checkAllOfItMagnified(window, page);
    window.scroll = {10 * cell, 8 * cell};
    window.uncover();
    CHECK(showsPicture(window, "shapes-magnified"));
}

// Each zigzag is hard in its own way: many lines, very long ones, or a pen far wider than its
// steps. The screen must show smoothed edges for all of them.
TEST_CASE("people see shapes with smooth edges, however much of them there is to work out")
{
    constexpr SIZE size{1000, 800};
    const struct {
        std::string_view name;
        int points, height, pen;
    } cases[] = {
        {"a chart", 30, 200, 1},
        {"hundreds of lines from top to bottom", 300, size.cy, 1},
        {"a few lines from far above to far below", 28, 60000, 1},
        {"a pen much wider than its steps", 2000, 1, 400},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        // The points run from a third of the width to about two thirds, and alternate above and
        // below the middle. With 30 points and a height of 200, x goes from 333 to 655 and y
        // switches between 300 and 500.
        std::vector<POINT> zigzag;
        for (int i = 0; i < c.points; i++)
            zigzag.push_back({(i + c.points) * size.cx / c.points / 3, (size.cy + (i % 2 ? c.height : -c.height)) / 2});
        const HWND window =
            CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 0, 0, size.cx, size.cy, 0, 0, 0, nullptr);
        const HDC context = GetDC(window);
        const HPEN pen = CreatePen(PS_SOLID, c.pen, RGB(0, 0, 0));
        SelectObject(context, pen);
        CHECK(Polyline(context, zigzag.data(), c.points));
        ReleaseDC(window, context);

        const TestPicture drawn = TestPixels(window), shown = TestScreenPixels(window);
        const std::set exact(drawn.pixels.begin(), drawn.pixels.end()), seen(shown.pixels.begin(), shown.pixels.end());
        // The exact pixels have hard edges, so blended ones show as additional colours on the
        // screen.
        CHECK(seen.size() > exact.size());
        DestroyWindow(window);
        // The pen was still selected in the context when it was released, so it is deleted last.
        DeleteObject(pen);
    }
}

TEST_CASE("the smooth edges of transparent shapes have no colours of their own")
{
    TestBook book;
    // Green is half of blue and red half of green, and a mixture with black keeps that: 25, 50,
    // 100 still fits. The fill colours of the rings don't, since white or cyan gives 2 * 255 - 255
    // = 255, so a trace of them in an edge is noticed.
    book.set(*book.background(), Property::FillColor, RGB(50, 100, 200));
    OBJATTRS ring = TestBook::plainAttributes();
    ring.lineStyle = PEN_THIN + 2;
    ring.fillColor = RGB(255, 255, 255);
    ring.transparent = true;
    (void)newShape(book, ObjectClass::Ellipse, {150, 150, 1200, 1200}, ring);
    ring.fillColor = RGB(0, 255, 255);
    (void)newShape(book, ObjectClass::Ellipse, {1350, 150, 2400, 1200}, ring);
    const PageWindow window(book, {180, 100}, ImageModel::TwoImages);
    int between = 0, strange = 0;
    for (const uint32_t pixel : window.onScreen().pixels) {
        const int red = pixel >> 16 & 0xFF, green = pixel >> 8 & 0xFF, blue = pixel & 0xFF;
        strange += std::abs(2 * green - blue) > 2 || red > green / 2 + 1;
        // Counts pixels between black and the full background. Without any, there would have been
        // no smooth edges to judge.
        between += blue > 0 && blue < 200;
    }
    CHECK(strange == 0);
    CHECK(between > 0);
}

TEST_CASE("people see every shape, line style and line end in its full size")
{
    constexpr SIZE page{13 * cell, 18 * cell};
    TestBook book;
    book.set(*book.book(), Property::Size, page.cx * twipsPerPixel, page.cy * twipsPerPixel);
    addShapes(book);
    addLineEnds(book, 10);
    // Smaller than their pens, which fill them and no more.
    OBJATTRS thick = colourful();
    // The ellipse is 12 pixels across, and the rectangle below is one pixel high.
    thick.lineStyle = PEN_THIN + 5;
    (void)newShape(book, ObjectClass::Ellipse, cellAt(12, 17, 16), thick);
    RECT flat = cellAt(12, 16);
    flat.bottom = flat.top + twipsPerPixel;
    (void)newShape(book, ObjectClass::RoundedRectangle, flat, thick);
    const PageWindow window(book, page, ImageModel::TwoImages);
    const TestPicture exact = window.pixels(), shown = window.onScreen();
    // How many screen pixels there are to one exact pixel, in each direction.
    const int scale = shown.width / exact.width;
    // Only near edges may they differ.
    constexpr int near = 2, side = 2 * near + 1;
    // Looks through the 5 by 5 pixels around the point for another colour. For example, i = 7 is
    // the pixel straight above it.
    const auto isAtEdge = [&](int x, int y) {
        for (int i = 0; i < side * side; i++)
            if (exact.at(x - near + i % side, y - near + i / side) != exact.at(x, y))
                return true;
        return false;
    };
    int differing = 0;
    // The border of two pixels is left out so that the neighbours looked at stay inside the
    // picture.
    for (int y = near; y < exact.height - near; y++)
        for (int x = near; x < exact.width - near; x++)
            for (int i = 0; i < scale * scale && !isAtEdge(x, y); i++)
                differing += shown.at(x * scale + i % scale, y * scale + i / scale) != exact.at(x, y);
    // Away from edges, each of the scale * scale screen pixels must have the colour of its exact
    // pixel. A shape drawn too small or too large would change more than the narrow band at its
    // edge.
    CHECK(differing == 0);
}

TEST_CASE("a page with every kind of picture, stages and a group looks as it did")
{
    constexpr SIZE page{10 * cell, 3 * cell};
    TestBook book;
    book.set(*book.book(), Property::Size, page.cx * twipsPerPixel, page.cy * twipsPerPixel);
    book.set(*book.background(), Property::FillColor, RGB(245, 245, 235));
    addPictures(book);
    book.reopen();

    // The window is larger than the page, so just the page is cut out for the comparison. A
    // quarter of 880 by 528 is 220 by 132, so two pieces cover the page at zoom 4.
    PageWindow window(book, {page.cx * 2, page.cy * 4}, ImageModel::TwoImages);
    CHECK(looksLike(imageOf(window).copy(0, 0, page.cx, page.cy), "pictures"));
    checkAllOfItMagnified(window, page);
    // Still at zoom 4, this shows the right half of the page.
    window.scroll = {5 * cell, 0};
    window.uncover();
    CHECK(showsPicture(window, "pictures-magnified"));
}

TEST_CASE("every style of backdrop looks as it did")
{
    // The styles are numbered from 1, so the number of the last one is also their count.
    constexpr int side = 100, styles = int(BackdropStyle::CheckeredFour);
    ResourceBook book;
    book.set(*book.book(), Property::Size, side * twipsPerPixel, side * twipsPerPixel);
    book.set(*book.background(), Property::FillColor, RGB(245, 245, 235));
    const RESREF bitmap = must(book.add(ResourceType::Bitmap, must(makeBitmapData(must(readDib(testDib(8, 22))), {}))));
    // The bitmap is set once, and the loop below changes just the style with which it is laid out.
    book.set(*book.background(), Property::Backdrop, 0, &bitmap);

    // Side by side, and under each its corner magnified.
    PageWindow window(book, {side, side}, ImageModel::TwoImages);
    // Each style has a column of 104 pixels, its page of 100 and a gap of 4. Style 3 starts at
    // 208, and the magnified row begins at 104 from the top.
    QImage all(styles * (side + 4), 2 * (side + 4), QImage::Format_RGB32);
    // A new image has undefined contents, and the gaps are not painted later, so without this the
    // comparison could change from run to run.
    all.fill(0);
    for (const int zoom : {1, 4}) {
        window.zoom = zoom;
        for (int style = 1; style <= styles; style++) {
            book.set(*book.background(), Property::BackdropStyle, style);
            window.uncover();
            QPainter(&all).drawImage((style - 1) * (side + 4), zoom == 1 ? 0 : side + 4, imageOf(window));
        }
    }
    CHECK(looksLike(all, "backdrops"));
}
