// Characters that come and go together with their runs.
//
// What can fail comes first. What calls the client comes last, when the text is whole again: a
// hotword that goes is announced, and the client may paint.

#include "base/text/inner/blocks.h"

#include "base/store/blocks.h"
#include "base/text/inner/caret.h"
#include "common/guards.h"

#include <algorithm>
#include <tuple>

namespace text {

namespace {

// The run that can take characters at that position as it is, or -1.
int findAbsorbingRun(int position, const RunFormat& format)
{
    const RunPlace place = wwFindRun(position);
    for (const int run : {place.before, place.after}) {
        const RunFormat there = wwRunFormat(run);
        if (run >= 0 && there.font == format.font && there.hotword == format.hotword && there.color == format.color
            && !there.graphic && !format.graphic && !there.specialKind && !format.specialKind)
            return run;
    }
    return -1;
}

std::vector<TextRun> takeRuns(int first, int behind)
{
    const std::span<TextRun> runs = wwRuns().subspan(size_t(first), size_t(behind - first));
    std::vector<TextRun> taken(runs.begin(), runs.end());
    wwCloseRuns(behind - first, first);
    return taken;
}

void releaseFromCurrent(std::span<const TextRun> gone)
{
    if (wwIsFocusField() && std::ranges::any_of(gone, [](const TextRun& run) { return run.hotword != 0; }))
        wwSelection().hotwordCached = false;
    releaseRuns(wwHolder(), gone, wwRuns());
}

}

void releaseRuns(OP holder, std::span<const TextRun> gone, std::span<const TextRun> kept)
{
    std::vector<uint16_t> hotwords;
    for (const TextRun& run : gone)
        if (run.hotword && std::ranges::count(hotwords, run.hotword.get()) == 0
            && std::ranges::none_of(kept, [&](const TextRun& other) { return other.hotword == run.hotword; }))
            hotwords.push_back(run.hotword);
    for (const TextRun& run : gone) {
        releaseFont(run.font);
        if (const uint16_t graphic = formatOf(run).graphic)
            wwFreeInlineGraphic(holder, graphic);
    }
    for (const uint16_t offset : hotwords)
        if (HotwordRecord* const hotword = hotwordAt(holder, offset))
            wwDestroyHotword(hotword);
}

Status insertRuns(std::span<const TextRun> runs, int position, int count)
{
    // In a text that was empty, the run that an array begins with makes way for the first of them.
    const bool wasEmpty = wwTextLength() == count;
    const bool hadRuns = !wwRuns().empty();
    TRY(wwEnsureRunArray());
    const int index = int(std::ranges::count_if(wwRuns(), [&](const TextRun& run) { return run.start < position; }));
    const int spare = wasEmpty && !hadRuns ? 1 : 0;
    TRY(wwOpenRuns(int(runs.size()) - spare, index));
    std::ranges::copy(runs, wwRuns().begin() + index);
    wwShiftRunStarts(index + int(runs.size()), count);
    return Status::Ok;
}

Status wwInsertFormatted(std::string_view bytes, int position, const RunFormat& format)
{
    TRY(checkEditable());
    if (bytes.empty())
        return Status::Ok;
    position = std::clamp(position, 0, wwTextLength());
    const int count = int(bytes.size());
    if (const int run = findAbsorbingRun(position, format); run >= 0) {
        TRY(wwTextInsert(bytes, position));
        wwShiftRunStarts(run + 1, count);
        return Status::Ok;
    }

    const std::string copy(bytes);
    const AtExit merge(wwMergeRuns);
    TRY(wwSplitRunAt(position));
    TRY(wwTextInsert(copy, position));
    const TextRun run = makeRun(position, format);
    if (const Status inserted = insertRuns({&run, 1}, position, count); inserted != Status::Ok) {
        wwTextDelete(count, position);
        return inserted;
    }
    holdFont(format.font);
    return Status::Ok;
}

// Without cutting runs first, so that deleting never needs memory.
Status wwDeleteRange(int from, int to)
{
    TRY(checkEditable());
    const int length = wwTextLength();
    std::tie(from, to) = std::pair<int, int>(std::minmax(std::clamp(from, 0, length), std::clamp(to, 0, length)));
    if (from == to)
        return Status::Ok;

    std::vector<TextRun> gone;
    if (!wwRuns().empty()) {
        const int atStart = wwFindRun(from).after, atEnd = wwFindRun(to).after;
        const int first = wwRunStart(atStart) < from ? atStart + 1 : atStart;
        const int behind = std::max(first, atEnd < 0 ? wwRunCount() : atEnd);
        for (TextRun& run : wwRuns().subspan(size_t(behind)))
            run.start = uint16_t(std::max<int>(run.start, to) - (to - from));
        gone = takeRuns(first, behind);
    }
    wwTextDelete(to - from, from);
    wwMergeRuns();
    if (to - from == length && !wwContext().addressesItems) {
        wwMarkLayoutStale();
        if (wwIsFocusField())
            wwSelection().pendingFont = defaultFont;
    }
    releaseFromCurrent(gone);
    return Status::Ok;
}

void keepLineBreaksWhole()
{
    const auto splitsBreak = [all = wwText()](const TextRun& run) {
        return run.start > 0 && run.start < all.size() && all.substr(run.start - 1, 2) == "\r\n";
    };
    if (std::ranges::none_of(wwRuns(), splitsBreak) || checkEditable() != Status::Ok)
        return;
    std::vector<TextRun> gone;
    for (int run = wwRunCount() - 1; run > 0; run--) {
        if (!splitsBreak(wwRuns()[run]))
            continue;
        if (wwRunEnd(run) == wwRunStart(run) + 1)
            gone.push_back(takeRuns(run, run + 1).front());
        else
            ++wwRuns()[run].start;
    }
    wwMergeRuns();
    touch(wwHolder());
    releaseFromCurrent(gone);
}

}

void wwFreeTextBlock(STATUS* status, OP holder, uint16_t offset)
{
    using namespace text;
    answer(status, [&]() -> Result<void> {
        if (offset == 0)
            return {};
        TRY_SET(TEXTBLOCK* const block, storedNear<TEXTBLOCK>(holder, offset));
        const auto runs = runsOf(block);
        const std::vector<TextRun> gone = runs ? std::vector(runs->begin(), runs->end()) : std::vector<TextRun>();
        for (Stored<uint16_t>* const handle : {&block->characters, &block->runs})
            if (*handle != noNearHandle)
                (void)ask(ObjFreeNearHandle, holder, std::exchange(*handle, noNearHandle).get());
        releaseRuns(holder, gone, {});
        return ask(FreeNearBlock, holder, offset).status();
    });
}
