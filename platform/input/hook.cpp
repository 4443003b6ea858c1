// Functions that see keys before their window does, and one that plays recorded
// input in the user's place.

#include "platform/inner/hook.h"

#include "platform/inner/keyboard.h"

#include "common/guards.h"

namespace platform {
namespace {

// Keeps the hooks of all threads in one list and runs them for keys and for the playback of
// recorded input. Lookups copy the entry under hooksLock and the call happens after it is
// released, so a hook function may set or remove hooks itself. A key goes to the newest hook that
// fits, which reaches older ones through CallNextHookEx. In playback, nextPlayed asks for the
// event that is due and playedTaken tells the hook to move on to the next.
struct Hook {
    HHOOK id;
    int kind;
    HOOKPROC call;
    uint32_t thread;
};

// The newest first. A hook may remove itself while it runs.
std::vector<Hook> hooks;
std::mutex hooksLock;
int systemModalBoxes = 0;

std::optional<Hook> findHook(int kind, uint32_t thread, HHOOK after)
{
    std::lock_guard hold(hooksLock);
    // With 0 the search starts at the newest; otherwise it starts behind the given hook, and finds
    // nothing if that one is no longer listed.
    bool reached = after == 0;
    for (const Hook& h : hooks) {
        if (reached && h.kind == kind && (h.thread == 0 || h.thread == thread))
            return h;
        reached = reached || h.id == after;
    }
    return std::nullopt;
}

LRESULT callHook(const Hook& hook, int code, WPARAM wParam, LPARAM lParam)
{
    Queue& queue = queueOfThread();
    queue.depth++;
    AtExit back([&] { queue.depth--; });
    return hook.call(code, wParam, lParam);
}

}

HHOOK SetWindowsHookEx(int kind, HOOKPROC call, HMODULE, uint32_t thread)
{
    if (!call || (kind != WH_KEYBOARD && kind != WH_JOURNALPLAYBACK)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    static HHOOK last = 0x01000000;
    std::lock_guard hold(hooksLock);
    // Counted up first, so no hook gets the 0 that findHook takes for the start of the list.
    hooks.insert(hooks.begin(), {++last, kind, call, thread});
    wakeQt();
    return last;
}

bool UnhookWindowsHookEx(HHOOK hook)
{
    std::lock_guard hold(hooksLock);
    return std::erase_if(hooks, [&](const Hook& h) { return h.id == hook; }) > 0;
}

LRESULT CallNextHookEx(HHOOK hook, int code, WPARAM wParam, LPARAM lParam)
{
    // No hook has kind 0, so an unknown handle finds no next one and the answer is 0.
    int kind = 0;
    {
        std::lock_guard hold(hooksLock);
        for (const Hook& h : hooks)
            if (h.id == hook)
                kind = h.kind;
    }
    const std::optional<Hook> next = findHook(kind, threadNumber(), hook);
    return next ? callHook(*next, code, wParam, lParam) : 0;
}

bool callKeyboardHook(Queue& queue, int code, WPARAM key, LPARAM details)
{
    const std::optional<Hook> hook = findHook(WH_KEYBOARD, queue.thread, 0);
    return hook && callHook(*hook, code, key, details) != 0;
}

// Asking for thread 0 finds only hooks that were set for all threads.
bool isPlaying() { return systemModalBoxes == 0 && findHook(WH_JOURNALPLAYBACK, 0, 0); }

std::optional<Input> nextPlayed(Queue& queue)
{
    const std::optional<Hook> hook = findHook(WH_JOURNALPLAYBACK, 0, 0);
    EVENTMSG event{};
    const LRESULT wait = hook ? callHook(*hook, HC_GETNEXT, 0, reinterpret_cast<LPARAM>(&event)) : 0;
    // A positive answer is the time in milliseconds until the event is due. The hook may have
    // removed itself during the call, hence the second look at isPlaying. The pause is kept within
    // 1 to 60000, so an answer of 90000 asks again after a minute.
    if (!hook || wait > 0 || !isPlaying()) {
        queue.lookAgainIn(uint32_t(std::clamp<LRESULT>(wait, 1, 60000)));
        return std::nullopt;
    }
    Input input{.message = event.message, .characters = {}, .screen = lastPointer(), .time = milliseconds()};
    if (event.message >= WM_MOUSEFIRST && event.message <= WM_MOUSELAST) {
        input.screen = {LONG(event.paramL), LONG(event.paramH)};
        return input;
    }
    if (event.message == WM_CHAR) {
        input.characters = char(event.paramL);
        return input;
    }
    const uint32_t key = event.paramL & 0xFF;
    const bool down = event.message == WM_KEYDOWN || event.message == WM_SYSKEYDOWN;
    input.message = down ? WM_KEYDOWN : WM_KEYUP;
    // A recorded key that names no side becomes the left one: 16 turns into 160.
    input.key = key == VK_SHIFT ? VK_LSHIFT : key == VK_CONTROL ? VK_LCONTROL : key == VK_MENU ? VK_LMENU : key;
    input.alt = queue.keys[VK_MENU] & keyDown || key == VK_MENU;
    if (down)
        input.characters = charactersOf(queue.keys, key);
    return input;
}

void playedTaken(Queue&)
{
    if (const std::optional<Hook> hook = findHook(WH_JOURNALPLAYBACK, 0, 0))
        callHook(*hook, HC_SKIP, 0, 0);
}

void SystemModal(bool opens)
{
    const std::optional<Hook> hook = findHook(WH_JOURNALPLAYBACK, 0, 0);
    systemModalBoxes += opens ? 1 : -1;
    // Only the first box to open and the last to close are told: with two nested ones the count
    // goes 1, 2, 1, 0 and the hook hears at the first 1 and at 0.
    if (hook && systemModalBoxes == (opens ? 1 : 0))
        callHook(*hook, opens ? HC_SYSMODALON : HC_SYSMODALOFF, 0, 0);
}

}
