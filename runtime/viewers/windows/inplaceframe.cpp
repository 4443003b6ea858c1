// The requests of an object that is active in place, which come through the record of its viewer's instance.

#include "runtime/viewers/inplaceframe.h"

#include "base/model/instance.h"
#include "base/store/inplace.h"
#include "common/guards.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/windowlink.h"

namespace runtime {
namespace {

void setBorderSpace(ZAOLEINPLACE& record, VIEWER& viewer, const RECT* widths)
{
    if (record.borderBusy)
        return;
    const Replaced busy(record.borderBusy, true);
    setWindowLinkBorder(record, widths ? *widths : RECT());
    if (record.hasActiveObject)
        ViewerSyncLayout(viewer);
}

void takeBackBorderSpace(ZAOLEINPLACE& record, VIEWER& viewer)
{
    ViewerSyncLayout(viewer);
    // An object that tells this before it has stepped back as the active one still had its room in that layout.
    if (std::exchange(record.border, {}) != RECT() && record.hasActiveObject)
        ViewerSyncLayout(viewer);
}

// The groups are File, Edit, Container, Object, Window and Help; every second one is the object's.
bool insertMenus(VIEWER& viewer, HMENU shared, int32_t* groupWidths)
{
    if (!groupWidths || !InsertInPlaceMenus(viewer, shared, groupWidths[0] ? ExitItem::With : ExitItem::Without))
        return false;
    groupWidths[0] = groupWidths[2] = 1;
    groupWidths[4] = 0;
    return true;
}

ARG InPlaceFrameRequest(ZAOLEINPLACE* record, ARG code, ARG first, ARG second)
{
    const CDBINSTANCE* const instance = record ? findInstance(record->instance) : nullptr;
    VIEWER* const viewer = instance ? ViewerFromWindow(instance->window) : nullptr;
    if (!viewer)
        return 0;
    switch (FrameRequest(code)) {
    case FrameRequest::Check:
        return record->type == ZAOLEINPLACE::validType;
    case FrameRequest::SetBorderSpace:
        setBorderSpace(*record, *viewer, pointerIn<const RECT>(first));
        return 1;
    case FrameRequest::UIChanged:
        if (first)
            takeBackBorderSpace(*record, *viewer);
        return 1;
    case FrameRequest::GetBorder:
        if (first)
            *pointerIn<RECT>(first) = roomAboveStatusBar(*viewer);
        return first != 0;
    case FrameRequest::InsertMenus:
        return insertMenus(*viewer, HMENU(first), pointerIn<int32_t>(second));
    case FrameRequest::SetMenu:
        SetInPlaceMenu(*viewer, HMENU(first));
        return 1;
    case FrameRequest::RemoveMenus:
        RemoveInPlaceMenus(*viewer, HMENU(first), second ? ExitItem::With : ExitItem::Without);
        return 1;
    }
    return 0;
}

}

Result<ZAOLEINPLACE*> CreateInPlaceFrame(uint16_t instance)
{
    ZAOLEINPLACE* const record = windowLinkOf(instance);
    return record ? record : makeWindowLink(instance, InPlaceFrameRequest);
}

void DestroyInPlaceFrame(uint16_t instance) { releaseWindowLink(instance); }

bool IsInPlaceActive(uint16_t instance)
{
    const ZAOLEINPLACE* const record = windowLinkOf(instance);
    return record && record->hasActiveObject;
}

HWND GetInPlaceObjectWindow(uint16_t instance)
{
    const ZAOLEINPLACE* const record = windowLinkOf(instance);
    return record ? record->activeWindow : 0;
}

bool IsInPlaceObjectWindow(HWND window, uint16_t instance)
{
    const HWND own = GetInPlaceObjectWindow(instance);
    return IsWindow(own) && (window == own || IsChild(own, window));
}

RECT inPlaceBorderSpace(uint16_t instance)
{
    const RECT asked = IsInPlaceActive(instance) ? windowLinkOf(instance)->border : RECT();
    return {std::max(asked.left, 0), std::max(asked.top, 0), std::max(asked.right, 0), std::max(asked.bottom, 0)};
}

bool ForwardInPlaceSetFocus(uint16_t instance)
{
    STATUS ignored = 0;
    return windowLinkOf(instance) && CdbOLE2ForwardSetFocus(&ignored, instance);
}

bool ForwardInPlaceAccelerator(uint16_t instance, MSG& message)
{
    STATUS ignored = 0;
    return windowLinkOf(instance) && CdbOLE2ForwardTranslateAccelerator(&ignored, instance, &message);
}

void ForwardInPlaceActivateApp(uint16_t instance, bool active)
{
    if (windowLinkOf(instance))
        (void)ask(CdbOLE2ForwardActivateApp, instance, active);
}

void ResizeInPlaceBorder(const VIEWER& viewer)
{
    if (!IsInPlaceActive(viewer.instance) || windowLinkOf(viewer.instance)->borderBusy)
        return;
    const RECT border = roomAboveStatusBar(viewer);
    (void)ask(CdbOLE2ResizeBorder, viewer.instance, toArg(&border));
}

}
