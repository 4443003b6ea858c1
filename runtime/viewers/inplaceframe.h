// What a viewer's frame does for an object that is active in place in its page: it lends borders and menus.
// For an instance without the record, nothing is done and nothing is active.
#pragma once

#include "common/result.h"
#include "runtime/shared/viewer.h"
#include "util/inplacerecord.h"

namespace runtime {

#pragma GCC visibility push(default)

// The one that the instance has already, if any.
Result<ZAOLEINPLACE*> CreateInPlaceFrame(uint16_t instance);
void DestroyInPlaceFrame(uint16_t instance);

bool IsInPlaceActive(uint16_t instance);
// 0 when there is none.
HWND GetInPlaceObjectWindow(uint16_t instance);
// That window, or one inside it.
bool IsInPlaceObjectWindow(HWND window, uint16_t instance);
// What the active object keeps of the frame's inside for its tools: a width for each edge.
RECT inPlaceBorderSpace(uint16_t instance);

// These two answer whether the object has taken it.
bool ForwardInPlaceSetFocus(uint16_t instance);
bool ForwardInPlaceAccelerator(uint16_t instance, MSG& message);
void ForwardInPlaceActivateApp(uint16_t instance, bool active);
// After a change of the frame's size.
void ResizeInPlaceBorder(const VIEWER& viewer);

#pragma GCC visibility pop

}
