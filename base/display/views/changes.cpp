// From a change of an object or a layer to the damage of all views that show it.
// The layer takes note too, shown or not: what it keeps about its own looks no
// longer holds.

#include "base/display/damage.h"

#include "base/display/geometry.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/views.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/tables/objectclass.h"

namespace base {
namespace {

// Of a larger group the box is damaged: a region of many pieces is slow to draw through.
constexpr size_t mostMembersOneByOne = 32;

constexpr unsigned listOptions = DAMAGE_ORDER | DAMAGE_LEVELS, layerOptions = listOptions | DAMAGE_OVERLAPS;

// What a change concerns, with nothing left to be looked up.
struct Target {
    CDBINSTANCE* view;  // null: no view shows the layer
    ViewLayer layer;
    Plane plane;
    OP record;  // of the layer; null when the view has none of that kind

    Level level() const { return LevelOf(layer, plane); }
};

OP recordOf(const CDBINSTANCE* view, ViewLayer layer)
{
    if (!showsSomething(view) || (layer == ViewLayer::Page && view->view->backgroundOnly()))
        return nullptr;
    const LAYERENTRY* entry = layer == ViewLayer::Page ? view->thread->page : view->thread->background;
    return entry ? entry->record : nullptr;
}

Target targetOf(CDBINSTANCE* view, ViewLayer layer, Plane plane, OP object = nullptr)
{
    if (!view && object)
        view = ViewOfObject(object);
    if (plane == Plane::OfObject)
        plane = object ? ObjectOnUpperLevel(object) : Plane::Image;
    if (object && (layer == ViewLayer::OfObject || !view))
        return {view, ObjectLayerIndex(object), plane, principalOf(object)};
    if (layer < ViewLayer::Background)
        layer = ViewDefaultLayer(view);
    return {view, layer, plane, recordOf(view, layer)};
}

// Those that show what the given one shows in that level.
void forViewsOfLevel(CDBINSTANCE* given, Level level, auto visit)
{
    if (!showsSomething(given) || (isPageLevel(level) && given->view->backgroundOnly()))
        return;
    const DRAWLISTS& lists = *given->view->lists;
    for (CDBINSTANCE* view : allInstances()) {
        if (showsLayer(*view, lists.file, isPageLevel(level) ? lists.page : lists.background))
            visit(view);
    }
}

void markImagesOutOfDate(const Target& target)
{
    if (target.record && target.plane == Plane::Image)
        layerOf(target.record).imagesOutOfDate = true;
}

void damageRect(const Target& target, const RECT& rect)
{
    markImagesOutOfDate(target);
    forViewsOfLevel(target.view, target.level(),
                    [&](CDBINSTANCE* view) { DamageAddRect(view, target.level(), &rect); });
}

void damageLayer(const Target& target, unsigned options)
{
    if (options & DAMAGE_WHOLE_VIEW) {
        DamageWholeLevel(target.view, Level::Background);
        if (target.layer == ViewLayer::Background)
            markImagesOutOfDate(target);
    }
    if (!target.record || !(options & layerOptions))
        return;
    LAYERREC& layer = layerOf(target.record);
    layer.checkUpperText |= (options & listOptions) || target.plane == Plane::Direct;
    layer.checkLowerText |= (options & listOptions) || target.plane == Plane::Image;
    if (classOf(target.record) == ObjectClass::Background)
        backgroundOf(target.record).recordFieldOverlap = OverlapUnknown;
    if (options & listOptions)
        ViewsMarkListsStale(fileOfRecord(target.record), handleOfRecord(target.record));
}

// Any other leaves some of what lies under it in view. That would stay as it is, and
// whatever lies above, smoothed text for one, would be drawn onto it a second time.
bool mayDrawOverItself(OP object)
{
    const CLASSROW& row = ClassRowOfObject(object);
    return row.has(Behaviour::Text) && !graphicOf(object).transparent && !row.has(Behaviour::WindowBelow);
}

void damageObjectRect(Target target, unsigned options, OP object, const RECT& rect)
{
    if (target.view)
        graphicOf(object).damaged = true;
    if (options & DAMAGE_IN_IMAGE) {
        target.plane = Plane::Image;
        damageLayer(target, DAMAGE_ORDER);
        damageRect(target, rect);
        return;
    }
    damageLayer(target, options & layerOptions);
    if (const OP background = recordOf(target.view, ViewLayer::Background); options & DAMAGE_PAGE_TEXT
        && target.layer == ViewLayer::Page && background && textsLieInBackground(background)) {
        markImagesOutOfDate(target);
        damageRect({target.view, ViewLayer::Background, Plane::Image, background}, rect);
    } else if (isImageLevel(target.level()) && mayDrawOverItself(object)) {
        markImagesOutOfDate(target);
        forViewsOfLevel(target.view, target.level(),
                        [&](CDBINSTANCE* view) { DamageAddRectDeferred(view, target.level(), &rect); });
    } else {
        damageRect(target, rect);
    }
}

// The object itself or the members of a small group, each of which has a plane of its own.
void forPartsOf(OP object, Target target, Plane asked, auto visit)
{
    if (classOf(object) != ObjectClass::Group) {
        visit(target, object);
        return;
    }
    const std::vector<PlacedObject> members = objectsOfGroup(object);
    if (members.size() > mostMembersOneByOne) {
        // What is damaged in the image is drawn again in all planes.
        target.plane = Plane::Image;
        visit(target, object);
        return;
    }
    for (const PlacedObject& member : members) {
        if (asked != Plane::Image)
            target.plane = ObjectOnUpperLevel(member.object);
        visit(target, member.object);
    }
}

void damageWhereItIs(const Target& target, Plane asked, OP object)
{
    forPartsOf(object, target, asked,
               [](const Target& part, OP member) { damageRect(part, GraphicGetBounds(member)); });
}

}

void InvalidateObject(OP object)
{
    const Target target = targetOf(nullptr, ViewLayer::OfObject, Plane::OfObject, object);
    damageWhereItIs(target, Plane::OfObject, object);
    damageLayer(target, DAMAGE_OVERLAPS);
}

void DamageObjectIn(CDBINSTANCE* view, ViewLayer layer, Plane plane, OP object)
{
    damageWhereItIs(targetOf(view, layer, plane, object), plane, object);
}

void DamageObject(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options, OP object)
{
    forPartsOf(object, targetOf(view, layer, plane, object), plane, [&](const Target& part, OP member) {
        damageObjectRect(part, options, member, GraphicGetBounds(member));
    });
}

void DamageObjectRect(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options, OP object, const RECT* rect)
{
    damageObjectRect(targetOf(view, layer, plane, object), options, object, *rect);
}

void DamageLayer(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options)
{
    damageLayer(targetOf(view, layer, plane), options);
}

void DamageWholeLevel(CDBINSTANCE* given, Level level)
{
    forViewsOfLevel(given, level, [&](CDBINSTANCE* view) {
        const SIZE size = view->view->lists->sizePixels;
        makeWhole(*ViewGetDamage(view, level), size);
        if (isImageLevel(level))
            makeWhole(view->view->evenDamage, size);
    });
}

}
