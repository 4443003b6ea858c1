// What the user does, from native input to the procedures.

#include <doctest/doctest.h>

#include "platform/inner/queue.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/test.h"

#include <map>
#include <sstream>

using namespace platform;

namespace {

// Labels for the record. Frames fills it once its windows exist, so messages sent during their
// creation are written with an empty label and dropped later.
std::map<HWND, std::string> names;
std::ostringstream record;

// Writes the chosen messages to the record before it hands every message on to DefWindowProc. What
// the default handling sends in turn thus stands after its cause: f:mouseactivate comes before the
// 2:mouseactivate by which the child's default asks its parent.
LRESULT listening(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    static const std::map<uint32_t, const char*> shown = {
        {WM_MOUSEACTIVATE, "mouseactivate"},
        {WM_NCACTIVATE, "ncactivate"},
        {WM_ACTIVATE, "activate"},
        {WM_ACTIVATEAPP, "app"},
        {WM_SETFOCUS, "focus"},
        {WM_KILLFOCUS, "unfocus"},
        {WM_SETCURSOR, "cursor"},
        {WM_PARENTNOTIFY, "notify"},
        {WM_LBUTTONDOWN, "down"},
        {WM_LBUTTONUP, "up"},
        {WM_LBUTTONDBLCLK, "double"},
        {WM_MOUSEMOVE, "move"},
        {WM_KEYDOWN, "key"},
        {WM_KEYUP, "keyup"},
        {WM_CHAR, "char"},
        {WM_SYSKEYDOWN, "syskey"},
        {WM_SYSKEYUP, "syskeyup"},
        {WM_SYSCHAR, "syschar"},
        {WM_SYSCOMMAND, "command"},
        {WM_CANCELMODE, "cancel"},
        {WM_TIMER, "timer"},
    };
    const auto found = shown.find(message);
    if (found != shown.end()) {
        const auto name = [](uintptr_t w) { return names.contains(HWND(w)) ? names[HWND(w)] : std::to_string(w); };
        record << names[window] << ':' << found->second;
        switch (message) {
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            record << '(' << name(wParam) << ')';
            break;
        case WM_ACTIVATE:
            record << LOWORD(wParam) << '(' << name(uintptr_t(lParam)) << ')';
            break;
        case WM_MOUSEACTIVATE:
            record << '(' << name(wParam) << ')';
            break;
        case WM_SETCURSOR:
            record << int16_t(LOWORD(uintptr_t(lParam)));
            break;
        case WM_PARENTNOTIFY:
            break;
        case WM_NCACTIVATE:
            record << wParam << ',' << name(uintptr_t(lParam));
            break;
        default:
            // Hexadecimal keeps packed words readable: a press at 5,6 has lParam 0x00060005 and
            // reads 60005. The cases above count on decimal, so std::dec has to follow.
            record << std::hex << wParam << ',' << uint32_t(lParam) << std::dec;
        }
        record << ' ';
    }
    return DefWindowProc(window, message, wParam, lParam);
}

// Two frames; the second has a field.
struct Frames {
    // The frames lie side by side, second from x = 200 on, and its field covers 210 to 259 across
    // and 10 to 29 down on the screen. first is created last and so starts as the active window.
    Frames()
    {
        static const WNDCLASS description{
            .style = CS_DBLCLKS, .lpfnWndProc = listening, .hCursor = IDC_ARROW, .lpszClassName = "Listening"};
        static const ATOM registered = RegisterClass(&description);
        REQUIRE(registered != 0);
        const auto make = [](uint32_t style, RECT r, HWND parent) {
            return CreateWindowEx(0, "Listening", "", style, r.left, r.top, r.right, r.bottom, parent, 0, 0, nullptr);
        };
        second = make(WS_POPUP | WS_VISIBLE, {200, 0, 200, 200}, 0);
        field = make(WS_CHILD | WS_VISIBLE, {10, 10, 50, 20}, second);
        first = make(WS_POPUP | WS_VISIBLE, {0, 0, 200, 200}, 0);
        names = {{first, "1"}, {second, "2"}, {field, "f"}};
        // Creating the windows causes activation and focus messages of its own. They are pumped
        // and thrown away, so that a test starts with an empty record.
        TestPump(200);
        record.str("");
    }
    ~Frames()
    {
        DestroyWindow(first);
        DestroyWindow(second);
    }

    // What came of it.
    static std::string run()
    {
        TestPump(500);
        const std::string result = record.str();
        record.str("");
        return result;
    }

    HWND first, second, field;
};

void click(int x, int y)
{
    TestMouse(WM_LBUTTONDOWN, x, y);
    TestMouse(WM_LBUTTONUP, x, y);
}

}

TEST_CASE("a click and typing on another frame reach the procedures in order, with all parameters")
{
    Frames w;
    click(215, 16);
    // The field starts at 210,10, so 215,16 becomes 5,6 and lParam 60005. Activation is complete
    // before the press is delivered, and its default handling gives the focus to the frame, not to
    // the child that was hit.
    CHECK(w.run()
          == "2:notify f:mouseactivate(2) 2:mouseactivate(2) "
             "1:ncactivate0,2 1:activate0(2) 2:ncactivate1,1 2:activate2(1) 1:unfocus(2) 2:focus(1) "
             "f:cursor1 2:cursor1 f:down1,60005 f:cursor1 2:cursor1 f:up0,60005 ");
    SetFocus(w.field);
    CHECK(w.run() == "2:unfocus(f) f:focus(2) ");
    TestText("A\xe9");
    // Capital A needs Shift, key 10 with scan code 2a, around key 41; the releases carry the top
    // bits c0. The character e9 comes without key messages, as a bare WM_CHAR with a repeat count
    // of 1.
    CHECK(w.run() == "f:key10,2a0001 f:key41,1e0001 f:char41,1e0001 f:keyup41,c01e0001 f:keyup10,c02a0001 f:chare9,1 ");
    TestKey(VK_TAB, true);
    TestKey(VK_TAB, true);
    TestKey(VK_TAB, false);
    // A second press without a release between is a repeat: bit 30 says that the key was down
    // before and turns f0001 into 400f0001.
    CHECK(w.run() == "f:key9,f0001 f:char9,f0001 f:key9,400f0001 f:char9,400f0001 f:keyup9,c00f0001 ");
}

TEST_CASE("Alt opens no menu in the window that comes next when it was pressed in another")
{
    Frames w;
    TestKey(VK_MENU, true);
    w.run();
    SetActiveWindow(w.second);
    // The default handling turns the release of Alt into a menu command, which the record would
    // show as "command". The press went to the first frame, so the second must not act on the
    // release alone.
    TestKey(VK_MENU, false);
    CHECK(w.run().find("command") == std::string::npos);
}

TEST_CASE("Alt with a letter goes up to the frame as a command for its menu line")
{
    Frames w;
    SetFocus(w.field);
    w.run();
    TestKey(VK_LMENU, true);
    TestKey('F', true);
    TestKey('F', false);
    TestKey(VK_LMENU, false);
    // Bit 29, the 2 in 20210001, marks Alt as held. The field has no menu, so its default handling
    // passes SC_KEYMENU, f100, with the letter 66 to the parent. Releasing Alt after a letter adds
    // no second command.
    CHECK(w.run()
          == "f:syskey12,20380001 f:syskey46,20210001 f:syschar66,20210001 2:commandf100,66 "
             "f:syskeyup46,e0210001 f:syskeyup12,e0380001 ");
}

TEST_CASE("the second click is a double click only at the same place and soon")
{
    Frames w;
    SetActiveWindow(w.second);
    click(215, 16);
    click(215, 16);
    CHECK(w.run().find("double") != std::string::npos);
    // This press isn't paired with the one before, since a double click uses up both of its
    // presses. The next lies 10 pixels away.
    click(215, 16);
    click(225, 16);
    CHECK(w.run().find("double") == std::string::npos);
    // The program was busy, and hears of both at once.
    for (const uint32_t pressedAt : {1000, 2000})
        for (const uint32_t message : {WM_LBUTTONDOWN, WM_LBUTTONUP})
            PostInput({.message = message, .characters = {}, .screen = {215, 16}, .pressedAt = pressedAt});
    CHECK(w.run().find("double") == std::string::npos);
}

TEST_CASE("a loop that holds the mouse sees all moves, and leaves other input waiting")
{
    Frames w;
    SetActiveWindow(w.second);
    w.run();
    TestMouse(WM_LBUTTONDOWN, 215, 16);
    MSG m;
    REQUIRE(GetMessage(&m, 0, 0, 0) > 0);
    REQUIRE(m.message == WM_LBUTTONDOWN);
    TestMouse(WM_MOUSEMOVE, 10, 300);  // before the capture was set
    TestKey('X', true);
    PostMessage(w.first, WM_USER, 0, 0);
    TestMouse(WM_LBUTTONUP, 5, -20);
    // The target and the coordinates are settled when a message is fetched, not when the input
    // happens: the earlier move to 10,300 still goes to the field, as 10 - 210 = -200 and 300 - 10
    // = 290.
    SetCapture(w.field);
    std::string seen;
    // The filter passes over the key and the posted message without losing them. The casts to
    // int16_t matter because coordinates turn negative to the left of the field or above it.
    while (PeekMessage(&m, w.field, WM_MOUSEFIRST, WM_MOUSELAST, PM_REMOVE))
        seen += std::to_string(m.message - WM_MOUSEFIRST) + ":" + std::to_string(int16_t(LOWORD(uintptr_t(m.lParam))))
            + "," + std::to_string(int16_t(HIWORD(uintptr_t(m.lParam)))) + " ";
    CHECK(seen == "0:-200,290 2:-205,-30 ");
    SendMessage(w.field, WM_CANCELMODE, 0, 0);
    CHECK(GetCapture() == 0);
    // The posted message comes out before the key that was pressed earlier, since posted messages
    // go before input.
    REQUIRE(PeekMessage(&m, 0, 0, 0, PM_REMOVE));
    CHECK(m.message == WM_USER);
    REQUIRE(PeekMessage(&m, 0, 0, 0, PM_REMOVE));
    CHECK(m.message == WM_KEYDOWN);
    TestKey('X', false);
    w.run();
}

TEST_CASE("a press on a disabled frame brings the dialog that it waits for to the front")
{
    Frames w;
    // second owns this popup, which makes it the window to bring forward when second is disabled;
    // it is also destroyed along with second.
    const HWND dialog =
        CreateWindowEx(0, "Listening", "", WS_POPUP | WS_VISIBLE, 300, 300, 50, 50, w.second, 0, 0, nullptr);
    EnableWindow(w.second, false);
    SetActiveWindow(w.first);
    w.run();
    click(215, 16);
    CHECK(w.run().find("down") == std::string::npos);
    CHECK(GetActiveWindow() == dialog);
    CHECK(GetFocus() == dialog);
}

namespace {

// Shift down, a, b, Shift up, Ctrl down, c, Ctrl up
constexpr EVENTMSG played[] = {
    // clang-format off
    {WM_KEYDOWN, VK_SHIFT, 0, 0, 0},   {WM_KEYDOWN, 'A', 0, 0, 0}, {WM_KEYUP, 'A', 0, 0, 0},
    {WM_KEYDOWN, 'B', 0, 0, 0},        {WM_KEYUP, 'B', 0, 0, 0},   {WM_KEYUP, VK_SHIFT, 0, 0, 0},
    {WM_KEYDOWN, VK_CONTROL, 0, 0, 0}, {WM_KEYDOWN, 'C', 0, 0, 0}, {WM_KEYUP, 'C', 0, 0, 0},
    {WM_KEYUP, VK_CONTROL, 0, 0, 0},
    // clang-format on
};
size_t playedNext;
std::string modalNotices;
HHOOK playing;

// HC_GETNEXT may ask for the same entry repeatedly, so it just copies; HC_SKIP moves on. After the
// tenth skip the hook removes itself, before an index past the end could be read. Returning 0
// means that the event is due at once.
LRESULT play(int code, WPARAM, LPARAM event)
{
    if (code == HC_GETNEXT)
        *reinterpret_cast<EVENTMSG*>(event) = played[playedNext];
    else if (code == HC_SKIP && ++playedNext == std::size(played))
        UnhookWindowsHookEx(playing);
    else if (code == HC_SYSMODALON || code == HC_SYSMODALOFF)
        modalNotices += code == HC_SYSMODALON ? "on " : "off ";
    return 0;
}

std::string hooked;

LRESULT swallowDigits(int code, WPARAM key, LPARAM)
{
    hooked += std::to_string(code) + ":" + std::to_string(key) + " ";
    return key >= '0' && key <= '9';
}

}

TEST_CASE("recorded keys play like typed ones, and rest while a system-modal box is open")
{
    Frames w;
    SetFocus(w.field);
    w.run();
    playedNext = 0;
    modalNotices.clear();
    playing = SetWindowsHookEx(WH_JOURNALPLAYBACK, play, 0, 0);
    REQUIRE(playing != 0);
    MSG m;
    std::string typed;
    while (typed.size() < 2 && GetMessage(&m, 0, 0, 0) > 0) {
        TranslateMessage(&m);
        if (m.message == WM_CHAR)
            typed += char(m.wParam);
    }
    CHECK(typed == "AB");
    SystemModal(true);
    TestKey('Z', true);  // the user answers the box
    // This Z is fetched but not translated, which is why no z shows up in typed later.
    REQUIRE(GetMessage(&m, 0, 0, 0) > 0);
    CHECK(m.wParam == 'Z');
    CHECK_FALSE(PeekMessage(&m, 0, 0, 0, PM_REMOVE));
    SystemModal(false);
    bool control = false;
    while (PeekMessage(&m, 0, 0, 0, PM_REMOVE)) {
        control = control || (m.message == WM_KEYDOWN && m.wParam == 'C' && GetKeyState(VK_CONTROL) < 0);
        TranslateMessage(&m);
        if (m.message == WM_CHAR)
            typed += char(m.wParam);
    }
    CHECK(typed == "AB\x03");
    CHECK(control);
    CHECK(playedNext == std::size(played));
    CHECK(modalNotices == "on off ");
    TestKey('Z', false);
    w.run();
}

TEST_CASE("keys that nobody hears any more are down or up as the user left them")
{
    Frames w;
    TestKey('A', true);
    w.run();
    TestKey('A', true);  // held, it repeats
    TestKey('A', false);
    TestKey(VK_LSHIFT, true);
    // Drops the waiting messages but still applies them to the key state: A ends up released,
    // Shift stays held.
    ForgetInput();
    w.run();
    CHECK(GetKeyState('A') >= 0);
    CHECK(GetKeyState(VK_SHIFT) < 0);
    TestKey(VK_LSHIFT, false);
    w.run();
}

TEST_CASE("a keyboard hook sees each key before its window and may keep it")
{
    Frames w;
    w.run();
    hooked.clear();
    const HHOOK hook = SetWindowsHookEx(WH_KEYBOARD, swallowDigits, 0, GetWindowThreadProcessId(w.first, nullptr));
    MSG m;
    TestKey('X', true);
    // Looking without removing calls the hook with code 3, and the later removal with 0, hence two
    // entries for X, key 88, but one for 5, key 53.
    CHECK(PeekMessage(&m, 0, 0, 0, PM_NOREMOVE));
    TestKey('5', true);
    const std::string messages = w.run();
    CHECK(hooked == "3:88 0:88 0:53 ");
    CHECK(messages.find("key58") != std::string::npos);
    CHECK(messages.find("key35") == std::string::npos);
    CHECK(UnhookWindowsHookEx(hook));
    CHECK_FALSE(UnhookWindowsHookEx(hook));
    TestKey('X', false);
    TestKey('5', false);
    w.run();
}

TEST_CASE("the caret inverts what lies below it and leaves no trace")
{
    Frames w;
    const TestPicture before = TestPixels(w.field);
    REQUIRE(CreateCaret(w.field, 0, 2, 12));
    SetCaretPos(5, 3);
    CHECK(TestPixels(w.field).pixels == before.pixels);
    ShowCaret(w.field);
    const TestPicture shown = TestPixels(w.field);
    // Two wide and twelve high from 5,3, the caret covers x 5 to 6 and y 3 to 14; 7,3 lies just
    // beside it.
    CHECK(shown.at(5, 3) == (before.at(5, 3) ^ 0xFFFFFF));
    CHECK(shown.at(6, 14) == (before.at(6, 14) ^ 0xFFFFFF));
    CHECK(shown.at(7, 3) == before.at(7, 3));
    HideCaret(w.field);
    CHECK(TestPixels(w.field).pixels == before.pixels);
    DestroyCaret();
}

namespace {

// Ctrl+S is command 100, Alt+Shift+F5 101, the character "#" 102.
constexpr uint16_t keyTable[] = {9, 'S', 100, 0, 1 | 4 | 16, 0x74, 101, 0, 0, '#', 102, 0};
// Four words for each key: flags, key, command and a filling 0. In the flags 1 means a virtual
// key, 4 Shift, 8 Ctrl and 16 Alt, so 9 is a virtual key with Ctrl; 0 means a character.
constexpr ResourceItem keyResources[] = {{9, 46, nullptr, keyTable, sizeof keyTable}};
const ModuleInfo keyModule = {.fileName = "TESTKEYS.DLL", .entry = nullptr, .resources = keyResources, .exports = {}};
const ModuleRegistration keyRegistration(keyModule);

}

TEST_CASE("keys of an accelerator table stand for commands with exactly their modifiers")
{
    Frames w;
    w.run();
    const HACCEL table = LoadAccelerators(GetModuleHandle("TESTKEYS.DLL"), 46);
    REQUIRE(table != 0);
    // Returns the command that the keys stand for, or 0. The modifiers stay down until the queue
    // is drained, and TranslateMessage comes first because the "#" entry matches the character
    // message that it produces. Releasing the modifiers afterwards lets the next call start with
    // none held.
    const auto commandOf = [&](std::initializer_list<int> held, int key) {
        for (const int modifier : held)
            TestKey(modifier, true);
        TestKey(key, true);
        TestKey(key, false);
        MSG m;
        uint16_t command = 0;
        while (PeekMessage(&m, 0, 0, 0, PM_REMOVE)) {
            TranslateMessage(&m);
            IsAccelerator(table, &m, &command);
        }
        for (const int modifier : held)
            TestKey(modifier, false);
        while (PeekMessage(&m, 0, 0, 0, PM_REMOVE)) {}
        return command;
    };
    CHECK(commandOf({VK_LCONTROL}, 'S') == 100);
    CHECK(commandOf({}, 'S') == 0);
    CHECK(commandOf({VK_LCONTROL, VK_RSHIFT}, 'S') == 0);
    CHECK(commandOf({VK_LMENU, VK_LSHIFT}, VK_F1 + 4) == 101);
    // The entry doesn't name Shift, yet Shift doesn't spoil it: the character is compared, and
    // Shift+3 types "#".
    CHECK(commandOf({VK_LSHIFT}, '3') == 102);
    CHECK(LoadAccelerators(GetModuleHandle("TESTKEYS.DLL"), 47) == 0);
}
