// Reading and replacing parts of a text, and counting its chunks.

#include "base/text/inner/ranges.h"

#include "base/text/inner/blocks.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/selection.h"
#include "base/value/chunks.h"
#include "base/value/value.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

// Asked after a deletion, when the last run of a hotword may have gone.
bool namesHotword(const StoredText& text, uint16_t hotword)
{
    return std::ranges::any_of(text.runs(), [&](const TextRun& run) { return run.hotword == hotword; });
}

// In a text that is full, a byte has to go before one can come.
Status replaceInFullText(StoredText& text, TextRange range, std::string_view bytes, RunFormat format)
{
    // The byte deleted next may be the last one that uses this font. Holding it keeps the font
    // alive until the new text has it.
    holdFont(format.font);
    const AtExit giveBack([font = format.font] { releaseFont(font); });
    // The range has at least one byte here, since the caller comes only with bytes that aren't
    // more than the range holds.
    TRY(text.deleteRange(range.to - 1, range.to));
    // If the hotword went with that byte, its number must not be given to new text.
    if (!namesHotword(text, format.hotword))
        format.hotword = 0;
    // The text is now one byte short of full, so this call can't come back here.
    return replaceFormatted(text, {range.from, range.to - 1}, bytes, format);
}

// Copies just the aspects that are marked as given, so one call can change the size of text in
// several faces and leave those faces alone.
void takeFormat(FDESC& font, const RangeFormat& format)
{
    constexpr uint8_t styles = FDESC::Emphasis | FDESC::ScriptPosition;
    const auto takeStyle = [&](uint8_t bits) { font.style = (font.style & ~bits) | (format.font.style & bits); };
    if (format.given & RangeFormat::Face) {
        font.setFace(format.font.face());
        font.charset = format.font.charset;
        font.pitchAndFamily = format.font.pitchAndFamily;
        // Whether a font is scalable is a matter of its face, so this bit travels with the face
        // and not with the style.
        takeStyle(FDESC::Scalable);
    }
    if (format.given & RangeFormat::Size)
        font.size = format.font.size;
    if (format.given & RangeFormat::Style)
        takeStyle(styles);
}

}

TextRange unpackRange(uint32_t packed, TextRange within)
{
    // Start and length are both cut to the bounds. Start 5 and length 100 within 10 to 50 give 15
    // to 50, and a start beyond the end gives an empty range there.
    const int from = std::min(within.from + LOWORD(packed), within.to);
    return {from, std::min(from + HIWORD(packed), within.to)};
}

std::string_view textOf(const StoredText& text, TextRange range)
{
    // The check comes first because substr throws for a start beyond the end.
    return range.from < text.textLength() ? text.text().substr(size_t(range.from), size_t(range.length())) : "";
}

Result<VALUE> textValue(const StoredText& text, ENVPACKET* packet, TextRange range)
{
    VALUE value;
    return newString(packet, &value, textOf(text, range)) ? Result(value) : Status::NoMemory;
}

RunFormat formatForRange(const StoredText& text, TextRange range)
{
    const RunPlace place = text.findRun(range.from);
    // Text put in at a bare position continues the run before it. At the very start there is none,
    // and the run that follows is used.
    const int run = range.isEmpty() && place.before >= 0 ? place.before : place.run();
    RunFormat format = text.textLength() ? text.runFormat(run) : RunFormat();
    // A bare position belongs to a hotword only if that lies around it, so text added at its edge
    // doesn't join it by taking over the run's format.
    if (range.isEmpty())
        format.hotword = hotwordAround(text, range);
    // New text must not share the graphic record of the run it takes its format from.
    format.graphic = 0;
    format.specialKind = 0;
    return format;
}

// What the text grows by comes first: only that can lack room, and it keeps the font and the hotword alive
// while the range goes. The rest then joins its run, in the room that the range has left.
Status replaceFormatted(StoredText& text, TextRange range, std::string_view bytes, const RunFormat& format)
{
    if (bytes.empty())
        return text.deleteRange(range.from, range.to);
    const ptrdiff_t growth = std::ssize(bytes) - range.length();
    if (growth <= 0 && text.textLength() == longestText)
        return replaceInFullText(text, range, bytes, format);

    // At least one byte goes first, even if the text shrinks. Putting 8 bytes in place of 5
    // inserts 3, deletes the 5 behind them, and then adds the other 5. The upper bound keeps a
    // huge growth within int while it still fails the length check.
    const int lead = int(std::clamp<ptrdiff_t>(growth, 1, longestText + 1));
    const Status inserted = text.textLength() + lead > longestText
        ? Status::TextTooLong
        : text.insertFormatted(bytes.substr(0, size_t(lead)), range.from, format);
    if (inserted != Status::Ok) {
        // A graphic in the format is handed over with the call. As no run took it, its record is
        // freed here.
        if (format.graphic)
            wwFreeInlineGraphic(text.holder(), format.graphic);
        return inserted;
    }
    // The old range has moved up by what was put in before it.
    TRY(text.deleteRange(range.from + lead, range.to + lead));
    return lead < std::ssize(bytes) ? text.insertFormatted(bytes.substr(size_t(lead)), range.from + lead, format)
                                    : Status::Ok;
}

Status replaceRange(StoredText& text, TextRange range, std::string_view bytes, uint16_t hotword)
{
    RunFormat format = formatForRange(text, range);
    // Replacing the whole text drops its hotword unless a new one is given. Elsewhere 0 means to
    // keep the one of the place.
    if (hotword || range.length() == text.textLength())
        format.hotword = hotword;
    const AtExit stale([&] { text.markLayoutStale(); });
    return replaceFormatted(text, range, bytes, format);
}

Status setRangeFormat(StoredText& text, TextRange range, const RangeFormat& format)
{
    if (range.isEmpty())
        return Status::Ok;
    const Status changed = changeRangeFonts(text, range.from, range.to, [&](FDESC& font) { takeFormat(font, format); });
    // Also done after a failure, as some runs may have changed by then.
    text.mergeRuns();
    text.markLayoutStale();
    return changed;
}

int chunkCount(const StoredText& text, uint16_t kind, TextRange range) { return chunkCount(kind, textOf(text, range)); }

// Searches inside the part that chunk describes, which is itself counted from the start of within,
// and writes the find back into chunk. Searches can thus be nested.
bool chunkFind(const StoredText& text, uint32_t wanted, FoundChunk& chunk, TextRange within)
{
    const uint16_t kind = chunk.reserved;
    const TextRange range = unpackRange(MAKELONG(chunk.start, chunk.length), within);
    const bool found = CdbCHUNKfind(kind, LOWORD(wanted), HIWORD(wanted), textOf(text, range).data(),
                                    uint16_t(range.length()), &chunk);
    // The kind comes in through this field and is put back for the next search.
    chunk.reserved = kind;
    // The find is counted from the start of the searched part. If that starts 100 into within, a
    // find at 5 becomes 105.
    chunk.start += uint16_t(range.from - within.from);
    return found;
}

Status chunkRemove(StoredText& text, uint16_t kind, TextRange range)
{
    if (text.textLength() == 0)
        return Status::Ok;
    // The range to delete is worked out from the whole text and comes back packed, and it is cut
    // to the text before use.
    const TextRange removed = unpackRange(text,
                                          CdbCHUNKremove(kind, text.text().data(), uint16_t(text.textLength()),
                                                         uint16_t(range.from), uint16_t(range.length())));
    const AtExit stale([&] { text.markLayoutStale(); });
    return text.deleteRange(removed.from, removed.to);
}

}
