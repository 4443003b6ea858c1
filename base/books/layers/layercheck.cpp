// The part of pages and backgrounds in the walk through a book. Findings name the
// layer by its id.

#include "base/books/inner/layers.h"

#include "base/books/widgetlists.h"
#include "base/display/storedimages.h"
#include "base/model/pagerequests.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

namespace base {
namespace {

// As many as fit a segment.
constexpr uint16_t mostRecordFields = 1092;

// Walks a page or background from its own block outwards: links and script, then the object and ID
// tables, properties and images, and last what only one of the two kinds has. The layer is entered
// before anything is followed, so a second arrival returns at once and links that lead back cannot
// loop. Deeper checks run only when the walk asks for them, and some wrong values are mended if it
// allows that.
template<class R> Status visitTable(const Walk& walk, uint16_t offset, ObjectClass tableClass)
{
    TRY_SET(const R* table, walk.near<R>(offset));
    TRY(walk.require(classOf(table) == tableClass));
    return walk.visitNear(offset);
}

// The candidate handle joins the background's own near offset with the given segment, so a page is
// expected at the same offset in its segment. The record must exist before it is asked for its
// class.
bool holdsPage(const Walk& walk, uint16_t segment)
{
    const OH page = MAKELONG(nearOffsetOf(walk.op()), segment);
    if (!walk.context().hasRecord(page))
        return false;
    const auto found = walk.context().send(page, StoreMessage::GetClass, 0, 0);
    return found && ObjectClass(*found) == ObjectClass::Page;
}

Status walkBackground(const Walk& walk, BackgroundRecord& background)
{
    if (walk.translates()) {
        // Done before the checks below, so that they see the fields as synchronised.
        TRY(BackgroundSyncRecordFields(&background, nullptr, 0, 1));
        walk.touch();
    }
    if (!walk.checks())
        return Status::Ok;

    // The hidden page is in no list, where it could be counted.
    if (background.id != noLayerNumber) {
        const auto counted = getProperty(&background, Property::CountedPages);
        TRY(walk.require(bool(counted)));
        TRY(walk.requireOrMend(background.pageCount == *counted, [&] { background.pageCount = uint16_t(*counted); }));
    }
    if (background.heldPage != BackgroundRecord::noPage && !(walk.mode() & WALK_TRUSTS_TEXT_PAGE))
        TRY(walk.requireOrMend(holdsPage(walk, background.heldPage),
                               [&] { background.heldPage = BackgroundRecord::noPage; }));
    // There is no mending here: 1092 fields pass, 1093 fail the walk.
    return walk.require(background.recordFieldCount <= mostRecordFields);
}

}

Status walkLayer(const Walk& plain)
{
    const OP layer = plain.op();
    const bool isPage = classOf(layer) == ObjectClass::Page;
    // The size must be proven before any field of the layer, even its id, is read.
    TRY(plain.block(layer, isPage ? sizeof(PageRecord) : sizeof(BackgroundRecord)));
    LAYERREC& record = layerOf(layer);
    const Walk walk = plain.about(record.id);
    TRY_SET(const bool firstTime, walk.enter());
    if (!firstTime)
        return Status::Ok;

    if (walk.checks())
        TRY(walk.require(record.version == LAYERREC::currentVersion));
    // A collecting walk visits the page's background first and then, like the others, follows the
    // link to it.
    if (isPage && walk.collects())
        TRY(walk.visit(pageOf(layer).background));
    if (isPage)
        TRY(walk.link(pageOf(layer).background));
    TRY(walk.link(record.book));
    TRY(walk.script(record.script, record.scriptForm));
    TRY(visitTable<OBJTABLE>(walk, record.objectTable, ObjectClass::ObjectTable));
    TRY(visitTable<IDTABLE>(walk, record.idTable, ObjectClass::IdTable));
    TRY(walk.userProperties(record.userProperties));
    TRY(walkImageList(walk));
    if (walk.checks()) {
        TRY(checkExtra(walk));
        TRY(walk.sharedScript(record.sharedScript));
        for (const uint16_t list : record.widgetLists)
            if (list != 0)
                TRY(CdbCheckWidgetList(layer, list, walk.mode(), &walk.context()));
    }
    return isPage ? walkRecordTexts(walk) : walkBackground(walk, backgroundOf(layer));
}

}
