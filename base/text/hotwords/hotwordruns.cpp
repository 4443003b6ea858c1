// Hotwords as the runs of the current text name them: making, removing and finding them.

#include "base/text/inner/hotwords.h"

#include "base/store/focus.h"
#include "base/store/stored.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"

#include <algorithm>

namespace text {

namespace {

bool keepsList() { return classOf(&wwField()) != ObjectClass::RecordField; }

uint16_t hotwordOf(int run) { return run >= 0 && wwRunHotword(run) ? nearOffsetOf(wwRunHotword(run)) : 0; }

// The first and the last run that have characters of a range, which isn't empty.
std::pair<int, int> runsOf(TextRange range) { return {wwFindRun(range.from).run(), wwFindRun(range.to - 1).run()}; }

bool splitsLineEnd(int position) { return position > 0 && wwTextOf({position - 1, position + 1}) == "\r\n"; }

void forgetCaretHotword()
{
    if (wwIsFocusField())
        wwSelection().hotwordCached = false;
}

uint16_t selectedHotword()
{
    const TextRange range = wwSelectedRange();
    return range.isEmpty() ? wwCaretHotword() : hotwordOf(wwFindRun(range.from).run());
}

}

Result<uint32_t> wwMakeHotword(TextRange range)
{
    if (range.isEmpty())
        return Status::EmptySelection;
    range = {range.from - splitsLineEnd(range.from), range.to + splitsLineEnd(range.to)};
    if (wwCountHotwords() >= mostHotwords)
        return Status::TooManyHotwords;
    TRY(wwUndoSnapshot(TextStep::MakeHotword));

    const ObjectClass hotwordClass = keepsList() ? ObjectClass::Hotword : ObjectClass::RecordHotword;
    TRY_SET(const uint16_t offset, HotwordCreate(wwHolder(), hotwordClass, &wwField()));
    HotwordRecord* const hotword = hotwordAt(wwHolder(), offset);
    AtExit giveUp([&] { wwFreeHotword(hotword); });
    const AtExit tidy(wwMergeRuns);
    TRY(wwUpdateHotwordList(hotword, true));
    const std::vector<uint16_t> covered = wwHotwordsIn(range);
    TRY_SET(const std::span<TextRun> runs, wwSplitRunsForRange(range.from, range.to));
    giveUp.cancel();

    for (TextRun& run : runs)
        run.hotword = offset;
    touch(wwHolder());
    forgetCaretHotword();
    const uint32_t id = hotword->id;
    for (const uint16_t old : covered)
        if (HotwordRecord* const record = hotwordAt(wwHolder(), old); record && !wwHotwordRange(old))
            wwDestroyHotword(record);
    return id;
}

Result<uint32_t> wwRemoveHotword()
{
    const uint16_t offset = selectedHotword();
    HotwordRecord* const hotword = hotwordAt(wwHolder(), offset);
    if (!hotword)
        return 0u;
    wwAnnounceHotwordEnd(hotword);
    TRY(wwUndoSnapshot(TextStep::RemoveHotword));

    for (TextRun& run : wwRuns())
        if (run.hotword == offset)
            run.hotword = 0;
    const uint32_t id = hotword->id;
    wwFreeHotword(hotword);
    wwMergeRuns();
    touch(wwHolder());
    forgetCaretHotword();
    return id;
}

std::vector<uint16_t> wwHotwordsIn(TextRange range)
{
    std::vector<uint16_t> hotwords;
    if (range.isEmpty())
        return hotwords;
    for (auto [run, last] = runsOf(range); run <= last; run++)
        if (const uint16_t hotword = hotwordOf(run); hotword && (hotwords.empty() || hotwords.back() != hotword))
            hotwords.push_back(hotword);
    return hotwords;
}

int wwCountHotwords() { return keepsList() ? wwField().hotwordCount.get() : int(wwHotwordsIn(wwWholeText()).size()); }

std::vector<HotwordRecord*> wwListHotwords()
{
    std::vector<HotwordRecord*> hotwords;
    if (keepsList()) {
        for (const HotwordListEntry& entry : hotwordListOf(&wwField()))
            hotwords.push_back(hotwordAt(wwHolder(), entry.hotword));
    } else {
        for (int run = 0; run < wwRunCount(); run++)
            if (hotwordOf(run) != hotwordOf(run - 1))
                hotwords.push_back(wwRunHotword(run));
    }
    std::erase(hotwords, nullptr);
    return hotwords;
}

Result<TextRange> wwHotwordRange(uint16_t hotword)
{
    std::optional<TextRange> range;
    const std::span<const TextRun> runs = wwRuns();
    for (int run = 0; hotword && run < std::ssize(runs); run++)
        if (runs[size_t(run)].hotword == hotword)
            range = {range ? range->from : wwRunStart(run), wwRunEnd(run)};
    return range ? Result(*range) : Status::NotFound;
}

Status wwReplaceHotwordText(uint16_t hotword, std::string_view bytes)
{
    TRY_SET(const TextRange range, wwHotwordRange(hotword));
    const AtExit stale(wwMarkLayoutStale);
    return wwReplaceFormatted(range, bytes, wwFormatForRange(range));
}

bool wwHotwordRect(uint16_t hotword, RECT& rect)
{
    const Result<TextRange> range = wwHotwordRange(hotword);
    rect = range ? wwRangeRect(range->from, range->to) : RECT();
    return bool(range);
}

uint16_t wwCaretHotword()
{
    if (!wwIsFocusField())
        return 0;
    const TEXTSELSTATE& state = wwSelection();
    const RunPlace place = wwFindRun(state.caret);
    // What is remembered counts only while the caret still touches it.
    if (state.hotwordCached && (state.hotword == 0 || state.hotword == hotwordOf(place.after)))
        return state.hotword;
    return hotwordOf(place.before);
}

HotwordState wwRangeHotwordState(TextRange range)
{
    const auto [first, last] = runsOf(range);
    for (int run = first + 1; run <= last; run++)
        if (hotwordOf(run) != hotwordOf(first))
            return HotwordState::Mixed;
    return hotwordOf(first) ? HotwordState::One : HotwordState::None;
}

HotwordState wwSelectionHotwordState()
{
    if (const TextRange range = wwSelectedRange(); !range.isEmpty())
        return wwRangeHotwordState(range);
    return wwCaretHotword() ? HotwordState::One : HotwordState::None;
}

Result<uint32_t> wwSelectionHotwordId()
{
    if (wwSelectionHotwordState() != HotwordState::One)
        return Status::NotFound;
    return hotwordAt(wwHolder(), selectedHotword())->id.get();
}

}
