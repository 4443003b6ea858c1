// The messages that a button answers: its life, the focus, and the walk through the book.

#include "base/model/controls.h"

#include "base/display/geometry.h"
#include "base/model/attributes.h"
#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/focus.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/prepare.h"
#include "base/model/walk.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/button.h"
#include "pcode/property.h"
#include "platform/window.h"

namespace base {
namespace {

// The colours that tools start with would make a push button flat and white, and a label a coloured box.
void adaptColours(ButtonRecord& button, const OBJATTRS& attributes)
{
    if (hasDeepBevel(button.face())) {
        // Only colours that still have the starting value are replaced; others are kept.
        if (attributes.fillColor == white)
            button.fillColor = GetSysColor(COLOR_BTNFACE);
        if (attributes.strokeColor == black)
            button.strokeColor = GetSysColor(COLOR_BTNTEXT);
    } else if (button.face() == ButtonFace::Label) {
        // Whatever fill the attributes ask for.
        button.fillColor = white;
    }
}

Result<ARG> initialise(OP object, const OBJATTRS& attributes, const POINT* corners)
{
    // First, for a button that fails below is freed like any other.
    TRY(ask(GraphicMsgProc, object, StoreMessage::Initialise, toArg(&attributes), toArg(corners)));

    ButtonRecord& button = buttonOf(object);
    // Without corners the bounds stay as the graphic's own initialising left them.
    if (corners)
        button.bounds = boundsBetween(corners);
    button.highlight = attributes.highlight;
    button.enabled = attributes.enabled;
    button.pressed = false;
    // The masks fit the widths of the bit fields, 3 and 7 bits: a face of 0x85 is stored as 5. A
    // caption position of 7 fits too, but lies above Hidden (6), and walkButton refuses it when it
    // checks.
    button.captionPlace = attributes.captionPosition & 7;
    button.faceNumber = attributes.face & 0x7F;
    button.pictures = 0;
    // Has to follow the face, by which it chooses the colours.
    adaptColours(button, attributes);
    TRY_SET(button.caption, ObjSetNearString(object, button.caption, attributes.caption.c_str()));
    // Takes a count on the font, which freeParts gives back.
    TRY_SET(button.font, ask(BookFontAddRef, &attributes.font));
    return 0;
}

// Each offset or number is set to 0 as it is handed over, so the record no longer names what is
// being freed. Setting an empty text is what frees the caption's block; without a caption that
// does nothing.
void freeParts(OP object)
{
    ButtonRecord& button = buttonOf(object);
    if (button.font)
        BookFontRelease(std::exchange(button.font, 0));
    (void)ObjSetNearString(object, std::exchange(button.caption, 0), "");
    freePictures(object);
    GraphicFreeParts(object);
}

Result<ARG> prepare(OP button, uint16_t options)
{
    TRY(GraphicUpgradeParts(button));
    // Pictures are locked only for the options that need them. StoreMessage::Release unlocks them.
    if (options & (PREPARE_FREE_PICTURES | PREPARE_DISPLAY))
        TRY(lockPictures(button));
    return 1;
}

RECT focusRectangle(OP object)
{
    const ButtonRecord& button = buttonOf(object);
    const ButtonLayout layout = layOut(object);
    const RECT face = PageRect16ToClient(button.bounds);
    RECT rect = face;
    // A chiselled push button has the focus on its whole face, one pixel further in while a
    // checked CommandButton shows its frame. Other buttons have it around the caption, or around
    // the picture if there is no text.
    if (layout.look == ControlLook::Chiselled && hasDeepBevel(button.face())) {
        if (button.face() == ButtonFace::CommandButton && button.checked)
            InflateRect(&rect, -1, -1);
    } else if (layout.text.empty()) {
        rect = inPixels(layout.picture);
    } else {
        rect = inPixels(layout.caption);
        // One pixel of air on each side: a caption from 10 to 50 gets a rectangle from 9 to 51.
        InflateRect(&rect, 1, 1);
    }
    // A caption or picture may be larger than the button; the rectangle must not leave the face.
    // If they don't meet, it is empty.
    IntersectRect(&rect, &rect, &face);
    return rect;
}

// The client draws the focus rectangle; we tell it where.
void showFocus(OP object, FocusChange change, ARG levels)
{
    const ButtonRecord& button = buttonOf(object);
    const auto tell = [](const RECT& rect, uint32_t how) {
        InstNotifyClient(storeContext.instance, Notice::FocusRectangle, &rect, how);
    };
    // An empty rectangle with Lost takes away the one that the client shows.
    const auto clear = [&] { tell({}, uint32_t(FocusChange::Lost)); };
    const auto isActive = [](uint16_t level) { return FocusLevel(level) == FocusLevel::WithCaret; };
    // Without caption and pictures there is nothing to put a rectangle around.
    const bool isBlank = !button.caption && !button.pictures;

    // The focus stays on the button and only its level changes. The new level is in the low word
    // of levels; if it has the caret, it goes to the client in the high word, above the change. At
    // other levels the client gets an empty rectangle.
    if (change == FocusChange::NewLevel) {
        if (isBlank || !button.visible || !button.enabled)
            clear();
        else if (isActive(LOWORD(levels)))
            tell(focusRectangle(object), MAKELONG(uint16_t(change), LOWORD(levels)));
        else
            tell({}, uint32_t(change));
    } else if (isBlank) {
        return;
    } else if (change == FocusChange::Lost || (change == FocusChange::Got && !button.enabled)) {
        // A disabled button that gets the focus is treated as if it had lost it, so no rectangle
        // stays behind.
        clear();
    } else if (change == FocusChange::Got && (isActive(LOWORD(levels)) || isActive(HIWORD(levels)))) {
        // While the background is worked on, a button of the page gets no rectangle.
        const bool isOnHiddenPage = storeContext.onBackground && classOf(principalOf(object)) == ObjectClass::Page;
        if (!isOnHiddenPage)
            tell(focusRectangle(object), uint32_t(change));
    }
}

Status walkButton(const Walk& whole)
{
    TRY_SET(const ButtonRecord* const button, whole.record<ButtonRecord>());
    const Walk walk = whole.about(button->id);
    if (button->pictures)
        TRY(walkPictures(walk, button->pictures));
    // Pictures are walked in any case; caption, position and font matter only to a walk that
    // checks the record.
    if (walk.checks()) {
        TRY(walk.nearText(button->caption));
        TRY(walk.require(button->captionPosition() <= CaptionPosition::Hidden));
        TRY(BookFontCheckRef(walk.op(), button->font, walk.mode(), &walk.context()));
    }
    return GraphicWalkRefs(whole);
}

}

// Cases that break go on to GraphicMsgProc at the end; those that return have dealt with the
// message themselves.
ARG ButtonMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::Initialise:
        return answer(status, [&] {
            // The attributes must be there, for they are dereferenced at once. The corners may be
            // null.
            return initialise(record, *pointerIn<const OBJATTRS>(first), pointerIn<const POINT>(second));
        });
    case StoreMessage::Free:
        // Doesn't go on to GraphicMsgProc: freeParts has already freed the graphic's parts.
        freeParts(record);
        return 0;
    case StoreMessage::Prepare:
        return answer(status, [&] { return prepare(record, LOWORD(first)); });
    case StoreMessage::Release:
        unlockPictures(record);
        break;
    case StoreMessage::MoveBy: {
        // The graphic moves first, so that the focus is refreshed with the new bounds.
        const ARG moved = GraphicMsgProc(status, record, message, first, second);
        FocusRefreshForObject(record);
        return moved;
    }
    case StoreMessage::FocusChange:
        showFocus(record, FocusChange(LOWORD(first)), second);
        return 0;
    case StoreMessage::Draw:
        drawButton(*pointerIn<DRAWPASS>(first), record);
        return 1;
    case StoreMessage::Mnemonic:
        if (hasMark(buttonOf(record).face()))
            ButtonSetProp(status, record, Property::ClickToggle, buttonOf(record).checked, 0);
        // For faces without a mark nothing here has set the status, so the caller must pass it in
        // as 0 or the message ends here. After a failed toggle the graphic doesn't get the
        // mnemonic either.
        if (*status)
            return 0;
        break;
    case StoreMessage::SearchObject:
        return SearchObjectText(record, pointerIn<SEARCHCTX>(first));
    case StoreMessage::ReplaceMatch:
        return answer(status, [&] { return replaceMatchInButton(record, pointerIn<SEARCHCTX>(first)); });
    case StoreMessage::UsesResource:
        return usesResource(record, ResourceType(first), LOWORD(second));
    case StoreMessage::WalkReferences:
        return answerWalk(status, record, first, second, walkButton);
    default:
        break;
    }
    return GraphicMsgProc(status, record, message, first, second);
}

}
