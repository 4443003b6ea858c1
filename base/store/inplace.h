// Controls that are active in place: the client tells the store which one is, and
// the store passes the events of the frame on to it.
#pragma once

#include "base/model/client.h"
#include "common/result.h"

namespace base {

#pragma GCC visibility push(default)

int CdbRegisterOLE2Window(STATUS* status, CDBID handle, OleWindow* window);
int CdbUnRegisterOLE2Window(STATUS* status, CDBID handle);
OleWindow* CdbGetOLE2Window(STATUS* status, CDBID instance);
Result<OP> InstGetActiveSiteObject(CDBID handle);

// 1 when a record is registered, with or without an active control.
int CdbDeactivateOLESite(STATUS* status, CDBID handle, ARG argument);
int CdbDeactivateOLEServer(STATUS* status, CDBID handle);
int CdbOLE2ForwardActivateApp(STATUS* status, CDBID handle, ARG argument);
int CdbOLE2ResizeBorder(STATUS* status, CDBID handle, ARG argument);

// What the control answers; 0 without one.
ARG CdbOLE2ForwardSetFocus(STATUS* status, CDBID handle);
ARG CdbOLE2ForwardTranslateAccelerator(STATUS* status, CDBID handle, void* message);

#pragma GCC visibility pop

}
