// A field's text in the cell of a report. The paper is a bitmap with the screen's resolution.

#include "base/display/fontcache.h"
#include "base/text/inner/lines.h"
#include "base/text/reportcell.h"
#include "common/guards.h"
#include "tests/base/text/fieldbook.h"

namespace {

// The size of one character in page units, so that cells can be measured in letters and lines.
constexpr int column = FieldBook::characterWidth, row = FieldBook::lineHeight;

// A sheet in memory together with the printer's font cache, which exists as long as the Paper
// does. It keeps a reference to the book, which has to outlive it.
struct Paper {
    static constexpr int side = 200;

    explicit Paper(const FieldBook& printed) : book(printed)
    {
        SelectObject(device, sheet);
        REQUIRE(CreatePrinterFontCache(screen));
    }
    // The fonts are freed while the screen device is still held, the memory device goes before the
    // bitmap selected into it, and the screen is released last.
    ~Paper()
    {
        FreePrinterFonts(screen);
        DeleteDC(device);
        DeleteObject(sheet);
        ReleaseDC(0, screen);
    }

    // The cell is passed by address, so the field can write back the next line and the bounds that
    // the tests read.
    ARG send(StoreMessage message, ReportCell& cell) const { return book.send(*book.field, message, &cell, device); }

    // On a fresh sheet. Answers what it has covered with ink, in pixels.
    RECT print(ReportCell& cell) const
    {
        // 15 times the side covers the sheet whether the device counts in page units or in pixels,
        // where the excess is clipped.
        PatBlt(device, 0, 0, side * 15, side * 15, WHITENESS);
        cell.device = device;
        // The text must have been laid out with FieldPrintLayout before, otherwise drawing is
        // refused.
        REQUIRE(send(StoreMessage::FieldPrintDraw, cell));
        // The pixels are read in device coordinates. The mapping is put back afterwards, since the
        // same device may print the next sheet.
        const int level = SaveDC(device);
        SetMapMode(device, MM_TEXT);
        RECT ink;
        for (int y = 0; y < side; y++)
            for (int x = 0; x < side; x++)
                if (const RECT pixel{x, y, x + 1, y + 1}; GetPixel(device, x, y) != 0xFFFFFF)
                    UnionRect(&ink, &ink, &pixel);
        RestoreDC(device, level);
        return ink;
    }

    const FieldBook& book;
    // The order of these members counts: the device and the bitmap are both made from the screen's
    // device.
    const HDC screen = GetDC(0), device = CreateCompatibleDC(screen);
    const HBITMAP sheet = CreateCompatibleBitmap(screen, side, side);
};

// Both rectangles start out the same. A reduced preview later changes only where the cell is
// drawn.
ReportCell cellOf(RECT bounds)
{
    ReportCell cell;
    cell.bounds = cell.drawn = bounds;
    return cell;
}

}

TEST_CASE("a long text goes on from sheet to sheet, and the field stays as it is")
{
    const FieldBook book("M\r\nMM\r\nMMM\r\nMMMM\r\nMMMMMMMMMMMMMMM", 2);
    book.set(*book.field, Property::Scroll, 3);
    const auto looks = [&] {
        CurrentText text = book.current();
        return std::tuple(describeLines(text), text.textWidth(), text.topLine());
    };
    const auto before = looks();
    {
        const Paper paper(book);
        // Twenty columns let each of the five texts stand on one line. The height has room for two
        // whole lines, and the remaining 100 units are too few for a third.
        ReportCell cell = cellOf({0, 0, 20 * column, 2 * row + 100});
        // Without a layout there is nothing to draw.
        CHECK(!paper.send(StoreMessage::FieldPrintDraw, cell));
        CHECK(paper.send(StoreMessage::FieldPrintLayout, cell) == 5 * row);
        for (const auto& [letters, nextLine] : {std::pair(2, 2), {4, 4}, {15, ReportCell::allPrinted}}) {
            // A letter is 8 pixels wide but its ink ends a little before that, so the right edge
            // is rounded to whole letters. The three sheets hold lines of 1 and 2, of 3 and 4, and
            // of 15 letters.
            CHECK((paper.print(cell).right + 4) / 8 == letters);
            CHECK(cell.nextLine == nextLine);
        }
        // The cell's bounds have shrunk to what the last sheet needed, one line.
        CHECK(cell.bounds.bottom == row);

        cell = cellOf({0, 0, 20 * column, row / 2});
        // Half a line of height isn't enough, so nothing is drawn and the next line stays 0. With
        // forceLine the line is drawn cut off and counts as printed, so that a low cell can't hold
        // up the report for good.
        CHECK((paper.print(cell) == RECT() && cell.nextLine == 0));
        cell.forceLine = true;
        CHECK((paper.print(cell).bottom == PYTtoCYT(row / 2) && cell.nextLine == 1));
        paper.send(StoreMessage::FieldPrintEnd, cell);
    }
    // The layout for the cell was wider than the field's own, and none of it may remain: lines,
    // text width and scrolling are as before.
    CHECK(looks() == before);
}

TEST_CASE("one line keeps the field's width, and stands in the cell as it is aligned")
{
    const FieldBook book("MMMMMM MMMMMM");
    book.set(*book.field, Property::TextAlignment, int(ALIGN_RIGHT));
    const Paper paper(book);
    ReportCell cell = cellOf({0, 0, 20 * column, 5 * row});
    cell.oneLine = true;
    paper.send(StoreMessage::FieldPrintLayout, cell);
    const RECT ink = paper.print(cell);
    // The field is too narrow for both words, so the line has only the first one. Its six letters
    // stand at the right end of the 20 columns, from 14 to 20.
    CHECK(((ink.left + 4) / 8 == 14 && (ink.right + 4) / 8 == 20));
    // With oneLine the cell is finished after that line, although the text goes on.
    CHECK((cell.bounds.bottom == row && cell.nextLine == ReportCell::allPrinted));
}

TEST_CASE("a reduced preview has tall bars for capitals and low ones for other letters")
{
    // Both bars are 3 pixels wide and end at 55. The capital's begins at 51 and the small letter's
    // at 53.
    for (const auto& [letter, bar] : {std::pair("A", RECT{50, 51, 53, 55}), {"a", {50, 53, 53, 55}}}) {
        const FieldBook book(letter);
        const Paper paper(book);
        ReportCell cell = cellOf({0, 0, 3000, row});
        cell.toScreen = cell.reduced = true;
        paper.send(StoreMessage::FieldPrintLayout, cell);
        // The cell is laid out at 200 pixels of width and drawn in 100, at half its size. Only the
        // place of drawing changes, not the bounds.
        cell.drawn = {50, 50, 150, 57};
        CHECK(paper.print(cell) == bar);
    }
}

TEST_CASE("the page number stands for its text only on the page of header and footer")
{
    const FieldBook book("ab");
    book.select(1, 2);
    // Puts the character with code 3 in place of the selected "b".
    book.input(FocusCommand::FieldInsertItem, 3);
    book.send(*book.field, StoreMessage::SetPageNumberText, "1234", 4);
    CHECK(book.text() == "a\3");
    CHECK(book.selection() == std::pair(2, 2));
    CurrentText text = book.current();
    // On an ordinary page that character is as wide as a single letter, whatever the page number's
    // text is.
    CHECK(text.line(0).used == 2 * column);
    // For the rest of the test the field's layer has no object id, which makes it count as the
    // page of header and footer.
    const Replaced header(layerOf(text.holder()).id, Stored<uint32_t>(noObjectId));
    // The widths come from the layout, so it has to be repeated before the change can show: "a"
    // and "1234" are five columns.
    REQUIRE(text.layoutLines() == Status::Ok);
    CHECK(text.line(0).used == 5 * column);
}
