// Properties and messages of what a reference names: the road of nearly all that
// scripts do with objects. The object's book and layer become current, stay loaded
// during the call, and are repainted after it when it may have changed their looks.

#include "base/store/references.h"

#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/root.h"
#include "base/model/userproperties.h"
#include "base/objfile/changes.h"
#include "base/store/core.h"
#include "base/store/removedobjects.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/extended.h"
#include "common/guards.h"
#include "pcode/propertyrows.h"

using namespace pcode;

namespace base {
namespace {

template<class T, size_t size> constexpr bool isAmong(T one, const T (&all)[size])
{
    return std::ranges::find(all, one) != std::end(all);
}

// These are read between other work, whose context they leave alone.
bool needsContext(Property property, ObjectClass objectClass)
{
    using enum Property;
    // False here leaves storeContext as it is, and spares an unknown caller the WrongHandle that
    // deliver would give. Of the properties in this list, get answers IdNumber, Object,
    // BookRecord, ClassNumber, PropertyOfName and TypeOfProperty itself; the others come as far as
    // deliver.
    constexpr Property plain[] = {IdNumber,       Name,          Object,       Position,         Size,
                                  BookRecord,     ClassNumber,   UserProperty, UserPropertySize, UserPropertyTwin,
                                  PropertyOfName, TypeOfProperty};
    if (property == BackgroundHandle || property == SkipNavigation)
        return false;
    // A record hotword gets the context even for the plain properties, as makeCurrent also puts
    // the texts of its page in the record fields. The two properties above are tested first, so
    // they go without a context for this class too.
    return objectClass == ObjectClass::RecordHotword || !isAmong(property, plain);
}

bool repaintsAfter(Property property, ARG second)
{
    // A Vertex repaints only while second fits in 16 bits: with 3 it does, unless its row has
    // Unseen, and with 0x10000 it doesn't.
    return !rowOf(property).has(Unseen) && !(property == Property::Vertex && second > 0xFFFF);
}

bool repaintsAfter(StoreMessage message)
{
    // The list is included with STOREMESSAGE expanding to nothing, so the array gets just the
    // entries written with UNSEENMESSAGE. Which macro an entry uses there decides whether its
    // message repaints.
    constexpr StoreMessage unseen[] = {
#define STOREMESSAGE(number, name)
#define UNSEENMESSAGE(number, name) StoreMessage::name,
#include "base/tables/storemessages.def"
    };
    return !isAmong(message, unseen);
}

bool isOnlyValue(Property property, ObjectClass objectClass)
{
    // The rows speak for the built-in classes alone. A set on a foreign class is never taken for a
    // mere change of value, whatever its row says.
    return !isForeign(objectClass) && rowOf(property).has(OnlyValue);
}

// Without a thread nothing is recorded for undo. A field that knows of no instance keeps no caret in mind.
void setCaller(CDBINSTANCE* instance, const Target& target)
{
    // Three cases. A field clears the instance, also when the caller has one. Another record with
    // an instance gets that instance. A record that is no field, without an instance, leaves the
    // one in storeContext alone.
    const bool toField = isField(classOf(target.record));
    const THREADREC* const thread = storeContext.thread;
    if (instance || toField) {
        storeContext.instance = toField ? nullptr : instance;
        storeContext.throughInstance = !toField;
    }
    // The thread survives only a call without an instance, on a record that is no field, in the
    // thread's own book and layer. For a target without a layer, such as a book or a viewer, the
    // book alone is compared. It must go before the message is sent, or changes would be recorded
    // under the wrong thread.
    if (instance || toField
        || (thread && (thread->book != target.book || (target.layer && thread->layer() != target.layer))))
        storeContext.thread = nullptr;
}

// One call on its way to a record. The number is that of a property or of a message, depending on
// the slot.
struct Request {
    Slot slot;
    uint16_t number;
    ARG first, second;
    bool setsContext = true;
    bool repaints = false;
};

// The common way for gets, sets and messages. The order matters: the reference is resolved, then
// book, layer and record are held, then the context is set, and only then is the record asked. The
// locks last until the return, so the repainting at the end still has its layer.
Result<ARG> deliver(CDBID caller, VALUE reference, const Request& request)
{
    CDBINSTANCE* const instance = findInstance(caller);
    // Caller 0 stands for no instance and is let through. Any other number must belong to an
    // instance, unless the request leaves the context alone.
    if (caller && !instance && request.setsContext)
        return Status::WrongHandle;
    TRY_SET(const Target target, resolve(reference));
    // The record of a target is good only while its entries stay loaded, and the message may do
    // anything, so both are held from here on.
    const BookLock book(target.book);
    const HeldLayer layer = holdLayer(target.layer);
    TRY_SET(const RecordLock record, lockNear(target.record, nearOffsetOf(target.record)));
    if (request.setsContext) {
        setCaller(instance, target);
        makeCurrent(target);
    }
    // True only for a set of a property whose row has OnlyValue. It has to stand before the record
    // is asked, as the changes are made during that call.
    const Replaced kind(bookChanges.onlyValues,
                        request.slot == Slot::Set && isOnlyValue(Property(request.number), classOf(target.record)));
    // The result is kept rather than returned at once, since a call that failed may have changed
    // something before it did. The repainting below doesn't depend on it.
    const auto result = ask(ObjSendMsgOP, request.slot, target.record, request.number, request.first, request.second);
    // Books and viewers have no layer and are not repainted here. The layer's record is looked at
    // after the call, not before. For a page its background goes first and the page second; for a
    // background there is no page.
    if (request.repaints && layer && layer->record)
        SyncScreensCore(layer->isPage() ? layer->background : layer.get(), layer->isPage() ? layer.get() : nullptr);
    return result;
}

// Where the list of user properties starts: the record that owns it, and the near handle of the
// list within that record.
struct UserProperties {
    OP owner = nullptr;
    uint16_t list = noNearHandle;
};

// Where they are read and written, as no class of our own has a say in them. No owner: in the usual way.
UserProperties findUserProperties(VALUE reference)
{
    const ObjectClass objectClass = classOfReference(reference);
    if (isForeign(objectClass) || isHotword(objectClass) || objectClass == ObjectClass::Viewer)
        return {};
    // A reference that can't be resolved gives no owner instead of a status. The caller then goes
    // the usual way, where deliver resolves it again and reports why it failed.
    const auto target = resolve(reference);
    if (!target)
        return {};
    const OP record = target->record;
    // The head of the list lies elsewhere in the records of books, of layers and of objects, so
    // the kind of the reference picks the layout to read it with.
    return {record,
            kindOf(reference) == KindCdbBook        ? bookOf(record).userProperties
                : kindOf(reference) == KindCdbLayer ? layerOf(record).userProperties
                                                    : scriptedOf(record).userProperties};
}

// Most of them get a value as long as the one before. False: this one has to be set in the usual way.
bool changeInPlace(VALUE reference, USERPROPREQ& request)
{
    const VALUE value = request.value;
    // Only numbers, strings and immediate values qualify. The empty value and noValue are turned
    // away by name below, even if they pass as immediate.
    const bool isPlain = isNumber(value) || isString(value) || isImmediate(value);
    if (request.mode != USERPROPREQ::Mode::Value || !request.name || !isPlain || value == emptyValue
        || value == noValue)
        return false;
    const UserProperties own = findUserProperties(reference);
    if (!own.owner)
        return false;
    // Sizes are compared before a byte is written: a value stored in 6 bytes can be overwritten by
    // one that takes 6, while one of 7 goes the usual way. So the list never has to move or grow
    // here.
    const auto stored = UserPropGetText(own.owner, own.list, request.name);
    if (stored.empty() || stored.size() != VALUEstreamSize(request.packet, value)
        || !VALUEstoreToStream(request.packet, value, stored))
        return false;
    // Read after the writing, so the request gets the number of the new value and not of the old
    // one.
    request.number = StoredNumber::in(stored);
    const Replaced kind(bookChanges.onlyValues, true);
    // The bytes were written without a message to the record, so the change has to be reported
    // here. onlyValues is set first, for touch to find it.
    touch(own.owner);
    return true;
}

// Objects of C++ code have only properties with names.
Result<ARG> accessExtended(CDBID caller, VALUE value, Slot slot, Property property, ARG first)
{
    // Only for UserProperty is first a request, so it isn't read as one otherwise. Every other
    // property ends in NotSupported.
    USERPROPREQ* const request = property == Property::UserProperty ? pointerIn<USERPROPREQ>(first) : nullptr;
    ExtendedObject* const object = request && request->packet ? extendedObject(request->packet->heap, value) : nullptr;
    if (!object)
        return Status::NotSupported;
    // The book of the caller's thread, if there is one, is held while the object's own code runs.
    const THREADREC* const thread = findThread(caller);
    const BookLock book(thread ? thread->book : nullptr);
    if (slot == Slot::Get)
        return object->getProperty(request->packet, request->name, &request->value);
    object->setProperty(request->packet, request->name, request->value);
    return ARG(0);
}

// Neither the book nor the layer is loaded for this.
Result<uint32_t> idOfReference(VALUE reference)
{
    // Without a book entry the status tells two cases apart: a reference of the store whose entry
    // has gone is NotFound, and a value that was never such a reference is WrongKind.
    if (!bookEntryOf(reference))
        return kindOf(reference) >= KindCdbBook && kindOf(reference) <= KindCdbGraphic ? Status::NotFound
                                                                                       : Status::WrongKind;
    if (isRemovedObject(reference))
        return Status::NotFound;
    const ObjectEntry* const object = findObject(reference);
    const LAYERENTRY* const layer = layerEntryOf(reference);
    // An object's id goes before a layer's. Where there is neither, as for a book, the answer is
    // 0.
    return object ? object->id : layer ? layer->id : 0;
}

Result<ARG> get(CDBID caller, VALUE reference, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::IdNumber: {
        TRY_SET(const uint32_t id, idOfReference(reference));
        return ARG(id);
    }
    case Property::ClassNumber:
        // Called for its check alone: the class can be read from the reference itself, but one
        // whose entry has gone must not get an answer.
        TRY(idOfReference(reference));
        return ARG(classOfReference(reference));
    case Property::BookRecord:
        TRY(idOfReference(reference));
        // Only a layer answers with the handle of its book; books and objects answer 0.
        return kindOf(reference) == KindCdbLayer ? ARG(bookEntryOf(reference)->handle) : 0;
    case Property::Object: {
        TRY(idOfReference(reference));
        TRY_SET(const char* const name, ask(CdbGetClassNameVALUE, reference));
        // For this property first is the packet in which the new string is made.
        TRY_SET(const VALUE text, StrToVALUE(pointerIn<ENVPACKET>(first), name));
        return toArg(text);
    }
    case Property::PropertyOfName:
    case Property::ClassOfName:
    case Property::TypeOfProperty: {
        // These ask the record directly, without the locks, the context and the repainting of
        // deliver.
        TRY_SET(const Target target, resolve(reference));
        return ask(RootGetProp, target.record, property, first, second);
    }
    case Property::UserProperty:
        // Without an owner the property falls through to deliver, which asks the record's class.
        if (const UserProperties own = findUserProperties(reference); own.owner) {
            TRY_SET(const int answer, UserPropGet(own.owner, own.list, pointerIn<USERPROPREQ>(first)));
            return ARG(answer);
        }
        [[fallthrough]];
    default:
        return deliver(
            caller, reference,
            {Slot::Get, uint16_t(property), first, second, needsContext(property, classOfReference(reference))});
    }
}

Result<ARG> set(CDBID caller, VALUE reference, Property property, ARG first, ARG second)
{
    // Without an instance the change may be recorded for undo.
    if (property == Property::UserProperty && findInstance(caller)
        && changeInPlace(reference, *pointerIn<USERPROPREQ>(first)))
        return ARG(0);
    // A set always brings its context along, so an unknown caller is refused even for properties
    // that may be read without one.
    return deliver(caller, reference,
                   {Slot::Set, uint16_t(property), first, second, true, repaintsAfter(property, second)});
}

Result<ARG> send(CDBID caller, VALUE reference, StoreMessage message, ARG first, ARG second)
{
    if (kindOf(reference) == KindExtended)
        return ARG(0);
    if (message != StoreMessage::PageNumber)
        return deliver(caller, reference,
                       {Slot::Message, uint16_t(message), first, second, true, repaintsAfter(message)});
    // The page number is the index of the loaded layer, so no message is needed. Other references
    // are resolved too, and give 0 only if that succeeds.
    TRY_SET(const Target target, resolve(reference));
    return kindOf(reference) == KindCdbLayer ? ARG(target.layer->index) : 0;
}

ARG answerAccess(STATUS* status, auto access)
{
    // While lockHolder is set, every get, set and message fails before its reference is looked at.
    // The three functions with a caller pass through here, and the three without one through them.
    return answer(status, [&] { return lockHolder ? Result<ARG>(Status::Failed) : access(); });
}

}

ARG CdbGetVALUEex(STATUS* status, CDBID instance, VALUE reference, Property property, ARG first, ARG second)
{
    return answerAccess(status, [&] {
        // An extended object has no record that could be resolved, so it is sorted out before get;
        // its branch has no use for second.
        return kindOf(reference) == KindExtended ? accessExtended(instance, reference, Slot::Get, property, first)
                                                 : get(instance, reference, property, first, second);
    });
}

ARG CdbSetVALUEex(STATUS* status, CDBID instance, VALUE reference, Property property, ARG first, ARG second)
{
    return answerAccess(status, [&] {
        return kindOf(reference) == KindExtended ? accessExtended(instance, reference, Slot::Set, property, first)
                                                 : set(instance, reference, property, first, second);
    });
}

ARG CdbSendVALUEex(STATUS* status, CDBID instance, VALUE reference, StoreMessage message, ARG first, ARG second)
{
    // send sorts out extended objects itself: they answer 0 to every message, without a failure.
    return answerAccess(status, [&] { return send(instance, reference, message, first, second); });
}

ARG CdbGetVALUE(STATUS* status, VALUE reference, Property property, ARG first, ARG second)
{
    // Caller 0 has no instance, so setCaller may keep the thread, and with it the recording for
    // undo.
    return CdbGetVALUEex(status, 0, reference, property, first, second);
}

ARG CdbSetVALUE(STATUS* status, VALUE reference, Property property, ARG first, ARG second)
{
    return CdbSetVALUEex(status, 0, reference, property, first, second);
}

ARG CdbSendVALUE(STATUS* status, VALUE reference, StoreMessage message, ARG first, ARG second)
{
    return CdbSendVALUEex(status, 0, reference, message, first, second);
}

}
