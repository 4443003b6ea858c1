// Searching the texts of a page. The caller owns a SEARCHCTX and sends it to the page with
//
//     SearchPage          for a pattern in fields and record fields, between CdbSearchInit and CdbSearchEnd
//     SearchPageObjects   for whatever a matcher of his own looks for, word by word, in all controls
//
// In a pattern ? is any character and * any part of a word; ^p is CR LF, ^n a lone LF, ^t a tab, and ^ before
// another character is that one. Positions are bytes from 0.
#pragma once

#include "base/store/store.h"

#include <array>
#include <functional>
#include <string>
#include <vector>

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
        ObjectClass objectClass = ObjectClass::MemoryBlock;
        uint32_t id = 0;
        bool onBackground = false;  // a record field seen from a page is the page's

        friend bool operator==(const Object&, const Object&) = default;
    };
    struct Listed {
        uint32_t id = 0;
        ObjectClass objectClass = ObjectClass::MemoryBlock;  // a group stands for all in it
        bool visited = false;
    };

    bool buttons = false, fields = false, comboBoxes = false;
    std::function<bool(SEARCHCTX&, uint32_t id)> recordFieldFilter;  // none: no record fields
    bool skipsInvisible = false;
    std::vector<Listed> objectList;  // not empty: only these, each once

    std::function<void(SEARCHCTX&)> begin;
    // At each word. True: a match, at `position`. Else the walk goes on `consumed` bytes behind *at.
    std::function<bool(const char** at, SEARCHCTX&, int remaining)> matcher;
    std::string replacement;    // for the message ReplaceMatch to a button or combo box
    bool replaceExtra = false;  // the match is a byte longer than the pattern
    int32_t result = 0;

    // The object being searched.
    ObjectClass layerClass = ObjectClass::MemoryBlock;
    uint16_t pageNumber = 0;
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

// Whether the control is of a kind that is searched, and listed.
bool SearchCtxWantsObject(OP object, SEARCHCTX& search);
void SearchCtxBeginLayer(OP layer, SEARCHCTX& search);
void SearchCtxBeginObject(OP object, SEARCHCTX& search);
// The walk has wrapped, and nothing is left of this object before the place where it began.
bool SearchCtxAtLastMatch(SEARCHCTX& search, OP object);
void SearchCtxMarkVisited(SEARCHCTX& search, OP object);
