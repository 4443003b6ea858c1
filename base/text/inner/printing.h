// A text on paper, and the texts that printing fills in: what the messages of these names ask of a field.
#pragma once

#include "base/model/arguments.h"
#include "base/text/inner/storage.h"
#include "base/text/reportcell.h"

namespace base {

// FieldPrintLayout answers the bottom of the whole text. Without it FieldPrintDraw and FieldPrintEnd answer 0.
Result<ARG> printMeasure(CurrentText& text, ReportCell& cell, HDC printer);
Result<ARG> printText(TextLines& text, ReportCell& cell);
Result<ARG> printEnd(const StoredText& text);

// FieldInsertItem: 1 the date, 2 the time, 3 the page number.
Status insertSpecialChar(CurrentText& text, int kind, int position);
// SetDateText, SetTimeText, SetPageNumberText
void setSpecialText(int kind, std::string_view replacement);

}
