// What the routines about extensions share.
#pragma once

#include "base/store/classes.h"

namespace interp {

// Where the class of an object comes from; Any for what is no object.
SourceKind ExtObjectKind(VALUE object);

// Whether the running script may have come over the network. No library is loaded for such a one.
bool isScriptFromAfar();

// Lets go of the library of cel animations. False: it wasn't loaded.
bool AnimationExtensionUnload();

}
