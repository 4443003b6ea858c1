// Characters that come and go together with their runs.
//
// What can fail comes first. What calls the client comes last, when the text is whole again: a
// hotword that goes is announced, and the client may paint.

#include "base/text/inner/blocks.h"

#include "base/model/blocks.h"
#include "base/text/inner/caret.h"
#include "common/guards.h"

#include <algorithm>
#include <tuple>

namespace base {

// The run that can take characters at that position as it is, or -1.
int StoredText::findAbsorbingRun(int position, const RunFormat& format) const
{
    // The run before is tried first, so characters at a border join what they follow. A text
    // without an array still has run 0 with the default format, so plain characters go in without
    // an array being made.
    const RunPlace place = findRun(position);
    for (const int run : {place.before, place.after}) {
        const RunFormat there = runFormat(run);
        // At the start or end of the text one of the two places is -1, which runFormat accepts but
        // which must not be returned as a match.
        if (run >= 0 && there.font == format.font && there.hotword == format.hotword && there.color == format.color
            && !there.graphic && !format.graphic && !there.specialKind && !format.specialKind)
            return run;
    }
    return -1;
}

// The copy is made before closeRuns moves later runs over these. Fonts, graphics and hotwords
// aren't released; that duty passes to the caller with the copies.
std::vector<TextRun> StoredText::takeRuns(int first, int behind)
{
    const std::span<TextRun> runs = this->runs().subspan(size_t(first), size_t(behind - first));
    std::vector<TextRun> taken(runs.begin(), runs.end());
    closeRuns(behind - first, first);
    return taken;
}

// Call it after the runs have left the array, since what is still there decides which hotwords
// stay.
void StoredText::releaseFromCurrent(std::span<const TextRun> gone)
{
    if (isFocusField() && std::ranges::any_of(gone, [](const TextRun& run) { return run.hotword != 0; }))
        selection().hotwordCached = false;
    releaseRuns(holder_, gone, runs());
}

// A hotword goes only when no kept run names it. If the middle one of its three runs is deleted,
// the outer two keep it.
void releaseRuns(OP holder, std::span<const TextRun> gone, std::span<const TextRun> kept)
{
    std::vector<uint16_t> hotwords;
    // Several of the runs that go may share a hotword, which must be destroyed once only.
    for (const TextRun& run : gone)
        if (run.hotword && std::ranges::count(hotwords, run.hotword.get()) == 0
            && std::ranges::none_of(kept, [&](const TextRun& other) { return other.hotword == run.hotword; }))
            hotwords.push_back(run.hotword);
    for (const TextRun& run : gone) {
        // Fonts are counted for each run, so here duplicates do matter.
        releaseFont(run.font);
        if (const uint16_t graphic = formatOf(run).graphic)
            wwFreeInlineGraphic(holder, graphic);
    }
    for (const uint16_t offset : hotwords)
        if (HotwordRecord* const hotword = hotwordAt(holder, offset))
            destroyHotword(hotword);
}

// Expects the characters to be in the text already: a length equal to count means that it was
// empty before. Counts no fonts; that is left to the caller.
Status StoredText::insertRuns(std::span<const TextRun> runs, int position, int count)
{
    // In a text that was empty, the run that an array begins with makes way for the first of them.
    const bool wasEmpty = textLength() == count;
    // Has to be read before the next call, which makes an array where there is none.
    const bool hadRuns = !this->runs().empty();
    TRY(ensureRunArray());
    // A run that starts exactly at the position isn't counted, so it moves behind the new ones.
    const int index =
        int(std::ranges::count_if(this->runs(), [&](const TextRun& run) { return run.start < position; }));
    // For one run put into an empty text without an array, ensureRunArray makes a run at index 0,
    // openRuns adds none, and the copy overwrites that one.
    const int spare = wasEmpty && !hadRuns ? 1 : 0;
    TRY(openRuns(int(runs.size()) - spare, index));
    std::ranges::copy(runs, this->runs().begin() + index);
    shiftRunStarts(index + int(runs.size()), count);
    return Status::Ok;
}

// Inserting 2 characters at 3 of a text with one run, in another format, cuts it into runs at 0
// and 3, then leaves runs at 0, 3 and 5.
Status StoredText::insertFormatted(std::string_view bytes, int position, const RunFormat& format)
{
    TRY(checkEditable());
    if (bytes.empty())
        return Status::Ok;
    position = std::clamp(position, 0, textLength());
    const int count = int(bytes.size());
    if (const int run = findAbsorbingRun(position, format); run >= 0) {
        // Comes before the shift, so a failure leaves the run starts as they were.
        TRY(textInsert(bytes, position));
        shiftRunStarts(run + 1, count);
        return Status::Ok;
    }

    // The bytes may lie in storage that cutting a run moves, which would leave the view dangling.
    const std::string copy(bytes);
    // Runs on every way out, so a cut made for an insertion that fails is joined again.
    const AtExit merge([&] { mergeRuns(); });
    TRY(splitRunAt(position));
    TRY(textInsert(copy, position));
    const TextRun run = makeRun(position, format);
    if (const Status inserted = insertRuns({&run, 1}, position, count); inserted != Status::Ok) {
        // Takes the characters out again, as the runs don't account for them.
        textDelete(count, position);
        return inserted;
    }
    // Must come before the merge at the end of the scope, which releases a font use for each run
    // that it joins to another.
    holdFont(format.font);
    return Status::Ok;
}

// Without cutting runs first, so that deleting never needs memory.
Status StoredText::deleteRange(int from, int to)
{
    TRY(checkEditable());
    const int length = textLength();
    // Takes the ends in either order. minmax returns references to the clamped temporaries, so
    // they are copied into a pair of ints within the same expression.
    std::tie(from, to) = std::pair<int, int>(std::minmax(std::clamp(from, 0, length), std::clamp(to, 0, length)));
    if (from == to)
        return Status::Ok;

    std::vector<TextRun> gone;
    if (!runs().empty()) {
        // With runs at 0, 4 and 8, deleting 2 to 9 keeps run 0 for its first 2 characters, removes
        // run 1, and moves run 2 to 9 and then back by 7, to 2.
        const int atStart = findRun(from).after, atEnd = findRun(to).after;
        const int first = runStart(atStart) < from ? atStart + 1 : atStart;
        // A range inside one run would put the end before first; the maximum then makes it take no
        // runs.
        const int behind = std::max(first, atEnd < 0 ? runCount() : atEnd);
        for (TextRun& run : runs().subspan(size_t(behind)))
            run.start = uint16_t(std::max<int>(run.start, to) - (to - from));
        gone = takeRuns(first, behind);
    }
    textDelete(to - from, from);
    mergeRuns();
    if (to - from == length && !addressesItems_) {
        markLayoutStale();
        if (isFocusField())
            selection().pendingFont = defaultFont;
    }
    releaseFromCurrent(gone);
    return Status::Ok;
}

// In "a\r\nb" only position 2 splits the break. The start and end of a text never do.
bool splitsLineBreak(std::string_view text, int position)
{
    return position > 0 && size_t(position) < text.size() && text.substr(size_t(position) - 1, 2) == "\r\n";
}

void StoredText::keepLineBreaksWhole()
{
    const auto splitsBreak = [all = text()](const TextRun& run) { return splitsLineBreak(all, run.start); };
    if (std::ranges::none_of(runs(), splitsBreak) || checkEditable() != Status::Ok)
        return;
    std::vector<TextRun> gone;
    // Goes backwards so that taking a run out doesn't move those still to be looked at. Run 0
    // starts the text and can't split a break.
    for (int run = runCount() - 1; run > 0; run--) {
        if (!splitsLineBreak(text(), runs()[run].start))
            continue;
        // A run that holds just the line feed would become empty, so it goes and the run before
        // takes that character over. A longer run gives up its first character.
        if (runEnd(run) == runStart(run) + 1)
            gone.push_back(takeRuns(run, run + 1).front());
        else
            ++runs()[run].start;
    }
    mergeRuns();
    touch(holder_);
    releaseFromCurrent(gone);
}

Result<void> wwFreeTextBlock(OP holder, uint16_t offset)
{
    if (offset == 0)
        return {};
    TRY_SET(TEXTBLOCK* const block, storedNear<TEXTBLOCK>(holder, offset));
    const auto runs = runsOf(block);
    // Copied while the array still exists, since the fonts, graphics and hotwords are released
    // only after the blocks are freed.
    const std::vector<TextRun> gone = runs ? std::vector(runs->begin(), runs->end()) : std::vector<TextRun>();
    const TEXTBLOCK parts = *block;
    // First, since it is refused where a damaged book names another record as a text.
    TRY(freeNearBlock(holder, offset));
    for (const uint16_t handle : {parts.characters, parts.runs})
        if (handle != noNearHandle)
            (void)ObjFreeNearHandle(holder, handle);
    // Nothing is kept, so every hotword these runs name goes too.
    releaseRuns(holder, gone, {});
    return {};
}

}
