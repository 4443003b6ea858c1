// Connects an automation object's events with their target, and the two properties by which scripts do that.

#include "activex/inner/object.h"
#include "activex/inner/sinks.h"
#include "platform/text.h"

namespace activex {
namespace {

// It never ends: values may end behind this library's end.
std::vector<CVlkSimpleOLEDispatch*>& registeredObjects()
{
    static auto& all = *new std::vector<CVlkSimpleOLEDispatch*>;
    return all;
}

bool isNamed(std::string_view name, std::string_view own)
{
    return name.size() == own.size() && AsciiCompare(name, own) == 0;
}

// Asked first by the four members below, so these two names hide members of the object that are
// called the same.
bool isOwnProperty(std::string_view name)
{
    return isNamed(name, eventTargetName) || isNamed(name, suspendMessagesName);
}

}

CVlkSimpleOLEDispatch::CVlkSimpleOLEDispatch(uint16_t instance) : CAutomationObject(instance) {}

// Also takes the object out of the list; otherwise ReleaseAllDispatchObjects would follow a
// pointer to it after its end.
CVlkSimpleOLEDispatch::~CVlkSimpleOLEDispatch() { ReleaseAll(); }

void CVlkSimpleOLEDispatch::Attach(IUnknown* object, Registered registered)
{
    // Drops the former object with its events and its entry in the list, so that attaching again
    // can't enter this one twice.
    ReleaseAll();
    CAutomationObject::Attach(object);
    if (object && registered == Registered::Yes)
        registeredObjects().push_back(this);
}

void CVlkSimpleOLEDispatch::ReleaseAll()
{
    // The order matters: DisconnectEvents needs the held object to find the connection point, so
    // the base class lets go of it last. Erasing one that was not registered changes nothing.
    std::erase(registeredObjects(), this);
    DisconnectEvents();
    CAutomationObject::ReleaseAll();
}

bool CVlkSimpleOLEDispatch::HasProperty(std::string_view name)
{
    return isOwnProperty(name) || CAutomationObject::HasProperty(name);
}

bool CVlkSimpleOLEDispatch::SetPropertyVariant(Member member, std::span<VARIANT> arguments, uint16_t owner)
{
    if (!isOwnProperty(member.name))
        return CAutomationObject::SetPropertyVariant(member, arguments);
    if (arguments.size() != 1)
        return fail(Failure::ParameterCount);
    // The argument's ulVal is taken as the script value itself, without a conversion; the other
    // property is first changed to a boolean.
    if (isNamed(member.name, eventTargetName))
        setEventTarget({arguments[0].ulVal}, owner);
    else if (ChangeVariantType(arguments[0], VT_BOOL))
        suspended_ = arguments[0].boolVal == VARIANT_TRUE;
    else
        return fail(Failure::TypeMismatch);
    return true;
}

bool CVlkSimpleOLEDispatch::GetPropertyVariant(Member member, VARIANT& result, std::span<VARIANT> indexes)
{
    if (!isOwnProperty(member.name))
        return CAutomationObject::GetPropertyVariant(member, result, indexes);
    if (!indexes.empty())
        return fail(Failure::ParameterCount);
    // Who has counted the target answers for it.
    result =
        isNamed(member.name, eventTargetName) ? VariantOfNumber(VT_I4, emptyValue.word) : VariantOfBool(suspended_);
    return true;
}

bool CVlkSimpleOLEDispatch::CallMethodVariant(Member member, VARIANT& result, std::span<VARIANT> arguments)
{
    // A script may also call these two like methods. The arguments then count as indexes, so
    // giving one fails with ParameterCount.
    return isOwnProperty(member.name) ? GetPropertyVariant(member, result, arguments)
                                      : CAutomationObject::CallMethodVariant(member, result, arguments);
}

void CVlkSimpleOLEDispatch::ConnectEvents(const GUID& classId, uint16_t owner, VALUE target)
{
    DisconnectEvents();
    ownerId_ = owner;
    // setEventTarget passes a null class, which keeps the events already found; they are looked up
    // when there are none yet or a class is named.
    if (!events() || !classId.isNull())
        findEvents(classId);
    // Without a connection point sink_ stays empty, and a later setEventTarget tries to connect
    // anew.
    if (const ComPtr<IConnectionPoint> point = findConnectionPoint()) {
        sink_ = new ObjectEventSink(*this);
        // Set before Advise, so that an event fired during that call already finds its target.
        eventTarget_ = target;
        GuardedCall([&] { return point->Advise(sink_.get(), &cookie_); });
    }
}

void CVlkSimpleOLEDispatch::DisconnectEvents()
{
    if (!sink_)
        return;
    // The object may hold the sink for longer, so it is cut off from this owner before Unadvise.
    // As sink_ is empty by then, a nested call returns at once.
    std::exchange(sink_, {})->disown();
    eventTarget_ = noValue;
    if (const ComPtr<IConnectionPoint> point = findConnectionPoint())
        GuardedCall([&] { return point->Unadvise(std::exchange(cookie_, 0)); });
}

ComPtr<IConnectionPoint> CVlkSimpleOLEDispatch::findConnectionPoint() const
{
    ComPtr<IConnectionPoint> point;
    // events() is tested first, since held_ is followed only when there are some. Whatever step
    // fails, the caller gets a null pointer.
    if (const auto container = QueryAs<IConnectionPointContainer>(events() ? held_->object.get() : nullptr))
        GuardedCall([&] { return container->FindConnectionPoint(events()->guid(), point.put()); });
    return point;
}

void CVlkSimpleOLEDispatch::setEventTarget(VALUE target, uint16_t owner)
{
    // Either empty value disconnects. While a sink is there a new target just replaces the old
    // one, and the connection and ownerId_ stay as they are.
    if (target == noValue || target == emptyValue)
        DisconnectEvents();
    else if (sink_)
        eventTarget_ = target;
    else
        ConnectEvents({}, owner, target);
}

void ReleaseAllDispatchObjects()
{
    // ReleaseAll takes its object out of the list, which ends the loop. The last entry is fetched
    // anew each time because a release may change the list; an iterator would not survive that.
    while (!registeredObjects().empty())
        registeredObjects().back()->ReleaseAll();
}

}
