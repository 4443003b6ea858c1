// Searching the texts of a page. The caller owns a SEARCHCTX and sends it to the page with
//
//     SearchPage          for a pattern in fields and record fields, between CdbSearchInit and CdbSearchEnd
//     SearchPageObjects   for whatever a matcher of his own looks for, word by word, in all controls
//
// In a pattern ? is any character and * any part of a word; ^p is CR LF, ^n a lone LF, ^t a tab, and ^ before
// another character is that one. Positions are bytes from 0.
#pragma once

#include "base/model/store.h"

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace base {

// The answer of an object; pages widen it to -1.
constexpr uint16_t noMatchInObject = 0xFFFF;
// In SEARCHCTX::result: the walk has come round to where it began.
constexpr int32_t searchCameRound = -998;

struct PatternElement {
    uint8_t byte = 0;
    bool literal = false;  // it was escaped
    bool ofPair = false;   // half of a double-byte character
};

struct CompiledPattern {
    std::vector<std::vector<PatternElement>> segments;  // what lies between stars; none is empty
    int elementCount = 0;
    bool leadingStar = false, trailingStar = false;
    bool hasQuery = false;
    // For the caller's matcher: how far from the end a byte stands last, from 1; 0: nowhere.
    std::array<uint8_t, 256> lastPosition{};
};

struct SEARCHCTX {
    std::string pattern;
    bool wholeWord = false, matchCase = false;
    bool ready = false;
    CompiledPattern compiled;

    // The search for the pattern

    int start = 0;
    int range = 0;  // not 0: it ends that far behind the pattern's length
    int matchStart = 0, matchEnd = 0;
    int matchStartCharacters = 0, matchEndCharacters = 0;

    // The walk with the caller's matcher. A walk goes on in the object of its last match, until that is finished.

    struct Object {
        OP book = nullptr;  // only compared
        ObjectClass objectClass{};
        uint32_t id = 0;
        bool onBackground = false;  // a record field seen from a page is the page's

        friend bool operator==(const Object&, const Object&) = default;
    };
    struct Listed {
        uint32_t id = 0;
        ObjectClass objectClass{};  // a group stands for all in it
        bool visited = false;
    };

    bool buttons = false, fields = false, comboBoxes = false;
    std::function<bool(SEARCHCTX&, uint32_t id)> recordFieldFilter;  // none: no record fields
    bool skipsInvisible = false;

    // The list counts in one of two ways. By the mode it names objects of the layer itself, and the walk keeps its
    // place among them. By the two flags it may name members of groups too.
    enum class ListMode : uint8_t { None, Listed, Rest };  // Rest: all that aren't listed, from the first on
    std::vector<Listed> objectList;                        // each is searched once
    ListMode listMode = ListMode::None;
    bool listRestricts = false, searchesRest = false;
    bool inListedGroup = false;
    int layerStop = 0, groupStop = 0;  // where the last match was, and how far into that group
    Listed firstListed;                // the first that was searched

    std::function<void(SEARCHCTX&)> begin;
    // At each word. True: a match, at `position`. Else the walk goes on `consumed` bytes behind *at.
    std::function<bool(const char** at, SEARCHCTX&, int remaining)> matcher;
    std::string replacement;    // for the message ReplaceMatch to a button or combo box
    bool replaceExtra = false;  // the match is a byte longer than the pattern
    int32_t result = 0;

    // The object being searched.
    ObjectClass layerClass{};
    uint16_t pageNumber = 0;
    std::optional<uint32_t> previousPage, currentPage;  // ids, by which the caller sees that he has come round
    std::optional<uint32_t> hiddenGroup;                // the id of the outermost that the walk is in
    Object object;
    std::string objectName;
    bool objectVisible = false;
    std::string text;
    int position = 0, resume = 0, consumed = 0;
    bool beginsObject = true;
    bool objectFinished = false, skipObjectOnce = false;
    bool sortingSuspended = false;  // by the caller, of a combo box; the walk restores it

    // Where the search began in a field: it goes from wordStart on, round the book, and ends there again.
    Object origin;
    int wordStart = 0, stop = 0;
    bool resumesAtWord = false, upToWordStart = false, upToStop = false;
    bool wrapped = false;
};

#pragma GCC visibility push(default)

// Compiles the pattern, with the options as they are now. 1.
int CdbSearchInit(SEARCHCTX* search);
int CdbSearchEnd(SEARCHCTX* search);

#pragma GCC visibility pop

// For the page's walk.

enum class SearchStop : uint8_t { Layer, Group };
enum class SearchFlag : uint8_t { SkipOnce, Finished };

void SearchCtxBeginLayer(OP layer, SEARCHCTX& search);
void SearchCtxTrackPage(SEARCHCTX& search, uint32_t pageId);
void SearchCtxBeginObject(OP object, SEARCHCTX& search);
void SearchCtxEnterGroup(SEARCHCTX& search, OP group, bool entering);
inline ObjectClass SearchCtxCurrentClass(const SEARCHCTX& search) { return search.object.objectClass; }
// True, in spite of its name, for a control or group that takes part: by its kind, and by whether it shows.
bool SearchCtxSkipObject(OP object, SEARCHCTX& search);
// Answers the flag and lowers it. A finished object is left.
bool SearchCtxTakeFlag(OP object, SEARCHCTX& search, SearchFlag flag);
// The walk has wrapped, and nothing is left of this object before the place where it began.
bool SearchCtxAtLastMatch(SEARCHCTX& search, OP object);

// Whether the list lets it be searched, or entered.
bool SearchCtxInObjectList(OP object, SEARCHCTX& search);
void SearchCtxNoteStart(SEARCHCTX& search, OP object);
void SearchCtxMarkVisited(SEARCHCTX& search, OP object);
void SearchCtxMarkGroupVisited(SEARCHCTX& search, OP group);
inline bool SearchCtxIsWrapped(const SEARCHCTX& search) { return search.listMode == SEARCHCTX::ListMode::Rest; }
// Both count only with a list mode. That is put aside from taking a group's stop until setting it, for
// the members of a group aren't listed.
int SearchCtxTakeStop(SEARCHCTX& search, SearchStop kind, SEARCHCTX::ListMode* putAside = nullptr);
void SearchCtxSetStop(SEARCHCTX& search, int stop, SearchStop kind, SEARCHCTX::ListMode putAside = {});

}
