#include "tests/base/display/window.h"

#include "base/display/geometry.h"
#include "tests/platform/picture.h"

namespace {

constexpr int cell = 44, columns = 16;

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
    for (int column = 9; column < 13; column++)
        (void)newBox(book, {cellAt(column, 0, 16).left, 0, cellAt(column, 0, 16).right, cellAt(0, rows - 1).bottom},
                     RGB(90, 220, 255));
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < 13; column++) {
            OBJATTRS attributes = colourful();
            attributes.lineStyle = uint16_t(column < 9 ? PEN_NONE + column : PEN_THIN + 1);
            attributes.transparent = column == 9;
            constexpr uint16_t patterns[] = {PATTERN_NONE, 48, PATTERN_SOLID_STROKE};
            attributes.pattern = column > 9 ? patterns[column - 10] : uint16_t(PATTERN_SOLID_FILL);
            (void)newShape(book, shapeClasses[row], cellAt(column, row), attributes);
        }
    }
}

// Each kind on each class that has them, larger from one to the next.
void addLineEnds(const TestBook& book, int firstRow)
{
    int cellsTaken = 0;
    for (const ObjectClass shape : {ObjectClass::Line, ObjectClass::Arc, ObjectClass::AngledLine, ObjectClass::Curve}) {
        for (int kind = LINEEND_FILLED_HEAD; kind <= LINEEND_SOLID_TAIL; kind++, cellsTaken += 2) {
            OBJATTRS attributes = colourful();
            attributes.lineEnds[0] = MAKEWORD(kind, 15);
            attributes.lineEnds[1] = MAKEWORD(kind, 25);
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
        const int left = cellAt(firstColumn, 0).left + i % perRow * (side + 30), top = 90 + i / perRow * (side + 30);
        (void)book.newObject(ObjectClass::Rectangle, {left, top, left + side, top + side}, attributes);
    }
}

bool showsPicture(const PageWindow& window, const char* name)
{
    const TestPicture picture = window.pixels();
    const auto* bits = reinterpret_cast<const uchar*>(picture.pixels.data());
    return looksLike(QImage(bits, picture.width, picture.height, QImage::Format_RGB32), name);
}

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
    book.reopen();

    PageWindow window(book, page, ImageModel::TwoImages);
    CHECK(showsPicture(window, "shapes"));
    window.zoom = 4;
    window.scroll = {10 * cell, 8 * cell};
    window.uncover();
    CHECK(showsPicture(window, "shapes-magnified"));
}
