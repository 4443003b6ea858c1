// The characters and runs of the current text. Positions are bytes; ranges are
// [from, to) and are cut to the text.
//
// Views and spans are good until something in the holder's segment is allocated or
// freed, or the client is called. A text whose blocks are damaged reads as empty, and
// changing it answers Damaged. What changes the text touches its holder and leaves the
// lines alone: follow it with wwRelayoutEdit or wwMarkLayoutStale (lines.h).
#pragma once

#include "base/classes/fonts.h"
#include "base/text/engine.h"
#include "base/text/records.h"
#include "common/result.h"

#include <optional>
#include <span>
#include <string_view>

struct LINETABLE;
struct RESREF;
struct RESSLOT;

namespace text {

constexpr int longestText = 32000;
constexpr FontId defaultFont = 1;     // in a run: the record's
constexpr char graphicCharacter = 1;  // stands in the text for an inline graphic

struct TEXTCONTEXT {
    FieldRecord* record = nullptr;  // null: no text is current
    // The layer in whose segment the blocks lie. For a record field without a page it is the background, and
    // there is no text.
    OP holder = nullptr;
    bool addressesItems = false;  // of a combo box, instead of its line
    LINETABLE* lines = nullptr;
};

const TEXTCONTEXT& wwContext();
inline FieldRecord& wwField() { return *wwContext().record; }
inline OP wwHolder() { return wwContext().holder; }

// Round whatever may call the client: afterwards a record field has the text of its page again.
class [[nodiscard]] TextReleased {
    CurrentText none_{nullptr};
};

// While it lives the current text is the item list of the current combo box. That has no lines.
class [[nodiscard]] DropDownItems {
public:
    DropDownItems() : before_(wwUseDropDownItems(true)) {}
    ~DropDownItems() { wwUseDropDownItems(before_); }
    DropDownItems(const DropDownItems&) = delete;
    DropDownItems& operator=(const DropDownItems&) = delete;

private:
    static bool wwUseDropDownItems(bool on);
    bool before_;
};

// Characters

// Null when there is none.
TEXTBLOCK* wwTextBlock();
// Makes an empty one when there is none. NoSuchLayer for a record field without a page.
Result<TEXTBLOCK*> wwNewTextBlock();

std::string_view wwText();
inline int wwTextLength() { return int(wwText().size()); }
// 0 outside the text.
uint8_t wwTextCharAt(int position);
// Whether the position lies between the two bytes of a character.
bool wwIsTrailByte(int position);

// These two leave the runs alone. TextTooLong changes nothing.
Status wwTextInsert(std::string_view bytes, int position);
void wwTextDelete(int count, int position);

// Runs. A text without any is one run in the record's font and colour.

// What a run gives its characters.
struct RunFormat {
    FontId font = defaultFont;
    uint16_t hotword = 0;  // near offset in the holder's segment
    std::optional<COLORREF> color;
    uint8_t specialKind = 0;
    uint16_t graphic = 0;  // near offset of its RESSLOT
};

// The stored ones, to be changed in place: see wwEnsureRunArray.
std::span<TextRun> wwRuns();
int wwRunCount();
int wwRunStart(int run);
int wwRunEnd(int run);
RunFormat wwRunFormat(int run);
// Its own, or the record's.
COLORREF wwRunColor(int run);
// Null for a run that has none.
HotwordRecord* wwRunHotword(int run);
RESSLOT* wwRunGraphic(int run);

// The runs on both sides of a position: the same one inside a run, -1 before and behind the text.
struct RunPlace {
    int before, after;

    // That of the character there, or the last one.
    int run() const { return after >= 0 ? after : before; }
};
RunPlace wwFindRun(int position);

Status wwEnsureRunArray();
// Room for runs that the caller fills in. An array is made first, as above; in an empty text its run is one of them.
Status wwOpenRuns(int count, int index);
// What they hold is the caller's to release.
void wwCloseRuns(int count, int index);
void wwShiftRunStarts(int firstRun, int delta);

// Answers the run that starts there now; at the end of the text, the number of runs.
Result<int> wwSplitRunAt(int position);
// Answers the runs that cover just that range.
Result<std::span<TextRun>> wwSplitRunsForRange(int from, int to);
void wwMergeRuns();

// Makes a run of one character show the resource; with null, its character again.
Status wwSetRunGraphic(int run, const RESREF* resource);

// Characters with their runs: all, or after a failure nothing.

// Counts a use of the font. A graphic belongs to the run afterwards.
Status wwInsertFormatted(std::string_view bytes, int position, const RunFormat& format);
// In either order. Frees the graphics in it, and the hotwords of which nothing is left.
Status wwDeleteRange(int from, int to);

// What the engine needs of hotwords, inline graphics and the texts that printing fills in. None needs a current text.

// No run names it any more: tells the clients, takes it from the ID table and its owner's list, frees it.
void wwDestroyHotword(OP hotword);
// Into its owner's list, or out of it. Nothing for that of a record field.
Status wwUpdateHotwordList(OP hotword, bool add);
// The near offset of a measured RESSLOT that counts a use of the resource.
Result<uint16_t> wwNewInlineGraphic(OP holder, const RESREF& resource);
void wwFreeInlineGraphic(OP holder, uint16_t graphic);

}
