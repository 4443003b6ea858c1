// The properties of objects with a control: those of a graphic, of which the control must hear; a few that all
// controls have; and the control's own, which travel as VARIANTs.

#include "base/graphics/inner/controls.h"

#include "base/display/geometry.h"
#include "base/model/builtins.h"
#include "base/model/handlers.h"
#include "base/model/root.h"
#include "base/store/classfacts.h"
#include "base/store/variants.h"
#include "base/value/value.h"
#include "pcode/property.h"
#include "util/language.h"

namespace base {
namespace {

using Variants = CVariantVALUEUtilities;

// Lets the root handling list the names, less those in leftOut, which mean nothing for an object
// drawn by its control.
ARG listNames(const Control& control, ARG packet)
{
    using enum Property;
    constexpr Property withoutName{16475};
    // The list is passed without its length, so Property{} ends it. The entry for servers must
    // stay last: for other controls it is itself Property{} and ends the list one place early,
    // which there loses nothing.
    const Property leftOut[] = {
        Transparent, DefaultAllowDrag, withoutName, DefaultAllowDrop,
        DragImage,   FillColor,        LineStyle,   NoDropImage,
        Pattern,     StrokeColor,      DrawDirect,  UseWindowsColors,
        Vertices,    RgbFill,          RgbStroke,   control.isServer() ? SendVellumiaMessages : Property{},
        Property{}};
    return RootGetProp(control.status, control.object, PropertyNames, packet, toArg(leftOut));
}

// Of items between commas, which are freed.
ARG listOf(BSTR items)
{
    // Takes over the string at once, so it is freed on each way out, also without a packet.
    const OwnedVariant owned = VariantOfPointer(VT_BSTR, items);
    ENVPACKET* const packet = items ? currentPacket() : nullptr;
    VALUE text, list;
    // Each step needs the one before it. No string, an empty text or a failed step all give the
    // empty value and no error of their own.
    const bool isMade = packet && newString(packet, &text, SysStringBytes(items)) && text != emptyValue
        && VALUEfromSTRING(packet, KindStack, &list, text);
    return toArg(isMade ? list : emptyValue);
}

ArgumentType typeOf(const Control& control, Property property)
{
    // A failure shows in the status and not in the type, so callers must look at control.failed()
    // before they trust the answer.
    return ArgumentType(answer(control.status, [&] { return CdbClassPropType(control.object, {}, property); }));
}

ARG getOwn(const Control& control, Property property)
{
    // Settled first, because it also decides what a failure returns: the empty value for a
    // property of any type, and a plain 0 for the others.
    const bool takesAnything = typeOf(control, property) == ArgumentType::Variant;
    OwnedVariant value;
    if (control.failed()
        || !control.call()->DoGetInstalledPropVariant(control.status, property, &value, control.site()))
        return takesAnything ? toArg(emptyValue) : 0;
    // Properties that take anything hand back a whole VALUE, while those of a fixed type are
    // turned into the return value of that type.
    return takesAnything ? toArg(Variants::VARIANTtoVALUE(nullptr, &value, control.variantMode()))
                         : Variants::VARIANTtoReturnValue(nullptr, &value, control.variantMode());
}

ARG setOwn(const Control& control, Property property, ARG argument)
{
    const ArgumentType type = typeOf(control, property);
    ENVPACKET* const packet = currentPacket();
    // The missing packet is noted in the status, so the test below stops for it just as it does
    // for an unknown type.
    if (!packet)
        *control.status = STATUS(Status::NoInstance);
    OwnedVariant value;
    // The order matters: nothing is converted after an error, and the control sees only an
    // argument that could be converted. The answer is 1 only when it took the value.
    return !control.failed() && Variants::ParamToVARIANT(packet, argument, type, &value, control.variantMode())
        && control.call()->DoSetInstalledPropVariant(control.status, property, &value, control.site());
}

ARG get(const Control& control, Property property, ARG first, ARG second)
{
    STATUS* const status = control.status;
    OcxSite* const site = control.site();
    using enum Property;
    switch (property) {
    case Enabled:
        return control.call()->DoGetEnabled(status, site);
    case TabEnabled:
        return control.call()->DoGetTabEnabled(status, site);
    case PropertyNames:
        return listNames(control, first);
    case MenuLibrary:
        return DoGetOCXDLLInstance();
    case MenuResourceName:
        // The caller may pass a place for the module that holds the menu; without one only the
        // name is given.
        if (first)
            *pointerIn<HMODULE>(first) = GetAuthorLocalizedDLL();
        return DoGetOCXRightClickMenuResourceName();
    case MenuResourceType:
        return DoGetOCXRightClickMenuResourceId();
    case CommandTableName:
        return DoGetOCXRightClickCommandsName();
    case CommandTableType:
        return DoGetOCXRightClickCommandsId();
    case MenuId:
        return DoGetOCXRightClickMenuId();
    case MethodNames:
        // These strings belong to listOf from here on, which frees them.
        return listOf(control.call()->DoGetMethodNamesBSTR(site));
    case MethodInfo:
        return listOf(control.call()->DoGetMethodInfoBSTR(site, pointerIn<const char>(first)));
    case EventInfo:
        return listOf(control.call()->DoGetEventInfoBSTR(site, pointerIn<const char>(first)));
    case HasPropertyDialog:
        return control.call()->GetHasPropertyDialog(status, site);
    case SuspendMessages:
        return control.data().suspendMessages;
    case SendVellumiaMessages:
        return control.data().sendVellumiaMessages;
    case AllowAuthorActivate:
        return control.data().allowAuthorActivate;
    case AllowReaderActivate:
        return control.data().allowReaderActivate;
    default:
        // The numbers decide: properties below MethodNames belong to the graphic, all from there
        // on to the control, unless a case above deals with them. A new property must be numbered
        // with this in mind.
        return property < MethodNames ? LinkDefGet(status, control.object, property, first, second)
                                      : getOwn(control, property);
    }
}

ARG setSwitch(const Control& control, Stored<uint16_t>& word, bool on)
{
    // Any value other than 0 is stored as 1, so 5 becomes 1. The double click relies on this, as
    // it compares with exactly 1.
    word = on;
    touch(control.object);
    // The outcome of the reset is dropped on purpose of the comma: setting a switch answers 1.
    return control.call()->ResetEventInfo(control.status, control.site(), 0), 1;
}

ARG set(const Control& control, Property property, ARG first, ARG second)
{
    STATUS* const status = control.status;
    const auto byDefault = [&] { return LinkDefSet(status, control.object, property, first, second); };
    // For changes that the control gets before the record. If there was an error, the position is
    // set once more with a status of its own, so the caller still sees the first one.
    const auto setPlace = [&]() -> ARG {
        byDefault();
        // What the record refuses, the window doesn't keep.
        if (STATUS ignored = 0; control.failed())
            control.call()->DoSetPosition(&ignored, 0, control.site());
        return 0;
    };
    using enum Property;
    switch (property) {
    case Bounds:
    case PlainBounds: {
        // Two packed points become one rectangle, so the control gets its top left and bottom
        // right corners.
        const POINT16 corners[] = {unpackPoint(first), unpackPoint(second)};
        const RECT16 bounds = BoundsOfPoints16(corners);
        control.call()->DoSetBounds(status, uint32_t(packPoint(bounds.left, bounds.top)),
                                    uint32_t(packPoint(bounds.right, bounds.bottom)), control.site());
        return setPlace();
    }
    case Size:
        // The control is asked first, and setPlace stores the size in the record after it.
        control.call()->DoSetSize(status, uint16_t(first), uint16_t(second), control.site());
        return setPlace();
    case Position:
        // The other way round than for bounds and size: the record first, then the control.
        byDefault();
        control.call()->DoSetPosition(status, first, control.site());
        return 0;
    case Visible:
        // The control is told whether the object really shows once the record has changed, and not
        // simply what was asked for. After a failure it hears nothing.
        if (byDefault(); !control.failed())
            control.call()->DoSetVisible(status, GraphicIsShown(control.object), control.site());
        return 0;
    case ReaderVisible:
        if (byDefault(); !control.failed())
            control.call()->DoSetReaderVisible(status, first != 0, control.site());
        return 0;
    case SiteActive:
        return control.call()->DoCmdSetActive(first != 0, control.site(), second != 0);
    case SuspendMessages:
        return setSwitch(control, control.data().suspendMessages, first);
    case SendVellumiaMessages:
        return setSwitch(control, control.data().sendVellumiaMessages, first);
    case AllowAuthorActivate:
        return setSwitch(control, control.data().allowAuthorActivate, first);
    case AllowReaderActivate:
        // Readers can always activate a control that isn't a server: asking for 0 stores 1 there,
        // and 0 only for a server.
        return setSwitch(control, control.data().allowReaderActivate, first || !control.isServer());
    // Can only be read; setting it is always an error.
    case HasPropertyDialog:
        *status = STATUS(Status::PropertyFailed);
        return 0;
    default:
        // The same border as in get, so that a property is read and set in the same place.
        return property < MethodNames ? byDefault() : setOwn(control, property, first);
    }
}

}

ARG OCXObjGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // The record must exist, as its class is looked up before anything else; only the message
    // procedure can do without one.
    return withControl(status, record, ClassRowOfObject(record).ownHandlers.get, property, first, second, get);
}

ARG OCXObjSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    return withControl(status, record, ClassRowOfObject(record).ownHandlers.set, property, first, second, set);
}

}
