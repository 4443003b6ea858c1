// For the files that print a text.
#pragma once

#include "base/text/inner/lines.h"
#include "base/text/reportcell.h"

namespace base {

// With its top at y. The record's bounds are where the text goes.
Status printLine(const TextLines& text, const ReportCell& cell, int line, int y);
// As bars, in the reduced picture of the cell. The record's bounds are those of the cell itself.
Status greekLine(const TextLines& text, const ReportCell& cell, int line, int y);

}
