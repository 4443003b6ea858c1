// What the store's control objects ask of this library: util/controlcommands.def lists the commands with their
// arguments. Each passes its work on to a site (inner/site.h), and does nothing for one that doesn't live.
#pragma once

#include "platform/dataobject.h"
#include "util/controlcommands.h"

#pragma GCC visibility push(default)

#define CONTROL(name, result, ...) result name(OP object, __VA_ARGS__);
#include "util/controlcommands.def"
#undef CONTROL

// That of the clipboard, and the class that its descriptor in that format names. Null when there is none.
IDataObject* OCXGetDataObject(GUID* classId, uint16_t format);
void OCXFreeDataObject(IDataObject* data);

#pragma GCC visibility pop
