// The hotwords of a text: objects in the holder's segment that its runs name.
//
// Between calls:
// - A hotword lives as long as a run names it. Its runs needn't be neighbours.
// - While its field is in a layer, it is in the ID table of the holder.
// - A field or combo box lists its hotwords. A record field, whose text changes with the page, doesn't.
#pragma once

#include "base/text/inner/blocks.h"
#include "base/text/inner/ranges.h"

#include <string>
#include <vector>

namespace base {

constexpr int mostHotwords = 255;

// The values of hotwordStyle, of a hotword and of a book, and their words in rich text.
enum class HotwordStyle : uint8_t { BookDefault, None, Frame, Color, Underline, Dotted };
constexpr const char* hotwordStyleWords[] = {"BookDefault", "None", "Frame", "Color", "Lundl", "Dundl"};

struct HotwordListEntry {
    Stored<uint32_t> id;
    Stored<uint16_t> hotword;  // near offset
};
static_assert(liesInPlace<HotwordListEntry>(6));

// As TEXTSELSTATE and FocusInfo hold it.
enum class HotwordState : uint16_t { None = 1, Mixed, One };

inline HotwordRecord& hotwordOf(OP object) { return *static_cast<HotwordRecord*>(object); }
HotwordStyle styleOf(const HotwordRecord& hotword);

// The near offset of a new one in the layer and its ID table. No run names it yet.
Result<uint16_t> HotwordCreate(OP layer, ObjectClass hotwordClass, OP owner);
// Null when it is gone, or is a record field of another background than the current one.
OP findHotwordOwner(OP hotword);
// The two halves of destroyHotword. After the first the lines of its field are stale.
void announceHotwordEnd(OP hotword);
void freeHotword(OP hotword);
// Empty when it is damaged.
std::span<HotwordListEntry> hotwordListOf(OP field);

// With a step of undo; both answer its id, and damage nothing. Hotwords that the new one covers go.
Result<uint32_t> makeHotword(StoredText& text, TextRange range);
// That of the selection; its characters stay. 0: there is none.
Result<uint32_t> removeHotword(CurrentText& text);

// Near offsets, in the order of the text. One comes again only after another has come between.
std::vector<uint16_t> hotwordsIn(const StoredText& text, TextRange range);
int countHotwords(const StoredText& text);
// Those that the property objects tells.
std::vector<HotwordRecord*> listHotwords(const StoredText& text);

// From its first character to its last. NotFound when no run names it.
Result<TextRange> hotwordRange(const StoredText& text, uint16_t hotword);
// What comes in place of a range belongs to the hotword that has letters on both sides of it; 0: there is none.
uint16_t hotwordAround(const StoredText& text, TextRange range);
// For what the user puts there: part of a hotword is replaced inside it, also its last letters.
uint16_t hotwordInPlaceOf(const StoredText& text, TextRange range);
bool hotwordRect(const TextLines& text, uint16_t hotword, RECT& rect);

// The one that a typed character joins; 0: none.
uint16_t caretHotword(const StoredText& text);
HotwordState rangeHotwordState(const StoredText& text, TextRange range);
HotwordState selectionHotwordState(const CurrentText& text);
// NotFound unless the state is One.
Result<uint32_t> selectionHotwordId(const CurrentText& text);

// Gives the hotword what a piece of rich text says of it: "key=value;" for its name, its style and its user
// properties. An entry whose end is escaped waits in `unfinished` for the next piece.
Status wwApplyHotwordProps(OP hotword, std::string_view piece, std::string& unfinished);

}
