// Whether the program is to end, for a thread that must know while the user-interface thread is too busy to notice.
#pragma once

#pragma GCC visibility push(default)

namespace platform {

// Somebody has asked it to, or its display has gone.
bool IsEndAsked();

}

#pragma GCC visibility pop
