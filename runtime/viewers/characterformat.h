// The font and colour that commands and dialogs work on: those of an object that is named, or else of
// the text that has the current viewer's focus, of its selection, or of new objects.
#pragma once

#include "base/model/fonts.h"
#include "base/value/errors.h"

namespace runtime {

struct CharFormat {
    FDESC font;
    COLORREF color = 0;
    bool keepsColors = false;  // when it is written: the text stays in those that it has
};

#pragma GCC visibility push(default)

// The object may be emptyValue. False: see the script error.
bool ScriptRequestFocusProps(CharFormat* out, VALUE object);
bool WriteCharFormat(const CharFormat& format, VALUE object);

#pragma GCC visibility pop

}
