// The table of a book's fonts: near offsets of their records, in the order in which
// they were first used.
//
// Between calls:
// - A font is in the table while something uses it, and only then.
// - While the book is open each font holds one use of its entry in the font cache.
// - Ids come from the book's records, so that only those in the table are followed.

#include "base/model/fonts.h"

#include "base/display/fontcache.h"
#include "base/model/blocks.h"
#include "base/model/book.h"
#include "base/model/context.h"
#include "base/model/stored.h"
#include "base/model/walk.h"
#include "base/objfile/format.h"
#include "common/guards.h"
#include "platform/memory.h"
#include "platform/text.h"

namespace base {
namespace {

// One font as it lies in the book. Its near offset is the font's id, and the number of its users
// is kept here, not in the table.
struct FontRecord {
    std::byte descriptionBytes[storedSize<FDESC>()];
    Stored<uint32_t> uses;
    Stored<uint16_t> cacheIndex;  // of this run; what a file holds here means nothing

    FDESC description() const
    {
        FDESC font = *readRecord<FDESC>(descriptionBytes);
        font.setFace(font.face());
        return font;
    }
    void describe(FDESC font)
    {
        font.setFace(font.face());
        std::ranges::copy(writeRecord(font), descriptionBytes);
    }
};
static_assert(liesInPlace<FontRecord>(43));

// The ids follow.
struct FontTable {
    Stored<uint16_t> capacity, count;

    // The 4 bytes are capacity and count, two bytes each, and the ids stand directly behind them.
    static constexpr uint32_t sizeFor(uint32_t capacity) { return 4 + capacity * sizeof(FontId); }
};
static_assert(liesInPlace<FontTable>(FontTable::sizeFor(0)));

constexpr size_t mostListedFaces = 1820;

using FontIds = std::span<Stored<FontId>>;

// None in a book without a table.
Result<FontIds> checkedIdsOf(OP book)
{
    // Fails if the table can't be reached or if count ids don't fit in its block. Only count
    // entries are handed out, not the room up to capacity.
    if (!book || !bookOf(book).fontTable)
        return FontIds();
    TRY_SET(FontTable* const table, storedNear<FontTable>(book, bookOf(book).fontTable));
    return storedBehind<Stored<FontId>>(table, table->count);
}

// An unreadable table looks empty here, so lookups simply find nothing. ensureTable uses
// checkedIdsOf instead, because it must not add to a table it can't read.
FontIds idsOf(OP book)
{
    const Result<FontIds> ids = checkedIdsOf(book);
    return ids ? *ids : FontIds();
}

// Null if the offset leads to no block of the right kind. That the font is in the table isn't
// checked here; findFont does both.
FontRecord* recordAt(OP book, FontId id)
{
    const Result<FontRecord*> font = storedNear<FontRecord>(book, id);
    return font && classOf(*font) == ObjectClass::MemoryBlock ? *font : nullptr;
}

bool isListed(OP book, FontId id)
{
    return std::ranges::any_of(idsOf(book), [&](FontId listed) { return listed == id; });
}

// In the current book.
FontRecord* findFont(FontId id) { return isListed(storeContext.book, id) ? recordAt(storeContext.book, id) : nullptr; }

// Makes room for more ids but leaves count alone; the caller raises it when the id is there. With
// 5 ids and moreIds 1, the block must hold 6.
Result<FontTable*> ensureTable(OP book, uint16_t moreIds)
{
    BookRecord& record = bookOf(book);
    if (!record.fontTable) {
        TRY_SET(record.fontTable, newNearBlock(book, FontTable::sizeFor(moreIds)));
        touch(book);
    }
    TRY_SET(const FontIds ids, checkedIdsOf(book));
    const uint32_t needed = uint32_t(ids.size()) + moreIds;
    // The block's real size decides, not capacity, so spare bytes are used before it is resized.
    // Resizing may give another offset, so the table is looked up afresh below.
    if (storedBytesFrom(ObjNearToOP(book, record.fontTable)) < FontTable::sizeFor(needed)) {
        TRY_SET(record.fontTable, resizeNearBlock(book, record.fontTable, FontTable::sizeFor(needed)));
    }
    TRY_SET(FontTable* const table, storedNear<FontTable>(book, record.fontTable));
    // Capacity never shrinks: with 8 entries of room and 6 needed it stays 8.
    table->capacity = uint16_t(std::max<uint32_t>(table->capacity, needed));
    return table;
}

// Without a use.
Result<FontId> addFont(OP book, const FDESC& description)
{
    // Room in the table comes first, so that nothing can fail once the record exists. If the
    // record can't be made, unlock gives the cache entry back.
    TRY_SET(FontTable* const table, ensureTable(book, 1));
    const uint16_t cacheIndex = FontTableLock(book, &description);
    if (!cacheIndex)
        return Status::NoDrawingMemory;
    AtExit unlock([&] { UnlockFont(cacheIndex); });
    TRY_SET(const FontId id, newNearBlock(book, sizeof(FontRecord)));
    unlock.cancel();

    FontRecord& font = *recordAt(book, id);
    font.describe(description);
    font.cacheIndex = cacheIndex;
    // The count goes up first, because idsOf ends at count: from 3 to 4, and back() is then the
    // new fourth entry.
    ++table->count;
    idsOf(book).back() = id;
    return id;
}

// The id must be that of a listed font, as its record is used unchecked. The cache entry is given
// back first, while the record that holds its index still exists.
void removeFont(OP book, FontId id)
{
    UnlockFont(recordAt(book, id)->cacheIndex);
    const FontIds ids = idsOf(book);
    // The ids that stay move forward in their old order, and the tail that is left over is cut
    // off: 10, 20, 30 without 20 becomes 10, 30, and count falls from 3 to 2.
    const auto removed = std::ranges::remove_if(ids, [&](FontId listed) { return listed == id; });
    static_cast<FontTable*>(ObjNearToOP(book, bookOf(book).fontTable))->count -= std::ssize(removed);
    (void)freeNearBlock(book, id);
    touch(book);
}

// Each index becomes 0, so that no record goes on naming an entry it has given back.
void unlockFonts(OP book, FontIds ids)
{
    for (const FontId id : ids)
        if (FontRecord* const font = recordAt(book, id))
            UnlockFont(std::exchange(font->cacheIndex, 0));
}

// One entry for each face name, regardless of case, spelled as in the first font that has it.
// Fonts without uses are left out.
std::vector<FontListEntry> facesOf(OP book)
{
    std::vector<FontListEntry> faces;
    for (const FontId id : idsOf(book)) {
        const FontRecord* const font = recordAt(book, id);
        if (!font || font->uses == 0)
            continue;
        const FDESC description = font->description();
        auto face =
            std::ranges::find_if(faces, [&](const auto& f) { return lstrcmpi(f.faceName, description.face()) == 0; });
        if (face == faces.end()) {
            // No break here: later fonts may still add styles to faces that are already listed.
            if (faces.size() == mostListedFaces)
                continue;
            face = faces.emplace(faces.end());
            CopyText(face->faceName, sizeof face->faceName, description.face());
        }
        // The style bits serve as the shift. A font neither bold nor italic shifts by 0 and sets
        // Plain itself; each combination has its own bit, so one entry gathers all styles of the
        // face.
        face->uses |= FontListEntry::Plain << (description.style & (FDESC::Bold | FDESC::Italic));
    }
    return faces;
}

Status checkTable(const Walk& walk, uint16_t offset)
{
    TRY_SET(FontTable* const table, walk.near<FontTable>(offset));
    // ensureTable never leaves a capacity of 0. As count is at most capacity, the block check that
    // follows covers every id before the loop reads them.
    TRY(walk.require(table->capacity != 0 && table->capacity >= table->count));
    TRY(walk.block(table, FontTable::sizeFor(table->capacity)));
    for (const FontId id : idsOf(walk.op()))
        TRY(walk.near<FontRecord>(id));
    return Status::Ok;
}

}

FontId BookFontAddRef(STATUS* status, const FDESC* description)
{
    return answer(status, [&]() -> Result<FontId> {
        if (!storeContext.book)
            return Status::WrongState;
        // An equal font is shared: it gains a use but no second entry in the cache. A new one
        // starts without uses and gets its first from BookFontIncRef.
        FontId id = BookFontFind(description);
        if (!id) {
            TRY_SET(id, addFont(storeContext.book, *description));
        }
        BookFontIncRef(id);
        return id;
    });
}

uint32_t BookFontRelease(FontId id)
{
    const uint32_t left = BookFontDecRef(id);
    // BookFontDecRef also answers 0 for an id that isn't listed, so the font is looked up again
    // before removeFont relies on it.
    if (left == 0 && findFont(id))
        removeFont(storeContext.book, id);
    return left;
}

FontId BookFontFind(const FDESC* description)
{
    for (const FontId id : idsOf(storeContext.book)) {
        const FontRecord* const font = recordAt(storeContext.book, id);
        if (const FDESC listed = font ? font->description() : FDESC(); font && FontDescEqual(description, &listed))
            return id;
    }
    return 0;
}

uint32_t BookFontIncRef(FontId id)
{
    FontRecord* const font = findFont(id);
    if (!font)
        return 0;
    // Stops at the highest value; wrapping round to 0 would make a font in use look unused.
    if (font->uses != UINT32_MAX)
        ++font->uses;
    touch(font);
    return font->uses;
}

uint32_t BookFontDecRef(FontId id)
{
    FontRecord* const font = findFont(id);
    if (!font)
        return 0;
    // A font that falls to 0 stays in the table here; BookFontRelease is what takes it out.
    if (font->uses != 0)
        --font->uses;
    touch(font);
    return font->uses;
}

void BookFontGetDesc(FontId id, FDESC* description)
{
    const FontRecord* const font = findFont(id);
    *description = font ? font->description() : FDESC();
}

uint16_t BookFontGetHandle(FontId id)
{
    const FontRecord* const font = findFont(id);
    return font ? font->cacheIndex.get() : 0;
}

uint16_t BookFontTableCount(OP book) { return uint16_t(idsOf(book).size()); }

Result<void> BookFontLockAll(BookEntry*, OP book)
{
    const FontIds ids = idsOf(book);
    // All indexes are cleared before any font is locked, since those from the file belong to
    // another run. Otherwise unlockFonts, after a failure halfway, would give back entries that
    // this run never took.
    for (const FontId id : ids)
        if (FontRecord* const font = recordAt(book, id))
            font->cacheIndex = 0;

    for (const FontId id : ids) {
        FontRecord* const font = recordAt(book, id);
        // An id that is listed twice already has its index by now and must not take a second lock.
        if (!font || font->cacheIndex)
            continue;
        const FDESC description = font->description();
        font->cacheIndex = FontTableLock(book, &description);
        if (!font->cacheIndex) {
            unlockFonts(book, ids);
            return Status::NoDrawingMemory;
        }
    }
    return {};
}

void BookFontUnlockAll(OP book) { unlockFonts(book, idsOf(book)); }

Result<void> BookFontListToGlobal(HGLOBAL* list)
{
    *list = 0;
    // Without a table the list stays 0, and that is no failure. A table whose fonts all lack uses
    // gives a block with a count of 0.
    if (!bookOf(storeContext.book).fontTable)
        return {};
    const std::vector<FontListEntry> faces = facesOf(storeContext.book);
    RecordWriter bytes;
    bytes.fields(uint16_t(faces.size()));
    for (const FontListEntry& face : faces)
        bytes.fields(face);

    *list = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, bytes.out.size());
    if (!*list)
        return Status::NoMemory;
    std::ranges::copy(bytes.out, static_cast<std::byte*>(GlobalLock(*list)));
    GlobalUnlock(*list);
    return {};
}

Result<void> BookFontCheckRef(OP record, FontId id, uint32_t mode, WALKCTX* context)
{
    if (id == 0)
        return {};
    // The book under check need not be an open one of the store.
    TRY_SET(const OH handle, ask(ObjGetHdrLong, context->file, HDR_BOOK));
    TRY_SET(const RecordLock book, lockRecord(context->file, handle, ObjectClass::Book));
    // The id must be listed before its record is looked at, so that a stray offset isn't followed.
    if (book.as<BookRecord>() && isListed(book.op(), id) && recordAt(book.op(), id))
        return {};
    return Walk(record, mode, *context).in("FDESC").fail(WalkFinding::Unreadable, id);
}

Result<void> checkFontTable(OP book, uint32_t mode, WALKCTX* context)
{
    if (const uint16_t table = bookOf(book).fontTable)
        TRY(checkTable(Walk(book, mode, *context).in("FDescTab"), table));
    return {};
}

}
