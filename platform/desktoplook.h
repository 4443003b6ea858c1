// Windows that look like the programs of the desktop, and not like a page of a book.
#pragma once

#include "platform/types.h"

namespace platform {

// A class style: its windows are drawn in the user's colours, with all that lies in them. The system colours are his as
// long as one is being painted.
constexpr uint32_t CS_DESKTOPLOOK = 0x10000000;

#pragma GCC visibility push(default)

// While one lives, this thread draws what has the desktop's look, or what hasn't.
class DesktopColours {
public:
    explicit DesktopColours(bool apply);
    DesktopColours(HWND window, uint32_t message);  // that its procedure gets
    ~DesktopColours();
    DesktopColours(const DesktopColours&) = delete;
    DesktopColours& operator=(const DesktopColours&) = delete;

private:
    const bool before_;
};

// How much of the whole shows, in the unit of the bar's range: its thumb is as long.
void SetScrollPage(HWND window, int bar, int page);

#pragma GCC visibility pop

}
