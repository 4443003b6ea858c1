// What the routines about extensions share.
#pragma once

#include "base/model/classes.h"

namespace runtime {

// Where the class of an object comes from; Any for what is no object.
SourceKind ExtObjectKind(VALUE object);

// Lets go of the library of cel animations. False: it wasn't loaded.
bool AnimationExtensionUnload();

}
