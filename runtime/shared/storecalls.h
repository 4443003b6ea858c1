// How the runtime calls the store. Checked (ZaCdbX) when the user must hear of a failure: he gets a box, and the call
// is made again for as long as he says "Retry". Bare (CdbX) when the caller deals with every failure himself: he does
// without, or makes it a script error.
//
// After the check the status is Ok, or Failed when nothing is left to tell, or a reason that calls of this kind leave
// to their caller.
#pragma once

#include "base/authoring/creation.h"
#include "base/model/focus.h"
#include "base/model/selection.h"
#include "base/model/undo.h"
#include "base/store/files.h"

#include <optional>
#include <string>

namespace runtime {

// What a call is about. It decides which reasons come back to the caller.
enum class CallClass : uint8_t {
    General = 16,
    OpenBook = 17,
    CloseBook = 18,
    SaveAs = 19,
    PathLength = 20,
    SetSelection = 21,
    ShowPage = 23,
    SetProperty = 24,
    Message = 25,
    GetProperty = 33,
    NewBook = 34,
    Selection = 37,
    Focus = 38,
};

#pragma GCC visibility push(default)

// Ok, Failed, a reason that is left in the status too, or Retry: the call is to be made again.
Status ZaCdbCheckStatus(STATUS* status, CallClass kind);

#pragma GCC visibility pop

// Any function that begins with a status byte; most of the store's have a row below.
template<class R, class... Parameters> R ZaCdbCallRetry(STATUS* status, R (*function)(STATUS*, Parameters...),
                                                        CallClass kind, std::type_identity_t<Parameters>... arguments)
{
    for (;;) {
        if constexpr (std::is_void_v<R>) {
            function(status, arguments...);
            if (ZaCdbCheckStatus(status, kind) != Status::Retry)
                return;
        } else {
            const R result = function(status, arguments...);
            if (ZaCdbCheckStatus(status, kind) != Status::Retry)
                return result;
        }
    }
}

template<auto function, CallClass kind> struct Checked;
template<class R, class... Parameters, R (*function)(STATUS*, Parameters...), CallClass kind>
struct Checked<function, kind> {
    static R call(STATUS* status, Parameters... arguments)
    {
        return ZaCdbCallRetry(status, function, kind, arguments...);
    }
};

// Each takes and answers what its function of the store does; `ask` works with them.
#define STORE_CALL(name, function, kind) inline constexpr auto& name = Checked<function, CallClass::kind>::call;
STORE_CALL(ZaCdbInit, CdbInit, General)
STORE_CALL(ZaCdbCreateInstance, CdbCreateInstance, General)
STORE_CALL(ZaCdbCloneInstance, CdbCloneInstance, General)
STORE_CALL(ZaCdbDestroyInstance, CdbDestroyInstance, General)
STORE_CALL(ZaCdbClientStatus, CdbClientStatus, General)
STORE_CALL(ZaCdbFileOpen, CdbFileOpen, OpenBook)
STORE_CALL(ZaCdbFileClone, CdbFileClone, OpenBook)
STORE_CALL(ZaCdbFileSave, CdbFileSave, CloseBook)
STORE_CALL(ZaCdbFileSaveAs, CdbFileSaveAs, SaveAs)
STORE_CALL(ZaCdbFileClose, CdbFileClose, CloseBook)
STORE_CALL(ZaCdbSetTaskDownloadContext, CdbSetTaskDownloadContext, General)
STORE_CALL(ZaCdbViewPage, CdbViewPage, ShowPage)
STORE_CALL(ZaCdbViewBkgnd, CdbViewBkgnd, SetSelection)
STORE_CALL(ZaCdbSendSelect, CdbSendSelect, Selection)
STORE_CALL(ZaCdbGetSelectProp, CdbGetSelectProp, GetProperty)
STORE_CALL(ZaCdbSetSelectProp, CdbSetSelectProp, SetSelection)
STORE_CALL(ZaCdbSendFocus, CdbSendFocus, Focus)
STORE_CALL(ZaCdbGetFocusProp, CdbGetFocusProp, Message)
STORE_CALL(ZaCdbSetFocusProp, CdbSetFocusProp, SetProperty)
STORE_CALL(ZaCdbSendUndo, CdbSendUndo, General)
#undef STORE_CALL

#pragma GCC visibility push(default)

// These answer 1, or 0 with a script error, which is a silent abort when the user has been told.

// For the current viewer's instance. The object is a reference, or the value in which a
// script holds it. *out, which may be null, is the store's answer.
int ZaCdbGetVALUEex(ARG* out, VALUE object, Property property, Argument first = {}, Argument second = {});
int ZaCdbSetVALUEex(ARG* out, VALUE object, Property property, Argument first, Argument second = {});
int ZaCdbSendVALUEex(ARG* out, VALUE object, StoreMessage message, Argument first = {}, Argument second = {});
// A get whose failure is no script error.
std::optional<ARG> quietlyGet(VALUE object, Property property, Argument first = {}, Argument second = {});

// Counted references. Without a path: the instance's own book.
int ZaCdbCreateBookRef(VALUE* out, CDBID instance, const char* path);
int ZaCdbCreateBkgndRef(VALUE* out, VALUE page);
// Closes the books that nobody shows. One that a script has changed stays as it is, and is asked about when the
// reader ends.
int ZaCdbClearBookRefs();

// On the layer that the current viewer shows. *out is its id.
int ZaCdbNewObject(uint32_t* out, ObjectClass objectClass, std::span<const POINT> points, const OBJATTRS& attributes,
                   int ask);

// These leave the status to their caller.

void ZaCdbViewNone(STATUS* status, CDBID instance);
// "" for a book without a file, too.
std::string ZaCdbFilePath(STATUS* status, CDBID instance);

// Requests and answers consist of DisplayStateBits. Instance 0 answers 0.
uint32_t ZaCdbDisplayState(CDBID instance, uint16_t request, uint32_t argument = 0);
// The last viewer's answer.
uint32_t SetAllViewersDisplayState(uint16_t request, uint32_t argument = 0);

// What a script's value refers to in the store; other values as they are. A guest's script may ask and change only what
// is at home (home.h).
VALUE storeReference(VALUE object);
// For whoever only names the object, goes there or compares it: all scripts may do that with any.
VALUE referenceToName(VALUE object);

// Records the script error for a status that isn't Ok. True when it is.
bool succeeded(Status status);

#pragma GCC visibility pop

inline bool succeeded(STATUS status) { return succeeded(Status(status)); }

// The answers of ZaCdbGetVALUEex, ZaCdbSetVALUEex and ZaCdbSendVALUEex. Nothing: see the script error.

inline std::optional<ARG> storeGet(VALUE object, Property property, Argument first = {}, Argument second = {})
{
    ARG answer = 0;
    return ZaCdbGetVALUEex(&answer, object, property, first, second) ? std::optional(answer) : std::nullopt;
}

inline std::optional<ARG> storeSet(VALUE object, Property property, Argument first, Argument second = {})
{
    ARG answer = 0;
    return ZaCdbSetVALUEex(&answer, object, property, first, second) ? std::optional(answer) : std::nullopt;
}

inline std::optional<ARG> storeSend(VALUE object, StoreMessage message, Argument first = {}, Argument second = {})
{
    ARG answer = 0;
    return ZaCdbSendVALUEex(&answer, object, message, first, second) ? std::optional(answer) : std::nullopt;
}

}
