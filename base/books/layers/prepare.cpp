// Layers on their way from the file to the screen, and back.
//
// Records hold the indexes of the pens and patterns that they have taken, and a save
// writes these too. So the first thing after a load is to forget them. Nothing here
// makes a book count as changed.

#include "base/model/prepare.h"

#include "base/display/damage.h"
#include "base/display/endabledrawing.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/resources.h"
#include "base/model/textrecords.h"
#include "base/model/viewer.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

#include <ranges>

namespace base {
namespace {

// More than a segment can hold: the groups of a damaged book may list each other.
constexpr size_t mostObjects = 0x2000;

using Objects = std::vector<OP>;

// Groups come before their members.
Result<void> collect(OP anyOfSegment, uint16_t nearOffset, int depth, Objects& objects)
{
    // The lock holds the record while its class, size and members are read.
    TRY_SET(const RecordLock object, lockNear(anyOfSegment, nearOffset));
    const CLASSROW& row = ClassRowOfObject(object.op());
    // Only graphic objects, classes marked as linked, and viewers may stand in these lists.
    if (!row.has(Behaviour::Graphic) && !row.linked && classOf(object.op()) != ObjectClass::Viewer)
        return Status::Damaged;
    // The record must be as long as its class says before it is used as one. The depth starts at 0
    // for a layer's member; two groups that list each other go on until the depth passes
    // deepestGroup + 1 and then count as damage.
    if (storedBytesFrom(object.op()) < row.constants.instanceSize || depth > deepestGroup + 1
        || objects.size() == mostObjects)
        return Status::Damaged;
    // Added before the members are looked at. After a failure, the list therefore still holds the
    // objects found until then, which releaseLayer and releaseLoadedObjects make use of.
    objects.push_back(object.op());
    if (classOf(object.op()) == ObjectClass::Group)
        for (const GroupMember& member : membersOfGroup(object.op()))
            TRY(collect(anyOfSegment, member.object, depth + 1, objects));
    return {};
}

// Of a layer or the viewers' segment, the last one first; of any other record, itself with its members.
Result<void> collectAll(OP record, Objects& objects)
{
    if (isLayer(record)) {
        for (const uint16_t member : membersOfLayer(record) | std::views::reverse)
            TRY(collect(record, member, 0, objects));
    } else if (classOf(record) == ObjectClass::WindowSegment) {
        for (const IdEntry& viewer :
             idTableEntries(ObjNearToOP(record, windowSegmentOf(record).idTable)) | std::views::reverse)
            TRY(collect(record, viewer.object, 0, objects));
    } else {
        TRY(collect(record, nearOffsetOf(record), 0, objects));
    }
    return {};
}

// A pen or a pattern of a record: which one, and its index while it is taken.
class Tool {
public:
    // Both places are byte offsets from the start of the record. A `kindAt` of 0 means that the
    // class has no such tool, and then nothing is read or written.
    Tool(OP record, uint8_t kindAt, uint8_t indexAt, void (*unlock)(int, uint16_t))
        : bytes_(static_cast<uint8_t*>(record)), kindAt_(kindAt), indexAt_(indexAt), unlock_(unlock)
    {
    }

    // Drops the index without unlocking, for one that came from the file and was not locked in
    // this run.
    void forget() const { setIndex(0); }
    void release() const
    {
        // Index 0 means that nothing is taken, so a second release, or one before any take, does
        // nothing.
        if (const uint16_t index = kindAt_ ? loadNumber<uint16_t>(bytes_ + indexAt_) : 0)
            unlock_(bytes_[kindAt_], index);
        forget();
    }
    Result<void> take(bool (*isValid)(int), auto lock) const
    {
        // A class without this tool, or a record whose kind is 0, has nothing to take, which
        // counts as success.
        if (kindAt_ == 0 || bytes_[kindAt_] == 0)
            return {};
        if (!isValid(bytes_[kindAt_]))
            return Status::Damaged;
        // The new one is locked before the old one is released, so that when they are the same it
        // stays held throughout. If the lock gives 0, the old one is gone as well and the record
        // holds nothing.
        const uint16_t index = lock(bytes_[kindAt_]);
        release();
        setIndex(index);
        return index ? Status::Ok : Status::NoPenOrPattern;
    }

private:
    void setIndex(uint16_t index) const
    {
        if (kindAt_)
            storeNumber<uint16_t>(bytes_ + indexAt_, index);
    }

    uint8_t* bytes_;
    uint8_t kindAt_, indexAt_;
    void (*unlock_)(int, uint16_t);
};

struct Tools {
    explicit Tools(OP record) : Tools(record, ClassRowOfObject(record).constants) {}
    Tools(OP record, const ClassConstants& at)
        : pen(record, at.penStyle, at.penIndex, UnlockPen), pattern(record, at.pattern, at.patternIndex, UnlockPattern)
    {
    }

    void release() const
    {
        pen.release();
        pattern.release();
    }

    Tool pen, pattern;
};

// Forgets on a first load and takes only for display. If the pattern fails, the pen stays taken:
// prepareObjects and prepareStep release both when this fails.
Result<void> prepareTools(OP record, uint16_t options)
{
    const Tools tools(record);
    if (options & PREPARE_FIRST_LOAD) {
        tools.pen.forget();
        tools.pattern.forget();
    }
    if (!(options & PREPARE_DISPLAY))
        return {};
    const bool isBackground = classOf(record) == ObjectClass::Background;
    // A background keeps its colors in its own record, and just the low 24 bits are the color:
    // 0x01FF8000 gives 0xFF8000. Other records answer through graphicOf.
    const auto stroke = [&] {
        return isBackground ? backgroundOf(record).strokeColor & 0xFFFFFF : graphicOf(record).stroke();
    };
    const auto fill = [&] {
        return isBackground ? backgroundOf(record).fillColor & 0xFFFFFF : graphicOf(record).fill();
    };
    TRY(tools.pen.take(IsValidPenStyle, [&](int style) { return LockPen(style, stroke()); }));
    return tools.pattern.take(IsValidPatternIndex, [&](int pattern) { return LockPattern(pattern, stroke(), fill()); });
}

// Goes backwards, so members are released before the group that holds them, since collect puts
// groups first. A failed Release doesn't keep the others from theirs.
void releaseObjects(std::span<const OP> objects, uint16_t options)
{
    for (const OP object : objects | std::views::reverse) {
        Tools(object).release();
        (void)sendMessage(object, StoreMessage::Release, options);
    }
}

// Either all the objects are prepared or none stays so. If the third fails, its own tools are
// released without a Release message, as its Prepare didn't succeed; then the second and the first
// are released in full.
Result<void> prepareObjects(const Objects& objects, LAYERENTRY* layer, uint16_t options)
{
    // An empty list has no record to ask for its file; the loop then doesn't run and the 0 goes
    // nowhere.
    const PrepareRequest request{objects.empty() ? ObjFile{0} : fileOfRecord(objects.front()), layer};
    for (size_t i = 0; i < objects.size(); i++) {
        Status prepared = prepareTools(objects[i], options).status();
        if (prepared == Status::Ok)
            prepared = sendMessage(objects[i], StoreMessage::Prepare, options, &request).status();
        if (prepared != Status::Ok) {
            Tools(objects[i]).release();
            releaseObjects({objects.data(), i}, RELEASE_ALL);
            return prepared;
        }
    }
    return {};
}

void forRecordTexts(OP page, auto visit)
{
    // The list is fetched anew at each step, because a visit may move it or change its length.
    for (size_t i = 0; i < recordTextsOfPage(page).size(); i++)
        if (const OP block = ObjNearToOP(page, recordTextsOfPage(page)[i]))
            visit(block);
}

// All but the objects.
void releaseOwnParts(OP layer, uint16_t options)
{
    // A page has its record texts; the pen, the pattern, the held page and the backdrop belong to
    // a background.
    if (classOf(layer) == ObjectClass::Page) {
        forRecordTexts(layer, wwFreeInlineGraphics);
        return;
    }
    Tools(layer).release();
    backgroundOf(layer).heldPage = BackgroundRecord::noPage;
    LayerUnloadBackdrop(layer, options);
}

Result<void> prepareStep(OP record, const Objects& objects, LAYERENTRY* layer, uint16_t options)
{
    const bool isPage = classOf(record) == ObjectClass::Page;
    // Set before the first step, which is possible because releasing tools that aren't taken does
    // nothing. It leaves the objects out: prepareObjects has released those itself when it fails.
    AtExit undo([&] { releaseOwnParts(record, RELEASE_ALL); });
    if (!isPage) {
        // While this is unset, BackgroundSyncRecordFields can't take the page for held, so record
        // fields get their texts again and don't keep pointers from before.
        backgroundOf(record).heldPage = BackgroundRecord::noPage;
        TRY(prepareTools(record, options));
        TRY(LayerLoadBackdrop(record, layer, options));
    }
    TRY(prepareObjects(objects, layer, options));
    undo.cancel();
    // A picture that can't be had leaves a gap in its text.
    if (isPage)
        forRecordTexts(record,
                       [&](OP block) { wwLoadInlineGraphics(block, fileOfRecord(record), options & PREPARE_DISPLAY); });
    return {};
}

// Runs with the layer current, when it has an entry.
template<class Work> auto inLayer(LAYERENTRY* layer, Work work)
{
    // The context that was current comes back on return, also when the work fails.
    const SavedContext saved;
    if (layer)
        setContextLayer(*layer);
    return work();
}

// Releases the objects first and the layer's own parts after them. Without an entry there is
// neither a prepared mark nor a background to bring up to date, and it ends there.
void releaseLayer(OP record, LAYERENTRY* layer, uint16_t options)
{
    const KeepUnchanged unchanged(fileOfRecord(record));
    Objects objects;
    (void)collectAll(record, objects);  // those before any damage
    inLayer(layer, [&] {
        releaseObjects(objects, options);
        releaseOwnParts(record, options);
    });
    if (!layer)
        return;
    layer->prepared = false;
    // The number of the page's segment may soon be another's.
    if (const OP background = layer->isPage() ? layer->background->record : nullptr)
        if (backgroundOf(background).heldPage == HIWORD(layer->handle))
            backgroundOf(background).heldPage = BackgroundRecord::noPage;
}

// Prepares in up to two steps, each over all the objects: a first load, then the display. With
// neither option no object is prepared, but the widget lists are still checked if there is an
// entry.
Result<void> prepareLayer(OP record, LAYERENTRY* layer, uint16_t options)
{
    TRY_SET(const RecordLock stays, lockNear(record, nearOffsetOf(record)));
    const KeepUnchanged unchanged(fileOfRecord(record));
    const EndableDrawing preparing;
    // Comes before collectAll, so that the objects are collected as the Loaded message has left
    // them.
    TRY(LayerSetVersion514(record));
    Objects objects;
    TRY(collectAll(record, objects));
    // Each step sees only its own options: first load and display together run once with the first
    // and once with the second. If the display step still carried the first load, it would start
    // by forgetting indexes again.
    if (options & PREPARE_FIRST_LOAD)
        TRY(prepareStep(record, objects, layer, options & (PREPARE_FIRST_LOAD | PREPARE_REFRESH)));
    if (options & PREPARE_DISPLAY)
        TRY(prepareStep(record, objects, layer, options & ~PREPARE_FIRST_LOAD));
    if (!layer)
        return {};
    // Both steps are complete by now, so a failure in the check of the widget lists must release
    // the whole layer.
    AtExit undo([&] { releaseLayer(record, layer, RELEASE_ALL); });
    TRY_SET(const ARG stamp, getProperty(layer->book->record, Property::WidgetStamp));
    TRY(sendMessage(record, StoreMessage::CheckWidgetLists, stamp));
    undo.cancel();
    // Stands for display alone; after a mere first load it is false. ViewRefreshAll reads it to
    // decide what to prepare again.
    layer->prepared = options & PREPARE_DISPLAY;
    return {};
}

// A page is brought to the screen together with its background. A background is damaged in every
// instance whose thread is showing it.
void showAgain(LAYERENTRY& layer)
{
    if (layer.isPage()) {
        SyncScreensCore(layer.background, &layer);
        return;
    }
    for (CDBINSTANCE* const instance : allInstances())
        if (instance->thread->background == &layer)
            DamageLayer(instance, ViewLayer::Background, Plane::Image, DAMAGE_WHOLE_VIEW);
}

}

// The options count only for objects that are neither a layer nor viewers; those two get a first
// load whatever is asked. Viewers belong to no layer, so none is passed on for them.
Result<void> ObjUpgradeLoaded(LAYERENTRY* layer, OP record, uint16_t options)
{
    if (isLayer(record))
        return LayerUpgradeLoaded(record, layer, PREPARE_FIRST_LOAD);
    const bool isOfViewers = classOf(record) == ObjectClass::WindowSegment || classOf(record) == ObjectClass::Viewer;
    Objects objects;
    TRY(collectAll(record, objects));
    return isOfViewers ? prepareObjects(objects, nullptr, PREPARE_FIRST_LOAD) : prepareObjects(objects, layer, options);
}

// The class is tested first, because the work below reads the record as a layer.
Result<void> LayerUpgradeLoaded(OP record, LAYERENTRY* layer, uint16_t options)
{
    if (!isLayer(record))
        return Status::Damaged;
    return inLayer(layer, [&] { return prepareLayer(record, layer, options); }).status();
}

void LayerPurge(OP record, LAYERENTRY* layer) { releaseLayer(record, layer, RELEASE_ALL); }

// Releases just the objects; tools, backdrop and record texts of a layer stay as they are, unlike
// with LayerPurge.
void releaseLoadedObjects(OP record, uint16_t options)
{
    Objects objects;
    (void)collectAll(record, objects);  // those before any damage
    releaseObjects(objects, options);
}

// Only a layer older than the current version gets the message; for the others this is a plain
// success.
Result<void> LayerSetVersion514(OP record)
{
    return layerOf(record).version < LAYERREC::currentVersion ? sendMessage(record, StoreMessage::Loaded).status()
                                                              : Status::Ok;
}

// Releases and prepares again whatever layers of the book are loaded, in separate rounds. A layer
// that can't be prepared is passed over and the rest go on.
void ViewRefreshAll(BookEntry* book)
{
    if (!book || !book->file)
        return;
    const BookLock lock(book);
    const SavedContext saved;
    std::vector<std::pair<HeldLayer, uint16_t>> layers;
    // The options are worked out before the first release, since releaseLayer clears `prepared`: a
    // layer that was on display would otherwise get a first load alone. Moving the holds into the
    // list keeps the layers held through all the rounds.
    for (HeldLayer& layer : holdLayers(book))
        if (const uint16_t options = PREPARE_FIRST_LOAD | PREPARE_REFRESH | (layer->prepared ? PREPARE_DISPLAY : 0);
            layer->record)
            layers.emplace_back(std::move(layer), options);
    for (const auto& [layer, options] : layers)
        releaseLayer(layer->record, layer.get(), options);
    // Comes after all the releases, when these layers no longer hold pens or patterns, and before
    // the first of them is taken anew.
    ResMgrFlushGDICache(book->file);
    // All are prepared before any is painted: a client may look at any of them.
    for (const auto& [layer, options] : layers)
        if (layer->record)
            (void)LayerUpgradeLoaded(layer->record, layer.get(), options);
    for (const auto& [layer, options] : layers)
        if (layer->record) {
            // showAgain works with the layer current; the context from before comes back at the
            // end of the function.
            setContextLayer(*layer);
            showAgain(*layer);
        }
}

}
