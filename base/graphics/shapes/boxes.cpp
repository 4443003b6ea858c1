// The shapes that fill their bounds: rectangle, ellipse and rounded rectangle.
// Like all shapes they find pen and brush selected when they are asked to draw.

#include "base/model/shapes.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/model/handlers.h"
#include "base/tables/storemessage.h"
#include "util/units.h"

namespace base {
namespace {

// The outline is called with a device context and four edges in client pixels, as the Windows
// shape functions take them, and what it returns is the answer. Messages other than Draw go on to
// the general handler.
ARG answerAsBox(STATUS* status, OP box, StoreMessage message, ARG first, ARG second, auto outline)
{
    if (message != StoreMessage::Draw)
        return GraphicMsgProc(status, box, message, first, second);
    const RECT rect = PageRect16ToClient(graphicOf(box).bounds);
    return outline(pointerIn<DRAWPASS>(first)->ctx->hdc, rect.left, rect.top, rect.right, rect.bottom);
}

}

ARG RectangleMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    return answerAsBox(status, record, message, first, second, Rectangle);
}

ARG EllipseMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    return answerAsBox(status, record, message, first, second, Ellipse);
}

ARG RoundedRectangleMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    RoundedRecord& box = roundedOf(record);
    if (message == StoreMessage::Initialise) {
        if (second)
            box.bounds = boundsBetween(pointerIn<const POINT>(second));
        // Runs after the new bounds are stored; without points the record keeps the bounds it has.
        // The message then goes on to the general handler as well.
        box.fitCorners();
    }
    return answerAsBox(status, record, message, first, second, [&](HDC dc, int left, int top, int right, int bottom) {
        // RoundRect needs two arguments more than answerAsBox passes, hence the lambda that adds
        // the corner size in pixels.
        return RoundRect(dc, left, top, right, bottom, FmPXTtoCXT(box.cornerWidth), FmPYTtoCYT(box.cornerHeight));
    });
}

}
