// Cut, Copy, Clear, Paste and Duplicate of what a thread has selected: objects, a page or viewers.
//
// The clipboard changes only when all that is to go there has been written, and what is cut
// goes only when the clipboard has taken it.

#include "base/authoring/selectcommands.h"

#include "base/authoring/inner/authoring.h"
#include "base/authoring/inner/elements.h"
#include "base/authoring/inner/newcomers.h"
#include "base/graphics/clipdata.h"
#include "base/model/attributes.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/engine.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/model/viewer.h"
#include "base/store/screen.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/input.h"

namespace base {
namespace {

// Bytes that are pasted without the wait cursor.
constexpr size_t quickPaste = 8192;

// Pages

Result<HeldLayer> openPage(const THREADREC& thread, uint32_t id)
{
    TRY_SET(const ARG handle, sendMessage(thread.book->record, StoreMessage::FindPage, PageBy::Id, id));
    TRY_SET(LAYERENTRY* const page, openLayer(thread.book, OH(handle), ForDisplay::No));
    return HeldLayer(page);
}

Result<GlobalBlock> streamOfPage(LAYERENTRY& page, PageAlone alone)
{
    const SavedContext saved;
    setContextLayer(page);
    return failingAs(Status::CopyFailed, XferWritePage(alone));
}

Status SelCopyPage(THREADREC& thread, uint32_t id, ClipData& holder)
{
    TRY_SET(const HeldLayer page, openPage(thread, id));
    TRY(holder.put(storeFormats.pageAndBackground, streamOfPage(*page, PageAlone::No)));
    return holder.put(storeFormats.page, streamOfPage(*page, PageAlone::Yes));
}

// Viewers

Result<std::vector<OP>> selectedViewers(const THREADREC& thread)
{
    std::vector<OP> viewers;
    for (const uint16_t offset : thread.selection.objects) {
        TRY_SET(ViewerRecord* const viewer, storedNear<ViewerRecord>(thread.book->viewers, offset));
        if (classOf(viewer) != ObjectClass::Viewer)
            return Status::NotFound;
        viewers.push_back(viewer);
    }
    return viewers;
}

Status deleteViewers(THREADREC& thread)
{
    const AtExit tell([&] { SelNotifyChanged(&thread); });
    for (const uint16_t viewer : std::exchange(thread.selection, {}).objects)
        TRY(sendMessage(thread.book->viewers, StoreMessage::RemoveObject, viewer));
    return Status::Ok;
}

// Objects

Status SelDeleteObjects(THREADREC& thread, UndoType type)
{
    const Replaced<const THREADREC*> stepping(steppingThread, &thread);
    TRY_SET(auto order, saveOrderForUndo(&thread, nullptr));
    const bool isKept = order != nullptr;
    const OP layer = ViewLayerOfSelection(&thread);
    const std::vector<OP> objects = selectedObjects(&thread);
    thread.selection = {};
    Status removed = Status::Ok;
    for (const OP object : objects) {
        removed = sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(object)).status();
        if (removed != Status::Ok)
            break;
        isKept ? removeContentsOfObject(object) : discardStreamedObject(object);
    }
    recordOrderForUndo(&thread, type, std::move(order));
    TRY(syncScreensOfSelection(&thread));
    return removed;
}

Status SelCopyObjects(THREADREC& thread, ClipData& holder)
{
    const std::vector<OP> objects = selectedObjects(&thread);
    TRY(holder.put(storeFormats.object, failingAs(Status::CopyFailed, XferWriteSelection(objects))));
    if (objects.size() == 1)
        (void)sendMessage(objects.front(), StoreMessage::AddClipboardFormats, &holder);
    return Status::Ok;
}

// They become the selection, unless the last step fails.
Status SelInsertNewObjects(
    THREADREC& thread, Newcomers& newcomers, int offset,
    const std::function<Status()>& lastStep = [] { return Status::Ok; })
{
    const OP group = enteredGroup(&thread);
    TRY_SET(auto order, saveOrderForUndo(&thread, group ? group : ViewLayerOfSelection(&thread)));
    TRY(newcomers.place(offset));
    TRY(lastStep());
    recordOrderForUndo(&thread, UndoType::Paste, std::move(order));
    thread.selection = {};
    for (const OP object : newcomers.keep())
        thread.selection.objects.push_back(nearOffsetOf(object));
    return syncScreensOfSelection(&thread);
}

Status insertFromStream(THREADREC& thread, HGLOBAL block, int offset)
{
    Newcomers newcomers(*thread.layer());
    TRY(newcomers.read(block, Arrival::Pasted));
    return SelInsertNewObjects(thread, newcomers, offset);
}

// CreationRefused: an embedded object could make nothing of the data.
Status insertForeign(THREADREC& thread, ClipData& holder, const PASTEINFO& request, const OBJATTRS& defaults,
                     SelectCommand command, Attempt attempt)
{
    Newcomers made(*thread.layer());
    TRY(makeForeignObject(made, thread.layer()->record, holder, request, defaults, attempt));
    return SelInsertNewObjects(thread, made, 0, [&] {
        const Result<ARG> taken = sendMessage(made.objects().front(), StoreMessage::InitialisePasted,
                                              command == SelectCommand::PasteDescriptor, &holder);
        return request.format != objectDescriptorFormat() || (taken && *taken) ? Status::Ok : Status::CreationRefused;
    });
}

// A class that was linked for an object doesn't stay without it.
void unlinkNewClasses(OP layer, const SourceList& before)
{
    SourceList now;
    (void)ClassTblListSources(layer, &now);
    for (const SourceRecord& source : now)
        if (!std::ranges::count(before, source.clsid, &SourceRecord::clsid))
            (void)ClassTblUnlinkSource(layer, SourceDescription{.clsid = source.clsid, .kind = source.kind});
}

// Whatever is selected

Status copySelection(THREADREC& thread, uint32_t pageId)
{
    if (!thread.selection.layerItself && thread.selection.objects.empty())
        return Status::Ok;
    const Replaced left(areScriptsLeftBehind, !mayCopyScripts());
    TRY_SET(ClipData holder, ClipDataNew());
    if (thread.selection.layerItself) {
        TRY(SelCopyPage(thread, pageId, holder));
    } else if (thread.selection.viewers) {
        TRY_SET(const std::vector<OP> viewers, selectedViewers(thread));
        TRY(holder.put(storeFormats.window, failingAs(Status::CopyFailed, XferWriteViewers(viewers))));
    } else {
        TRY(SelCopyObjects(thread, holder));
    }
    return holder.PutOnClipboard();
}

Status checkMayDelete(THREADREC& thread, uint32_t pageId)
{
    if (thread.selection.layerItself) {
        // Any page may be the last of the field's background.
        if (isTextInMidChange(nullptr))
            return Status::Protected;
        TRY_SET(const HeldLayer page, openPage(thread, pageId));
        return PageInAnyView(page.get()) ? Status::InUseElsewhere : Status::Ok;
    }
    if (thread.selection.objects.empty())
        return Status::NothingSelected;
    TRY_SET(const int allowed, SelCanDelete(&thread));
    return allowed ? Status::Ok : Status::Failed;
}

Status deleteSelection(THREADREC& thread, uint32_t pageId, UndoType type)
{
    if (thread.selection.viewers)
        return deleteViewers(thread);
    if (!thread.selection.layerItself)
        return SelDeleteObjects(thread, type);
    const CDBID handle = thread.handle;
    TRY(sendMessage(thread.book->record, StoreMessage::DeletePage, pageId));
    if (THREADREC* const still = findThread(handle))
        SelClear(still);
    return Status::Ok;
}

[[nodiscard]] auto waitCursorIf(bool isSlow)
{
    return AtExit([isSlow, before = isSlow ? SetCursor(LoadCursor(0, IDC_WAIT)) : 0] {
        if (isSlow)
            SetCursor(before);
    });
}

Status pasteStream(THREADREC& thread, ClipData& holder, PASTEINFO& request)
{
    TRY_SET(const HGLOBAL block, holder.GetFormatData(request.format));
    if (request.format == storeFormats.pageAndBackground || request.format == storeFormats.page)
        return PageInsertFromBlock(thread.page->record, block, &request).status();
    const auto wait = waitCursorIf(GlobalSize(block) > quickPaste);
    if (request.format != storeFormats.window)
        return insertFromStream(thread, block, 0);
    TRY_SET(const std::vector<OP> viewers, XferReadViewers(block));
    request.viewer = viewers.empty() ? 0 : nearOffsetOf(viewers.back());
    return Status::Ok;
}

Result<void> paste(THREADREC& thread, SelectCommand command, PASTEINFO& request, const OBJATTRS* defaults)
{
    TRY_SET(ClipData holder, ClipDataFromClipboard(request));
    const bool isEmbedded = request.format == objectDescriptorFormat();
    if (!isEmbedded && request.format != CF_BITMAP && request.format != CF_DIB && request.format != CF_METAFILEPICT)
        return pasteStream(thread, holder, request);
    const auto wait = waitCursorIf(isEmbedded);
    const auto insert = [&](Attempt attempt) {
        return insertForeign(thread, holder, request, defaults ? *defaults : OBJATTRS(), command, attempt);
    };
    SourceList linked;
    TRY(ClassTblListSources(thread.layer()->record, &linked));
    Status inserted = insert(Attempt::First);
    if (inserted == Status::CreationRefused)
        inserted = insert(Attempt::Second);
    if (inserted != Status::Ok && isEmbedded) {
        unlinkNewClasses(thread.layer()->record, linked);
        (void)syncScreensOfSelection(&thread);  // it may have shown itself before it failed
    }
    return inserted;
}

}

Result<void> SelCmdCut(THREADREC* thread, uint32_t pageId)
{
    TRY(checkMayDelete(*thread, pageId));
    TRY(copySelection(*thread, pageId));
    return deleteSelection(*thread, pageId, UndoType::Cut);
}

Result<void> SelCmdCopy(THREADREC* thread, uint32_t pageId) { return copySelection(*thread, pageId); }

Result<void> SelCmdClear(THREADREC* thread, uint32_t pageId)
{
    TRY(checkMayDelete(*thread, pageId));
    return deleteSelection(*thread, pageId, UndoType::Clear);
}

Result<void> SelCmdPaste(THREADREC* thread, SelectCommand command, ARG request, ARG attributes)
{
    return paste(*thread, command, *pointerIn<PASTEINFO>(request), pointerIn<const OBJATTRS>(attributes));
}

Result<void> SelCmdDuplicate(THREADREC* thread, ARG request)
{
    const std::vector<OP> objects = selectedObjects(thread);
    if (objects.empty())
        return {};
    TRY_SET(const GlobalBlock block, failingAs(Status::NoMemory, XferWriteSelection(objects)));
    return insertFromStream(*thread, block.handle(), pointerIn<const DuplicateInfo>(request)->offset);
}

Result<void> SelCmdDuplicatePage(THREADREC* thread, uint32_t pageId)
{
    TRY_SET(const HeldLayer page, openPage(*thread, pageId));
    TRY_SET(const GlobalBlock block, streamOfPage(*page, PageAlone::No));
    return PageInsertFromBlock(page->record, block.handle(), nullptr).status();
}

Result<int> SelCanDelete(THREADREC* thread)
{
    const std::vector<OP> objects = selectedObjects(thread);
    if (objects.empty())
        return 1;
    if (!groupCanSpare(objects.front(), objects.size()))
        return Status::BadGrouping;
    if (std::ranges::any_of(objects, isTextInMidChange))
        return Status::Protected;
    TRY_SET(const ARG allowed, sendMessage(objects.front(), StoreMessage::CanDelete));
    return allowed != 0;
}

}
