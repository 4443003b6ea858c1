// For the engine's own files: the lines that are kept beside a loaded record.
#pragma once

#include "base/text/inner/lines.h"

namespace base {

struct LINETABLE {
    std::vector<TextLine> lines;  // never empty
    uint32_t pageId = 0;          // of a record field: the page whose text was laid out
    // The top line that the screen shows of these very lines; -1 when it may show others.
    int paintedTop = -1;
};

constexpr int mostLines = longestText + 1;

// All texts of a layer lie in one segment. Those of a damaged one may be the same, and their lines would fill the
// memory.
bool mayHaveMoreLines(const FieldRecord& field, size_t lines);

// The field's layer has come into memory.
void loadLines(OP field);

bool isList(const FieldRecord& field);
// Of the text that the holder has for it.
void forgetChosenLines(FieldRecord& field, OP holder);

// For scripts; none is the empty value.
Result<VALUE> listOfNumbers(ENVPACKET* packet, std::span<const int32_t> numbers);

}
