// Runs in a transfer stream: their number, then each as it is stored, followed by its
// graphic, by its font the first time that occurs, and by its hotword unless the run before had it.
//
// A stream may come from another program: nothing in it is believed.

#include "base/text/inner/runstream.h"

#include "base/model/transfer.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"

#include <map>
#include <set>

namespace base {
namespace {

// Carries the runs of a stretch of text to and from a transfer stream. The writer describes each
// run relative to the start of the stretch and remembers which fonts and which last hotword it has
// sent; RunReader keeps the same memory, so both must take their steps in the same order. The
// characters must stand in the text before their runs are read, since the runs are checked against
// them. Only when all runs are good does the reader hand them to the text.
constexpr uint32_t fontBytes = storedSize<FDESC>();

Status writeRaw(XFERSTREAM* stream, const void* bytes, uint32_t count)
{
    if (!XferReserve(stream, count))
        return Status::NoMemory;
    XferPut(stream, bytes, count);
    return Status::Ok;
}

Status writeGraphic(const StoredText& text, XFERSTREAM* stream, const RESSLOT* graphic)
{
    if (!graphic)
        return Status::Damaged;
    const RESSLOT slot = *graphic;
    if (!XferWriteBlock(stream, &slot, sizeof slot))
        return Status::NoMemory;
    if (slot.storedId == 0)
        return Status::Damaged;
    RESREF resource;
    ResMgrMakeRef(fileOfRecord(text.holder()), slot.type, slot.storedId, &resource);
    return XferWriteResource(stream, &resource).status();
}

Result<uint16_t> readGraphic(const StoredText& text, XFERSTREAM* stream)
{
    RESSLOT slot;
    TRY_SET(const uint32_t size, XferReadLong(stream));
    if (size != sizeof slot || !XferRead(stream, &slot, sizeof slot) || slot.storedId == 0
        || slot.type > ResourceType::Icon)
        return Status::EndOfStream;
    TRY_SET(const RESREF resource, XferReadResource(stream, slot.type, slot.storedId));
    // The result waits in a variable, because the reference to the resource must be given back
    // whether or not the graphic could be made.
    const Result<uint16_t> graphic = wwNewInlineGraphic(text.holder(), resource);
    (void)ask(ResMgrReleaseRef, fileOfRecord(text.holder()), resource.type, uint16_t(resource.id + 1), 0);
    return graphic;
}

// Makes runs for characters that stand in the text already. What they hold goes with it, unless they are taken.
class RunReader {
public:
    RunReader(StoredText& text, XFERSTREAM* stream, int position, int count, HotwordIds ids,
              std::span<const TextRun> spare, uint16_t surrounding)
        : text_(text),
          stream_(stream),
          position_(position),
          count_(count),
          ids_(ids),
          spare_(spare),
          surrounding_(surrounding)
    {
    }
    ~RunReader()
    {
        // Empty here means that the text has taken the runs, or that none were read.
        if (runs_.empty())
            return;
        // What the spare runs or the text's own runs also hold must survive the release.
        std::vector<TextRun> kept(spare_.begin(), spare_.end());
        std::ranges::copy(text_.runs(), std::back_inserter(kept));
        releaseRuns(text_.holder(), runs_, kept);
    }

    Status read()
    {
        TRY_SET(const int number, XferReadWord(stream_));
        // Each run covers at least one character, so there cannot be more runs than characters.
        if (number > count_)
            return Status::EndOfStream;
        for (int i = 0; i < number; i++)
            TRY(readRun());
        // A stream with no runs gives one plain run over the whole stretch, in the surrounding
        // hotword if there is one.
        if (runs_.empty())
            runs_.push_back(makeRun(position_, {.hotword = surrounding_, .color = {}}));
        // Each run is checked when the next one arrives; the last has only the end of the stretch
        // to be checked against.
        return endsWell(count_) ? Status::Ok : Status::EndOfStream;
    }

    Status giveToText()
    {
        // The list is cleared only after success. If inserting fails, the destructor still finds
        // the runs and releases what they hold.
        TRY(text_.insertRuns(runs_, position_, count_));
        runs_.clear();
        return Status::Ok;
    }

private:
    bool endsWell(int end) const
    {
        // The end counts from the start of the stretch, but the run's start from that of the text.
        // With position 10, a last run at 12 and an end of 5, the length is 10 + 5 - 12 = 3: good
        // for characters, too long for a graphic.
        const int length = position_ + end - runs_.back().start;
        return runs_.back().isGraphic ? length == 1 : length > 0;
    }

    Status readRun()
    {
        TextRun stored;
        // The first run must start at 0, and each later one must leave the run before it a proper
        // length, which also keeps the starts ascending. A graphic must stand on a graphic
        // character.
        if (!XferRead(stream_, &stored, sizeof stored) || stored.start >= count_
            || (runs_.empty() ? stored.start != 0 : !endsWell(stored.start))
            || (stored.isGraphic && text_.textCharAt(position_ + stored.start) != graphicCharacter))
            return Status::EndOfStream;

        // Only colour and special kind are taken over as stored. Graphic, font and hotword are
        // numbers of the stream and stay unset until they are translated.
        RunFormat format{.color = formatOf(stored).color, .specialKind = stored.specialKind};
        runs_.emplace_back();
        // Runs on failure too: the last entry then records whatever was obtained before the error,
        // so that the destructor can release it.
        const AtExit keep([&] { runs_.back() = makeRun(position_ + stored.start, format); });
        if (stored.isGraphic) {
            TRY_SET(format.graphic, readGraphic(text_, stream_));
        }
        TRY_SET(format.font, fontFor(formatOf(stored).font));
        TRY_SET(format.hotword, hotwordFor(stored.hotword));
        return Status::Ok;
    }

    Result<FontId> fontFor(FontId stored)
    {
        if (stored == defaultFont)
            return defaultFont;
        if (const auto known = fonts_.find(stored); known != fonts_.end()) {
            // Every run holds its font for itself, so a font met again needs one more hold.
            holdFont(known->second);
            return known->second;
        }
        std::byte bytes[fontBytes];
        if (!XferRead(stream_, bytes, fontBytes))
            return Status::EndOfStream;
        TRY_SET(FDESC description, readRecord<FDESC>(bytes));
        description.setFace(description.face());
        TRY_SET(const FontId font, ask(BookFontAddRef, &description));
        return fonts_[stored] = font;
    }

    // One that others have cut in two stands in the stream twice.
    Result<uint16_t> hotwordFor(uint16_t stored)
    {
        // A record follows only where the hotword changes to one other than 0. For runs with 7, 7,
        // 0, 7 it follows the first and the fourth.
        if (std::exchange(lastHotword_, stored) != stored && stored != 0) {
            const bool known = surrounding_ || hotwords_.contains(stored);
            // A second copy, or any hotword inside a surrounding one, must still be read to get
            // past its bytes. It is then freed at once, and does not use the ids asked for.
            TRY_SET(const uint16_t hotword, readHotword(text_, stream_, known ? HotwordIds::New : ids_, spare_));
            if (known)
                freeHotword(hotwordAt(text_.holder(), hotword));
            else
                hotwords_[stored] = hotword;
        }
        return surrounding_ ? surrounding_ : stored ? hotwords_[stored] : uint16_t(0);
    }

    StoredText& text_;
    XFERSTREAM* stream_;
    int position_, count_;
    HotwordIds ids_;
    // Only a view: the runs behind it must outlive this reader.
    std::span<const TextRun> spare_;
    uint16_t surrounding_;
    std::vector<TextRun> runs_;
    // From the numbers in the stream to those valid here.
    std::map<uint16_t, uint16_t> fonts_, hotwords_;
    uint16_t lastHotword_ = 0;
};

}

Status XferWriteItemTable(const StoredText& text, XFERSTREAM* stream, int from, int to)
{
    TRY(text.checkEditable());
    const int first = text.findRun(from).run();
    // One past the run of the last character; an empty range gives no runs.
    const int behind = from < to ? text.findRun(to - 1).run() + 1 : first;
    if (!XferWriteWord(stream, uint16_t(behind - first)))
        return Status::NoMemory;

    std::set<FontId> fonts{defaultFont};
    uint16_t lastHotword = 0;
    for (int i = first; i < behind; i++) {
        RunFormat format = text.runFormat(i);
        HotwordRecord* const hotword = text.runHotword(i);
        // A run whose hotword cannot be found is written as having none, so the reader expects no
        // record.
        format.hotword = hotword ? format.hotword : 0;
        // The first run may begin before the range. With from at 8, runs at 5 and 12 are written
        // with starts 0 and 4.
        const TextRun run = makeRun(std::max(text.runStart(i) - from, 0), format);
        TRY(writeRaw(stream, &run, sizeof run));
        if (format.graphic)
            TRY(writeGraphic(text, stream, text.runGraphic(i)));
        if (fonts.insert(format.font).second) {
            FDESC description;
            BookFontGetDesc(format.font, &description);
            TRY(writeRaw(stream, writeRecord(description).data(), fontBytes));
        }
        if (std::exchange(lastHotword, format.hotword) != format.hotword && hotword)
            TRY(writeHotword(stream, *hotword));
    }
    return Status::Ok;
}

Status readRuns(StoredText& text, XFERSTREAM* stream, int position, int count, HotwordIds ids,
                std::span<const TextRun> spare, uint16_t surrounding)
{
    // An empty stretch still has its number of runs in the stream, which must be read past.
    if (count <= 0)
        return XferReadWord(stream).status();
    RunReader reader(text, stream, position, count, ids, spare, surrounding);
    // Reading comes before any cut in the text's own runs, so a bad stream leaves those as they
    // were.
    TRY(reader.read());
    // The runs are still those of the text without the new characters.
    if (position > 0 && position + count < text.textLength())
        TRY(text.splitRunAt(position));
    return reader.giveToText();
}

Status XferReadItemTable(StoredText& text, XFERSTREAM* stream, int position, int count, uint16_t surrounding)
{
    TRY(readRuns(text, stream, position, count, HotwordIds::New, {}, surrounding));
    settleHotwords(text, *stream);
    return Status::Ok;
}

}
