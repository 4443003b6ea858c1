// What pages and backgrounds do with messages. Most of those about objects go on to
// the object table.

#include "base/books/inner/layers.h"

#include "base/display/damage.h"
#include "base/display/hit.h"
#include "base/display/pens.h"
#include "base/model/builtins.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/pagerequests.h"
#include "base/model/prepare.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/model/textrecords.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"

#include <algorithm>

namespace base {
namespace {

// As the option of Release: the pattern stays.
constexpr ARG paletteChange = PREPARE_REFRESH | PREPARE_FREE_PICTURES;

// Page and background procedures deal with what is peculiar to their kind and pass the rest to
// layerMessage, which tries the ID table, then the object table, then its own cases, and finally
// the root handler. Some messages to a page go to its background before the page handles them.
// Walks branch off at the entry points and never reach these switches.
constexpr StoreMessage forObjectTable[] = {
    // clang-format off
    StoreMessage::AddObject,         StoreMessage::RemoveObject,     StoreMessage::CountMembers,
    StoreMessage::FindMember,        StoreMessage::ComesBefore,      StoreMessage::ReorderMember,
    StoreMessage::GetMemberPosition, StoreMessage::SetMemberPosition, StoreMessage::NewObjectId,
    StoreMessage::GroupObjects,      StoreMessage::Ungroup,          StoreMessage::FindMemberId,
    StoreMessage::SaveDrawingOrder,  StoreMessage::RestoreDrawingOrder, StoreMessage::EnumObjects,
    StoreMessage::LayerListClass,    StoreMessage::SetNextId,        StoreMessage::ReorderById,
    StoreMessage::AuthorModeChanged, StoreMessage::EnterView,        StoreMessage::LeaveView,
    StoreMessage::ProgramFocusChanged, StoreMessage::UsesResource,   StoreMessage::MappingChanged,
    StoreMessage::ReserveMembers,    StoreMessage::AboutToSave,      StoreMessage::ListMembers,
    StoreMessage::AmbientChanged,
    // clang-format on
};

// A layer whose table can't be found reports damage instead of sending to null.
Result<ARG> toTable(OP table, StoreMessage message, ARG first, ARG second)
{
    return table ? sendMessage(table, message, first, second) : Status::Damaged;
}

// Lets work that yields only a status answer a message; the value counts only if the status is
// good.
Result<ARG> answering(ARG value, Status status)
{
    TRY(status);
    return value;
}

CDBINSTANCE* viewWithFocus(OP layer) { return InstFindByViewer(GetFocus(), fileOfRecord(layer), layer); }

// The event lives on the stack, so it lasts only for the duration of the notice. The object field
// holds noValue, as the event concerns the page itself.
void reportEvent(OP page, ScriptMessage message, ARG first, ARG second)
{
    ObjectEvent event{.message = uint16_t(message), .object = noValue, .first = first, .second = second};
    InstNotifyClient(viewWithFocus(page), Notice::ObjectEvent, page, &event);
}

// An unknown id ends it with nothing done.
Status groupByIds(OP layer, std::span<const uint32_t> ids)
{
    // All ids are resolved before anything is grouped, so a list with one unknown id leaves the
    // layer as it was.
    std::vector<uint16_t> objects;
    for (const uint32_t id : ids) {
        const OP object = findObjectOfLayer(layer, id);
        if (!object)
            return Status::Ok;
        objects.push_back(nearOffsetOf(object));
    }
    return objects.empty() ? Status::Ok : groupObjects(layer, objects, storeContext.thread);
}

// The screen has no palette, and so no view has: only the book may.
Result<ARG> copyPalette(OP background)
{
    RESREF palette;
    // The lock keeps the book in place while its palette property is read and the resource
    // extracted.
    TRY_SET(const RecordLock book, lockBookOf(background));
    TRY_SET(const ARG hasOne, getProperty(book.op(), Property::Palette, &palette));
    if (!hasOne)
        return 0;
    TRY_SET(const HANDLE copy, ask(ResMgrExtractGDI, palette.type, palette.id, palette.book));
    return copy;
}

// In a damaged book a part of a layer may say that it is one.
Status checkIsLayer(OP record) { return record == principalOf(record) ? Status::Ok : Status::Damaged; }

Result<ARG> layerMessage(OP layer, StoreMessage message, ARG first, ARG second)
{
    const LAYERREC& record = layerOf(layer);
    // Must come before the list test: FindMember is in that list as well, but a search by id
    // belongs to the ID table, while other searches go to the object table.
    if (message == StoreMessage::CountOfClass || (message == StoreMessage::FindMember && FindBy(first) == FindBy::Id))
        return toTable(idTableOfLayer(layer), message, first, second);
    if (std::ranges::count(forObjectTable, message))
        return toTable(objectTableOfLayer(layer), message, first, second);

    switch (message) {
    case StoreMessage::Free:
        return answering(0, freeLayer(layer));
    case StoreMessage::Loaded:
        return answering(0, layerLoaded(layer));
    case StoreMessage::Initialise:
        return answering(0, initialiseLayer(layer, *pointerIn<const LayerCreation>(first)));
    case StoreMessage::RebindToBook:
        return answering(0, rebindLayer(layer, *pointerIn<const RebindRequest>(first)));
    case StoreMessage::PageNumber:
        // The flag tells the book whether to look for the layer among its pages or its
        // backgrounds.
        return sendMessage(fileOfRecord(layer), record.book, StoreMessage::FindLayerPosition,
                           classOf(layer) == ObjectClass::Page, handleOfRecord(layer));
    case StoreMessage::HitTest: {
        TRY_SET(const uint16_t object, HitTestView(layer, CDBID(first), pointerIn<HITINFO>(second)));
        return object;
    }
    case StoreMessage::GroupByIds:
        // The first argument is the number of ids, cut to 16 bits, and the second points to them.
        return answering(0, groupByIds(layer, {pointerIn<const IdList>(second)->ids, uint16_t(first)}));
    case StoreMessage::EnumHandlers: {
        TRY_SET(const int stopped, CdbEnumObjHandlers(layer, pointerIn<const HandlerVisitor>(first)));
        return stopped;
    }
    case StoreMessage::DropScriptSource:
        return answering(0, CdbDropObjScriptSource(layer, ScriptPlace::of(record.script, record.scriptForm)).status());
    case StoreMessage::DamageViews:
        damageLayer(layer, DAMAGE_WHOLE_VIEW);
        return 0;
    case StoreMessage::CheckWidgetLists: {
        TRY_SET(const bool areCurrent, checkWidgetLists(layer, uint32_t(first)));
        return areCurrent;
    }
    case StoreMessage::CopyPalette:
        // Without the flag the answer is 0, which is also what a book without a palette gives.
        return first ? copyPalette(layer) : 0;
    default:
        return ask(RootMsgProc, layer, message, first, second);
    }
}

Result<ARG> backgroundMessage(OP layer, StoreMessage message, ARG first, ARG second)
{
    // Comes before the record is read as a background, as its fields mean something only in the
    // layer's principal record.
    TRY(checkIsLayer(layer));
    BackgroundRecord& background = backgroundOf(layer);
    switch (message) {
    case StoreMessage::AddPageUse:
        ++background.pageCount;
        touch(layer);
        return 0;
    case StoreMessage::CountRecordFields:
    case StoreMessage::GetRecordFieldId:
        // These two are not in forObjectTable, so only a background forwards them; a page passes
        // them on to the root handler.
        return toTable(objectTableOfLayer(layer), message, first, second);
    case StoreMessage::Release:
        // The exchange zeroes the handle as it is unlocked, so a second Release finds nothing to
        // unlock. A release for a palette change keeps the brush but still synchronises the record
        // fields below.
        if (first != paletteChange && background.patternBrush != 0)
            UnlockPattern(background.pattern, std::exchange(background.patternBrush, 0));
        return answering(0, BackgroundSyncRecordFields(layer, nullptr, 0, 1).status());
    // When author mode is being left (first is 0), the client of the focused view is asked. Any
    // answer but 1 ends the message here with 0, so the background's objects don't hear of it.
    // Without such a view it simply goes on.
    case StoreMessage::AuthorModeChanged:
        if (CDBINSTANCE* const view = first == 0 ? viewWithFocus(layer) : nullptr)
            if (InstNotifyClient(view, Notice::MayLeaveAuthorMode) != 1)
                return 0;
        break;
    case StoreMessage::UsesResource:
        // The backdrop belongs to the background itself and no object stands for it, so it is
        // tested before the objects are asked.
        if (backdropShows(layer, ResourceType(first), uint16_t(second)))
            return 1;
        break;
    default:
        break;
    }
    return layerMessage(layer, message, first, second);
}

Result<ARG> pageMessage(OP page, StoreMessage message, ARG first, ARG second)
{
    TRY(checkIsLayer(page));
    switch (message) {
    case StoreMessage::FindMember:
        // An id is looked up in the page's own table only; other searches go to the background
        // first, like the messages below.
        if (FindBy(first) == FindBy::Id)
            break;
        [[fallthrough]];
    case StoreMessage::AuthorModeChanged:
    case StoreMessage::ProgramFocusChanged:
    case StoreMessage::MappingChanged: {
        // The background hears of it first, but the answer is the page's.
        TRY_SET(const RecordLock background, lockBackgroundOf(page));
        // A failure here ends the message before the page has handled it. The lock lasts until the
        // end of this block, so the background stays held during the call.
        TRY(sendMessage(background.op(), message, first, second));
        break;
    }
    case StoreMessage::MouseUp:
        reportEvent(page, ScriptMessage::ButtonClick, first, second);
        return 0;
    case StoreMessage::IsMnemonic:
        reportEvent(page, ScriptMessage::KeyMnemonic, first, second);
        // Answers 1 whether or not a client dealt with the event, whereas MouseUp answers 0.
        return 1;
    case StoreMessage::SearchPage:
        // Both searches share searchPage and differ only in the message it is given, SearchField
        // here and SearchObject below.
        return searchPage(page, StoreMessage::SearchField, pointerIn<SEARCHCTX>(first), pointerIn<PageSearch>(second));
    case StoreMessage::SearchPageObjects:
        return searchPage(page, StoreMessage::SearchObject, pointerIn<SEARCHCTX>(first), pointerIn<PageSearch>(second));
    default:
        break;
    }
    return layerMessage(page, message, first, second);
}

}

// A walk skips checkIsLayer and uses walkLayer, which reports what it finds through the walk;
// other messages are answered through pageMessage.
ARG PageMsgProc(STATUS* status, OP page, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, page, first, second, walkLayer);
    return answer(status, [&] { return pageMessage(page, message, first, second); });
}

// Pages and backgrounds share walkLayer, which tells them apart by class.
ARG BackgroundMsgProc(STATUS* status, OP background, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, background, first, second, walkLayer);
    return answer(status, [&] { return backgroundMessage(background, message, first, second); });
}

}
