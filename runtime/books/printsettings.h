// The print settings of the current book, as far as properties of scripts reach them.
#pragma once

#include "common/result.h"
#include "common/types.h"
#include "pcode/systemproperties.h"

namespace runtime {

// The properties whose names begin with "printer". Values are those of scripts: margins a rectangle of left,
// right, top and bottom; words of a vocabulary their numbers. Texts and lists report their own script errors.
Result<VALUE> getPrinterProperty(SystemProperty property);
Result<void> setPrinterProperty(SystemProperty property, VALUE value);

// Header or Footer. The first answers a new string.
Result<VALUE> GetHeaderFooterText(VALUE book, Property band);
Result<void> SetHeaderFooterText(Property band, const char* text);

}
