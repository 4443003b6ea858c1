// The box that tells why a script has failed.
#pragma once

namespace interp {

// While it is open no message reaches a script: what must not get lost has to wait.
inline bool errorBoxIsOpen = false;

}
