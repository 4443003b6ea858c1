// Snapshots of the current text, and the steps of undo that hold them. A snapshot is length,
// anchor, caret and caret line, then the characters and the runs as a transfer stream has them.

#include "base/text/inner/snapshots.h"

#include "base/graphics/transfer.h"
#include "base/store/context.h"
#include "base/store/instance.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/runstream.h"
#include "base/text/inner/scrolling.h"
#include "common/guards.h"
#include "platform/memory.h"

namespace text {

namespace {

struct SnapshotHead {
    Stored<uint16_t> length, anchor, caret, caretLine;
};

struct SnapshotStep : UndoData {
    TextSnapshot snapshot;
};

bool typingGroupOpen = false;

// Null while nothing is recorded.
THREADREC* undoThread()
{
    const bool suspended = UndoSuspend(true);
    UndoSuspend(suspended);
    return suspended ? nullptr : storeContext.thread ? storeContext.thread : storeContext.undoThread;
}

bool joinsLastStep(const UNDOLOG& log, TextStep step)
{
    return typingGroupOpen && !log.entries.empty() && log.entries.back().type == UndoType(step)
        && log.entries.back().id == wwField().id;
}

// The client hears of the entry before it has its snapshot, and may do away with it.
Status recordStep(THREADREC& thread, UndoType type, TextSnapshot snapshot, decltype(UndoRecordChange)* record)
{
    static ARG lastMark = 0;
    const ARG mark = ++lastMark;
    const CDBTHREAD handle = thread.handle;
    {
        const OP field = &wwField();
        const TextReleased released;
        TRY(ask(record, &thread, field, type, mark, 0));
    }
    if (findThread(handle) && !thread.undo.entries.empty() && thread.undo.entries.back().first == mark) {
        auto step = std::make_unique<SnapshotStep>();
        step->snapshot = std::move(snapshot);
        thread.undo.entries.back().data = std::move(step);
    }
    return Status::Ok;
}

// The blocks of the current text, which is empty without them. What their runs held and no others hold by the end of
// this object goes with it: the scripts of hotwords hear of that last.
class TakenText {
public:
    TakenText() : runs_(wwRuns().begin(), wwRuns().end())
    {
        wwFreeLineTable(&wwField());
        forgetChosenLines();
        touch(wwHolder());
        exchangeBlocks();
    }
    ~TakenText()
    {
        for (const uint16_t block : {characterBlock_.get(), runBlock_.get()})
            if (block != noNearHandle)
                (void)ask(ObjFreeNearHandle, wwHolder(), block);
        releaseRuns(wwHolder(), runs_, wwRuns());
    }
    TakenText(const TakenText&) = delete;

    std::span<const TextRun> runs() const { return runs_; }

    // In place of what has come meanwhile. Needs no memory.
    void putBack()
    {
        exchangeBlocks();
        runs_.clear();
    }

private:
    void exchangeBlocks()
    {
        if (TEXTBLOCK* const block = wwTextBlock()) {
            std::swap(block->characters, characterBlock_);
            std::swap(block->runs, runBlock_);
        }
    }

    Stored<uint16_t> characterBlock_ = noNearHandle, runBlock_ = noNearHandle;
    std::vector<TextRun> runs_;
};

void loadPictures()
{
    if (TEXTBLOCK* const block = wwTextBlock();
        std::ranges::any_of(wwRuns(), [](const TextRun& run) { return run.isGraphic; }))
        wwLoadInlineGraphics(block, fileOfRecord(block), 1);
}

}

Status wwUndoSnapshot(TextStep step)
{
    touch(&wwField());
    touch(wwHolder());
    THREADREC* const thread = undoThread();
    if (!thread || joinsLastStep(thread->undo, step))
        return Status::Ok;
    TRY_SET(TextSnapshot snapshot, wwWriteSnapshot());
    TRY(recordStep(*thread, UndoType(step), std::move(snapshot), UndoRecordChange));
    typingGroupOpen = step == TextStep::Typing;
    return Status::Ok;
}

bool wwUndoEndGroup() { return std::exchange(typingGroupOpen, false); }

Status wwUndoRestore(UNDOENTRY& entry)
{
    const auto* const step = dynamic_cast<const SnapshotStep*>(entry.data.get());
    if (!step || !wwIsFocusField())
        return Status::Ok;
    wwUndoEndGroup();
    TRY_SET(TextSnapshot present, wwWriteSnapshot());
    TRY(wwReadSnapshot(step->snapshot));
    if (THREADREC* const thread = undoThread())
        TRY(recordStep(*thread, entry.type, std::move(present), UndoRecordChangeEx));
    TRY(wwLayoutLines());
    wwScrollToCaret();
    return Status::Ok;
}

void wwUndoFree(UNDOENTRY& entry)
{
    wwUndoEndGroup();
    entry.data.reset();
}

Result<TextSnapshot> wwWriteSnapshot()
{
    const TEXTSELSTATE selection = wwIsFocusField() ? wwSelection() : TEXTSELSTATE();
    const std::string_view all = wwText();
    const SnapshotHead head{uint16_t(all.size()), selection.anchor, selection.caret, uint16_t(selection.caretLine)};

    XFERSTREAM stream{.memory = GlobalAlloc(GHND, 1)};
    const AtExit free([&] {
        GlobalUnlock(stream.memory);
        GlobalFree(stream.memory);
    });
    if (!stream.memory || !XferReserve(&stream, uint32_t(sizeof head + all.size())))
        return Status::NoMemory;
    XferPut(&stream, &head, sizeof head);
    XferPut(&stream, all.data(), head.length);
    if (head.length > 0)
        TRY(XferWriteItemTable(&stream, 0, head.length));
    return TextSnapshot(stream.data, stream.data + stream.position);
}

Status wwReadSnapshot(const TextSnapshot& snapshot)
{
    XFERSTREAM stream{.data = const_cast<std::byte*>(snapshot.data()), .limit = uint32_t(snapshot.size())};
    SnapshotHead head;
    XferRead(&stream, &head, sizeof head);
    std::string characters(head.length, '\0');
    XferRead(&stream, characters.data(), head.length);

    TRY(checkEditable());
    TakenText before;
    const auto read = [&]() -> Status {
        TRY(wwTextInsert(characters, 0));
        return head.length > 0 ? readRuns(&stream, 0, head.length, HotwordIds::Kept, before.runs()) : Status::Ok;
    };
    if (const Status failed = read(); failed != Status::Ok) {
        before.putBack();
        return failed;
    }
    settleHotwords(stream);
    wwMergeRuns();
    loadPictures();
    if (wwIsFocusField()) {
        TEXTSELSTATE& selection = wwSelection();
        selection.anchor = head.anchor;
        selection.caret = head.caret;
        selection.caretLine = head.caretLine;
        selection.hotwordCached = false;
        wwSetInsertFont(0);
    }
    return Status::Ok;
}

Result<int> wwAllOrNothing(const std::function<Result<int>()>& insert)
{
    TRY_SET(const TextSnapshot before, wwWriteSnapshot());
    Result<int> inserted = insert();
    if (inserted && wwCountHotwords() > mostHotwords)
        inserted = Status::TooManyHotwords;
    if (!inserted) {
        // The hotwords that go now are the same that come back, or were never seen.
        int unheard = 0;
        const Replaced quiet(storeContext.instance ? storeContext.instance->objectEventsHeld : unheard, 1);
        (void)wwReadSnapshot(before);
    }
    return inserted;
}

}
