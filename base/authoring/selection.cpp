// The list of what a thread has selected, and the notice that tells its client.
//
// Between calls:
// - No object is listed twice, nor beside the group in which it lies; those of one container are in its drawing
//   order.
// - An object leaves the list before it leaves its layer.

#include "base/authoring/inner/authoring.h"

#include "base/model/attributes.h"
#include "base/model/handlers.h"
#include "base/model/shapes.h"
#include "base/model/textrecords.h"
#include "base/model/vertices.h"
#include "base/tables/classkinds.h"
#include "base/tables/notice.h"

#include <algorithm>

namespace base {
namespace {

OP groupAround(OP object)
{
    const OP owner = containerOf(object);
    return isGroup(owner) ? owner : nullptr;
}

bool liesIn(OP object, OP group)
{
    OP around = object ? groupAround(object) : nullptr;
    for (int depth = 0; around && around != group && depth <= deepestGroup; depth++)
        around = groupAround(around);
    return group && around == group;
}

// In front of the first listed object that its container doesn't have behind it.
Status insertInOrder(std::vector<uint16_t>& list, OP object)
{
    const auto order = offsetsOfContainer(containerOf(object));
    const auto place = std::ranges::find(order, nearOffsetOf(object));
    const auto inFront =
        std::ranges::find_if(list, [&](uint16_t listed) { return std::find(order.begin(), place, listed) == place; });
    if (place == order.end() && !list.empty() && !ClassRowOfObject(object).isControl)
        return Status::BadValue;
    list.insert(inFront, nearOffsetOf(object));
    return Status::Ok;
}

// Without a font: the client knows which to show.
OBJATTRS attributesOf(OP object)
{
    const GraphicRecord& record = graphicOf(object);
    const ShapePen* const pen = penOf(object);
    const ShapePattern* const brush = patternOf(object);
    const VertexList* const vertices = vertexListOf(object);
    OBJATTRS attributes;
    attributes.id = record.id;
    attributes.pattern = brush ? brush->pattern : 0;
    attributes.lineStyle = pen ? pen->style : 0;
    attributes.vertexCount = vertices ? int16_t(vertices->count) : 0;
    attributes.transparent = record.transparent;
    attributes.useWindowsColors = record.useWindowsColors;
    attributes.drawDirect = record.drawDirect;
    attributes.strokeColor = record.stroke();
    attributes.fillColor = record.fill();

    const LINENDINFO* const ends = lineEndsOf(object);
    attributes.lineEnds[0] = ends ? MAKEWORD(ends->start.kind, ends->start.size) : 0;
    attributes.lineEnds[1] = ends ? MAKEWORD(ends->end.kind, ends->end.size) : 0;

    if (isTextClass(classOf(object))) {
        const FieldRecord& field = fieldOf(object);
        attributes.leftIndent = field.leftIndent;
        attributes.rightIndent = field.rightIndent;
        attributes.firstIndent = field.firstIndent;
        attributes.alignment = field.alignment & 3;
        attributes.spacing = field.spacing & 3;
        attributes.decimalTabs = field.tabType & 1;
        attributes.tabSpacing = field.tabSpacing;
    }
    return attributes;
}

}

Status addToSelection(THREADREC& thread, uint16_t offset, GroupRule rule)
{
    const OP layer = ViewLayerOfSelection(&thread);
    const OP object = layer ? objectAt(layer, offset) : nullptr;
    if (!object || findObjectOfLayer(layer, scriptedOf(object).id) != object)
        return Status::BadValue;
    const OP group = groupAround(object), entered = enteredGroup(&thread);
    SELECTIONLIST& selection = thread.selection;
    if (rule == GroupRule::Apply && group && entered && group != entered && !selection.objects.empty())
        return Status::OutsideGroup;
    if (!GraphicIsShown(object))
        return Status::ObjectHidden;

    if (selection.layerItself || selection.viewers)
        selection = {};
    // A group stands for what is in it, which would else be moved or copied twice.
    const auto isAround = [&](uint16_t other) { return liesIn(object, objectAt(layer, other)); };
    if (isSelected(&thread, offset) || std::ranges::any_of(selection.objects, isAround))
        return Status::Ok;
    std::erase_if(selection.objects, [&](uint16_t other) { return liesIn(objectAt(layer, other), object); });
    return insertInOrder(selection.objects, object);
}

OP ViewLayerOfSelection(THREADREC* thread) { return thread && thread->layer() ? thread->layer()->record : nullptr; }

int SelRemove(THREADREC* thread, uint16_t object) { return std::erase(thread->selection.objects, object) != 0; }

bool isSelected(const THREADREC* thread, uint16_t object)
{
    return std::ranges::count(thread->selection.objects, object) != 0;
}

void sortIntoSelection(THREADREC* thread, uint16_t offset)
{
    SelRemove(thread, offset);
    if (const OP object = objectAt(ViewLayerOfSelection(thread), offset))
        (void)insertInOrder(thread->selection.objects, object);
}

std::vector<OP> selectedObjects(THREADREC* thread)
{
    std::vector<OP> objects;
    if (const OP layer = thread->selection.viewers ? nullptr : ViewLayerOfSelection(thread))
        for (const uint16_t offset : thread->selection.objects)
            if (const OP object = objectAt(layer, offset))
                objects.push_back(object);
    return objects;
}

OP enteredGroup(THREADREC* thread)
{
    // It lies in the layer that the instance itself shows.
    const OP layer = ViewLayerOfSelection(thread);
    if (!layer || layer != ViewLayerOfSelection(thread->owner->thread))
        return nullptr;
    const OP group = objectAt(layer, thread->owner->enteredGroup);
    return isGroup(group) && findObjectOfLayer(layer, scriptedOf(group).id) == group ? group : nullptr;
}

void SelClear(THREADREC* thread)
{
    thread->selection = {};
    SelNotifyChanged(thread);
}

void SelNotifyChanged(THREADREC* thread)
{
    const SELECTIONLIST& selection = thread->selection;
    const auto objects = selectedObjects(thread);
    SelectionInfo info;
    info.undoState = thread->undo.state();
    std::optional<OBJATTRS> attributes;
    if (selection.layerItself) {
        info.kind = int32_t(ObjectClass::Page);
        info.count = 1;
    } else if (selection.viewers) {
        info.kind = int32_t(ObjectClass::Viewer);
        info.count = int32_t(selection.objects.size());
    } else if (!objects.empty()) {
        info.kind = objects.size() == 1 ? int32_t(classOf(objects.front())) : SelectionInfo::several;
        info.count = int32_t(objects.size());
        ObjectsBoundingRect(ViewLayerOfSelection(thread), &selection, &info.bounds);
        if (objects.size() == 1)
            attributes = attributesOf(objects.front());
        thread->owner->enteredGroup = nearOffsetOf(groupAround(objects.front()));
    }
    InstCallThreadClient(thread, Notice::SelectionChanged, &info, attributes ? &*attributes : nullptr);
}

}
