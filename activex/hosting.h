// The library that lets books hold controls and scripts call automation objects. Nobody is linked against
// it: the utilities load it by name (util/late.def, util/controlcommands.def). Here are its start and the
// registration of classes; automation.h has the objects that lie on no page, commands.h those that do.
//
// Inside, read inner/host.h first, then inner/members.h and inner/wrapper.h.
#pragma once

#include "activex/inner/host.h"
#include "platform/com.h"

namespace base {
struct CLASSDESC;
}

#pragma GCC visibility push(default)

// Counted. With 0 the host is the library of utilities, else VLRMT. E_UNEXPECTED: it can't be bound.
HRESULT OCXOleInitialize(int hostChoice);
void OCXOleUninitialize();

// Both answer only the version extensionVersion, and 0 when the class wasn't registered.
int VLXinit(STATUS* status, int version, CLASSDESC* desc);
// The name, which may be null, is for telling the user that the class is missing.
int OCXInit(STATUS* status, int version, CLASSDESC* desc, const GUID* classId, int kind, const char* name,
            uint16_t word);
// Of the class's own data: one registration less needs its description.
int DoCmdUnloadClass(STATUS*, uint32_t descriptor);
HBITMAP OCXGetToolboxBitmap(const GUID* classId);

// Of the windows of a control that is active in place: they hear later that they have lost the focus.
LRESULT SubClassProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Names and types of the resources for the menu of the right button.
HMODULE DoGetDLLInstance();
uint32_t DoGetRightClickMenuResourceName();
uint32_t DoGetRightClickMenuResourceId();
uint32_t DoGetRightClickCommandsName();
uint32_t DoGetRightClickCommandsId();
uint32_t DoGetRightClickMenuId();

// What this library answers when it is asked for handlers of extension classes: it has none.
void* NoNearProc();

#pragma GCC visibility pop
