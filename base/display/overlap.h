// Whether other objects lie over the text of a field. Where none does, the text
// engine may move the pixels of the window instead of drawing them again.
#pragma once

#include "base/display/levels.h"
#include "common/types.h"

#include <span>

namespace base {

struct CDBINSTANCE;

#pragma GCC visibility push(default)

// Of the field that is the engine's current text, in the level where it is drawn. The answer is kept in its record.
bool MarkObjectOverlapped(CDBINSTANCE* view, OP field, Level column);
// Any record field of the view's background, by another object of level 0.
bool LevelRecordFieldsOverlapped(CDBINSTANCE* view, OP background);
// When objects have moved, the fields under the level's damage must ask again.
void LevelMarkFieldsUnderDamage(CDBINSTANCE* view, Level level);

// The objects are near offsets in the layer; the rectangle is in page units.
bool RectHitsLaterObjects(OP layer, std::span<const uint16_t> objects, const RECT& rect);

#pragma GCC visibility pop

}
