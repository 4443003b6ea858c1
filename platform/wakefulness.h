// Who looks at a film touches nothing, and the desktop would darken or lock the screen.
#pragma once

namespace platform {

#pragma GCC visibility push(default)

// To be said again and again while it is needed.
void KeepScreenOn(bool isNeeded);

#pragma GCC visibility pop

}
