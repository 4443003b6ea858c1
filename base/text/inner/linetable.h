// For the engine's own files: the lines that are kept beside a loaded record, and how they are broken.
#pragma once

#include "base/text/inner/lines.h"

#include <functional>
#include <vector>

struct LINETABLE {
    std::vector<text::TextLine> lines;  // never empty
    uint32_t pageId = 0;                // of a record field: the page whose text was laid out
    // The top line that the screen shows of these very lines; -1 when it may show others.
    int paintedTop = -1;
};

namespace text {

constexpr int mostLines = longestText + 1;

// One pixel of the screen: the width of a border.
int borderUnit();

// Null when the record has none for the text in that holder.
LINETABLE* findLineTable(FieldRecord& record, OP holder);
// Of the current text.
LINETABLE& ensureLineTable();
// After a table has come or gone.
void refreshLineTables();
// The field's layer has come into memory. Needs no current text.
void loadLines(OP field);

bool isList(const FieldRecord& field);
// Of a list, also while its lines are stale: the next layout keeps them.
std::vector<size_t> chosenLines();
void chooseLines(std::span<const size_t> chosen);
void forgetChosenLines();
// Round a change to a part of the text: the lines of a list that stay as they are stay chosen.
Status keepChosenLines(const std::function<Status()>& change);

bool scrollsSideways();
// A line that is too long is cut off there. Combo boxes are without wrap too, but scroll.
bool cutsLines();
// wwLayoutLines for a text rectangle of another width.
Status layOutLines(int textWidth);

// For scripts; none is the empty value.
VALUE listOfNumbers(STATUS* status, ENVPACKET* packet, std::span<const int32_t> numbers);

}
