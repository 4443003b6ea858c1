// Script values as the VARIANTs of automation objects and controls, and back. automation.h has the
// values that are such objects.
//
// The mode only says which sub-type objects have: AutomationSubType::Bound with 0, else Forwarded.
// Without a packet, that of the current instance's client serves. A conversion that fails records no error of its own.
#pragma once

#include "base/value/errors.h"
#include "platform/variant.h"

namespace base {

struct VLXARGINFO;

// What a member of an object takes or answers, as scripts are told.
enum class ArgumentType : uint16_t {
    None = 0,
    Logical = 1,
    Text = 2,
    Word = 3,
    Array = 4,
    Dword = 7,
    Variant = 8,
    Enumeration = 9,
    RgbColor = 10,
    Int = 14,
    Long = 15,
    Single = 16,  // travels as its bits
    Real = 17,
    Object = 19,
    Font = 20,
    Picture = 21,
    Color = 22,
};

#pragma GCC visibility push(default)

class CVariantVALUEUtilities {
public:
    // Whether the library that hosts controls is there. The next ones are its functions.
    static int GetFunctions();
    static BSTR BSTRfromLPSTR(const char* text);
    static SAFEARRAY* GetSafeArray(const char* list);
    static void DeleteBSTR(BSTR text);
    static void DeleteSafeArray(SAFEARRAY* array);
    static constexpr auto& BSTR32fromLPSTR = BSTRfromLPSTR;
    static constexpr auto& GetSafeArray32 = GetSafeArray;
    static constexpr auto& DeleteBSTR32 = DeleteBSTR;
    static constexpr auto& DeleteSafeArray32 = DeleteSafeArray;
    // A locked global block, which is the caller's.
    static char* BSTR32toLPSTR(BSTR text);
    static void IUNKNOWNAddRef(IUnknown* object, int mode);
    static void IUNKNOWNRelease(IUnknown* object, int mode);
    static int FreeVARIANT(VARIANT* variant, int mode);

    // emptyValue is an argument that was left out.
    static int VALUEtoVARIANT(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    // Its steps for single kinds. For these emptyValue is the empty text, or no object.
    static int boolValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int integerValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int longValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int doubleValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int stringValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int stackValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int dispatchValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    static int graphicValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode);
    // Of a number, the address of a text, or a VALUE, as the type says.
    static int ParamToVARIANT(ENVPACKET* packet, ARG argument, ArgumentType type, VARIANT* variant, int mode);
    // A VT_I4 that holds the reference of a book, layer or object without a count, or noValue.
    static int EventTargetToVARIANT(ENVPACKET* packet, VALUE value, VARIANT* variant);

    // emptyValue for a type that scripts don't have.
    static VALUE VARIANTtoVALUE(ENVPACKET* packet, const VARIANT* variant, int mode);
    // A whole number or logical as it is; others as a VALUE.
    static ARG VARIANTtoReturnValue(ENVPACKET* packet, const VARIANT* variant, int mode);

    // The arguments with which an object calls a script, in the form that ScriptRequest has them. Null for none.
    static const void** VARIANTARGStoVellumiaArgs(ENVPACKET* packet, uint16_t count, VARIANT* arguments, int mode,
                                                  uint16_t typeCount, const VLXARGINFO* types);
    // Without withFirst the caller sees to the first one.
    static void FreeVellumiaArgs(ENVPACKET* packet, const void** converted, uint16_t count, uint16_t typeCount,
                                 const VLXARGINFO* types, VARIANT* arguments, int withFirst);
    static void FreeVellumiaArg(ENVPACKET* packet, const void** converted, uint16_t index, const VLXARGINFO* types,
                                uint16_t typeCount, VARIANT* arguments);
};

#pragma GCC visibility pop

inline constexpr auto& VARIANTARGStoScriptArgs = CVariantVALUEUtilities::VARIANTARGStoVellumiaArgs;
inline constexpr auto& FreeScriptArgs = CVariantVALUEUtilities::FreeVellumiaArgs;
inline constexpr auto& FreeScriptArg = CVariantVALUEUtilities::FreeVellumiaArg;

}
