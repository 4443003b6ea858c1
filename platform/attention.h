// Whether the user is with this program.
#pragma once

#pragma GCC visibility push(default)

namespace platform {

// He has gone on in another one. GetFocus tells it later, and not while a script waits.
bool IsUserElsewhere();

// While this says yes, somebody whom he doesn't trust may be at work here. A program that he has left, also because its last
// window has gone, then has the keys back only by his own click, and who asks for them all the time gets them no more.
void SetKeysGuard(bool (*isUp)());

}

#pragma GCC visibility pop
