// For the engine's own files: what the mouse is doing. There is one mouse, so one gesture at a time.
#pragma once

namespace base {

// From a press in a text until the button goes up.
bool isDragging();
// When the focus of the instance moves, nobody will hear of that.
void forgetGestures();
void forgetBarGesture();

// A drag beeps once when it can't scroll any further, unless something else has found that out before.
void disarmLimitBeep();

}
