// Messages that scripts send, what the system does when no script answers, and
// the objects that scripts reach by a word.

#include "base/store/automation.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/commands.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/monitor.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"

using namespace pcode;

namespace runtime {
namespace {

// Carries out the sends, property accesses and special slots of compiled scripts. findHandler and
// access send through the one packet in environment.message and return the address where the
// machine goes on; access falls back to the object's properties if nobody answers, and behave runs
// what the system does by itself. Since every send reuses that packet, whatever is needed from it
// must be taken before the next one. Compiled names begin with a two-byte hash, which nameOf
// skips. The stack grows downwards.
const char* nameOf(const std::byte* compiled) { return reinterpret_cast<const char*>(compiled) + 2; }

}

void noteReceiver(SendResult result)
{
    Environment& env = environment;
    // Without a handler self stays with the sender, while the target changes in either case.
    if (result == SendResult::Found)
        env.self = env.message.handlerOwner;
    env.target = env.message.target;
    if (NotificationRecord* const event = env.message.event) {
        // The record of the call keeps the event in its list, where NotifyStep has it released at
        // the end.
        event->link = env.record->events;
        env.record->events = event;
    }
}

uint32_t* findHandler(uint32_t* sp, Instruction i, Addr32 code)
{
    MSGPACKET* const packet = &environment.message;
    // When the name lies on the stack, i.value is free to hold the category, and the objects begin
    // one slot further up.
    const bool byValue = i.op == OP_SEND_NAMED_BY_VALUE;
    const uint16_t category = uint16_t(byValue ? i.value : i.a);
    const MessageObjects objects = objectsAt(byValue ? sp + 1 : sp);
    int found = 0;
    switch (i.op) {
    case OP_SEND_NAMED_BY_VALUE: {
        const auto name = TextAt(sp[0], slotBytes);
        // A value without text gives a null name, which SendMsgByNameStr refuses with an error.
        found = SendMsgByNameStr(category, packet, name ? name->data() : nullptr, objects);
        sp += 1;
        break;
    }
    case OP_SEND_NUMBERED:
        found = SendMsgBySymbol(category, ScriptMessage(i.value), packet, objects);
        break;
    default:
        found =
            SendMsgByPcodeName(i.op == OP_FORWARD_NAMED, reinterpret_cast<uint8_t*>(PtrOf(code + uint32_t(i.value))),
                               category, packet, objects);
    }
    const bool isAccess = category == MessageGet || category == MessageSet;
    // An unanswered message stops here. An unanswered get or set goes on with 0 as its code,
    // because a property may still answer it.
    if (!found && !isAccess)
        return nullptr;
    noteReceiver(found ? SendResult::Found : SendResult::NotFound);
    // Two slots of objects become one with the code; a name by value was already taken off.
    sp += 1;
    *sp = found ? packet->code : 0;
    return sp;
}

Addr32 access(const Instruction* site, uint16_t category, bool forward, const std::byte* name, MessageObjects objects,
              const uint32_t* arguments, uint16_t argumentBytes, VALUE* value)
{
    MSGPACKET* const packet = &environment.message;
    const bool sets = category == MessageSet;
    // For a set, values[0] is the new value and is not counted. With argumentBytes 4 there is one
    // index, values[1].
    const auto count = uint16_t(argumentBytes / 4);
    const auto* const values = reinterpret_cast<const VALUE*>(arguments);
    // An automation object has no handlers and is asked for every name, so there is nothing to search.
    if (kindOf(objects.target) == KindExtended && !isMonitored()) {
        if (!mayReach(Reach::Outside))
            return 0;
        ExtendedObject* const object = extendedObject(environment.heap, objects.target);
        if (sets)
            setAutomationProperty(&environment, object, nameOf(name), values[0], {values + 1, count});
        else
            *value = callAutomationMethod(&environment, object, nameOf(name), {values, count});
        return 0;
    }
    // A list has no handlers, but its objects have properties to set.
    const bool isList = kindOf(objects.target) == KindStack;
    // Whoever answers for a simple object does so until handlers change, and nobody too.
    const bool isSimple = !forward && objects.searchFrom == objects.target
        && isSimpleObject(heldBy(environment.heap, objects.target)) && !isMonitored();
    const uint64_t receivers = identity(environment.heap, objects);
    KnownHandler& known = knownHandler(site, receivers);
    // An entry that fits and has no code means that nobody answers here, so the search is skipped.
    // Everything else is sent in full.
    if (!isSimple || !known.fits(site, receivers) || known.code) {
        if (!isList && SendMsgByPcodeName(forward, reinterpret_cast<const uint8_t*>(name), category, packet, objects))
            return packet->code;
        // The send failed with an error, so the property must not be touched and nothing may be
        // remembered.
        if (environment.severity)
            return 0;
        if (isSimple) {
            // Remembers that nobody answered, valid for this generation of handlers. The number of
            // an earlier use is cleared with it.
            known = {site, receivers, handlerGeneration, {}, nullptr};
            knownNumber(known) = {};
        }
    }
    // However far the message has come, it means the property of the object that it was sent to.
    if (isSimple && count == 0) {
        // Found along with the property and kept in the entry. The entry is checked again before
        // that, since it may serve another site by then.
        StoredNumber number;
        if (sets)
            setUserProperty(objects.target, nameOf(name), values[0], &number);
        else
            *value = getUserProperty(objects.target, nameOf(name), &number);
        // A page that had to be loaded for this may have run scripts.
        if (known.fits(site, receivers) && !known.code)
            knownNumber(known) = number;
    } else if (sets)
        PropFallbackSetArgs(objects.target, nameOf(name), values[0], count, values + 1);
    else
        *value = PropFallbackGetArgs(objects.target, nameOf(name), count, values);
    return 0;
}

uint32_t behave(Instruction i, uint32_t count, const VALUE* arguments)
{
    switch (i.op) {
    case OP_FRAME_CALL:
    case OP_FRAME_CALL_VALUE: {
        const Behaviour& behaviour = behaviours[size_t(i.value)];
        // A place in the table without a command is an internal error.
        if (!behaviour.command)
            return raiseError(SeverityNumber, ScriptError::Internal), 0;
        const CommandCall call{.arguments = {arguments, count}};
        if (!mayReachByMessage(behaviour.reach, call.arguments))
            return 0;
        const CarryingOut now(call.arguments);
        return behaviour.command(call);
    }
    case OP_NOTIFY: {
        // Taken out of the message first, because each step sends messages that overwrite
        // environment.message.
        NotificationRecord* const record = std::exchange(environment.message.event, nullptr);
        // It is still for whoever has sent it, though the system sends it on.
        const CarryingOut now({arguments, count});
        const OnBehalf sender(now.whose);
        // Each step tells one listener or the handler. NotifyStep returns 0 once it has had the
        // records released, so the record is not used after that.
        while (record && !environment.severity && NotifyStep(arguments, uint16_t(4 * count), record)) {}
        return 0;
    }
    case OP_PROPERTY_REQUEST:
        return environment.message.result.word;
    default:
        return 0;
    }
}

void forgetSharedSlots(uint16_t level)
{
    if (level <= 1)
        forgetLastingObjects();
    // The level is worked out anew from what is left. With slots at levels 2 and 4, forgetting
    // from 3 on empties the second and leaves 2, unless lasting objects demand more.
    sharedLevel = hasLastingObjects();
    for (SharedSlot& slot : sharedSlots) {
        if (slot.level >= level)
            slot = {};
        sharedLevel = std::max(sharedLevel, slot.level);
    }
}

uint32_t* loadSpecial(uint32_t* sp, Instruction i)
{
    constexpr int selfSlot = 3, targetSlot = 4, environmentSlot = 8, viewerSlot = 9;
    if (i.value == environmentSlot) {
        *--sp = environmentToken;
        return sp;
    }
    // Keeps a damaged instruction from reading beyond the special slots.
    if (i.value > viewerSlot) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return nullptr;
    }
    const VALUE object = i.value == viewerSlot ? environment.currentViewer : specialSlot(unsigned(i.value));
    const VALUE lasting = ensureLasting(object);
    // An empty result of ensureLasting means that there is no lasting form, and the object itself
    // is used.
    VALUE value = lasting == VALUE() ? object : lasting;
    if (isStoreReference(value)) {
        // A store reference does not go onto the stack as it is, but as a heap value found for the
        // current frame.
        if (!HeapFindCDBValue(environment.heap, environment.frame, object, &value)) {
            raiseError(SeverityNumber, ScriptError::NoMemory);
            return nullptr;
        }
        if ((i.value == selfSlot || i.value == targetSlot) && environment.frame) {
            // Only self and target are shared, in places 0 and 1: slot 4 gives 4 - 3 = 1. The
            // frame is noted so that forgetSharedSlots can drop them when it ends.
            sharedSlots[i.value - selfSlot] = {object, value, environment.frame};
            sharedLevel = std::max(sharedLevel, environment.frame);
        }
    }
    *--sp = value.word;
    return sp;
}

uint32_t* storeSpecial(uint32_t* sp, Instruction i)
{
    constexpr int windowSlot = 6, goingSlot = 7, viewerSlot = 9;
    const VALUE value{*sp};
    if (i.value == windowSlot || i.value == viewerSlot) {
        const auto change = i.value == windowSlot ? SetCurrentViewerByVALUE : returnToViewer;
        // A change that fails returns null and stops the machine here; otherwise the stored value
        // leaves the stack.
        return change(value) ? sp + 1 : nullptr;
    }
    // The others are lent by the viewer and the message, without a count. Only damaged code writes them.
    if (i.value != goingSlot) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return nullptr;
    }
    specialSlot(goingSlot) = value;
    return sp + 1;
}

}
