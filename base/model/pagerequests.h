// What goes with the messages by which a book finds, makes, lists and orders its pages.
// Positions count from 0. A layer's number is its idNumber, and is never used again.
#pragma once

#include "base/objfile/objfile.h"
#include "common/stored.h"

#include <span>

namespace base {

struct ENVPACKET;
struct PASTEINFO;

// FindPage takes a PageBy (base/model/store.h) that needs no page to start from, and its key.
// NavigatePages takes fallback position << 16 | one of those that pass over skipped pages, and the
// position to try first. Both answer the page's handle, and leave the rest in lastLookup.
struct PageOfBackground {
    uint32_t background = 0;  // its number
    uint16_t index = 0;
    const char* name = nullptr;
};

// Of the hidden page and its background; also "of any background".
constexpr uint32_t noLayerNumber = 0xFFFFFFFF;
constexpr uint16_t noPosition = 0xFFFF;

// Second argument of Notice::PageListChanged, and what its first is.
enum class PageListChange : uint16_t {
    Deleted,         // the position
    Inserted,        // the position
    Moved,           // to << 16 | from
    Reordered,       // last << 16 | first position
    SeveralInserted  // count << 16 | position
};

// A page or a background as its list holds it.
struct ListEntry {
    Stored<uint32_t> background;  // a page's: the number of it; 0 for a background
    Stored<uint32_t> number;
    Stored<OH> layer;
    uint8_t skipped : 1 = 0, : 7;
};
static_assert(liesInPlace<ListEntry>(13));

// First argument of Initialise to a new page or background, and what enters it in its list.
struct LayerCreation {
    ObjFile file = 0;
    OH book = 0;
    OH background = 0;
    OH page = 0;
    uint32_t backgroundNumber = 0;
    uint32_t pageNumber = 0;
    bool skipped = false;
};

// Second argument of DeletePage (the first: the page's number), which fills it, and of
// InsertTransferredPage (the first: the stream), which takes the positions and fills the rest.
struct PagePlace {
    uint16_t pagePosition = noPosition;
    ListEntry page = {};
    uint16_t backgroundPosition = noPosition;
    ListEntry background = {};
    PASTEINFO* paste = nullptr;
};

// Second argument of ReorderPages: positions[k] gets the page that was at positions[order[k]].
struct PageOrder {
    std::span<const uint16_t> positions;  // ascending
    std::span<const uint16_t> order;
};

// First argument of CollectLayerReferences.
struct LayerCollection {
    ObjectClass layerClass = {};
    VALUE book;
    VALUE stack;
    ENVPACKET* packet = nullptr;
    uint32_t toSkip = 0, toAdd = 0;  // both count down
    uint32_t background = noLayerNumber;
};

// Second argument of EnumPages, EnumPagesOfBackground, EnumBackgrounds, EnumViewers, EnumResources
// and EnumClips; for viewers it may be null. Whoever needs more in his call-back derives from it.
struct BookEnumeration {
    // Of each item in turn.
    uint32_t id = 0;
    uint16_t kind = 0;  // its ObjectClass or ResourceType
    bool isLayer = false;

    bool wantsName = false;
    char* name = nullptr;
    uint16_t nameSize = 0;
    uint32_t background = noLayerNumber;  // whose pages EnumPagesOfBackground lists
    bool listsBackgrounds = false;        // told by the book
};

// Their first argument. An answer of 0 ends the enumeration.
using BookEnumCallback = int (*)(BookEnumeration* record, uint32_t id);

}
