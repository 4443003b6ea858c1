// An extension wants a message sent to one of its objects. The store runs no scripts: it
// passes the request on to the client of an instance.

#include "base/model/extension.h"

#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/store/classfacts.h"
#include "base/store/variants.h"
#include "base/tables/notice.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "generated/scripterror.h"
#include "util/config.h"

namespace base {
namespace {

using Arguments = std::span<const void*>;
using Types = std::span<const VLXARGINFO>;

// The current one, else one that has the object's book.
Result<CDBINSTANCE*> instanceFor(OP object)
{
    // The current instance is taken without asking whether it shows the object; the search below
    // is only for calls made outside an instance.
    if (storeContext.instance)
        return storeContext.instance;
    if (CDBINSTANCE* const showing = ViewOfObject(object))
        return showing;
    const BookEntry* const book = BookFindByNumber(fileOfRecord(object));
    for (CDBINSTANCE* const instance : allInstances())
        if (book && instance->thread->book == book)
            return instance;
    // The number tells the two cases apart: 1496 when the book is known but no instance has it,
    // 1484 when the object's file belongs to no known book.
    internalError(book ? 1496 : 1484);
    return Status::NoInstance;
}

Result<int> tellClient(CDBINSTANCE* instance, ScriptRequest request)
{
    STATUS status = 0;
    // The request is a copy, so its pointer to this local status never reaches the caller's
    // request.
    request.status = &status;
    const ARG done = InstNotifyClient(instance, Notice::ScriptRequest, &request);
    // A status set by the client wins over its answer. Only without one does a nonzero answer
    // count as handled.
    TRY(status);
    return done != 0;
}

// The script may close the book or turn the page.
Result<int> sendTo(CDBINSTANCE* instance, OP object, ScriptRequest request)
{
    if (!ClassRowFlagOfObject(object))
        return Status::UnknownClass;
    // The locks last until the client has answered. They are released in reverse order: first the
    // reference, then the record, and the book last.
    const BookLock open(BookFindByNumber(fileOfRecord(object)));
    TRY_SET(const RecordLock stays, lockNear(object, nearOffsetOf(object)));
    if (!CdbRefOfObject(object, &request.target))
        return Status::Failed;
    // The target is held only for this call, so a client that wants it for longer needs a hold of
    // its own.
    const Reference counted(request.target);
    return tellClient(instance, request);
}

Result<Types> typesOf(OP object, uint16_t message)
{
    if (!ClassRowFlagOfObject(object))
        return Status::UnknownClass;
    const VLXARGINFO* types = nullptr;
    TRY_SET(const uint16_t count, CdbClassMsgArgs(object, message, &types));
    return Types(types, count);
}

// The class of the object supplies the name and the argument types, so the caller needs only the
// number of the message.
Result<int> sendOwnMessage(OP object, uint16_t message, uint16_t category, std::span<const void* const> arguments)
{
    TRY_SET(CDBINSTANCE* const instance, instanceFor(object));
    TRY_SET(const Types types, typesOf(object, message));
    TRY_SET(const char* const name, CdbClassMsgName(object, message));
    return sendTo(instance, object, {name, message, category, arguments, types, noValue});
}

// The work gets the packet of the instance's client and the arguments in the form of a request.
Result<int> withConverted(CDBINSTANCE* instance, VARIANT* variants, uint16_t count, bool isControl, Types types,
                          auto work)
{
    auto* const packet = pointerIn<ENVPACKET>(InstNotifyClient(instance, Notice::GetEnvPacket));
    const auto typeCount = uint16_t(types.size());
    // With nothing to convert the work runs at once, even if the client gave no packet. With
    // arguments a packet is required.
    if (count == 0)
        return work(packet, Arguments());
    const void** const converted =
        packet ? VARIANTARGStoScriptArgs(packet, count, variants, isControl, typeCount, types.data()) : nullptr;
    if (!converted)
        return Status::TableFull;  // the number serves for this too
    // Runs after the work has returned, so the work may use the converted arguments but must not
    // keep them.
    const AtExit free([&] { FreeScriptArgs(packet, converted, count, typeCount, types.data(), variants, true); });
    return work(packet, Arguments(converted, count));
}

Result<int> withConvertedFor(OP object, uint16_t message, VARIANT* variants, uint16_t count, auto work)
{
    TRY_SET(CDBINSTANCE* const instance, instanceFor(object));
    TRY_SET(const Types types, typesOf(object, message));
    return withConverted(instance, variants, count, ClassRowOfObject(object).isControl, types, work);
}

Result<VALUE> pointOfArgument(ENVPACKET* packet, const void* argument, bool isValue)
{
    VALUE text, point;
    if (isValue) {
        // The argument already is a script value, stored as 32 bits; it must be a string, as the
        // point is parsed from text. In the other case the argument is a plain C string and is
        // made into a value first.
        text = {loadNumber<uint32_t>(argument)};
        if (kindOf(text) != KindString) {
            CDBsetPLErr(packet, SeverityNumber, ScriptError::NotAString, text);
            return Status::BadValue;
        }
    } else if (!newString(packet, &text, static_cast<const char*>(argument))) {
        return Status::BadValue;
    }
    return VALUEfromSTRING(packet, KindPoint, &point, text) ? Result(point) : Status::BadValue;
}

}

int LinkExecScript(STATUS* status, OP object, uint16_t message, uint16_t category, uint16_t count,
                   const void* const* arguments, ARG, ARG, ARG)
{
    return answer(status, [&] { return sendOwnMessage(object, message, category, {arguments, count}); });
}

int LinkExecScriptDynamic(STATUS* status, CDBID instance, OP object, const char* name, uint16_t category,
                          uint16_t count, const void* const* arguments, ARG, ARG, ARG, uint16_t typeCount,
                          const VLXARGINFO* types)
{
    return answer(status, [&] {
        // Name and types come from the caller instead of the class, so the message has no number
        // and 0 is passed.
        return sendTo(findInstance(instance), object,
                      {name, 0, category, {arguments, count}, {types, typeCount}, noValue});
    });
}

int LinkExecScriptVariant(STATUS* status, OP object, const VlxVariantRequest* request, VARIANT* variants)
{
    return answer(status, [&]() -> Result<int> {
        // Entering another handle changes the current context. This guard comes before that and
        // puts the old one back on every way out.
        const SavedContext saved;
        if (request->handle != 0)
            TRY(enterContext(request->handle));
        // The instance is looked up twice, here for the packet that converts and again in
        // sendOwnMessage, both times after the context has been entered.
        return withConvertedFor(
            object, request->message, variants, request->argumentCount,
            [&](ENVPACKET*, Arguments arguments) { return sendOwnMessage(object, request->message, 0, arguments); });
    });
}

int LinkExecScriptArgs(STATUS* status, VALUE target, uint16_t count, VARIANT* variants)
{
    return answer(status, [&] {
        // No class declares this message, so each argument is described as a script value.
        const std::vector<VLXARGINFO> types(count, {VLXARGINFO::scriptValue});
        // The name travels in the element after the last argument: with a count of 2 it is
        // variants[2]. The array must therefore have count + 1 elements.
        const char* const name = variants[count].pszVal;
        const CDBID instance = LinkCurrentCDBID();
        return withConverted(findInstance(instance), variants, count, true, types,
                             [&](ENVPACKET*, Arguments arguments) {
                                 // Only the handle is kept across the conversion, and the instance
                                 // is looked up again from it.
                                 return tellClient(findInstance(instance), {name, 0, 0, arguments, types, target});
                             });
    });
}

// The high byte of modeAndCount is the mode and the low byte the number of arguments: 0x0103 means
// that the first of three arguments is a point.
int LinkExecScriptVariantSpcl(STATUS* status, OP object, uint16_t message, uint16_t modeAndCount, VARIANT* variants)
{
    constexpr uint8_t firstIsPoint = 1;
    const auto send = [&](ENVPACKET* packet, Arguments converted) -> Result<int> {
        if (HIBYTE(modeAndCount) != firstIsPoint || converted.empty() || !converted[0])
            return Status::BadValue;
        TRY_SET(CDBINSTANCE* const instance, instanceFor(object));
        TRY_SET(const Types own, typesOf(object, message));
        TRY_SET(const char* const name, CdbClassMsgName(object, message));
        std::vector<VLXARGINFO> types(own.begin(), own.end());
        // The message may declare no arguments at all, but the first type is written below and so
        // must exist.
        types.resize(std::max<size_t>(types.size(), 1));
        // Reads how the first argument was converted and, in the same step, declares it a script
        // value, since a point takes its place.
        const bool isValue = std::exchange(types[0].type, VLXARGINFO::scriptValue) == VLXARGINFO::scriptValue;
        TRY_SET(const VALUE point, pointOfArgument(packet, converted[0], isValue));
        std::vector<const void*> arguments(converted.begin(), converted.end());
        // Only the copy is changed. The converted array must keep its own first pointer, because
        // withConverted frees it afterwards. The point lives on the stack until sendTo returns.
        arguments[0] = &point;
        return sendTo(instance, object, {name, message, 0, arguments, types, noValue});
    };
    return answer(status, [&] { return withConvertedFor(object, message, variants, LOBYTE(modeAndCount), send); });
}

}
