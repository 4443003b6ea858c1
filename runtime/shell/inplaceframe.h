// What a viewer's frame does for an object that is active in place in its page: it lends borders and menus.
// The record goes with ReleaseWindowLink (runtime/services/windowlink.h).
#pragma once

#include "runtime/shell/viewer.h"
#include "util/inplacerecord.h"

#pragma GCC visibility push(default)

// The one that the instance has already, if any.
ZAOLEINPLACE* CreateInPlaceFrame(STATUS* status, uint16_t instance);
// After a change of the frame's size.
void ResizeInPlaceBorder(const VIEWER& viewer);

#pragma GCC visibility pop
