// Where the lines of a text break, and where their characters lie.

#include "tests/base/text/fieldbook.h"

#include "base/model/undo.h"

namespace {

constexpr int noWrap = 1903, singleLine = 1904;
// Ten cells take 1200 of the 1245 units between the text's edges, so an eleventh character no
// longer fits.
constexpr int cell = FieldBook::characterWidth;

}

TEST_CASE("lines break behind blanks, hyphens and line ends, and in a word only when they must")
{
    const struct {
        const char* text;
        // A lone line feed ends a line but not its paragraph, as in "a\r\nb\nc\n". Without
        // wrapping, the rest of a long paragraph belongs to no line: the first ends at 10 and the
        // next starts at 20. A first indent of 4 cells leaves room for six characters, so only
        // "one " stays on the first line. Where not even one cell fits, a line still takes one
        // character.
        const char* lines;
        // Rows that name no property just set this one to 0.
        Property property = Property::Baselines;
        int value = 0;
    } cases[] = {
        {"", "0-0P"},
        {"one two three", "0-8 8-13P"},
        {"ab cdefghi", "0-10P"},
        {"ab cdefghi j", "0-3 3-12P"},  // its blank doesn't fit
        {"a well-known", "0-7 7-12P"},
        {"a\r\nb\nc\n", "0-3P 3-5 5-7 7-7P"},
        {"0123456789\r\nx", "0-12P 12-13P"},
        {"a 0123456789012 b", "0-2 2-12W 12-17P"},
        {"a\tb\tcde", "0-4T 4-7P"},
        {"one two three four\r\nfive\r\n", "0-10WP 20-26WP 26-26P", Property::FieldType, noWrap},
        {"one two three", "0-10WP", Property::FieldType, singleLine},
        {"one two three\r\nab cd ef", "0-4 4-15P 15-21 21-23P", Property::FirstIndent, 4 * cell},
        {"ab\r\nc", "0-1WN 1-4WNP 4-5WNP", Property::RightIndent, 10 * cell},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        const FieldBook book(c.text);
        book.set(*book.field, c.property, c.value);
        CurrentText text = book.current();
        CHECK(describeLines(text) == c.lines);
    }
}

TEST_CASE("alignment and tabs put characters in their places")
{
    const struct {
        const char* text;
        TextAlignment alignment;
        // The x counts from the left edge of the text. Blanks at a line's end don't count for
        // alignment, so in the first row position 2 lies at the right edge. In "a b cd " six cells
        // leave 525 units, which two blanks share, so "b" moves from 240 to 502. With tab type 1
        // the point stands at the stop, 480. The five digits of 12345.6 need 600, so they start
        // right behind the tab instead.
        int tabType, position, x;
    } cases[] = {
        {"ab  \r\nc", ALIGN_RIGHT, 0, 2, 1245},
        {"ab", ALIGN_CENTER, 0, 0, (1245 - 2 * cell) / 2},
        {"a b cd efghij", ALIGN_JUSTIFIED, 0, 6, 1245},
        {"a b cd efghij", ALIGN_JUSTIFIED, 0, 2, 2 * cell + (1245 - 6 * cell) / 2},
        {"abcdefg hijkl", ALIGN_JUSTIFIED, 0, 7, 7 * cell},  // nothing to stretch
        {"a b\ncd", ALIGN_JUSTIFIED, 0, 2, 2 * cell},
        {"abcd\te", ALIGN_LEFT, 0, 5, 8 * cell},
        {"a\tb", ALIGN_RIGHT, 0, 1, 1245 - 3 * cell},
        {"\t12.5", ALIGN_LEFT, 1, 3, 4 * cell},
        {"\t12345.6", ALIGN_LEFT, 1, 1, 15},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        const FieldBook book(c.text);
        book.set(*book.field, Property::TextAlignment, int(c.alignment));
        book.set(*book.field, Property::TabType, c.tabType);
        CurrentText text = book.current();
        CHECK(text.xOfChar(0, c.position) - FieldBook::left == c.x);
        // The way back from that x must lead to the same character.
        CHECK(text.charFromX(0, FieldBook::left + c.x).position == c.position);
    }
}

TEST_CASE("a text in three fonts is laid out the same after reopening, and a second undo brings its edit back")
{
    FieldBook book("Big bold\tend\r\nlone\nunbreakablewords");
    book.format(0, 3, FieldBook::typewriter(20));
    // The run was asked to end at 13 but ends at 14, behind the LF, so a line end is never split
    // between two fonts.
    book.format(4, 13, FieldBook::typewriter(13, FDESC::Bold));  // to between CR and LF
    const auto lines = [&] {
        CurrentText text = book.current();
        CHECK(text.line(0).height() > text.line(1).height());
        CHECK(text.line(1).height() == FieldBook::lineHeight);
        return describeLines(text) + " runs " + std::to_string(text.runCount()) + " to "
            + std::to_string(text.runEnd(2));
    };
    const std::string before = "0-4 4-9T 9-14P 14-19 19-29W 29-35P runs 4 to 14";
    // The two characters go in at 6, so every bound behind that is 2 higher than before, the run's
    // end included.
    const std::string edited = "0-4 4-11T 11-16P 16-21 21-31W 31-37P runs 4 to 16";
    CHECK(lines() == before);
    book.select(6, 6);
    book.type("oo");
    CHECK(lines() == edited);

    // The first undo takes back both typed characters at once, and the second undoes the first.
    for (const std::string& expected : {before, edited}) {
        must(ask(CdbSendUndo, book.instance, UndoCommand::Undo));
        CHECK(lines() == expected);
    }
    book.reopen();
    CHECK(book.text() == "Big booold\tend\r\nlone\nunbreakablewords");
    CHECK(lines() == edited);
}

TEST_CASE("the longest text has 32001 lines, and takes no more")
{
    // Each line feed ends a line and an empty line follows the last, so there is one line more
    // than there are characters.
    const FieldBook book(std::string(longestText, '\n'));
    CurrentText text = book.current();
    CHECK(text.lineCount() == 32001);
    CHECK(text.insertFormatted("x", 5, {.color = 255}) == Status::TextTooLong);
    CHECK(text.textLength() == longestText);
    // The refused insert must not leave a format run behind either.
    CHECK_FALSE(text.hasRuns());
}

TEST_CASE("damaged fields that all have the same long text have no more lines than their page has bytes")
{
    const FieldBook book(std::string(longestText, '\n'));
    int lines = book.current().lineCount();
    std::vector<Reference> others;
    for (int i = 0; i < 9; i++) {
        others.push_back(book.newObject(ObjectClass::Field, {0, 0, 1500, 1500}));
        FieldRecord& other = fieldOf(CdbObjectOfVALUE(*others.back()));
        // All ten fields now share one text, which laid out in full would make 320010 lines.
        other.text = fieldOf(book.record()).text;
        // Makes the field lay out its text anew instead of relying on the lines it has.
        other.layoutStale = true;
        lines += CurrentText(&other, WithLayout::Yes).lineCount();
        // Let go again at once, so that the text has a single owner when the fields are freed.
        other.text = 0;
    }
    CHECK(lines < 0x11000);
}
