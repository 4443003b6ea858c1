// Reading and replacing parts of the current text, and counting its chunks.

#include "base/text/inner/ranges.h"

#include "base/text/inner/formats.h"
#include "base/text/inner/lines.h"
#include "base/text/selection.h"
#include "base/value/chunks.h"
#include "base/value/value.h"
#include "common/guards.h"

#include <algorithm>

namespace text {

namespace {

bool namesHotword(uint16_t hotword)
{
    return std::ranges::any_of(wwRuns(), [&](const TextRun& run) { return run.hotword == hotword; });
}

// In a text that is full, a byte has to go before one can come.
Status replaceInFullText(TextRange range, std::string_view bytes, RunFormat format)
{
    if (format.font != defaultFont)
        BookFontIncRef(format.font);
    const AtExit giveBack([font = format.font] {
        if (font != defaultFont)
            BookFontRelease(font);
    });
    TRY(wwDeleteRange(range.to - 1, range.to));
    if (!namesHotword(format.hotword))
        format.hotword = 0;
    return wwReplaceFormatted({range.from, range.to - 1}, bytes, format);
}

void takeFormat(FDESC& font, const RANGEFORMAT& format)
{
    constexpr uint8_t styles = FDESC::Emphasis | FDESC::ScriptPosition;
    const auto takeStyle = [&](uint8_t bits) { font.style = (font.style & ~bits) | (format.font.style & bits); };
    if (format.given & RANGEFORMAT::Face) {
        font.setFace(format.font.face());
        font.charset = format.font.charset;
        font.pitchAndFamily = format.font.pitchAndFamily;
        takeStyle(FDESC::Scalable);
    }
    if (format.given & RANGEFORMAT::Size)
        font.size = format.font.size;
    if (format.given & RANGEFORMAT::Style)
        takeStyle(styles);
}

}

TextRange wwUnpackRange(uint32_t packed, TextRange within)
{
    const int from = std::min(within.from + LOWORD(packed), within.to);
    return {from, std::min(from + HIWORD(packed), within.to)};
}

std::string_view wwTextOf(TextRange range)
{
    return range.from < wwTextLength() ? wwText().substr(size_t(range.from), size_t(range.length())) : "";
}

Result<VALUE> wwTextValue(ENVPACKET* packet, TextRange range)
{
    VALUE value;
    return newString(packet, &value, wwTextOf(range)) ? Result(value) : Status::NoMemory;
}

RunFormat wwFormatForRange(TextRange range)
{
    const RunPlace place = wwFindRun(range.from);
    const int run = range.isEmpty() && place.before >= 0 ? place.before : place.run();
    RunFormat format = wwTextLength() ? wwRunFormat(run) : RunFormat();
    format.graphic = 0;
    format.specialKind = 0;
    return format;
}

// What the text grows by comes first: only that can lack room, and it keeps the font and the hotword alive
// while the range goes. The rest then joins its run, in the room that the range has left.
Status wwReplaceFormatted(TextRange range, std::string_view bytes, const RunFormat& format)
{
    if (bytes.empty())
        return wwDeleteRange(range.from, range.to);
    const ptrdiff_t growth = std::ssize(bytes) - range.length();
    if (growth <= 0 && wwTextLength() == longestText)
        return replaceInFullText(range, bytes, format);

    const int lead = int(std::clamp<ptrdiff_t>(growth, 1, longestText + 1));
    const Status inserted = wwTextLength() + lead > longestText
        ? Status::TextTooLong
        : wwInsertFormatted(bytes.substr(0, size_t(lead)), range.from, format);
    if (inserted != Status::Ok) {
        if (format.graphic)
            wwFreeInlineGraphic(wwHolder(), format.graphic);
        return inserted;
    }
    TRY(wwDeleteRange(range.from + lead, range.to + lead));
    return lead < std::ssize(bytes) ? wwInsertFormatted(bytes.substr(size_t(lead)), range.from + lead, format)
                                    : Status::Ok;
}

Status wwReplaceRange(TextRange range, std::string_view bytes)
{
    RunFormat format = wwFormatForRange(range);
    if (range.length() == wwTextLength())
        format.hotword = 0;
    const AtExit stale(wwMarkLayoutStale);
    return wwReplaceFormatted(range, bytes, format);
}

Status wwSetRangeFormat(TextRange range, const RANGEFORMAT& format)
{
    if (range.isEmpty())
        return Status::Ok;
    const Status changed = wwChangeRangeFonts(range.from, range.to, [&](FDESC& font) { takeFormat(font, format); });
    wwMergeRuns();
    wwMarkLayoutStale();
    return changed;
}

int wwChunkCount(uint16_t kind, TextRange range)
{
    CHUNKLAST last;
    CdbCHUNKlast(kind, wwTextOf(range).data(), uint16_t(range.length()), &last);
    return last.count;
}

bool wwChunkFind(uint32_t wanted, CHUNKFOUND& chunk, TextRange within)
{
    const uint16_t kind = chunk.reserved;
    const TextRange range = wwUnpackRange(MAKELONG(chunk.start, chunk.length), within);
    const bool found =
        CdbCHUNKfind(kind, LOWORD(wanted), HIWORD(wanted), wwTextOf(range).data(), uint16_t(range.length()), &chunk);
    chunk.reserved = kind;
    chunk.start += uint16_t(range.from - within.from);
    return found;
}

Status wwChunkRemove(uint16_t kind, TextRange range)
{
    if (wwTextLength() == 0)
        return Status::Ok;
    const TextRange removed = wwUnpackRange(CdbCHUNKremove(kind, wwText().data(), uint16_t(wwTextLength()),
                                                           uint16_t(range.from), uint16_t(range.length())));
    const AtExit stale(wwMarkLayoutStale);
    return wwDeleteRange(removed.from, removed.to);
}

}
