// Dragging an object onto another, in its own viewer or any other. There is one drag at a
// time, and it takes all events until the button comes up.
//
// Any script may end the drag, so whoever runs one holds the record and looks afterwards
// whether it is still the current one.

#include "runtime/viewers/inner/input.h"

#include "base/store/files.h"
#include "base/value/convert.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/dragimage.h"

#include <memory>

namespace runtime {
namespace {

struct Drag {
    Drag(VALUE object, const RESREF& drag, const RESREF& noDrop)
        : source(CdbRefVALUE(object)), dragImage(drag, dragCursor), noDropImage(noDrop, noDropCursor)
    {
    }

    Reference source, target;
    const VIEWER* viewer = nullptr;  // whose events it takes
    HWND targetWindow = 0;
    bool silent = false;          // nobody is asked or told but the source
    std::optional<RECT> confine;  // on the screen
    POINT lastPoint;              // in the target's viewer

    DragImage dragImage, noDropImage;
    bool accepted = true;                 // the first of them shows
    std::optional<HCURSOR> cursorBefore;  // while the drag's cursor is pushed
    const DragImage* picture = nullptr;   // that is on the screen
};

std::shared_ptr<Drag> current;

// What lies under the pointer: an object, or else a page. Outside of all viewers nothing.
struct DropPlace {
    Reference object;
    VIEWER* viewer = nullptr;
    POINT point;
};

POINT screenPointOf(const VIEWER& viewer, POINT page)
{
    POINT point = clientPointOf(viewer, page);
    ClientToScreen(viewer.hwndClient, &point);
    return point;
}

void showImage(Drag& drag, POINT screen)
{
    if (!drag.cursorBefore)
        return;
    const DragImage& image = drag.accepted ? drag.dragImage : drag.noDropImage;
    const DragImage& other = drag.accepted ? drag.noDropImage : drag.dragImage;
    // An object with only one picture keeps it beside the cursor that stands for the other.
    const DragImage* const picture = image.isPicture() ? &image
        : image.isDefault() && other.isPicture()       ? &other
                                                       : nullptr;
    ChangePushedCursor(image.cursor());
    const DragImage* const before = std::exchange(drag.picture, picture);
    if (!picture)
        HideDragPicture();
    else if (picture == before)
        picture->move(screen);
    else
        picture->show(screen);
}

void hideImage(Drag& drag)
{
    if (std::exchange(drag.picture, nullptr))
        HideDragPicture();
    if (const std::optional<HCURSOR> before = std::exchange(drag.cursorBefore, {}))
        PopCursor(*before);
}

void resumeImage(Drag& drag)
{
    if (!drag.cursorBefore)
        drag.cursorBefore = PushCursor(0);
    POINT screen;
    GetCursorPos(&screen);
    showImage(drag, screen);
}

// Its scripts look there for what they name.
VIEWER& viewerOfTarget(const Drag& drag, VIEWER& viewer)
{
    VIEWER* const taker = ViewerFromWindow(drag.targetWindow);
    return taker ? *taker : viewer;
}

void endDrag()
{
    if (const std::shared_ptr<Drag> drag = std::exchange(current, nullptr))
        hideImage(*drag);
}

// Nothing: the script failed.
std::optional<bool> AskObjectBool(VALUE object, ScriptMessage message, std::initializer_list<VALUE> arguments,
                                  VIEWER& viewer)
{
    if (environment.suspendMessages)
        return false;
    const VALUE answer = ViewerSendToObject(message, arguments, object, viewer, MessageGet);
    if (environment.severity) {
        ResetScriptError();
        failTracking();
        return {};
    }
    const ErrorsOff quiet;
    CDatum logical;
    return VALUEasC(&environment, TypeCode::Logical, &logical, answer) && logical.number && !viewer.closed;
}

void BeginDrag(VALUE object, VIEWER& viewer)
{
    SendTrackedMessage(object, ScriptMessage::BeginDrag, {}, viewer);
    RESREF dragImage, noDropImage;
    if (current || viewer.closed || !trackedGet(object, Property::DragImage, toArg(&dragImage), viewer)
        || !trackedGet(object, Property::NoDropImage, toArg(&noDropImage), viewer))
        return;
    auto drag = std::make_shared<Drag>(object, dragImage, noDropImage);
    if (drag->dragImage.failed() || drag->noDropImage.failed())
        return;
    drag->viewer = &viewer;
    current = std::move(drag);
    resumeImage(*current);
    RequestMouseSync();
}

void tryDrag(POINT point, VIEWER& viewer)
{
    HITINFO hit;
    HitTestPoint(point, hit, viewer);
    const Reference object(hit.objectRef);
    if (object && AskObjectBool(*object, ScriptMessage::AllowDrag, {}, viewer).value_or(false))
        BeginDrag(*object, viewer);
}

DropPlace DragHitTest(POINT screen)
{
    HWND window = WindowFromPoint(screen);
    const bool viaChild = !IsClientWindow(window);
    if (viaChild)
        window = GetParent(window);
    if (!IsClientWindow(window))
        return {};
    VIEWER& viewer = *ViewerFromWindow(window);
    ScreenToClient(window, &screen);
    const POINT point = pagePointOf(viewer, screen);
    HITINFO hit;
    if (!HitTestPoint(point, hit, viewer, viaChild))
        return {};
    return {Reference(hit.objectRef == noValue ? CdbRefVALUE(viewer.pageRef) : hit.objectRef), &viewer, point};
}

void DragOver(Drag& drag, const DropPlace& place, VIEWER& viewer)
{
    if (place.object && *place.object == *drag.target)
        return;
    const HeapSection section(environment.heap);
    const VALUE source = scriptValue(*drag.source);
    if (const Reference left = std::exchange(drag.target, {}); left && !drag.silent)
        SendTrackedMessage(*left, ScriptMessage::LeaveDrop, {source}, viewerOfTarget(drag, viewer));
    drag.accepted = false;
    if (!place.object || viewer.closed)
        return;
    drag.targetWindow = place.viewer->hwndClient;
    if (!drag.silent) {
        VIEWER& taker = *place.viewer;
        const std::optional<bool> allowed = AskObjectBool(*place.object, ScriptMessage::AllowDrop, {source}, taker);
        if (!allowed)
            endDrag();
        if (!allowed.value_or(false))
            return;
        SendTrackedMessage(*place.object, ScriptMessage::EnterDrop, {source}, taker);
    }
    drag.target = place.object;
    drag.accepted = true;
}

void tellStillOver(const Drag& drag, VIEWER& viewer)
{
    const HeapSection section(environment.heap);
    if (drag.target && !drag.silent && current.get() == &drag)
        SendTrackedMessage(*drag.target, ScriptMessage::StillOverDrop,
                           {scriptValue(*drag.source), pointValue(drag.lastPoint)}, viewerOfTarget(drag, viewer));
}

POINT nearestIn(const RECT& room, POINT point)
{
    return {std::clamp(point.x, room.left, room.right - 1), std::clamp(point.y, room.top, room.bottom - 1)};
}

void move(Drag& drag, POINT screen, VIEWER& viewer)
{
    drag.viewer = &viewer;
    if (drag.confine) {
        const POINT inside = nearestIn(*drag.confine, screen);
        // From a page that he doesn't trust the user must get away.
        const bool holdsPointer = GetKeyState(VK_LBUTTON) < 0 || !environment.isGuests;
        // On a magnified page the event's point is rounded, and the pointer may be where it should be.
        POINT pointer;
        GetCursorPos(&pointer);
        if (holdsPointer && inside != screen && inside != pointer) {
            SetCursorPos(inside.x, inside.y);
            return;
        }
        screen = inside;
    }
    const DropPlace place = DragHitTest(screen);
    DragOver(drag, place, viewer);
    showImage(drag, screen);
    drag.lastPoint = place.point;
    tellStillOver(drag, viewer);
}

void DropObject(const Drag& drag, POINT screen, VIEWER& viewer)
{
    RequestMouseSync();
    const DropPlace place = DragHitTest(screen);
    endDrag();
    if (!drag.target || !place.viewer) {
        SendTrackedMessage(*drag.source, ScriptMessage::EndDrag, {}, viewer);
        return;
    }
    const HeapSection section(environment.heap);
    const VALUE point = pointValue(place.point), targetViewer = scriptValue(place.viewer->viewerRef);
    if (!drag.silent)
        SendTrackedMessage(*drag.target, ScriptMessage::ObjectDropped, {scriptValue(*drag.source), point},
                           *place.viewer);
    if (!viewer.closed)
        SendTrackedMessage(*drag.source, ScriptMessage::EndDrag, {scriptValue(*drag.target), point, targetViewer},
                           viewer);
}

// Timers and handlers may remove what is dragged.
bool isGone(const Reference& object)
{
    ObjectFacts facts;
    return !ask(CdbQueryVALUE, *object, &facts);
}

// The press in whose handler the statement stands ends here.
void endTrackedPress(POINT point)
{
    VIEWER* const owner = ViewerFromWindow(pointerOwner);
    if (owner && owner->mouse.state > MouseTracking::State::Idle)
        runState({WM_LBUTTONUP, 0, packed(point)}, *owner);
}

// The statement "drag". The pointer stays inside the rectangle, if one was given.
void DragCommand(VALUE rectangle, uint16_t silent, VALUE object)
{
    if (current)
        return;
    VIEWER& viewer = currentViewer();
    std::optional<RECT> confine;
    if (rectangle.word) {
        CDatum page;
        if (!VALUEasC(&environment, KindRect, &page, rectangle))
            return;
        const POINT from = screenPointOf(viewer, {page.rect.left, page.rect.top});
        const POINT to = screenPointOf(viewer, {page.rect.right, page.rect.bottom});
        // A line has room for the pointer too.
        const auto [left, right] = std::minmax({from.x, to.x});
        const auto [top, bottom] = std::minmax({from.y, to.y});
        confine = {left, top, std::max(right, left + 1), std::max(bottom, top + 1)};
    }
    const Reference source(CdbRefVALUE(storeReference(object)));
    if (GetActiveWindow() != viewer.hwndFrame)
        SetActiveWindow(viewer.hwndFrame);
    endTrackedPress(pointerOnPage(viewer));
    if (source && !viewer.closed)
        BeginDrag(*source, viewer);
    if (current) {
        current->silent = silent;
        current->confine = confine;
    }
}

}

BUILTIN(Drag, DragCommand)

bool DragFilter(const InputEvent& event, VIEWER& viewer)
{
    if (current && isGone(current->source))
        endDrag();
    const std::shared_ptr<Drag> drag = current;
    if (!drag) {
        if (event.code == WM_LBUTTONDOWN)
            tryDrag(event.point(), viewer);
        // A handler of the press may begin a drag too.
        return current || (!viewer.closed && runState(event, viewer)) || (current && releaseOf(event.code));
    }

    // A handler of the drag may open, activate or close other viewers.
    const bool isOthers = &viewer != drag->viewer;
    switch (event.code) {
    case WM_MOUSEMOVE:
        if (drag->cursorBefore)
            move(*drag, screenPointOf(viewer, event.point()), viewer);
        break;
    case WM_LBUTTONUP:
        // It may end a press there, whose handler was still running when the drag began.
        if (isOthers && viewer.mouse.state > MouseTracking::State::Idle)
            return runState(event, viewer);
        DropObject(*drag, screenPointOf(viewer, event.point()), viewer);
        return false;
    case WM_TIMER:
        tellStillOver(*drag, viewer);
        break;
    case WM_KEYDOWN:
        // A drag that a script has begun without a button would shut out everything else until the next click.
        if (event.wParam != VK_ESCAPE || GetKeyState(VK_LBUTTON) < 0)
            break;
        endDrag();
        SendTrackedMessage(*drag->source, ScriptMessage::EndDrag, {}, viewer);
        return false;
    case MouseStop:
        if (!isOthers)
            hideImage(*drag);
        [[fallthrough]];
    case MouseLeaveAll:
    case MouseStart:
    case MouseRefreshFocus:
    case MouseDropFocus:
        runState(event, viewer);
        return false;
    case MouseActivate:
        if (!isOthers)
            resumeImage(*drag);
        runState(event, viewer);
        return false;
    }
    return current != nullptr;
}

void cancelDrag(const VIEWER& viewer)
{
    if (current && current->viewer == &viewer)
        endDrag();
}

}
