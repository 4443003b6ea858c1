// Calls through the IDispatch of one object. Each operation answers whether it has succeeded, and leaves
// the reason in the record that it is given.
#pragma once

#include "activex/inner/conversions.h"

namespace activex {

enum class PutBy { Value, Reference };
// In which form a result is wanted: as a VALUE (ArgumentType::Variant), or plain where there is such a form.
enum class ResultAs { ScriptValue, Argument };

class CDispatchWrapper {
public:
    bool AttachDispatch(IDispatch* object, CAutomationError& error);
    bool AttachUnknown(IUnknown* object, CAutomationError& error);
    // Without a count; null while none is attached.
    IDispatch* GetDispatch() const { return dispatch_.get(); }
    CTypeInfoHolder GetTypeInfo(CAutomationError& error) const;

    // With the prefix or without. DISPID_UNKNOWN when the object doesn't know it.
    DISPID GetMemberId(std::string_view name, CAutomationError& error) const;

    // Arguments are the last one first, a new value before them. The name is for messages.
    bool Invoke(const Invocation& call, std::string_view name, CAutomationError& error) const;
    bool CallMember(const Invocation& call, std::string_view name, CAutomationError& error) const;
    bool PutProperty(DISPID id, std::span<const VARIANT> arguments, PutBy how, std::string_view name,
                     CAutomationError& error) const;
    // An object that isn't taken by value is put by reference.
    bool putPropertyEitherWay(DISPID id, DISPID idByReference, std::span<const VARIANT> arguments,
                              std::string_view name, CAutomationError& error) const;
    bool GetProperty(DISPID id, std::span<const VARIANT> indexes, VARIANT& result, std::string_view name,
                     CAutomationError& error) const;

    // The value is a VALUE when its type is ArgumentType::Variant, else in the form of the property's own type.
    bool SetPropertyFromScript(Caller caller, const CPropertyDescriptor& property, ArgumentValue value,
                               CAutomationError& error) const;
    // Indexes and arguments are lists with the last one on top, or emptyValue.
    bool GetPropertyToScript(Caller caller, const CPropertyDescriptor& property, VALUE indexes, ResultAs form,
                             ArgumentValue& out, CAutomationError& error) const;
    bool CallMethodWithScriptArgs(Caller caller, const CMemberTable& methods, const FUNCDESC& function, VALUE arguments,
                                  ResultAs form, ArgumentValue& out, CAutomationError& error) const;

private:
    ComPtr<IDispatch> dispatch_;
};

}
