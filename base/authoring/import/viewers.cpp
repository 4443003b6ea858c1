// Copies the viewers of one book into another. A new viewer is whole after each step, so
// that it can be removed like any other.

#include "base/authoring/inner/import.h"

#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/layer.h"
#include "base/model/scripts.h"
#include "base/model/transfer.h"
#include "base/model/userproperties.h"
#include "base/model/viewer.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/memory.h"
#include "platform/text.h"

namespace base {
namespace {

// Brings viewers from the source book into the target in two passes. The first makes a record for
// each viewer that qualifies, then fills in its settings, texts, user properties, script and
// resources, and notes the old and new ids. The second settles the references in the user
// properties of the new viewers, and has to wait until all ids are noted, because one viewer may
// refer to another that is copied later.
Result<std::vector<ViewerRecord*>> viewersOf(const BookEntry& book)
{
    std::vector<ViewerRecord*> viewers;
    for (const IdEntry& entry : idTableEntries(ObjNearToOP(book.viewers, windowSegmentOf(book.viewers).idTable))) {
        TRY_SET(viewers.emplace_back(), storedNear<ViewerRecord>(book.viewers, entry.object));
    }
    return viewers;
}

std::string nameOf(const ViewerRecord& viewer)
{
    // The name may fill its array without a closing zero, hence the bounded length. Lower case
    // makes "Tools" and "TOOLS" the same name.
    return CharLower({viewer.name, strnlen(viewer.name, sizeof viewer.name)});
}

// All that leads nowhere else.
void takeSettings(ViewerRecord& copy, const ViewerRecord& original)
{
    // The whole record is overwritten and the copy's own values are then put back. A field that is
    // added to ViewerRecord is thus copied as it stands, unless it is listed here; one that holds
    // an offset or id of its own book must be.
    const ViewerRecord own = copy;
    copy = original;
    for (const auto field :
         {&ViewerRecord::caption, &ViewerRecord::userProperties, &ViewerRecord::defaultPage,
          &ViewerRecord::sharedScript, &ViewerRecord::icon, &ViewerRecord::menuBar, &ViewerRecord::script})
        copy.*field = own.*field;
    copy.id = own.id;
    copy.scriptForm = own.scriptForm;
}

Status copyUserProperties(ViewerRecord& copy, ViewerRecord& original)
{
    XFERSTREAM stream{.memory = GlobalAlloc(GHND, 1)};
    if (!stream.memory)
        return Status::NoMemory;
    // Takes the stream by reference, so it frees the handle that the stream holds at the end.
    const AtExit free([&] { GlobalFree(stream.memory); });
    GlobalLock(stream.memory);
    if (!UserPropWriteStream(&stream, &original, original.userProperties))
        return Status::NoMemory;
    // Turns the stream from writing to reading: after 120 bytes, the limit becomes 120 and the
    // position 0.
    stream.limit = std::exchange(stream.position, 0);
    TRY_SET(copy.userProperties, UserPropReadStream(&stream, &copy));
    return Status::Ok;
}

}

Status Import::copyViewers()
{
    // Taken before anything is copied, since it serves twice: for the names already in use, and
    // below to tell old viewers from new. Two offered viewers with the same name are therefore
    // both copied.
    TRY_SET(const auto present, viewersOf(target));
    TRY_SET(const auto offered, viewersOf(source));
    for (ViewerRecord* const viewer : offered) {
        const std::string name = nameOf(*viewer);
        // Viewers without a name never count as namesakes, so each of them is copied.
        const auto isNamesake = [&](const ViewerRecord* other) { return !name.empty() && nameOf(*other) == name; };
        if (viewer->id != bookOf(source.record).mainViewer && std::ranges::none_of(present, isNamesake))
            TRY(copyViewer(viewer));
    }
    TRY_SET(const auto viewers, viewersOf(target));
    for (ViewerRecord* const viewer : viewers)
        if (std::ranges::none_of(present, [&](const ViewerRecord* old) { return old->id == viewer->id; }))
            settle(viewer, viewer->userProperties, target);
    return Status::Ok;
}

Status Import::copyViewer(OP viewer)
{
    ViewerRecord& original = viewerOf(viewer);
    TRY_SET(const ARG id, sendMessage(target.record, StoreMessage::NewViewer, ObjectClass::Viewer, 0));
    // The message answers with an id. The table turns it into a handle, whose low word is the
    // record's offset in the viewers' segment.
    const OH handle = IdTableLookup(ObjNearToOP(target.viewers, windowSegmentOf(target.viewers).idTable), uint32_t(id));
    TRY_SET(ViewerRecord* const copy, storedNear<ViewerRecord>(target.viewers, LOWORD(handle)));
    // Registered as soon as the record is found, so that a failure in a later step takes it out
    // again. Segment and pointer are captured by value, as the step runs after this method has
    // returned.
    onFailure([segment = target.viewers, copy] {
        (void)sendMessage(segment, StoreMessage::RemoveObject, nearOffsetOf(copy));
    });
    takeSettings(*copy, original);
    touch(copy);

    TRY_SET(const std::string_view caption, storedText(ObjNearToOP(viewer, original.caption)));
    TRY_SET(copy->caption, ObjSetNearString(copy, copy->caption, caption.data()));
    TRY_SET(const std::string_view stored, storedText(ObjNearToOP(viewer, original.defaultPage)));
    std::string page = pageTextFrom(source, stored, OwnBook::LeftOut);
    // Most name their page by its id.
    const auto isPage = [&](const auto& made) { return lstrcmpi(made.first.text(), page) == 0; };
    // If the page came along, the text must name its copy: a page with id 5 that became 12 is
    // named by 12. Otherwise the text stays as it was.
    if (const auto made = std::ranges::find_if(copies_, isPage); made != copies_.end())
        page = StoredReference::Part{made->first.word, made->second}.text();
    TRY_SET(copy->defaultPage, ObjSetNearString(copy, copy->defaultPage, pageNameIn(target, page).c_str()));
    TRY(copyUserProperties(*copy, original));
    noteCopy(ObjectClass::Viewer, original.id, copy->id);
    if (original.script != 0 && !leavesScripts_) {
        TRY_SET(const ScriptPlace place,
                CdbCopyObjScript(copy, viewer, ScriptPlace::of(original.script, original.scriptForm)));
        copy->script = place.handle;
        // The form takes the two low bits of the storage, and has to be set together with the
        // handle, which is read according to it.
        copy->scriptForm = uint8_t(place.storage) & 3;
    }
    // These ids count within their own book, so takeSettings left them out and they go through the
    // properties instead. A book of 0 means there is no resource to set.
    for (const Property property : {Property::Icon, Property::MenuBar, Property::SharedScript}) {
        RESREF resource;
        TRY(getProperty(viewer, property, &resource));
        if (resource.book != 0 && (property != Property::SharedScript || !leavesScripts_))
            TRY(setProperty(copy, property, &resource));
    }
    return Status::Ok;
}

}
