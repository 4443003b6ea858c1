// Buttons, fields, record fields, combo boxes and hotwords. What their handlers don't know
// goes on to those of base/model/handlers.h.
//
// Arguments that all of them take alike:
//     Caption, FontFace   get: ENVPACKET*; set: text
//     FontSize            get: the size of the FDESC, without its sign extended; set: points
//     FontStyle           FDESC*, of which a set takes the style
//     FontDescriptor      get: FDESC*, COLORREF* or null; set: FDESC*, or null and value << 16 | StyleChange
// The bodies lie in base/text/, in a folder for each control.
#pragma once

#include "base/model/builtins.h"
#include "common/result.h"

namespace base {

struct SEARCHCTX;

enum class StyleChange : uint16_t {
    Bold = 1,
    Italic,
    Strikeout,
    Underline,
    ScriptPosition = 6,
    Superscript,
    Subscript,
    NormalScript,
};

#pragma GCC visibility push(default)

// For the messages SearchObject and ReplaceMatch, with their first argument.
ARG SearchObjectText(OP control, SEARCHCTX* search);
Result<ARG> replaceMatchInButton(OP button, SEARCHCTX* search);

#pragma GCC visibility pop

}
