// "show", "hide" and "move": of objects, of viewers and of the runtime's own bars, one or a list of them.
// A list ends at its first failure.

#include "runtime/machine/objects.h"

#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/viewers/bars.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/viewerprops.h"

#include <utility>

namespace runtime {
namespace {

// Shows, hides and moves one target or a list of them. The script entry points at the end fold
// their arguments into a Visibility or a Move, and forEachTarget wraps each value in a Subject for
// ShowHideOne or MoveTarget. These choose by kind between bars, viewers and objects, and new
// positions of the last two go through place. environment.severity is the state they share: it is
// nonzero once a script error stands, and the steps test it before going on. showBar alone
// bypasses this path, since it gets a bar's number instead of a target.
enum class ShowMode : uint16_t { Plain = 1, Modal = 2, NotActive = 4 };

// The defaults describe a plain show, so show can pass {}. Without a value in "at" the target
// stays where it is.
struct Visibility {
    bool visible = true;
    ShowMode mode = ShowMode::Plain;
    std::optional<POINT> at = {};
};

enum class Move { To, By };

void forEachTarget(VALUE targets, const std::function<void(const Subject&)>& action)
{
    const auto withOne = [&](VALUE target) {
        action(Subject(target));
        return !environment.severity;
    };
    if (kindOf(targets) != KindStack) {
        withOne(targets);
        return;
    }
    // The hold must have a name: a temporary would end before the loop begins, not after the last
    // target.
    const DisplayHold oneRepaint = holdDisplayFor(targets);
    ForEachListItem(targets, withOne);
}

void refuseTarget(const Subject& target) { raiseError(SeverityValue, ScriptError::NotMovable, target.given); }

// MoveTarget sends viewers through this test before moveObject, so it has to hold for them too.
bool isGraphicOrViewer(const Subject& target) { return kindOf(target.reference) == KindCdbGraphic; }

// Viewers count in pixels, objects in page units.
bool place(const Subject& target, POINT position)
{
    if (target.isViewer())
        return target.setOfWindow(Property::Position, position.x, position.y);
    // Both coordinates must fit in 16 signed bits before they are packed. An x of 40000 is refused
    // here, where cutting it to 16 bits would make it -25536.
    if (std::in_range<int16_t>(position.x) && std::in_range<int16_t>(position.y))
        return target.set(Property::Position, packed(position));
    raiseError(SeverityValue, ScriptError::BeyondBoundary, target.given);
    return false;
}

void showHideViewer(const Subject& viewer, const Visibility& wanted)
{
    // Looks the record up afresh at each call, because a pointer kept from before a step could be
    // stale. An error counts as not open, so it skips the steps that remain.
    const auto isOpen = [&] {
        const VIEWER* const record = ViewerFromVALUE(viewer.reference);
        return record && !record->closed && !environment.severity;
    };
    // Hiding a viewer that has no record opens nothing, and isOpen then skips everything below.
    if (wanted.visible && !ViewerFromVALUE(viewer.reference))
        ViewerSend(nullptr, viewer.reference, ViewerOperation::Open);
    // Each step runs scripts, which may close it.
    if (isOpen() && wanted.at)
        place(viewer, *wanted.at);
    // Comes after the position, so that the viewer appears in its new place.
    if (isOpen())
        viewer.setOfWindow(Property::Visible, wanted.visible,
                           wanted.mode == ShowMode::NotActive ? showWithoutActivating : 0);
    if (isOpen() && wanted.visible)
        viewer.setOfWindow(Property::ModalMode, wanted.mode);
}

void ShowHideOne(const Subject& target, const Visibility& wanted)
{
    if (target.given == emptyValue) {
        raiseError(SeverityValue, ScriptError::ObjectNotValidHere, target.given);
    } else if (target.isBar()) {
        // When the position check records an error, the bar's visibility is left as it was.
        if (wanted.at)
            CheckBarPosition(target.bar());
        if (!environment.severity)
            SetBarProp(target.bar(), wanted.visible);
    } else if (target.isViewer()) {
        showHideViewer(target, wanted);
    } else if (isGraphicOrViewer(target) && (!wanted.at || place(target, *wanted.at))) {
        // Reached only when there was no position to set or place succeeded. A failed place goes
        // to the refusal instead, and the object isn't shown at its old position.
        target.set(Property::Visible, wanted.visible);
    } else {
        refuseTarget(target);
    }
}

void showHide(VALUE targets, const Visibility& wanted)
{
    forEachTarget(targets, [&](const Subject& target) { ShowHideOne(target, wanted); });
}

void hide(VALUE targets) { showHide(targets, {.visible = false}); }
void show(VALUE targets) { showHide(targets, {}); }
void showAt(POINT position, VALUE targets) { showHide(targets, {.at = position}); }

void showAs(POINT position, uint16_t hasPosition, uint16_t mode, VALUE targets)
{
    // The flag is needed because (0,0) is a position like others and can't stand for "none".
    showHide(targets, {.mode = ShowMode(mode), .at = hasPosition ? std::optional(position) : std::nullopt});
}

template<bool visible> void showBar(uint16_t number)
{
    // Numbers from 2 on index the array: 3 gives others[1], the horizontal scroll bar. 0, and 5 or
    // more, do nothing.
    constexpr uint16_t menuBar = 1, firstOther = 2;
    constexpr BarNumber others[] = {BarStatusOld, BarHorizontalScroll, BarCommandWindow};
    if (number == menuBar)
        SetMenuBarVisible(currentViewer(), visible);
    else if (number >= firstOther && number < firstOther + std::size(others))
        SetBarProp(others[number - firstOther], visible);
}

// A reader's bars have no place of their own: these only say why.
void moveBar(uint16_t bar, Move how)
{
    if (how == Move::By)
        GetBarProp(bar);
    if (!environment.severity)
        CheckBarPosition(bar);
}

bool moveObject(const Subject& target, Move how, POINT point)
{
    if (how == Move::To)
        return place(target, point);
    const auto from = target.isViewer() ? target.getOfWindow(Property::Position) : target.get(Property::Position);
    // Reads and writes in the same unit, whichever the target uses. From (100,50), a move by
    // (-20,30) gives place (80,80). The sum is made in 32 bits, so 32000 + 1000 reaches the range
    // check in place as 33000 and is refused for an object.
    return from && place(target, {pointIn(*from).x + point.x, pointIn(*from).y + point.y});
}

// The message goes out only after a move that worked, and not in Reader mode. Bars never get one.
void MoveTarget(const Subject& target, Move how, POINT point)
{
    if (target.isBar())
        moveBar(target.bar(), how);
    else if (!isGraphicOrViewer(target) || !moveObject(target, how, point))
        refuseTarget(target);
    else if (currentViewer().editMode != ViewerMode::Reader)
        sendScriptMessage(target.reference, ScriptMessage::Moved);
}

template<Move how> void move(POINT point, VALUE targets)
{
    forEachTarget(targets, [&](const Subject& target) { MoveTarget(target, how, point); });
}

}

BUILTIN(Hide, hide)
BUILTIN(Show, show)
BUILTIN(ShowAt, showAt)
BUILTIN(ShowAs, showAs)
BUILTIN(ShowBar, showBar<true>)
BUILTIN(HideBar, showBar<false>)
BUILTIN(MoveTo, move<Move::To>)
BUILTIN(MoveBy, move<Move::By>)

void moveTargetTo(VALUE target, POINT position) { move<Move::To>(position, target); }

}
