// What a client of the store keeps for controls that are active in place in the window of an
// instance. The client owns the record; the store and the library that hosts controls keep its address.
#pragma once

#include "common/types.h"

// What the record's notify is asked, and with what.
enum class FrameRequest : ARG {
    Check = 1,
    SetBorderSpace = 5,  // a RECT of widths, or null
    UIChanged = 6,       // 0: an object has become active with its menus and tools; 1: it no longer is
    GetBorder = 7,       // a RECT
    InsertMenus = 8,     // the shared menu; six widths of groups, of which the first asks for an item that ends editing
    SetMenu = 9,         // the shared menu, or 0
    RemoveMenus = 10,    // the shared menu; whether there was that item
};

struct ZAOLEINPLACE {
    using NotifyProc = ARG (*)(ZAOLEINPLACE* link, ARG, ARG, ARG);
    static constexpr uint16_t validType = 17911;

    OP siteObject = nullptr;    // the record of the active control. The store knows only this, as its OleWindow.
    uint16_t type = validType;  // 0 once released
    uint16_t instance = 0;
    NotifyProc notify = nullptr;  // answers requests about the viewer's window
    bool hasActiveObject = false;
    RECT border;              // 16 bits each: what the active object claims at each edge
    bool borderBusy = false;  // new widths are being applied
    HWND activeWindow = 0;
};
