// The handlers of the controls: buttons, fields, record fields, combo boxes and
// hotwords. What isn't theirs goes on to those of base/model/handlers.h.
//
// Arguments that all of them take alike:
//     Caption, FontFace   get: ENVPACKET*; set: text
//     FontSize            get: the size of the FDESC, without its sign extended; set: points
//     FontStyle           FDESC*, of which a set takes the style
//     FontDescriptor      get: FDESC*, COLORREF* or null; set: FDESC*, or null and value << 16 | StyleChange
#pragma once

#include "common/result.h"
#include "common/types.h"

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

ARG ButtonMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG ButtonGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG ButtonSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

ARG FieldMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG FieldGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG FieldSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

ARG RecordFieldMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG RecordFieldGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG RecordFieldSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

ARG ComboBoxMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG ComboBoxGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG ComboBoxSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

ARG HotwordMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
ARG HotwordGetProp(STATUS* status, OP record, Property property, ARG first, ARG second);
ARG HotwordSetProp(STATUS* status, OP record, Property property, ARG first, ARG second);

// For the messages SearchObject and ReplaceMatch, with their first argument.
ARG SearchObjectText(STATUS* status, OP control, struct SEARCHCTX* search);
Result<ARG> ButtonReplaceMatch(OP button, struct SEARCHCTX* search);

#pragma GCC visibility pop
