// The properties of pages and backgrounds. A set is noted for undo first, and a
// failure there refuses it.
//
// Arguments that are more than a number:
//     Name                        get: buffer, its size; set: text
//     Objects                     ListedObject*, room
//     Script                      SCRIPTDATA*
//     SharedScript, Backdrop      get: RESREF*; set: whether to copy it, RESREF* or null
//     Size                        get: height << 16 | width; set: width, height
//     StoredImages                HGLOBAL* for the block; the answer is the count
//     Pages, NotifyObjects, UserProperties    ENVPACKET*
//     HandlerNames, LayerObjects  ENVPACKET*, what is asked for

#include "base/books/inner/layers.h"

#include "base/books/inner/scriptproperties.h"
#include "base/books/widgetlists.h"
#include "base/display/damage.h"
#include "base/display/pens.h"
#include "base/display/storedimages.h"
#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/builtins.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/objfile/near.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "util/units.h"

namespace base {
namespace {

// With AmbientChanged.
constexpr ARG ambientBackColor = -701;

// The layer's own handler does the counting. The argument is a single class or one of the wider
// choices, everyClass and graphicsOnly.
Result<ARG> countOf(OP layer, Argument which) { return sendMessage(layer, StoreMessage::CountOfClass, which); }

// Packed, in page units.
Result<ARG> shownSize(OP background)
{
    // A background has a size of its own as soon as either dimension is set. Only 0 by 0 falls
    // back to the book's size, so a width of 0 with a height of 300 is returned as it stands.
    const BackgroundRecord& record = backgroundOf(background);
    if (record.width != 0 || record.height != 0)
        return MAKELONG(record.width, record.height);
    // The lock holds the book's record in place while its size property is read.
    TRY_SET(const RecordLock book, lockBookOf(background));
    return getProperty(book.op(), Property::Size);
}

// Answers 1 when the layer has no usable stored image. Page and background are separate arguments
// because the images belong to the layer, while the size and the stamp that they are checked
// against come from its background.
Result<ARG> imageInvalid(OP layer, OP background)
{
    // Without user properties there are no stored images to check. The setter of StoreImage and
    // freeLayer go by the same rule before they discard any.
    if (layerOf(layer).userProperties == noNearHandle)
        return 1;
    // The size is packed with the width in the low word and the height in the high word, and each
    // is converted along its own axis before the comparison.
    TRY_SET(const ARG size, shownSize(background));
    return ImageListCheck(layer, PXTtoCXT(LOWORD(size)), PYTtoCYT(HIWORD(size)), imageStamp(background))
        != StoredImage::Usable;
}

// The list is built with a reference to the layer itself, so a layer for which none can be made
// fails before the list is started.
Answer notifyObjects(OP layer, ENVPACKET* packet)
{
    VALUE made = noValue;
    if (!CdbRefOfObject(layer, &made))
        return Status::Failed;
    const Reference reference(made);
    return CdbLayerWidgetListToStack(layer, packet, *reference);
}

// Bits 0 to 3: the levels of windows that hold objects in the current view.
Result<ARG> windowedLevels()
{
    // With no instance, or a view without levels, the answer is a valid 0 and not a failure.
    CDBINSTANCE* const instance = storeContext.instance;
    uint32_t bits = 0;
    if (instance && instance->view->hasLevels()) {
        // The draw lists must be built first, since the loop reads them to learn which levels hold
        // objects.
        TRY(ViewBuildDrawLists(instance));
        // A level's bit is its distance from BackgroundLowerWindows: that level itself gives 1,
        // and a windowed level two places after it gives 4.
        for (const Level level : allLevels)
            if (isWindowedLevel(level) && instance->view->lists->has(level))
                bits |= 1u << (int(level) - int(Level::BackgroundLowerWindows));
    }
    // Unlike the plain numbers that most properties answer with, this one is wrapped as an integer
    // VALUE.
    return toArg(makeValue(KindInteger, bits));
}

// What pages and backgrounds have in common. The getters of both classes come here with what they
// don't answer themselves, and what isn't known here goes on to getOfScripts.
Answer getOfLayer(OP layer, Property property, ARG first, ARG second)
{
    const LAYERREC& record = layerOf(layer);
    // Formed before the property is looked at, so it means something only in the cases that take a
    // packet.
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case Property::IdNumber:
        return record.id.get();
    case Property::ClassNumber:
        return classOf(layer);
    // The name can fill nameBytes to the last byte and then has no terminator, so it goes through
    // a std::string before it is copied out as a C string.
    case Property::Name:
        return relay(StrCopyToBuffer, pointerIn<char>(first), std::string(record.name()).c_str(), uint32_t(second));
    case Property::Objects:
        return copyListOfObjects(layer, pointerIn<ListedObject>(first), size_t(second));
    case Property::StoreImage:
        return record.storeImage;
    case Property::SkipNavigation:
        return record.skipNavigation;
    case Property::ChangedBits:
        return record.extraBits.get();
    case Property::WidgetStamp:
        return widgetStamp(layer);
    case Property::NotifyObjects:
        return notifyObjects(layer, packet);
    case Property::LayerObjects:
        return CdbEnumLayerObjects(layer, packet, pointerIn<ObjectFilter>(second));
    case Property::StoredImages:
        return ImageListCopy(layer, pointerIn<HGLOBAL>(first));
    case Property::ObjectCount:
        return countOf(layer, everyClass);
    case Property::GraphicCount:
        return countOf(layer, graphicsOnly);
    case Property::ButtonCount:
        return countOf(layer, ObjectClass::Button);
    // Combo boxes count as fields: 3 fields and 2 combo boxes answer 5. Either count failing fails
    // the whole.
    case Property::FieldCount: {
        TRY_SET(const ARG fields, countOf(layer, ObjectClass::Field));
        TRY_SET(const ARG comboBoxes, countOf(layer, ObjectClass::ComboBox));
        return fields + comboBoxes;
    }
    case Property::SegmentChanged:
        return ObjIsSegDirty(layer);
    case Property::PercentFreeSpace:
        return ObjSegNearHeapFree(fileOfRecord(layer), handleOfRecord(layer));
    default:
        return getOfScripts(layerOf(layer), property, first, second);
    }
}

// Tried before getOfLayer, so a property listed here is answered from the background's own record.
Answer getOfBackground(OP layer, Property property, ARG first, ARG second)
{
    const BackgroundRecord& record = backgroundOf(layer);
    switch (property) {
    // All three read the one stored fill colour.
    case Property::FillColor:
    case Property::RgbFill:
    case Property::BackgroundColor:
        return record.fillColor.get();
    case Property::StrokeColor:
    case Property::RgbStroke:
        return record.strokeColor.get();
    case Property::Pattern:
        return record.pattern;
    case Property::UseWindowsColors:
        return record.useWindowsColors;
    case Property::UseDialogColor:
        return record.useDialogColor;
    // The size as stored, which is 0 by 0 for a background that takes the book's. Use shownSize
    // where the size in effect is needed.
    case Property::Size:
        return MAKELONG(record.width, record.height);
    case Property::ImageInvalid:
        return imageInvalid(layer, layer);
    case Property::Backdrop:
        return getBackdrop(layer, pointerIn<RESREF>(first));
    // The style lives in an extra block that a background needn't have; without the block it is 0.
    case Property::BackdropStyle: {
        const LayerExtra* const extra = findExtra(layer, LayerExtra::currentVersion);
        return extra ? extra->backdropStyle.get() : 0;
    }
    case Property::PageCount:
        return record.pageCount.get();
    // The background's number limits the book's list to the pages that use this background, and
    // the book stays locked while they are listed.
    case Property::Pages: {
        TRY_SET(const RecordLock book, lockBookOf(layer));
        return listBookLayers(book.op(), pointerIn<ENVPACKET>(first), LayerList::Pages, record.id);
    }
    // Asks the book's list of pages, where PageCount trusts the counter in the background's
    // record. Whatever keeps the book from being locked is reported as plain Failed.
    case Property::CountedPages:
        if (const auto book = lockBookOf(layer))
            return countPagesOf(book->op(), record.id);
        return Status::Failed;
    default:
        return getOfLayer(layer, property, first, second);
    }
}

Answer getOfPage(OP page, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::BackgroundHandle:
        return pageOf(page).background.get();
    case Property::DefaultAllowDrop:
        return pageOf(page).defaultAllowDrop;
    case Property::WindowedLevels:
        return windowedLevels();
    // A page has no fill colour of its own, and its image depends on its background's size and
    // stamp, so both need the background locked. The image looked for is still the page's.
    case Property::ImageInvalid:
    case Property::BackgroundColor: {
        TRY_SET(const RecordLock background, lockBackgroundOf(page));
        return property == Property::ImageInvalid ? imageInvalid(page, background.op())
                                                  : getProperty(background.op(), property);
    }
    default:
        return getOfLayer(page, property, first, second);
    }
}

// Marks the layer as changed and gives the 1 with which setters report success, so that a setter
// can end by returning this.
Result<ARG> changed(OP layer)
{
    touch(layer);
    return 1;
}

// For changes that show: the whole view is damaged before the layer is marked, so that it is drawn
// again.
Result<ARG> looksChanged(OP background)
{
    damageLayer(background, DAMAGE_WHOLE_VIEW);
    return changed(background);
}

// The name is kept twice, in the book's name table and in the record, and the two have to agree.
Result<ARG> setName(OP layer, const char* text)
{
    LAYERREC& record = layerOf(layer);
    // Null counts as an empty name. Longer text is cut to the size of nameBytes, with no room kept
    // for a terminator.
    const std::string name(std::string_view(text ? text : "").substr(0, sizeof record.nameBytes));
    const LayerList list = classOf(layer) == ObjectClass::Page ? LayerList::Pages : LayerList::Backgrounds;
    TRY_SET(const RecordLock book, lockBookOf(layer));
    // The table comes first because it can fail; the record then still has the old name.
    TRY(NameTableRename(book.op(), list, layer, name.c_str()));
    // Cleared first, or a shorter name would keep the tail of the old one: "End" written over
    // "Chapter" would read "Endpter".
    std::ranges::fill(record.nameBytes, 0);
    name.copy(record.nameBytes, name.size());
    return changed(layer);
}

// The setters that pages and backgrounds share. What isn't known here goes on to setOfScripts.
Answer setOfLayer(OP layer, Property property, ARG first, ARG second)
{
    LAYERREC& record = layerOf(layer);
    switch (property) {
    case Property::Name:
        return setName(layer, pointerIn<const char>(first));
    // Switching it off also discards the images stored so far. Switching it on only sets the flag.
    case Property::StoreImage:
        record.storeImage = first != 0;
        if (!record.storeImage && record.userProperties != noNearHandle)
            ImageListDiscard(layer, 0);
        return changed(layer);
    case Property::SkipNavigation:
        record.skipNavigation = first != 0;
        return changed(layer);
    case Property::ChangedBits:
        // Quietly: telling the layer of a change is what sets them.
        record.extraBits = uint16_t(first);
        touchQuietly(layer);
        return 1;
    case Property::WidgetStamp:
        TRY(setWidgetStamp(layer, uint32_t(first)));
        return 1;
    // Not a flag of the layer: it is passed on to the layer's object table as Visible.
    case Property::AllVisible:
        return setProperty(layer, record.objectTable, Property::Visible, first, second);
    default:
        return setOfScripts(record, property, first, second);
    }
}

// The colour is stored before anyone hears of it, so objects and viewers that ask in response get
// the new one. A failure after the first step leaves the new colour in place.
Result<ARG> setFillColor(OP background, COLORREF color)
{
    TRY(GraphicSetColor(background, color, ColorRole::Fill));
    TRY(looksChanged(background));
    TRY(sendMessage(background, StoreMessage::AmbientChanged, ambientBackColor));
    InstNotifyCurBookViewers(Notice::BackgroundColorChanged, layerOf(background).id);
    return 1;
}

Result<ARG> setSize(OP background, uint16_t width, uint16_t height)
{
    BackgroundRecord& record = backgroundOf(background);
    // The same size again succeeds without refreshing the views or marking the background.
    if (record.width == width && record.height == height)
        return 1;
    // The views may refuse the new size. Each early return below then puts the old width and
    // height back.
    AtExit putBack([&record, oldWidth = record.width, oldHeight = record.height] {
        record.width = oldWidth;
        record.height = oldHeight;
    });
    record.width = width;
    record.height = height;
    // Worked out only after the fields are written, since shownSize reads them. Setting 0 by 0
    // thus sends the views the book's size.
    TRY_SET(const ARG size, shownSize(background));
    TRY(RefreshViewsOfBook(fileOfRecord(background), handleOfRecord(background), LOWORD(size), HIWORD(size)));
    // The views have followed, so from here on the new size stays.
    putBack.cancel();
    return changed(background);
}

// Mirrors getOfBackground: the background's own properties first, the rest to setOfLayer.
Answer setOfBackground(OP layer, Property property, ARG first, ARG second)
{
    BackgroundRecord& record = backgroundOf(layer);
    switch (property) {
    case Property::FillColor:
    case Property::RgbFill:
        return setFillColor(layer, COLORREF(first));
    case Property::StrokeColor:
    case Property::RgbStroke:
        TRY(GraphicSetColor(layer, COLORREF(first), ColorRole::Stroke));
        return looksChanged(layer);
    case Property::Pattern:
        TRY(GraphicUpdatePenBrush(layer, 0, int(first)));
        return looksChanged(layer);
    // Setting the value it already has succeeds without saving state or drawing again.
    case Property::UseWindowsColors:
        if (record.useWindowsColors == (first != 0))
            return 1;
        // Has to come before the flag is written, so that the saved state holds the old value.
        TRY(UndoSaveObjectState(layer, property, 1));
        record.useWindowsColors = first != 0;
        return looksChanged(layer);
    case Property::UseDialogColor:
        if (record.useDialogColor == (first != 0))
            return 1;
        record.useDialogColor = first != 0;
        return looksChanged(layer);
    case Property::Size:
        return setSize(layer, uint16_t(first), uint16_t(second));
    case Property::Backdrop:
        return setBackdrop(layer, pointerIn<const RESREF>(second), int(first));
    case Property::BackdropStyle:
        return setBackdropStyle(layer, uint16_t(first));
    default:
        return setOfLayer(layer, property, first, second);
    }
}

Answer setOfPage(OP page, Property property, ARG first, ARG second)
{
    PageRecord& record = pageOf(page);
    if (property == Property::DefaultAllowDrop) {
        record.defaultAllowDrop = first != 0;
        return changed(page);
    }
    // The page list has the flag too, so that navigation needn't load the pages that it skips.
    if (property == Property::SkipNavigation && record.id != noLayerNumber) {
        // State is saved and the book's list told before the page's record is touched. If either
        // fails, the flag in the record keeps its old value.
        TRY(UndoSaveObjectState(page, property, 0));
        TRY(sendMessage(fileOfRecord(page), record.book, StoreMessage::SetPageSkipped, record.id, first != 0));
    }
    // SkipNavigation comes through here as well, and setOfLayer then writes the record's own flag.
    return setOfLayer(page, property, first, second);
}

// The one way into the setters of both classes, which is what keeps the undo step first. The step
// is noted even if the setter then finds nothing to change.
Answer set(OP layer, Property property, ARG first, ARG second, auto setOfClass)
{
    TRY(UndoRecordProperty(layer, classOf(layer), property, 0));
    return setOfClass(layer, property, first, second);
}

}

// The lambda lets the code inside return early with a status, while the caller gets a plain number
// and a separate STATUS.
ARG PageGetProp(STATUS* status, OP page, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return getOfPage(page, property, first, second); });
}

ARG PageSetProp(STATUS* status, OP page, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return set(page, property, first, second, setOfPage); });
}

ARG BackgroundGetProp(STATUS* status, OP background, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return getOfBackground(background, property, first, second); });
}

ARG BackgroundSetProp(STATUS* status, OP background, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return set(background, property, first, second, setOfBackground); });
}

}
