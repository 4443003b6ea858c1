// Objects that are drawn by hand on the layer that a client shows.
#pragma once

#include "base/tables/storemessage.h"
#include "common/types.h"

namespace base {

// An object is drawn by hand in three steps: Start, any number of the drag steps, Finish.
enum class CreateCommand : uint16_t {
    Start = 4116,  // a packed point, OBJATTRS -> the id
    StartCentred = 4117,
    Finish = 4129,  // whether the object stays, the handle held -> that handle
    FinishCentred = 4130,
    // A packed distance, the handle held -> the handle held now. They go to the object as messages.
    DragStart = uint16_t(StoreMessage::DragNewStart),
    Drag = uint16_t(StoreMessage::DragNew),
    DragStartCentred = uint16_t(StoreMessage::DragNewStartCentred),
    DragCentred = uint16_t(StoreMessage::DragNewCentred),
    AppendVertex = uint16_t(StoreMessage::AppendVertex),
};

#pragma GCC visibility push(default)

// One creation at a time. The start names the class, later commands the id that it answered.
ARG CdbSendCreate(STATUS* status, uint16_t handle, uint32_t classOrId, CreateCommand command, ARG first, ARG second);

#pragma GCC visibility pop

}
