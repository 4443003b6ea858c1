// Snapshots of a text, and the steps of undo that hold them. A snapshot is length,
// anchor, caret and caret line, then the characters and the runs as a transfer stream has them.

#include "base/text/inner/snapshots.h"

#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/store/textsteps.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/runstream.h"
#include "common/guards.h"
#include "platform/memory.h"
#include "platform/process.h"

namespace base {
namespace {

struct SnapshotHead {
    Stored<uint16_t> length, anchor, caret, caretLine;
};

struct SnapshotStep : UndoData {
    TextSnapshot snapshot;
    std::optional<uint32_t> typedAt;  // what is typed next belongs to it, until a pause
};

// Null while nothing is recorded.
THREADREC* undoThread()
{
    const bool suspended = UndoSuspend(true);
    UndoSuspend(suspended);
    return suspended ? nullptr : storeContext.notingThread();
}

// Answers whose log gets the step; null while nothing is recorded.
THREADREC* noteEdit(const StoredText& text)
{
    touch(&text.field());
    touch(text.holder());
    THREADREC* const thread = undoThread();
    if (thread)
        noteWorkOfUser(text.holder());
    return thread;
}

SnapshotStep* lastStep(THREADREC& thread)
{
    auto& entries = thread.undo.entries;
    return entries.empty() ? nullptr : dynamic_cast<SnapshotStep*>(entries.back().data.get());
}

// Words that were typed over or deleted in this step come back only by it. A slip that was put right is none.
bool hasTakenWords(const SnapshotStep& step, const StoredText& text)
{
    constexpr size_t lettersOfSlip = 3;
    SnapshotHead before;
    std::memcpy(&before, step.snapshot.data(), sizeof before);
    if (before.anchor != before.caret)
        return true;
    const std::string_view now = text.text(),
                           old(reinterpret_cast<const char*>(step.snapshot.data()) + sizeof before, before.length);
    const size_t shorter = std::min(old.size(), now.size());
    size_t start = 0, end = 0;
    while (start < shorter && old[start] == now[start])
        start++;
    while (start + end < shorter && old[old.size() - 1 - end] == now[now.size() - 1 - end])
        end++;
    return old.size() - start - end > lettersOfSlip;
}

// Who takes back what he has typed means some words, not an hour's work.
bool joinsLastStep(const StoredText& text, THREADREC& thread, TextStep step)
{
    constexpr uint32_t pauseMilliseconds = 2000;
    const SnapshotStep* const last = lastStep(thread);
    return last && last->typedAt && !thread.undo.groupIsNew && step == TextStep::Typing
        && thread.undo.entries.back().id == text.field().id
        && (GetTickCount() - *last->typedAt < pauseMilliseconds || hasTakenWords(*last, text));
}

// The client hears of the entry before it has its snapshot, and may do away with it.
Status recordStep(const StoredText& text, THREADREC& thread, UndoType type, TextSnapshot snapshot,
                  decltype(UndoRecordChange)* record)
{
    static ARG lastMark = 0;
    const ARG mark = ++lastMark;
    const CDBTHREAD handle = thread.handle;
    forgetTextStepsOfOthers(thread, &text.field(), text.holder());
    TRY(record(&thread, &text.field(), type, mark, 0));
    if (findThread(handle) && !thread.undo.entries.empty() && thread.undo.entries.back().first == mark) {
        auto step = std::make_unique<SnapshotStep>();
        step->snapshot = std::move(snapshot);
        thread.undo.entries.back().data = std::move(step);
    }
    return Status::Ok;
}

// The blocks of a text, which is empty without them. What their runs held and no others hold by the end of
// this object goes with it: the scripts of hotwords hear of that last.
class TakenText {
public:
    explicit TakenText(StoredText& text) : text_(text), runs_(text_.runs().begin(), text_.runs().end())
    {
        freeLineTable(&text_.field());
        forgetChosenLines(text_.field(), text_.holder());
        touch(text_.holder());
        exchangeBlocks();
    }
    ~TakenText()
    {
        for (const uint16_t block : {characterBlock_.get(), runBlock_.get()})
            if (block != noNearHandle)
                (void)ObjFreeNearHandle(text_.holder(), block);
        releaseRuns(text_.holder(), runs_, text_.runs());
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
        if (TEXTBLOCK* const block = text_.textBlock()) {
            std::swap(block->characters, characterBlock_);
            std::swap(block->runs, runBlock_);
        }
    }

    StoredText& text_;
    Stored<uint16_t> characterBlock_ = noNearHandle, runBlock_ = noNearHandle;
    std::vector<TextRun> runs_;
};

void loadPictures(const StoredText& text)
{
    if (TEXTBLOCK* const block = text.textBlock();
        std::ranges::any_of(text.runs(), [](const TextRun& run) { return run.isGraphic; }))
        wwLoadInlineGraphics(block, fileOfRecord(block), 1);
}

}

Status undoSnapshot(const StoredText& text, TextStep step)
{
    THREADREC* const thread = noteEdit(text);
    if (!thread)
        return Status::Ok;
    if (!joinsLastStep(text, *thread, step)) {
        TRY_SET(TextSnapshot snapshot, writeSnapshot(text));
        TRY(recordStep(text, *thread, UndoType(step), std::move(snapshot), UndoRecordChange));
    }
    // Whoever presses Delete writes something else in that place, as after Backspace.
    if (SnapshotStep* const last = lastStep(*thread); last && (step == TextStep::Typing || step == TextStep::Clear))
        last->typedAt = GetTickCount();
    return Status::Ok;
}

Result<int> undoOnceDone(const StoredText& text, TextStep step, const std::function<Result<int>()>& change)
{
    THREADREC* const thread = noteEdit(text);
    const CDBTHREAD handle = thread ? thread->handle : CDBTHREAD();
    TRY_SET(TextSnapshot before, writeSnapshot(text));
    TRY_SET(const int done, [&] {
        const WithoutUndo oneStep;
        return change();
    }());
    if (thread && findThread(handle))
        TRY(recordStep(text, *thread, UndoType(step), std::move(before), UndoRecordChange));
    return done;
}

void wwUndoEndGroup()
{
    THREADREC* const thread = storeContext.notingThread();
    if (SnapshotStep* const last = thread ? lastStep(*thread) : nullptr)
        last->typedAt.reset();
}

void undoEndParagraph(const StoredText& text)
{
    THREADREC* const thread = storeContext.notingThread();
    if (const SnapshotStep* const last = thread ? lastStep(*thread) : nullptr; last && !hasTakenWords(*last, text))
        wwUndoEndGroup();
}

Status undoRestore(CurrentText& text, UNDOENTRY& entry)
{
    const auto* const step = dynamic_cast<const SnapshotStep*>(entry.data.get());
    if (!step || !text.isFocusField())
        return Status::Ok;
    wwUndoEndGroup();
    noteWorkOfUser(text.holder());
    TRY_SET(TextSnapshot present, writeSnapshot(text));
    TRY(readSnapshot(text, step->snapshot));
    if (THREADREC* const thread = undoThread())
        TRY(recordStep(text, *thread, entry.type, std::move(present), UndoRecordChangeEx));
    TRY(text.layoutLines());
    text.scrollToCaret();
    return Status::Ok;
}

void wwUndoFree(UNDOENTRY& entry) { entry.data.reset(); }

Result<TextSnapshot> writeSnapshot(const StoredText& text)
{
    const TEXTSELSTATE selection = text.isFocusField() ? text.selection() : TEXTSELSTATE();
    const std::string_view all = text.text();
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
        TRY(XferWriteItemTable(text, &stream, 0, head.length));
    return TextSnapshot(stream.data, stream.data + stream.position);
}

Status readSnapshot(StoredText& text, const TextSnapshot& snapshot)
{
    XFERSTREAM stream{.data = const_cast<std::byte*>(snapshot.data()), .limit = uint32_t(snapshot.size())};
    SnapshotHead head;
    XferRead(&stream, &head, sizeof head);
    std::string characters(head.length, '\0');
    XferRead(&stream, characters.data(), head.length);

    TRY(text.checkEditable());
    TakenText before(text);
    const auto read = [&]() -> Status {
        TRY(text.textInsert(characters, 0));
        return head.length > 0 ? readRuns(text, &stream, 0, head.length, HotwordIds::Kept, before.runs()) : Status::Ok;
    };
    if (const Status failed = read(); failed != Status::Ok) {
        before.putBack();
        return failed;
    }
    settleHotwords(text, stream);
    text.mergeRuns();
    loadPictures(text);
    if (text.isFocusField()) {
        TEXTSELSTATE& selection = text.selection();
        selection.anchor = head.anchor;
        selection.caret = head.caret;
        selection.caretLine = head.caretLine;
        selection.hotwordCached = false;
        setInsertFont(text, 0);
    }
    return Status::Ok;
}

Result<int> allOrNothing(StoredText& text, const std::function<Result<int>()>& insert)
{
    TRY_SET(const TextSnapshot before, writeSnapshot(text));
    Result<int> inserted = insert();
    if (inserted && countHotwords(text) > mostHotwords)
        inserted = Status::TooManyHotwords;
    if (!inserted) {
        // The hotwords that go now are the same that come back, or were never seen.
        int unheard = 0;
        const Replaced quiet(storeContext.instance ? storeContext.instance->objectEventsHeld : unheard, 1);
        (void)readSnapshot(text, before);
    }
    return inserted;
}

}
