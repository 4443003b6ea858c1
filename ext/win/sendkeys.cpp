// Plays a list of keys into the input of this program, through a hook that lives as long as there is more to play.
// The platform asks the hook for the event in hand as often as it likes, and tells it when it has taken it.

#include "ext/win/win.h"

#include "ext/win/inner/keytext.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/process.h"
#include "util/scriptresults.h"

#include <bitset>
#include <deque>

using namespace win;

namespace {

struct KeyEvent {
    uint32_t message = 0;
    KeyEntry entry;
};

struct Playback {
    std::deque<KeyEvent> events = {};
    HHOOK hook = 0;
    std::optional<uint32_t> waitEnd = {};  // in ticks
    bool paused = false;                   // while a box holds up everything
    bool waiting = false;                  // the pointer's place is played instead of a key
} playback;

// Keys are the system's while Alt is down without Control; so is Alt coming up when nothing was typed under it.
std::deque<KeyEvent> eventsOf(const std::vector<KeyEntry>& entries)
{
    std::deque<KeyEvent> events;
    std::bitset<256> held;
    bool typedUnderAlt = false;
    const auto add = [&](KeyEntry entry, bool down) {
        const bool isSystems = !held[VK_CONTROL] && (held[VK_MENU] || (entry.key == VK_MENU && !typedUnderAlt));
        events.push_back({isSystems ? (down ? WM_SYSKEYDOWN : WM_SYSKEYUP) : (down ? WM_KEYDOWN : WM_KEYUP), entry});
    };
    for (const KeyEntry& entry : entries) {
        if (entry.character) {
            events.push_back({WM_CHAR, entry});
        } else if (entry.key >= VK_SHIFT && entry.key <= VK_MENU) {
            held.flip(entry.key);
            if (entry.key == VK_MENU && held[VK_MENU])
                typedUnderAlt = false;
            add(entry, held[entry.key]);
        } else {
            typedUnderAlt = true;
            add(entry, true);
            add({entry.key}, false);
        }
    }
    return events;
}

int32_t millisecondsToWait() { return playback.waitEnd ? std::max(int32_t(*playback.waitEnd - GetTickCount()), 0) : 0; }

LRESULT tellEvent(EVENTMSG& event)
{
    if (playback.waiting) {
        POINT pointer;
        GetCursorPos(&pointer);
        const int32_t delay = millisecondsToWait();
        event = {WM_MOUSEMOVE, uint32_t(pointer.x), uint32_t(pointer.y), GetTickCount() + uint32_t(delay), 0};
        return delay;
    }
    const auto [message, entry] = playback.events.front();
    const uint32_t key = MAKEWORD(entry.key, MapVirtualKey(entry.key, 0));
    event = {message, entry.character ? uint8_t(entry.character) : key, 1, GetTickCount(), 0};
    return 0;
}

void goOn()
{
    if (const int32_t delay = playback.events.front().entry.milliseconds; delay > 0 && !playback.waitEnd)
        playback.waitEnd = GetTickCount() + uint32_t(delay);
    playback.waiting = playback.paused || millisecondsToWait() > 0;
    if (playback.waiting)
        return;
    playback.waitEnd.reset();
    playback.events.pop_front();
    if (playback.events.empty())
        UnhookWindowsHookEx(std::exchange(playback.hook, 0));
}

// False: the program is to end.
bool awaitPlayback()
{
    return ext::serveMessagesWhile([] { return playback.hook != 0; });
}

}

int SendKeys(const char* keys, int wait)
{
    if (!awaitPlayback())
        return int(KeyError::NoHook);
    std::vector<KeyEntry> entries;
    if (const KeyError error = readKeyText(orEmpty(keys), &entries); error != KeyError::None || entries.empty())
        return int(error);

    // The hook outlives the call, and the script may unlink the library meanwhile.
    static const HMODULE ownModule = LoadLibrary("VLWIN.DLL");
    playback = {.events = eventsOf(entries)};
    playback.hook = SetWindowsHookEx(WH_JOURNALPLAYBACK, JrnlPlayBackHook, ownModule, 0);
    if (!playback.hook)
        return int(KeyError::NoHook);
    if (wait)
        awaitPlayback();
    return int(KeyError::None);
}

LRESULT JrnlPlayBackHook(int code, WPARAM wParam, LPARAM lParam)
{
    if (!playback.hook)
        return 0;
    if (code == HC_GETNEXT)
        return tellEvent(*reinterpret_cast<EVENTMSG*>(lParam));
    if (code == HC_SKIP) {
        goOn();
        return 0;
    }
    if (code == HC_SYSMODALON || code == HC_SYSMODALOFF)
        playback.paused = code == HC_SYSMODALON;
    return CallNextHookEx(playback.hook, code, wParam, lParam);
}
