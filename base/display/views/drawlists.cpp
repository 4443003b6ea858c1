// Draw lists: which objects are drawn in which level.

#include "base/display/view.h"

#include "base/display/inner/objects.h"
#include "base/display/inner/views.h"
#include "base/tables/objectclass.h"

#include <ranges>

namespace base {
namespace {

// Sorts the objects of a view's background and page into levels, keeping for each level a list of
// near offsets and a flag that it is present. ViewsInvalidateLists and ViewsMarkListsStale only
// set a mark; the sorting waits until ViewBuildDrawLists finds it. ViewEnumDrawList uses the same
// rules for levels but reads the layers themselves, not the lists. The levels of the two layers
// lie side by side, so adding the layer, 0 for the background and 1 for the page, to a background
// level gives the right one.
Level onLayer(ViewLayer layer, Level backgroundLevel) { return Level(int(backgroundLevel) + int(layer)); }

// The window behaviours of the class go before the object's own plane. A class with both would
// come out as a lower window here, so callers check isInNoLevel as well.
Level levelOfObject(const PlacedObject& placed, ViewLayer layer)
{
    if (placed.row->has(Behaviour::WindowBelow))
        return onLayer(layer, Level::BackgroundLowerWindows);
    if (placed.row->has(Behaviour::WindowAbove))
        return onLayer(layer, Level::BackgroundUpperWindows);
    return LevelOf(layer, ObjectOnUpperLevel(placed.object));
}

// A class that claims both kinds of window.
bool isInNoLevel(const PlacedObject& placed)
{
    return placed.row->has(Behaviour::WindowBelow) && placed.row->has(Behaviour::WindowAbove);
}

void addLayer(DRAWLISTS& lists, OP record, ViewLayer layer)
{
    const auto enter = [&](Level level, OP object) {
        // An offset has meaning only together with the layer it was taken from.
        lists.objects[size_t(level)].push_back(nearOffsetOf(object));
        lists.present[size_t(level)] = true;
    };
    for (const PlacedObject& placed : objectsOfLayer(record)) {
        const Level level = levelOfObject(placed, layer);
        // Comes before the test for hidden objects: a windowed level is present even when its list
        // stays empty.
        if (isWindowedLevel(level))
            lists.present[size_t(level)] = true;
        if (!placed.shows || isInNoLevel(placed))
            continue;
        enter(level, placed.object);
        // Such an object is in two lists: its image level and the direct level of the same layer.
        if (isImageLevel(level) && drawsTextDirect(placed.object, *placed.row))
            enter(LevelOf(layer, Plane::Direct), placed.object);
    }
}

}

Result<ShownLayers> lockShownLayers(const DRAWLISTS& lists)
{
    ShownLayers layers;
    TRY_SET(layers.background, lockRecord(lists.file, lists.background, ObjectClass::Background));
    // With equal handles the page stays unset, and callers then leave it out, so that no object is
    // entered twice.
    if (lists.page != lists.background) {
        TRY_SET(layers.page, lockRecord(lists.file, lists.page, ObjectClass::Page));
    }
    return layers;
}

void ViewsInvalidateLists()
{
    for (CDBINSTANCE* view : allInstances()) {
        if (showsSomething(view))
            view->view->lists->stale = true;
    }
}

void ViewsMarkListsStale(ObjFile file, OH layer)
{
    for (CDBINSTANCE* view : allInstances()) {
        if (showsLayer(*view, file, layer))
            view->view->lists->stale = true;
    }
}

// Does nothing for a view that shows nothing or whose lists are still good.
Result<void> ViewBuildDrawLists(CDBINSTANCE* view)
{
    if (!showsSomething(view) || !view->view->lists->stale)
        return Status::Ok;
    DRAWLISTS& lists = *view->view->lists;
    lists.present = {};
    for (std::vector<uint16_t>& objects : lists.objects)
        objects.clear();

    // If a layer can't be locked, the lists are left empty but still stale, so the next call tries
    // again.
    TRY_SET(const ShownLayers layers, lockShownLayers(lists));
    addLayer(lists, layers.background.op(), ViewLayer::Background);
    if (layers.page)
        addLayer(lists, layers.page.op(), ViewLayer::Page);
    lists.stale = false;
    return Status::Ok;
}

// Visits hidden objects too, and each object once, even one whose text has a second entry in the
// lists.
Result<void> ViewEnumDrawList(CDBINSTANCE* view, DrawListVisitor visit, void* data)
{
    if (!showsSomething(view))
        return {};
    TRY_SET(const ShownLayers layers, lockShownLayers(*view->view->lists));
    const std::vector<PlacedObject> objects[] = {objectsOfLayer(layers.background.op()),
                                                 layers.page ? objectsOfLayer(layers.page.op())
                                                             : std::vector<PlacedObject>()};
    // Levels and the objects in them both run backwards, the reverse of the order in which
    // addLayer fills the lists.
    for (const Level level : std::views::reverse(allLevels)) {
        const ViewLayer layer = isPageLevel(level) ? ViewLayer::Page : ViewLayer::Background;
        for (const PlacedObject& placed : std::views::reverse(objects[size_t(layer)])) {
            if (levelOfObject(placed, layer) == level && !isInNoLevel(placed))
                visit(placed.object, data);
        }
    }
    return {};
}

}
