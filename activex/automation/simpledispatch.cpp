// Automation objects as other libraries see them: results as numbers, and lists as texts in global blocks.

#include "activex/automation.h"

#include "activex/inner/object.h"
#include "base/model/properties.h"
#include "platform/hosting.h"
#include "platform/memory.h"
#include "platform/text.h"

using namespace activex;

// Gives the class the global name that the public header declares, so other libraries hold a
// pointer without seeing what is behind it.
struct SIMPLEDISPATCH final : CVlkSimpleOLEDispatch {
    using CVlkSimpleOLEDispatch::CVlkSimpleOLEDispatch;
};

namespace {

// Callers tell three cases apart: no such member, arguments that don't fit, and the rest. A new
// Failure counts as Failed until it is listed here.
DispatchResult resultOf(Failure failure)
{
    using enum Failure;
    switch (failure) {
    case UnknownName:
    case UnknownMember:
        return DispatchResult::NoSuchMember;
    case ParameterMissing:
    case TypeMismatch:
    case OutOfRange:
    case BadIndex:
    case ParameterCount:
    case IndexCount:
        return DispatchResult::BadArguments;
    default:
        return DispatchResult::Failed;
    }
}

// The result comes from the error alone; whether the report reached a packet doesn't change it.
DispatchResult tellFailure(const SIMPLEDISPATCH& dispatch, int report, ENVPACKET* packet)
{
    if (report)
        dispatch.error.Report(packet, dispatch.instanceId);
    return resultOf(dispatch.error.code);
}

// Every operation starts with a cleared error, so an old failure can't be reported for a new call.
// Without a dispatch nothing runs and nothing is reported, even with report set.
DispatchResult run(SIMPLEDISPATCH* dispatch, int report, ENVPACKET* packet, auto operation)
{
    if (!dispatch)
        return DispatchResult::Failed;
    dispatch->error.SetCode(Failure::None);
    return operation() ? DispatchResult::Done : tellFailure(*dispatch, report, packet);
}

// The count must not be negative, since the cast would make it a huge size. Null goes with a count
// of 0.
std::span<VARIANT> spanOf(VARIANT* arguments, int count) { return {arguments, size_t(count)}; }

// The question answers "" when there is nothing to tell.
int tell(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet, auto question)
{
    *out = {};
    if (!dispatch)
        return 1;
    dispatch->error.SetCode(Failure::None);
    if (const std::string text = question(); !text.empty()) {
        // One more for the NUL: "a,b" takes 4 bytes.
        const auto size = uint32_t(text.size() + 1);
        // The block stays locked and passes to the caller, who has to unlock and free it, as
        // LPSTR32toLPSTR16 does. If no block can be had, the lock gives null too and the failure
        // is NoMemory.
        if (auto* const copy = static_cast<char*>(GlobalLock(GlobalAlloc(GHND, size))))
            *out = {copy, uint32_t(CopyText(copy, size, text) + 1)};
        else
            dispatch->error.SetCode(Failure::NoMemory);
    }
    // Covers what the question itself has set as well as NoMemory. Unlike run, this has no report
    // flag; with no failure it does nothing.
    dispatch->error.Report(packet, dispatch->instanceId);
    return out->text != nullptr;
}

// The comma goes in front of each name but the first: "Left" and "Top" give "Left,Top". Nothing to
// join gives "", which tell answers with 0.
std::string joined(const auto& all, auto nameOf)
{
    std::string text;
    for (const auto& each : all)
        text += (text.empty() ? "" : ",") + nameOf(each);
    return text;
}

// Adds the prefix under which scripts know the member.
constexpr auto scriptName = [](const auto& member) { return std::string(namePrefix) + member.name; };

// The order of the items is fixed, as readers find them by position: the type code is the eighth
// and the id the eleventh. The id is written as 16 unsigned bits, so -518 appears as 65018.
std::string describe(const CPropertyDescriptor& property, DISPID id)
{
    const auto has = [&](uint16_t flag) { return property.flags() & flag ? "true" : "false"; };
    return Format("1,%s,%s,%s,%s,%s,0,%u,0,0,%u,%s,%s", has(PROP_READABLE), has(PROP_SETTABLE), has(PROP_INTERNAL),
                  has(PROP_LISTED), has(PROP_OPTION_A), property.typeCode, uint16_t(id), has(PROP_OPTION_B),
                  has(PROP_OPTION_C));
}

}

int CreateObject(int instance, const char* className, uint16_t owner, VALUE eventTarget, SIMPLEDISPATCH** made,
                 int* isConnected)
{
    *made = nullptr;
    *isConnected = 0;
    GUID classId;
    ComPtr<IUnknown> object;
    // Both outputs are already cleared, so a class that is unknown or can't be started leaves a
    // null object and no connection.
    if (FAILED(CLSIDFromProgID(className, &classId))
        || FAILED(CoCreateInstance(classId, nullptr, CLSCTX_ALL, IUnknown::iid, object.putVoid())))
        return 0;
    // Puts an object whose server runs in a process of its own into the running state before it is
    // asked for interfaces.
    OleRun(object.get());
    *made = CVlkSimpleOLEDispatch_new(instance, QueryAs<IDispatch>(object.get()).get());
    // An object without IDispatch ends here: the query gives null, and CVlkSimpleOLEDispatch_new
    // makes nothing of null.
    if (!*made)
        return 0;
    // Events are optional. If connecting fails, the object is still made and 1 returned; only
    // isConnected tells the difference. The caller later gives the object to
    // CVlkSimpleOLEDispatch_delete.
    if (eventTarget != noValue && eventTarget != emptyValue)
        (*made)->ConnectEvents(classId, owner, eventTarget);
    *isConnected = (*made)->isConnected();
    return 1;
}

SIMPLEDISPATCH* CVlkSimpleOLEDispatch_new(int instance, IUnknown* object)
{
    if (!object)
        return nullptr;
    // Held by a unique_ptr until it is attached, so an exception on the way doesn't leak it.
    auto dispatch = std::make_unique<SIMPLEDISPATCH>(uint16_t(instance));
    dispatch->Attach(object, CVlkSimpleOLEDispatch::Registered::No);
    return dispatch.release();
}

int CVlkSimpleOLEDispatch_delete(SIMPLEDISPATCH* dispatch)
{
    delete dispatch;
    return 0;
}

// The answer says only that there was a dispatch to attach to. Objects given here are attached as
// Registered::Yes, those of CVlkSimpleOLEDispatch_new as Registered::No.
int CVlkSimpleOLEDispatch_CreateInstance(SIMPLEDISPATCH* dispatch, IUnknown* object)
{
    if (dispatch)
        dispatch->Attach(object, CVlkSimpleOLEDispatch::Registered::Yes);
    return dispatch != nullptr;
}

IDispatch* CVlkSimpleOLEDispatch_GetIDispatch(SIMPLEDISPATCH* dispatch)
{
    return dispatch ? dispatch->dispatch() : nullptr;
}

int CVlkSimpleOLEDispatch_HasMethod(SIMPLEDISPATCH* dispatch, const char* name)
{
    return dispatch && dispatch->HasMethod(name);
}

int CVlkSimpleOLEDispatch_HasProperty(SIMPLEDISPATCH* dispatch, const char* name)
{
    return dispatch && dispatch->HasProperty(name);
}

// The setter by name also passes the owner on; the one by id has none to give.
DispatchResult CVlkSimpleOLEDispatch_SetPropertyVariant(SIMPLEDISPATCH* dispatch, const char* name, int count,
                                                        VARIANT* arguments, int report, ENVPACKET* packet,
                                                        uint16_t owner)
{
    return run(dispatch, report, packet,
               [&] { return dispatch->SetPropertyVariant(name, spanOf(arguments, count), owner); });
}

DispatchResult CVlkSimpleOLEDispatch_SetPropertyVariantID(SIMPLEDISPATCH* dispatch, DISPID id, int count,
                                                          VARIANT* arguments, int report, ENVPACKET* packet)
{
    return run(dispatch, report, packet, [&] { return dispatch->SetPropertyVariant(id, spanOf(arguments, count)); });
}

// The result must not be null, as it is dereferenced whenever there is a dispatch.
DispatchResult CVlkSimpleOLEDispatch_GetPropertyVariant(SIMPLEDISPATCH* dispatch, const char* name, VARIANT* result,
                                                        int count, VARIANT* indexes, int report, ENVPACKET* packet)
{
    return run(dispatch, report, packet,
               [&] { return dispatch->GetPropertyVariant(name, *result, spanOf(indexes, count)); });
}

DispatchResult CVlkSimpleOLEDispatch_GetPropertyVariantID(SIMPLEDISPATCH* dispatch, DISPID id, VARIANT* result,
                                                          int count, VARIANT* indexes, int report, ENVPACKET* packet)
{
    return run(dispatch, report, packet,
               [&] { return dispatch->GetPropertyVariant(id, *result, spanOf(indexes, count)); });
}

DispatchResult CVlkSimpleOLEDispatch_CallMethodVariant(SIMPLEDISPATCH* dispatch, const char* name, VARIANT* result,
                                                       int count, VARIANT* arguments, int report, ENVPACKET* packet)
{
    // A name that was called before goes straight to its remembered member. This path doesn't
    // clear the error as run does, so after a failure callKnown must have left the right one for
    // tellFailure.
    if (const KnownMember* const known = dispatch ? dispatch->findKnown(name) : nullptr)
        return dispatch->callKnown(*known, *result, spanOf(arguments, count)) ? DispatchResult::Done
                                                                              : tellFailure(*dispatch, report, packet);
    return run(dispatch, report, packet,
               [&] { return dispatch->CallMethodVariant(name, *result, spanOf(arguments, count)); });
}

// Calls by id don't look among the remembered names.
DispatchResult CVlkSimpleOLEDispatch_CallMethodVariantID(SIMPLEDISPATCH* dispatch, DISPID id, VARIANT* result,
                                                         int count, VARIANT* arguments, int report, ENVPACKET* packet)
{
    return run(dispatch, report, packet,
               [&] { return dispatch->CallMethodVariant(id, *result, spanOf(arguments, count)); });
}

// An object without a description gives an empty list and the answer 0, but no script error.
int CVlkSimpleOLEDispatch_GetPropertyList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet)
{
    return tell(dispatch, out, packet,
                [&] { return dispatch->members() ? joined(dispatch->members()->properties(), scriptName) : ""; });
}

// The names are joined as the table gives them, without scriptName.
int CVlkSimpleOLEDispatch_GetMethodList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet)
{
    return tell(dispatch, out, packet,
                [&] { return dispatch->members() ? joined(dispatch->members()->methodNames(), std::identity()) : ""; });
}

// Reads the table of the event interface, which exists only if one was found for the object.
int CVlkSimpleOLEDispatch_GetEventList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet)
{
    return tell(dispatch, out, packet,
                [&] { return dispatch->events() ? joined(dispatch->events()->functions(), scriptName) : ""; });
}

// Looks in the table of events or in that of members, and has the same table write the
// description.
int CVlkSimpleOLEDispatch_GetMethodEventInfo(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet,
                                             const char* name, int isEvent)
{
    return tell(dispatch, out, packet, [&] {
        const CMemberTable* const table = isEvent ? dispatch->events() : dispatch->members();
        const FUNCDESC* const function = table ? table->FindFunction(table->FindMemberId(name)) : nullptr;
        // Among the members only real methods are described, so the functions that get or put a
        // property answer 0. For events the kind of call doesn't matter.
        return function && (isEvent || function->invkind == DISPATCH_METHOD) ? table->describe(*function, isEvent) : "";
    });
}

int CVlkSimpleOLEDispatch_GetPropertyInfo(SIMPLEDISPATCH* dispatch, const char* name, DispatchText* out,
                                          ENVPACKET* packet)
{
    return tell(dispatch, out, packet, [&] {
        const CPropertyDescriptor* const property = dispatch->members() ? dispatch->members()->find(name) : nullptr;
        // An unknown name is a failure here, also when the object has no description: tell reports
        // it to the packet and answers 0. The other questions just stay empty.
        if (!property)
            dispatch->error.SetCodeAndText(Failure::UnknownName, name);
        return property ? describe(*property, dispatch->members()->FindMemberId(name)) : "";
    });
}
