// The text engine, for whoever draws fields, record fields and combo boxes, finds what lies at a point or copies them.
//
// The classes in base/text/ work on a text through an object. Read next, in base/text/inner/: storage.h (characters and
// runs), lines.h, caret.h, and of what is done with them ranges.h, formats.h, editing.h, painting.h, snapshots.h.
// The bodies lie in base/text/selection/, painting/ and layout/.
#pragma once

#include "common/types.h"

namespace base {

enum class LayerNotice : uint16_t;
struct HITINFO;

#pragma GCC visibility push(default)

// Inside the border and beside the scroll bar, in page units. Answers its argument.
RECT* wwGetTextRect(OP field, RECT* rect);
// Whether parts of the text have formats of their own, as hotwords do.
bool hasRuns(OP field);
// 1 when a hotword lies at the point: its class, its id and its flags replace those in the record.
int wwHitTestPoint(OP field, int x, int y, HITINFO* hit);

void FieldOnLayerNotify(OP field, LayerNotice notice);
// Scripts hear of a hotword's end in the middle of a change to its field, which must outlive that. Whether this is
// such a field or a group round one; for null, whether there is any.
bool isTextInMidChange(OP object);

#pragma GCC visibility pop

}
