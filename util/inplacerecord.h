// What a client of the store keeps for controls that are active in place in the window of an
// instance. The client owns the record; the store and the library that hosts controls keep its address.
#pragma once

#include "common/types.h"

struct ZAOLEINPLACE {
    using NotifyProc = ARG (*)(ZAOLEINPLACE* link, ARG, ARG, ARG);
    static constexpr uint16_t validType = 17911;

    OP siteObject = nullptr;    // the record of the active control. The store knows only this, as its OLEWINDOW.
    uint16_t type = validType;  // 0 once released
    uint16_t instance = 0;
    NotifyProc notify = nullptr;  // answers requests about the viewer's window
    bool hasActiveObject = false;
    RECT border;              // 16 bits each: what the active object claims at each edge
    bool borderBusy = false;  // new widths are being applied
    HWND activeWindow = 0;
};
