// A control's methods and its properties with indexes: script values go there as VARIANTs, and come back.
// When one can't be converted, nothing is called.

#include "base/graphics/inner/controls.h"

#include "base/model/extension.h"
#include "base/store/automation.h"
#include "base/store/variants.h"
#include "base/tables/notice.h"
#include "base/value/convert.h"
#include "base/value/stack.h"

namespace base {
namespace {

using Variants = CVariantVALUEUtilities;

// AsItIs hands any kind of value over as it stands. AsIndex leaves numbers alone and turns
// everything else into text first.
enum class Passed { AsItIs, AsIndex };

// A value that isn't a stack counts as no elements, so a call with one is made without arguments.
uint32_t sizeOf(ENVPACKET* packet, VALUE list) { return kindOf(list) == KindStack ? STACKgetSize(packet, list) : 0; }

// From the one with that number on. An index is a number or a text.
bool convert(const Control& control, ENVPACKET* packet, VALUE list, uint32_t from, Passed how, std::span<VARIANT> out)
{
    // The size of `out` decides how many elements are read, so an empty one succeeds at once. The
    // first failure ends the loop, and the variants before it are already filled by then.
    for (VARIANT& variant : out) {
        VALUE element;
        if (!STACKelement(packet, &element, list, from++)
            || (how == Passed::AsIndex && !isNumber(element) && !VALUEtoSTRING(packet, &element, element))
            || !Variants::VALUEtoVARIANT(packet, element, &variant, control.variantMode()))
            return false;
    }
    return true;
}

// Null with a status.
ENVPACKET* requirePacket(const Control& control)
{
    // Without an environment packet no value can be converted, so the callers stop here, with
    // NoInstance as the status.
    ENVPACKET* const packet = currentPacket();
    if (!packet)
        *control.status = STATUS(Status::NoInstance);
    return packet;
}

// The command gets the place for its result, and the arguments.
VALUE askWithList(const Control& control, VALUE list, Passed how, auto command)
{
    ENVPACKET* const packet = requirePacket(control);
    if (!packet)
        return {};
    VariantList arguments(sizeOf(packet, list));
    // A failed conversion ends in the empty value and sets no status here, unlike the missing
    // packet above.
    if (!convert(control, packet, list, 0, how, arguments))
        return emptyValue;
    OwnedVariant result;
    command(&result, int(arguments.size()), arguments.data());
    return Variants::VARIANTtoVALUE(packet, &result, control.variantMode());
}

}

ENVPACKET* currentPacket() { return pointerIn<ENVPACKET>(tellView(LinkCurrentCDBID(), Notice::GetEnvPacket)); }

VALUE callMethod(const Control& control, const char* name, VALUE arguments)
{
    // Tested before anything is converted. The control's first view counts, or the current view if
    // none is listed.
    if (isAuthorView(control.firstOrCurrentView())) {
        *control.status = STATUS(Status::MethodAtAuthorLevel);
        return {};
    }
    return askWithList(control, arguments, Passed::AsItIs, [&](VARIANT* result, int count, VARIANT* variants) {
        control.call()->DoCmdCallInstalledMethodVariant(control.status, name, result, count, variants, control.site());
    });
}

VALUE getIndexedProperty(const Control& control, const char* name, VALUE indexes)
{
    return askWithList(control, indexes, Passed::AsIndex, [&](VARIANT* result, int count, VARIANT* variants) {
        control.call()->DoCmdGetPropertyArrayValueVariant(control.status, name, result, count, variants,
                                                          control.site());
    });
}

ARG setIndexedProperty(const Control& control, const char* name, VALUE list)
{
    ENVPACKET* const packet = requirePacket(control);
    if (!packet)
        return 0;
    // The value is the last element of the list, but the control gets it first. For (2, 5, "x")
    // the count is 3: element 2 goes to variants[0], then elements 0 and 1 go to variants[1] and
    // [2], which makes "x", 2, 5.
    const uint32_t count = sizeOf(packet, list);
    VariantList variants(count);
    const std::span<VARIANT> all = variants;
    // Only the indexes go as AsIndex; the value keeps its kind. The test for a count above 0 is
    // needed because count - 1 would wrap around for an empty list.
    if (count > 0
        && !(convert(control, packet, list, count - 1, Passed::AsItIs, all.first(1))
             && convert(control, packet, list, 0, Passed::AsIndex, all.subspan(1))))
        return toArg(emptyValue);
    return control.call()->DoCmdSetPropertyArrayValueVariant(control.status, name, int(count), variants.data(),
                                                             control.site());
}

ARG setParameter(const Control& control, ENVPACKET* packet, VALUE list)
{
    VALUE first;
    CDatum position;
    VariantList value(1);
    // The list must hold exactly two elements, a position that converts to a long and the value.
    // The chain stops at the first failure, so the control is called only when both are converted,
    // and the answer is 0 otherwise.
    return sizeOf(packet, list) == 2 && STACKelement(packet, &first, list, 0)
        && VALUEasC(packet, KindLong, &position, first) && convert(control, packet, list, 1, Passed::AsItIs, value)
        && control.call()->DoCmdSendOcxSetParam(control.status, int(position.number), value.data(), control.site());
}

VALUE loadPicture(const Control& control, ENVPACKET* packet, const OcxPicture* source)
{
    OwnedVariant picture;
    control.call()->DoCmdOcxLoadPictureVariant(control.status, source, &picture, control.site());
    return Variants::VARIANTtoVALUE(packet, &picture, control.variantMode());
}

VALUE dispatchObject(const Control& control, ENVPACKET* packet)
{
    IDispatch* const object = control.call()->DoCmdGetIDispatch(control.status, control.site());
    VALUE value;
    // Without an object nothing is wrapped, and the script gets the empty value.
    return object && VALUEnewEXTENDED(packet, &value, AutomationForwarded, &object) ? value : emptyValue;
}

}
