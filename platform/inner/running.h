// Running objects, as the user's other processes see them: methods that take and answer texts.
#pragma once

#include "platform/com.h"

namespace platform {

// Calls run on this thread, when it dispatches messages, until the window is destroyed.
HWND offerToOtherProcesses(IUnknown* object, const GUID& classId);
// Stands for the object that another process has offered first; null when there is none.
ComPtr<IUnknown> findInOtherProcesses(const GUID& classId);

}
