// Asks the X server for the Shift keys, over a connection of our own: Qt hands out nothing
// while its thread reads no events.

#include "platform/inner/desktopkeys.h"

#include "platform/inner/tree.h"
#include "platform/input.h"

#include <cstdlib>
#include <memory>
#include <xcb/xcb.h>

namespace platform {

std::optional<bool> desktopHoldsKey(int key)
{
    constexpr int leftShift = 50, rightShift = 62;  // as X11 numbers them
    if ((key != VK_LSHIFT && key != VK_RSHIFT) || !desktopFrames())
        return {};
    // A connection that has failed answers every request with null.
    static xcb_connection_t* const server = xcb_connect(nullptr, nullptr);
    const std::unique_ptr<xcb_query_keymap_reply_t, void (*)(void*)> held(
        xcb_query_keymap_reply(server, xcb_query_keymap(server), nullptr), std::free);
    if (!held)
        return {};
    const int code = key == VK_LSHIFT ? leftShift : rightShift;
    return (held->keys[code / 8] >> code % 8 & 1) != 0;
}

}
