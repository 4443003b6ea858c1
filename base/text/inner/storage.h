// The characters and runs of a text, where the book has them. Positions are bytes; ranges are
// [from, to) and are cut to the text.
//
// Views and spans are good until something in the holder's segment is allocated or
// freed, or the client is called. A text whose blocks are damaged reads as empty, and
// changing it answers Damaged. What changes the text touches its holder and leaves the
// lines alone: follow it with relayoutEdit (caret.h) or markLayoutStale.
#pragma once

#include "base/model/fonts.h"
#include "base/model/textrecords.h"
#include "base/text/textstreams.h"
#include "common/result.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace base {

struct RESREF;
struct RESSLOT;
struct TEXTSELSTATE;

class TextLines;    // lines.h
class CurrentText;  // caret.h

constexpr int longestText = 32000;
constexpr FontId defaultFont = 1;     // in a run: the record's
constexpr char graphicCharacter = 1;  // stands in the text for an inline graphic

// What a run gives its characters.
struct RunFormat {
    FontId font = defaultFont;
    uint16_t hotword = 0;  // near offset in the holder's segment
    std::optional<COLORREF> color;
    uint8_t specialKind = 0;
    uint16_t graphic = 0;  // near offset of its RESSLOT
};

// The runs on both sides of a position: the same one inside a run, -1 before and behind the text.
struct RunPlace {
    int before, after;

    // That of the character there, or the last one.
    int run() const { return after >= 0 ? after : before; }
};

// Whether a run that began there would part the two characters of a line break.
bool splitsLineBreak(std::string_view text, int position);

// The text of a field, a record field or a combo box, or the items of the latter.
class StoredText {
public:
    // A null record has no text.
    explicit StoredText(OP record, WhichText which = WhichText::Own);

    bool hasRecord() const { return record_; }
    FieldRecord& field() const { return *record_; }
    // The layer in whose segment the blocks lie. For a record field without a page it is the background, and
    // there is no text.
    OP holder() const { return holder_; }
    // The first line that shows. A record field has one on each page.
    int topLine() const;
    void storeTopLine(int line);

    // Caret and selection exist only in the field with the focus.
    bool isFocusField() const;
    // The current instance's.
    TEXTSELSTATE& selection() const;
    // caret << 16 | anchor; 0 without the focus.
    uint32_t getSelection() const;

    // Characters

    // Null when there is none.
    TEXTBLOCK* textBlock() const;
    // Makes an empty one when there is none. NoSuchLayer for a record field without a page.
    Result<TEXTBLOCK*> newTextBlock();

    std::string_view text() const;
    int textLength() const { return int(text().size()); }
    // 0 outside the text.
    uint8_t textCharAt(int position) const;
    // Whether the position lies between the two bytes of a character.
    bool isTrailByte(int position) const;

    // These two leave the runs alone. TextTooLong changes nothing.
    Status textInsert(std::string_view bytes, int position);
    void textDelete(int count, int position);

    // Runs. A text without any is one run in the record's font and colour.

    // The stored ones, to be changed in place: see ensureRunArray.
    std::span<TextRun> runs() const;
    // Whether parts of the text have formats of their own, as hotwords do.
    bool hasRuns() const { return !runs().empty(); }
    int runCount() const;
    int runStart(int run) const;
    int runEnd(int run) const;
    RunFormat runFormat(int run) const;
    // Its own, or the record's.
    COLORREF runColor(int run) const;
    bool isRunInSymbol(int run) const;  // the font
    // Null for a run that has none.
    HotwordRecord* runHotword(int run) const;
    RESSLOT* runGraphic(int run) const;
    RunPlace findRun(int position) const;
    // Of a run's font id: its index in the font cache, and its description.
    uint16_t fontSlot(FontId font) const;
    FDESC getFontDesc(FontId font) const;

    Status ensureRunArray();
    // Puts runs in front of the characters that have been inserted at a position, where one began already, and
    // shifts those behind. What they hold is the text's once this has succeeded.
    Status insertRuns(std::span<const TextRun> runs, int position, int count);

    // Answers the run that starts there now; at the end of the text, the number of runs.
    Result<int> splitRunAt(int position);
    // Answers the runs that cover just that range, and all of a line break that begins or ends in it.
    Result<std::span<TextRun>> splitRunsForRange(int from, int to);
    void mergeRuns();
    // Moves a run that begins between CR and LF behind both.
    void keepLineBreaksWhole();
    // Damaged unless the blocks are there, and the runs start in order and inside the text.
    Status checkEditable() const;

    // Characters with their runs: all, or after a failure nothing.

    // Counts a use of the font. A graphic belongs to the run afterwards.
    Status insertFormatted(std::string_view bytes, int position, const RunFormat& format);
    // In either order. Frees the graphics in it, and the hotwords of which nothing is left.
    Status deleteRange(int from, int to);

    void markLayoutStale();

protected:
    FieldRecord* record_ = nullptr;
    OP holder_ = nullptr;

private:
    bool isRecordField() const;
    bool hasPage() const;
    RecordTextBlock* findPageText() const;
    Stored<uint16_t>& blockOffset() const;

    TEXTDATA& dataOf(const TEXTBLOCK& block) const;
    Status makeRoom(TEXTBLOCK& block, int length);
    void noteChange();
    TEXTRUNS& headOf(const TEXTBLOCK& block) const;
    // Room for runs that the caller fills in. An array is made first; in an empty text its run is one of them.
    Status openRuns(int count, int index);
    // What they hold is the caller's to release.
    void closeRuns(int count, int index);
    void shiftRunStarts(int firstRun, int delta);
    int findAbsorbingRun(int position, const RunFormat& format) const;
    std::vector<TextRun> takeRuns(int first, int behind);
    void releaseFromCurrent(std::span<const TextRun> gone);

    bool addressesItems_ = false;
};

// What the engine needs of hotwords, inline graphics and the texts that printing fills in. None needs a text.

// No run names it any more: tells the clients, takes it from the ID table and its owner's list, frees it.
void destroyHotword(OP hotword);
// Into its owner's list, or out of it. Nothing for that of a record field.
Status wwUpdateHotwordList(OP hotword, bool add);
// The near offset of a measured RESSLOT that counts a use of the resource.
Result<uint16_t> wwNewInlineGraphic(OP holder, const RESREF& resource);
void wwFreeInlineGraphic(OP holder, uint16_t graphic);

}
