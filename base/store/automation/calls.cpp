// Properties and methods of automation objects, with script values for arguments and results.

#include "base/store/inner/automation.h"

#include "base/model/instance.h"
#include "base/store/objectvalues.h"
#include "base/store/variants.h"
#include "base/value/stack.h"
#include "common/globalblock.h"
#include "generated/scripterror.h"
#include "platform/dispatch.h"
#include "platform/text.h"

using enum DispatchResult;

namespace base {
namespace {

using Variants = CVariantVALUEUtilities;
using Values = std::span<const VALUE>;

inline bool isEventTarget(const char* name)
{
    return name && (name[0] | 0x20) == 'e' && (name[1] | 0x20) == 'v' && AsciiCompare(name, eventTargetName) == 0;
}

// The first one first.
std::vector<VALUE> argumentsIn(ENVPACKET* packet, VALUE list)
{
    std::vector<VALUE> arguments(kindOf(list) == KindStack ? STACKgetSize(packet, list) : 0);
    for (uint32_t i = 0; i < arguments.size(); ++i)
        STACKelement(packet, &arguments[arguments.size() - 1 - i], list, i);
    return arguments;
}

// One use of an object. It doesn't need the value any more, which may end meanwhile.
class Call {
public:
    Call(ENVPACKET* packet, ExtendedObject* object, const char* name, int report)
        : packet_(packet), name_(name), report_(report)
    {
        if (const CValExtObj* const automation = asAutomation(object)) {
            companion_ = automation->companion;
            mode_ = automation->mode();
        }
    }

    DispatchResult get(VALUE* out, Values indexes) const
    {
        *out = emptyValue;
        if (!companion_)
            return refuseNull();
        if (isEventTarget(name_))
            return getEventTarget(out);
        VariantList arguments(indexes.size());
        if (!convertIndexes(indexes, arguments))
            return refuseArguments();
        OwnedVariant result;
        const int count = int(arguments.size());
        const DispatchResult outcome = name_
            ? ACXCVlkSimpleOLEDispatch_GetPropertyVariant(companion_->dispatch, name_, &result, count, arguments.data(),
                                                          report_, packet_)
            : ACXCVlkSimpleOLEDispatch_GetPropertyVariantID(companion_->dispatch, DISPID_VALUE, &result, count,
                                                            arguments.data(), report_, packet_);
        if (outcome == Done)
            *out = valueOf(result);
        return outcome;
    }

    DispatchResult set(VALUE value, Values indexes) const
    {
        if (!companion_)
            return refuseNull();
        VariantList arguments(1 + indexes.size());
        if (isEventTarget(name_) && !Variants::EventTargetToVARIANT(packet_, value, &arguments[0])) {
            if (report_)
                CDBsetPLErr(packet_, SeverityValue, ScriptError::NotAnObject, value);
            return Failed;
        }
        if ((!isEventTarget(name_) && !convert(value, arguments[0])) || !convertIndexes(indexes, arguments))
            return refuseArguments();
        const VALUE target = {arguments[0].ulVal};
        const int count = int(arguments.size());
        // Events come through the main viewer's instance, which is the first: the present viewer may close.
        const DispatchResult outcome = name_
            ? ACXCVlkSimpleOLEDispatch_SetPropertyVariant(companion_->dispatch, name_, count, arguments.data(), report_,
                                                          packet_, allInstances().front()->handle)
            : ACXCVlkSimpleOLEDispatch_SetPropertyVariantID(companion_->dispatch, DISPID_VALUE, count, arguments.data(),
                                                            report_, packet_);
        if (outcome == Done && isEventTarget(name_))
            companion_->eventTarget = Reference(CdbRefVALUE(target));
        return outcome;
    }

    DispatchResult invoke(VALUE* out, Values values) const
    {
        *out = noValue;
        if (!companion_)
            return refuseNull();
        if (isEventTarget(name_))
            return getEventTarget(out);
        VariantList arguments(values.size());
        for (size_t i = 0; i < values.size(); ++i)
            if (!convert(values[i], arguments[values.size() - 1 - i]))
                return refuseArguments();
        OwnedVariant result;
        const int count = int(arguments.size());
        const DispatchResult outcome = name_
            ? ACXCVlkSimpleOLEDispatch_CallMethodVariant(companion_->dispatch, name_, &result, count, arguments.data(),
                                                         report_, packet_)
            : ACXCVlkSimpleOLEDispatch_CallMethodVariantID(companion_->dispatch, DISPID_VALUE, &result, count,
                                                           arguments.data(), report_, packet_);
        if (outcome == Done)
            *out = valueOf(result);
        return outcome;
    }

private:
    // The commonest kinds go the short way.
    bool convert(VALUE value, VARIANT& out) const
    {
        if (isString(value))
            return (out = VariantOfText(textOf(packet_, value))).bstrVal != nullptr;
        if (kindOf(value) != KindInteger)
            return Variants::VALUEtoVARIANT(packet_, value, &out, mode_);
        out = variantOfInteger(integerOf(value));
        return true;
    }

    VALUE valueOf(const VARIANT& result) const
    {
        if (const VALUE small = makeValue(KindInteger, result.ulVal);
            result.vt == VT_I4 && integerOf(small) == result.lVal)
            return small;
        return Variants::VARIANTtoVALUE(packet_, &result, mode_);
    }

    DispatchResult refuseNull() const
    {
        if (report_)
            CDBsetPLErr(packet_, SeverityNumber, ScriptError::NullObject);
        return Failed;
    }

    // Else the script would go on as if the call had been made.
    DispatchResult refuseArguments() const
    {
        if (report_ && packet_->severity == 0)
            CDBsetPLErr(packet_, SeverityText, ScriptError::InvalidParameter, name_ ? name_ : "");
        return BadArguments;
    }

    DispatchResult getEventTarget(VALUE* out) const
    {
        *out = emptyValue;
        return !companion_->eventTarget || VALUEfromCDBvalue(packet_, out, *companion_->eventTarget) ? Done : Failed;
    }

    // Into the end of the list, the last one first. What is no number goes as text.
    bool convertIndexes(Values indexes, VariantList& arguments) const
    {
        VARIANT* place = arguments.end();
        return std::ranges::all_of(indexes, [&](VALUE index) {
            const auto convert = isNumber(index) ? Variants::VALUEtoVARIANT : Variants::stringValueToVariant;
            return convert(packet_, index, --place, mode_);
        });
    }

    ENVPACKET* packet_;
    const char* name_;
    int report_;
    ComPtr<Companion> companion_;
    int mode_ = 0;
};

SIMPLEDISPATCH* dispatchOf(ExtendedObject* object)
{
    const CValExtObj* const automation = asAutomation(object);
    return automation && automation->companion ? automation->companion->dispatch : nullptr;
}

// The question fills a DispatchText with items between commas.
VALUE askForList(ENVPACKET* packet, ExtendedObject* object, auto question)
{
    DispatchText answer;
    SIMPLEDISPATCH* const dispatch = dispatchOf(object);
    if (!dispatch || !question(dispatch, &answer) || !answer.text)
        return emptyValue;
    const GlobalBlock block(GlobalHandle(answer.text));
    GlobalUnlock(block.handle());
    VALUE text, list;
    return newString(packet, &text, answer.text) && VALUEfromSTRING(packet, KindStack, &list, text) ? list : emptyValue;
}

template<auto function> VALUE askForNames(ENVPACKET* packet, ExtendedObject* object)
{
    return askForList(packet, object, [&](auto dispatch, auto answer) { return function(dispatch, answer, packet); });
}

}

DispatchResult CValExtObj_Get(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out, int report)
{
    return Call(packet, object, name, report).get(out, {});
}

DispatchResult CValExtObj_GetArray(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out,
                                   VALUE arguments, int report)
{
    return Call(packet, object, name, report).get(out, argumentsIn(packet, arguments));
}

DispatchResult CValExtObj_SetArray(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE arguments,
                                   int report)
{
    const std::vector<VALUE> values = argumentsIn(packet, arguments);
    return values.empty() ? BadArguments : Call(packet, object, name, report).set(values[0], Values(values).subspan(1));
}

DispatchResult CValExtObj_Invoke(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE* out,
                                 VALUE arguments, int report)
{
    return Call(packet, object, name, report).invoke(out, argumentsIn(packet, arguments));
}

int CValExtObj_IsProp(ENVPACKET* packet, ExtendedObject* object, const char* name)
{
    SIMPLEDISPATCH* const dispatch = dispatchOf(object);
    if (!dispatch || name)
        return dispatch && ACXCVlkSimpleOLEDispatch_HasProperty(dispatch, name);
    OwnedVariant read;
    return ACXCVlkSimpleOLEDispatch_GetPropertyVariantID(dispatch, DISPID_VALUE, &read, 0, nullptr, false, packet)
        == Done;
}

int CValExtObj_IsMethod(ENVPACKET*, ExtendedObject* object, const char* name)
{
    return name && dispatchOf(object) && ACXCVlkSimpleOLEDispatch_HasMethod(dispatchOf(object), name);
}

[[gnu::flatten]] VALUE callAutomationMethod(ENVPACKET* packet, ExtendedObject* object, const char* name,
                                            Values arguments)
{
    VALUE result;
    Call(packet, object, name, true).invoke(&result, arguments);
    return result;
}

void setAutomationProperty(ENVPACKET* packet, ExtendedObject* object, const char* name, VALUE value, Values indexes)
{
    Call(packet, object, name, true).set(value, indexes);
}

VALUE CValExtObj_GetPropertyList(ENVPACKET* packet, ExtendedObject* object)
{
    return askForNames<ACXCVlkSimpleOLEDispatch_GetPropertyList>(packet, object);
}

VALUE CValExtObj_GetMethodList(ENVPACKET* packet, ExtendedObject* object)
{
    return askForNames<ACXCVlkSimpleOLEDispatch_GetMethodList>(packet, object);
}

VALUE CValExtObj_GetEventList(ENVPACKET* packet, ExtendedObject* object)
{
    return askForNames<ACXCVlkSimpleOLEDispatch_GetEventList>(packet, object);
}

VALUE CValExtObj_GetPropertyInfo(ENVPACKET* packet, ExtendedObject* object, const char* name)
{
    return askForList(packet, object, [&](auto dispatch, auto answer) {
        return ACXCVlkSimpleOLEDispatch_GetPropertyInfo(dispatch, name, answer, packet);
    });
}

VALUE CValExtObj_GetMethodEventInfo(ENVPACKET* packet, ExtendedObject* object, const char* name, int isEvent)
{
    return askForList(packet, object, [&](auto dispatch, auto answer) {
        return ACXCVlkSimpleOLEDispatch_GetMethodEventInfo(dispatch, answer, packet, name, isEvent);
    });
}

}
