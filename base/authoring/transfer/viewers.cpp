// Viewers in a transfer stream: their number, then each record with its texts, script, user
// properties and resources. A viewer that is read gets a new id.

#include "base/authoring/inner/elements.h"

#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/root.h"
#include "base/model/storedreferences.h"
#include "base/model/viewer.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

namespace base {
namespace {

// Clears what lies elsewhere in the store and follows the record. The ids of icon, menu bar and
// shared script stay, since the reader needs them to tell what comes.
ViewerRecord withoutParts(ViewerRecord viewer)
{
    viewer.caption = viewer.defaultPage = viewer.script = 0;
    viewer.userProperties = noNearHandle;
    viewer.scriptForm = 0;
    return viewer;
}

Status writeViewer(XFERSTREAM* stream, ViewerRecord& viewer)
{
    // Comes first, since a reader accepts the current version of the record and no other.
    TRY(ViewerUpgrade(&viewer));
    const ViewerRecord bare = withoutParts(viewer);
    TRY(written(XferWriteWord(stream, uint16_t(ObjectClass::Viewer)) && XferWriteBlock(stream, &bare, sizeof bare)));
    TRY(writeNearString(stream, &viewer, viewer.caption));
    TRY_SET(const std::string_view page, storedText(ObjNearToOP(&viewer, viewer.defaultPage)));
    // The default page is written as text that names its book, because in another book the bare
    // name would mean another page.
    TRY(writeString(stream, pageTextFrom(*BookFindByNumber(fileOfRecord(&viewer)), page, OwnBook::Named)));
    TRY(writeScriptAndProperties(stream, viewer));
    TRY(writeHeldResource(stream, ResourceType::Icon, viewer.icon));
    TRY(writeHeldResource(stream, ResourceType::Menu, viewer.menuBar));
    if (viewer.sharedScript != 0)
        TRY(writeSharedScript(stream, &viewer, viewer.sharedScript));
    return sendMessage(&viewer, StoreMessage::WriteExtraData, stream).status();
}

Result<OP> readViewer(XFERSTREAM* stream, const BookEntry& book)
{
    ViewerRecord stored;
    TRY_SET(const uint16_t kind, XferReadWord(stream));
    TRY(readBlock(stream, &stored, sizeof stored));
    // Checked before anything is made in the book, so there is nothing to undo yet.
    if (ObjectClass(kind) != ObjectClass::Viewer || stored.version != ViewerRecord::currentVersion)
        return Status::Damaged;

    TRY_SET(const uint16_t offset, ask(ObjNewNear, book.viewers, kind, sizeof stored));
    // Copies the stripped record into the new place and then works on that place, no longer on the
    // copy.
    ViewerRecord& viewer = viewerOf(ObjNearToOP(book.viewers, offset)) = withoutParts(stored);
    // Each stays 0 until its resource has been read into this book. If reading fails in between,
    // the record doesn't name resources that it has no share in.
    viewer.icon = viewer.menuBar = viewer.sharedScript = 0;
    (void)RootAddClassUse(&viewer);
    // Frees the record on every error, up to and including a refusal by the book below.
    AtExit giveUp([&] { (void)ask(ObjFreeNear, book.viewers, offset); });

    TRY(readNearString(stream, &viewer, viewer.caption));
    TRY_SET(const std::string page, readString(stream));
    // The text from the stream is turned into a name as seen from this book.
    TRY_SET(viewer.defaultPage, ObjSetNearString(&viewer, 0, pageNameIn(book, page).c_str()));
    TRY(readScriptAndProperties(stream, viewer));
    TRY_SET(viewer.icon, readHeldResource(stream, ResourceType::Icon, stored.icon));
    TRY_SET(viewer.menuBar, readHeldResource(stream, ResourceType::Menu, stored.menuBar));
    if (stored.sharedScript != 0)
        TRY(readSharedScript(stream, &viewer, viewer.sharedScript));
    TRY(readExtraData(stream, &viewer));
    // Comes last, so the book gets to know of a viewer when all its parts are there.
    TRY(sendMessage(book.record, StoreMessage::NewViewer, ObjectClass::Viewer, offset));
    giveUp.cancel();
    return OP(&viewer);
}

}

Result<GlobalBlock> XferWriteViewers(std::span<const OP> viewers)
{
    return writeStream([&](XFERSTREAM* stream) {
        TRY(written(XferWriteWord(stream, uint16_t(viewers.size()))));
        for (const OP viewer : viewers)
            TRY(writeViewer(stream, viewerOf(viewer)));
        return Status::Ok;
    });
}

// All or none: the viewers read so far are taken out of the book again when a later one fails.
// With three in the stream and the third damaged, the first two go.
Result<std::vector<OP>> XferReadViewers(HGLOBAL block)
{
    const BookEntry& book = *BookFindByNumber(storeContext.file);
    std::vector<OP> viewers;
    // Holds the list by reference, so it sees the viewers that are added after this line.
    AtExit giveUp([&] {
        for (const OP viewer : viewers)
            (void)sendMessage(book.viewers, StoreMessage::RemoveObject, nearOffsetOf(viewer));
    });
    TRY(readStream(block, [&](XFERSTREAM* stream) {
        TRY_SET(const uint16_t count, XferReadWord(stream));
        // Room is made beforehand, so that adding to the list can't fail for a viewer that the
        // book has already.
        viewers.reserve(count);
        while (viewers.size() < count) {
            TRY_SET(const OP viewer, readViewer(stream, book));
            viewers.push_back(viewer);
        }
        return Status::Ok;
    }));
    giveUp.cancel();
    return viewers;
}

}
