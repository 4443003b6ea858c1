// From what the user did to the messages about it.
//
// Native input waits as it arrived. Which window gets it, and as which message,
// is found when somebody takes it: so a handler that holds the mouse sees the
// moves that came before it took the capture.

#include "platform/inner/tree.h"

#include "platform/attention.h"
#include "platform/inner/hook.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/look.h"
#include "platform/inner/native.h"
#include "platform/inner/scroll.h"
#include "platform/test.h"

#include "common/guards.h"

#include <bitset>

namespace platform {
namespace {

constexpr uint32_t doubleClickTime = 500;
constexpr int doubleClickWay = 4;
constexpr uint32_t mouseToOutside = WM_MOUSEFIRST - WM_NCMOUSEMOVE;  // WM_MOUSEMOVE to WM_NCMOUSEMOVE ...

struct Raw {
    uint64_t serial;  // 0: played back
    Input input;
    bool isSettled = false;
    std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
};

std::deque<Raw> waiting;
uint64_t serials = 0;
uint32_t newestActAt = 0;
POINT pointer;  // of the newest input

// Characters of key messages that were taken and not translated yet.
struct TakenKey {
    WPARAM key;
    LPARAM details;
    uint32_t time;
    std::string characters;
};
std::deque<TakenKey> takenKeys;
constexpr size_t mostTakenKeys = 8;

struct Click {
    HWND window = 0;
    uint32_t message = 0, time = 0, pressedAt = 0;
    POINT screen;
    HWND owner = 0;  // of its top window, unless that held the mouse
} lastClick;

// The window that has heard a key or a button go down. 0: none.
std::array<HWND, 256> pressedIn;

enum class Outcome { Taken, NotWanted, Dropped };

bool isMouse(uint32_t message) { return message >= WM_MOUSEFIRST && message <= WM_MOUSELAST; }
bool isPress(uint32_t message)
{
    return message == WM_LBUTTONDOWN || message == WM_RBUTTONDOWN || message == WM_MBUTTONDOWN;
}

bool isAct(uint32_t message) { return message == WM_KEYDOWN || isPress(message); }

int buttonOf(uint32_t message)
{
    return message < WM_LBUTTONDOWN || message > WM_MBUTTONDBLCLK ? 0
        : message < WM_RBUTTONDOWN                                ? VK_LBUTTON
        : message < WM_MBUTTONDOWN                                ? VK_RBUTTON
                                                                  : VK_MBUTTON;
}

// Or button. 0: it changes none.
uint32_t keyOf(const Input& in)
{
    return isMouse(in.message) ? uint32_t(buttonOf(in.message)) : in.message == WM_CHAR ? 0 : in.key;
}

LPARAM packed(POINT p) { return LPARAM(MAKELONG(uintptr_t(p.x), uintptr_t(p.y))); }

bool contains(const RECT& r, POINT p) { return PtInRect(&r, p); }

// Not hidden, closed or made an icon since.
bool isStillThere(HWND window) { return IsWindowVisible(window) && !IsIconic(window); }

// Soon after the last press, and at its place. By the desktop's clock, as the program may have worked between the two.
bool isAgain(const Input& in)
{
    const uint32_t between = in.pressedAt ? in.pressedAt - lastClick.pressedAt : in.time - lastClick.time;
    return lastClick.message == in.message && between <= doubleClickTime
        && std::abs(in.screen.x - lastClick.screen.x) <= doubleClickWay
        && std::abs(in.screen.y - lastClick.screen.y) <= doubleClickWay;
}

// Who clicks twice on the button of a box has closed it with the first click, and doesn't mean the window behind it.
bool belongsToClosed(const Input& in)
{
    return isAgain(in) && in.top == lastClick.owner && !isStillThere(lastClick.window);
}

// Who presses a button on what has gone since doesn't mean what has come to light there. Where the press has closed its
// window, as Return and a double click do with a dialog, the release isn't meant for the window behind. Nor is it after
// a press that no window has heard.
bool isMeant(const Queue& queue, const Input& in)
{
    const uint32_t key = keyOf(in);
    if (in.unheard || !key || in.message == WM_KEYDOWN)
        return !in.unheard;
    const bool isCaptured = isMouse(in.message) && ownWindow(queue.capture);
    if (isPress(in.message))
        return isCaptured || !in.top || (isStillThere(in.top) && !belongsToClosed(in));
    const HWND heardIn = pressedIn.at(key);
    return queue.keys[key] & keyDown && heardIn && (isCaptured || isStillThere(heardIn));
}

// Whom the pointer may mean, the likeliest first: what lies deepest and on top,
// then what it covers.
void collectUnder(const Window& w, POINT screen, bool disabledToo, std::vector<HWND>& result)
{
    RECT rect;
    if (!w.has(WS_VISIBLE) || (w.parent && w.has(WS_DISABLED) && !disabledToo) || !GetWindowRect(w.id, &rect)
        || (w.parent && !contains(rect, screen)))
        return;
    if (!w.has(WS_MINIMIZE)) {
        RECT client = w.client;
        OffsetRect(&client, rect.left - w.rect.left + w.shift.x, rect.top - w.rect.top + w.shift.y);
        if (contains(client, screen))
            for (const Window* child : w.children)
                collectUnder(*child, screen, disabledToo, result);
    }
    result.push_back(w.id);
}

Window* topUnder(POINT screen)
{
    std::lock_guard hold(treeLock);
    for (Window* w : topWindows())
        if (w->queue.get() == queueHere && w->has(WS_VISIBLE) && !w->has(WS_MINIMIZE)
            && contains(shownPlace(*w), screen))
            return w;
    return nullptr;
}

struct Spot {
    Window* window = nullptr;
    int part = HTNOWHERE;
};

// Labels and films leave the pointer to what they cover.
Spot spotWithin(const Window& top, POINT screen, bool disabledToo)
{
    std::vector<HWND> all;
    collectUnder(top, screen, disabledToo, all);
    for (const HWND each : all)
        if (Window* w = ownWindow(each)) {
            const auto part = int(send(*w, WM_NCHITTEST, 0, packed(screen)));
            if (part != HTTRANSPARENT && w->alive())
                return {w, part};
        }
    return {};
}

Spot spotUnder(HWND reported, POINT screen)
{
    Window* top = ownWindow(reported);
    if (!top || !top->has(WS_VISIBLE) || !contains(shownPlace(*top), screen))
        top = topUnder(screen);
    if (!top)
        return {};
    return top->has(WS_DISABLED) ? Spot{top, HTERROR} : spotWithin(*top, screen, false);
}

// It leaves the queue, whoever has heard it: so once none waits, messages tell the keys as they are.
void settle(Queue& queue, Raw& raw, HWND heardIn = 0)
{
    if (std::exchange(raw.isSettled, true))
        return;
    std::erase_if(waiting, [&](const Raw& r) { return r.serial == raw.serial; });
    if (const uint32_t key = keyOf(raw.input)) {
        takeKeyChange(queue, key, isAct(raw.input.message));
        if (isAct(raw.input.message))
            pressedIn.at(key) = heardIn;
    }
}

void tellParents(Window& w, uint32_t message, POINT screen)
{
    for (Window *child = &w, *above = w.parent; above; child = above, above = above->parent) {
        if (child->exStyle & WS_EX_NOPARENTNOTIFY)
            return;
        POINT point = screen;
        ScreenToClient(above->id, &point);
        send(*above, WM_PARENTNOTIFY, MAKELONG(message, 0), packed(point));
        if (!above->alive())
            return;
    }
}

// False: the press is used up by the change of the active window.
bool activateByPress(Window& w, int part, uint32_t message)
{
    const Window& top = topOf(w);
    const LRESULT answer = send(w, WM_MOUSEACTIVATE, top.id, LPARAM(MAKELONG(uintptr_t(part), message)));
    if (top.alive() && answer != MA_NOACTIVATE && answer != MA_NOACTIVATEANDEAT)
        activateWindow(top.id, WA_CLICKACTIVE);
    return answer != MA_ACTIVATEANDEAT && answer != MA_NOACTIVATEANDEAT;
}

Outcome takeMouse(Queue& queue, Raw& raw, MSG* message, const Filter& filter, bool remove)
{
    const Input& in = raw.input;
    Window* const holder = ownWindow(queue.capture);
    const Spot spot = holder ? Spot{holder, HTCLIENT} : spotUnder(in.top, in.screen);
    if (!spot.window)
        return Outcome::Dropped;
    Window& w = *spot.window;
    if (spot.part == HTERROR) {
        // Its owner is disabled while a dialog runs: a press brings that to the front.
        if (!filter.wants(in.message))
            return Outcome::NotWanted;
        settle(queue, raw, topOf(w).id);
        send(w, WM_SETCURSOR, w.id, LPARAM(MAKELONG(uintptr_t(HTERROR), in.message)));
        if (isPress(in.message) && w.alive())
            activateWindow(w.id, WA_ACTIVE);
        return Outcome::Dropped;
    }

    const bool inside = spot.part == HTCLIENT || in.message == WM_MOUSEWHEEL;
    uint32_t number = in.message;
    const bool again = isPress(number) && (!inside || w.kind->description.style & CS_DBLCLKS)
        && lastClick.window == w.id && isAgain(in);
    if (again)
        number += WM_LBUTTONDBLCLK - WM_LBUTTONDOWN;
    if (!inside)
        number -= mouseToOutside;
    if (!filter.wants(w.id, number))
        return Outcome::NotWanted;

    POINT point = in.screen;
    if (inside)
        ScreenToClient(w.id, &point);
    *message = {w.id, number, inside ? WPARAM(in.key) : WPARAM(spot.part), packed(point), in.time, in.screen};
    if (!remove)
        return Outcome::Taken;

    settle(queue, raw, topOf(w).id);  // a nested retrieval must not find it
    noteUnderPointer(w.id, spot.part, in.screen);
    // Their own changes may wait yet, until it is known who has the keyboard.
    for (const auto& [key, bit] : {std::pair{VK_SHIFT, MK_SHIFT}, {VK_CONTROL, MK_CONTROL}})
        queue.keys[key] = uint8_t((queue.keys[key] & keyToggled) | (in.key & bit ? keyDown : 0));
    if (isPress(in.message)) {
        lastClick =
            again ? Click{} : Click{w.id, in.message, in.time, in.pressedAt, in.screen, holder ? 0 : topOf(w).owner};
        queue.menuKey = 0;
    }
    if (!holder) {
        if (isPress(in.message)) {
            tellParents(w, in.message, in.screen);
            if (!w.alive() || !activateByPress(w, spot.part, number) || !w.alive())
                return Outcome::Dropped;
        }
        send(w, WM_SETCURSOR, w.id, LPARAM(MAKELONG(uintptr_t(spot.part), number)));
    }
    return w.alive() ? Outcome::Taken : Outcome::Dropped;
}

Outcome takeKey(Queue& queue, Raw& raw, MSG* message, const Filter& filter, bool remove)
{
    const Input& in = raw.input;
    const bool up = in.message == WM_KEYUP;
    Window* w = ownWindow(queue.focus);
    const bool system = in.message != WM_CHAR && (in.alt || !w || in.key == VK_F10);
    if (!w)
        w = ownWindow(queue.active);
    if (!w)
        return Outcome::Dropped;
    const uint32_t number = in.message + (system ? WM_SYSKEYDOWN - WM_KEYDOWN : 0);
    if (!filter.wants(w->id, number))
        return Outcome::NotWanted;

    const uint32_t scan = scanOf(in.key);
    const bool wasDown = queue.keys[in.key] & keyDown;
    const uint32_t details = 1 | (scan & 0xFF) << 16 | (scan & 0x100 ? 1u << 24 : 0) | (in.alt ? 1u << 29 : 0)
        | (wasDown ? 1u << 30 : 0) | (up ? 1u << 31 : 0);
    if (in.message == WM_CHAR) {
        *message = {w->id, WM_CHAR, uint8_t(in.characters[0]), 1, in.time, in.screen};
        if (remove)
            settle(queue, raw);
        return Outcome::Taken;
    }
    *message = {w->id, number, keyWithoutSide(in.key), LPARAM(details), in.time, in.screen};
    if (remove)
        settle(queue, raw, topOf(*w).id);
    if (callKeyboardHook(queue, remove ? HC_ACTION : HC_NOREMOVE, message->wParam, message->lParam))
        return Outcome::Dropped;
    if (remove && !in.characters.empty() && !up) {
        takenKeys.push_back({message->wParam, message->lParam, message->time, in.characters});
        if (takenKeys.size() > mostTakenKeys)
            takenKeys.pop_front();
    }
    return ownWindow(message->hwnd) ? Outcome::Taken : Outcome::Dropped;
}

Outcome take(Queue& queue, Raw& raw, MSG* message, const Filter& filter, bool remove)
{
    const Outcome outcome = !isMeant(queue, raw.input) ? Outcome::Dropped
        : isMouse(raw.input.message)                   ? takeMouse(queue, raw, message, filter, remove)
                                                       : takeKey(queue, raw, message, filter, remove);
    if (outcome == Outcome::Dropped)
        settle(queue, raw);
    return outcome;
}

// The desktop has given the key to another window than the program, which may have asked for the keys and not got them
// yet. Whose it is shows soon.
bool waitsForFocus(const Queue& queue, const Input& in)
{
    const Window* const typedIn = isMouse(in.message) ? nullptr : ownWindow(in.top);
    const Window* const active = ownWindow(queue.active);
    return typedIn && typedIn != active && typedIn->has(WS_VISIBLE) && !typedIn->has(WS_DISABLED)
        && !(active && isPopUp(*active)) && isFocusUnsettled();
}

// What the keyboard and the mouse are like now.
void noteState(const Input& input)
{
    if (isMouse(input.message))
        pointer = input.screen;
    if (const uint32_t key = keyOf(input))
        keyChanged(key, isAct(input.message));
}

uint32_t keyWord()
{
    return (keyIsDown(VK_LBUTTON) ? MK_LBUTTON : 0) | (keyIsDown(VK_RBUTTON) ? MK_RBUTTON : 0)
        | (keyIsDown(VK_MBUTTON) ? MK_MBUTTON : 0) | (keyIsDown(VK_SHIFT) ? MK_SHIFT : 0)
        | (keyIsDown(VK_CONTROL) ? MK_CONTROL : 0);
}

}

void PostInput(Input input)
{
    if (input.time == 0)
        input.time = milliseconds();
    if (isAct(input.message) && !input.unheard)
        noteAct();
    noteState(input);
    if (input.top == 0 && typeIntoChooser(input))
        input.unheard = true;
    if (!isMouse(input.message))
        input.screen = pointer;
    // Only where the pointer is matters, not the way.
    if (input.message == WM_MOUSEMOVE && !waiting.empty() && waiting.back().input.message == WM_MOUSEMOVE
        && waiting.back().input.key == input.key)
        waiting.pop_back();
    waiting.push_back({++serials, std::move(input)});
    queueOfThread().arrived();
}

bool takeInput(Queue& queue, MSG* message, const Filter& filter, bool remove)
{
    if (!queue.ui)
        return false;
    while (isPlaying()) {
        const std::optional<Input> next = nextPlayed(queue);
        if (!next)
            return false;
        Raw raw{0, *next};
        const Outcome outcome = take(queue, raw, message, filter, remove);
        if (outcome == Outcome::NotWanted || (outcome == Outcome::Taken && !remove))
            return outcome == Outcome::Taken;
        noteState(*next);
        playedTaken(queue);
        if (outcome == Outcome::Taken)
            return true;
    }
    uint64_t after = 0;
    bool keysWait = false;
    std::bitset<256> wait;  // each key's and button's changes keep their order
    for (;;) {
        // Procedures that were asked may have taken some meanwhile.
        const auto next = std::find_if(waiting.begin(), waiting.end(), [&](const Raw& r) { return r.serial > after; });
        if (next == waiting.end())
            return false;
        Raw raw = *next;
        after = raw.serial;
        const uint32_t key = keyOf(raw.input);
        // With all that follow: letters keep their order.
        keysWait = keysWait || waitsForFocus(queue, raw.input);
        if ((keysWait && !isMouse(raw.input.message)) || (key && wait[key])) {
            wait[key] = true;
            continue;
        }
        const Outcome outcome = take(queue, raw, message, filter, remove);
        if (outcome == Outcome::Taken)
            return true;
        wait[key] = outcome == Outcome::NotWanted;
    }
}

void keepReleaseBack(uint32_t key) { pressedIn.at(key) = 0; }

void keyIs(uint32_t key, bool down)
{
    // Alt was for the desktop, and opens no menu. A button that has come up elsewhere clicks on nothing here.
    const bool isForOther = keyWithoutSide(key) == VK_MENU || key <= VK_MBUTTON;
    if (down != keyIsDown(key))
        PostInput({.message = down ? WM_KEYDOWN : WM_KEYUP,
                   .key = key,
                   .unheard = down || isForOther,
                   .characters = {},
                   .screen = {}});
}

bool pressWaitsFor(HWND top)
{
    return std::ranges::any_of(waiting, [&](const Raw& r) { return r.input.top == top && isPress(r.input.message); });
}

bool answerWaitsFor(HWND dialog, std::chrono::seconds patience)
{
    constexpr uint32_t answers[] = {VK_RETURN, VK_ESCAPE, VK_SPACE};
    const auto isOnControl = [&](POINT screen) {
        std::vector<HWND> under;
        if (const Window* const w = ownWindow(dialog))
            collectUnder(*w, screen, false, under);
        return std::ranges::any_of(under,
                                   [&](HWND each) { return each != dialog && ownWindow(each)->has(WS_TABSTOP); });
    };
    const auto latest = std::chrono::steady_clock::now() - patience;
    return std::ranges::any_of(waiting, [&](const Raw& r) {
        const Input& in = r.input;
        const bool isKey = in.message == WM_KEYDOWN && std::ranges::count(answers, in.key) != 0;
        return in.top == dialog && r.since <= latest && (isKey || (isPress(in.message) && isOnControl(in.screen)));
    });
}

bool inputHasWaited(std::chrono::seconds patience)
{
    const auto latest = std::chrono::steady_clock::now() - patience;
    return std::ranges::any_of(waiting, [&](const Raw& r) { return r.since <= latest && isAct(r.input.message); });
}

void noteAct() { newestActAt = milliseconds(); }

uint32_t GetTimeSinceInput() { return milliseconds() - newestActAt; }

EndWish::EndWish() : newestInput_(serials) {}

bool EndWish::isDue() const
{
    return std::ranges::none_of(
        waiting, [&](const Raw& r) { return r.serial <= newestInput_ && r.input.message != WM_MOUSEMOVE; });
}

bool EndWish::hasWaited(std::chrono::seconds patience) const
{
    return std::chrono::steady_clock::now() - since_ >= patience;
}

int ForgetInput()
{
    noteOnly();
    // Who has heard of a press waits for the end of it.
    for (Raw& each : waiting)
        if (const Input& in = each.input; isAct(in.message) || (!keyOf(in) && in.message != WM_MOUSEMOVE))
            each.input.unheard = true;
    Queue& queue = queueOfThread();
    int forgotten = 0;
    std::bitset<256> wait;
    for (Raw each : std::deque(waiting)) {
        const uint32_t key = keyOf(each.input);
        if (wait[key] || isMeant(queue, each.input)) {
            wait[key] = key != 0;
        } else {
            settle(queue, each);
            forgotten++;
        }
    }
    return forgotten;
}

int ForgetLetters()
{
    Queue& queue = queueOfThread();
    const std::lock_guard hold(queue.lock);
    const auto forgotten = std::erase_if(queue.posted, [](const MSG& m) { return m.message == WM_CHAR; });
    queue.anyPosted = !queue.posted.empty();
    return int(forgotten);
}

POINT lastPointer() { return pointer; }

void pointerMovesWith(HWND top, int x, int y)
{
    const auto move = [&](POINT& at) { at = {at.x + x, at.y + y}; };
    for (Raw& each : waiting)
        if (each.input.top == top)
            move(each.input.screen);
    move(pointer);
}

HWND WindowFromPoint(POINT screen)
{
    if (!isUiThread())
        return 0;
    const std::optional<HWND> told = desktopWindowAt(screen);
    const Window* const top = told ? ownWindow(*told) : topUnder(screen);
    if (!top || !contains(shownPlace(*top), screen))
        return 0;
    const Spot spot = spotWithin(*top, screen, true);
    return spot.window ? spot.window->id : 0;
}

bool TranslateMessage(const MSG* message)
{
    if (message->message != WM_KEYDOWN && message->message != WM_SYSKEYDOWN)
        return false;
    Queue& queue = queueOfThread();
    std::string characters;
    // The newest: Ctrl+O, which nobody translates, may have come at the same time as an "o".
    const auto taken = std::find_if(takenKeys.rbegin(), takenKeys.rend(), [&](const TakenKey& k) {
        return k.key == message->wParam && k.details == message->lParam && k.time == message->time;
    });
    if (queue.ui && taken != takenKeys.rend()) {
        characters = taken->characters;
        takenKeys.erase(std::next(taken).base());  // a second translation gives nothing more
    }
    const uint32_t number = message->message == WM_KEYDOWN ? WM_CHAR : WM_SYSCHAR;
    for (const char c : characters)
        PostMessage(message->hwnd, number, uint8_t(c), message->lParam);
    return !characters.empty();
}

void TestMouse(uint32_t message, int x, int y)
{
    const uint32_t before = keyWord();
    const int button = buttonOf(message);
    const uint32_t bit = button == VK_LBUTTON ? MK_LBUTTON
        : button == VK_RBUTTON                ? MK_RBUTTON
        : button                              ? MK_MBUTTON
                                              : 0;
    PostInput({.message = message,
               .key = isPress(message) ? before | bit : before & ~bit,
               .characters = {},
               .screen = {x, y}});
}

void TestWheel(int notches, int x, int y)
{
    PostInput({.message = WM_MOUSEWHEEL,
               .key = MAKELONG(keyWord(), uintptr_t(notches * wheelNotch)),
               .characters = {},
               .screen = {x, y}});
}

void TestKey(int key, bool down)
{
    uint8_t keys[256];
    for (uint32_t k = 0; k < 256; k++)
        keys[k] = keyIsDown(k) ? keyDown : 0;
    PostInput({.message = down ? WM_KEYDOWN : WM_KEYUP,
               .key = uint32_t(key),
               .alt = keyIsDown(VK_MENU) || keyWithoutSide(uint32_t(key)) == VK_MENU,
               .characters = down ? charactersOf(keys, uint32_t(key)) : "",
               .screen = {}});
}

void TestText(const char* text)
{
    for (; *text; text++) {
        const int key = VkKeyScan(*text);
        if (key < 0) {
            // As an input method gives it, without a key.
            PostInput({.message = WM_CHAR, .characters = std::string(1, *text), .screen = {}});
            continue;
        }
        if (key & 0x100)
            TestKey(VK_LSHIFT, true);
        TestKey(key & 0xFF, true);
        TestKey(key & 0xFF, false);
        if (key & 0x100)
            TestKey(VK_LSHIFT, false);
    }
}

}
