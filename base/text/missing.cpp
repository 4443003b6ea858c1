// Functions that others call and that have no body: each fails when it is called.

#include "base/value/missing.h"

#include "base/text/inner/painting.h"
#include "base/text/inner/printing.h"
#include "base/text/inner/richtext.h"

namespace text {
MISSING(wwFieldToRtf)
MISSING(wwGetRichText)
MISSING(wwInsertSpecialChar)
MISSING(wwPrintEnd)
MISSING(wwPrintMeasure)
MISSING(wwPrintText)
MISSING(wwRtfToField)
MISSING(wwSetSpecialText)
MISSING(wwSpecialText)
}
