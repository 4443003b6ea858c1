// Giving, showing and taking the focus, and telling the client of it and of the caret.
// Who is next: focussearch.cpp.
//
// Between calls:
// - An instance's focus lies in a layer that it shows, and in that layer's ID table.
// - There is one caret on the screen; the last one reported is remembered for all instances.
//
// Objects are told with their instance current. Whatever they or the client do then may
// end that instance, so it is looked up again afterwards.

#include "base/authoring/inner/authoring.h"

#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/model/button.h"
#include "base/model/handlers.h"
#include "base/model/textrecords.h"
#include "base/store/screen.h"
#include "base/tables/classkinds.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/input.h"

#include <algorithm>

namespace base {
namespace {

// Moves the focus, passes commands and properties to the object that has it, and keeps the client
// informed. CdbSetFocus runs through chooseFocus, moveFocus and showNewFocus; CdbSendFocus and
// CdbSetFocusProp run through deliver and then showChanges. The refresh functions go through
// whereFocused, as one object may have the focus in several instances. All share reportedCaret,
// which filters out repeated reports, and caretHeld, which silences them while moveFocus runs.
struct Caret {
    POINT place;
    SIZE size;
    friend bool operator==(const Caret&, const Caret&) = default;
};

Caret reportedCaret;
// While the focus changes hands, the caret is reported only once, at the end.
bool caretHeld = false;

// CdbSendFocus looks a command up here. One that is not listed is answered with 0 and never
// reaches an object.
constexpr std::pair<FocusCommand, StoreMessage> commands[] = {
    {FocusCommand::MouseDown, StoreMessage::MouseDown},
    {FocusCommand::MouseMove, StoreMessage::MouseMove},
    {FocusCommand::MouseUp, StoreMessage::MouseUp},
    {FocusCommand::Character, StoreMessage::Character},
    {FocusCommand::KeyDown, StoreMessage::KeyDown},
    {FocusCommand::CutText, StoreMessage::CutText},
    {FocusCommand::CopyText, StoreMessage::CopyText},
    {FocusCommand::ClearText, StoreMessage::ClearText},
    {FocusCommand::PasteText, StoreMessage::PasteText},
    {FocusCommand::MouseTick, StoreMessage::MouseTick},
    {FocusCommand::DoubleClick, StoreMessage::DoubleClick},
    {FocusCommand::SearchField, StoreMessage::SearchField},
    {FocusCommand::ReplaceMatch, StoreMessage::ReplaceMatch},
    {FocusCommand::FieldInsertItem, StoreMessage::FieldInsertItem},
    {FocusCommand::SetDateText, StoreMessage::SetDateText},
    {FocusCommand::SetTimeText, StoreMessage::SetTimeText},
    {FocusCommand::SetPageNumberText, StoreMessage::SetPageNumberText},
    {FocusCommand::Mnemonic, StoreMessage::Mnemonic},
    {FocusCommand::InsertGraphic, StoreMessage::InsertGraphic},
    {FocusCommand::EnterEditMode, StoreMessage::EnterEditMode},
};

// The new level goes into the low word and the old one into the high word: from 1 to 2 gives
// 0x00010002. Mind that the parameters come in the opposite order.
Status tell(OP object, FocusChange change, FocusLevel before, FocusLevel now)
{
    return sendMessage(object, StoreMessage::FocusChange, change, MAKELONG(uint16_t(now), uint16_t(before))).status();
}

Caret caretOf(const CDBINSTANCE& instance) { return {instance.text.caretPlace, instance.text.caretSize}; }

// An empty one hides it.
void sendCaret(CDBINSTANCE& instance, const Caret& caret)
{
    // Remembered before the client hears of it, so that anything it calls in response already
    // compares with the new caret.
    reportedCaret = caret;
    InstNotifyClient(&instance, Notice::SetCaret, packPoint(caret.place.x, caret.place.y),
                     packPoint(caret.size.cx, caret.size.cy));
}

void reportMovedCaret(CDBINSTANCE& instance)
{
    // Only a text object whose window has the keyboard may move the caret, and only if it differs
    // from the last one reported.
    if (!isTextClass(instance.focus.objectClass) || caretHeld || GetFocus() != instance.window
        || caretOf(instance) == reportedCaret)
        return;
    // At other levels the position is just noted, without a notice to the client.
    if (instance.focus.level == FocusLevel::WithCaret)
        sendCaret(instance, caretOf(instance));
    else
        reportedCaret = caretOf(instance);
}

// The text cursor, the line of a list that is at it, or the whole object.
RECT placeToSee(const CDBINSTANCE& instance, OP object, bool selectsLines)
{
    const RECT bounds = widened(graphicOf(object).bounds);
    const TEXTSELSTATE& text = instance.text;
    const auto [caret, size] = caretOf(instance);
    const RECT cursor = selectsLines
        ? RECT{bounds.left, text.caretLineTop, bounds.right, text.caretLineTop + text.caretLineHeight}
        : RECT{caret.x, caret.y, caret.x + size.cx, caret.y + size.cy};
    RECT seen;
    // The result is the part of the cursor inside the object. If the two don't overlap, the whole
    // object is taken: with bounds from 0 to 50 downwards, a caret at 60 has been scrolled out of
    // sight. An empty caret doesn't overlap either.
    return isTextClass(classOf(object)) && IntersectRect(&seen, &cursor, &bounds) ? seen : bounds;
}

FocusInfo describeFocus(const CDBINSTANCE& instance)
{
    FocusInfo info;
    const OP object = focusedObject(instance);
    // Without a focus the client gets the defaults of FocusInfo.
    if (!object)
        return info;
    info.layerClass = instance.focus.layer->layerClass();
    info.objectClass = classOf(object);
    info.id = scriptedOf(object).id;
    info.level = instance.focus.level;
    if (info.objectClass == ObjectClass::Button) {
        info.pressed = buttonOf(object).pressed;
        info.highlights = buttonOf(object).highlight;
    } else if (isTextClass(info.objectClass)) {
        info.textLocked = fieldOf(object).activated;
        info.hotwordState = instance.text.hotwordState;
        // The caret may lie on either side of the anchor: caret 3 and anchor 8 give a length of 5,
        // as do 8 and 3.
        info.selectionLength = uint16_t(std::abs(instance.text.caret - instance.text.anchor));
        // Selecting whole lines counts only outside author mode.
        info.selectsLines = !instance.view->authorMode && fieldOf(object).selectsLines;
    }
    // Must come after selectsLines is settled, as that decides between the line and the cursor.
    info.place = placeToSee(instance, object, info.selectsLines);
    if (info.objectClass == ObjectClass::ComboBox)
        info.openList = gdiRegistry.handleAt(comboBoxOf(object).popup);
    return info;
}

void reportFocus(CDBID handle)
{
    if (CDBINSTANCE* const instance = findInstance(handle)) {
        // The client gets a pointer to this local, valid only during the notice.
        const FocusInfo info = describeFocus(*instance);
        InstNotifyClient(instance, Notice::FocusChanged, &info);
    }
}

void forgetTyping(TEXTSELSTATE& text)
{
    text.pendingFont = 0;
    text.fontParked = text.hotwordCached = false;
}

void leaveText(CDBINSTANCE& instance, OP field)
{
    // Only the focus shows its selection.
    TEXTSELSTATE& text = instance.text;
    // A redraw is needed only if something of the focus was visible: a held scroll bar, a
    // selection or a selected line.
    if (text.scrollBarHeld || text.anchor != text.caret || fieldOf(field).selectsLines)
        DamageObject(&instance, ViewLayer::OfObject, Plane::OfObject, 0, field);
    text.scrollBarHeld = false;
    forgetTyping(text);
    UndoFlush(instance.thread);
    // While moveFocus holds the caret nothing is sent; showNewFocus then hides or places it once.
    if (storeContext.instance == &instance && !caretHeld)
        sendCaret(instance, {});
}

// A record field has another text on each page.
bool hasTextOf(const CDBINSTANCE& instance, OP object, OP page)
{
    return classOf(object) != ObjectClass::RecordField || instance.thread->page->record == page;
}

// Does the work with each instance current in which the object has the focus.
enum class OfText : bool { Any, Current };
void whereFocused(OP object, OfText which, auto work)
{
    // The handles are collected before any work is done, because the work may end instances and so
    // change the list that is being walked.
    std::vector<CDBID> handles;
    // The offset is a quick first test. Objects of different segments can share one, so the
    // pointer is compared as well.
    for (const CDBINSTANCE* instance : allInstances())
        if (instance->focus.object == nearOffsetOf(object) && focusedObject(*instance) == object)
            if (which == OfText::Any || hasTextOf(*instance, object, storeContext.page))
                handles.push_back(instance->handle);
    for (const CDBID handle : handles) {
        // An earlier round may have ended this instance; it is then skipped.
        if (CDBINSTANCE* const instance = findInstance(handle)) {
            const InThread current(*instance->thread);
            work(*instance);
        }
    }
}

// The instance is current.
Status moveFocus(CDBINSTANCE& instance, OP object, FocusLevel level)
{
    const CDBID handle = instance.handle;
    const OP old = focusedObject(instance);
    const FocusLevel oldLevel = instance.focus.level;
    // The guard puts the old value back on each return, early ones included, so the caret can't
    // stay held after a failure.
    const Replaced held(caretHeld, true);
    // The object keeps the focus and at most changes its level; it is told only if the level
    // really differs.
    if (object == old) {
        instance.focus.level = level;
        return object && level != oldLevel ? tell(object, FocusChange::NewLevel, oldLevel, level) : Status::Ok;
    }

    LAYERENTRY* const layer = layerEntryOfRecord(object);
    // Layer and ID are read before the old object is told, since its handlers may delete the new
    // one. Afterwards the ID must still lead to the same object.
    const uint32_t id = scriptedOf(object).id;
    const HeldLayer loaded = holdLayer(instance.thread->page);
    if (old) {
        // This clears the focus and its level, which is why the old object is told with the copy
        // made above.
        FocusReset(&instance);
        TRY(tell(old, FocusChange::Lost, oldLevel, oldLevel));
        if (findInstance(handle))
            TRY(syncScreensOfSelection(instance.thread));
    }
    // Letting go of the old focus may have ended the instance, turned the page or removed the
    // object. The focus then stays empty.
    if (!findInstance(handle) || instance.thread->page != loaded.get()
        || findObjectOfLayer(layer->record, id) != object)
        return Status::NotFound;
    // Set before the object is told, so that while it handles the message it already counts as the
    // one with the focus.
    instance.focus = {classOf(object), layer, nearOffsetOf(object), level};
    forgetTyping(instance.text);
    return tell(object, FocusChange::Got, level, level);
}

Status showNewFocus(CDBID handle, bool hadCaret)
{
    // The handlers may have left another context current. If the instance is gone, this fails and
    // nothing is reported.
    TRY(enterContext(handle, HandleKind::Instance));
    TRY(syncScreensOfSelection(storeContext.thread));
    reportFocus(handle);
    if (CDBINSTANCE* const instance = findInstance(handle)) {
        const bool isText = isTextClass(instance->focus.objectClass);
        // The client hears of the caret if the new object is text or the old one was. Going from
        // text to a button sends an empty caret and hides it; going from button to button sends
        // nothing.
        if (isText || hadCaret)
            sendCaret(*instance,
                      isText && instance->focus.level == FocusLevel::WithCaret ? caretOf(*instance) : Caret());
    }
    return Status::Ok;
}

// Null: the focus stays as it is.
Result<OP> chooseFocus(const CDBINSTANCE& instance, FocusMode mode, ARG which, bool forced)
{
    switch (mode) {
    case FocusMode::NextField:
    case FocusMode::PreviousField:
    case FocusMode::Next:
    case FocusMode::Previous:
    case FocusMode::NextAnyField:
        return findNextFocus(instance, mode);
    case FocusMode::Keep:
        return focusedObject(instance);
    case FocusMode::OnPage:
    case FocusMode::OnBackground:
        return findFocusById(instance, mode, uint32_t(which), forced);
    case FocusMode::Object: {
        const OP object = pointerIn<void>(which);
        // Only controls and classes that take the focus can be chosen; for anything else the focus
        // stays where it is.
        if (!object || !(isControlClass(classOf(object)) || ClassRowOfObject(object).has(Behaviour::TakesFocus)))
            return nullptr;
        const bool onPage = classOf(principalOf(object)) == ObjectClass::Page;
        // The object must lie on the page or background that the instance shows now, because the
        // focus may not lie in a layer out of sight.
        if (principalOf(object) != (onPage ? instance.thread->page : instance.thread->background)->record)
            return nullptr;
        // Goes on by ID so that the object passes the same tests as one that was asked for by
        // number.
        return findFocusById(instance, onPage ? FocusMode::OnPage : FocusMode::OnBackground, scriptedOf(object).id,
                             forced);
    }
    default:
        return nullptr;
    }
}

Status setFocus(CDBID handle, FocusMode mode, ARG which, uint16_t flags)
{
    // With no instance given, one that shows the object is used. If there is none the handle stays
    // 0.
    if (handle == 0 && mode == FocusMode::Object && which)
        if (const CDBINSTANCE* const view = ViewOfObject(pointerIn<void>(which)))
            handle = view->handle;
    TRY(enterContext(handle, HandleKind::Instance));
    CDBINSTANCE& instance = *storeContext.instance;
    if (!instance.thread->layer())
        return Status::Ok;
    const BookLock open(instance.thread->book);
    LayerSyncRecordFields();
    if (mode == FocusMode::FindMnemonic)
        return findMnemonic(instance, *pointerIn<MnemonicSearch>(which));
    if (mode == FocusMode::None) {
        // Read before the reset clears it; the screens need to catch up only if something had the
        // focus.
        const bool hadFocus = instance.focus.object != 0;
        FocusReset(&instance);
        return hadFocus ? syncScreensOfSelection(storeContext.thread) : Status::Ok;
    }

    // The flags hold two things: the bit FOCUS_FORCED is used here, and what is left without it is
    // the level for moveFocus.
    TRY_SET(const OP object, chooseFocus(instance, mode, which, flags & FOCUS_FORCED));
    if (!object)
        return Status::Ok;
    // Must be taken before the move, which replaces the class of the focused object.
    const bool hadCaret = isTextClass(instance.focus.objectClass);
    const Status moved = moveFocus(instance, object, FocusLevel(flags & ~FOCUS_FORCED));
    // Runs even if the move failed, since the old focus may be gone by then and the client must
    // learn of it. A failure here is returned in place of that of the move.
    TRY(showNewFocus(handle, hadCaret));
    return moved;
}

// Its answer counts also with a status: some properties tell the size that they need.
ARG deliver(STATUS* status, CDBID handle, Slot slot, uint16_t number, ARG first, ARG second)
{
    if (!CtxEnter(status, handle, HandleKind::Instance))
        return 0;
    const OP object = focusedObject(*storeContext.instance);
    if (!object) {
        *status = STATUS(Status::NoFocus);
        return 0;
    }
    const BookLock open(storeContext.thread->book);
    // Book and page are held until the object has answered, as its handler may close the one or
    // leave the other.
    const HeldLayer loaded = holdLayer(storeContext.thread->page);
    if (classOf(object) == ObjectClass::RecordField)
        LayerSyncRecordFields();
    return ObjSendMsgOP(status, slot, object, number, first, second);
}

// A failure to paint doesn't undo what the object has done.
void showChanges(CDBID handle)
{
    if (CDBINSTANCE* const instance = findInstance(handle))
        (void)syncScreensOfSelection(instance->thread);
    // Looked up again because painting may have ended the instance; FocusNotifyClient accepts
    // null.
    FocusNotifyClient(findInstance(handle));
}

}

// The return value is always 0; the outcome is in the status.
int CdbSetFocus(STATUS* status, uint16_t instance, FocusMode mode, ARG which, uint16_t flags)
{
    answer(status, [&] { return Result<void>(setFocus(instance, mode, which, flags)); });
    return 0;
}

ARG CdbSendFocus(STATUS* status, uint16_t instance, FocusCommand command, ARG first, ARG second)
{
    *status = 0;
    const auto found = std::ranges::find(commands, command, &std::pair<FocusCommand, StoreMessage>::first);
    if (found == std::end(commands))
        return 0;
    const ARG result = deliver(status, instance, Slot::Message, uint16_t(found->second), first, second);
    // A message may have changed the object even if it failed in the end, so changes are shown
    // unless there was no focus at all. CdbSetFocusProp is stricter and shows them only after
    // success.
    if (Status(*status) != Status::NoFocus)
        showChanges(instance);
    return result;
}

ARG CdbGetFocusProp(STATUS* status, uint16_t instance, Property property, ARG first, ARG second)
{
    return deliver(status, instance, Slot::Get, uint16_t(property), first, second);
}

ARG CdbSetFocusProp(STATUS* status, uint16_t instance, Property property, ARG first, ARG second)
{
    const ARG result = deliver(status, instance, Slot::Set, uint16_t(property), first, second);
    if (*status == 0)
        showChanges(instance);
    return result;
}

void FocusReset(CDBINSTANCE* instance)
{
    // Telling the object may end the instance, so only the handle is relied on afterwards; each
    // later step looks it up first.
    const CDBID handle = instance->handle;
    if (const OP object = focusedObject(*instance)) {
        const InThread current(*instance->thread);
        // A combo box closes its list, and its line loses the highlight. A control gives the keyboard back.
        if (!isTextClass(classOf(object)) || classOf(object) == ObjectClass::ComboBox)
            (void)tell(object, FocusChange::Lost, FocusLevel::Inactive, FocusLevel::Inactive);
        // A combo box takes both branches: it is told above and then leaves its text here as other
        // text objects do.
        if (isTextClass(classOf(object)) && findInstance(handle))
            leaveText(*instance, object);
    }
    if (findInstance(handle))
        instance->focus = {};
    // The client is told even if nothing had the focus before.
    reportFocus(handle);
}

void resetFocusOfObject(OP object)
{
    whereFocused(object, OfText::Any, [](CDBINSTANCE& instance) { FocusReset(&instance); });
}

bool FocusIsObject(OP object)
{
    return object && storeContext.instance && focusedObject(*storeContext.instance) == object;
}

void FocusRefreshForObject(OP object, Property changed, ARG argument)
{
    // Null for those who reach a record field through its background.
    const OP page = storeContext.page;
    whereFocused(object, OfText::Any, [&](CDBINSTANCE& instance) {
        const FocusLevel level = instance.focus.level;
        const auto enabled = getProperty(object, Property::Enabled);
        // An object that is disabled or hidden can't keep the focus. If it can't tell whether it
        // is enabled, only being shown counts.
        if ((enabled && !*enabled) || !GraphicIsShown(object)) {
            // The current instance is used and not the parameter, since asking for the property
            // may have changed which one is current, or left none.
            if (storeContext.instance)
                FocusReset(storeContext.instance);
            return;
        }
        // The level is the same before and after, so an object other than text just gets a chance
        // to bring its state up to date.
        if (!isTextClass(classOf(object)))
            (void)tell(object, FocusChange::NewLevel, level, level);
        else if (!page || hasTextOf(instance, object, page))
            (void)sendMessage(object, StoreMessage::FocusChange,
                              MAKELONG(uint16_t(FocusChange::Refresh), uint16_t(changed)), argument);
        FocusNotifyClient(storeContext.instance);
    });
}

void FocusRefreshForText(OP object, int collapse)
{
    // For a record field only the instances on the current page are touched, as the others show a
    // different text.
    whereFocused(object, OfText::Current, [&](CDBINSTANCE& instance) {
        TEXTSELSTATE& text = instance.text;
        forgetTyping(text);
        // The selection shrinks to its start: one from 3 to 9 becomes a cursor at 3.
        if (collapse)
            text.anchor = text.caret = text.selectionEnd = text.selectionStart;
        // Has to be read before the message is sent, as handling it may change these marks.
        const bool awaitsDrawing = graphicOf(object).damaged || graphicOf(object).levelMark;
        (void)sendMessage(object, StoreMessage::FocusChange, FocusChange::Refresh, awaitsDrawing);
        FocusNotifyClient(storeContext.instance);
    });
}

void FocusNotifyClient(CDBINSTANCE* instance)
{
    if (!instance)
        return;
    // Reporting the caret calls the client, which may end the instance. So the handle is taken
    // first, and reportFocus looks the instance up anew.
    const CDBID handle = instance->handle;
    reportMovedCaret(*instance);
    reportFocus(handle);
}

}
