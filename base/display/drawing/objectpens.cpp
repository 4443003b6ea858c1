// The pen and the brush that a record holds while it is prepared for display: they
// follow its line style, pattern and colours.

#include "base/display/pens.h"

#include "base/display/inner/objects.h"
#include "base/display/inner/pens.h"
#include "base/model/layer.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"

namespace base {
namespace {

// Keeps the pen and brush indexes in a record in step with its style, pattern and colours. A style
// or pattern change locks the new objects first and only then swaps them in, so a failure leaves
// the record as it was. A colour change is stored first and then runs through the same update,
// which reads the colours back from the record; if that fails, the old colour returns.
constexpr COLORREF colourBits = 0xFFFFFF;

Stored<COLORREF>& colourOf(OP record, ColorRole role)
{
    if (classOf(record) == ObjectClass::Background)
        return role == ColorRole::Stroke ? backgroundOf(record).strokeColor : backgroundOf(record).fillColor;
    return role == ColorRole::Stroke ? graphicOf(record).strokeColor : graphicOf(record).fillColor;
}

}

// A record that holds no index gets one when it is next prepared.
Result<void> GraphicUpdatePenBrush(OP record, int style, int pattern)
{
    const ClassConstants& at = ClassRowOfObject(record).constants;
    // Zero leaves that property alone, and a class whose row has no offset for it can't have it
    // set. In both cases the value isn't even checked.
    const bool setsStyle = style != 0 && at.penStyle, setsPattern = pattern != 0 && at.pattern;
    if ((setsStyle && !IsValidPenStyle(style)) || (setsPattern && !IsValidPatternIndex(pattern)))
        return Status::BadValue;

    const COLORREF stroke = colourOf(record, ColorRole::Stroke) & colourBits;
    const COLORREF fill = colourOf(record, ColorRole::Fill) & colourBits;
    auto& heldPen = fieldAt<Stored<uint16_t>>(record, at.penIndex);
    auto& heldBrush = fieldAt<Stored<uint16_t>>(record, at.patternIndex);
    // An index of 0 means there is nothing to replace: only the style or pattern byte changes, and
    // no lock is taken.
    const bool needsPen = setsStyle && heldPen != 0, needsBrush = setsPattern && heldBrush != 0;

    // The new ones if one of them fails, else the old ones.
    uint16_t sparePen = needsPen ? LockPen(style, stroke) : 0;
    uint16_t spareBrush = needsBrush ? LockPattern(pattern, stroke, fill) : 0;
    const AtExit release([&] {
        releasePen(sparePen);
        releasePattern(spareBrush);
    });
    if ((needsPen && !sparePen) || (needsBrush && !spareBrush))
        return Status::NoPenOrPattern;

    // Nothing can fail from here on, so style, pattern and indexes change together or not at all.
    if (setsStyle) {
        fieldAt<uint8_t>(record, at.penStyle) = uint8_t(style);
        sparePen = std::exchange(heldPen, sparePen);
    }
    if (setsPattern) {
        fieldAt<uint8_t>(record, at.pattern) = uint8_t(pattern);
        spareBrush = std::exchange(heldBrush, spareBrush);
    }
    return Status::Ok;
}

Result<void> GraphicSetColor(OP object, COLORREF colour, ColorRole role)
{
    const CLASSROW& row = ClassRowOfObject(object);
    const int pattern = row.constants.pattern ? fieldAt<uint8_t>(object, row.constants.pattern) : 0;
    // The top byte is dropped: 0x02123456 is stored as 0x123456.
    const COLORREF before = std::exchange(colourOf(object, role), colour & colourBits);
    const auto updated = GraphicUpdatePenBrush(object, penStyleOf(object, row), pattern);
    if (!updated)
        colourOf(object, role) = before;
    return updated;
}

}
