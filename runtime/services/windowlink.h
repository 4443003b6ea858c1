// Links a viewer's window to its instance of the store, for controls that are active in
// place. The runtime owns the record; the store and the library that hosts controls keep
// only its address.
#pragma once

#include "base/store/client.h"

struct ZAOLEINPLACE : OLEWINDOW {
    using NotifyProc = ARG (*)(ZAOLEINPLACE* link, ARG, ARG, ARG);
    static constexpr uint16_t validType = 17911;

    uint16_t type = validType;  // 0 once released
    CDBID instance = 0;
    NotifyProc notify = nullptr;  // answers requests about the viewer's window
    bool hasActiveObject = false;
    RECT border;              // 16 bits each: what the active object claims at each edge
    bool borderBusy = false;  // new widths are being applied
    HWND activeWindow = 0;
};

#pragma GCC visibility push(default)

// Makes the record and registers it with the instance. Null: see the status.
ZAOLEINPLACE* MakeWindowLink(STATUS* status, CDBID instance, ZAOLEINPLACE::NotifyProc notify);
// Null when the instance has none.
ZAOLEINPLACE* WindowLinkOf(CDBID instance);
void SetWindowLinkBorder(ZAOLEINPLACE& link, const RECT& widths);
void ReleaseWindowLink(CDBID instance);

#pragma GCC visibility pop
