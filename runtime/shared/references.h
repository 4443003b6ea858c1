// References to layers and objects, as the runtime asks for them. Those that are made are counted; 0 means a script
// error.
#pragma once

#include "base/model/store.h"

#include <string>

namespace runtime {

struct VIEWER;

#pragma GCC visibility push(default)

// The class is Page or Background. noValue stands for the current book.
int MakeLayerRefVALUE(VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, Argument key);
// noValue stands for the layer on which the current viewer works.
int MakeGraphicRefVALUE(VALUE* out, VALUE layer, ObjectClass objectClass, ObjectBy by, Argument key);
// The same for whoever needs them only for a while. None with a script error.
Reference findPage(VALUE book, PageBy by, Argument key = {});
Reference findGraphic(VALUE layer, ObjectClass objectClass, ObjectBy by, Argument key);

// The object that has the viewer's focus, or noValue. The count is the viewer's.
VALUE ViewerFocusVALUE(VIEWER& viewer);

// The file of the book in which the reference lies; "" when it has none.
std::string bookPathOf(VALUE reference);

#pragma GCC visibility pop

}
