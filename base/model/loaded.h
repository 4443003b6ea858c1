// Books, pages and backgrounds that somebody shows or has a reference to. Each
// has one entry, whose number is the lower half of its references.
//
// An entry outlives what it stands for: a book's file may be closed and opened
// again, a layer's record may be let go when memory is short, or be deleted. Ask
// BookEnsureOpen or LayerEnsureLoaded before using the records of one that is not
// current. When a book is saved under another name, its numbers go over to the
// entries of the copy; pointers stay with the old file.
// The bodies lie in base/books/layers/ and files/, and in base/store/references/.
#pragma once

#include "base/model/store.h"
#include "base/objfile/objfile.h"
#include "common/result.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace base {

// What the user has said about a book's changes.
enum class SaveAnswer : uint8_t {
    NotAsked,  // or he has worked in it since
    Discard,
    Save,
    Unchanged,  // there was nothing to ask. What scripts change then is asked about when nobody shows the book
    OthersBook,
    Cancel,  // never kept
};

// The ids that were next at the last load or save. What has a higher one is not in the file.
struct BookStamps {
    uint32_t page = 0, background = 0, viewer = 0;
};

struct BookEntry {
    uint16_t number = 0;
    uint32_t serial = 0;  // never the same for two entries
    std::string path;     // empty for a new book
    std::string place;    // where that has led, if it must not lead elsewhere
    std::string source;   // the URL or path that it was asked for by
    // Of a remote book: the URL to which its server led when it was opened. Its names count from there, and it is that
    // server's, whatever a later download of the same URL finds.
    std::string address;
    std::string server, folder;  // both of that URL
    // By which scripts name it, each in one spelling; those without the query of a link mean it unless another has them
    // whole.
    std::vector<std::string> urls, urlsWithoutQuery;

    ObjFile file = 0;  // 0 while it is closed
    uint32_t fileType = 0;
    OH handle = 0;         // of the book record
    OP record = nullptr;   // locked, like the next; null while it is closed
    OP viewers = nullptr;  // the window segment
    CLASSTABLE* classes = nullptr;
    BookStamps stamps;

    uint16_t locks = 0;                    // its users, and calls at work: it stays open
    uint16_t users = 0;                    // threads that have it, and clients that have locked it
    uint16_t namedUsers = 0;               // of the users, those clients: they know its number
    uint32_t references = 0;               // the entry stays
    uint32_t named = 0;                    // of the references, those by its number
    std::vector<uint16_t> furtherNumbers;  // of a book that it has replaced, and that was referred to
    CDBID editor = 0;
    SaveAnswer saveAnswer = SaveAnswer::NotAsked;

    bool opening = false;
    bool closing = false;
    bool lettingGo = false;  // of its layers, which can't be loaded meanwhile
    // Its last user has gone during a call, as when a button's script goes to another book.
    bool closesAfterCall = false;
    bool changesDropped = false;  // by that user: they are still loaded, but don't count
    bool hasWorkOfUser = false;   // since it was opened or saved
    bool isSystemBook = false;
    bool isRemote = false;
    bool paletteChanged = false;
    bool isNamedByValues = false;  // by resources that scripts know: the entry stays to the end
};

constexpr uint16_t unknownIndex = 0xFFFF;

struct LAYERENTRY {
    uint16_t number = 0;
    BookEntry* book = nullptr;         // counted
    LAYERENTRY* background = nullptr;  // of a page; counted
    OH handle = 0;                     // 0: dead, the layer was deleted
    OP record = nullptr;               // locked; null while unloaded, and when dead
    uint32_t id = 0;
    uint16_t index = unknownIndex;  // in the book's list of pages or backgrounds
    bool mustAskIndex = false;
    bool prepared = false;  // for display
    uint32_t references = 0;
    uint32_t named = 0;  // of these, the ones by its number

    // The next object id: at the last load or save, and when it was unloaded.
    uint32_t stamp = 0, unloadStamp = 0;

    bool isPage() const { return background != nullptr; }
    bool isDead() const { return handle == 0; }
    ObjectClass layerClass() const;
};

// What the last look-up of a page or background has found.
struct LayerLookup {
    OH handle = 0;
    uint32_t id = 0;
    uint16_t index = 0;
    uint32_t backgroundId = 0;  // of a page
    bool skipped = false;
};

enum class ForDisplay : bool { No, Yes };

#pragma GCC visibility push(default)

extern LayerLookup lastLookup;

// Books

std::span<BookEntry* const> loadedBooks();
BookEntry* BookFindByNumber(ObjFile file);
OP BookRecordOfFile(ObjFile file);
// Of any reference: its book. Null for what is no reference.
BookEntry* bookEntryOf(VALUE reference);
Result<void> BookEnsureOpen(BookEntry* book);
void BookIncLock(BookEntry* book);
void BookDecLock(BookEntry* book);
void BookAddRef(BookEntry* book);
void BookReleaseRef(BookEntry* book);
// Counts a reference by its number, which CdbDerefVALUE gives back.
VALUE BookNewRefVALUE(BookEntry* book);
// What the user types, picks or ticks in a book takes back what he has said about its changes.
void noteWorkOfUser(const void* record);

// Layers

// Of a layer's or an object's reference; null for others.
LAYERENTRY* layerEntryOf(VALUE reference);
// Of the layer that a locked record lies in; null when it has no entry.
LAYERENTRY* layerEntryOfRecord(const void* record);
// The entry of a page or background of a book that is open, made when there is none,
// loaded and counted.
Result<LAYERENTRY*> openLayer(BookEntry* book, OH layer, ForDisplay display);
Result<void> LayerEnsureLoaded(LAYERENTRY* layer, ForDisplay display);
void LayerAddRef(LAYERENTRY* layer);
void LayerReleaseRef(LAYERENTRY* layer);
VALUE LayerNewRefVALUE(LAYERENTRY* layer);
// Backgrounds first, then pages, until the visitor answers false. Null: of all books.
void enumerateLayers(const BookEntry* book, const std::function<bool(LAYERENTRY&)>& visit);
// Unloads what nobody shows or works on.
void LayerPurgeAll();

// What a book asks and tells about its lists. `list` is Page or Background.

// By Index, Id or Handle. A hit is left in lastLookup; 0: the book must look itself.
OH LayerTableLookup(ObjFile file, ObjectClass list, PageBy by, uint32_t key);
// Those with an index from `first` on move by delta.
void LayerTableShiftPositions(ObjFile file, ObjectClass list, uint16_t first, int delta);
void movePageInTable(ObjFile file, uint16_t from, uint16_t to);
// The page that was at positions[order[i]] is at positions[i] now. The positions ascend.
void reorderPagesInTable(ObjFile file, std::span<const uint16_t> positions, std::span<const uint16_t> order);
// Before the layer's segment is freed: its entry dies, and those behind it move down.
void BookPurgeLayers(ObjFile file, ObjectClass list, uint16_t index);
// AboutToSave and CheckWidgetLists to all loaded layers of a book. The second ends at the first failure.
Result<void> tellLayersAboutToSave(BookEntry* book, ARG toOtherFile);
Result<void> checkWidgetListsOfLayers(BookEntry* book, ARG stamp);

// Keeping references to objects true. Objects of layers without an entry have none.

// The object is deleted, or leaves its layer for the undo log. Also for viewers.
void GraphicRefMarkStale(const void* anyOfSegment, uint16_t nearOffset);
void GraphicRefMarkStaleOfLayer(const LAYERENTRY* layer);
// The record fields of that id on this background, as any of its pages names them.
void GraphicRefMarkStaleRecordField(const void* background, uint32_t id);
// The object that had that id is there again.
void GraphicRefRevive(const void* anyOfSegment, uint32_t oldId, OP object);

// A new reference of any locked book, layer, viewer or object. 1, or 0 and noValue.
int CdbRefOfObject(OP record, VALUE* out);
// The same as a value of scripts.
int CdbObjectToVALUE(ENVPACKET* packet, VALUE* out, OP record);

#pragma GCC visibility pop

// Keeps a book open. Null is none.
class [[nodiscard]] BookLock {
public:
    explicit BookLock(BookEntry* book) : book_(book) { BookIncLock(book_); }
    ~BookLock() { BookDecLock(book_); }
    BookLock(const BookLock&) = delete;
    BookLock& operator=(const BookLock&) = delete;

private:
    BookEntry* book_;
};

// One count of a layer's entry.
struct ReleaseLayer {
    void operator()(LAYERENTRY* layer) const { LayerReleaseRef(layer); }
};
using HeldLayer = std::unique_ptr<LAYERENTRY, ReleaseLayer>;

inline HeldLayer holdLayer(LAYERENTRY* layer)
{
    LayerAddRef(layer);
    return HeldLayer(layer);
}

}
