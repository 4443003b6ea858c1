// The run array of a text: reading it, and cutting and joining its runs.
//
// Between calls:
// - Runs start in ascending order, and each counts one use of its font.
// - An array has at least one run.

#include "base/text/inner/blocks.h"

#include "base/model/blocks.h"
#include "base/model/resources.h"
#include "platform/symbolfont.h"
#include "platform/text.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

// Such a run says nothing that a text without an array doesn't say as well.
bool isPlain(const TextRun& run)
{
    return run.font == defaultFont && !run.hotword && !run.specialKind && !run.hasColor && !run.isGraphic;
}

// A graphic or special run stays separate even from one just like it. Colours are compared as
// formatOf gives them, so a run without a colour doesn't join one that stores the record's colour.
bool canJoin(const TextRun& a, const TextRun& b)
{
    return a.font == b.font && a.hotword == b.hotword && formatOf(a).color == formatOf(b).color && !a.isGraphic
        && !b.isGraphic && !a.specialKind && !b.specialKind;
}

}

// Needs an array to be there. It is looked up anew on each call, because a reallocation may move
// the block and leave an older reference dangling.
TEXTRUNS& StoredText::headOf(const TEXTBLOCK& block) const
{
    return *static_cast<TEXTRUNS*>(ObjNearHandleToOP(holder_, block.runs));
}

Result<std::span<TextRun>> runsOf(const TEXTBLOCK* block)
{
    // Having no array is no failure: the text is then unformatted and the span empty.
    if (!block || block->runs == noNearHandle)
        return std::span<TextRun>();
    TRY_SET(TEXTRUNS* const head, storedByHandle<TEXTRUNS>(block, block->runs));
    return storedBehind<TextRun>(head, head->count);
}

// A stored font of 0 reads as defaultFont, and a colour loses its top byte, so equal formats
// compare equal.
RunFormat formatOf(const TextRun& run)
{
    RunFormat format;
    format.font = run.font ? run.font.get() : defaultFont;
    format.hotword = run.hotword;
    format.specialKind = run.specialKind;
    if (run.isGraphic)
        format.graphic = LOWORD(run.colorOrGraphic);
    else if (run.hasColor)
        format.color = run.colorOrGraphic & 0xFFFFFF;
    return format;
}

// The graphic and the colour share one field, so a graphic wins over both colour and special kind.
// The font use isn't counted here; whoever stores the run has to call holdFont.
TextRun makeRun(int start, const RunFormat& format)
{
    TextRun run{};
    run.start = uint16_t(start);
    run.font = format.font;
    run.hotword = format.hotword;
    run.isGraphic = format.graphic != 0;
    run.specialKind = run.isGraphic ? 0 : format.specialKind;
    run.hasColor = format.color && !run.isGraphic;
    run.colorOrGraphic = run.isGraphic ? format.graphic : format.color.value_or(0);
    return run;
}

HotwordRecord* hotwordAt(OP holder, uint16_t offset)
{
    const auto hotword = storedNear<HotwordRecord>(holder, offset);
    // The class is checked too, so an offset that names some other object gives null instead of a
    // wrong record.
    return hotword && (classOf(*hotword) == ObjectClass::Hotword || classOf(*hotword) == ObjectClass::RecordHotword)
        ? *hotword
        : nullptr;
}

// Skips the same ids as releaseFont. The two must agree, or the counts drift.
void holdFont(FontId font)
{
    if (font > defaultFont)
        BookFontIncRef(font);
}

void releaseFont(FontId font)
{
    if (font > defaultFont)
        BookFontRelease(font);
}

Status StoredText::checkEditable() const
{
    const TEXTBLOCK* const block = textBlock();
    TRY_SET(const std::span<char> characters, charactersOf(block));
    TRY_SET(const std::span<TextRun> runs, runsOf(block));
    // Equal starts count as out of order too, so a sound array has no empty run except perhaps the
    // last.
    const auto outOfOrder = [](const TextRun& a, const TextRun& b) { return a.start >= b.start; };
    // The last run may start right at the end of the text, but not behind it.
    const bool sound = runs.empty()
        || (std::ranges::adjacent_find(runs, outOfOrder) == runs.end() && runs.back().start <= characters.size());
    return sound ? Status::Ok : Status::Damaged;
}

// A damaged array reads as none, so display goes on without formats. What edits the text asks
// checkEditable first, which does report the damage.
std::span<TextRun> StoredText::runs() const
{
    const auto runs = runsOf(textBlock());
    return runs ? *runs : std::span<TextRun>();
}

// A text without an array, even an empty one, counts as one run.
int StoredText::runCount() const { return std::max(int(runs().size()), 1); }

int StoredText::runStart(int run) const
{
    const std::span<TextRun> runs = this->runs();
    const int length = textLength();
    // Every index is allowed: below 1 gives 0, and past the last run gives the length, on which
    // runEnd relies for the last run.
    return run <= 0 ? 0 : size_t(run) < runs.size() ? std::min<int>(runs[run].start, length) : length;
}

// The maximum keeps a run from ending before it starts, should the stored starts be out of order.
int StoredText::runEnd(int run) const { return std::max(runStart(run), runStart(run + 1)); }

RunFormat StoredText::runFormat(int run) const
{
    const std::span<TextRun> runs = this->runs();
    // As a size_t, -1 becomes larger than any count, so the places that findRun leaves out get the
    // default format.
    return size_t(run) < runs.size() ? formatOf(runs[run]) : RunFormat();
}

COLORREF StoredText::runColor(int run) const { return runFormat(run).color.value_or(record_->stroke()); }

bool StoredText::isRunInSymbol(int run) const
{
    return lstrcmpi(getFontDesc(runFormat(run).font).face(), symbolFace) == 0;
}

HotwordRecord* StoredText::runHotword(int run) const { return hotwordAt(holder_, runFormat(run).hotword); }

RESSLOT* StoredText::runGraphic(int run) const
{
    const auto graphic = storedNear<RESSLOT>(holder_, runFormat(run).graphic);
    return graphic ? *graphic : nullptr;
}

// At a border the two places differ, inside a run they are the same. With runs at 0, 5 and 9 in 12
// characters, 5 gives 0 and 1, 6 gives 1 and 1, and 12 gives 2 and -1.
RunPlace StoredText::findRun(int position) const
{
    // Tested before the end, so position 0 of an empty text has run 0 after it.
    if (position <= 0)
        return {-1, 0};
    if (position >= textLength())
        return {runCount() - 1, -1};
    const std::span<TextRun> runs = this->runs();
    const auto behind = std::ranges::partition_point(runs, [&](const TextRun& run) { return run.start <= position; });
    // Without an array the search would give -1; the text's one implied run is 0.
    const int run = std::max(int(behind - runs.begin()) - 1, 0);
    return {run > 0 && runs[run].start == position ? run - 1 : run, run};
}

Status StoredText::ensureRunArray()
{
    TRY_SET(TEXTBLOCK* const block, newTextBlock());
    TRY_SET(const std::span<TextRun> runs, runsOf(block));
    if (!runs.empty())
        return Status::Ok;
    if (block->runs == noNearHandle) {
        TRY_SET(block->runs, newHandleBlock(holder_, runBlockSize(1)));
    } else {
        // The block exists but holds no runs, so it is only made large enough for one.
        TRY(ObjReallocNearHandle(holder_, block->runs, runBlockSize(1)));
    }
    headOf(*block) = {1, 1};
    // The default font isn't counted, so this run needs no holdFont.
    this->runs()[0] = makeRun(0, {});
    touch(holder_);
    return Status::Ok;
}

Status StoredText::openRuns(int count, int index)
{
    // In an empty text the run that ensureRunArray is about to make serves as the first one asked
    // for; the others open behind it.
    if (count > 0 && runs().empty() && text().empty()) {
        count--;
        index = 1;
    }
    TRY(ensureRunArray());
    const TEXTBLOCK& block = *textBlock();
    const int before = headOf(block).count, wanted = before + count;
    assert(count >= 0 && index >= 0 && index <= before);
    if (wanted > mostRuns)
        return Status::TooLarge;
    // The stored block can be smaller than its capacity says, so its real size is checked as well.
    if (wanted > headOf(block).capacity || storedBytesFrom(&headOf(block)) < runBlockSize(wanted)) {
        TRY(ObjReallocNearHandle(holder_, block.runs, runBlockSize(wanted)));
        headOf(block).capacity = uint16_t(wanted);
    }
    // Raised before the span is taken, so that the span reaches over the new places.
    headOf(block).count = uint16_t(wanted);
    const std::span<TextRun> rest = runs().subspan(size_t(index));
    std::shift_right(rest.begin(), rest.end(), count);
    // The new runs all start at 0, which breaks the ascending order until the caller has
    // overwritten them.
    std::ranges::fill(rest.first(size_t(count)), makeRun(0, {}));
    touch(holder_);
    return Status::Ok;
}

// Only closes the gap. What the runs held must be released or copied by the caller before.
void StoredText::closeRuns(int count, int index)
{
    const std::span<TextRun> runs = this->runs();
    if (count <= 0 || size_t(index) >= runs.size())
        return;
    count = std::min(count, int(runs.size()) - index);
    std::shift_left(runs.begin() + index, runs.end(), count);
    TEXTBLOCK& block = *textBlock();
    // An array never stays without runs: taking out the last one frees it and clears the handle.
    if ((headOf(block).count -= count) == 0)
        (void)ObjFreeNearHandle(holder_, std::exchange(block.runs, noNearHandle).get());
    touch(holder_);
}

void StoredText::shiftRunStarts(int firstRun, int delta)
{
    const std::span<TextRun> runs = this->runs();
    for (size_t i = size_t(firstRun); i < runs.size(); i++)
        runs[i].start += delta;
}

// Gives the index of the run that starts at the position, cutting one if needed.
Result<int> StoredText::splitRunAt(int position)
{
    TRY(checkEditable());
    if (text().empty())
        return 0;
    TRY(ensureRunArray());
    const auto [before, after] = findRun(position);
    // A border needs no cut. At the end of the text the result is one past the last run, to serve
    // as the end of a range, unless that run is itself empty and starts there.
    if (before != after)
        return after >= 0 ? after : runStart(before) == textLength() ? before : before + 1;

    RunFormat format = runFormat(before);
    // Both halves may name the same hotword, but a graphic belongs to one run only and stays with
    // the first.
    format.graphic = 0;
    TRY(openRuns(1, before + 1));
    runs()[before + 1] = makeRun(position, format);
    holdFont(format.font);
    return before + 1;
}

Result<std::span<TextRun>> StoredText::splitRunsForRange(int from, int to)
{
    if (std::max(from, 0) >= std::min(to, textLength()))
        return std::span<TextRun>();
    // An end inside a line break moves outwards: in "a\r\nb" the range 2 to 3 becomes 1 to 3, and
    // 0 to 2 becomes 0 to 3.
    TRY_SET(const int first, splitRunAt(from - splitsLineBreak(text(), from)));
    // The second cut lies behind the first, so the index found there stays right.
    TRY_SET(const int behind, splitRunAt(to + splitsLineBreak(text(), to)));
    // Done even if nothing was cut, since callers write through the span. It holds only until the
    // array changes again.
    touch(holder_);
    return runs().subspan(size_t(first), size_t(behind - first));
}

// Packs the array in place, comparing each run with the last one kept, so a row of equal runs ends
// up as one.
void StoredText::mergeRuns()
{
    const std::span<TextRun> runs = this->runs();
    size_t kept = 0;
    for (const TextRun& run : runs) {
        if (kept > 0 && canJoin(runs[kept - 1], run))
            releaseFont(run.font);
        else
            runs[kept++] = run;
    }
    // A single plain run is the same as no array, so that is dropped too. It counts no font, so
    // nothing has to be released.
    if (kept == 1 && isPlain(runs[0]))
        kept = 0;
    closeRuns(int(runs.size() - kept), int(kept));
}

}
