// The argument of the messages that print a field's text: FieldPrintLayout once, FieldPrintDraw for
// each sheet, FieldPrintEnd. The caller has begun the printer's fonts (CreatePrinterFontCache).
#pragma once

#include "common/types.h"

namespace base {

struct ReportCell {
    static constexpr int allPrinted = -1;

    HDC device = 0;
    // Page units. FieldPrintLayout, and the FieldPrintDraw that ends the text, move its bottom up to that of the text.
    RECT bounds;
    // Where FieldPrintDraw puts it, in the units of the device: page units, unless the preview is reduced.
    RECT drawn;
    int nextLine = 0;  // the first that isn't printed yet

    bool oneLine = false;   // the text keeps the field's own width, and is clipped to the cell
    bool toScreen = false;  // a preview: the caller has prepared the device
    bool reduced = false;   // of a preview: bars stand for the characters
    // The line nextLine is printed even if it is too tall, clipped. For a cell that has got nowhere on a whole sheet.
    bool forceLine = false;
};

}
