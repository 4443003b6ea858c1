// Late-bound calls, and the second tries that objects in the wild need. A call that may have done
// something is never made again.

#include "activex/inner/wrapper.h"

#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "base/model/arguments.h"
#include "base/value/value.h"
#include "platform/settings.h"

namespace activex {
namespace {

// Makes late-bound calls on the automation object in dispatch_ and reports each outcome as a bool,
// with the reason in the caller's CAutomationError. Script values and lists become VARIANTs on the
// way in, and results are converted back on the way out; property gets, property puts and method
// calls all meet in Invoke. An object has to be attached first, otherwise the calls end in
// NoObject. Member ids come from the caller, who may have asked GetMemberId for them, and
// DISPID_UNKNOWN marks a member that isn't there.
bool fail(CAutomationError& error, Failure failure, std::string_view name = {})
{
    error.SetCode(Failure::None);
    error.SetCodeAndText(failure, name);
    return false;
}

// Of a property the arguments are indexes.
bool blameIndexes(CAutomationError& error)
{
    if (error.code == Failure::ParameterCount)
        error.SetCode(Failure::IndexCount);
    // False whether or not the code was changed, so that it can follow || without turning a
    // failure into a success.
    return false;
}

// As an argument, the result is converted straight into out; otherwise it becomes a script value,
// and out is labelled Variant. A TypeMismatch from here means that the call itself has already
// been made.
bool giveResult(Caller caller, const VARIANT& result, ResultAs form, ArgumentValue& out, CAutomationError& error)
{
    VALUE value;
    const bool isGiven = form == ResultAs::Argument ? VariantToArgument(caller, result, out)
                                                    : VariantToScriptValue(caller, result, value);
    if (form == ResultAs::ScriptValue)
        out = {ArgumentType::Variant, toArg(value)};
    return isGiven || fail(error, Failure::TypeMismatch);
}

}

bool CDispatchWrapper::AttachDispatch(IDispatch* object, CAutomationError& error)
{
    // Null is stored too: it replaces the earlier object and leaves InObject in error.
    dispatch_ = object;
    error.SetCode(object ? Failure::None : Failure::InObject);
    return object != nullptr;
}

bool CDispatchWrapper::AttachUnknown(IUnknown* object, CAutomationError& error)
{
    ComPtr<IDispatch> found;
    // An internal error is reported for a null object and for one that claims success but hands
    // out nothing. An object that simply has no IDispatch gets no such report, and ends as
    // InObject like the others.
    if (!object)
        reportInternalError("BRISDISP", 564);
    else if (SUCCEEDED(object->QueryInterface(IDispatch::iid, found.putVoid())) && !found)
        reportInternalError("BRISDISP", 574);
    return AttachDispatch(found.get(), error);
}

CTypeInfoHolder CDispatchWrapper::GetTypeInfo(CAutomationError& error) const
{
    CTypeInfoHolder type;
    if (dispatch_)
        error.SetFromHResult(GuardedCall([&] { return dispatch_->GetTypeInfo(0, LOCALE_USER_DEFAULT, type.put()); }),
                             nullptr, {});
    else
        fail(error, Failure::NoObject);
    return type;
}

DISPID CDispatchWrapper::GetMemberId(std::string_view name, CAutomationError& error) const
{
    // The lambda may be asked for more than one spelling, so a refusal becomes DISPID_UNKNOWN and
    // stays out of error. Only the final outcome is reported below.
    const DISPID found = findWithoutPrefix(name, [&](std::string_view tried) {
        DISPID id = DISPID_UNKNOWN;
        const auto ask = [&] { return dispatch_->GetIDsOfNames(tried, LOCALE_SYSTEM_DEFAULT, &id); };
        return dispatch_ && SUCCEEDED(GuardedCall(ask)) ? id : DISPID_UNKNOWN;
    });
    error.SetCode(Failure::None);
    if (found == DISPID_UNKNOWN)
        fail(error, dispatch_ ? Failure::UnknownName : Failure::NoObject, name);
    return found;
}

bool CDispatchWrapper::Invoke(const Invocation& call, std::string_view name, CAutomationError& error) const
{
    // A script that hears of an event may let go of this wrapper.
    const ComPtr<IDispatch> object = dispatch_;
    if (!object)
        return fail(error, Failure::NoObject);
    const auto invoke = [&](VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument) {
        return withParameters(call, [&](DISPPARAMS& parameters) {
            return GuardedCall(
                [&] {
                    // IDispatch::Invoke reserves its second parameter, which has to be IID_NULL.
                    return object->Invoke(call.id, IID_NULL, LOCALE_SYSTEM_DEFAULT, call.flags, &parameters, result,
                                          exception, badArgument);
                },
                CO_E_ERRORINDLL);
        });
    };
    Outcome first;
    // The first try is kept whole, since its result decides about a second one and its details are
    // what gets reported.
    first.result = invoke(call.result, &first.exception, &first.badArgument);
    // Some objects refuse a call that asks for more than they have to give.
    const bool isDone = SUCCEEDED(first.result)
        || (wasRefused(first.result) && first.result != DISP_E_MEMBERNOTFOUND
            && SUCCEEDED(invoke(nullptr, nullptr, nullptr)));
    // SetFromHResult answers true for a failure, hence the negation. When both tries fail the
    // first is blamed, because the second passes null for the exception and the bad argument and
    // so learns no details.
    return !error.SetFromHResult(isDone ? S_OK : first.result, &first.exception, name, first.badArgument);
}

bool CDispatchWrapper::CallMember(const Invocation& call, std::string_view name, CAutomationError& error) const
{
    // An unknown id ends here without touching error, which keeps what it held before.
    return call.id != DISPID_UNKNOWN && Invoke(call, name, error);
}

bool CDispatchWrapper::PutProperty(DISPID id, std::span<const VARIANT> arguments, PutBy how, std::string_view name,
                                   CAutomationError& error) const
{
    if (id == DISPID_UNKNOWN)
        return fail(error, Failure::NotSettableNow);
    // Besides the value, the arguments are indexes, so a wrong parameter count is told as a wrong
    // index count.
    return Invoke({id, how == PutBy::Value ? DISPATCH_PROPERTYPUT : DISPATCH_PROPERTYPUTREF, arguments}, name, error)
        || blameIndexes(error);
}

bool CDispatchWrapper::putPropertyEitherWay(DISPID id, DISPID idByReference, std::span<const VARIANT> arguments,
                                            std::string_view name, CAutomationError& error) const
{
    // By reference is tried only for an object, and only when the put by value was refused or had
    // no id to call. With id 5 and no idByReference, both tries use 5; with only idByReference
    // known, the first fails before any call and the second uses that id. The unknown id is tested
    // before lastResult, as no call has set that one then.
    return PutProperty(id, arguments, PutBy::Value, name, error)
        || (!arguments.empty() && IsDispatch(arguments[0]) && (id == DISPID_UNKNOWN || wasRefused(error.lastResult))
            && PutProperty(idByReference != DISPID_UNKNOWN ? idByReference : id, arguments, PutBy::Reference, name,
                           error));
}

bool CDispatchWrapper::GetProperty(DISPID id, std::span<const VARIANT> indexes, VARIANT& result, std::string_view name,
                                   CAutomationError& error) const
{
    if (id == DISPID_UNKNOWN)
        return fail(error, Failure::NotGettableNow);
    return Invoke({id, DISPATCH_PROPERTYGET, indexes, &result}, name, error) || blameIndexes(error);
}

bool CDispatchWrapper::SetPropertyFromScript(Caller caller, const CPropertyDescriptor& property, ArgumentValue value,
                                             CAutomationError& error) const
{
    OwnedVariant variant;
    if (!ArgumentToVariant(caller, value, variant, property.declaredType))
        return fail(error, Failure::TypeMismatch);
    // A value alone can't say which element is meant, so a property with parameters is refused
    // before the object is called.
    if (property.parameterCount > 0)
        return fail(error, Failure::IndexCount);
    return putPropertyEitherWay(property.putId, property.putRefId, {static_cast<VARIANT*>(&variant), 1}, property.name,
                                error);
}

bool CDispatchWrapper::GetPropertyToScript(Caller caller, const CPropertyDescriptor& property, VALUE indexes,
                                           ResultAs form, ArgumentValue& out, CAutomationError& error) const
{
    VariantList arguments(countOfList(caller, indexes));
    if (arguments.size() != property.parameterCount)
        return fail(error, Failure::IndexCount);
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        VALUE index;
        CDatum datum;
        // Indexes are passed as VT_I2 and must survive the narrowing: 32767 does, while 40000
        // would turn into -25536 and is refused as BadIndex.
        if (!host::VLGetStackElement(caller.packet, &index, indexes, i, caller.instance)
            || !host::VLVALUEtoC(caller.packet, KindInteger, &datum, index, caller.instance)
            || datum.number != int16_t(datum.number))
            return fail(error, Failure::BadIndex);
        arguments[i] = VariantOfNumber(VT_I2, datum.number);
    }
    OwnedVariant result;
    // The wanted form counts only without indexes; a read with indexes gives a script value in any
    // case.
    return GetProperty(property.getId, arguments, result, property.name, error)
        && giveResult(caller, result, indexes == emptyValue ? form : ResultAs::ScriptValue, out, error);
}

bool CDispatchWrapper::CallMethodWithScriptArgs(Caller caller, const CMemberTable& methods, const FUNCDESC& function,
                                                VALUE list, ResultAs form, ArgumentValue& out,
                                                CAutomationError& error) const
{
    VariantList arguments(countOfList(caller, list));
    if (!ScriptListToVariants(caller, list, arguments, methods.typeInfo(), function))
        return fail(error, Failure::TypeMismatch);
    OwnedVariant result;
    // invkind can serve as the call flags because the INVOKEKIND values equal the DISPATCH_ flags,
    // such as 1 for a method.
    return CallMember({function.memid, function.invkind, arguments, &result}, function.name, error)
        && giveResult(caller, result, form, out, error);
}

}
