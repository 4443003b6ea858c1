// The lines of a text, as far as they are up to date: where they lie, what is selected in a list, and which of them
// the views must paint again. Lengths are page units; x and y count from the page's corner.
//
// A layout always goes to the end of the text: a layer holds no more than 64 KB, whose lines are
// broken sooner than one of them is drawn, and the scroll bar needs their number. So a table that isn't
// stale has every line. A text that ends with a line feed has an empty last line.
#pragma once

#include "base/text/inner/storage.h"

#include <functional>
#include <vector>

namespace base {

struct ENVPACKET;
struct LINETABLE;

enum TextAlignment : uint8_t { ALIGN_LEFT, ALIGN_RIGHT, ALIGN_CENTER, ALIGN_JUSTIFIED };
enum FieldBorder : uint8_t {
    BORDER_RECTANGLE,
    BORDER_NONE,
    BORDER_SCROLLING,
    BORDER_SHADOWED,
    BORDER_RAISED,
    BORDER_INSET
};

struct TextLine {
    int first = 0;
    int end = 0;  // behind its line break; the next line's first, unless the rest of the paragraph is hidden
    int available = 0;
    int used = 0;  // with the blanks at its end
    int ascent = 0, descent = 0;
    bool hasTab = false;
    bool brokenInWord = false;
    bool endsParagraph = false;
    bool overhangs = false;
    bool tooNarrow = false;  // for its first character
    bool selected = false;   // in a list

    int height() const { return ascent + descent; }
};

struct CharPlace {
    int x, position;
};
enum class Boundary : bool { Nearest, Before };

// One pixel of the screen: the width of a border.
int borderUnit();
// From the record's bounds and border, as they are now.
RECT textRectOf(OP field);
// Of a combo box's button, in the look of the current book.
SIZE dropButtonSizeOf(OP field);

class TextLines : public StoredText {
public:
    using StoredText::StoredText;

    RECT textRect() const { return textRectOf(record_); }
    int textWidth() const { return textRect().right - textRect().left; }
    int textHeight() const { return textRect().bottom - textRect().top; }

    bool scrollsSideways() const { return record_->singleLine && record_->scrollsSideways; }
    // A line that is too long is cut off there. Combo boxes are without wrap too, but scroll.
    bool cutsLines() const { return record_->noWrap && !scrollsSideways(); }
    // A list, but not in a view of the author's: there lists are plain text.
    bool actsAsList() const;

    // Lines. Without a table there is one empty line, and any number outside the table reads like that one.

    int lineCount() const;
    TextLine line(int number) const;
    // Where the next one begins; after the last, the length of the text.
    int nextLineStart(int line) const;
    // Before its CR LF or LF.
    int lineTextEnd(int line) const;
    // A position between two lines belongs to the lower one.
    int lineOfChar(int position) const;
    // An empty line in the record's font and spacing.
    TextLine defaultLineMetrics() const;

    int lineIndent(int line) const;
    TextAlignment lineAlignment(int line) const;
    int lineFreeSpace(int line) const;
    int lineAlignOffset(int line) const;
    // Where its first character begins.
    int lineLeft(int line) const;
    // -1 above the top line, 0 behind the last.
    int lineTop(int line) const;
    // Of the lines [from, to).
    int linesHeight(int from, int to) const;
    // The first from the top line whose bottom lies below y; the number of lines when there is none.
    int lineAtY(int y) const;

    // In either order; cut to the text rectangle.
    RECT rangeRect(int from, int to) const;

    CharPlace charFromX(int line, int x, Boundary boundary = Boundary::Nearest) const;
    int xOfChar(int line, int position) const;
    // The boundary that far left of a position of a single line, also before its first visible character.
    int charLeftOf(int position, int distance) const;

    // Selected lines of lists. Lines count from 0.

    // These two damage nothing. No lines: all.
    void setLineSelected(int line, bool selected);
    void clearSelectedLines(std::span<const uint32_t> lines = {});
    // -1: none.
    int firstSelectedLine() const;
    // Of a list, also while its lines are stale: the next layout keeps them.
    std::vector<size_t> chosenLines();
    void chooseLines(std::span<const size_t> chosen);

    // Damage. A paint draws whatever lies in the damage of its view as the text is then, so it may be recorded in any
    // order, and DamageObject will always do.

    // Ends in either order. A last line behind the text reaches the bottom of the field.
    void damageLines(int firstLine, int lastLine) const;
    void damageChars(int from, int to) const;
    void damageSelection(int oldAnchor, int oldCaret, int newAnchor, int newCaret) const;
    // The highlight or the focus frame of a list went from one line to the other.
    void damageFocusLine(int oldLine, int newLine) const;
    // Only the top line has changed: the paint may move the pixels.
    void damageScrollLines() const;
    void damageScrollBar() const;
    // The text and the scroll bar.
    void damageAll() const;
    // With its border. The options are DamageOptions.
    void damageObject(unsigned options = 0) const;

    // Null while there is none.
    LINETABLE* lineTable() const;
    LINETABLE& ensureLineTable();

private:
    std::span<const TextLine> allLines() const;
    bool isScrolledSideways() const;
    int linesOffset() const;
    int trailingBlankWidth(int line) const;
    RECT linesRect(int firstLine, int lastLine) const;
    RECT withinText(RECT rect) const;
    void damageText(RECT rect) const;
    void damageKeepingText(const RECT& rect) const;

    // As it was after so many changes to the tables of all texts.
    mutable LINETABLE* table_ = nullptr;
    mutable uint32_t tableChanges_ = 0;
};

// Round a change to a part of the text: the lines of a list that stay as they are stay chosen.
Status keepChosenLines(TextLines& text, const std::function<Status()>& change);
// Needs no text. The record is stale afterwards.
void freeLineTable(OP record);

// Paragraphs

PARAGRAPHFORMAT getParaFormat(const StoredText& text);
void setParaFormat(StoredText& text, const PARAGRAPHFORMAT& format);

// As scripts have them.
Result<VALUE> indentsToStack(const StoredText& text, ENVPACKET* packet);
// False, with a script error, unless they are three numbers.
bool indentsFromStack(StoredText& text, ENVPACKET* packet, VALUE indents);
// The starts of the runs, from 1.
Result<VALUE> lineStartsToStack(const StoredText& text, ENVPACKET* packet);
Result<VALUE> selectedLinesToStack(const TextLines& text, ENVPACKET* packet);

}
