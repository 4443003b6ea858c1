// Copying and deleting by references. Source and target may lie in any two books: each is
// current while its half of the work is done, and the caller's context comes back afterwards.

#include "base/authoring/objectcopies.h"

#include "base/authoring/inner/elements.h"
#include "base/authoring/inner/newcomers.h"
#include "base/books/widgetlists.h"
#include "base/display/damage.h"
#include "base/display/paint.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/engine.h"
#include "base/model/group.h"
#include "base/model/handlercache.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/prepare.h"
#include "base/model/textrecords.h"
#include "base/model/viewer.h"
#include "base/store/trust.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "generated/scripterror.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// What a reference names, current and loaded for as long as this lives. Without a thread nothing
// is recorded for undo, and no group is entered.
class [[nodiscard]] Entered {
public:
    // If the reference names no object, the book and the layer are asked for with null and nothing
    // is locked. The caller must test status() before using record() or layer().
    explicit Entered(VALUE reference)
        : record_(CdbObjectOfVALUEex(reference)),
          book_(record_ ? bookEntryOf(reference) : nullptr),
          layer_(holdLayer(record_ ? layerEntryOf(reference) : nullptr))
    {
        storeContext.thread = nullptr;
        if (auto lock = record_ ? lockNear(record_, nearOffsetOf(record_)) : Status::NotFound)
            lock_ = std::move(*lock);
    }

    // Whatever kept the record from being locked is reported as NotFound.
    Status status() const { return lock_ ? Status::Ok : Status::NotFound; }
    OP record() const { return record_; }
    // In whose segment it lies: a record field may be named as that of a page.
    LAYERENTRY& layer() const { return *layerEntryOfRecord(record_); }

    // A page is drawn together with its background, so both are passed. For a background there is
    // no page to name, and null stands for that.
    void repaint() const
    {
        const bool isPage = layer_->isPage();
        SyncScreensCore(isPage ? layer_->background : layer_.get(), isPage ? layer_.get() : nullptr);
    }

private:
    // The order of the members matters. The context is saved before the book and the layer are
    // entered, and as members are destroyed in reverse, it is restored last, after the locks are
    // gone.
    const SavedContext saved_;
    const OP record_;
    const BookLock book_;
    const HeldLayer layer_;
    RecordLock lock_;
};

bool isHotword(VALUE reference)
{
    return kindOf(reference) == KindCdbGraphic && isHotword(classOfReference(reference));
}

bool isOfClass(VALUE reference, KIND kind, ObjectClass wanted)
{
    return kindOf(reference) == kind && classOfReference(reference) == wanted;
}

bool isViewer(VALUE reference) { return isOfClass(reference, KindCdbGraphic, ObjectClass::Viewer); }
bool isPage(VALUE reference) { return isOfClass(reference, KindCdbLayer, ObjectClass::Page); }
// The objects that can be copied into a layer or a group, deleted one by one, or given another's
// properties. Viewers and pages take ways of their own.
bool isDrawn(VALUE reference)
{
    return kindOf(reference) == KindCdbGraphic && !isHotword(reference) && !isViewer(reference);
}

// The block holds all that the copy needs. The source is left on return, before the target is
// entered, so the two may lie in different books or in the same one.
Result<GlobalBlock> streamOf(VALUE reference, VALUE destination)
{
    const BookEntry* const from = bookEntryOf(reference);
    const BookEntry* const to = bookEntryOf(destination);
    // Set for the time of the writing and restored on return. Scripts are left out if both books
    // are known and the pair of them demands it.
    const Replaced left(areScriptsLeftBehind, from && to && mustLeaveScripts(*from, *to));
    const Entered source(reference);
    TRY(source.status());
    const OP records[] = {source.record()};
    // The page isn't passed: the writer works on the one that `source` has made current.
    if (isPage(reference))
        return failingAs(Status::CopyFailed, XferWritePage(PageAlone::No));
    if (isViewer(reference))
        return failingAs(Status::CopyFailed, XferWriteViewers(records));
    return failingAs(Status::NoMemory, XferWriteSelection(records));
}

// Until keep is called the copy belongs to the newcomers, so any failure, even in making the
// reference, removes it from the target again.
Result<VALUE> insertObject(const Entered& target, HGLOBAL block, int offset)
{
    Newcomers newcomers(target.layer());
    TRY(newcomers.read(block, Arrival::Pasted));
    TRY(newcomers.place(offset));
    // The stream was written from a single record, so the first object is the copy itself.
    const OP copy = newcomers.objects().front();
    // The copy is placed in the layer first, and from there it moves into the group.
    if (isGroup(target.record()))
        TRY(ObjectMoveToContainer(copy, target.record()));
    VALUE reference;
    if (!CdbRefOfObject(copy, &reference))
        return Status::NoMemory;
    newcomers.keep();
    target.repaint();
    return reference;
}

Result<VALUE> copy(VALUE object, VALUE destination, int offset)
{
    // The block is finished before the target is entered, so a source that can't be copied leaves
    // the target untouched.
    TRY_SET(const GlobalBlock block, streamOf(object, destination));
    const Entered target(destination);
    TRY(target.status());
    // The offset plays no part for pages or viewers. A page is inserted by the target page, and
    // the number that comes back is its id, from which the reference is made.
    if (isPage(object)) {
        TRY_SET(const uint32_t number, PageInsertFromBlock(target.record(), block.handle(), nullptr));
        return ask(CdbCreatePageRef, destination, PageBy::Id, number);
    }
    if (isViewer(object)) {
        TRY_SET(const auto viewers, XferReadViewers(block.handle()));
        return ask(CdbCreateGraphicRef, destination, ObjectClass::Viewer, ObjectBy::Id, viewerOf(viewers.front()).id);
    }
    return insertObject(target, block.handle(), offset);
}

// A viewer goes into a book, a page to a page, and a drawn object into a layer or a group. Other
// pairs are refused before anything is read, hotwords among them.
bool mayCopy(VALUE object, VALUE target)
{
    if (isViewer(object))
        return kindOf(target) == KindCdbBook;
    if (isPage(object))
        return isPage(target);
    return isDrawn(object) && (kindOf(target) == KindCdbLayer || isOfClass(target, KindCdbGraphic, ObjectClass::Group));
}

// The book tells its clients.
Result<int> deletePage(VALUE page, CDBID instance)
{
    if (isTextInMidChange(nullptr))
        return Status::Protected;
    TRY_SET(const ARG number, getProperty(0, page, Property::IdNumber));
    // A page that some thread shows is left alone. The result is 0 without an error, as it is for
    // the last page of a book below.
    if (PageInAnyView(layerEntryOf(page)))
        return 0;
    TRY_SET(const Reference book, askReference(CdbBookOfVALUE, page));
    const SavedContext saved;
    // The status is kept apart from the result so that OnlyPage can be told from a real failure.
    const Status deleted = sendMessage(instance, *book, StoreMessage::DeletePage, number).status();
    if (deleted == Status::OnlyPage)
        return 0;
    TRY(deleted);
    return 1;
}

Result<int> deleteObject(VALUE reference, CDBID instance)
{
    // One that was deleted before is no error; one that can't be reached is.
    const Status reached = getProperty(0, reference, Property::IdNumber).status();
    if (reached == Status::NotFound && bookEntryOf(reference))
        return 0;
    TRY(reached);
    const Entered object(reference);
    TRY(object.status());
    if (isTextInMidChange(object.record()))
        return Status::Protected;
    // A group of two can't lose a member, since one alone would remain. This too gives 0 and no
    // error.
    if (!groupCanSpare(object.record(), 1))
        return 0;
    // The thread is looked up by the client's number, because entering the object has cleared the
    // current one.
    THREADREC* const thread = findThread(instance);
    // The selection lists objects by offset, so the object must leave it before its record goes.
    // This is tried if the client shows this very layer and has no viewers selected; the result
    // tells whether the object was selected.
    const bool wasSelected = thread && thread->layer() == &object.layer() && !thread->selection.viewers
        && SelRemove(thread, nearOffsetOf(object.record()));
    // The layer lets go of the object before the record is discarded. In the other order it would
    // list one that is gone.
    TRY(sendMessage(object.layer().record, StoreMessage::RemoveObject, nearOffsetOf(object.record())));
    discardStreamedObject(object.record());
    object.repaint();
    // Looked up again by number, as the steps above may have ended the thread. The pointer from
    // before must not be used here.
    if (THREADREC* const still = wasSelected ? findThread(instance) : nullptr)
        SelNotifyChanged(still);
    return 1;
}

// Each keeps its id and its place, and gets all else from the other, members and hotwords too.
void exchangeContents(OP one, OP other)
{
    const uint16_t first = nearOffsetOf(one), second = nearOffsetOf(other);
    // Members name their owner by offset, and the contents are about to change places. With the
    // two at 100 and 200, an owner of 100 becomes 200 and the reverse; others stay. Without this,
    // members would point to the record that no longer lists them.
    for (const IdEntry& entry : idTableEntries(idTableOfLayer(principalOf(one)))) {
        const OP object = scriptedObjectAt(one, entry.object);
        // Hotwords of a record field are passed over. The text goes back to its field at the end,
        // and they stay with it.
        if (!object || classOf(object) == ObjectClass::RecordHotword)
            continue;
        Stored<uint16_t>& owner = scriptedOf(object).owner;
        owner = owner == first ? second : owner == second ? first : owner.get();
    }
    auto* const bytes = static_cast<std::byte*>(one);
    // The size is taken from one of the two, so both must be of the same class. The caller has
    // tested that.
    std::swap_ranges(bytes, bytes + ClassRowOfObject(one).constants.instanceSize, static_cast<std::byte*>(other));
    // The swap of all bytes moved the id and the owner too. A second swap puts them back where
    // they were.
    std::swap(scriptedOf(one).id, scriptedOf(other).id);
    std::swap(scriptedOf(one).owner, scriptedOf(other).owner);
    // That is the page's.
    if (classOf(one) == ObjectClass::RecordField)
        std::swap(fieldOf(one).text, fieldOf(other).text);
}

// The copy is whole before the target gives up anything.
Status XferReadObjectProps(LAYERENTRY& layer, OP target, HGLOBAL block)
{
    // There is no call to keep, and that is intended: after the exchange the newcomer holds the
    // target's old contents, and the destructor discards these. After an earlier failure it
    // discards the unused copy.
    Newcomers stand(layer);
    TRY(stand.read(block, Arrival::InPlaceOfAnother));
    const OP copy = stand.objects().front();
    if (classOf(copy) != classOf(target))
        return Status::Failed;
    TRY_SET(const int depth, depthOfGroup(copy));
    // The copy's own nesting is added to that around the target: a copy 3 deep within 2 groups
    // makes 5. It is tested while the target is still unchanged.
    if (groupsAround(target) + depth > deepestGroup)
        return Status::GroupsTooDeep;
    // The target leaves the lists with its old contents and is entered again with the new ones. If
    // it can't leave them, nothing has been exchanged yet.
    TRY(CdbRemoveFromWidgetLists(target));

    resetFocusOfObject(target);
    // This marks the old area, so it must come before the exchange. The new area is marked at the
    // end.
    InvalidateObject(target);
    releaseLoadedObjects(target, RELEASE_ALL);
    exchangeContents(target, copy);
    touch(target);
    // Handlers that were found for the old contents may be cached, and the target now has those of
    // the copy.
    HCachePurge();
    NotifyParentGroupBounds(target);
    // A failure here is held back until the end. The contents have changed by now, so the target
    // must still be prepared and redrawn.
    const Status listed = CdbAddToWidgetLists(target).status();
    TRY(prepareIn(layer, target));
    if (ClassRowOfObject(target).has(Behaviour::PlacesWindow))
        TRY(InstCheckLayerViewers(target));
    ObjRedrawByFlags(target, DAMAGE_ORDER | DAMAGE_LEVELS | DAMAGE_OVERLAPS);
    return listed;
}

Result<int> copyProperties(VALUE source, VALUE destination)
{
    if (!layerEntryOf(destination))
        return Status::NoSuchPage;
    // It is enough to test the destination, as the caller has made sure that both references have
    // the same class.
    if (!isDrawn(destination))
        return Status::CannotDetach;
    TRY_SET(const GlobalBlock block, streamOf(source, destination));
    const Entered target(destination);
    TRY(target.status());
    if (isTextInMidChange(target.record()))
        return Status::Protected;
    TRY(XferReadObjectProps(target.layer(), target.record(), block.handle()));
    target.repaint();
    return 1;
}

// Runs the work and turns its status into an error in the packet, with `failed` as the result. An
// instance of 0 means that no client is checked.
template<class T> T reportingTo(ENVPACKET* packet, CDBID instance, T failed, auto work)
{
    STATUS status = 0;
    const T result = answer(&status, [&]() -> Result<T> {
        if (instance)
            TRY(InstValidate(instance));
        return work();
    });
    if (status == 0)
        return result;
    CDBsetPLErr(packet, SeverityNumber, Status(status));
    return failed;
}

// It returns nothing. Callers put it before a comma, so that the value after the comma is what
// they return.
void refuse(ENVPACKET* packet, ScriptError error, VALUE reference)
{
    CDBsetPLErr(packet, SeverityValue, error, reference);
}

}

VALUE CdbCopyObjectVALUE(ENVPACKET* packet, int offset, CDBID instance, VALUE object, VALUE target)
{
    if (!mayCopy(object, target))
        return refuse(packet, ScriptError::CannotCopyObject, target), noValue;
    return reportingTo(packet, instance, noValue, [&] { return copy(object, target, offset); });
}

// The result is 1 if something was deleted. A 0 may be a quiet refusal or a failure, and the
// packet tells which. Viewers end up as WrongKind, since they are neither pages nor drawn.
int CdbDeleteObjectVALUE(ENVPACKET* packet, CDBID instance, VALUE object)
{
    if (isHotword(object))
        return refuse(packet, ScriptError::ValueNotValidHere, object), 0;
    return reportingTo(packet, instance, 0, [&]() -> Result<int> {
        if (isPage(object))
            return deletePage(object, instance);
        return isDrawn(object) ? deleteObject(object, instance) : Status::WrongKind;
    });
}

int CdbCopyObjectPropertiesVALUE(ENVPACKET* packet, CDBID instance, VALUE source, VALUE target)
{
    // Copying an object onto itself is a success at once, without a look at the client or the
    // object.
    if (source == target)
        return 1;
    if (classOfReference(source) != classOfReference(target))
        return refuse(packet, ScriptError::DifferentObjectTypes, target), 0;
    return reportingTo(packet, instance, 0, [&] { return copyProperties(source, target); });
}

}
