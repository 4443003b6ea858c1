// The root class: it counts the records of each class of a book, and tells what the
// book's class table knows about a record's properties.

#include "base/model/root.h"

#include "base/model/answer.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/store/classfacts.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "pcode/property.h"

namespace base {
namespace {

// The zero class, passed where a question concerns the class of the object itself and not one that
// the caller names.
constexpr ObjectClass ownClass{};

Answer askByName(OP object, Property question, ENVPACKET* packet, const char* name)
{
    const auto property = CdbClassFindPropByName(object, ownClass, name);
    // NotSupported from the search is reported as UnknownClass. Other failures keep their own
    // status.
    if (!property)
        return {noValue, property.status() == Status::NotSupported ? Status::UnknownClass : property.status()};
    switch (question) {
    case Property::PropertyInfo:
        // This question is passed on by name, the others by the number just found. The search
        // above still decides whether the name is known at all.
        return CdbClassPropInfo(object, packet, name);
    case Property::PropertyEnum:
        return CdbClassPropEnumPairs(object, packet, *property);
    case Property::PropertyEnumString:
        return CdbClassPropEnumNames(object, packet, *property);
    case Property::PropertyEnumInt:
        return CdbClassPropEnumValues(object, packet, *property);
    // Stands for PropertyEnumRange, the only other question that `get` sends here.
    default:
        return CdbClassPropRange(object, packet, *property);
    }
}

// Fetches the allowed pairs of the property, compares the value with them and frees them again.
Answer checkValue(OP object, ENVPACKET* packet, const PropertyValueCheck& check)
{
    const auto pairs = CdbClassPropEnumPairs(object, packet, check.property);
    if (!pairs)
        return {noValue, pairs.status()};
    // A value that isn't valid gets noValue without being compared, and without an error status of
    // its own.
    const Answer checked =
        VALUEvalidate(packet, check.value) ? CdbClassPropEnumValue(packet, *pairs, check.value) : noValue;
    // The pairs belong to this function, so they are freed whichever way the check went.
    VALUEfree(packet, *pairs);
    return checked;
}

Answer className(OP object, ENVPACKET* packet)
{
    const auto name = storedNameOfClass(object, classOf(object));
    return name ? StrToVALUE(packet, *name) : Answer(emptyValue, name.status());
}

Answer get(OP object, Property property, ARG first, ARG second)
{
    // What the two arguments mean depends on the question. These readings are used only by the
    // cases that pass pointers; others, such as TypeOfProperty, take the same arguments as a class
    // and a property number.
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    const char* const name = pointerIn<const char>(second);
    switch (property) {
    case Property::Object:
        return className(object, packet);
    case Property::PropertyNames:
        return CdbClassPropList(object, packet, pointerIn<const Property>(second));
    case Property::PropertyInfo:
    case Property::PropertyEnum:
    case Property::PropertyEnumString:
    case Property::PropertyEnumInt:
    case Property::PropertyEnumRange:
        return askByName(object, property, packet, name);
    case Property::PropertyOfName:
        return CdbClassFindPropByName(object, ObjectClass(first), name);
    case Property::ClassOfName:
        return CdbClassNumberFromName(object, name);
    case Property::TypeOfProperty:
        return CdbClassPropType(object, ObjectClass(first), Property(second));
    case Property::SourceOfClass:
        return CdbClassSource(object, ObjectClass(first));
    case Property::CheckedValue:
        return checkValue(object, packet, *pointerIn<const PropertyValueCheck>(second));
    case Property::NameOfProperty:
        return CdbClassPropNameVALUE(object, packet, ownClass, Property(second));
    default:
        // Questions that the class table can't answer go to the default procedure, which answers a
        // few and reports the rest as not supported.
        return relay(RootDefaultGetProp, object, property, first, second);
    }
}

}

ARG RootMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    return RootDefaultMsgProc(status, object, message, first, second);
}

ARG RootGetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return get(object, property, first, second); });
}

ARG RootSetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return RootDefaultSetProp(status, object, property, first, second);
}

// Keeps the use count of the record's class in step with the record: initialising or reading one
// adds a use, and freeing it gives the use back. Messages not named here answer 0 and leave the
// status alone.
ARG RootDefaultMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG)
{
    switch (message) {
    case StoreMessage::Free:
        answer(status, [&] { return RootReleaseClass(object); });
        return 0;
    case StoreMessage::Initialise:
    case StoreMessage::ReadExtraData:
        answer(status, [&] { return RootAddClassUse(object); });
        return 0;
    case StoreMessage::Prepare:
        return 1;
    case StoreMessage::RebindToBook:
        answer(status, [&] { return RootRebindClass(object, pointerIn<const RebindRequest>(first)); });
        return 0;
    case StoreMessage::MoveToContainer:
        *status = STATUS(Status::OutsideGroup);
        return 0;
    default:
        return 0;
    }
}

ARG RootDefaultGetProp(STATUS* status, OP object, Property property, ARG, ARG)
{
    if (property == Property::BookRecord)
        return toArg(BookRecordOfFile(fileOfRecord(object)));
    if (property == Property::LayerObjects)
        return 1;
    // ReservedQuestion answers 0 without an error, unlike other questions unknown here.
    if (property != Property::ReservedQuestion)
        *status = STATUS(Status::NotSupported);
    return 0;
}

ARG RootDefaultSetProp(STATUS* status, OP, Property, ARG, ARG)
{
    *status = STATUS(Status::NotSupported);
    return 0;
}

Result<void> RootAddClassUse(OP object) { return ClassEntryAddUse(object, classOf(object)); }

// The use is given back under the class that the object has at this moment, so its class must not
// change between adding and releasing without a rebind.
Result<void> RootReleaseClass(OP object) { return ClassEntryRelease(object, classOf(object)); }

// A class number holds only within one book. The class is therefore described by name, source and
// kind, and looked up again in the table of the copy's book: number 3 here may be 7 there.
Result<void> RootRebindClass(OP object, const RebindRequest* request)
{
    const OP copy = request->copy;
    const ObjectClass own = classOf(object);
    TRY_SET(const char* const name, storedNameOfClass(object, own));
    TRY_SET(const char* const source, CdbClassSource(object, own));
    TRY_SET(const SourceKind kind, CdbLinkedClassIndex(object, own));
    TRY_SET(const uint16_t number, CdbClassTblFind(copy, name, source, kind));
    // The new number is set before the use is added, because RootAddClassUse reads the class from
    // the copy. If a lookup above fails, the copy is left as it was and no use is counted.
    ObjSetNearTag(copy, number);
    return RootAddClassUse(copy);
}

}
