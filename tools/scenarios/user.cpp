// Moves the mouse and presses keys, in the reader's queue or through the X server.

#include "tools/scenarios/user.h"

#include "platform/input.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tools/scenarios/desktop.h"

#include <xcb/xcb.h>
#include <xcb/xcbext.h>

#include <cstdlib>
#include <memory>

namespace scenarios {
namespace {

using namespace platform;

// The server's extension for tests: it takes events for those of the machine's devices.
class Devices {
public:
    // Done when it returns: what is asked of the server next comes later.
    void send(uint8_t kind, uint8_t detail, POINT place = {})
    {
        struct {
            uint8_t extension = 0, request = 2;
            uint16_t length = 0;
            uint8_t kind, detail;
            uint16_t unused = 0;
            uint32_t delay = 0, root = XCB_WINDOW_NONE, unused2[2] = {};
            int16_t x, y;
            uint32_t unused3 = 0;
            uint16_t unused4 = 0;
            uint8_t unused5 = 0, device = 0;
        } event{.kind = kind,
                .detail = detail,
                .x = int16_t(place.x * pixelsOfDesktop()),
                .y = int16_t(place.y * pixelsOfDesktop())};
        static_assert(sizeof event == 36);
        // The library writes the length, and needs two places in front of the request for itself.
        iovec parts[3] = {{}, {}, {&event, sizeof event}};
        const xcb_protocol_request_t request{1, nullptr, opcode_, 1};
        xcb_send_request(server_, 0, parts + 2, &request);
        std::free(xcb_get_input_focus_reply(server_, xcb_get_input_focus(server_), nullptr));
    }

private:
    uint8_t findOpcode() const
    {
        constexpr std::string_view name = "XTEST";
        const std::unique_ptr<xcb_query_extension_reply_t, void (*)(void*)> found(
            xcb_query_extension_reply(server_, xcb_query_extension(server_, name.size(), name.data()), nullptr),
            std::free);
        return found ? found->major_opcode : 0;
    }

    xcb_connection_t* const server_ = xcb_connect(nullptr, nullptr);
    const uint8_t opcode_ = findOpcode();
};

Devices& devices()
{
    static Devices all;
    return all;
}

struct Key {
    int key;
    uint8_t code;
};

// Those whose code isn't 8 more than the scan code.
constexpr Key furtherKeys[] = {
    {VK_RCONTROL, 105}, {VK_RMENU, 108},  {VK_DIVIDE, 106}, {VK_NUMLOCK, 77}, {VK_HOME, 110}, {VK_UP, 111},
    {VK_PRIOR, 112},    {VK_LEFT, 113},   {VK_RIGHT, 114},  {VK_END, 115},    {VK_DOWN, 116}, {VK_NEXT, 117},
    {VK_INSERT, 118},   {VK_DELETE, 119}, {VK_PAUSE, 127},  {VK_APPS, 135},
};

uint8_t codeOf(int key)
{
    for (const Key& each : furtherKeys)
        if (each.key == key)
            return each.code;
    const uint32_t scan = MapVirtualKey(uint32_t(key), 0);
    return scan ? uint8_t(scan + 8) : 0;
}

}

void sendMouse(uint32_t message, POINT place)
{
    if (!onDesktop())
        return TestMouse(message, place.x, place.y);
    devices().send(XCB_MOTION_NOTIFY, 0, place);
    struct Button {
        uint32_t down, up;
        uint8_t number;
    };
    for (const Button& b : {Button{WM_LBUTTONDOWN, WM_LBUTTONUP, 1}, Button{WM_RBUTTONDOWN, WM_RBUTTONUP, 3}})
        if (message == b.down || message == b.up)
            devices().send(message == b.down ? XCB_BUTTON_PRESS : XCB_BUTTON_RELEASE, b.number);
}

void sendWheel(int notches, POINT place)
{
    if (!onDesktop())
        return TestWheel(notches, place.x, place.y);
    devices().send(XCB_MOTION_NOTIFY, 0, place);
    const uint8_t button = notches > 0 ? 4 : 5;
    for (int rest = std::abs(notches); rest > 0; rest--)
        for (const uint8_t kind : {XCB_BUTTON_PRESS, XCB_BUTTON_RELEASE})
            devices().send(kind, button);
}

void sendKey(int key, bool down)
{
    if (const uint8_t code = onDesktop() ? codeOf(key) : 0)
        devices().send(down ? XCB_KEY_PRESS : XCB_KEY_RELEASE, code);
    else
        TestKey(key, down);
}

void sendLetter(char letter)
{
    const int16_t key = VkKeyScan(letter);
    if (!onDesktop() || key < 0)  // which no key of the usual keyboard gives
        return TestText(std::string(1, letter).c_str());
    const bool shifted = key & 0x100;
    if (shifted)
        sendKey(VK_LSHIFT, true);
    sendKey(key & 0xFF, true);
    sendKey(key & 0xFF, false);
    if (shifted)
        sendKey(VK_LSHIFT, false);
}

}
