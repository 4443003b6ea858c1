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

#include "base/books/layers.h"

#include "base/books/sharedscript.h"
#include "base/display/damage.h"
#include "base/display/pens.h"
#include "base/display/storedimages.h"
#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/builtins.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "base/model/widgetlists.h"
#include "base/objfile/near.h"
#include "base/tables/notice.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "util/units.h"

using namespace layers;

namespace {

// With AmbientChanged.
constexpr ARG ambientBackColor = -701;

template<class T> Result<ARG> asAnswer(const Result<T>& result)
{
    TRY(result);
    return toArg(*result);
}

ScriptPlace scriptOf(const LAYERREC& record) { return ScriptPlace::of(record.script, record.scriptForm); }

Result<ARG> countOf(OP layer, Argument which) { return sendMessage(layer, StoreMessage::CountOfClass, which); }

// Packed, in page units.
Result<ARG> shownSize(OP background)
{
    const BackgroundRecord& record = backgroundOf(background);
    if (record.width != 0 || record.height != 0)
        return MAKELONG(record.width, record.height);
    TRY_SET(const RecordLock book, lockBookOf(background));
    return getProperty(book.op(), Property::Size);
}

Result<ARG> imageInvalid(OP layer, OP background)
{
    if (layerOf(layer).userProperties == noNearHandle)
        return 1;
    TRY_SET(const ARG size, shownSize(background));
    return ImageListCheck(layer, PXTtoCXT(LOWORD(size)), PYTtoCYT(HIWORD(size)), ImageStamp(background))
        != StoredImage::Usable;
}

Result<ARG> notifyObjects(OP layer, ENVPACKET* packet)
{
    VALUE made = noValue;
    if (!CdbRefOfObject(layer, &made))
        return Status::Failed;
    const Reference reference(made);
    return asAnswer(ask(CdbLayerWidgetListToStack, layer, packet, *reference));
}

// Bits 0 to 3: the levels of windows that hold objects in the current view.
Result<ARG> windowedLevels()
{
    CDBINSTANCE* const instance = storeContext.instance;
    uint32_t bits = 0;
    if (instance && instance->view->hasLevels()) {
        TRY(ViewBuildDrawLists(instance));
        for (const Level level : allLevels)
            if (isWindowedLevel(level) && instance->view->lists->has(level))
                bits |= 1u << (int(level) - int(Level::BackgroundLowerWindows));
    }
    return toArg(makeValue(KindInteger, bits));
}

Result<ARG> getOfLayer(OP layer, Property property, ARG first, ARG second)
{
    const LAYERREC& record = layerOf(layer);
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case Property::IdNumber:
        return record.id.get();
    case Property::ClassNumber:
        return toArg(classOf(layer));
    case Property::StoreImage:
        return record.storeImage;
    case Property::SkipNavigation:
        return record.skipNavigation;
    case Property::ChangedBits:
        return record.extraBits.get();
    case Property::WidgetStamp:
        return widgetStamp(layer);
    case Property::Script:
        TRY(ask(CdbGetObjScript, layer, scriptOf(record), pointerIn<SCRIPTDATA>(first)));
        return 0;
    case Property::SharedScript:
        return asAnswer(getSharedScript(layer, record.sharedScript, pointerIn<RESREF>(first)));
    case Property::HandlerNames:
        return asAnswer(ask(CdbGetObjHandlerList, layer, packet, pointerIn<const HandlerSelection>(second)));
    case Property::NotifyObjects:
        return notifyObjects(layer, packet);
    case Property::LayerObjects:
        return asAnswer(ask(CdbEnumLayerObjects, layer, packet, pointerIn<ObjectFilter>(second)));
    case Property::StoredImages:
        return asAnswer(ask(ImageListCopy, layer, pointerIn<HGLOBAL>(first)));
    case Property::ObjectCount:
        return countOf(layer, everyClass);
    case Property::GraphicCount:
        return countOf(layer, graphicsOnly);
    case Property::ButtonCount:
        return countOf(layer, ObjectClass::Button);
    case Property::FieldCount: {
        TRY_SET(const ARG fields, countOf(layer, ObjectClass::Field));
        TRY_SET(const ARG comboBoxes, countOf(layer, ObjectClass::ComboBox));
        return fields + comboBoxes;
    }
    case Property::SegmentChanged:
        return asAnswer(ask(ObjIsSegDirty, layer));
    case Property::PercentFreeSpace:
        return asAnswer(ask(ObjSegNearHeapFree, fileOfRecord(layer), handleOfRecord(layer)));
    default:
        return ask(RootGetProp, layer, property, first, second);
    }
}

Result<ARG> getOfBackground(OP layer, Property property, ARG first, ARG second)
{
    const BackgroundRecord& record = backgroundOf(layer);
    switch (property) {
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
    case Property::Size:
        return MAKELONG(record.width, record.height);
    case Property::ImageInvalid:
        return imageInvalid(layer, layer);
    case Property::Backdrop:
        return getBackdrop(layer, pointerIn<RESREF>(first));
    case Property::BackdropStyle: {
        const LayerExtra* const extra = findExtra(layer, LayerExtra::currentVersion);
        return extra ? extra->backdropStyle.get() : 0;
    }
    case Property::PageCount:
        return record.pageCount.get();
    case Property::Pages: {
        TRY_SET(const RecordLock book, lockBookOf(layer));
        return asAnswer(ask(BookListLayers, book.op(), pointerIn<ENVPACKET>(first), LayerList::Pages, record.id));
    }
    case Property::CountedPages:
        if (const auto book = lockBookOf(layer))
            return asAnswer(ask(BookCountPagesOf, book->op(), record.id));
        return Status::Failed;
    default:
        return getOfLayer(layer, property, first, second);
    }
}

Result<ARG> getOfPage(OP page, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::BackgroundHandle:
        return pageOf(page).background.get();
    case Property::DefaultAllowDrop:
        return pageOf(page).defaultAllowDrop;
    case Property::WindowedLevels:
        return windowedLevels();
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

// Some answer a size together with BufferTooSmall, which a Result can't.
ARG answerGet(STATUS* status, OP layer, Property property, ARG first, ARG second, auto getOfClass)
{
    switch (property) {
    case Property::Name:
        return StrCopyToBuffer(status, pointerIn<char>(first), std::string(layerOf(layer).name()).c_str(),
                               uint32_t(second));
    case Property::Objects:
        return ContainerGetObjects(status, layer, pointerIn<ListedObject>(first), size_t(second));
    case Property::UserProperties:
    case Property::UserProperty:
    case Property::UserPropertyTwin:
    case Property::UserPropertySize:
        return UserPropAnswerGet(status, layer, layerOf(layer).userProperties, property, first);
    default:
        return answer(status, [&] { return getOfClass(layer, property, first, second); });
    }
}

Result<ARG> changed(OP layer)
{
    touch(layer);
    return 1;
}

Result<ARG> looksChanged(OP background)
{
    damageLayer(background, DAMAGE_WHOLE_VIEW);
    return changed(background);
}

Result<ARG> setName(OP layer, const char* text)
{
    LAYERREC& record = layerOf(layer);
    const std::string name(std::string_view(text ? text : "").substr(0, sizeof record.nameBytes));
    const LayerList list = classOf(layer) == ObjectClass::Page ? LayerList::Pages : LayerList::Backgrounds;
    TRY_SET(const RecordLock book, lockBookOf(layer));
    TRY(ask(NameTableRename, book.op(), list, layer, name.c_str()));
    std::ranges::fill(record.nameBytes, 0);
    name.copy(record.nameBytes, name.size());
    return changed(layer);
}

Result<ARG> setOfLayer(OP layer, Property property, ARG first, ARG second)
{
    LAYERREC& record = layerOf(layer);
    switch (property) {
    case Property::Name:
        return setName(layer, pointerIn<const char>(first));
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
    case Property::Script: {
        TRY_SET(const ScriptPlace place,
                ask(CdbSetObjScript, layer, scriptOf(record), pointerIn<const SCRIPTDATA>(first)));
        record.script = place.handle;
        record.scriptForm = uint8_t(place.storage) & 3;
        return changed(layer);
    }
    case Property::SharedScript:
        TRY(setSharedScript(layer, record.sharedScript, pointerIn<const RESREF>(second), int(first)));
        return 1;
    case Property::UserProperty:
    case Property::UserPropertyTwin:
        return ask(UserPropAnswerSet, layer, record.userProperties, first);
    case Property::AllVisible:
        return setProperty(layer, record.objectTable, Property::Visible, first, second);
    default:
        return ask(RootSetProp, layer, property, first, second);
    }
}

Result<ARG> setFillColor(OP background, COLORREF color)
{
    TRY(ask(GraphicSetColor, background, color, ColorRole::Fill));
    TRY(looksChanged(background));
    TRY(sendMessage(background, StoreMessage::AmbientChanged, ambientBackColor));
    InstNotifyCurBookViewers(Notice::BackgroundColorChanged, layerOf(background).id);
    return 1;
}

Result<ARG> setSize(OP background, uint16_t width, uint16_t height)
{
    BackgroundRecord& record = backgroundOf(background);
    if (record.width == width && record.height == height)
        return 1;
    AtExit putBack([&record, oldWidth = record.width, oldHeight = record.height] {
        record.width = oldWidth;
        record.height = oldHeight;
    });
    record.width = width;
    record.height = height;
    TRY_SET(const ARG size, shownSize(background));
    TRY(ask(RefreshViewsOfBook, fileOfRecord(background), handleOfRecord(background), LOWORD(size), HIWORD(size)));
    putBack.cancel();
    return changed(background);
}

Result<ARG> setOfBackground(OP layer, Property property, ARG first, ARG second)
{
    BackgroundRecord& record = backgroundOf(layer);
    switch (property) {
    case Property::FillColor:
    case Property::RgbFill:
        return setFillColor(layer, COLORREF(first));
    case Property::StrokeColor:
    case Property::RgbStroke:
        TRY(ask(GraphicSetColor, layer, COLORREF(first), ColorRole::Stroke));
        return looksChanged(layer);
    case Property::Pattern:
        TRY(ask(GraphicUpdatePenBrush, layer, 0, int(first)));
        return looksChanged(layer);
    case Property::UseWindowsColors:
        if (record.useWindowsColors == (first != 0))
            return 1;
        TRY(ask(UndoSaveObjectState, layer, property, 1));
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

Result<ARG> setOfPage(OP page, Property property, ARG first, ARG second)
{
    PageRecord& record = pageOf(page);
    if (property == Property::DefaultAllowDrop) {
        record.defaultAllowDrop = first != 0;
        return changed(page);
    }
    // The page list has the flag too, so that navigation needn't load the pages that it skips.
    if (property == Property::SkipNavigation && record.id != noLayerNumber) {
        TRY(ask(UndoSaveObjectState, page, property, 0));
        TRY(sendMessage(fileOfRecord(page), record.book, StoreMessage::SetPageSkipped, record.id, first != 0));
    }
    return setOfLayer(page, property, first, second);
}

ARG answerSet(STATUS* status, OP layer, Property property, ARG first, ARG second, auto setOfClass)
{
    return answer(status, [&]() -> Result<ARG> {
        TRY(ask(UndoRecordProperty, layer, classOf(layer), property, 0));
        return setOfClass(layer, property, first, second);
    });
}

}

ARG PageGetProp(STATUS* status, OP page, Property property, ARG first, ARG second)
{
    return answerGet(status, page, property, first, second, getOfPage);
}

ARG PageSetProp(STATUS* status, OP page, Property property, ARG first, ARG second)
{
    return answerSet(status, page, property, first, second, setOfPage);
}

ARG BackgroundGetProp(STATUS* status, OP background, Property property, ARG first, ARG second)
{
    return answerGet(status, background, property, first, second, getOfBackground);
}

ARG BackgroundSetProp(STATUS* status, OP background, Property property, ARG first, ARG second)
{
    return answerSet(status, background, property, first, second, setOfBackground);
}
