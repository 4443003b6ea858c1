// The properties of a button.

#include "base/model/controls.h"

#include "base/display/damage.h"
#include "base/model/classes.h"
#include "base/model/focus.h"
#include "base/model/fonts.h"
#include "base/model/handlers.h"
#include "base/model/loaded.h"
#include "base/model/stylemaps.h"
#include "base/model/undo.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/button.h"
#include "base/text/inner/formats.h"
#include "base/value/value.h"
#include "pcode/property.h"
#include "platform/text.h"
#include "util/language.h"
#include "util/units.h"

#include <algorithm>
#include <array>
#include <optional>

namespace base {
namespace {

constexpr uint16_t largestPoints = 1024;

// Whether the button looks different after a set.
using Changed = Result<bool>;

// Getting and setting both ask this before their own switch, so the picture properties need no
// cases there.
std::optional<ButtonPictures::State> stateOf(Property property)
{
    switch (property) {
    case Property::NormalGraphic:
        return ButtonPictures::Normal;
    case Property::InvertGraphic:
        return ButtonPictures::Invert;
    case Property::DisabledGraphic:
        return ButtonPictures::Disabled;
    case Property::CheckedGraphic:
        return ButtonPictures::Checked;
    default:
        return {};
    }
}

// A copy: changes to it do nothing until setFont registers them.
FDESC fontOf(OP button)
{
    FDESC font;
    BookFontGetDesc(buttonOf(button).font, &font);
    return font;
}

// On failure the status is set and the empty value answered, so the answer alone doesn't tell a
// failure.
ARG getFontFace(STATUS* status, OP button, ENVPACKET* packet)
{
    VALUE face;
    if (newString(packet, &face, fontOf(button).face()))
        return toArg(face);
    *status = STATUS(Status::Failed);
    return toArg(emptyValue);
}

// Puts the description into the book's fonts and gives the button the resulting id. The new
// reference is taken before the old one is released, so a failure leaves the old font in place,
// and setting the same font again never lets go of its last reference.
Changed setFont(OP object, const FDESC& font)
{
    ButtonRecord& button = buttonOf(object);
    TRY_SET(const FontId id, ask(BookFontAddRef, &font));
    if (const FontId old = std::exchange(button.font, id))
        BookFontRelease(old);
    return true;
}

// Starts from the present font and replaces the part that the property names, then registers the
// whole as a new description.
Changed setFontProperty(OP button, Property property, ARG first, ARG second)
{
    FDESC font = fontOf(button);
    // What first holds depends on the property: text for the face, a number for the size. This
    // pointer may be followed only in the branches for style and descriptor.
    const auto* const given = pointerIn<const FDESC>(first);
    if (property == Property::FontFace) {
        TRY_SET(const int found, ask(wwFontFaceLookup, &font, pointerIn<const char>(first), 0));
        // An unknown face is no error; the button just keeps its font.
        if (!found)
            return false;
    } else if (property == Property::FontSize) {
        if (LOWORD(first) > largestPoints)
            return Status::OutOfRange;
        // The size is kept negative. The limit above is tested on the points as given, before they
        // are converted.
        font.size = int16_t(-FmCYTtoPYT(TYTtoCYT(LOWORD(first))));
    } else if (property == Property::FontStyle) {
        // Asking for a raised or lowered style alone is refused, whereas a whole descriptor that
        // has one is accepted and loses it below.
        if (given->style & FDESC::ScriptPosition)
            return Status::BadValue;
        // Only the emphasis bits are exchanged; the other bits of the style stay.
        font.style = (font.style & ~FDESC::Emphasis) | (given->style & FDESC::Emphasis);
    } else {
        // A caption with double-byte characters would become unreadable in a font for another
        // character set, so such a font is quietly passed over.
        if (given && !IsDBCS(given->charset) && std::ranges::any_of(captionOf(button), IsDBCSLeadByte))
            return false;
        if (given)
            font = *given;
        else
            changeStyle(font, StyleChange(LOWORD(second)), HIWORD(second));
        // A caption is never raised or lowered.
        font.style &= ~FDESC::ScriptPosition;
    }
    return setFont(button, font);
}

// A new style also clears the check, so setting the style a checked button already has still
// counts as a change.
Changed setBorderStyle(OP object, uint16_t style)
{
    ButtonRecord& button = buttonOf(object);
    const uint16_t face = StyleMapLookup(buttonStyles, style);
    if (face == noStyle)
        return Status::BadValue;
    // Must be worked out before the two lines below overwrite what it compares.
    const bool changes = face != button.faceNumber || button.checked;
    button.faceNumber = face & 0x7F;
    button.checked = false;
    // The focus rectangle goes by the layout, and that depends on the face.
    FocusRefreshForObject(object);
    return changes;
}

// A command button has no mark but gets an extra frame while checked, in drawPushFace.
bool showsChecked(ButtonFace face) { return hasMark(face) || face == ButtonFace::CommandButton; }

// By script the given value is stored. A click turns a mark over whatever the value, and leaves
// the check of other faces alone.
enum class Checking { ByScript, ByClick };

Changed setChecked(OP object, bool value, Checking how)
{
    ButtonRecord& button = buttonOf(object);
    const bool click = how == Checking::ByClick;
    // Radio buttons in a group ask the group first, since checking one concerns the others.
    // Clearing one by script doesn't go that way.
    if (const OP group = findGroupOf(object); group && isRadioButton(button.face()) && (value || click)) {
        TRY_SET(const ARG groupDidIt, sendMessage(group, StoreMessage::CheckRadioButton, object));
        // The group has dealt with it, so there is nothing left to set or redraw here.
        if (groupDidIt)
            return false;
    }
    if (!click)
        button.checked = value;
    else if (hasMark(button.face()))
        button.checked = !button.checked;
    // One that is still pressed is drawn when it comes up.
    return showsChecked(button.face()) && !(click && button.pressed && hasMark(button.face()));
}

// Nothing for a property that is none of the button's own.
std::optional<Changed> change(OP object, Property property, ARG first, ARG second)
{
    ButtonRecord& button = buttonOf(object);
    // A copy, not a reference, so that the cases can tell whether the new value differs from the
    // old.
    const ButtonRecord before = button;
    const bool on = first != 0;
    if (const auto state = stateOf(property))
        return setPicture(object, *state, int(first), pointerIn<const RESREF>(second));

    switch (property) {
    case Property::BorderStyle:
        return setBorderStyle(object, LOWORD(first));
    case Property::Caption:
    case Property::CaptionText: {
        // If the text can't be stored, this returns before the focus is refreshed.
        TRY_SET(button.caption, ObjSetNearString(object, button.caption, pointerIn<const char>(first)));
        FocusRefreshForObject(object);
        return true;
    }
    case Property::CaptionPosition:
        // Tested before the value is cut to three bits; otherwise 8 would pass for 0.
        if (LOWORD(first) > uint16_t(CaptionPosition::Hidden))
            return Status::BadValue;
        button.captionPlace = first & 7;
        return button.captionPlace != before.captionPlace;
    case Property::FontFace:
    case Property::FontSize:
    case Property::FontStyle:
    case Property::FontDescriptor:
        return setFontProperty(object, property, first, second);
    case Property::StretchGraphic:
        return setStretch(object, on);
    case Property::ButtonPictures:
        return setAllPictures(object, *pointerIn<const ButtonPictures>(first));

    case Property::Checked:
        return setChecked(object, on, Checking::ByScript);
    case Property::ClickToggle:
        return setChecked(object, on, Checking::ByClick);
    // Sets the check without asking a group. A face that can't show one keeps the value it had.
    case Property::CheckedAlone:
        button.checked = showsChecked(button.face()) ? on : before.checked;
        return button.checked != before.checked;
    // Unlike Pressed, this works on a disabled button as well.
    case Property::Invert:
        button.pressed = on;
        FocusRefreshForObject(object);
        return true;
    case Property::Pressed:
        // A disabled button keeps its state, and asks for no redrawing.
        button.pressed = button.enabled ? on : before.pressed;
        return bool(button.enabled);
    case Property::Enabled:
        button.enabled = on;
        // With the focus it would go on taking clicks and the space bar.
        FocusRefreshForObject(object);
        return on != before.enabled;
    case Property::VerticalText:
        button.verticalText = on;
        return on != before.verticalText;
    case Property::UseWindowsColors:
        button.useWindowsColors = on;
        return on != before.useWindowsColors;
    case Property::Highlight:
        button.highlight = on;
        return true;
    case Property::ExcludeTab:
        // Answers false because nothing about it is visible.
        button.excludeTab = on;
        return false;
    default:
        // Tells setButtonProperty to hand the property on to GraphicSetProp, which is different
        // from a failure.
        return std::nullopt;
    }
}

// A button that covers its old picture draws over it; any other needs what lies under it.
void redraw(OP button, Property property)
{
    // A new style may lay bare what the old one covered, so it takes the first way whatever the
    // new face is.
    if (property == Property::BorderStyle || hasNoGround(buttonOf(button).face()))
        DamageObjectIn(nullptr, ViewLayer::OfObject, Plane::OfObject, button);
    else
        DamageObject(nullptr, ViewLayer::OfObject, Plane::OfObject, 0, button);
}

// Saves the state for undo, makes the change, then marks the button as changed and redraws it as
// needed. A failure on the way returns at once, before anything is marked or redrawn.
Result<ARG> setButtonProperty(OP button, Property property, ARG first, ARG second)
{
    TRY(UndoSaveObjectState(button, property, 0));
    const ChangeRecorded recorded;

    // Kept from before the change, because a click may be answered by a group or change nothing.
    const bool wasChecked = buttonOf(button).checked;
    const std::optional<Changed> own = change(button, property, first, second);
    if (!own) {
        // Properties that are not the button's own end in this branch and never reach touch and
        // redraw below.
        TRY_SET(const ARG set, ask(GraphicSetProp, button, property, first, second));
        using enum Property;
        // The focus rectangle follows it.
        if (std::ranges::count(std::array{Bounds, PlainBounds, Position, Size}, property))
            FocusRefreshForObject(button);
        return set;
    }

    TRY_SET(const bool looksDifferent, *own);
    // A press by the mouse is no change to the book, nor is a click that checks nothing.
    const bool isClicked = property == Property::ClickToggle && buttonOf(button).checked != wasChecked;
    // A click on a command button leaves the check alone, so it is neither noted nor touched, yet
    // the button is still redrawn.
    if (isClicked)
        noteWorkOfUser(button);
    if (isClicked || (property != Property::Pressed && property != Property::ClickToggle))
        touch(button);
    // Separate from touch: ExcludeTab changes the button without redrawing it, a press redraws it
    // without changing the book.
    if (looksDifferent && buttonOf(button).visible)
        redraw(button, property);
    // Success, also where the value was the same or was passed over.
    return 1;
}

}

// The meaning of first and second depends on the property: a packet, a buffer or a place for the
// answer. Callers must pass the kind that the case reads, as nothing here checks it.
ARG ButtonGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    const ButtonRecord& button = buttonOf(record);
    const bool isLabel = button.face() == ButtonFace::Label;
    if (const auto state = stateOf(property))
        return getPicture(record, *state, pointerIn<RESREF>(first));

    switch (property) {
    case Property::BorderStyle:
        return StyleMapReverseLookup(buttonStyles, button.faceNumber);
    case Property::BorderStyleChoices:
        return answerStyleChoices(buttonStyles, button.faceNumber, first, second);
    case Property::Caption:
        return toArg(answer(status, [&] { return StrToVALUE(pointerIn<ENVPACKET>(first), captionOf(record).data()); }));
    case Property::CaptionText:
        StrCopyToBuffer(status, pointerIn<char>(first), captionOf(record).data(), uint32_t(second));
        // The length of the whole caption, whatever the size of the buffer.
        return std::ssize(captionOf(record));
    case Property::CaptionPosition:
        return button.captionPlace;
    case Property::VerticalText:
        return button.verticalText;
    case Property::TextOverflow:
        // Works out a complete layout for each call, so the count goes by the present font, bounds
        // and picture.
        return layOut(record).overflow;
    case Property::TextUnderflow:
        return 0;

    case Property::FontFace:
        return getFontFace(status, record, pointerIn<ENVPACKET>(first));
    case Property::FontSize:
        return uint16_t(fontOf(record).size);
    case Property::FontDescriptor:
        // The colour is optional, but first must point to a descriptor for both properties, as the
        // two share the lines below.
        if (second)
            *pointerIn<COLORREF>(second) = button.stroke();
        [[fallthrough]];
    case Property::FontStyle:
        *pointerIn<FDESC>(first) = fontOf(record);
        return 1;

    case Property::Checked:
    case Property::ClickToggle:
    case Property::CheckedAlone:
        // All three read the same flag; they differ only when set.
        return button.checked;
    case Property::Enabled:
        return button.enabled;
    case Property::Invert:
        return button.pressed;
    case Property::ExcludeTab:
        // A label is never reached by tab and never highlights, whatever its flags hold.
        return isLabel || button.excludeTab;
    case Property::Highlight:
        return !isLabel && button.highlight;

    case Property::StretchGraphic:
        // A button without any pictures answers 0.
        return findPictures(record) && findPictures(record)->stretches;
    case Property::ButtonPictures:
        return getAllPictures(record, pointerIn<ButtonPictures>(first));
    default:
        return GraphicGetProp(status, record, property, first, second);
    }
}

ARG ButtonSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    return answer(status, [&] { return setButtonProperty(record, property, first, second); });
}

}
