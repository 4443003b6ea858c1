// Cut, Copy, Clear, Paste and Duplicate of what a thread has selected: objects, a page or viewers.
//
// The clipboard changes only when all that is to go there has been written, and what is cut
// goes only when the clipboard has taken it.

#include "base/graphics/selectcommands.h"

#include "base/classes/containers.h"
#include "base/classes/viewer.h"
#include "base/graphics/inner/newcomers.h"
#include "base/graphics/transfer.h"
#include "base/store/classes.h"
#include "base/store/context.h"
#include "base/store/instance.h"
#include "base/store/loaded.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/input.h"

using namespace graphics;

namespace {

// Bytes that are pasted without the wait cursor.
constexpr size_t quickPaste = 8192;

// One format with its finished data. The block belongs to the offer until putOnClipboard releases
// it.
struct Offer {
    uint16_t format;
    GlobalBlock data;
};

Status putOnClipboard(const THREADREC& thread, std::span<Offer> offers)
{
    const OpenedClipboard clipboard(thread.owner->window);
    // EmptyClipboard also makes the window that opened the clipboard its owner.
    if (!clipboard || !EmptyClipboard())
        return Status::CopyFailed;
    for (Offer& offer : offers) {
        // Once SetClipboardData succeeds, the system owns the memory and it must not be freed
        // here. On failure it is still ours, and since release() has let go of it, it has to be
        // freed by hand.
        if (const HGLOBAL data = offer.data.release(); !SetClipboardData(offer.format, data)) {
            GlobalFree(data);
            return Status::CopyFailed;
        }
    }
    return Status::Ok;
}

// A copy: clients that hear of the paste may want the clipboard themselves.
Result<GlobalBlock> takeFromClipboard(const THREADREC& thread, uint16_t format)
{
    const OpenedClipboard clipboard(thread.owner->window);
    if (!clipboard)
        return Status::EndOfStream;
    // The handle still belongs to the clipboard and is good only while that is open, so the bytes
    // are copied before this function returns.
    const LockedGlobal data(GetClipboardData(format));
    if (data.bytes().empty())
        return Status::ClipboardFailed;
    GlobalBlock copy(GlobalAlloc(GMEM_MOVEABLE, uint32_t(data.bytes().size())));
    if (!copy)
        return Status::NoMemory;
    // GlobalAlloc may give more than was asked for, so the length of the source decides how much
    // is copied.
    std::ranges::copy(data.bytes(), copy.bytes().begin());
    return copy;
}

// Pages

Result<HeldLayer> openPage(const THREADREC& thread, uint32_t id)
{
    // The book's record turns the id into a handle, and the page is opened by that. An id that
    // isn't found ends here with the status of the message.
    TRY_SET(const ARG handle, sendMessage(thread.book->record, StoreMessage::FindPage, PageBy::Id, id));
    TRY_SET(LAYERENTRY* const page, ask(LayerOpen, thread.book, OH(handle), ForDisplay::No));
    return HeldLayer(page);
}

Result<GlobalBlock> streamOfPage(LAYERENTRY& page, PageAlone alone)
{
    const SavedContext saved;
    // XferWritePage isn't told which page to write; it takes the one in the context, so that has
    // to be set first.
    CtxSetLayer(page);
    return failingAs(Status::CopyFailed, XferWritePage(alone));
}

Status SelCopyPage(THREADREC& thread, uint32_t id)
{
    TRY_SET(const HeldLayer page, openPage(thread, id));
    // Windows lists the formats in the order in which they are set, so a program that takes the
    // first one it knows gets the page with its background.
    Offer offers[] = {{storeFormats.pageAndBackground, {}}, {storeFormats.page, {}}};
    // Both streams are written before the clipboard is opened. If either fails, the old contents
    // are still there.
    TRY_SET(offers[0].data, streamOfPage(*page, PageAlone::No));
    TRY_SET(offers[1].data, streamOfPage(*page, PageAlone::Yes));
    return putOnClipboard(thread, offers);
}

// Viewers

Result<std::vector<OP>> selectedViewers(const THREADREC& thread)
{
    std::vector<OP> viewers;
    // The selection holds near offsets, which mean something only together with the book's viewers
    // record. One object that isn't a viewer makes the whole answer NotFound.
    for (const uint16_t offset : thread.selection.objects) {
        TRY_SET(VIEWERREC* const viewer, storedNear<VIEWERREC>(thread.book->viewers, offset));
        if (classOf(viewer) != ObjectClass::Viewer)
            return Status::NotFound;
        viewers.push_back(viewer);
    }
    return viewers;
}

Status deleteViewers(THREADREC& thread)
{
    // Runs on every way out, so the change is told even when a removal fails halfway.
    const AtExit tell([&] { SelNotifyChanged(&thread); });
    // The selection is emptied before the first removal, so it never holds the offset of a viewer
    // that is gone. After a failure the remaining viewers stay in the book but are no longer
    // selected.
    for (const uint16_t viewer : std::exchange(thread.selection, {}).objects)
        TRY(sendMessage(thread.book->viewers, StoreMessage::RemoveObject, viewer));
    return Status::Ok;
}

// Objects

Status SelDeleteObjects(THREADREC& thread, UndoType type)
{
    TRY_SET(auto order, ask(UndoSaveOrder, &thread, nullptr));
    // Noted now because `order` is moved away below. Without a saved order there is no undo to
    // keep the objects for.
    const bool isKept = order != nullptr;
    // The layer and the objects are both found through the selection, so they must be fetched
    // before it is cleared.
    const OP layer = ViewLayerOfSelection(&thread);
    const std::vector<OP> objects = SelObjects(&thread);
    thread.selection = {};
    Status removed = Status::Ok;
    for (const OP object : objects) {
        removed = sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(object)).status();
        if (removed != Status::Ok)
            break;
        // For undo only the contents are removed; otherwise the object is discarded for good.
        isKept ? ObjectRemoveContents(object) : XferDiscardObject(object);
    }
    // Recorded even when the loop broke off, because the objects before the failure are already
    // out of the layer.
    UndoRecordOrder(&thread, type, std::move(order));
    // A failure to bring the screens up to date is answered in place of the one from the removal.
    TRY(SelSyncScreens(&thread));
    return removed;
}

// They become the selection.
Status SelInsertNewObjects(THREADREC& thread, HGLOBAL block, int offset)
{
    Newcomers newcomers(*thread.layer());
    TRY(newcomers.read(block, Arrival::Pasted));
    const OP group = SelEnteredGroup(&thread);
    // The order is saved after the block has been read and before anything is placed, so that it
    // shows the state undo must return to. Inside an entered group it is the group's order,
    // otherwise the layer's.
    TRY_SET(auto order, ask(UndoSaveOrder, &thread, group ? group : ViewLayerOfSelection(&thread)));
    TRY(newcomers.place(offset));
    UndoRecordOrder(&thread, UndoType::Paste, std::move(order));
    // The old selection is replaced only now, so it survives a paste that fails while reading or
    // placing.
    thread.selection = {};
    for (const OP object : newcomers.keep())
        thread.selection.objects.push_back(nearOffsetOf(object));
    return SelSyncScreens(&thread);
}

// Whatever is selected

Status copySelection(THREADREC& thread, uint32_t pageId)
{
    if (thread.selection.layerItself)
        return SelCopyPage(thread, pageId);
    // Copying nothing succeeds and leaves the clipboard alone. Cut doesn't get this far, since
    // checkMayDelete answers NothingSelected first.
    if (thread.selection.objects.empty())
        return Status::Ok;
    const bool ofViewers = thread.selection.viewers;
    TRY_SET(const std::vector<OP> records, ofViewers ? selectedViewers(thread) : SelObjects(&thread));
    Offer offer{ofViewers ? storeFormats.window : storeFormats.object, {}};
    // The data is written before putOnClipboard empties the clipboard, so a failed write costs
    // nothing.
    TRY_SET(offer.data,
            failingAs(Status::CopyFailed, ofViewers ? XferWriteViewers(records) : XferWriteSelection(records)));
    return putOnClipboard(thread, {&offer, 1});
}

Status checkMayDelete(THREADREC& thread, uint32_t pageId)
{
    if (thread.selection.layerItself) {
        TRY_SET(const HeldLayer page, openPage(thread, pageId));
        // A page that some view shows can't be deleted.
        return PageInAnyView(page.get()) ? Status::InUseElsewhere : Status::Ok;
    }
    if (thread.selection.objects.empty())
        return Status::NothingSelected;
    TRY_SET(const int allowed, ask(SelCanDelete, &thread));
    return allowed ? Status::Ok : Status::Failed;
}

Status deleteSelection(THREADREC& thread, uint32_t pageId, UndoType type)
{
    if (thread.selection.viewers)
        return deleteViewers(thread);
    if (!thread.selection.layerItself)
        return SelDeleteObjects(thread, type);
    // Deleting the page may end the thread, so its handle is copied first and the thread is looked
    // up again afterwards. The reference must not be used after the message.
    const CDBID handle = thread.handle;
    TRY(sendMessage(thread.book->record, StoreMessage::DeletePage, pageId));
    if (THREADREC* const still = findThread(handle))
        SelClear(still);
    return Status::Ok;
}

Result<void> paste(THREADREC& thread, PASTEINFO& request)
{
    const CLIPBOARDFORMATS& own = storeFormats;
    const bool isPage = request.format == own.pageAndBackground || request.format == own.page;
    // For a foreign format the status tells two cases apart: NotSupported if the clipboard has it,
    // ClipboardFailed if it doesn't.
    if (!isPage && request.format != own.window && request.format != own.object)
        return IsClipboardFormatAvailable(request.format) ? Status::NotSupported : Status::ClipboardFailed;
    TRY_SET(const GlobalBlock block, takeFromClipboard(thread, request.format));
    // Pages leave here, before the wait cursor is considered.
    if (isPage)
        return PageInsertFromBlock(thread.page->record, block.handle(), &request).status();

    const bool isSlow = block.bytes().size() > quickPaste;
    // The cursor is changed as the capture is made, and put back on every way out. A block of 8192
    // bytes doesn't count as slow yet; one of 8193 does.
    const AtExit restoreCursor([isSlow, before = isSlow ? SetCursor(LoadCursor(0, IDC_WAIT)) : 0] {
        if (isSlow)
            SetCursor(before);
    });
    if (request.format == own.window)
        return XferReadViewers(block.handle()).status();
    return SelInsertNewObjects(thread, block.handle(), 0);
}

}

void SelCmdCut(STATUS* status, THREADREC* thread, uint32_t pageId)
{
    answer(status, [&]() -> Result<void> {
        // Checked before the copy, so that a cut that isn't allowed doesn't replace what is on the
        // clipboard.
        TRY(checkMayDelete(*thread, pageId));
        TRY(copySelection(*thread, pageId));
        return deleteSelection(*thread, pageId, UndoType::Cut);
    });
}

void SelCmdCopy(STATUS* status, THREADREC* thread, uint32_t pageId)
{
    answer(status, [&]() -> Result<void> { return copySelection(*thread, pageId); });
}

void SelCmdClear(STATUS* status, THREADREC* thread, uint32_t pageId)
{
    answer(status, [&]() -> Result<void> {
        TRY(checkMayDelete(*thread, pageId));
        return deleteSelection(*thread, pageId, UndoType::Clear);
    });
}

void SelCmdPaste(STATUS* status, THREADREC* thread, SelectCommand, ARG request, ARG)
{
    answer(status, [&] { return paste(*thread, *pointerIn<PASTEINFO>(request)); });
}

void SelCmdDuplicate(STATUS* status, THREADREC* thread, ARG request)
{
    answer(status, [&]() -> Result<void> {
        const std::vector<OP> objects = SelObjects(thread);
        if (objects.empty())
            return {};
        // Goes through the same stream as a copy but not through the clipboard, whose contents
        // stay.
        TRY_SET(const GlobalBlock block, failingAs(Status::NoMemory, XferWriteSelection(objects)));
        // The offset keeps the new objects from covering the old ones when it isn't 0; a paste
        // uses 0. Undo records this as a paste too.
        return SelInsertNewObjects(*thread, block.handle(), pointerIn<const DUPLICATEINFO>(request)->offset);
    });
}

void SelCmdDuplicatePage(STATUS* status, THREADREC* thread, uint32_t pageId)
{
    answer(status, [&]() -> Result<void> {
        // Held until the end, because its record is also what the new page is inserted by.
        TRY_SET(const HeldLayer page, openPage(*thread, pageId));
        TRY_SET(const GlobalBlock block, streamOfPage(*page, PageAlone::No));
        return PageInsertFromBlock(page->record, block.handle(), nullptr).status();
    });
}

int SelCanDelete(STATUS* status, THREADREC* thread)
{
    return answer(status, [&]() -> Result<int> {
        const std::vector<OP> objects = SelObjects(thread);
        // Nothing selected counts as allowed here; checkMayDelete has its own test for that.
        if (objects.empty())
            return 1;
        // The group is asked about the number of objects as a whole, as it might spare one but not
        // all of them.
        if (!groupCanSpare(objects.front(), objects.size()))
            return Status::BadGrouping;
        TRY_SET(const ARG allowed, sendMessage(objects.front(), StoreMessage::CanDelete));
        return allowed != 0;
    });
}
