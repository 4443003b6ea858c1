// Conversions on the way into a control and out of it.

#include "activex/inner/conversions.h"

#include "activex/inner/host.h"
#include "base/model/arguments.h"
#include "base/store/automation.h"
#include "base/store/keywords.h"
#include "platform/text.h"

#include <bit>

namespace activex {
namespace {

// Asks the host to turn a script value into the C form that kind names. Only the datum member
// belonging to that kind may be read afterwards: text for KindString, real for KindDouble, number
// for KindInteger and KindLong.
bool read(Caller caller, VALUE value, KIND kind, CDatum& datum)
{
    return host::VLVALUEtoC(caller.packet, kind, &datum, value, caller.instance);
}

// Asks for KindDouble whatever kind the value has, and leaves out untouched when the host
// declines.
bool readReal(Caller caller, VALUE value, VARIANT& out)
{
    CDatum datum;
    if (!read(caller, value, KindDouble, datum))
        return false;
    out = VariantOfReal(datum.real);
    return true;
}

// Only an extended value of the sub type AutomationForwarded carries an automation object. The sub
// type is checked first, so the host is never asked for an IDispatch of some other extended value.
bool readObject(Caller caller, VALUE value, VARIANT& out)
{
    uint16_t subType = 0;
    IDispatch* object = nullptr;
    if (!host::VLVALUEextendedSubType(caller.packet, value, &subType, caller.instance) || subType != AutomationForwarded
        || !host::VLVALUEidispatchGetIDispatch(caller.packet, value, &object, caller.instance))
        return false;
    // Detaching hands the count of the ComPtr to the variant. Otherwise the end of the ComPtr
    // would release what VariantClear releases again later.
    out = VariantOfPointer(VT_DISPATCH, ComPtr(object).detach());
    return true;
}

// The host gets only the address of datum, so T must have the layout that kind stands for. Callers
// here pass int32_t for KindInteger and KindLong, and double for KindDouble.
template<class T> bool make(Caller caller, VALUE& out, KIND kind, T datum)
{
    return host::VLCtoVALUE(caller.packet, &out, kind, &datum, caller.instance);
}

// Of the types that are whole numbers of up to 32 bits. Scripts get no addresses: only whether there is one.
int32_t numberIn(const VARIANT& variant)
{
    switch (variant.vt) {
    case VT_I2:
        return variant.iVal;
    case VT_UI2:
        return variant.uiVal;
    case VT_I1:
    case VT_UI1:
        return variant.bVal;
    case VT_UNKNOWN:
    case VT_BLOB:
        return variant.byref != nullptr;
    // Reads the 32 bits as signed. A VT_UI4 of 4294967295 comes out as -1, and VariantToArgument
    // gets the old number back by its cast to uint32_t. Types of 64 bits must not come here, as
    // half of them would be lost.
    default:
        return variant.lVal;
    }
}

// Reads a colour written as three decimal numbers. In "255,128,0" the commas are at 3 and 7, so
// the parts start at 0, 4 and 8 and give RGB(255, 128, 0), which is 33023. A text with fewer than
// two commas is no colour, and CoerceVariant then treats it like any other text.
std::optional<COLORREF> colorOfText(const std::string& text)
{
    constexpr size_t longest = 98;
    // Without a comma, first + 1 wraps round to 0 and the second search fails as well, so both can
    // be looked up before either is tested.
    const size_t first = text.find(','), second = text.find(',', first + 1);
    if (text.size() > longest || first == text.npos || second == text.npos)
        return {};
    // Each part runs on to the end of the text; the number ends where its digits do, at the comma.
    const auto part = [&](size_t from) {
        return IntegerOfText(std::string_view(text).substr(from), 10, nullptr, Excess::LowBits);
    };
    return RGB(part(0), part(first + 1), part(second + 1));
}

}

bool ScriptValueToVariant(Caller caller, VALUE value, VARIANT& out)
{
    // Overwrites without VariantClear, so out must not own a string or an object on entry.
    out = {};
    CDatum datum;
    // The empty value goes to a control as an empty text, not as VT_EMPTY, and the host isn't
    // asked about it.
    if (value == emptyValue || isString(value)) {
        if (value != emptyValue && !read(caller, value, KindString, datum))
            return false;
        out = VariantOfText(datum.text ? datum.text : "");
        // A null string here means that there was no memory for it.
        return out.bstrVal != nullptr;
    }
    if (kindOf(value) == KindInteger || kindOf(value) == KindLong) {
        if (!read(caller, value, kindOf(value), datum))
            return false;
        // An integer takes the narrow type only if it survives the cast: 300 becomes VT_I2, while
        // 40000 would turn into -25536 and so becomes VT_I4. A KindLong is VT_I4 even when it is
        // small.
        out = VariantOfNumber(kindOf(value) == KindInteger && datum.number == int16_t(datum.number) ? VT_I2 : VT_I4,
                              datum.number);
        return true;
    }
    // Other numbers travel as doubles. What is neither text, number nor automation object fails,
    // with out still empty.
    return isNumber(value) ? readReal(caller, value, out)
                           : kindOf(value) == KindExtended && readObject(caller, value, out);
}

// Converts a value and then fits it to the declared parameter. Objects, and values beyond the
// declared parameters, stay as they are. If only the fitting fails, out already holds the
// converted value, which the caller must still clear.
bool ScriptValueToVariant(Caller caller, VALUE value, VARIANT& out, ITypeInfo& owner, const FUNCDESC& function,
                          size_t parameter)
{
    return ScriptValueToVariant(caller, value, out)
        && (parameter >= function.parameters.size() || out.vt == VT_DISPATCH
            || ChangeVariantType(out, resolveType(owner, function.parameters[parameter].type).vt));
}

// The argument type says how the raw argument is to be read: as a plain number, as a script value,
// or by ParamToVARIANT for the rest. The result is then changed to the target type, and false can
// leave a filled variant behind.
bool ArgumentToVariant(Caller caller, ArgumentValue argument, VARIANT& out, VARTYPE target)
{
    using enum ArgumentType;
    out = {};
    switch (argument.type) {
    case Enumeration:
        // Only the low 16 bits count, and the target type isn't applied.
        out = VariantOfNumber(VT_I2, int16_t(argument.value));
        return true;
    case Variant:
    case Object:
    case Font:
    case Picture:
        if (!ScriptValueToVariant(caller, valueIn(argument.value), out))
            return false;
        break;
    case Real:
        if (!readReal(caller, valueIn(argument.value), out))
            return false;
        break;
    default:
        if (!CVariantVALUEUtilities::ParamToVARIANT(caller.packet, argument.value, argument.type, &out, 1))
            return false;
    }
    return ChangeVariantType(out, target);
}

bool VariantToScriptValue(Caller caller, const VARIANT& variant, VALUE& out)
{
    // Set before anything can fail, so a caller that sees false finds noValue and not a stale
    // value.
    out = noValue;
    OwnedVariant changed;
    switch (variant.vt) {
    case VT_EMPTY:
    // The way back differs: an empty value that is sent to a control arrives there as an empty
    // text.
    case VT_NULL:
        out = emptyValue;
        return true;
    case VT_BOOL:
        out = logicalValue(variant.boolVal != 0);
        return true;
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
        return make(caller, out, KindInteger, numberIn(variant));
    case VT_INT:
    case VT_UINT:
    case VT_I4:
    case VT_UI4:
    case VT_ERROR:
    case VT_HRESULT:
    case VT_BLOB:
    case VT_UNKNOWN:
        return make(caller, out, KindLong, numberIn(variant));
    // Whole numbers of 64 bits go through a double, which is exact only up to 2^53:
    // 9007199254740993 arrives as 9007199254740992.
    case VT_R4:
    case VT_R8:
    case VT_I8:
    case VT_UI8:
        return SUCCEEDED(VariantChangeType(&changed, &variant, VT_R8)) && make(caller, out, KindDouble, changed.dblVal);
    // Currency, dates and the other kinds of text all pass through a BSTR. It belongs to changed,
    // which frees it after the host has been called.
    case VT_CY:
    case VT_DATE:
    case VT_BSTR:
    case VT_LPSTR:
    case VT_LPWSTR:
        return SUCCEEDED(VariantChangeType(&changed, &variant, VT_BSTR))
            && host::VLCtoVALUE(caller.packet, &out, KindString, SysStringBytes(changed.bstrVal).c_str(),
                                caller.instance);
    case VT_DISPATCH:
        return host::VLCtoVALUEEx(caller.packet, &out, KindExtended, AutomationForwarded, &variant.pdispVal,
                                  caller.instance);
    // Arrays and values by reference end here, among others.
    default:
        return false;
    }
}

// Small types travel in the argument itself, with a type that tells how to read it; the others
// become script values first.
bool VariantToArgument(Caller caller, const VARIANT& variant, ArgumentValue& out)
{
    using enum ArgumentType;
    switch (variant.vt) {
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
        out = {Int, numberIn(variant)};
        return true;
    case VT_I4:
    case VT_INT:
    case VT_UINT:
        out = {Long, numberIn(variant)};
        return true;
    case VT_ERROR:
    case VT_UNKNOWN:
    case VT_UI4:
    case VT_HRESULT:
    case VT_BLOB:
        out = {Dword, uint32_t(numberIn(variant))};
        return true;
    case VT_R4:
        // The bits are passed on, not the rounded number: 1.0 becomes 0x3F800000.
        out = {Single, std::bit_cast<uint32_t>(variant.fltVal)};
        return true;
    case VT_BOOL:
        out = {Logical, variant.boolVal != 0};
        return true;
    default:
        VALUE value;
        const bool isMade = VariantToScriptValue(caller, variant, value);
        // Filled in even when the conversion has failed; value is then noValue, so the result must
        // be checked before the argument is used.
        out = {variant.vt == VT_DISPATCH ? Object : Variant, toArg(value)};
        return isMade;
    }
}

// The empty value counts as a list without elements, and the host isn't asked.
uint32_t countOfList(Caller caller, VALUE list)
{
    return list == emptyValue ? 0 : host::VLGetStackSize(caller.packet, list, caller.instance);
}

// The list has the last argument first, so element i belongs to parameter size - 1 - i: of three
// elements, element 0 is fitted to parameter 2. When one fails, those before it stay filled and
// are the caller's to clear.
bool ScriptListToVariants(Caller caller, VALUE list, std::span<VARIANT> out, ITypeInfo& owner, const FUNCDESC& function)
{
    for (uint32_t i = 0; i < out.size(); ++i) {
        VALUE element;
        if (!host::VLGetStackElement(caller.packet, &element, list, i, caller.instance)
            || !ScriptValueToVariant(caller, element, out[i], owner, function, out.size() - 1 - i))
            return false;
    }
    return true;
}

// Reduces the types that an object may answer to those that scripts can take: dates and currency
// become text, VT_INT becomes VT_I4. False means that the type isn't among them or couldn't be
// changed.
bool NormalizeVariant(VARIANT& variant)
{
    switch (variant.vt) {
    case VT_CY:
    case VT_DATE:
    case VT_LPSTR:
    case VT_LPWSTR:
        return ChangeVariantType(variant, VT_BSTR);
    case VT_INT:
        return ChangeVariantType(variant, VT_I4);
    case VT_UINT:
        return ChangeVariantType(variant, VT_UI4);
    default:
        // By number these are the types 0 to 13 without VT_VARIANT, which is 12, and 16 to 21.
        // VT_DECIMAL, 14, falls in the gap.
        return (variant.vt <= VT_UNKNOWN && variant.vt != VT_VARIANT) || (variant.vt >= VT_I1 && variant.vt <= VT_UI8)
            || variant.vt == VT_HRESULT || variant.vt == VT_BLOB || variant.vt == VARTYPE(VT_ARRAY | VT_VARIANT);
    }
}

// Fits a variant to a declared type, in place. A text such as "255,0,0" for a colour becomes the
// number 255 first.
bool CoerceVariant(VARIANT& variant, ITypeInfo& owner, const TYPEDESC& type)
{
    // Types below VT_PTR stand for themselves. Pointers and user-defined types need the type info
    // of their owner, and only this way can a colour be recognised.
    const ResolvedType wanted = type.vt < VT_PTR ? ResolvedType{type.vt} : resolveType(owner, type);
    if (const auto color =
            wanted.isColor && variant.vt == VT_BSTR ? colorOfText(SysStringBytes(variant.bstrVal)) : std::nullopt) {
        // The BSTR has to be freed before the number overwrites its pointer.
        VariantClear(&variant);
        variant = VariantOfNumber(VT_I4, *color);
    }
    return ChangeVariantType(variant, wanted.vt);
}

// True for VT_DISPATCH, VT_VARIANT, VT_UNKNOWN, VT_VOID and VT_BLOB without any change, so success
// doesn't prove that the variant now has that type.
bool ChangeVariantType(VARIANT& variant, VARTYPE type)
{
    const bool takesAnything =
        type == VT_DISPATCH || type == VT_VARIANT || type == VT_UNKNOWN || type == VT_VOID || type == VT_BLOB;
    return variant.vt == type || takesAnything || SUCCEEDED(VariantChangeType(&variant, &variant, type));
}

// A left-out argument is VT_ERROR with DISP_E_PARAMNOTFOUND. It becomes an empty text or a null
// object where such a type is wanted; for other types the marker stays. VT_ERROR owns nothing, so
// it can be overwritten without clearing.
void fillInMissing(VARIANT& variant, VARTYPE wanted)
{
    if (variant.vt != VT_ERROR || variant.scode != DISP_E_PARAMNOTFOUND)
        return;
    if (wanted == VT_BSTR || wanted == VT_VARIANT)
        variant = VariantOfText("");
    else if (wanted == VT_DISPATCH || wanted == VT_UNKNOWN)
        variant = VariantOfPointer(wanted, nullptr);
}

// Parameters count from the first and arguments from the last: of three arguments, parameter 0
// takes index 2. Surplus arguments aren't touched.
void fitArguments(ITypeInfo& owner, const FUNCDESC& function, std::span<VARIANT> lastFirst)
{
    for (size_t i = 0; i < std::min(lastFirst.size(), function.parameters.size()); ++i) {
        const PARAMDESC& parameter = function.parameters[i];
        VARIANT& argument = lastFirst[lastFirst.size() - 1 - i];
        // An optional parameter keeps the marker, by which the object can tell that the argument
        // was left out.
        if (argument.vt == VT_ERROR && !(parameter.flags & PARAMFLAG_FOPT))
            fillInMissing(argument, resolveType(owner, parameter.type).vt);
        // The result is ignored on purpose of the order of things: a value that can't be fitted
        // goes on as it is, and the object decides about it.
        CoerceVariant(argument, owner, parameter.type);
    }
}

}
