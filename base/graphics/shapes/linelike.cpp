// The messages that lines, arcs, pies, angled lines and curves answer alike.

#include "base/graphics/inner/linelike.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/model/attributes.h"
#include "base/model/vertices.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

Status takeLineEnds(OP shape, const OBJATTRS& attributes)
{
    // The low byte becomes the first member and the high byte the second: 0x0201 gives LineEnd{1,
    // 2}.
    const auto unpacked = [](uint16_t word) { return LineEnd{LOBYTE(word), HIBYTE(word)}; };
    const LineEnd start = unpacked(attributes.lineEnds[0]), end = unpacked(attributes.lineEnds[1]);

    // Nobody has seen it yet, so there is nothing to repaint.
    graphicOf(shape).visible = false;
    const Status set = setProperty(shape, Property::LineEnds, &start, &end).status();
    // Restored before the status is looked at, so that a failure doesn't leave the shape hidden.
    graphicOf(shape).visible = true;
    return set;
}

Status initialise(const LineLike& kind, OP shape, const OBJATTRS& attributes, const POINT* points)
{
    // Angled lines and curves come with no place of their own.
    if (kind.place)
        TRY(kind.place(shape, points));
    // A pie refuses the property LineEnds, so setting it here would make its creation fail.
    return classOf(shape) == ObjectClass::Pie ? Status::Ok : takeLineEnds(shape, attributes);
}

}

ARG answerAs(const LineLike& kind, STATUS* status, OP shape, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::Initialise:
        // On success the message goes on to GraphicReshapeMsg with the same arguments; on failure
        // it stops here with 0.
        if (!succeeded(status,
                       initialise(kind, shape, *pointerIn<const OBJATTRS>(first), pointerIn<const POINT>(second))))
            return 0;
        break;
    case StoreMessage::Draw:
        kind.draw(*pointerIn<DRAWPASS>(first), shape);
        return 1;
    default:
        break;
    }
    return GraphicReshapeMsg(status, shape, message, first, second);
}

void drawLineEnds(DRAWPASS& pass, OP shape, std::span<const PlacedLineEnd> ends)
{
    for (const auto& [end, from, tip] : ends)
        DrawLineEnd(&pass, shape, end, from, tip);
}

}
