// The object under the pointer, and how tracking talks to it: every script and every store
// call may close the viewer or reset its tracking, and the caller is told.

#include "runtime/viewers/inner/input.h"

#include "base/model/classes.h"
#include "base/model/store.h"
#include "base/store/keywords.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/simple.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"

#include <numeric>

namespace runtime {
namespace {

// Runs a script or calls the store.
template<class Work> bool tracked(VIEWER& viewer, Work work)
{
    // reset() in tracking.cpp raises the generation. Reading it before the work shows afterwards
    // whether a script has reset the tracking: the answer is then false although the work itself
    // went well.
    const uint16_t generation = viewer.mouse.generation;
    if (!work() || environment.severity) {
        ResetScriptError();
        return failTracking();
    }
    return !viewer.closed && viewer.mouse.generation == generation;
}

// The store calls go to the current viewer's instance, and the object may go meanwhile.
template<class Call> bool trackedCall(VALUE object, VIEWER& viewer, Call call)
{
    // noValue stands for the page of the viewer, which is looked up now: a script that turns the
    // page doesn't change who is called.
    const Reference kept(CdbRefVALUE(object == noValue ? viewer.pageRef : object));
    const CurrentViewerKept before;
    SetCurrentViewer(&viewer);
    return kept && tracked(viewer, [&] { return call(*kept); });
}

// The order of the tests decides. Outside the text there is just the drop button or the scroll
// bar; inside, lines that can be selected make a List, except in a combo box; what is left is
// LockedText if it is activated or a Field of the background, otherwise Text. An activated field
// that selects lines is thus a List.
HitPart partOf(const HITINFO& hit, bool outsideText)
{
    const bool isComboBox = hit.objectClass == ObjectClass::ComboBox;
    if (outsideText)
        return isComboBox ? HitPart::DropButton : HitPart::ScrollBar;
    if (hit.selectsLines && !isComboBox)
        return HitPart::List;
    const bool ofBackground = hit.layerClass == ObjectClass::Background && hit.objectClass == ObjectClass::Field;
    return hit.activated || ofBackground ? HitPart::LockedText : HitPart::Text;
}

bool isButtonMessage(ScriptMessage message)
{
    return message != ScriptMessage::MouseEnter && message != ScriptMessage::MouseLeave;
}

}

// GetKeyState answers for the moment of the message last taken from the queue, and a held key
// makes it negative.
VALUE keyIsDown(int key) { return logicalValue(GetKeyState(key) < 0); }

std::array<VALUE, 3> keyClickArguments(VALUE object)
{
    RECT bounds;
    (void)quietlyGet(object, Property::Bounds, &bounds);
    return {pointValue({std::midpoint(bounds.left, bounds.right), std::midpoint(bounds.top, bounds.bottom)}),
            keyIsDown(VK_SHIFT), keyIsDown(VK_CONTROL)};
}

CursorCode cursorOver(const HITINFO& hit)
{
    if (isHotword(hit.objectClass))
        return CursorCode::Hand;
    return isTextClass(hit.objectClass) && hit.part == HitPart::Text ? CursorCode::IBeam : CursorCode::Arrow;
}

// True with objectRef still noValue means that the point is over no object. False means that the
// store or a script failed, or that the viewer was closed or reset, and then nothing is handed
// over. After true, a reference in hit.objectRef belongs to the caller, who has to release it.
bool HitTestPoint(POINT point, HITINFO& hit, VIEWER& viewer, bool viaChild)
{
    hit = {};
    hit.point = point;
    hit.viaChild = viaChild;
    hit.targetViewer = &viewer;
    if (viewer.noPageYet || !trackedSend(noValue, StoreMessage::HitTest, viewer.instance, toArg(&hit), viewer))
        return false;
    if (hit.objectClass == ObjectClass{})
        return true;

    // Its text is the page's.
    if (hit.objectClass == ObjectClass::RecordHotword || (hit.objectClass == ObjectClass::RecordField && viewer.onPage))
        hit.layerClass = ObjectClass::Page;
    // Fixed before the class may be rewritten below: a hotword that becomes its field is still a
    // hotword for the test of the part further down, which it skips.
    const bool onPage = hit.layerClass == ObjectClass::Page, hotword = isHotword(hit.objectClass);
    // In a text that can be edited, a hotword is text like any other.
    if (hotword && onPage && !hit.selectsLines && !hit.activated) {
        hit.objectClass = hit.objectClass == ObjectClass::Hotword ? ObjectClass::Field : ObjectClass::RecordField;
        hit.objectId = hit.innerId;
    }

    VALUE made = noValue;
    const bool found = tracked(viewer, [&] {
        return MakeGraphicRefVALUE(&made, onPage ? viewer.pageRef : viewer.bkgndRef, hit.objectClass, ObjectBy::Id,
                                   hit.objectId);
    });
    // Takes over the reference before the result is looked at, so the early returns below release
    // it.
    Reference object(made);
    if (!found)
        return false;
    if (isTextClass(hit.objectClass) && !hotword) {
        const std::optional<ARG> outsideText = trackedGet(*object, Property::IsOutsideText, packed(point), viewer);
        if (!outsideText)
            return false;
        hit.part = partOf(hit, *outsideText != 0);
    }
    hit.objectRef = object.release();
    return true;
}

// True means that a field with the scrolling border was there, even if it didn't move.
bool scrollTextAt(POINT point, int linesDown, VIEWER& viewer)
{
    constexpr ARG scrolling = 2;
    HITINFO hit;
    if (!HitTestPoint(point, hit, viewer))
        return false;
    Reference text(hit.objectRef);
    if (isHotword(hit.objectClass)) {
        Result<Reference> around = askReference(CdbParentVALUE, *text);
        if (!around)
            return false;
        text = std::move(*around);
    } else if (!isField(hit.objectClass)) {
        return false;
    }
    const std::optional<ARG> border = trackedGet(*text, Property::BorderStyle, 0, viewer);
    const std::optional<ARG> before = trackedGet(*text, Property::Scroll, 0, viewer);
    if (border != scrolling || !before)
        return false;
    // With 3 lines scrolled and linesDown at -5, the sum of -2 is raised to 0. What the store made
    // of the value is read back, and TextScrolled goes out if that differs from before.
    trackedSet(*text, Property::Scroll, std::max<ARG>(*before + linesDown, 0), viewer);
    const std::optional<ARG> after = trackedGet(*text, Property::Scroll, 0, viewer);
    if (after && after != before)
        SendTrackedMessage(*text, ScriptMessage::TextScrolled, {makeValue(KindInteger, uint32_t(*after))}, viewer);
    return true;
}

bool SendTrackedMessage(VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments, VIEWER& viewer)
{
    const Reference kept(CdbRefVALUE(object == noValue ? viewer.pageRef : object));
    return kept && tracked(viewer, [&] {
               ViewerSendToObject(message, arguments, *kept, viewer);
               return true;
           });
}

// For a disabled control without the focus the message is left out but the answer is true, so the
// caller carries on as if it had been told. MouseEnter and MouseLeave do go to it, which keeps
// them in pairs.
bool SendMouseMessage(VALUE object, ScriptMessage message, POINT point, VIEWER& viewer)
{
    const HITINFO& hit = viewer.mouse.hit;
    const bool isControl = hit.objectClass == ObjectClass::Button || isTextClass(hit.objectClass);
    if (isButtonMessage(message) && isControl && !hit.enabled && !hit.hasFocus)
        return true;
    const VALUE where = pointValue(point), shift = keyIsDown(VK_SHIFT), control = keyIsDown(VK_CONTROL);
    if (message == ScriptMessage::ButtonStillDown)
        return SendTrackedMessage(object, message, {where, shift, control, keyIsDown(VK_RBUTTON)}, viewer);
    return SendTrackedMessage(object, message, {where, shift, control}, viewer);
}

bool hitHandlesMouse(const VIEWER& viewer)
{
    const HITINFO& hit = viewer.mouse.hit;
    return hit.objectRef != noValue
        && CdbClassTableGetBehavior(viewer.instance, hit.objectRef, hit.objectClass, uint16_t(Behaviour::NativeMouse));
}

bool SendNativeMouse(const InputEvent& event, bool releasedOver, VIEWER& viewer)
{
    // The record is passed by its address and lives until this method returns, so whoever gets it
    // must not keep the pointer.
    const MOUSEREC record{
        .message = event.code, .keys = event.wParam, .point = event.lParam, .releasedOver = releasedOver};
    return trackedSend(viewer.mouse.hit.objectRef, StoreMessage::NativeMouse, toArg(&record), viewer.instance, viewer);
}

bool trackedSend(VALUE object, StoreMessage message, ARG first, ARG second, VIEWER& viewer)
{
    return trackedCall(object, viewer, [&](VALUE kept) { return storeSend(kept, message, first, second).has_value(); });
}

bool trackedSet(VALUE object, Property property, ARG value, VIEWER& viewer)
{
    return trackedCall(object, viewer, [&](VALUE kept) { return storeSet(kept, property, value).has_value(); });
}

std::optional<ARG> trackedGet(VALUE object, Property property, ARG argument, VIEWER& viewer)
{
    // An answer that has arrived is still thrown away if the viewer was closed or reset on the
    // way.
    std::optional<ARG> answer;
    const auto get = [&](VALUE kept) { return (answer = storeGet(kept, property, argument)).has_value(); };
    return trackedCall(object, viewer, get) ? answer : std::nullopt;
}

std::optional<uint32_t> SendFocusInput(FocusCommand request, ARG first, ARG second, VIEWER& viewer)
{
    ARG answer = 0;
    const bool done = tracked(viewer, [&] {
        STATUS status;
        answer = ZaCdbSendFocus(&status, viewer.instance, request, first, second);
        return status == Status::Ok;
    });
    return done ? std::optional(uint32_t(answer)) : std::nullopt;
}

// A point over nothing gives emptyValue with Ok, a failed test emptyValue with Failed. Any other
// value is a reference for the caller to release.
VALUE ObjectAtPoint(STATUS* status, int32_t x, int32_t y, VIEWER& viewer)
{
    HITINFO hit;
    *status = STATUS(HitTestPoint({x, y}, hit, viewer) ? Status::Ok : Status::Failed);
    return hit.objectRef == noValue ? emptyValue : hit.objectRef;
}

}
