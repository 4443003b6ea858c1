// The base of the classes of extensions. When a library is missing it is all that
// its objects have: they keep their data, and show as crossed rectangles.

#include "base/model/builtins.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/store/screen.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "util/config.h"

namespace base {
namespace {

// Takes keys and mnemonics.
constexpr ARG inputFlags = 17;

RECT boundsOf(OP object) { return widened(graphicOf(object).bounds); }

bool isPoint(const RECT& rect) { return rect.left == rect.right && rect.top == rect.bottom; }

void drawCrossed(HDC device, const RECT& pixels)
{
    Rectangle(device, pixels.left, pixels.top, pixels.right, pixels.bottom);
    MoveToEx(device, pixels.left, pixels.top, nullptr);
    // LineTo leaves out its end point and Rectangle its right and bottom edge. With a thin pen and
    // a rectangle from 0, 0 to 10, 10 both therefore end at pixel 9, 9.
    LineTo(device, pixels.right, pixels.bottom);
    MoveToEx(device, pixels.right, pixels.top, nullptr);
    LineTo(device, pixels.left, pixels.bottom);
}

bool isHit(RECT bounds, POINT16 point)
{
    // A rectangle without width and height can't be hit. One that lacks only one of them is a
    // line, and PtInRect, which leaves out the right and bottom edge, would never find a point in
    // it. It is therefore made one pixel thick first.
    if (isPoint(bounds))
        return false;
    if (bounds.left == bounds.right)
        bounds.right += storeScreen.onePixelX;
    if (bounds.top == bounds.bottom)
        bounds.bottom += storeScreen.onePixelY;
    return PtInRect(&bounds, {point.x, point.y});
}

RECT drawRectangle(RECT bounds)
{
    if (isPoint(bounds))
        return bounds;
    // One pixel is added at the right and bottom, then one on every side. If a pixel is 15 units,
    // 100 to 200 becomes 85 to 230. A mere point stays as it is.
    bounds.right += storeScreen.onePixelX;
    bounds.bottom += storeScreen.onePixelY;
    InflateRect(&bounds, storeScreen.onePixelX, storeScreen.onePixelY);
    return bounds;
}

HWND windowOf(CDBID handle)
{
    // A handle names its view, and an unknown one gives no window. Without a handle the current
    // instance counts, but only if the context was entered through an instance.
    const CDBINSTANCE* const instance = handle ? findInstance(handle)
        : storeContext.throughInstance         ? storeContext.instance
                                               : nullptr;
    return instance ? instance->window : 0;
}

}

ARG LinkDefSend(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // Answered here because GraphicMsgProc reports an internal error for a null record.
    if (!record)
        return 1;
    switch (message) {
    case StoreMessage::WriteExtraData:
        return 1;
    case StoreMessage::Draw:
        drawCrossed(pointerIn<DRAWPASS>(first)->ctx->hdc, PageRectToClient(boundsOf(record)));
        return 0;
    // This must not fall through to GraphicMsgProc, which treats the question as an internal
    // error.
    case StoreMessage::HitTestObject:
        return isHit(boundsOf(record), unpackPoint(first));
    default:
        return GraphicMsgProc(status, record, message, first, second);
    }
}

ARG LinkDefGet(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::InputFlags:
        return inputFlags;
    case Property::DrawRectangle:
        *pointerIn<RECT>(first) = drawRectangle(boundsOf(record));
        // The caller's rectangle is filled in, and its own address is the answer.
        return first;
    case Property::InstanceWindow:
        return windowOf(LOWORD(first));
    case Property::OleWindowRecord:
        return storeContext.instance ? toArg(storeContext.instance->oleWindow) : 0;
    default:
        return GraphicGetProp(status, record, property, first, second);
    }
}

ARG LinkDefSet(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    *status = STATUS(ObjPrepareChange(record, property).status());
    if (*status != 0)
        return 0;
    // The change was prepared above, and setGraphicProperty will prepare it again. This object
    // lives until the function returns and so covers that second call.
    const ChangeRecorded recorded;
    if (property != Property::RefusedByPlaceholders)
        return GraphicSetProp(status, record, property, first, second);
    internalError(694);
    return 0;
}

}
