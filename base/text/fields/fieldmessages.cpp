// The messages that a field answers. Most are handed to the part of the engine that does the work.

#include "base/model/controls.h"

#include "base/display/draw.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/requests.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/field.h"
#include "base/text/inner/fieldsearch.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/printing.h"
#include "base/text/inner/snapshots.h"
#include "base/value/errors.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"

#include <algorithm>

namespace base {
namespace {

using Message = StoreMessage;

// Its focus frame follows what has happened to a list from elsewhere.
void refreshListFocus(CurrentText& text, uint16_t cause, int chosenLine)
{
    // The cause is the number of either a message or a property, so it is read both ways below.
    const int old = text.selection().caretLine, last = text.lineCount() - 1;
    const Property property{cause};
    int line = std::min(old, last);
    // After these changes the old line number says nothing about the new text, so the frame goes
    // to the first visible line. After a change of the selected lines it goes to the chosen one,
    // held to the last line, or to the top if none was chosen and the number is negative.
    if (Message(cause) == Message::DeleteRange || property == Property::FieldType || property == Property::Text
        || property == Property::TextRange)
        line = text.topLine();
    else if (property == Property::SelectedTextlines)
        line = chosenLine < 0 ? text.topLine() : std::min(chosenLine, last);
    text.selectCaretLine(line);
    // The old and the new line both need painting, but only if the frame has really moved.
    if (line != old)
        text.damageFocusLine(old, line);
}

// The low word of first is the kind of change, the high word its cause. The second argument
// depends on the kind: two focus levels, one in each word, or for a refresh the chosen line as a
// signed low word.
Outcome changeFocus(CurrentText& text, ARG first, ARG second)
{
    const FocusChange kind{LOWORD(first)};
    const uint16_t cause = HIWORD(first);
    if (kind == FocusChange::Lost || kind == FocusChange::Got) {
        // These two are kept outside the text at hand. Left as they are, they would carry over to
        // the next field that gets the focus.
        typedIntoList = {};
        copiedFromFocus = 0;
    }
    if (kind != FocusChange::Refresh) {
        // A change of level within the field leaves the undo group open. Any other real change of
        // focus ends it, so that later edits aren't joined to it.
        if (kind != FocusChange::NewLevel)
            wwUndoEndGroup();
        return {.answer = focusChange(text, kind, FocusLevel(HIWORD(second)), FocusLevel(LOWORD(second)))};
    }
    // A refresh matters only to the field with the focus. A list moves its frame. In an editable
    // field a deletion draws the anchor to the caret, so that no selection is left spanning
    // characters that are gone.
    if (text.isFocusField() && text.actsAsList())
        refreshListFocus(text, cause, int16_t(second));
    else if (text.isFocusField() && Message(cause) == Message::DeleteRange)
        text.selection().anchor = text.selection().caret;
    return {.answer = 1};
}

Outcome followMouse(CurrentText& text, Message message, ARG first, ARG keys)
{
    // Handled first because a tick carries an edge in first, where the other mouse messages carry
    // a packed point.
    if (message == Message::MouseTick)
        return {.answer = dragScrollStep(text, DragEdge(LOWORD(first)))};
    // Outside the edit state a disabled field ignores the mouse, except for the release: a press
    // that came before the field was disabled can still be brought to its end.
    if (message != Message::MouseUp && text.field().disabled && !isInEditState())
        return {};
    return {.answer = mouseMessage(text, message, widened(unpackPoint(first)), unsigned(keys)),
            .keepsCaret = message == Message::MouseMove};
}

Status takeKey(CurrentText& text, Message message, uint8_t code, ARG keys)
{
    // A key for a field without the focus is dropped without an error. Lists get the bare code,
    // and only edited text is told of Shift and Control.
    if (!text.isFocusField())
        return Status::Ok;
    if (!text.actsAsList())
        return editKey(text, message, code, {.shift = (keys & MK_SHIFT) != 0, .control = (keys & MK_CONTROL) != 0});
    listKey(text, message, code);
    return Status::Ok;
}

Status useClipboard(CurrentText& text, Message message, const PASTEINFO* request)
{
    // A list, or a field without the focus, answers Ok and leaves both clipboard and text alone.
    if (!text.isFocusField() || text.actsAsList())
        return Status::Ok;
    if (message == Message::CopyText)
        return copySelection(text);
    // Paste is what is left after the other three messages, and the only one that uses the
    // request, which for them isn't looked at.
    return message == Message::CutText  ? cutSelection(text)
        : message == Message::ClearText ? clearSelection(text)
                                        : pasteCommand(text, request);
}

// Nothing for a message that doesn't work on the text.
std::optional<TextWork> workFor(Message message, const ARG& first, const ARG& second)
{
    // The lambdas copy this helper and the message, since both end with this method. The arguments
    // are held by reference instead, so they must live until the returned work has run. They do in
    // answerOwn, which runs it before it returns.
    const auto then = [](Status status, Outcome outcome = {}) {
        return status == Status::Ok ? Result(outcome) : status;
    };
    using enum StoreMessage;
    switch (message) {
    case FocusChange:
        return [&](CurrentText& text) { return changeFocus(text, first, second); };
    case MouseDown:
    case MouseMove:
    case MouseUp:
    case MouseTick:
    case DoubleClick:
        return [&, message](CurrentText& text) { return followMouse(text, message, first, second); };
    case Character:
    case KeyDown:
        return [&, then, message](CurrentText& text) { return then(takeKey(text, message, uint8_t(first), second)); };
    case CutText:
    case CopyText:
    case ClearText:
    case PasteText:
        return [&, then, message](CurrentText& text) {
            return then(useClipboard(text, message, pointerIn<const PASTEINFO>(first)));
        };
    case DeleteRange:
        return [&, then](CurrentText& text) {
            // The removal is handed over as a function, so that keepChosenLines can act both
            // before and after it.
            const auto remove = [&] { return chunkRemove(text, LOWORD(second), unpackRange(text, uint32_t(first))); };
            return then(keepChosenLines(text, remove), {.textChanged = true});
        };
    case InsertGraphic:
        return [&, then](CurrentText& text) {
            return then(insertGraphicCommand(text, *pointerIn<const RESREF>(first), uint32_t(second)),
                        {.answer = 1, .repaint = Outcome::WholeField, .textChanged = true});
        };
    case ReplaceMatch:
        return [&](CurrentText& text) -> Result<Outcome> {
            // A failed replacement ends here with its status. Otherwise the answer is the caret
            // that replaceMatch gives back.
            TRY_SET(const int caret, replaceMatch(text, *pointerIn<const Replacement>(first)));
            return Outcome{.answer = caret, .textChanged = true};
        };
    case FieldInsertItem:
        return [&, then](CurrentText& text) -> Result<Outcome> {
            return then(insertSpecialChar(text, LOWORD(first), LOWORD(second)), {.textChanged = true});
        };
    case PlayTextUndo:
        return [&, then](CurrentText& text) {
            // An undo asks for the whole field to be painted but, unlike the edits above, doesn't
            // report the text as changed.
            return then(undoRestore(text, *pointerIn<UNDOENTRY>(first)), {.repaint = Outcome::WholeField});
        };
    default:
        return std::nullopt;
    }
}

// A text that can't be edited is clicked like a button, but not by its scroll bar.
bool isClicked(OP field)
{
    if (!fieldOf(field).selectsLines && !fieldOf(field).activated)
        return false;
    const CDBINSTANCE* const view = InstFindByViewer(GetFocus(), fileOfRecord(field), field);
    // The view has to be out of author mode. If this field has the focus and its scroll bar is
    // held, the release belongs to the bar and is no click.
    return view && !view->view->authorMode && !(FocusIsObject(field) && storeContext.instance->text.scrollBarHeld);
}

Result<ARG> doTextWork(OP field, Message message, const TextWork& work, ARG first, ARG second)
{
    // While a field is in the middle of a change only a change of focus and copying are let
    // through. Other work on the text is refused, for it would meet a half-made change.
    if (message != Message::FocusChange && message != Message::CopyText && isTextInMidChange(field))
        return Status::Protected;
    // Settled before the work runs, for the focus and the held scroll bar that isClicked looks at
    // may be different afterwards. A release with the left button still down is no click.
    const bool clicked = message == Message::MouseUp && !(second & MK_LBUTTON) && isClicked(field);
    // A deletion starts without breaking stale lines again. The other messages, such as a mouse
    // message with its point, need lines that are up to date.
    const WithLayout layout = message == Message::DeleteRange ? WithLayout::No : WithLayout::Yes;
    const Result<ARG> done = workOnText(field, layout, uint16_t(message), work);
    // Last, for its script may do anything to the field.
    if (done && clicked)
        ScriptedObjNotifyRuntime(field, ScriptMessage::ButtonClick, first, LOWORD(second));
    return done;
}

// For those who see to lines, caret and damage themselves.
Result<ARG> withText(OP field, auto work)
{
    CurrentText text(field);
    return text ? Result<ARG>(work(text)) : text.status();
}

// True when a visit has stopped it. No text is worked on meanwhile, and hotwords may go.
Result<bool> visitHotwords(OP field, bool backwards, auto visit)
{
    std::vector<uint16_t> hotwords;
    OP holder = nullptr;
    // Only offsets are collected while the text is current, and it is let go before the first
    // visit. A failed lock ends the method here, so it isn't mistaken for a field without
    // hotwords.
    TRY(withText(field, [&](CurrentText& text) {
        hotwords = hotwordsIn(text, wholeText(text));
        holder = text.holder();
        return 0;
    }));
    if (backwards)
        std::ranges::reverse(hotwords);
    return std::ranges::any_of(hotwords, [&](uint16_t offset) {
        // Each offset is looked up again just before its visit, since an earlier visit may have
        // removed that hotword. One that is gone is passed over.
        const OP hotword = hotwordAt(holder, offset);
        return hotword && visit(hotword);
    });
}

Result<ARG> enumerateHotwords(OP field, const ObjectEnumeration& how, void* context)
{
    if (how.skipHotwords)
        return 0;
    TRY_SET(const bool stopped,
            visitHotwords(field, how.backwards, [&](OP hotword) { return how.visit(hotword, context); }));
    // 1 means that a visit ended the walk early. 0 means that it ran to its end, found no hotwords
    // or was told to skip them.
    return stopped;
}

Result<ARG> listMembers(OP field, MemberCallback callback, MemberListing& listing)
{
    // The callback answers true to go on, the reverse of what visitHotwords expects, hence the
    // negation here and again in the answer. One listing is refilled for each hotword, so the
    // callback must copy what it wants to keep.
    const auto stops = [&](OP hotword) {
        const auto name =
            storedText(listing.wantsName ? ObjNearHandleToOP(hotword, scriptedOf(hotword).name) : nullptr);
        listing.name = name ? *name : "";
        listing.id = scriptedOf(hotword).id;
        listing.objectClass = classOf(hotword);
        listing.hasMembers = false;
        listing.reference = noValue;
        return !callback(&listing);
    };
    TRY_SET(const bool stopped, visitHotwords(field, false, stops));
    return !stopped;
}

Result<ARG> usesResource(OP field, ResourceType type, uint16_t storedId)
{
    return workOnText(field, WithLayout::No, uint16_t(Message::UsesResource), [&](CurrentText& text) {
        if (usesResource(text, type, storedId))
            return Outcome{.answer = 1};
        text.markLayoutStale();
        return Outcome{.repaint = Outcome::WholeField};
    });
}

Result<ARG> rebind(OP field, ARG request)
{
    // Both fields, this one and its copy, need their texts upgraded before the graphic base
    // rebinds them. Whatever goes wrong in that is reported as plain Failed.
    if (upgradeFieldText(field) != Status::Ok
        || upgradeFieldText(pointerIn<const RebindRequest>(request)->copy) != Status::Ok)
        return Status::Failed;
    return ask(GraphicMsgProc, field, Message::RebindToBook, request, 0);
}

// For messages whose senders expect 1 on success, where the work itself only gives a status.
Result<ARG> oneUnless(Status failure) { return failure == Status::Ok ? Result<ARG>(1) : failure; }

// Nothing for a message that is the graphic base's.
std::optional<Result<ARG>> answerOwn(OP field, Message message, ARG first, ARG second)
{
    // Work on the text comes first and goes through doTextWork with its test for a change under
    // way. The messages below don't pass that test.
    if (const std::optional<TextWork> work = workFor(message, first, second))
        return doTextWork(field, message, *work, first, second);

    using enum StoreMessage;
    switch (message) {
    case Initialise:
        return initialiseField(field, *pointerIn<const OBJATTRS>(first), pointerIn<const POINT>(second));
    case Free:
        freeField(field);
        return 0;
    case Loaded: {
        // The graphic base upgrades its part first. The text follows only if that went well, and
        // then the base's own answer is replaced by 1.
        const Result<ARG> upgraded = ask(GraphicMsgProc, field, message, first, second);
        return upgraded ? oneUnless(upgradeFieldText(field)) : upgraded;
    }
    case Prepare:
        return oneUnless(prepareField(field, LOWORD(first)));
    case Release:
        return oneUnless(releaseField(field));
    case RebindToBook:
        return rebind(field, first);
    case WriteExtraData:
    case AboutToSave:
    case CopyForCompaction:
        // Answered here with 0, so that these never reach the graphic base.
        return 0;

    case Draw:
        return oneUnless(wwFieldPaint(field, *pointerIn<DRAWPASS>(first)));
    case AuthorModeChanged:
        FieldOnLayerNotify(field, LayerNotice::AuthorMode);
        return 1;
    case CopyPalette:
        // Passed to the principal without the second argument.
        return sendMessage(principalOf(field), message, first);
    case UsesResource:
        return usesResource(field, ResourceType(first), LOWORD(second));
    case EnumObjects:
        return enumerateHotwords(field, *pointerIn<const ObjectEnumeration>(first), pointerIn<void>(second));
    case ListMembers:
        return listMembers(field, reinterpret_cast<MemberCallback>(first), *pointerIn<MemberListing>(second));
    case FreeTextUndo:
        wwUndoFree(*pointerIn<UNDOENTRY>(first));
        return 0;

    case SearchField:
        // Searching and printing use withText and not workOnText, so no lines are broken again for
        // them beforehand, and no outcome is carried out afterwards.
        return withText(
            field, [&](CurrentText& text) { return searchField(text, *pointerIn<SEARCHCTX>(first), LOWORD(second)); });
    case SearchObject:
        return SearchObjectText(field, pointerIn<SEARCHCTX>(first));
    case FieldPrintLayout:
        return withText(
            field, [&](CurrentText& text) { return printMeasure(text, *pointerIn<ReportCell>(first), HDC(second)); });
    case FieldPrintDraw:
        return withText(field, [&](CurrentText& text) { return printText(text, *pointerIn<ReportCell>(first)); });
    case FieldPrintEnd:
        return withText(field, [&](CurrentText& text) { return printEnd(text); });
    case SetDateText:
    case SetTimeText:
    case SetPageNumberText:
        // The item is numbered by its distance from FieldInsertItem, so the order of these
        // enumerators matters: moving one would set another item. A null pointer gives an empty
        // text, whatever length is sent with it.
        setSpecialText(int(message) - int(FieldInsertItem),
                       {pointerIn<const char>(first), first ? LOWORD(second) : size_t{0}});
        return 1;
    default:
        return std::nullopt;
    }
}

}

ARG FieldMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // A walk is taken out before everything else, so it neither makes a text current nor reaches
    // the graphic base by way of the last step.
    if (message == Message::WalkReferences)
        return answerWalk(status, record, first, second, walkField);
    bool isOwn = true;
    const ARG own = answer(status, [&] {
        // Empty means that the message isn't the field's. The 0 put in its place only satisfies
        // answer and is thrown away, since isOwn then sends the message on to the graphic base.
        const std::optional<Result<ARG>> answered = answerOwn(record, message, first, second);
        isOwn = answered.has_value();
        return answered.value_or(0);
    });
    if (isOwn)
        return own;
    return followingBounds(status, record,
                           [&](STATUS* its) { return GraphicMsgProc(its, record, message, first, second); });
}

}
