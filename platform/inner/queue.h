// The message queue as the rest of the layer uses it.
#pragma once

#include "platform/types.h"

#include <functional>

namespace platform {

// Native input as it arrived. Which window gets it is found when it is taken
// from the queue.
struct Input {
    HWND top = 0;
    uint32_t message = 0;
    uint32_t key = 0;  // virtual key, or the key word of a mouse message
    bool alt = false;
    bool unheard = false;  // changes what is down, and no window gets it
    std::string characters;
    POINT screen;
    uint32_t time = 0;
    uint32_t pressedAt = 0;  // by the desktop's clock, however late the program hears of it
};

#pragma GCC visibility push(default)

// Called by PlatformRun on the user-interface thread.
void StartQt(int& argc, char** argv);
void EndQt();

void PostInput(Input input);
// Puts right what has been missed of a key or a button, as another program had them.
void keyIs(uint32_t key, bool down);
// Brings drawn pixels to the screen; called by sleeps, waits and GetTickCount.
void ShowDrawn();
// A modal loop of the layer. False when a quit came, which is posted again.
bool Pump(const std::function<bool()>& done);
// Around a box that stops the whole system: recorded input isn't played meanwhile.
void SystemModal(bool opens);
// Runs a call at that thread's next retrieval, before posted messages, and waits.
void CallIn(uint32_t thread, const std::function<void()>& call);

#pragma GCC visibility pop

}
