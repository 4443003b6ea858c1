// Copies a page or background into another book. The segment is copied as it is; then each
// number in it that means something outside of it is replaced by the target's.
//
// Until that is done the copy names what isn't its own. So it is never freed through its
// class: each step says how it is undone.

#include "base/authoring/inner/import.h"

#include "base/display/storedimages.h"
#include "base/model/button.h"
#include "base/model/containers.h"
#include "base/model/handlers.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "base/model/walk.h"
#include "base/store/classtable.h"
#include "base/store/core.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "platform/endrequest.h"
#include "platform/text.h"

#include <map>

namespace base {
namespace {

// Gives the copy its own handles, and its own huge data.
class Renumbering final : public WALKCTX {
public:
    // The map goes from segments of the source to those of the target. It holds only the segments
    // that a layer may point into.
    Renumbering(Import& import, std::map<uint16_t, uint16_t> segments) : import_(import), segments_(std::move(segments))
    {
        file = import.target.file;
    }

    Result<OH> translateHandle(OH record) override
    {
        const auto found = segments_.find(HIWORD(record));
        if (found == segments_.end())
            return Status::Damaged;
        // The high word names the segment, the low word the place in it. The segment was copied as
        // it is, so the place stays: with 0x12 mapped to 0x35, 0x00120040 becomes 0x00350040. A
        // segment that isn't in the map means damage.
        return OH(MAKELONG(LOWORD(record), found->second));
    }

    Result<uint16_t> translateHugeData(uint16_t id) override
    {
        // Called without a buffer first, to learn the size.
        TRY_SET(const uint32_t size, ask(HugeGetData, import_.source.file, id, nullptr, 0));
        std::vector<std::byte> bytes(size);
        TRY(ask(HugeGetData, import_.source.file, id, bytes.data(), size));
        TRY_SET(const uint16_t copy, HugeNewData(file, size));
        // Registered before the bytes are written, so that a failed write frees the new data as
        // well.
        import_.onFailure([book = file, copy] { (void)HugeFreeData(book, copy); });
        TRY(HugePutData(file, copy, bytes.data(), size));
        return copy;
    }

    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        TRY_SET(const RecordLock lock, lockRecord(file, record));
        // An extension has copied its own data when it was told of the other book.
        if (ClassRowOfObject(lock.op()).linked)
            return ask(GraphicMsgProc, lock.op(), message, first, second);
        return sendMessage(lock.op(), message, first, second);
    }

    // Translating has no use for the questions from here on. A walk that reports or follows a
    // reference all the same ends the copy as Damaged.
    Result<uint32_t> reportReference(ObjectClass, OH, WalkReference, uint32_t) override { return Status::Damaged; }
    Status refer(OH) override { return Status::Damaged; }
    bool hasRecord(OH) override { return false; }
    bool hasResource(ResourceType, uint16_t) override { return false; }
    bool hasHugeData(uint16_t, uint32_t) override { return false; }
    Status report(OP, uint32_t) override { return Status::Ok; }

private:
    Import& import_;
    const std::map<uint16_t, uint16_t> segments_;
};

// Null for a class that has none.
Stored<uint16_t>* fontOf(OP object)
{
    return classOf(object) == ObjectClass::Button ? &buttonOf(object).font
        : isTextClass(classOf(object))            ? &fieldOf(object).font
                                                  : nullptr;
}

}

// The class counts are noted before anything is copied. As the first undoing registered it runs
// last, and so sets the counts right whatever the other steps did to them.
Import::Import(BookEntry& from, BookEntry& to) : source(from), target(to)
{
    std::vector<std::pair<CLASSENTRY*, uint32_t>> counts;
    for (CLASSENTRY* const entry : classEntriesOf(target.classes))
        counts.emplace_back(entry, entry->objectCount);
    onFailure([counts] {
        for (const auto& [entry, count] : counts)
            entry->objectCount = count;
    });
}

Import::~Import()
{
    // Some undoings, such as releasing a font, name no book and work on that of the context.
    setContextBook(target);
    // From the last step to the first, since later steps build on earlier ones: what lies in a
    // copied segment is undone before the segment is freed.
    for (; !undo_.empty(); undo_.pop_back())
        undo_.back()();
}

// A background of 0 says that the layer is itself a background; otherwise the layer is a page and
// the copy will stand on that one.
Result<OH> Import::copyLayer(OH layer, OH background)
{
    if (IsBreakAsked())
        return Status::Cancelled;
    const ObjectClass layerClass = background ? ObjectClass::Page : ObjectClass::Background;
    TRY_SET(const RecordLock originalLock, lockRecord(source.file, layer, layerClass));
    TRY_SET(const OH handle, ObjCopySeg(source.file, layer, target.file));
    onFailure([file = target.file, handle] { (void)ask(ObjFreeSeg, file, handle); });
    TRY_SET(const RecordLock copyLock, lockRecord(target.file, handle));
    const OP original = originalLock.op(), copy = copyLock.op();

    const RebindRequest rebind{source.file, target.file, target.record, copy};
    // Must come before the walk: an object of a linked class copies its own data here, and
    // Renumbering::send relies on that.
    TRY(sendMessage(original, StoreMessage::RebindToBook, &rebind));
    if (layerOf(copy).userProperties != noNearHandle)
        ImageListDiscard(copy, 1);
    // A layer's handles lead into itself, into its book or, for a page, into its background.
    // Mapping the last puts the copied page on its new background.
    std::map<uint16_t, uint16_t> segments = {{HIWORD(layer), HIWORD(handle)},
                                             {HIWORD(source.handle), HIWORD(target.handle)}};
    if (background)
        segments[HIWORD(pageOf(original).background.get())] = HIWORD(background);
    Renumbering renumbering(*this, std::move(segments));
    TRY(Walk(copy, uint16_t(WalkMode::Translate), renumbering).visit(handle));

    TRY(copyScript(original, copy, layerOf(copy).script, layerOf(copy).scriptForm));
    TRY(copyResources(resourcesOfLayer(copy)));
    // Size and entries are looked up anew each time, because copying a script can add to the
    // copy's segment or take from it.
    for (size_t i = 0; i < idTableEntries(idTableOfLayer(copy)).size(); i++) {
        const uint16_t offset = idTableEntries(idTableOfLayer(copy))[i].object;
        // The same offset serves for both, as the segment was copied whole; it must name an object
        // in each.
        if (!scriptedObjectAt(original, offset) || !scriptedObjectAt(copy, offset))
            return Status::Damaged;
        TRY(copyWhatObjectUses(ObjNearToOP(original, offset), ObjNearToOP(copy, offset)));
    }
    for (size_t i = 0; background && i < recordTextsOfPage(copy).size(); i++) {
        const OP text = ObjNearToOP(copy, recordTextsOfPage(copy)[i]);
        TRY(copyResources(resourcesOfText(text)));
        TRY(copyFontsOfText(text));
    }
    touchQuietly(copy);
    return handle;
}

void Import::noteCopy(ObjectClass objectClass, uint32_t number, uint32_t numberOfCopy)
{
    copies_[StoredReference::partOf(objectClass, number)] = numberOfCopy;
}

void Import::settle(OP owner, Stored<uint16_t>& userProperties, const BookEntry& holder) const
{
    // A reference to page 7 of the source, copied as 31, loses its book and gets 31. One to page
    // 9, which stayed behind, keeps its 9 and gets the source's name as seen from the target.
    editReferencesInUserProperties(owner, userProperties, [&](StoredReference& reference) {
        const std::string book = bookPathFrom(holder, reference.book);
        // The stored book name is read from the holder's side. Only a reference into the source,
        // with an owner that was copied, finds an entry.
        const auto copy =
            reference.owner && lstrcmpi(book, source.path) == 0 ? copies_.find(*reference.owner) : copies_.end();
        reference.book = copy != copies_.end() ? "" : bookNameIn(target, book);
        if (copy != copies_.end())
            reference.owner->id = copy->second;
    });
}

// The holder is the source although the layer is already in the target: the names in it were
// written there.
void Import::settleReferences(OP layer)
{
    settle(layer, layerOf(layer).userProperties, source);
    for (const OP object : scriptedObjectsOf(layer))
        settle(object, scriptedOf(object).userProperties, source);
}

Status Import::copyResources(const ResourcePlaces& places)
{
    for (const ResourcePlace& place : places) {
        if (place.type == ResourceType::SharedScript && leavesScripts_) {
            *place.storedId = 0;
            continue;
        }
        RESREF original;
        ResMgrMakeRef(source.file, place.type, *place.storedId, &original);
        // One that the target had before stays, used or not.
        const bool isFirstUse = !resources_.storedIds.contains({place.type, *place.storedId});
        // Must be found out before the remapping, which enters the resource in resources_ and in
        // the target.
        const bool isNew = isFirstUse && !ResMgrFindCopy(target.number, &original);
        TRY_SET(const uint16_t storedId, ask(ResMgrRemapRef, target.file, &resources_, &original));
        *place.storedId = storedId;
        // Each use is released by itself. For a resource used three times only the first use can
        // be new, and as undoing goes backwards it is released last.
        onFailure([file = target.file, type = place.type, storedId, isNew] {
            (void)ask(ResMgrReleaseRef, file, type, storedId, isNew);
        });
    }
    return Status::Ok;
}

// Each use is counted by itself, so that fonts of pages that stay behind don't come along.
Status Import::copyFont(Stored<uint16_t>& font)
{
    FDESC description;
    // The font's number means something only in the source's context; the description is then
    // added in that of the target, which stays set.
    setContextBook(source);
    BookFontGetDesc(font, &description);
    setContextBook(target);
    TRY_SET(const FontId copy, ask(BookFontAddRef, &description));
    onFailure([copy] { BookFontRelease(copy); });
    font = copy;
    return Status::Ok;
}

Status Import::copyFontsOfText(OP block)
{
    constexpr FontId fontOfField = 1;
    // Runs numbered 0 or 1 keep their number; the font of the field itself is copied in
    // copyWhatObjectUses.
    for (TextRun& run : runsOfText(block))
        if (run.font > fontOfField)
            TRY(copyFont(run.font));
    return Status::Ok;
}

Status Import::copyScript(OP original, OP copy, Stored<uint16_t>& script, uint8_t form)
{
    if (script != 0 && leavesScripts_) {
        // A near script came along with the segment and has to be taken out of it. In any other
        // form the number still names the source's script, so it is only cleared and nothing is
        // freed.
        if (ScriptStorage(form) == ScriptStorage::Near)
            CdbRemoveObjScript(copy, ScriptPlace::of(script, form));
        script = 0;
        if (isLayer(copy))
            layerOf(copy).scriptForm = 0;
        else
            scriptedOf(copy).scriptForm = 0;
        return Status::Ok;
    }
    // A short one has come with the segment.
    if (script == 0 || ScriptStorage(form) != ScriptStorage::Records)
        return Status::Ok;
    TRY_SET(const ScriptPlace place, CdbCopyObjScript(copy, original, ScriptPlace::of(script, form)));
    // Finds the owner by its handle, since the lock under which the copy was made is gone by then.
    onFailure([file = target.file, owner = handleOfRecord(copy), place] {
        if (const auto lock = lockRecord(file, owner))
            CdbRemoveObjScript(lock->op(), place);
    });
    script = place.handle;
    // It may have become short enough for the segment.
    if (isLayer(copy))
        layerOf(copy).scriptForm = uint8_t(place.storage) & 3;
    else
        scriptedOf(copy).scriptForm = uint8_t(place.storage) & 3;
    return Status::Ok;
}

// Called for each entry of the layer's id table. Until it is done, script, resources and fonts of
// the copy are still numbers of the source.
Status Import::copyWhatObjectUses(OP original, OP copy)
{
    TRY(copyScript(original, copy, scriptedOf(copy).script, scriptedOf(copy).scriptForm));
    TRY(copyResources(resourcesOfObject(copy)));
    // A font of 0 is left as it is, and a class without a font gives null.
    if (Stored<uint16_t>* const font = fontOf(copy); font && *font != 0)
        TRY(copyFont(*font));
    for (const OP text : textsOfObject(copy))
        TRY(copyFontsOfText(text));
    return Status::Ok;
}

}
