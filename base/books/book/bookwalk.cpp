// The book record's part in the walk. All pages, backgrounds and viewers are reached from here.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/model/requests.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// Follows what a book record refers to, either just to reach it or to check it as well. walkBook
// enters the record once per walk, and walk.checks() then decides between walkReferences and
// check. Both use walkList for the pages and the backgrounds. A check stops at the first step that
// fails, though a few flaws are mended in the record instead.
constexpr uint32_t numberLimit = 0xFFFF0000;

Status walkList(const Walk& walk, const LayerListHead& list)
{
    // The limit counts in a checking walk alone; a plain one follows the list whatever the number
    // is.
    TRY(walk.require(!walk.checks() || list.nextNumber <= numberLimit));
    TRY(walkDirectory(walk, list.directory));
    return walkNameIndex(walk, list.nameIndex);
}

Status walkReferences(const Walk& walk, BookRecord& book)
{
    TRY(walk.child(book.hiddenPage));
    TRY(walk.child(book.windowSegment));
    TRY(walk.script(book.script, book.scriptForm));
    TRY(walkList(walk, book.pages));
    TRY(walkList(walk, book.backgrounds));
    return walk.userProperties(book.userProperties);
}

Status checkExtra(const Walk& walk, BookRecord& book)
{
    constexpr size_t firstVersionSize = 4;
    constexpr uint16_t lastControlStyle = 2;
    if (book.extra == noNearHandle)
        return Status::Ok;
    const auto* const extra = static_cast<const BookExtra*>(ObjNearHandleToOP(&book, book.extra));
    // No loss worth a finding: a new one is made when it is needed.
    if (storedBytesFrom(extra) < firstVersionSize) {
        // Fewer than 4 bytes can't hold even version 1, so the reference is cleared. A longer
        // block with an unknown version is a finding.
        book.extra = noNearHandle;
        walk.touch();
        return Status::Ok;
    }
    const auto size = BookExtraSize(extra);
    TRY(walk.require(bool(size)));
    TRY(walk.block(extra, *size));
    return walk.require(extra->controlStyle <= lastControlStyle);
}

Status checkPrintBlock(const Walk& walk, uint16_t nearOffset)
{
    if (nearOffset == 0)
        return Status::Ok;
    TRY_SET(const auto* const length, walk.near<Stored<uint16_t>>(nearOffset));
    // The block is the length word and the bytes it counts: a length of 100 makes 102. The highest
    // length allowed, 0xFFFD, gives 0xFFFF in total, still a 16-bit size.
    TRY(walk.require(*length < 0xFFFE));
    return walk.block(length, sizeof *length + *length);
}

Status checkMainViewer(const Walk& walk, const BookRecord& book)
{
    if (fileOfRecord(&book) == 0)
        return walk.fail(WalkFinding::NoOwner);
    // Asks the window segment for the viewer by id. A low word of 0 means that the book names a
    // main viewer that isn't there.
    const auto viewer =
        walk.context().send(book.windowSegment, StoreMessage::FindMember, toArg(FindBy::Id), book.mainViewer);
    return walk.require(viewer && LOWORD(*viewer) != 0);
}

Status check(const Walk& walk, BookRecord& book)
{
    constexpr uint8_t lastHotwordStyle = 5;
    for (const uint16_t password : book.passwords)
        TRY(walk.nearText(password));
    TRY(walk.child(book.hiddenPage));
    // Pages and backgrounds share one limit: 0x7FFF backgrounds leave room for 0x7FFF pages,
    // together 0xFFFE.
    TRY(walk.require(book.backgrounds.count < 0x8000 && book.backgrounds.count + book.pages.count <= 0xFFFE));
    TRY(walkList(walk, book.pages));
    TRY(walkList(walk, book.backgrounds));
    TRY(walk.script(book.script, book.scriptForm));
    TRY(walk.require(book.solidColorsEnabled <= 1));
    TRY(checkExtra(walk.in("ExtraBookStruct"), book));
    // A style of 6 or more becomes 0, if the walk may mend.
    TRY(walk.requireOrMend(book.hotwordStyle <= lastHotwordStyle, [&] { book.hotwordStyle = 0; }));
    TRY(walk.userProperties(book.userProperties));
    TRY(checkFontTable(&book, walk.mode(), &walk.context()));
    if (book.customColors != 0)
        TRY(walk.near<CustomColors>(book.customColors));
    TRY(book.windowSegment != 0 ? walk.child(book.windowSegment) : walk.fail(WalkFinding::BadHandle));
    TRY(walk.about(book.palette).dispensableResource(ResourceType::Palette, book.palette));
    for (const uint16_t block : book.printBlocks)
        TRY(checkPrintBlock(walk.in("PrintProp"), block));
    TRY(walk.sharedScript(book.sharedScript));
    return checkMainViewer(walk, book);
}

}

Status walkBook(const Walk& walk)
{
    TRY_SET(const bool isFirstVisit, walk.enter());
    // Parts of a book can lead back to it, and the walk must not go round in circles.
    if (!isFirstVisit)
        return Status::Ok;
    TRY_SET(auto* const book, walk.record<BookRecord>());
    return walk.checks() ? check(walk, *book) : walkReferences(walk, *book);
}

}
