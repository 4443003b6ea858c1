// The ways to a member of an automation object, one after the other. The next is tried only when the
// object has refused the one before, so nothing happens twice.

#include "activex/inner/object.h"

#include "platform/storage.h"

namespace activex {
namespace {

// Of one member: with and without its prefix, and in other letters. A script may make up any number.
constexpr int mostSpellings = 4;

// The description of an object without IDispatch, by way of its class. If the class names no
// default interface, the class description itself serves.
CTypeInfoHolder describeByClass(IUnknown* object)
{
    const auto provider = QueryAs<IProvideClassInfo>(object);
    ComPtr<ITypeInfo> coclass;
    if (!provider || FAILED(provider->GetClassInfo(coclass.put())))
        return {};
    const CTypeInfoHolder members = findDefaultInterface(*coclass, DefaultOf::Members);
    return members ? members : coclass;
}

}

// Starts over with a new Held, or with none for null. Calls still under way hold a count of the
// old one and finish with it.
void CAutomationObject::Attach(IUnknown* object)
{
    held_ = object ? new Held : nullptr;
    if (!object)
        return;
    held_->object = object;
    const bool hasDispatch = held_->wrapper.AttachUnknown(object, error);
    if (const CTypeInfoHolder type = hasDispatch ? held_->wrapper.GetTypeInfo(error) : describeByClass(object))
        held_->members.emplace(type);
    // Having no IDispatch or no description is no failure of attaching, so what those attempts
    // have left is wiped.
    error.SetCode(Failure::None);
    GUID classId;
    // Only a persistent object tells its class. Without that, the events can be found only through
    // the type library of the members.
    if (const auto persistent = QueryAs<IPersist>(object))
        persistent->GetClassID(&classId);
    findEvents(classId);
}

// Asks the description first and the object itself only after that, since an object may know names
// that it doesn't describe. The second question can leave a failure in error.
bool CAutomationObject::HasMethod(std::string_view name)
{
    return (members() && members()->FindMemberId(name) != DISPID_UNKNOWN)
        || (dispatch() && held_->wrapper.GetMemberId(name, error) != DISPID_UNKNOWN);
}

// The lookup doesn't tell methods from properties, so both questions have the same answer.
bool CAutomationObject::HasProperty(std::string_view name) { return HasMethod(name); }

// Tries the described way, then the object's own IDispatch. The new value is arguments[0] and may
// be changed in place by the first way, even when that way fails.
bool CAutomationObject::SetPropertyVariant(Member member, std::span<VARIANT> arguments)
{
    // Its own count: the call may run foreign code that attaches another object, and this Held
    // must outlive that.
    const ComPtr<Held> held = held_;
    if (!held || (!held->members && !dispatch()))
        return fail(member.name.empty() ? Failure::UnknownMember : Failure::NoObject);
    if (arguments.empty())
        return fail(Failure::ParameterCount);
    if (held->members && putDescribed(*held, member, arguments))
        return true;
    if (!held->wrapper.GetDispatch() || !mayTryAgain())
        return false;
    // The later way overwrites error, so the first failure is kept for failAsDescribed to choose
    // from.
    const CAutomationError described = error;
    // Without a described type, a left-out value is sent as an empty text.
    fillInMissing(arguments[0], VT_VARIANT);
    const DISPID id = member.name.empty() ? member.id : held->wrapper.GetMemberId(member.name, error);
    return (id != DISPID_UNKNOWN && held->wrapper.putPropertyEitherWay(id, id, arguments, member.name, error))
        || failAsDescribed(*held, member, described);
}

bool CAutomationObject::GetPropertyVariant(Member member, VARIANT& result, std::span<VARIANT> indexes)
{
    const ComPtr<Held> held = held_;
    if (!held || (!held->members && !dispatch()))
        return fail(Failure::NoObject);
    // The comma makes this true whatever NormalizeVariant answers: a type that it doesn't know is
    // still a property that was read.
    return getProperty(*held, member, result, indexes) && (NormalizeVariant(result), true);
}

// The result is normalized only after one of the ways has succeeded. The second way decides for
// itself, from the error of the first, whether it may try.
bool CAutomationObject::CallMethodVariant(Member member, VARIANT& result, std::span<VARIANT> arguments)
{
    const ComPtr<Held> held = held_;
    if (!held || (!held->members && !dispatch()))
        return fail(Failure::UnknownMember);
    if (!(held->members && callDescribed(*held, member, result, arguments))
        && !callUndescribed(*held, member, result, arguments))
        return false;
    NormalizeVariant(result);
    return true;
}

// The events are looked up by class id and by the type library of the members. With neither a
// library nor a class id there is nothing to start from.
void CAutomationObject::findEvents(const GUID& classId)
{
    ComPtr<ITypeLib> library;
    if (members())
        members()->typeInfo().GetContainingTypeLib(library.put());
    if (!members() || (!library && classId.isNull()))
        return;
    if (const CTypeInfoHolder type =
            findDefaultInterface(MakeTypeLibReference(classId, library.get()), DefaultOf::Events))
        held_->events.emplace(type);
}

bool CAutomationObject::fail(Failure failure, std::string_view name)
{
    // Clears lastResult too, which SetCodeAndText alone would keep. The failure then counts as one
    // where the object wasn't asked, and the next way stays open.
    error.SetCode(Failure::None);
    error.SetCodeAndText(failure, name);
    return false;
}

bool CAutomationObject::invokeDescribed(const Held& held, DISPID id, INVOKEKIND kind, std::span<VARIANT> arguments,
                                        VARIANT* result, std::string_view name)
{
    // Fails without calling the object, so mayTryAgain holds afterwards.
    if (id == DISPID_UNKNOWN)
        return fail(Failure::UnknownName, name);
    Outcome outcome;
    // The outcome has the last word: if it holds a success code, this still counts as done.
    if (!held.members->InvokeMember(held.wrapper.GetDispatch(), id, kind, arguments, result, outcome))
        return !error.SetFromHResult(outcome.result, &outcome.exception, name, outcome.badArgument);
    error.SetCode(Failure::None);
    return true;
}

bool CAutomationObject::putDescribed(const Held& held, Member member, std::span<VARIANT> arguments)
{
    // For a put by id no property is found by name, and both ways use the id as given.
    DISPID byValue = member.id, byReference = member.id;
    if (const CPropertyDescriptor* const property = held.members->find(member.name)) {
        if (!fitUsual(arguments[0], property->type.vt)) {
            fillInMissing(arguments[0], property->declaredType);
            CoerceVariant(arguments[0], held.members->typeInfo(), property->type);
        }
        byValue = property->putId;
        byReference = property->putRefId != DISPID_UNKNOWN ? property->putRefId : byValue;
        // A property that can only be set by reference takes objects alone.
        if (byValue == DISPID_UNKNOWN && byReference != DISPID_UNKNOWN && !IsDispatch(arguments[0]))
            return fail(Failure::TypeMismatch, member.name);
    }
    // By value first. By reference follows only for an object, and only if the first try was
    // refused or had no id to call.
    return invokeDescribed(held, byValue, DISPATCH_PROPERTYPUT, arguments, nullptr, member.name)
        || (IsDispatch(arguments[0]) && mayTryAgain()
            && invokeDescribed(held, byReference, DISPATCH_PROPERTYPUTREF, arguments, nullptr, member.name));
}

// An id from the description is tried first, then the id that the object itself gives for the
// name. With an empty name both tries use the caller's id.
bool CAutomationObject::getProperty(const Held& held, Member member, VARIANT& result, std::span<VARIANT> indexes)
{
    if (held.members) {
        const CPropertyDescriptor* const property = held.members->find(member.name);
        if (invokeDescribed(held, property ? property->getId : member.id, DISPATCH_PROPERTYGET, indexes, &result,
                            member.name))
            return true;
        if (!held.wrapper.GetDispatch() || !mayTryAgain())
            return false;
    }
    const DISPID id = member.name.empty() ? member.id : held.wrapper.GetMemberId(member.name, error);
    return id != DISPID_UNKNOWN && held.wrapper.GetProperty(id, indexes, result, member.name, error);
}

bool CAutomationObject::callDescribed(Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments)
{
    const DISPID id = member.name.empty() ? member.id : held.members->FindMemberId(member.name);
    const FUNCDESC* const function = held.members->findCallable(id);
    // Remembers the spelling so that later calls by this name can skip the lookup. It happens
    // before the call, so a call that fails is remembered too. After four spellings of one id,
    // further ones still work but are looked up each time.
    if (id != DISPID_UNKNOWN && !member.name.empty()
        && std::ranges::count(held.known, id, &KnownMember::id) < mostSpellings)
        held.known.push_front({std::string(member.name), id, function});
    // Changes the arguments in place; the later ways get them as fitted here.
    if (function)
        fitArguments(held.members->typeInfo(), *function, arguments);
    // An id without a callable function is read as a property.
    return invokeDescribed(held, id, function ? function->invkind : DISPATCH_PROPERTYGET, arguments, &result,
                           member.name);
}

// Takes over when a call through a remembered member has failed. The outcome goes into error
// first, because callUndescribed judges by it whether a further try is allowed.
bool CAutomationObject::callAfterFailure(const Held& held, const KnownMember& member, const Outcome& outcome,
                                         VARIANT& result, std::span<VARIANT> arguments)
{
    error.SetCode(Failure::None);
    error.SetFromHResult(outcome.result, &outcome.exception, member.name, outcome.badArgument);
    return callUndescribed(held, member.name.c_str(), result, arguments);
}

// Keeps the error of the described call, which callLate overwrites, so that the better of the two
// can be reported.
bool CAutomationObject::callUndescribed(const Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments)
{
    const CAutomationError described = error;
    return (mayTryAgain() && callLate(held, member, result, arguments)) || failAsDescribed(held, member, described);
}

// The description knows best what is wrong with a call by name, unless a later way has reached the member.
bool CAutomationObject::failAsDescribed(const Held& held, Member member, const CAutomationError& described)
{
    // If the description found a type mismatch and the object then just didn't know the name, the
    // mismatch is reported. If the later way ended in an exception, the member was reached and its
    // exception stays.
    if (held.members && !member.name.empty() && mayTryAgain() && described.code != Failure::UnknownName)
        error = described;
    return false;
}

bool CAutomationObject::callLate(const Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments)
{
    const CDispatchWrapper& wrapper = held.wrapper;
    const DISPID id = member.name.empty() ? member.id : wrapper.GetMemberId(member.name, error);
    // The object doesn't know the name, but its description may list it as a property, which is
    // then read with the arguments as indexes.
    if (id == DISPID_UNKNOWN)
        return held.members && held.members->find(member.name) && getProperty(held, member, result, arguments);
    // Called as a method first; only a refusal leads to reading it as a property with the same id.
    return wrapper.CallMember({id, DISPATCH_METHOD, arguments, &result}, member.name, error)
        || (mayTryAgain() && wrapper.GetProperty(id, arguments, result, member.name, error));
}

// Without a result the object wasn't even asked.
bool CAutomationObject::mayTryAgain() const { return error.lastResult == 0 || wasRefused(error.lastResult); }

}
