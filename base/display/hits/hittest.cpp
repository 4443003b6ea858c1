// Looking for the object at a point, from the topmost down, and telling the caller about it.

#include "base/display/hit.h"

#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/display/pens.h"
#include "base/model/button.h"
#include "base/model/context.h"
#include "base/model/engine.h"
#include "base/model/hitrules.h"
#include "base/model/loaded.h"
#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "util/units.h"

#include <ranges>

namespace base {
namespace {

// Walks the draw lists backwards, so that the topmost object is asked first, and stops at the
// first one that is hit. HitTestView throws out distant objects by their bounds, isHit decides
// about the rest, and describe fills the caller's HITINFO. What was found is recorded first, and a
// hotword or group may then take its place as the object that is hit. The tolerance is in pixels
// and is converted to page units for each search.
constexpr int tolerancePixels = 2;

void describeButton(HITINFO& hit, OP object)
{
    const ButtonRecord& button = buttonOf(object);
    hit.takesNoFocus = button.face() == ButtonFace::Label || button.excludeTab;
    hit.highlights = button.face() != ButtonFace::Label && button.highlight;
    hit.inverted = button.pressed;
    hit.hasFocus = FocusIsObject(object);
    hit.enabled = button.enabled;
}

// A hotword at the point becomes what is hit.
void describeField(HITINFO& hit, OP object, const View& view)
{
    // An early return below leaves enabled at the true that describe has set.
    const FieldRecord& field = fieldOf(object);
    hit.activated = field.activated;
    // While the background is edited, a record field has no text.
    if (classOf(object) == ObjectClass::RecordField && view.backgroundOnly())
        return;
    hit.selectsLines = field.selectsLines && !view.authorMode;
    hit.hasFocus = FocusIsObject(object);
    hit.enabled = !field.disabled;

    // The text rectangle is asked for only when there are runs, and the point is looked up only
    // inside it. The field goes into the inner fields, so it is still known when a hotword takes
    // its place as the object.
    if (RECT area; hasRuns(object) && holdsWithEdges(*wwGetTextRect(object, &area), hit.point)) {
        wwHitTestPoint(object, hit.point.x, hit.point.y, &hit);
        hit.innerClass = classOf(object);
        hit.innerId = field.id;
    }
}

// The group itself when the caller asked for that.
OP takeGroup(HITINFO& hit, OP object)
{
    // On entry detailsFilled is the caller's wish for the group, so describe may set it only after
    // this call.
    const OP group = outermostGroup(object);
    if (group && hit.detailsFilled) {
        hit.objectClass = ObjectClass::Group;
        hit.objectId = scriptedOf(group).id;
        hit.activated = false;
        return group;
    }
    // Fields and hotwords are left out, because describeField uses the inner fields for the field
    // itself.
    if (group && !isTextClass(hit.objectClass) && !isHotword(hit.objectClass)) {
        hit.innerClass = ObjectClass::Group;
        hit.innerId = scriptedOf(group).id;
    }
    return object;
}

OP describe(HITINFO& hit, OP object, Level level, const CDBINSTANCE& view)
{
    hit.found = true;
    hit.objectId = hit.foundId = scriptedOf(object).id;
    hit.objectClass = hit.foundClass = classOf(object);
    hit.enabled = true;
    if (classOf(object) == ObjectClass::Button)
        describeButton(hit, object);
    else if (isTextClass(classOf(object)))
        describeField(hit, object, *view.view);

    // From here on object may be the group: visibility, bounds and selection are then the group's,
    // while foundId and foundClass still name the member.
    object = takeGroup(hit, object);
    hit.layerClass = isPageLevel(level) ? ObjectClass::Page : ObjectClass::Background;
    hit.detailsFilled = true;
    hit.visible = graphicOf(object).visible;
    hit.bounds = widened(graphicOf(object).bounds);
    // Only objects of the layer being edited can count as selected: those of the page normally,
    // those of the background while it is edited alone.
    hit.selected = isPageLevel(level) != view.view->backgroundOnly() && isSelected(view.thread, nearOffsetOf(object));
    return object;
}

bool isHitByMessage(OP object, const HITINFO& hit, CDBINSTANCE& view)
{
    HitRequest request{hit.viaChild, &view};
    const Result<ARG> answer =
        sendMessage(object, StoreMessage::HitTestObject, packPoint(hit.point.x, hit.point.y), &request);
    // An error counts as a miss, just as an answer of 0 does.
    return answer && *answer != 0;
}

// The order matters: cheap tests come first, and the message, which runs the object's own
// handling, comes last. A class with a rule of its own is decided by it even on a windowed level.
bool isHit(OP object, Level level, const Probe& probe, const HITINFO& hit, CDBINSTANCE& view)
{
    const CLASSROW& row = ClassRowOfObject(object);
    if (!row.has(Behaviour::Graphic))
        return false;
    const GraphicRecord& graphic = graphicOf(object);
    if (!graphic.visible || (graphic.hiddenFromReaders && !view.view->authorMode) || !isNearBounds(object, probe))
        return false;
    if (row.constants.hit)
        return row.constants.hit(object, probe);
    // For readers, a child window gets its clicks by itself.
    if (isWindowedLevel(level) && !view.view->authorMode)
        return false;
    if (row.has(Behaviour::HitByRectangle))
        return HitRectObject(object, probe);
    return isHitByMessage(object, hit, view);
}

}

Result<uint16_t> HitTestView(OP layer, uint16_t instance, HITINFO* hit)
{
    TRY_SET(CDBINSTANCE* const view, enterViewContext(instance));
    hit->found = false;
    hit->foundId = UINT32_MAX;
    hit->foundClass = {};
    const std::shared_ptr<const DRAWLISTS> lists = view->view->lists;
    const OP background = storeContext.background, page = storeContext.page;
    // The search needs the page or background of the current context, and lists that belong to the
    // layer shown. Anything else is answered with 0, not with an error.
    if (!layer || (layer != page && layer != background) || storeContext.layer->handle != lists->page)
        return 0;
    TRY(ViewBuildDrawLists(view));

    const POINT point = hit->point;
    const Probe probe{point, {FmCXTtoPXT(tolerancePixels), FmCYTtoPYT(tolerancePixels)}};
    // Most objects lie far from the point, whatever their pen: their bounds alone tell.
    const int reach = FmCXTtoPXT(tolerancePixels + displayWidthOfPen(PEN_WIDEST));
    const RECT nearPoint = grown({point.x, point.y, point.x, point.y}, reach, reach);
    for (const Level level : std::views::reverse(allLevels)) {
        for (const uint16_t offset : std::views::reverse(lists->of(level))) {
            const OP object = objectAt(isPageLevel(level) ? page : background, offset);
            if (!touchWithEdges(widened(graphicOf(object).bounds), nearPoint))
                continue;
            if (isHit(object, level, probe, *hit, *view))
                return nearOffsetOf(describe(*hit, object, level, *view));
            // Asking an object by message can make the lists out of date. The offsets still to
            // come can't be relied on then, so the search ends without a hit.
            if (lists->stale)
                return 0;
        }
    }
    return 0;
}

}
