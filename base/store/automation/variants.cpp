// Conversions between script values and VARIANTs.

#include "base/store/variants.h"

#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/store/inner/automation.h"
#include "base/store/keywords.h"
#include "base/store/objectvalues.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "base/value/array.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "platform/dispatch.h"
#include "platform/memory.h"

#include <cfenv>

namespace base {

using Utilities = CVariantVALUEUtilities;

namespace {

// Converts script values to VARIANTs and back, and prepares the arguments of calls that come in as
// VARIANTs. VALUEtoVARIANT chooses a helper by the value's kind, VARIANTtoVALUE goes by the
// variant's type, and arrays go through it element by element. ParamToVARIANT starts from raw
// arguments and hands those that hold values to VALUEtoVARIANT. What VARIANTARGStoVellumiaArgs
// allocates has to go back through FreeVellumiaArgs with the same types and variants. The mode
// runs through nearly all of it and decides which sub-type an automation object has.
ENVPACKET* packetOr(ENVPACKET* packet)
{
    // The answer is still null if there is neither a packet nor a current instance, so callers
    // have to check it.
    if (packet || !storeContext.instance)
        return packet;
    return pointerIn<ENVPACKET>(InstNotifyClient(storeContext.instance, Notice::GetEnvPacket));
}

// Used in both directions: an object that came in with mode 0 is AutomationBound, and
// dispatchValueToVariant gives it out again only with mode 0.
constexpr uint16_t subTypeOf(int mode) { return mode ? AutomationForwarded : AutomationBound; }

// Overwrites without clearing, so the variant must not own anything at this point. Whatever `made`
// owns belongs to the variant afterwards. The constant 1 lets callers chain it with &&.
int put(VARIANT* variant, VARIANT made)
{
    *variant = made;
    return 1;
}

int putText(VARIANT* variant, const char* text)
{
    // A null text becomes an empty one. If no string could be made, bstrVal is null and the answer
    // is 0.
    return put(variant, VariantOfText(text ? text : "")) && variant->bstrVal;
}

// The elements as texts, but for those without a value. Null after an error.
SAFEARRAY* safeArrayOf(ENVPACKET* packet, VALUE array)
{
    ArrayInfo info;
    // Only arrays of one dimension can be converted.
    if (!ValueArrayInfo(packet, array, &info) || info.sizes.size() != 1)
        return nullptr;
    // Held by an OwnedVariant so that the early returns below destroy the half-filled array.
    OwnedVariant made = VariantOfPointer(VARTYPE(VT_ARRAY) | VT_VARIANT, SafeArrayCreate(0, info.sizes[0]));
    // The counter is wider than the index: a 16-bit one would wrap around at 65535 elements and
    // never end. Scripts count from 1 and the SAFEARRAY from 0, so element 1 goes to place 0.
    for (uint32_t number = 1; number <= info.sizes[0]; ++number) {
        const auto index = uint16_t(number);
        VALUE element, text = emptyValue;
        if (!ValueArrayGetValue(packet, &element, array, 1, &index)
            || (element != noValue && !VALUEtoSTRING(packet, &text, element)))
            return nullptr;
        const OwnedVariant copy = text == emptyValue ? VARIANT() : VariantOfText(textOf(packet, text));
        SafeArrayPutElement(made.parray, int32_t(number) - 1, &copy);
    }
    // Takes the array out of its holder, which would destroy it on return otherwise.
    return std::exchange(made.parray, nullptr);
}

int arrayOf(ENVPACKET* packet, VALUE* out, const SAFEARRAY* array, int mode)
{
    // The lower bound may be any number: bounds of -1 and 3 give five elements, which the script
    // sees as 1 to 5.
    const int32_t first = SafeArrayGetLBound(array), count = SafeArrayGetUBound(array) - first + 1;
    const auto size = uint16_t(count);
    // Refuses counts that don't fit 16 bits, negative ones included: 70000 would be cut to 4464.
    if (size != count || !VALUEnewArray(packet, out, 0, sizeof(VALUE), 1, &size))
        return 0;
    for (int32_t i = 0; i < count; ++i) {
        const auto index = uint16_t(i + 1);
        OwnedVariant element;
        SafeArrayGetElement(array, first + i, &element);
        // An element that can't be converted becomes emptyValue and doesn't end the loop. An
        // element that is itself an array of variants comes back here through VARIANTtoVALUE.
        const VALUE value = Utilities::VARIANTtoVALUE(packet, &element, mode);
        if (!ValueArraySet(packet, *out, 1, &index, &value))
            return 0;
    }
    return 1;
}

bool isScriptValue(const VLXARGINFO& type) { return type.type == VLXARGINFO::scriptValue; }

// Who owns the result depends on the case: a script value and the copy of a BSTR are new memory,
// while everything else points into the variant or to its text, which therefore has to outlive the
// call. FreeVellumiaArg makes the same distinction.
const void* scriptArgument(ENVPACKET* packet, const VARIANT& variant, const VLXARGINFO& type, int mode)
{
    const bool isPlainText = variant.vt == VT_LPSTR || variant.vt == VT_LPWSTR;
    // VARIANTtoVALUE takes plain texts only with mode 0; with another mode they would arrive as
    // emptyValue.
    if (isScriptValue(type))
        return new VALUE(Utilities::VARIANTtoVALUE(packet, &variant, isPlainText ? 0 : mode));
    // The members of the variant's union share one address, so that of llVal serves for a number
    // of any width.
    if (variant.vt != VT_BSTR)
        return variant.vt == VT_LPSTR ? static_cast<const void*>(variant.pszVal) : &variant.llVal;
    const std::string text = SysStringBytes(variant.bstrVal);
    // The parentheses fill the buffer with zeros. That supplies the terminator, which
    // std::string::copy doesn't write: "abc" takes 4 bytes.
    char* const copy = new char[text.size() + 1]();
    text.copy(copy, text.size());
    return copy;
}

}

int Utilities::GetFunctions() { return ACXStartup(); }

BSTR Utilities::BSTRfromLPSTR(const char* text) { return ACXBSTRfromLPSTR(text); }

SAFEARRAY* Utilities::GetSafeArray(const char* list) { return ACXGetSafeArray(list); }

void Utilities::DeleteBSTR(BSTR text) { ACXDeleteBSTR(text); }

void Utilities::DeleteSafeArray(SAFEARRAY* array) { ACXDeleteSafeArray(array); }

// The pointer is that of a global memory block, which is still locked when the caller gets it.
char* Utilities::BSTR32toLPSTR(BSTR text) { return static_cast<char*>(GlobalLock(ACXBSTRtoLPSTR(text))); }

void Utilities::IUNKNOWNAddRef(IUnknown* object, int) { ACXIUNKNOWNAddRef(object); }

void Utilities::IUNKNOWNRelease(IUnknown* object, int) { ACXIUNKNOWNRelease(object); }

// Null counts as freed.
int Utilities::FreeVARIANT(VARIANT* variant, int) { return !variant || SUCCEEDED(VariantClear(variant)); }

// Whatever the variant held before is overwritten, not released, so the caller has to clear it
// first. After a 0 from a missing packet or an unsuitable value there is nothing in it to use.
int Utilities::VALUEtoVARIANT(ENVPACKET* given, VALUE value, VARIANT* variant, int mode)
{
    *variant = {};
    ENVPACKET* const packet = packetOr(given);
    if (!packet)
        return 0;
    // This is how automation marks an optional argument that was left out. It comes before the
    // switch, so the helpers see emptyValue only when somebody calls them directly.
    if (value == emptyValue)
        return put(variant, VariantOfNumber(VT_ERROR, DISP_E_PARAMNOTFOUND));
    switch (kindOf(value)) {
    case KindInteger:
        return integerValueToVariant(packet, value, variant, mode);
    case KindColor:
    case KindRgbColor:
        // Made anew with KindNone, so that the number doesn't carry the kind of colour.
        return put(variant, VariantOfNumber(VT_I4, makeValue(KindNone, value.word).word));
    case KindLitDbl:
    case KindCDbl:
    case KindDouble:
        return doubleValueToVariant(packet, value, variant, mode);
    case KindLong:
        return longValueToVariant(packet, value, variant, mode);
    case KindArray:
        return stackValueToVariant(packet, value, variant, mode);
    case KindGraphic:
    case KindCdbGraphic:
        return graphicValueToVariant(packet, value, variant, mode);
    case KindKeyword:
        return boolValueToVariant(packet, value, variant, mode);
    case KindExtended:
        return dispatchValueToVariant(packet, value, variant, mode);
    default:
        return stringValueToVariant(packet, value, variant, mode);
    }
}

int Utilities::boolValueToVariant(ENVPACKET*, VALUE value, VARIANT* variant, int)
{
    // Only keywords that share the upper half of their word with the logical value true are
    // accepted. Of these, true itself gives true and any other gives false. The rest fail and
    // aren't turned into text.
    return HIWORD(value.word) == HIWORD(logicalValue(true).word)
        && put(variant, VariantOfBool(value == logicalValue(true)));
}

int Utilities::integerValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode)
{
    if (kindOf(value) == KindInteger)
        return put(variant, variantOfInteger(integerOf(value)));
    // The long is read before put overwrites it, and it owns no memory that could be lost.
    return longValueToVariant(packet, value, variant, mode) && put(variant, variantOfInteger(variant->lVal));
}

int Utilities::longValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int)
{
    CDatum datum;
    return VALUEasC(packet, KindLong, &datum, value) && put(variant, VariantOfNumber(VT_I4, datum.number));
}

int Utilities::doubleValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int)
{
    CDatum datum;
    return VALUEasC(packet, KindDouble, &datum, value) && put(variant, VariantOfReal(datum.real));
}

int Utilities::stringValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int)
{
    VALUE text = value;
    // Strings are taken as they are; other kinds have to convert to a string first, and the answer
    // is 0 if they can't.
    return (value == emptyValue || isString(value) || VALUEas(packet, KindString, &text, value))
        && put(variant, VariantOfText(textOf(packet, text))) && variant->bstrVal;
}

int Utilities::stackValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int)
{
    SAFEARRAY* const array = safeArrayOf(packet, value);
    return array && put(variant, VariantOfPointer(VARTYPE(VT_ARRAY) | VT_VARIANT, array));
}

int Utilities::dispatchValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode)
{
    IDispatch* object = nullptr;
    // emptyValue becomes a null object. Any other value has to have the sub-type that belongs to
    // the mode, so an object made for one mode can't leave through the other.
    if (value != emptyValue
        && (VALUEextSubType(packet, value) != subTypeOf(mode) || !VALUEidispatchGetIDispatch(packet, value, &object)))
        return 0;
    // The variant needs a count of its own, since clearing it releases one. The ComPtr takes that
    // count, and detach leaves it in place.
    return put(variant, VariantOfPointer(VT_DISPATCH, ComPtr(object).detach()));
}

int Utilities::graphicValueToVariant(ENVPACKET* packet, VALUE value, VARIANT* variant, int mode)
{
    VALUE reference = value;
    VALUEobjRefToCdbValue(packet, &reference);
    const auto answer =
        ask(CdbSendVALUEex, packet->instance, reference, StoreMessage::GetDispatchObject, toArg(packet), 0);
    // A graphic that names an automation object goes out as that object, and if its sub-type
    // doesn't suit the mode, the whole conversion fails. Only without such an object does the
    // reference go out as text.
    if (answer && kindOf(valueIn(*answer)) == KindExtended)
        return dispatchValueToVariant(packet, valueIn(*answer), variant, mode);
    return stringValueToVariant(packet, value, variant, mode);
}

int Utilities::ParamToVARIANT(ENVPACKET* packet, ARG argument, ArgumentType type, VARIANT* variant, int mode)
{
    using enum ArgumentType;
    // Unlike VALUEtoVARIANT this releases the old contents, so the variant has to be initialized
    // when it comes in.
    VariantClear(variant);
    switch (type) {
    case None:
        return 1;
    case Logical:
        return put(variant, VariantOfBool(argument != 0));
    case Text:
        return putText(variant, pointerIn<const char>(argument));
    case Word:
        return put(variant, VariantOfNumber(VT_UI2, uint16_t(argument)));
    case Dword:
        return put(variant, VariantOfNumber(VT_UI4, uint32_t(argument)));
    case Enumeration:
    case Int:
        // Only the lower 16 bits count, read with a sign: 65535 becomes -1.
        return put(variant, VariantOfNumber(VT_I2, int16_t(argument)));
    case RgbColor:
    case Long:
    case Color:
        return put(variant, VariantOfNumber(VT_I4, int32_t(argument)));
    case Single:
        // The argument carries the bits of a float, not a number to convert: 1.0 arrives as
        // 0x3F800000 and is stored just so.
        return put(variant, VariantOfNumber(VT_R4, uint32_t(argument)));
    case Object:
    case Font:
    case Picture:
        // Has to be caught here, because VALUEtoVARIANT would turn emptyValue into the mark of a
        // missing argument instead of a null object.
        if (valueIn(argument) == emptyValue)
            return put(variant, VariantOfPointer(VT_DISPATCH, nullptr));
        [[fallthrough]];
    case Variant:
    case Real:
        return VALUEtoVARIANT(packet, valueIn(argument), variant, mode);
    default:
        return 0;
    }
}

int Utilities::EventTargetToVARIANT(ENVPACKET* packet, VALUE value, VARIANT* variant)
{
    *variant = {};
    VALUE target = value == emptyValue ? noValue : value;
    // Both range checks rely on the order of the kinds: everything from KindBook to KindGraphic is
    // a reference to resolve, and everything from KindCdbBook to KindCdbGraphic can go out as a
    // number.
    if (kindOf(target) >= KindBook && kindOf(target) <= KindGraphic)
        VALUEobjRefToCdbValue(packet, &target);
    return (target == noValue || (kindOf(target) >= KindCdbBook && kindOf(target) <= KindCdbGraphic))
        && put(variant, VariantOfNumber(VT_I4, target.word));
}

VALUE Utilities::VARIANTtoVALUE(ENVPACKET* given, const VARIANT* variant, int mode)
{
    ENVPACKET* const packet = packetOr(given);
    VALUE value;
    // `value` isn't set until one of the calls below succeeds, so it is read only then. A failure
    // gives emptyValue.
    const auto made = [&](int isDone) { return isDone ? value : emptyValue; };
    // Without a packet everything is treated as VT_EMPTY and ends in the default, even types that
    // need no memory.
    switch (packet ? variant->vt : VARTYPE(VT_EMPTY)) {
    case VT_I2:
    case VT_UI2:
        return makeValue(KindInteger, uint32_t(variant->iVal));
    case VT_I1:
    case VT_UI1:
        return makeValue(KindInteger, variant->bVal);
    case VT_I4:
    case VT_UI4:
    case VT_HRESULT:
    case VT_ERROR:
        return made(VALUEnewFromLong(packet, &value, variant->lVal));
    case VT_UNKNOWN:
    case VT_BLOB:
        // Scripts get no addresses: only whether there is one.
        return makeValue(KindInteger, variant->byref != nullptr);
    case VT_R4: {
        const int isDone = VALUEnewDOUBLE(packet, &value, variant->fltVal);
        // Clears the floating-point flags that widening the float may have raised, so that no
        // later check finds them.
        std::feclearexcept(FE_ALL_EXCEPT);
        return made(isDone);
    }
    case VT_R8:
        return made(VALUEnewDOUBLE(packet, &value, variant->dblVal));
    case VT_I8:
        // A double holds whole numbers exactly only up to 2 to the power of 53: 9007199254740993
        // becomes 9007199254740992.
        return made(VALUEnewDOUBLE(packet, &value, double(variant->llVal)));
    case VT_UI8:
        return made(VALUEnewDOUBLE(packet, &value, double(variant->ullVal)));
    case VARTYPE(VT_ARRAY | VT_VARIANT):
        return made(arrayOf(packet, &value, variant->parray, mode));
    case VT_BSTR:
        return made(newString(packet, &value, SysStringBytes(variant->bstrVal).c_str()));
    case VT_DISPATCH:
        return made(VALUEnewEXTENDED(packet, &value, subTypeOf(mode), &variant->pdispVal));
    case VT_BOOL:
        // Automation writes true as -1, so anything but 0 counts as true.
        return logicalValue(variant->boolVal != 0);
    case VT_LPSTR:
        return made(mode == 0 && variant->pszVal && newString(packet, &value, variant->pszVal));
    case VT_LPWSTR:
        return made(mode == 0 && variant->pwszVal
                    && newString(packet, &value, SysStringBytes(std::u16string_view(variant->pwszVal))));
    default:
        return emptyValue;
    }
}

// Numbers and logical values go back as they are, true as 1. Everything else is made into a script
// value, whose word is returned, so the caller has to know from the type which of the two it gets.
ARG Utilities::VARIANTtoReturnValue(ENVPACKET* packet, const VARIANT* variant, int mode)
{
    switch (variant->vt) {
    case VT_I2:
    case VT_UI2:
        return variant->iVal;
    case VT_I4:
        return variant->lVal;
    case VT_UI4:
        return variant->ulVal;
    case VT_BOOL:
        return variant->boolVal != 0;
    case VT_I1:
    case VT_UI1:
        return variant->bVal;
    default:
        return toArg(VARIANTtoVALUE(packet, variant, mode));
    }
}

const void** Utilities::VARIANTARGStoVellumiaArgs(ENVPACKET* packet, uint16_t count, VARIANT* arguments, int mode,
                                                  uint16_t typeCount, const VLXARGINFO* types)
{
    const void** const converted = count ? new const void*[count]() : nullptr;
    // Arguments beyond the known types stay null: with 5 arguments and 3 types, the last two are
    // null.
    for (uint16_t i = 0; i < std::min(count, typeCount); ++i)
        converted[i] = scriptArgument(packet, arguments[i], types[i], mode);
    return converted;
}

// Without `withFirst` the first argument isn't freed, but the list itself goes in either case.
// Whoever wants to keep that argument has to take it out of the list before this call.
void Utilities::FreeVellumiaArgs(ENVPACKET* packet, const void** converted, uint16_t count, uint16_t typeCount,
                                 const VLXARGINFO* types, VARIANT* arguments, int withFirst)
{
    for (uint16_t i = withFirst ? 0 : 1; converted && i < count; ++i)
        FreeVellumiaArg(packet, converted, i, types, typeCount, arguments);
    delete[] converted;
}

void Utilities::FreeVellumiaArg(ENVPACKET* given, const void** converted, uint16_t index, const VLXARGINFO* types,
                                uint16_t typeCount, VARIANT* arguments)
{
    // Leaves null in the list, so that freeing the same argument twice does nothing the second
    // time.
    const void* const argument = index < typeCount ? std::exchange(converted[index], nullptr) : nullptr;
    if (argument && isScriptValue(types[index])) {
        // What lies in the global frame is shared with the variables that a handler has put it into.
        const std::unique_ptr<const VALUE> value(static_cast<const VALUE*>(argument));
        if (ENVPACKET* const packet = packetOr(given); packet && packet->frame != 0)
            VALUEfree(packet, *value);
    } else if (argument && arguments[index].vt == VT_BSTR) {
        // Only the text of a BSTR was copied. Other arguments point into their variant and aren't
        // freed here, so the variant's type must not change between conversion and release.
        delete[] static_cast<const char*>(argument);
    }
}

}
