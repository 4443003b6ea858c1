// Timers that run a script. One whose script still runs, as in a dialog, lets its turns pass. One whose script has
// shown an error box stops: at short intervals nobody could close all of them.

#include "mmnote/mmnote.h"

#include "platform/input.h"
#include "platform/module.h"
#include "platform/window.h"
#include "util/runtimewindow.h"
#include "util/scriptliteral.h"

#include <map>

namespace {

struct Timer {
    std::string script;
    bool repeats = false;
    uintptr_t ofPlatform = 0;
    bool isRunning = false;
};

std::map<uint16_t, Timer> timers;

void stop(uint16_t number)
{
    KillTimer(0, timers[number].ofPlatform);
    timers.erase(number);
}

void tick(HWND, uint32_t, uintptr_t id, uint32_t)
{
    const auto found = std::ranges::find_if(timers, [&](const auto& entry) { return entry.second.ofPlatform == id; });
    if (found == timers.end() || std::exchange(found->second.isRunning, true))
        return;
    const auto [number, running] = *found;
    const auto turn = TimerTurn(SendMessage(findRuntimeWindows().main, RegisterWindowMessage(timerMessage), 0,
                                            reinterpret_cast<LPARAM>(running.script.c_str())));
    const auto after = timers.find(number);
    if (after == timers.end())
        return;
    Timer& timer = after->second;
    timer.isRunning = false;
    if (turn == TimerTurn::ShowedError || (turn == TimerTurn::Done && !timer.repeats)) {
        stop(number);
    } else if (!timer.repeats) {
        constexpr uint32_t milliseconds = 100;
        KillTimer(0, timer.ofPlatform);
        timer.ofPlatform = SetTimer(0, 0, milliseconds, tick);
    }
}

// 0: all are in use.
uint16_t newNumber()
{
    constexpr uint16_t highest = INT16_MAX;
    static uint16_t last = 0;
    if (timers.size() == highest)
        return 0;
    do
        last = last % highest + 1;
    while (timers.contains(last));
    return last;
}

}

int NotificationEntry(HMODULE, uint32_t reason)
{
    while (reason == DLL_PROCESS_DETACH && !timers.empty())
        stop(timers.begin()->first);
    return 1;
}

OSSTRING32 vlkTimerCapability() { return OSSTRING32_Create("10,65535", 0, nullptr); }

OSSTRING32 vlkTimerStartNew(const char* script, uint32_t milliseconds, uint32_t repeat, const char* object)
{
    const uint16_t number = newNumber();
    if (!number || !*script)
        return badMediaRequest;
    timers[number] = {*object ? "get " + scriptLiteral(object) + "\r\n" + script : script, repeat == 1,
                      SetTimer(0, 0, milliseconds, tick)};
    return OSSTRING32_Create(std::to_string(number).c_str(), 0, nullptr);
}

OSSTRING32 vlkTimerStop(uint32_t timer)
{
    if (timer > UINT16_MAX || !timers.contains(uint16_t(timer)))
        return badMediaRequest;
    stop(uint16_t(timer));
    return OSSTRING32_Create("", 0, nullptr);
}
