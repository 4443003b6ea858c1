// Selecting and scrolling with the mouse.

#include "tests/base/text/fieldbook.h"

#include "base/display/hit.h"
#include "base/model/engine.h"

using enum FocusCommand;

namespace {

constexpr int singleLine = 1904, singleSelect = 1905, multiSelect = 1906;

std::string numberedLines(int count)
{
    std::string all;
    for (int line = 0; line < count; line++)
        all += (line ? "\r\n" : "") + Format("line %03d", line);
    return all;
}

// Press and release at the same point, so that no drag is left open for the next input.
void click(const FieldBook& book, ARG point, ARG keys = 0)
{
    book.input(MouseDown, point, keys);
    book.input(MouseUp, point, keys);
}

}

TEST_CASE("clicks, drags and double clicks select what they point at")
{
    // Places are given in columns and rows of characters, which book.at() turns into points on the
    // page.
    struct Event {
        FocusCommand command;
        int column, row, keys = 0;
    };
    // The pair is where the selection began and where the caret is, so it can run backwards, as
    // {10, 1} does. Row 0 is "one two " from 0, row 1 "three" from 8, row 2 the empty line at 15,
    // and row 3 begins at 17. A word may contain an apostrophe but no full stop, hence {17, 22}.
    // When a drag by words turns back, its fixed end changes sides: from 4, the start of "two", to
    // 7, its end.
    const struct {
        const char* what;
        std::vector<Event> events;
        std::pair<int, int> selected;
    } cases[] = {
        {"right of a line", {{MouseDown, 9, 1}}, {13, 13}},
        {"below the text", {{MouseDown, 0, 8}}, {24, 24}},
        {"shift", {{MouseDown, 2, 1}, {MouseUp, 2, 1}, {MouseDown, 1, 0, MK_SHIFT}}, {10, 1}},
        {"a drag ends where the button goes up", {{MouseDown, 1, 0}, {MouseMove, 3, 0}, {MouseUp, 2, 1}}, {1, 10}},
        {"a move without a press", {{MouseDown, 1, 0}, {MouseUp, 1, 0}, {MouseMove, 5, 0}}, {1, 1}},
        {"a word", {{MouseDown, 2, 3}, {DoubleClick, 2, 3}}, {17, 22}},
        {"a blank", {{MouseDown, 3, 0}, {DoubleClick, 3, 0}}, {3, 4}},
        {"an empty line", {{MouseDown, 3, 2}, {DoubleClick, 3, 2}}, {15, 16}},
        {"words forwards", {{MouseDown, 5, 0}, {DoubleClick, 5, 0}, {MouseMove, 1, 1}}, {4, 13}},
        {"and backwards", {{MouseDown, 5, 0}, {DoubleClick, 5, 0}, {MouseMove, 1, 1}, {MouseMove, 1, 0}}, {7, 0}},
    };
    for (const auto& c : cases) {
        CAPTURE(c.what);
        // A new book for each case, so no press or selection is carried over.
        const FieldBook book("one two three\r\n\r\nl'\xE9t\xE9.x");
        for (const Event& event : c.events)
            book.input(event.command, book.at(event.column, event.row), event.keys);
        CHECK(book.selection() == c.selected);
    }
}

// The text wraps behind "one two ", so position 8 is both the end of the first row and the start
// of the second. The number alone can't tell where the caret is shown.
TEST_CASE("between two lines the caret shows where it was put")
{
    const FieldBook book("one two three");
    const TEXTSELSTATE& state = findInstance(book.instance)->text;
    click(book, book.at(9, 0));
    // Column 9 is to the right of the row's eight characters, so the caret stays at the end of
    // that row.
    CHECK((state.caret == 8 && state.caretPlace == POINT{book.left + 8 * book.characterWidth, book.top}));
    click(book, book.at(0, 1));
    CHECK((state.caret == 8 && state.caretPlace == POINT{book.left, book.top + book.lineHeight}));
    // The caret is 15 units wide, which is one pixel.
    CHECK((state.caretSize.cx == 15 && state.caretSize.cy == book.lineHeight));
}

TEST_CASE("a drag beyond the text scrolls at each tick, also sideways")
{
    const FieldBook book(numberedLines(20), 3);
    book.input(MouseDown, book.at(0, 0));
    // The low word of the answer says over which edge the pointer is. The caller hands it to each
    // MouseTick, which scrolls and answers the new top line in its high word.
    const ARG edge = LOWORD(book.input(MouseMove, book.at(2, 5)));
    CHECK(HIWORD(book.input(MouseTick, edge)) == 1);
    CHECK(HIWORD(book.input(MouseTick, edge)) == 2);
    // After two ticks the top line is 2 and the lowest of the three visible lines is 4. The
    // pointer is at column 2, so the selection ends at 4 * 10 + 2.
    CHECK(book.selection() == std::pair(0, 42));
    const ARG other = LOWORD(book.input(MouseMove, book.at(2, -1)));
    for (const int topLine : {1, 0, 0xFFFF})
        CHECK(HIWORD(book.input(MouseTick, other)) == topLine);
    book.input(MouseUp, book.at(2, -1));

    book.set(*book.field, Property::Text, "a text that is longer than its line");
    book.set(*book.field, Property::FieldType, singleLine);
    book.input(MouseDown, book.at(0, 0));
    const ARG right = LOWORD(book.input(MouseMove, book.at(20, 0)));
    // More ticks than are needed to reach the end. The surplus ones must leave the selection at
    // 35, the length of the text.
    for (int tick = 0; tick < 20; tick++)
        book.input(MouseTick, right);
    CHECK(book.selection() == std::pair(0, 35));
}

TEST_CASE("the scroll bar steps, pages and is dragged; a list ends with its last line at the bottom")
{
    for (const auto& [type, last] : {std::pair(1902, 99), std::pair(singleSelect, 90)}) {
        const FieldBook book(numberedLines(100));
        book.set(*book.field, Property::FieldType, type);
        book.set(*book.field, Property::BorderStyle, int(BORDER_SCROLLING));
        // Ten whole lines, and one pixel of border above and below.
        book.set(*book.field, Property::Size, 3000, 10 * book.lineHeight + 30);
        // A point on the bar, measured from the top of the field, which is at 300.
        const auto bar = [&](int y) { return packPoint(3200, 300 + y); };
        const int bottom = 10 * book.lineHeight;

        book.input(MouseDown, bar(bottom));
        book.input(MouseTick, 0);
        book.input(MouseMove, book.at(0, 0));
        book.input(MouseTick, 0);  // off the arrow
        book.input(MouseUp, book.at(0, 0));
        // The press on the lower arrow scrolls one line and the first tick another. The second
        // tick finds the pointer elsewhere and does nothing.
        CHECK(book.topLine() == 2);
        click(book, bar(1500));
        CHECK(book.topLine() == 12);
        click(book, bar(270));
        CHECK(book.topLine() == 3);

        book.input(MouseDown, bar(400));
        book.input(MouseMove, bar(5000));
        // While the bar is dragged the text stays where it is. Only the release scrolls it, and a
        // point far below the bar counts as its end.
        CHECK(book.topLine() == 3);
        book.input(MouseUp, bar(5000));
        CHECK(book.topLine() == last);
        click(book, bar(bottom));
        CHECK(book.topLine() == last);
        book.set(*book.field, Property::Scroll, 50);
        CHECK(book.topLine() == 50);
        // A negative value asks for the last possible top line.
        book.set(*book.field, Property::Scroll, -1);
        CHECK(book.topLine() == last);
        CurrentText text = book.current();
        // Pressing the scroll bar of a list must not choose a line.
        CHECK(text.firstSelectedLine() == -1);
    }
}

TEST_CASE("a click chooses one line of a list, or toggles one of several, and a new size keeps them")
{
    for (const auto& [type, chosen] : {std::pair(singleSelect, "..x."), std::pair(multiSelect, "x..x")}) {
        const FieldBook book(numberedLines(4));
        book.set(*book.field, Property::FieldType, type);
        // The second click on row 2 makes the difference: with one choice it chooses row 2 again,
        // with several it takes row 2 back and leaves 0 and 3.
        for (const int row : {0, 2, 3, 2})
            click(book, book.at(3, row));
        // A new size has the lines laid out again, and the marks, which are kept with the lines,
        // must survive that.
        book.set(*book.field, Property::Size, 3000, 3000);
        CurrentText text = book.current();
        std::string marks;
        for (int line = 0; line < 4; line++)
            marks += text.line(line).selected ? 'x' : '.';
        CHECK(marks == chosen);
        CHECK(book.selection() == std::pair(20, 30));
    }
}

TEST_CASE("a hotword is hit on its letters, and when it is disabled only by the author")
{
    const FieldBook book("one two\r\nthree");
    // Three characters from position 4, the word "two".
    const auto id = uint32_t(book.set(*book.field, Property::MakeHotword, MAKELONG(4, 3)));
    const auto hits = [&](int column, int row) {
        book.enter();
        HITINFO hit;
        const POINT16 point = unpackPoint(book.at(column, row));
        // Id and class are both compared, since a point beside the hotword may still hit the field
        // itself.
        return wwHitTestPoint(book.record(), point.x, point.y, &hit) && hit.objectId == id
            && hit.objectClass == ObjectClass::Hotword;
    };
    // Columns 4 to 6 are the hotword. The misses are the blank before it, the place behind it, the
    // line below and the space under the text.
    CHECK((hits(4, 0) && hits(6, 0) && !hits(3, 0) && !hits(7, 0) && !hits(4, 1) && !hits(4, 5)));
    book.set(*book.object(ObjectClass::Hotword, id), Property::Enabled, 0);
    CHECK_FALSE(hits(4, 0));
    must(ask(CdbDisplayState, book.instance, DISPLAY_SET | DISPLAY_AUTHOR_MODE, 0));
    CHECK(hits(4, 0));
}

TEST_CASE("each page keeps how far its record field is scrolled")
{
    const FieldBook book(numberedLines(30), 3, ObjectClass::RecordField);
    book.set(*book.field, Property::Scroll, 7);
    (void)book.addPage();
    for (const auto& [page, topLine, lines] : {std::tuple(1, 0, 1), std::tuple(0, 7, 30)}) {
        book.show(page);
        CurrentText text = book.current();
        CHECK((text.topLine() == topLine && text.lineCount() == lines));
    }
}
