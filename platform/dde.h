// Dynamic data exchange with the user's other processes. The messages are window.h's, their parameters
// are packed by process.h; they reach any window of another process, a child too.
//
// A block that a message names is copied, and the receiver gets a block of his own. The sender's is freed
// at once when its release flag hands it over. The answer to a command names the sender's block again.
// Copies that the receiver doesn't get to keep go with his answer, at the latest with his window.
#pragma once

#include "platform/types.h"

namespace platform {

// The word of WM_DDE_ACK. Its low byte is the application's own.
constexpr uint16_t DDE_FACK = 0x8000, DDE_FBUSY = 0x4000, DDE_FAPPSTATUS = 0x00FF;
// Flags of a block.
constexpr uint16_t DDE_FACKREQ = 0x8000, DDE_FRELEASE = 0x2000, DDE_FRESPONSE = 0x1000;

// In front of the data in a block of WM_DDE_DATA and WM_DDE_POKE.
struct DdeHead {
    uint16_t flags = 0, format = 0;

    static constexpr void layout(auto& bytes, auto& h) { bytes.fields(h.flags, h.format); }
};

#pragma GCC visibility push(default)

// IsWindow for the other end of a conversation. What it has posted before it went has arrived.
bool IsDdePartnerAlive(HWND partner);

#pragma GCC visibility pop

}
