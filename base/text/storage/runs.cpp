// The run array of the current text: reading it, and cutting and joining its runs.
//
// Between calls:
// - Runs start in ascending order, and each counts one use of its font.
// - An array has at least one run.

#include "base/text/inner/blocks.h"

#include "base/display/resources.h"

#include <algorithm>
#include <cstring>

namespace text {

namespace {

TEXTRUNS& headOf(const TEXTBLOCK& block) { return *static_cast<TEXTRUNS*>(ObjNearHandleToOP(wwHolder(), block.runs)); }

bool isPlain(const TextRun& run)
{
    return run.font == defaultFont && !run.hotword && !run.specialKind && !run.hasColor && !run.isGraphic;
}

bool canJoin(const TextRun& a, const TextRun& b)
{
    return a.font == b.font && a.hotword == b.hotword && formatOf(a).color == formatOf(b).color && !a.isGraphic
        && !b.isGraphic && !a.specialKind && !b.specialKind;
}

}

Result<std::span<TextRun>> runsOf(const TEXTBLOCK* block)
{
    if (!block || block->runs == noNearHandle)
        return std::span<TextRun>();
    TRY_SET(TEXTRUNS* const head, storedByHandle<TEXTRUNS>(block, block->runs));
    return storedBehind<TextRun>(head, head->count);
}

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
    return hotword && (classOf(*hotword) == ObjectClass::Hotword || classOf(*hotword) == ObjectClass::RecordHotword)
        ? *hotword
        : nullptr;
}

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

Status checkEditable()
{
    const TEXTBLOCK* const block = wwTextBlock();
    TRY_SET(const std::span<char> characters, charactersOf(block));
    TRY_SET(const std::span<TextRun> runs, runsOf(block));
    const auto outOfOrder = [](const TextRun& a, const TextRun& b) { return a.start >= b.start; };
    const bool sound = runs.empty()
        || (std::ranges::adjacent_find(runs, outOfOrder) == runs.end() && runs.back().start <= characters.size());
    return sound ? Status::Ok : Status::Damaged;
}

std::span<TextRun> wwRuns()
{
    const auto runs = runsOf(wwTextBlock());
    return runs ? *runs : std::span<TextRun>();
}

int wwRunCount() { return std::max(int(wwRuns().size()), 1); }

int wwRunStart(int run)
{
    const std::span<TextRun> runs = wwRuns();
    const int length = wwTextLength();
    return run <= 0 ? 0 : size_t(run) < runs.size() ? std::min<int>(runs[run].start, length) : length;
}

int wwRunEnd(int run) { return std::max(wwRunStart(run), wwRunStart(run + 1)); }

RunFormat wwRunFormat(int run)
{
    const std::span<TextRun> runs = wwRuns();
    return size_t(run) < runs.size() ? formatOf(runs[run]) : RunFormat();
}

COLORREF wwRunColor(int run) { return wwRunFormat(run).color.value_or(wwField().stroke()); }

HotwordRecord* wwRunHotword(int run) { return hotwordAt(wwHolder(), wwRunFormat(run).hotword); }

RESSLOT* wwRunGraphic(int run)
{
    const auto graphic = storedNear<RESSLOT>(wwHolder(), wwRunFormat(run).graphic);
    return graphic ? *graphic : nullptr;
}

RunPlace wwFindRun(int position)
{
    if (position <= 0)
        return {-1, 0};
    if (position >= wwTextLength())
        return {wwRunCount() - 1, -1};
    const std::span<TextRun> runs = wwRuns();
    const auto behind = std::ranges::partition_point(runs, [&](const TextRun& run) { return run.start <= position; });
    const int run = std::max(int(behind - runs.begin()) - 1, 0);
    return {run > 0 && runs[run].start == position ? run - 1 : run, run};
}

Status wwEnsureRunArray()
{
    TRY_SET(TEXTBLOCK* const block, wwNewTextBlock());
    TRY_SET(const std::span<TextRun> runs, runsOf(block));
    if (!runs.empty())
        return Status::Ok;
    if (block->runs == noNearHandle) {
        TRY_SET(block->runs, ask(ObjNewNearHandle, wwHolder(), plainBlock, runBlockSize(1)));
    } else {
        TRY(ask(ObjReallocNearHandle, wwHolder(), block->runs, runBlockSize(1)));
    }
    headOf(*block) = {1, 1};
    wwRuns()[0] = makeRun(0, {});
    touch(wwHolder());
    return Status::Ok;
}

Status wwOpenRuns(int count, int index)
{
    if (count > 0 && wwRuns().empty() && wwText().empty()) {
        count--;
        index = 1;
    }
    TRY(wwEnsureRunArray());
    const TEXTBLOCK& block = *wwTextBlock();
    const int before = headOf(block).count, wanted = before + count;
    assert(count >= 0 && index >= 0 && index <= before);
    if (wanted > mostRuns)
        return Status::TooLarge;
    if (wanted > headOf(block).capacity || storedBytesFrom(&headOf(block)) < runBlockSize(wanted)) {
        TRY(ask(ObjReallocNearHandle, wwHolder(), block.runs, runBlockSize(wanted)));
        headOf(block).capacity = uint16_t(wanted);
    }
    headOf(block).count = uint16_t(wanted);
    const std::span<TextRun> rest = wwRuns().subspan(size_t(index));
    std::shift_right(rest.begin(), rest.end(), count);
    std::ranges::fill(rest.first(size_t(count)), makeRun(0, {}));
    touch(wwHolder());
    return Status::Ok;
}

void wwCloseRuns(int count, int index)
{
    const std::span<TextRun> runs = wwRuns();
    if (count <= 0 || size_t(index) >= runs.size())
        return;
    count = std::min(count, int(runs.size()) - index);
    std::shift_left(runs.begin() + index, runs.end(), count);
    TEXTBLOCK& block = *wwTextBlock();
    if ((headOf(block).count -= count) == 0)
        (void)ask(ObjFreeNearHandle, wwHolder(), std::exchange(block.runs, noNearHandle).get());
    touch(wwHolder());
}

void wwShiftRunStarts(int firstRun, int delta)
{
    const std::span<TextRun> runs = wwRuns();
    for (size_t i = size_t(firstRun); i < runs.size(); i++)
        runs[i].start += delta;
}

Result<int> wwSplitRunAt(int position)
{
    TRY(checkEditable());
    if (wwText().empty())
        return 0;
    TRY(wwEnsureRunArray());
    const auto [before, after] = wwFindRun(position);
    if (before != after)
        return after >= 0 ? after : wwRunStart(before) == wwTextLength() ? before : before + 1;

    RunFormat format = wwRunFormat(before);
    format.graphic = 0;
    TRY(wwOpenRuns(1, before + 1));
    wwRuns()[before + 1] = makeRun(position, format);
    holdFont(format.font);
    return before + 1;
}

Result<std::span<TextRun>> wwSplitRunsForRange(int from, int to)
{
    if (std::max(from, 0) >= std::min(to, wwTextLength()))
        return std::span<TextRun>();
    TRY_SET(const int first, wwSplitRunAt(from));
    TRY_SET(const int behind, wwSplitRunAt(to));
    touch(wwHolder());
    return wwRuns().subspan(size_t(first), size_t(behind - first));
}

void wwMergeRuns()
{
    const std::span<TextRun> runs = wwRuns();
    size_t kept = 0;
    for (const TextRun& run : runs) {
        if (kept > 0 && canJoin(runs[kept - 1], run))
            releaseFont(run.font);
        else
            runs[kept++] = run;
    }
    if (kept == 1 && isPlain(runs[0]))
        kept = 0;
    wwCloseRuns(int(runs.size() - kept), int(kept));
}

Status wwSetRunGraphic(int run, const RESREF* resource)
{
    TRY(wwEnsureRunArray());
    if (size_t(run) >= wwRuns().size())
        return Status::OutOfRange;
    RunFormat format = wwRunFormat(run);
    const uint16_t before = std::exchange(format.graphic, 0);
    if (resource) {
        TRY_SET(format.graphic, wwNewInlineGraphic(wwHolder(), *resource));
    }
    wwRuns()[run] = makeRun(wwRunStart(run), format);
    touch(wwHolder());
    if (before)
        wwFreeInlineGraphic(wwHolder(), before);
    return Status::Ok;
}

}

bool wwHasRuns() { return !text::wwRuns().empty(); }

void wwRemapRunFonts(OP block, std::span<const FontMapping> map)
{
    const auto runs = text::runsOf(static_cast<TEXTBLOCK*>(block));
    for (TextRun& run : runs ? *runs : std::span<TextRun>())
        if (const auto found = std::ranges::find(map, run.font.get(), &FontMapping::source);
            found != map.end() && run.font != text::defaultFont)
            run.font = found->destination;
}
