// The focus as scripts read and set it through a viewer, and the caret of the text that has it.

#include "runtime/viewers/inner/layout.h"

#include "base/model/classes.h"
#include "base/tables/classkinds.h"
#include "base/value/convert.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/machine/fontstyles.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/leaving.h"

namespace runtime {
namespace {

// Raises the error and gives false, so that a caller can put it last in a chain of || and both
// report and fail in one expression.
bool refuse(ErrorCode error, VALUE value)
{
    raiseError(SeverityValue, error, value);
    return false;
}

// The member pointer picks the enter or the leave message from the pair that the class of the
// focused object has. A class without such a pair counts as told, so the answer is true. False
// means that tellObject gave false or that the viewer was closed by the time it came back.
bool tellFocusObject(VIEWER& viewer, ScriptMessage FocusMessages::*which)
{
    const FocusMessages* const messages = focusMessagesOf(viewer.focus.objectClass);
    // Taken before any message goes out, so that tellLeaving and the message itself speak of the
    // same object even if a handler moves the focus meanwhile.
    const Reference object(CdbRefVALUE(ViewerFocusVALUE(viewer)));
    const auto tell = [&] { return tellObject(viewer, *object, messages->*which) && !viewer.closed; };
    if (!messages)
        return true;
    return which == &FocusMessages::leave ? tellLeaving(*object, messages->leave, tell) : tell();
}

// A field of the background passes only with type 1905 or 1906. Any other type raises
// NotSelectable, and one that can't be read raises BadSystemPropertyValue. All other objects pass
// if their class has focus messages or their behaviour includes TakesFocus.
bool mayTakeFocus(const VIEWER& viewer, VALUE object, const ObjectFacts& facts)
{
    constexpr ARG singleSelect = 1905, multiSelect = 1906;
    if (facts.objectClass == ObjectClass::Field && facts.layerClass == ObjectClass::Background) {
        const std::optional<ARG> type = quietlyGet(object, Property::FieldType);
        return type == singleSelect || type == multiSelect
            || refuse(type ? ScriptError::NotSelectable : ScriptError::BadSystemPropertyValue, object);
    }
    return focusMessagesOf(facts.objectClass)
        || CdbClassTableGetBehavior(viewer.instance, storeReference(object), facts.objectClass,
                                    uint16_t(Behaviour::TakesFocus))
        || refuse(ScriptError::ObjectNotValidHere, object);
}

FocusLevel levelFor(const VIEWER& viewer, VALUE object)
{
    const HWND window = GetFocus();
    if (viewer.editMode != ViewerMode::Reader)
        return FocusLevel::Inactive;
    // An object whose Activated can't be read counts as not activated, and so gets the caret.
    if (window == viewer.hwndClient)
        return quietlyGet(object, Property::Activated).value_or(0) ? FocusLevel::Shown : FocusLevel::WithCaret;
    return IsClientWindow(window) || isForeignWindow(window) ? FocusLevel::Inactive : FocusLevel::Shown;
}

// Here emptyValue takes the focus away, while noValue is an error. The old object hears of leaving
// before the store changes and the new one of entering afterwards. If the leave message fails,
// this call leaves the store's focus alone.
bool SetViewerFocus(VIEWER& viewer, VALUE value)
{
    STATUS status;
    if (value == noValue)
        return refuse(ScriptError::BadSystemPropertyValue, value);
    if (value == emptyValue) {
        if (!tellFocusObject(viewer, &FocusMessages::leave))
            return false;
        ZaCdbSetFocus(&status, viewer.instance, FocusMode::None, 0, FocusLevel::Inactive);
        return !status || refuse(ScriptError::BadSystemPropertyValue, value);
    }

    const HeapSection section(environment.heap);
    VALUE object;
    if (!VALUEas(&environment, TypeCode::Object, &object, value))
        return false;
    ObjectFacts facts;
    CdbQueryVALUE(&status, storeReference(object), &facts);
    // The order of this chain matters: the old object is told to leave only once the new one is
    // known to be able to take the focus.
    if (!succeeded(status) || !mayTakeFocus(viewer, object, facts) || !tellFocusObject(viewer, &FocusMessages::leave))
        return false;
    // A RecordField counts as on the background whatever its layer says.
    const bool onBackground =
        facts.objectClass == ObjectClass::RecordField || facts.layerClass == ObjectClass::Background;
    ZaCdbSetFocus(&status, viewer.instance, onBackground ? FocusMode::OnBackground : FocusMode::OnPage, facts.objectId,
                  levelFor(viewer, object));
    if (status)
        return refuse(Status{status}, value);
    viewer.leads++;
    // The focus has moved by now, so the answer is dropped: the result is true even if a handler
    // closes the viewer.
    tellFocusObject(viewer, &FocusMessages::enter);
    return true;
}

std::optional<FDESC> caretFont(const VIEWER& viewer)
{
    FDESC font;
    return ask(ZaCdbGetFocusProp, viewer.instance, Property::SelectionFormat, toArg(&font), 0) ? std::optional(font)
                                                                                               : std::nullopt;
}

// Focus outside text and a font that can't be read both give emptyValue, without an error raised
// here. What is neither style nor size is answered with the face.
VALUE caretFontValue(const VIEWER& viewer, Property property)
{
    const std::optional<FDESC> font = isTextClass(viewer.focus.objectClass) ? caretFont(viewer) : std::nullopt;
    if (!font)
        return emptyValue;
    if (property == Property::CaretFontStyle)
        return listOfFontStyle(font->style);
    if (property == Property::CaretFontSize)
        return makeValue(KindInteger, pointsOf(*font));
    VALUE face = emptyValue;
    newString(&environment, &face, font->face());
    return face;
}

// Reads the whole font, changes one part and writes it back, so the other parts keep their values.
// Without text in focus nothing happens, and that counts as success.
bool setCaretFont(const VIEWER& viewer, Property property, ARG value)
{
    if (!isTextClass(viewer.focus.objectClass))
        return true;
    std::optional<FDESC> font = caretFont(viewer);
    if (!font)
        return false;
    // A value of 0 gives an empty face name. The size is capped before it is narrowed to 16 bits;
    // otherwise 65546 would turn into 10 points. A style list that can't be read ends the call
    // before anything is written.
    if (property == Property::CaretFontFace)
        font->setFace(value ? pointerIn<const char>(value) : "");
    else if (property == Property::CaretFontSize)
        font->size = fontSizeOfPoints(uint16_t(std::min<ARG>(value, mostPoints)));
    else if (!fontStyleFromList(&font->style, valueIn(value)))
        return false;
    if (ask(ZaCdbSetFocusProp, viewer.instance, Property::SelectionFormat, toArg(&*font), 0))
        return true;
    return raiseError(SeverityNumber, ScriptError::CannotSetProperty), false;
}

// To scripts a line and a character; to the store line << 16 | character.

VALUE caretLocation(const VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    // A field of the background has a place for the caret only while onPage is set; a RecordField
    // has one in either case.
    const bool isField =
        focus.objectClass == ObjectClass::Field && (viewer.onPage || focus.layerClass != ObjectClass::Background);
    if (!isField && focus.objectClass != ObjectClass::RecordField)
        return emptyValue;
    const Result<ARG> place = ask(CdbGetFocusProp, viewer.instance, Property::CaretLine, 0, 0);
    // The line is in the high word and becomes x: 0x00030005 gives the point 3, 5.
    return place ? pointValue({HIWORD(*place), LOWORD(*place)}) : emptyValue;
}

bool SetCaretLocation(const VIEWER& viewer, VALUE value)
{
    POINT place{-1, -1};  // the end
    if (kindOf(value) == KindKeyword && (HIWORD(value.word) & 0x3FF) == TypeCode::CaretWord) {
        if (LOWORD(value.word) == 0)
            place = {1, 0};
    } else {
        CDatum given;
        // Lines count from 1 and characters from 0, so 1, 0 is allowed and 0, 5 is refused.
        if (!(ErrorsOff(), VALUEasC(&environment, KindPoint, &given, value)) || given.point.x < 1 || given.point.y < 0)
            return refuse(ScriptError::NotACaretLocation, value);
        place = given.point;
    }
    const Status status =
        ask(ZaCdbSetFocusProp, viewer.instance, Property::CaretLine, MAKELONG(place.y, place.x), 0).status();
    // Only OutOfRange raises an error here; other failures just give false.
    return status == Status::OutOfRange ? refuse(ScriptError::NotACaretLocation, value) : succeeded(status);
}

}

// No value at all means that the property isn't one of these. That differs from emptyValue, which
// is an answer.
std::optional<VALUE> getFocusProperty(VIEWER& viewer, Property property)
{
    switch (property) {
    case Property::Focus:
        return ViewerFocusVALUE(viewer) == noValue ? emptyValue : viewer.focusRef;
    case Property::CaretFontFace:
    case Property::CaretFontStyle:
    case Property::CaretFontSize:
        return caretFontValue(viewer, property);
    case Property::CaretLocation:
        return caretLocation(viewer);
    default:
        return {};
    }
}

// The value stays a raw ARG for the font because its meaning depends on the property: a pointer to
// text for the face, a number for the size, a VALUE for the list of styles.
std::optional<bool> setFocusProperty(VIEWER& viewer, Property property, ARG value)
{
    switch (property) {
    case Property::Focus:
        return SetViewerFocus(viewer, valueIn(value));
    case Property::CaretFontFace:
    case Property::CaretFontStyle:
    case Property::CaretFontSize:
        return setCaretFont(viewer, property, value);
    case Property::CaretLocation:
        return SetCaretLocation(viewer, valueIn(value));
    default:
        return {};
    }
}

}
