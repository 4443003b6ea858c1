// The current text on paper, and the texts that printing fills in: what the messages of these names ask of a field.
#pragma once

#include "base/store/arguments.h"
#include "base/text/reportcell.h"

#include <string_view>

namespace text {

// FieldPrintLayout answers the bottom of the whole text. Without it FieldPrintDraw and FieldPrintEnd answer 0.
Result<ARG> wwPrintMeasure(ReportCell& cell, HDC printer);
Result<ARG> wwPrintText(ReportCell& cell);
Result<ARG> wwPrintEnd(ReportCell& cell);

// FieldInsertItem: 1 the date, 2 the time, 3 the page number.
Status wwInsertSpecialChar(int kind, int position);
// SetDateText, SetTimeText, SetPageNumberText
Status wwSetSpecialText(int kind, std::string_view replacement);

}
