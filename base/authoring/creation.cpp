// Making objects for a client: at once from a list of points, or step by step as the
// mouse draws them. The record itself: newobject.cpp.
//
// A new object can't be undone: nothing is recorded while it is made, and the log is
// empty afterwards.

#include "base/authoring/creation.h"

#include "base/authoring/drawnobjects.h"
#include "base/authoring/inner/newobject.h"
#include "base/display/damage.h"
#include "base/model/blocks.h"
#include "base/model/handlers.h"
#include "base/model/hostedcontrol.h"
#include "base/model/shapes.h"
#include "base/model/vertices.h"
#include "base/store/classfacts.h"
#include "base/store/classtable.h"
#include "base/store/insertion.h"
#include "base/store/screen.h"
#include "base/store/sources.h"
#include "base/tables/classkinds.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "util/classregistry.h"
#include "util/config.h"

#include <algorithm>
#include <bit>

namespace base {
namespace {

constexpr int unknownCommand = 839;
// The margin, in pixels of the screen, that a coordinate must keep from the limits of 16 bits.
constexpr int guardPixels = 5;
constexpr int insertedSize = 1000;  // page units

// The object that is being drawn by hand. Undo is suspended while there is one.
struct Drawing {
    // The object is held by numbers and not by pointer, because records may move or vanish between
    // two commands. objectBeingDrawn finds it anew each time.
    CDBID client;
    ObjFile file;
    OH layer;
    uint32_t id;
};
// There is one for all clients. While one of them draws, no other can start.
std::optional<Drawing> drawing;
bool finishing = false;

Result<THREADREC*> enterForCreation(CDBID handle)
{
    // Success without a thread means that there is nothing to draw on, and it is made an error
    // here so that callers needn't test for null.
    TRY_SET(THREADREC* const thread, enterShown(handle));
    if (!thread)
        return Status::WrongState;
    return thread;
}

Status checkClass(ObjectClass objectClass)
{
    const CLASSROW* const row = storeContext.classes->find(objectClass);
    if (!row)
        return Status::UnknownClass;
    // A group without members would be of no use.
    const bool drawn = row->has(Behaviour::Graphic) || row->linked;
    // Creation writes the fields of a GraphicRecord, so a class with a smaller record is refused.
    // Linked classes count as drawn even without the Graphic behaviour.
    return drawn && objectClass != ObjectClass::Group && row->constants.instanceSize >= sizeof(GraphicRecord)
        ? Status::Ok
        : Status::CannotBeDrawn;
}

// A record field belongs to the background even while a page is shown. Other objects go where the
// selection is.
OP layerFor(THREADREC& thread, ObjectClass objectClass)
{
    return objectClass == ObjectClass::RecordField ? thread.background->record : ViewLayerOfSelection(&thread);
}

// Not a record field that is drawn while a page shows.
Status selectAlone(THREADREC& thread, OP object)
{
    if (principalOf(object) != ViewLayerOfSelection(&thread))
        return Status::Ok;
    thread.selection = {};
    return addToSelection(thread, nearOffsetOf(object), GroupRule::Apply);
}

// Without a choice of the user's it is one that was drawn.
Status askControl(OP object, const OLEUIINSERTOBJECT* chosen = nullptr)
{
    if (!ClassRowOfObject(object).isControl)
        return Status::Ok;
    const ControlOrigin origin = chosen ? ControlOrigin::Inserted : ControlOrigin::Drawn;
    TRY_SET(const ARG agrees, sendMessage(object, StoreMessage::InitialiseControl, ARG(origin), toArg(chosen)));
    return agrees ? Status::Ok : Status::CreationRefused;
}

// A last step of no size followed by the end of sizing, just as when a hand lets go of the mouse.
// Linked objects made at once pass through it too.
Status endSizing(OP object, ARG held)
{
    TRY(sendMessage(object, StoreMessage::ResizeByHandle, 0, held));
    return sendMessage(object, StoreMessage::EndResize).status();
}

Result<OP> makeAtOnce(THREADREC& thread, ObjectClass objectClass, std::span<const POINT> points,
                      const OBJATTRS& attributes, bool asks, const OLEUIINSERTOBJECT* chosen)
{
    const WithoutUndo unrecorded;
    const POINT16 position = points.empty() ? POINT16() : POINT16{clamp16(points[0].x), clamp16(points[0].y)};
    // The position was taken from the first point above, so it holds even if the points are too
    // few. For a class that needs 2, a single point gives the place and no shape.
    if (points.size() < pointsNeeded(objectClass))
        points = {};
    TRY_SET(const OP object, makeObject(layerFor(thread, objectClass), objectClass, position, points, attributes));
    // From here on each early return discards the object, until the guard is cancelled below.
    AtExit giveUp([&] { discardObject(object); });
    if (ClassRowOfObject(object).linked)
        TRY(endSizing(object, 0));
    if (asks)
        TRY(askControl(object, chosen));
    // The control may have run the client, and the client may have closed the view. The thread is
    // tested before its selection is touched.
    if (!isAlive(&thread))
        return Status::WrongHandle;
    TRY(selectAlone(thread, object));
    giveUp.cancel();
    NotifyParentGroupBounds(object);
    InvalidateObject(object);
    return object;
}

// The arguments are tested before anything is made. The object is then made under the locks, undo
// is emptied, and the client hears of the new selection last.
Result<uint32_t> newObject(CDBID handle, ObjectClass objectClass, std::span<const POINT> points,
                           const OBJATTRS& attributes, bool asks, const OLEUIINSERTOBJECT* chosen = nullptr)
{
    TRY_SET(THREADREC* const thread, enterForCreation(handle));
    TRY(checkClass(objectClass));
    if (const CLASSROW& row = *storeContext.classes->find(objectClass); row.linked && !row.iconEnabled)
        return Status::CannotBeDrawn;
    // One point outside the limits refuses the whole list; nothing is clamped or left out.
    if (!std::ranges::all_of(
            points, [](POINT point) { return CdbCheckBoundDtl(point.x, 'X') && CdbCheckBoundDtl(point.y, 'Y'); }))
        return Status::BeyondLimits;
    // Pictures are exempt from the limit on vertices.
    if (points.size() >= VertexList::maximum && !isPicture(objectClass))
        return Status::OutOfRange;

    const BookLock open(thread->book);
    const HeldLayer loaded = holdLayer(thread->page);
    // Kept as a function because it may run twice. A failed run has already discarded its object,
    // so the second starts afresh.
    const auto make = [&] { return makeAtOnce(*thread, objectClass, points, attributes, asks, chosen); };
    Result<OP> object = make();
    // The second run needs a layer that was too full and something of undo's that could be dropped
    // from it. The thread is tested first, since layerFor reads from it and the first run may have
    // ended it.
    if (object.status() == Status::TooLarge && isAlive(thread) && dropWhatUndoKeeps(layerFor(*thread, objectClass)))
        object = make();
    TRY(object);
    // The id is read before undo is emptied and the client is told; after that the pointer is not
    // used again.
    const uint32_t id = scriptedOf(*object).id;
    UndoFlush(thread);
    if (isAlive(thread))
        SelNotifyChanged(thread);
    // The object is there, painted or not: a client that tried again would make another.
    (void)syncScreensOfSelection(thread);
    return id;
}

Result<uint32_t> insertObject(CDBID handle, const OLEUIINSERTOBJECT& chosen, POINT corner, const OBJATTRS& attributes)
{
    TRY_SET(THREADREC* const thread, enterForCreation(handle));
    const SourceDescription source{.clsid = std::bit_cast<CLSID>(chosen.classId),
                                   .kind = SourceKind(BRIS_DetermineGUIDType(chosen.classId))};
    if (source.kind < SourceKind::OldControl || source.kind > SourceKind::Embedded)
        return Status::CreateObjectFailed;
    const BookLock open(thread->book);
    const HeldLayer loaded = holdLayer(thread->page);
    const OP page = thread->page->record;
    SourceList sources;
    TRY(ClassTblListSources(page, &sources));
    // A full list of sources refuses a class that would be new to it. One that is already there
    // can still be used.
    if (sources.size() >= mostClassSources && !ClassEntryByClsid(ClassTblOfObject(page), source.clsid, source.kind))
        return Status::TooManyExtensions;

    TRY_SET(const Linked linked, ClassTblLinkSource(page, source));
    // The link is taken back if a later step fails, but not one that was there before this call,
    // as other objects may depend on it.
    AtExit unlink([&] {
        if (linked == Linked::Done)
            (void)ClassTblUnlinkSource(page, source);
    });
    // The class gets its number by being linked, so it can't be looked up any sooner.
    TRY_SET(const uint16_t number, CdbClassFindEntry(page, source.clsid, source.kind));
    // Two opposite corners give the size: from (100, 200) to (1100, 1200). They go through the
    // test of limits in newObject, so a corner at x = 32000, with its other side at 33000, is
    // refused and not moved.
    const POINT corners[] = {corner, {corner.x + insertedSize, corner.y + insertedSize}};
    TRY_SET(const uint32_t id, newObject(handle, ObjectClass(number), corners, attributes, true, &chosen));
    unlink.cancel();
    return id;
}

// The two belong together: undo is suspended just as long as a drawing is on. Where start gives
// up, no drawing is set yet, and undo is simply resumed.
void endDrawing()
{
    drawing.reset();
    UndoSuspend(false);
}

// A drawing ends by itself when its object is gone, or its client no longer shows it.
OP objectBeingDrawn()
{
    if (!drawing)
        return nullptr;
    // The client may have turned to another book or page since the last command. The book must be
    // the same, and the object's layer must be the one shown or its background, where record
    // fields are drawn.
    const THREADREC* const thread = findThread(drawing->client);
    if (thread && thread->layer() && thread->book->file == drawing->file)
        for (const LAYERENTRY* layer : {thread->layer(), thread->background})
            if (const OP object = layer->handle == drawing->layer && layer->record
                    ? findObjectOfLayer(layer->record, drawing->id)
                    : nullptr)
                return object;
    // Asking has this effect as well: without it undo would stay suspended for an object that
    // nobody can finish.
    endDrawing();
    return nullptr;
}

Result<ARG> start(THREADREC& thread, CDBID handle, ObjectClass objectClass, POINT16 position,
                  const OBJATTRS& attributes)
{
    TRY(checkClass(objectClass));
    UndoSuspend(true);
    // This guard resumes undo but doesn't know the object. Hence the object is discarded by hand
    // where selecting it fails.
    AtExit giveUp(endDrawing);
    const OP layer = layerFor(thread, objectClass);
    TRY_SET(const OP object, makeObject(layer, objectClass, position, {}, attributes));
    thread.selection = {};
    if (const Status selected = selectAlone(thread, object); selected != Status::Ok) {
        discardObject(object);
        return selected;
    }
    giveUp.cancel();
    // Set after all that can fail, so that later commands don't find a drawing without an object.
    drawing = {handle, fileOfRecord(layer), handleOfRecord(layer), scriptedOf(object).id};
    // Copied before the client is told of the selection, so that the result doesn't depend on the
    // drawing still being there afterwards.
    const uint32_t id = drawing->id;
    SelNotifyChanged(&thread);
    return id;
}

// The last vertex of a line that is drawn by hand is the one that followed the mouse.
Status dropLastVertex(OP object)
{
    VertexList* const list = vertexListOf(object);
    // A polygon keeps all its vertices, and a line keeps at least two. A line of 5 vertices goes
    // down to 4, one of 2 stays as it is.
    if (!list || classOf(object) == ObjectClass::Polygon || list->count <= 2)
        return Status::Ok;
    // The count is lowered after the block has shrunk. If that fails, count and block still agree.
    // For 4 vertices of 4 bytes, 16 bytes remain.
    TRY_SET(list->block, resizeNearBlock(object, list->block, uint32_t((list->count - 1u) * sizeof(POINT16))));
    --list->count;
    GraphicRecalcBounds(object);
    touch(object);
    return Status::Ok;
}

// The control is asked once its size is final. The object isn't discarded here on failure; finish
// does that for each outcome but Ok.
Status accept(OP object, ARG held)
{
    TRY(endSizing(object, held));
    TRY(askControl(object));
    TRY(dropLastVertex(object));
    NotifyParentGroupBounds(object);
    return Status::Ok;
}

// A control that is being asked may run the client, which may finish again.
Status finish(THREADREC& thread, OP object, bool accepted, ARG held)
{
    // A nested call reports success and does nothing: the outer one still holds the object and
    // completes the work.
    if (finishing)
        return Status::Ok;
    const Replaced once(finishing, true);
    const Status outcome = accepted ? accept(object, held) : Status::Ok;
    // Both a drawing that was given up and one that couldn't be accepted lose their object. Giving
    // up is not a failure, so its outcome is Ok.
    if (!accepted || outcome != Status::Ok)
        discardObject(object);
    // Undo is resumed first and then emptied, so the client goes on with a working but empty log.
    endDrawing();
    UndoFlush(&thread);
    return outcome;
}

// On each axis, a step that would leave the range of coordinates is left out.
Result<ARG> drag(OP object, StoreMessage step, POINT16 by, ARG held)
{
    const RECT16 bounds = graphicOf(object).bounds;
    // Both edges must fit after the step. With right at 32700, a step of 100 to the right would
    // reach 32800, so x becomes 0, while the step down is still taken if it fits.
    const bool fitsAcross = CdbCheckBoundDtl(bounds.left + by.x, 'X') && CdbCheckBoundDtl(bounds.right + by.x, 'X');
    const bool fitsDown = CdbCheckBoundDtl(bounds.top + by.y, 'Y') && CdbCheckBoundDtl(bounds.bottom + by.y, 'Y');
    return sendMessage(object, step, packPoint(fitsAcross ? by.x : 0, fitsDown ? by.y : 0), LOWORD(held));
}

Result<ARG> goOn(THREADREC& thread, OP object, CreateCommand command, ARG first, ARG second)
{
    using enum CreateCommand;
    switch (command) {
    case Finish:
    case FinishCentred:
        // Here `first` tells whether the object is accepted, and `second` holds what was held
        // down, which is also the result.
        TRY(finish(thread, object, first != 0, second));
        return second;
    case DragStart:
    case Drag:
    case DragStartCentred:
    case DragCentred:
        // The drag commands are sent on as messages by a plain cast, so the numbers in the two
        // enumerations must stay the same.
        return drag(object, StoreMessage(command), unpackPoint(first), second);
    case AppendVertex: {
        const auto appended = sendMessage(object, StoreMessage::AppendVertex, first, second);
        // A vertex out of range is refused, but the drawing goes on and the client may try
        // another. After any other failure the object is discarded. The caller gets the status of
        // the vertex, not that of the finish.
        if (!appended && appended.status() != Status::OutOfRange)
            (void)finish(thread, object, false, 0);
        return appended;
    }
    default:
        internalError(unknownCommand);
        return second;
    }
}

Result<ARG> runCommand(CDBID handle, uint32_t classOrId, CreateCommand command, ARG first, ARG second)
{
    TRY_SET(THREADREC* const thread, enterForCreation(handle));
    const BookLock open(thread->book);
    const HeldLayer loaded = holdLayer(thread->page);
    // This comes before the test of state, since a drawing whose object is gone ends here and a
    // new one can then start.
    const OP object = objectBeingDrawn();
    const bool starts = command == CreateCommand::Start || command == CreateCommand::StartCentred;
    // A start needs that nothing is being drawn. Any other command needs a drawing with this id,
    // begun by the same client.
    if (starts ? object != nullptr : !object || classOrId != drawing->id || findThread(drawing->client) != thread)
        return Status::WrongState;
    // The arguments change their meaning with the command: at a start they are a class, a packed
    // position and a pointer to the attributes; later the first is the id of the object.
    if (starts)
        return start(*thread, handle, ObjectClass(classOrId), unpackPoint(first), *pointerIn<const OBJATTRS>(second));
    // The screens are brought up to date even if the step failed, and trouble in painting doesn't
    // replace its result.
    const auto result = goOn(*thread, object, command, first, second);
    (void)syncScreensOfSelection(thread);
    return result;
}

void tellNesting(CDBID handle, bool inside)
{
    // The client is looked up for each notice, because it may have gone during the command. Then
    // nothing is sent.
    if (THREADREC* const thread = findThread(handle))
        InstNotifyClient(thread->owner, Notice::CreationNesting, inside);
}

}

int CdbCheckBoundDtl(int32_t value, int axis)
{
    if (axis != 'X' && axis != 'Y')
        return 1;
    // A pixel of 15 units gives a step of 75, which leaves -32693 to 32692 on that axis. The sums
    // are made in 64 bits, so even the largest value can't wrap into the range. An axis other than
    // X and Y has no limits.
    const int64_t step = guardPixels * (axis == 'X' ? storeScreen.onePixelX : storeScreen.onePixelY);
    return fits16(value + step) && fits16(value - step);
}

uint32_t CdbNewObject(STATUS* status, uint16_t handle, ObjectClass objectClass, uint16_t pointCount,
                      const POINT* points, const OBJATTRS* attributes, int ask)
{
    return answer(status, [&] {
        // Without a list the count is ignored, so a null pointer with a count of 3 means no
        // points.
        return newObject(handle, objectClass, {points, points ? pointCount : 0u}, *attributes, ask);
    });
}

Result<uint32_t> insertOleObject(uint16_t handle, const OLEUIINSERTOBJECT* chosen, POINT corner,
                                 const OBJATTRS* attributes)
{
    return insertObject(handle, *chosen, corner, *attributes);
}

ARG CdbSendCreate(STATUS* status, uint16_t handle, uint32_t classOrId, CreateCommand command, ARG first, ARG second)
{
    tellNesting(handle, true);
    // The closing notice is sent on the way out, after the result is known, so a command that
    // fails is closed like one that succeeds.
    const AtExit after([&] { tellNesting(handle, false); });
    return answer(status, [&] { return runCommand(handle, classOrId, command, first, second); });
}

}
