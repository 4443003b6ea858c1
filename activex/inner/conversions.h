// Script values, plain C values and VARIANTs, one from the other. Values are made and read by the host.
#pragma once

#include "activex/inner/error.h"
#include "activex/inner/members.h"

namespace activex {

// On whose behalf a conversion is made.
struct Caller {
    ENVPACKET* packet;
    uint16_t instance;
};

// A number, the bits of a single real, the address of a text, or a VALUE, as the type says.
struct ArgumentValue {
    ArgumentType type = ArgumentType::None;
    ARG value = 0;
};

// These answer false when it can't be done. The VARIANT that they fill is the caller's to clear.

// Of numbers, texts and automation objects; emptyValue is the empty text.
bool ScriptValueToVariant(Caller caller, VALUE value, VARIANT& out);
// The same, changed to the type of a parameter of the function.
bool ScriptValueToVariant(Caller caller, VALUE value, VARIANT& out, ITypeInfo& owner, const FUNCDESC& function,
                          size_t parameter);
bool ArgumentToVariant(Caller caller, ArgumentValue argument, VARIANT& out, VARTYPE target);
bool VariantToScriptValue(Caller caller, const VARIANT& variant, VALUE& out);
bool VariantToArgument(Caller caller, const VARIANT& variant, ArgumentValue& out);

// The number of arguments in a list, whose top is the last one; emptyValue has none.
uint32_t countOfList(Caller caller, VALUE list);
// Into as many VARIANTs, in the same order.
bool ScriptListToVariants(Caller caller, VALUE list, std::span<VARIANT> out, ITypeInfo& owner,
                          const FUNCDESC& function);

// Changes a result into one of the types that scripts take.
bool NormalizeVariant(VARIANT& variant);
// To the type of a parameter or property. A colour may be given as "red,green,blue".
bool CoerceVariant(VARIANT& variant, ITypeInfo& owner, const TYPEDESC& type);
// Types that take anything, and objects, leave it as it is.
bool ChangeVariantType(VARIANT& variant, VARTYPE type);

// An argument that a script has left out looks like the empty text, and the other way round. Where the
// member can't do without it, this makes it that text, or no object.
void fillInMissing(VARIANT& variant, VARTYPE wanted);
// Both for all arguments of a call. One that can't be changed is left for the object to refuse.
void fitArguments(ITypeInfo& owner, const FUNCDESC& function, std::span<VARIANT> lastFirst);

// True for the usual values: of the type declared, given for a variant, or small numbers, which scripts send in 16
// bits. Those are widened.
inline bool fitUsual(VARIANT& value, VARTYPE declared)
{
    if (value.vt == VT_I2 && declared == VT_I4)
        value = VariantOfNumber(VT_I4, value.iVal);
    return value.vt == declared || (declared == VT_VARIANT && value.vt != VT_ERROR);
}

// As fitArguments, but without a call when all are usual.
inline void fitUsualArguments(ITypeInfo& owner, const FUNCDESC& function, std::span<VARIANT> lastFirst)
{
    auto parameter = function.parameters.begin();
    for (auto argument = lastFirst.rbegin(); argument != lastFirst.rend(); ++argument, ++parameter) {
        if (parameter == function.parameters.end())
            return;
        if (!fitUsual(*argument, parameter->type.vt))
            return fitArguments(owner, function, lastFirst);
    }
}

constexpr bool IsDispatch(const VARIANT& variant) { return variant.vt == VT_DISPATCH || variant.vt == VT_UNKNOWN; }

}
