// The mouse wheel. It does what the arrows of a scroll bar would to whatever lies under the pointer: WM_MOUSEWHEEL goes
// there, and from a window that doesn't scroll to the one around it. The high word of wParam is the distance.
#pragma once

namespace platform {

constexpr int wheelNotch = 120, wheelLine = wheelNotch / 3;

// Beside the MK_ in the low word of wParam: it moves what lies below to the side.
constexpr uint32_t wheelSideways = 0x4000;

}
