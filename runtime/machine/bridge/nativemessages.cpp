// Messages that native code sends, and the requests of extensions, which bring their arguments
// as native numbers and texts.

#include "runtime/machine/bridge.h"

#include "base/model/client.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "common/guards.h"
#include "platform/text.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/requests.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

// Sends messages to scripts for native code, and carries out the requests of extensions.
// RunScriptRequest hands a request to deliver, which turns the native arguments into script values
// and passes them to send, by number or by name. tellScripts is for callers who only need to know
// whether the scripts ran to their end. The count of requests under way and the pointer to the
// innermost one are shared state; deliver changes them for the length of its call, so nested
// requests unwind in order.
constexpr int mostRequests = 10;
int requestsUnderWay = 0;
const ScriptRequest* currentRequest = nullptr;

VALUE newNumber(double number)
{
    VALUE value;
    VALUEnewDOUBLE(&environment, &value, number);
    return value;
}

VALUE valueOfNative(uint16_t type, const void* native)
{
    switch (type) {
    case VLXARGINFO::scriptValue:
        return {loadNumber<uint32_t>(native)};
    case KindString: {
        VALUE text;
        newString(&environment, &text, static_cast<const char*>(native));
        return text;
    }
    case KindDouble:
        return newNumber(loadNumber<double>(native));
    case TypeCode::Float:
        return newNumber(loadNumber<float>(native));
    case TypeCode::Logical:
        return Int16ToVALUE(type, loadNumber<uint16_t>(native) != 0);
    // A type without a case of its own is read by its width: two bytes, or else four.
    default:
        return nativeSize(uint8_t(type)).width == 2 ? Int16ToVALUE(type, loadNumber<uint16_t>(native))
                                                    : Int32ToVALUE(loadNumber<uint32_t>(native), type);
    }
}

// There is one value for each argument, so with three arguments and two types the third stays
// noValue. A null pointer among those converted fails the whole request before anything is sent.
Result<std::vector<VALUE>> argumentsOf(const ScriptRequest& request)
{
    std::vector arguments(request.arguments.size(), noValue);
    for (size_t n = 0; n < std::min(arguments.size(), request.types.size()); n++) {
        if (!request.arguments[n])
            return Status::Failed;
        if (request.types[n].type > VLXARGINFO::scriptValue)
            return Status::WrongKind;
        arguments[n] = valueOfNative(request.types[n].type, request.arguments[n]);
    }
    return arguments;
}

VALUE send(const ScriptRequest& request, std::span<const VALUE> arguments, VIEWER* viewer)
{
    const auto category = MessageCategory(request.category);
    // A request by number returns here, so the viewer matters only to a request by name.
    if (!request.name)
        return sendScriptMessage(request.target, ScriptMessage(request.message), arguments, category);
    const CurrentViewerKept before;
    if (viewer)
        SetCurrentViewer(viewer);
    return sendScriptMessageByName(request.target, request.name, arguments, category);
}

Result<ARG> deliver(const ScriptRequest& request, VIEWER* viewer)
{
    Environment& env = environment;
    // The count is raised only after this test, so ten requests may be nested and the eleventh is
    // refused.
    if (requestsUnderWay == mostRequests)
        return Status::RequestsTooDeep;
    const Replaced nested(requestsUnderWay, requestsUnderWay + 1);
    const Replaced current(currentRequest, &request);
    const HeapSection section(env.heap);
    // Runs on each way out from here, also when an argument can't be converted, so that no script
    // error is left to the caller.
    const AtExit noError(ResetScriptError);
    TRY_SET(const std::vector<VALUE> arguments, argumentsOf(request));
    if (env.suspendMessages || env.severity)
        return 0;
    const Replaced message(env.message, MSGPACKET());
    // An error ends the scripts up to here, and no further: an outside library lies between.
    const Replaced idle(env.idleLevel, uint16_t{env.frame});
    return ARG{send(request, arguments, viewer).word};
}

}

bool isRequestUnderWay(VALUE object, const char* name)
{
    // Only the innermost request is looked at, not those it is nested in. One sent by number has
    // no name and can't match. Case doesn't count in the name.
    return currentRequest && currentRequest->name && lstrcmpi(currentRequest->name, name) == 0
        && CdbSameVALUEP(referenceToName(currentRequest->target), object, Same::Object);
}

VALUE sendScriptMessage(VALUE object, ScriptMessage message, std::span<const VALUE> arguments, MessageCategory category)
{
    // The record lives on this stack frame and is good only until the call returns. The count is
    // passed in 16 bits, so there may be at most 65535 arguments.
    SCRIPTCALLREC record;
    return ScriptSendProtected(object, arguments.data(), uint16_t(arguments.size()), category, message,
                               ScriptCallRecInit(&record));
}

VALUE sendScriptMessageByName(VALUE object, const char* name, std::span<const VALUE> arguments,
                              MessageCategory category)
{
    SCRIPTCALLREC record;
    return ScriptSendProtectedByName(object, arguments.data(), uint16_t(arguments.size()), category, name,
                                     ScriptCallRecInit(&record));
}

bool tellScripts(VALUE object, ScriptMessage message, std::span<const VALUE> arguments)
{
    // An error, or "break to system", ends the scripts up to here: whoever tells them goes on.
    const Replaced idle(environment.idleLevel, uint16_t{environment.frame});
    // Worked out before settleError, so that it tells how the scripts ended and not what settling
    // leaves behind.
    const bool wasEnded = sendScriptMessage(object, message, arguments) == noValue || environment.severity;
    settleError();
    return !wasEnded;
}

// The viewer may be null, which leaves the current one in place.
ARG RunScriptRequest(const ScriptRequest* request, VIEWER* viewer)
{
    return answer(request->status, [&] { return deliver(*request, viewer); });
}

}
