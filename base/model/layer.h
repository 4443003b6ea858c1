// Layers: pages, and the backgrounds that they lie on. Each is the principal
// record of a segment of its own, in which all its objects lie too, so that near
// offsets name them. Two tables list the objects: the object table has the
// drawing order of those that are in no group, the ID table has all of them by id.
//
// Records are used where they lie; who changes one calls ObjTouch. Read next:
// requests.h for what travels with the messages of layers and groups.
// The bodies lie in base/books/layers/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"
#include "util/numbers.h"

#include <cstring>
#include <span>
#include <string_view>

namespace base {

class RecordLock;
struct LayerCreation;
struct LAYERENTRY;
struct RESSLOT;
struct SELECTIONLIST;
struct WALKCTX;

// No object has more groups round it, unless the book is damaged.
constexpr int deepestGroup = 16;

// Never the id of an object.
constexpr uint32_t noObjectId = 0xFFFFFFFF;

struct LAYERREC {
    static constexpr uint16_t currentVersion = 514;
    // Up to this one, what now has a near handle had a near offset, with 0 for none.
    static constexpr uint16_t lastNearVersion = 512;

    Stored<uint16_t> version;
    Stored<uint32_t> id;
    char nameBytes[32];
    Stored<OH> book;
    Stored<uint16_t> script;
    Stored<uint16_t> objectTable, idTable;  // near offsets
    uint8_t scriptForm : 2;
    uint8_t storeImage : 1;
    // The display has yet to look for fields that draw their text directly, above or below the page's image.
    uint8_t checkUpperText : 1, checkLowerText : 1;
    uint8_t imagesOutOfDate : 1;
    uint8_t skipNavigation : 1, : 1;
    Stored<uint16_t> userProperties;  // near handle, or noNearHandle
    // How often a background has got or lost a record field. In a page: that number when its texts were last taken in.
    Stored<uint32_t> recordFieldChanges;
    Stored<uint16_t> extra;         // near offset of a LayerExtra, or 0
    Stored<uint16_t> sharedScript;  // near offset of a stored resource reference, or 0
    Stored<uint16_t> extraBits;
    uint8_t unused[6];
    Stored<uint16_t> widgetLists[2];  // 0: none

    std::string_view name() const { return {nameBytes, strnlen(nameBytes, sizeof nameBytes)}; }
};
static_assert(liesInPlace<LAYERREC>(71));

struct BackgroundRecord : LAYERREC {
    static constexpr uint16_t noPage = 0xFFFF;

    Stored<uint16_t> pageCount;
    Stored<uint16_t> patternBrush;  // index in the pattern cache while it is prepared; 0: none
    uint8_t pattern;
    uint8_t useWindowsColors : 1, useDialogColor : 1, : 6;
    Stored<uint32_t> imageStamp;
    uint8_t unusedByte;
    uint8_t recordFieldOverlap;  // the display's; 0: to be found out again
    Stored<uint16_t> heldPage;   // segment of the page whose texts the record fields show, or noPage
    Stored<uint16_t> recordFieldCount;
    Stored<COLORREF> strokeColor, fillColor;
    Stored<uint16_t> width, height;  // page units; both 0: those of the book
    uint8_t unusedWord[2];
};
static_assert(liesInPlace<BackgroundRecord>(101));

struct PageRecord : LAYERREC {
    Stored<OH> background;
    Stored<uint16_t> recordTexts;  // near offset of the list of its texts for the record fields
    uint8_t defaultAllowDrop : 1, : 7;
    uint8_t unusedByte;
};
static_assert(liesInPlace<PageRecord>(79));

// What later versions added to a layer.
struct LayerExtra {
    static constexpr uint16_t currentVersion = 2;
    static constexpr uint16_t firstVersionSize = 6;

    Stored<uint16_t> version;
    Stored<uint32_t> widgetStamp;  // the book's, when the widget lists were made
    // Version 1 ends here.
    Stored<uint16_t> backdropStyle;             // 0: none is shown
    Stored<uint16_t> backdropType, backdropId;  // a resource type and a stored id, 0 for none
    uint8_t unused[8];
};
static_assert(liesInPlace<LayerExtra>(20));

// Both tables grow and shrink by this many entries.
constexpr size_t tableGrowthStep = 5;

struct OBJTABLE {
    Stored<uint16_t> capacity, count;
    Stored<uint32_t> nextId;
    Stored<OH> owner;
    Stored<uint16_t> members;  // near handle of the objects' near offsets, from the back to the front
};
static_assert(liesInPlace<OBJTABLE>(14));

// Of a layer, or of the segment of a book's viewers.
struct IDTABLE {
    Stored<uint16_t> capacity, count;
    Stored<OH> owner;
    Stored<uint16_t> entries;  // near handle; ordered by id
};
static_assert(liesInPlace<IDTABLE>(10));

struct IdEntry {
    Stored<uint32_t> id;
    Stored<uint16_t> object;  // near offset
};
static_assert(liesInPlace<IdEntry>(6));

// The size of a layer is checked when its segment is loaded.
inline LAYERREC& layerOf(OP layer) { return *static_cast<LAYERREC*>(layer); }
inline BackgroundRecord& backgroundOf(OP background) { return *static_cast<BackgroundRecord*>(background); }
inline PageRecord& pageOf(OP page) { return *static_cast<PageRecord*>(page); }

#pragma GCC visibility push(default)

// New layers, each in a segment of its own. They are in no list of the book yet.
Result<OH> newBackgroundRecord(LayerCreation& creation);
Result<OH> newPageRecord(LayerCreation& creation);

// What a page lies on. A background is its own.
Result<RecordLock> lockBackgroundOf(OP layer);

// What a layer lists, as near offsets. All three hold no more than their block does, are empty where
// it is damaged, and are good until something in the segment is allocated or freed.
std::span<Stored<uint16_t>> membersOfLayer(OP layer);  // in drawing order, without the members of groups
std::span<IdEntry> idTableEntries(OP table);
std::span<Stored<uint16_t>> recordTextsOfPage(OP page);  // text blocks, by the ids of their record fields

// Null where the layer is damaged.
OBJTABLE* objectTableOfLayer(OP layer);
IDTABLE* idTableOfLayer(OP layer);
// Whatever group it is in; null when there is none.
OP findObjectOfLayer(OP layer, uint32_t id);

// ID tables. Objects are near offsets. Where a layer and a table are given, a null table is the layer's own.

// The near offset of a new, empty table in the segment of its owner.
Result<uint16_t> newIdTable(OP owner);
// Into the layer's own table: also counts a record field and, unless quiet, revives the references to the object.
void IdTableInsert(STATUS* status, uint16_t object, uint32_t id, OP layer, OP table, int quiet);
// Focus and references leave the object. Its record stays.
void IdTableRemove(uint32_t id, OP layer, OP table);
// The offset is 0 when the id is absent.
OH IdTableLookup(OP table, uint32_t id);
// The index, or -1.
int IdTableSearch(OP table, uint32_t id);
uint16_t IdTableCount(OP layer);
Result<void> IdTableReserve(OP layer, uint16_t more);

// Between the form of old versions and the present one. The caller knows which form a table has.
Result<void> IdTableToHandle(OP table);
Result<void> IdTableToNear(OP table);
Result<void> ObjTableToHandle(OP table);
Result<void> ObjTableToNear(OP table);

// For the book's check. The owner is a layer or the segment of the viewers. Each reports what it
// misses.
Result<OP> WalkResolveRecord(OP anyOfSegment, uint32_t mode, WALKCTX* walk);
Result<void> WalkIdOfHandle(OP owner, uint16_t object, uint32_t mode, WALKCTX* walk, uint32_t* id);

// At least one pixel wide and high, unless the list is empty.
void ObjectsBoundingRect(OP layer, const SELECTIONLIST* objects, RECT* bounds);
// After the object has changed its place in the drawing order. The table is any record of its segment.
Result<void> ObjectRedrawInViews(OP table, uint16_t object);
// After several have: the windows of objects follow.
Status restackWindowsOfViews(OP layer);
// The object leaves the selection of all views that show the layer.
void ViewsInvalidateLayer(OP layer, uint16_t object, int skipCurrent);

// Gives the layer a LayerExtra of the present version. That is no change to the book.
Result<void> LayerExtraEnsure(OP layer);
// The LayerExtra and its size as they are copied along with the layer, or null.
Result<const LayerExtra*> BackgroundGetExtra(OP background, uint16_t* size);
Result<const LayerExtra*> PageGetExtra(OP page, uint16_t* size);

// The picture behind a background's objects. The options are those with which it is prepared or released.
Result<void> LayerLoadBackdrop(OP background, LAYERENTRY* entry, uint16_t options);
void LayerUnloadBackdrop(OP background, uint16_t options);
// Null while none is loaded.
const RESSLOT* backdropSlotOf(OP background);

// Makes the background's record fields show the texts of the page. With loadOnly, or without a page,
// they show none.
Result<void> BackgroundSyncRecordFields(OP background, OP page, uint16_t pageSegment, int loadOnly);
// Enters a text block of the page's segment as its text for that record field.
Result<int> PageAddRecordText(uint32_t recordFieldId, OP page, uint16_t textBlock);

#pragma GCC visibility pop

}
