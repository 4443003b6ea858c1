// The widget lists of a page or background: for each message, the objects on it that want to
// hear of it before it is handled, and those that want to afterwards.
//
// An object is entered while it is in its layer's table of ids, and taken out while its script
// or its shared script changes.
#pragma once

#include "base/value/errors.h"
#include "common/result.h"

namespace base {

struct WALKCTX;

#pragma GCC visibility push(default)

Result<void> CdbAddToWidgetLists(OP object);
Result<void> CdbRemoveFromWidgetLists(OP object);
// After a failure the layer has its old lists.
Result<void> CdbRebuildWidgetLists(OP layer);
// Frees both lists of a layer that goes.
void freeWidgetLists(OP layer);

// The messages that the object wants to hear of: MessageNotifyBefore or MessageNotifyAfter.
Result<VALUE> CdbWidgetListToStack(OP object, ENVPACKET* packet, uint16_t category);
// The objects of the layer that want to hear of any.
Result<VALUE> CdbLayerWidgetListToStack(OP layer, ENVPACKET* packet, VALUE layerReference);

// For the check of a book. After a failure the context says what is wrong.
Result<void> CdbCheckWidgetList(OP layer, uint16_t list, uint32_t mode, WALKCTX* context);

#pragma GCC visibility pop

}
