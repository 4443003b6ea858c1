// While it lives, boxes and menus really show, and the test works them.
#pragma once

#include "platform/input.h"
#include "platform/test.h"
#include "platform/window.h"

#include <utility>

// Takes the prepared answers out of the platform's test mode and keeps them until it is destroyed,
// when they are put back; its static methods send keys and mouse events in between.
class RealUser {
public:
    RealUser() : before_(platform::TestAnswer(nullptr)) {}
    ~RealUser() { platform::TestAnswer(std::move(before_)); }

    static void key(int code)
    {
        platform::TestKey(code, true);
        platform::TestKey(code, false);
    }
    static void altKey(int code)
    {
        // Alt stays down for both halves of the other key.
        platform::TestKey(platform::VK_LMENU, true);
        key(code);
        platform::TestKey(platform::VK_LMENU, false);
    }
    static void press(platform::POINT at) { platform::TestMouse(platform::WM_LBUTTONDOWN, at.x, at.y); }
    static void move(platform::POINT at) { platform::TestMouse(platform::WM_MOUSEMOVE, at.x, at.y); }
    static void release(platform::POINT at) { platform::TestMouse(platform::WM_LBUTTONUP, at.x, at.y); }
    // The pointer has to be there before the button goes down.
    static void click(platform::POINT at) { move(at), press(at), release(at); }

private:
    platform::TestAnswers before_;
};
