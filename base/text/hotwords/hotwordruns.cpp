// Hotwords as the runs of a text name them: making, removing and finding them.

#include "base/text/inner/hotwords.h"

#include "base/model/focus.h"
#include "base/model/stored.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

// A record field has no list of its hotwords; they are found through the runs instead.
bool keepsList(const StoredText& text) { return classOf(&text.field()) != ObjectClass::RecordField; }

uint16_t hotwordOfRun(const StoredText& text, int run)
{
    // Run -1 counts as having no hotword, so callers may look at the run before the first.
    return run >= 0 && text.runHotword(run) ? nearOffsetOf(text.runHotword(run)) : 0;
}

// The first and the last run that have characters of a range, which isn't empty.
std::pair<int, int> runsOf(const StoredText& text, TextRange range)
{
    // The end is the first character after the range, hence the step back: with runs 0 to 5 and 5
    // to 9, the range 0 to 5 ends in the first. An empty range would step back to before its
    // start.
    return {text.findRun(range.from).run(), text.findRun(range.to - 1).run()};
}

void forgetCaretHotword(const StoredText& text)
{
    if (text.isFocusField())
        text.selection().hotwordCached = false;
}

uint16_t selectedHotword(const CurrentText& text)
{
    // A selection goes by its first character, even when it covers several hotwords.
    const TextRange range = selectionRange(text);
    return range.isEmpty() ? caretHotword(text) : hotwordOfRun(text, text.findRun(range.from).run());
}

}

Result<uint32_t> makeHotword(StoredText& text, TextRange range)
{
    if (range.isEmpty())
        return Status::EmptySelection;
    if (countHotwords(text) >= mostHotwords)
        return Status::TooManyHotwords;
    // Taken before the record exists and before a run changes, so that a failure here leaves
    // nothing to undo.
    TRY(undoSnapshot(text, TextStep::MakeHotword));

    const ObjectClass hotwordClass = keepsList(text) ? ObjectClass::Hotword : ObjectClass::RecordHotword;
    TRY_SET(const uint16_t offset, HotwordCreate(text.holder(), hotwordClass, &text.field()));
    HotwordRecord* const hotword = hotwordAt(text.holder(), offset);
    AtExit giveUp([&] { freeHotword(hotword); });
    // Runs on every way out, also when a later step fails, to join runs that were split but don't
    // differ.
    const AtExit tidy([&] { text.mergeRuns(); });
    TRY(wwUpdateHotwordList(hotword, true));
    // Has to be read before the runs are given the new offset, which wipes out the old ones.
    const std::vector<uint16_t> covered = hotwordsIn(text, range);
    TRY_SET(const std::span<TextRun> runs, text.splitRunsForRange(range.from, range.to));
    // The split was the last step that can fail. From here on the runs name the record, so it must
    // not be freed.
    giveUp.cancel();

    for (TextRun& run : runs)
        run.hotword = offset;
    touch(text.holder());
    forgetCaretHotword(text);
    // Read before the loop, in which scripts may run.
    const uint32_t id = hotword->id;
    // An old hotword goes only when no run names it any more. If it had 0 to 10 and the new one
    // takes 2 to 5, it stays with the rest; if the new one takes 0 to 10, it is destroyed.
    for (const uint16_t old : covered)
        if (HotwordRecord* const record = hotwordAt(text.holder(), old); record && !hotwordRange(text, old))
            destroyHotword(record);
    return id;
}

Result<uint32_t> removeHotword(CurrentText& text)
{
    const uint16_t offset = selectedHotword(text);
    HotwordRecord* const hotword = hotwordAt(text.holder(), offset);
    // Having no hotword here is no failure; the answer is then ID 0.
    if (!hotword)
        return 0u;
    // Scripts hear of it while the runs still name the hotword, so its text can still be asked
    // for.
    announceHotwordEnd(hotword);
    TRY(undoSnapshot(text, TextStep::RemoveHotword));

    for (TextRun& run : text.runs())
        if (run.hotword == offset)
            run.hotword = 0;
    // Kept for the answer, since the next line frees the record.
    const uint32_t id = hotword->id;
    freeHotword(hotword);
    // Neighbours that differed only in their hotword can become one run now.
    text.mergeRuns();
    touch(text.holder());
    forgetCaretHotword(text);
    return id;
}

std::vector<uint16_t> hotwordsIn(const StoredText& text, TextRange range)
{
    std::vector<uint16_t> hotwords;
    if (range.isEmpty())
        return hotwords;
    // Only neighbouring repeats are dropped: runs of A, A, B, A give A, B, A.
    for (auto [run, last] = runsOf(text, range); run <= last; run++)
        if (const uint16_t hotword = hotwordOfRun(text, run);
            hotword && (hotwords.empty() || hotwords.back() != hotword))
            hotwords.push_back(hotword);
    return hotwords;
}

int countHotwords(const StoredText& text)
{
    return keepsList(text) ? text.field().hotwordCount.get() : int(hotwordsIn(text, wholeText(text)).size());
}

std::vector<HotwordRecord*> listHotwords(const StoredText& text)
{
    std::vector<HotwordRecord*> hotwords;
    if (keepsList(text)) {
        for (const HotwordListEntry& entry : hotwordListOf(&text.field()))
            hotwords.push_back(hotwordAt(text.holder(), entry.hotword));
    } else {
        // A hotword starts wherever a run differs from the one before it. Where one ends and plain
        // text follows, the difference adds a null.
        for (int run = 0; run < text.runCount(); run++)
            if (hotwordOfRun(text, run) != hotwordOfRun(text, run - 1))
                hotwords.push_back(text.runHotword(run));
    }
    // Takes out the nulls from the ends of hotwords, and list entries that have no record.
    std::erase(hotwords, nullptr);
    return hotwords;
}

Result<TextRange> hotwordRange(const StoredText& text, uint16_t hotword)
{
    std::optional<TextRange> range;
    const std::span<const TextRun> runs = text.runs();
    // The range goes from the start of the first run to the end of the last, with whatever lies
    // between. Offset 0 stands for no hotword and is never found.
    for (int run = 0; hotword && run < std::ssize(runs); run++)
        if (runs[size_t(run)].hotword == hotword)
            range = {range ? range->from : text.runStart(run), text.runEnd(run)};
    return range ? Result(*range) : Status::NotFound;
}

uint16_t hotwordAround(const StoredText& text, TextRange range)
{
    // Both sides must agree: a place in the middle of a hotword is in it, one at its very edge
    // isn't.
    const uint16_t hotword = hotwordOfRun(text, text.findRun(range.from).before);
    return hotwordOfRun(text, text.findRun(range.to).after) == hotword ? hotword : 0;
}

uint16_t hotwordInPlaceOf(const StoredText& text, TextRange range)
{
    // With a hotword from 4 to 10, replacing 4 to 6 keeps the new text in it. Replacing 4 to 10
    // takes all of it, so only what lies around the range counts.
    if (!range.isEmpty() && rangeHotwordState(text, range) == HotwordState::One) {
        const uint16_t hotword = hotwordOfRun(text, text.findRun(range.from).run());
        if (const Result<TextRange> whole = hotwordRange(text, hotword); whole && whole->length() > range.length())
            return hotword;
    }
    return hotwordAround(text, range);
}

bool hotwordRect(const TextLines& text, uint16_t hotword, RECT& rect)
{
    const Result<TextRange> range = hotwordRange(text, hotword);
    // Without a range the rectangle is still set, to an empty one.
    rect = range ? text.rangeRect(range->from, range->to) : RECT();
    return bool(range);
}

uint16_t caretHotword(const StoredText& text)
{
    if (!text.isFocusField())
        return 0;
    const TEXTSELSTATE& state = text.selection();
    const RunPlace place = text.findRun(state.caret);
    // What is remembered counts only while the caret still touches it.
    if (state.hotwordCached && (state.hotword == 0 || state.hotword == hotwordOfRun(text, place.after)))
        return state.hotword;
    // Otherwise the character before the caret decides: just behind a hotword's last character the
    // caret is in it, just before its first it isn't.
    return hotwordOfRun(text, place.before);
}

HotwordState rangeHotwordState(const StoredText& text, TextRange range)
{
    // The range must not be empty, see runsOf. Plain text beside a hotword is Mixed as well.
    const auto [first, last] = runsOf(text, range);
    for (int run = first + 1; run <= last; run++)
        if (hotwordOfRun(text, run) != hotwordOfRun(text, first))
            return HotwordState::Mixed;
    return hotwordOfRun(text, first) ? HotwordState::One : HotwordState::None;
}

HotwordState selectionHotwordState(const CurrentText& text)
{
    if (const TextRange range = selectionRange(text); !range.isEmpty())
        return rangeHotwordState(text, range);
    return caretHotword(text) ? HotwordState::One : HotwordState::None;
}

Result<uint32_t> selectionHotwordId(const CurrentText& text)
{
    // None and Mixed both end here, so the record looked up below is that of a single hotword.
    if (selectionHotwordState(text) != HotwordState::One)
        return Status::NotFound;
    return hotwordAt(text.holder(), selectedHotword(text))->id.get();
}

}
