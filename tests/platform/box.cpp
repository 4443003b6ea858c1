// Message boxes, answered like a user does.

#include <doctest/doctest.h>

#include "platform/attention.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/endrequest.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/inner/window.h"
#include "platform/process.h"

#include "tests/platform/asked.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QWindow>

#include <chrono>
#include <thread>

using namespace platform;

namespace {

// Opens real message boxes and answers them with keys and clicks. MessageBox doesn't return before
// its box is closed, so the answer is arranged beforehand: a timer, mostly that of whileOpen,
// fires in the box's own message loop, finds the box by class and title and acts on it. A RealUser
// has to live meanwhile, or the boxes wouldn't really show. Windows that own a box come from
// makeWindow, which pumps messages for a moment after creating one.
HWND makeWindow(int x = 10)
{
    const HWND window = CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, x, 10, 600, 400, 0, 0, 0, nullptr);
    TestPump(100);
    return window;
}

// Runs once the box with this title is open and waits.
void whileOpen(const char* title, std::function<void()> act)
{
    // Static, since a timer procedure can't capture. One box is awaited at a time, and the title
    // is kept as a pointer, so it must outlive the wait.
    static const char* awaited;
    static std::function<void()> next;
    awaited = title;
    next = std::move(act);
    SetTimer(0, 0, 10, [](HWND, uint32_t, uintptr_t id, uint32_t) {
        // As long as there is no such box FindWindow gives 0, which isn't visible, and the next
        // tick tries again.
        if (!IsWindowVisible(FindWindow("#32770", awaited)))
            return;
        // Stopped before the action runs, because that may open a box whose loop would fire this
        // timer again.
        KillTimer(0, id);
        // Emptied before it is called, so that the action can itself call whileOpen for a box
        // inside this one.
        std::exchange(next, nullptr)();
    });
}

}

TEST_CASE("keys choose the buttons of a box")
{
    // With Yes and No alone Escape does nothing, so that case goes on to type Y and gets IDYES.
    // With No as the default, Escape means No.
    const struct {
        std::string reason;
        uint32_t flags;
        void (*type)();
        int answer;
    } cases[] = {
        {"Return takes the default", MB_YESNOCANCEL, [] { RealUser::key(VK_RETURN); }, IDYES},
        {"which may be another", MB_YESNOCANCEL | MB_DEFBUTTON2, [] { RealUser::key(VK_RETURN); }, IDNO},
        {"letters without Alt", MB_YESNO, [] { RealUser::key('N'); }, IDNO},
        {"arrows go along the buttons", MB_RETRYCANCEL, [] { RealUser::key(VK_RIGHT), RealUser::key(VK_SPACE); },
         IDCANCEL},
        {"Escape cancels", MB_OKCANCEL, [] { RealUser::key(VK_ESCAPE); }, IDCANCEL},
        {"and is the only OK", MB_OK, [] { RealUser::key(VK_ESCAPE); }, IDOK},
        {"but never Yes or No", MB_YESNO, [] { RealUser::key(VK_ESCAPE), RealUser::key('Y'); }, IDYES},
        {"unless a No is the default", MB_YESNO | MB_DEFBUTTON2, [] { RealUser::key(VK_ESCAPE); }, IDNO},
    };
    const RealUser user;
    const HWND owner = makeWindow();
    for (const auto& c : cases) {
        CAPTURE(c.reason);
        whileOpen("Title", c.type);
        CHECK(MessageBox(owner, "Text", "Title", c.flags) == c.answer);
        // Closing the box must make its owner active again.
        CHECK(GetActiveWindow() == owner);
    }
    DestroyWindow(owner);
}

TEST_CASE("a stranger's question is answered by the keys that move about in a box, and not by what the user types on")
{
    struct Key {
        int rest;  // before it, in milliseconds
        int key;
        const char* text;
        Qt::KeyboardModifiers with = {};
    };
    // Added to the end of each case, to close a box that the keys before it left open. As these
    // boxes have a Cancel, IDCANCEL means that none of those keys answered.
    static constexpr Key escape{600, Qt::Key_Escape, "\x1B"};
    // The same keys with and without a stranger as the origin. Return 600 ms after a Tab presses
    // No in both; right after the Tab it counts only in the program's own box. Three Tabs go from
    // Yes past No and Cancel back to Yes.
    const struct {
        std::string reason;
        std::vector<Key> keys;
        int own, ofStranger;
    } cases[] = {
        {"a letter", {{0, Qt::Key_N, "n"}}, IDNO, IDCANCEL},
        {"after a pause", {{600, Qt::Key_N, "n"}}, IDNO, IDCANCEL},
        {"of an input method", {{600, 0, "n"}}, IDNO, IDCANCEL},
        {"the end of a line", {{600, Qt::Key_A, "a"}, {0, Qt::Key_Return, "\r"}}, IDYES, IDCANCEL},
        {"the next field", {{600, Qt::Key_Tab, "\t"}, {0, Qt::Key_Return, "\r"}}, IDNO, IDCANCEL},
        {"a space there", {{600, Qt::Key_Tab, "\t"}, {600, Qt::Key_Space, " "}}, IDNO, IDCANCEL},
        {"Tab and Return", {{600, Qt::Key_Tab, "\t"}, {600, Qt::Key_Return, "\r"}}, IDNO, IDNO},
        {"Tab, Tab, Tab and Return",
         {{600, Qt::Key_Tab, "\t"}, {300, Qt::Key_Tab, "\t"}, {300, Qt::Key_Tab, "\t"}, {600, Qt::Key_Return, "\r"}},
         IDYES,
         IDYES},
        {"the next line", {{600, Qt::Key_Down, ""}, {0, Qt::Key_Return, "\r"}}, IDNO, IDCANCEL},
        {"the end of the next line",
         {{600, Qt::Key_Down, ""}, {300, Qt::Key_End, ""}, {300, Qt::Key_Return, "\r"}},
         IDNO,
         IDCANCEL},
        {"an arrow and Return", {{600, Qt::Key_Down, ""}, {600, Qt::Key_Return, "\r"}}, IDNO, IDNO},
        {"Alt and a letter", {{600, Qt::Key_N, "n", Qt::AltModifier}}, IDNO, IDNO},
        {"a letter long after", {{1700, Qt::Key_N, "n"}}, IDNO, IDCANCEL},
    };
    const RealUser user;
    const HWND owner = makeWindow();
    // Static for the timer procedure, which can't capture.
    static const char* title;
    static std::vector<Key> left;
    for (const bool isOfStranger : {false, true}) {
        SetDialogsOrigin(isOfStranger ? [] { return std::string("stranger"); } : [] { return std::string(); });
        // The origin is put before the title, and the box has to be looked up by the whole of it.
        title = isOfStranger ? "stranger - Title" : "Title";
        for (const auto& c : cases) {
            CAPTURE(c.reason);
            left = c.keys;
            left.push_back(escape);
            const uintptr_t timer = SetTimer(0, 0, 10, [](HWND, uint32_t, uintptr_t, uint32_t) {
                const HWND box = FindWindow("#32770", title);
                if (!IsWindowVisible(box))
                    return;
                // One key for each tick. It is taken off the list before it is sent, since sending
                // it may close the box.
                const Key next = left.front();
                left.erase(left.begin());
                // Sleeps on the thread that runs the box, so that nothing else reaches the box
                // during the rest.
                std::this_thread::sleep_for(std::chrono::milliseconds(next.rest));
                // An input method delivers text without any key, so there is no key event to send.
                if (!next.key) {
                    QInputMethodEvent typed;
                    typed.setCommitString(next.text);
                    QCoreApplication::sendEvent(NativeOf(box), &typed);
                    return;
                }
                // Alt is down in the key state as well as in the modifiers of the event.
                if (next.with)
                    TestKey(VK_LMENU, true);
                for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
                    QKeyEvent key(type, next.key, next.with, next.text);
                    QCoreApplication::sendEvent(NativeOf(box), &key);
                }
                if (next.with)
                    TestKey(VK_LMENU, false);
            });
            CHECK(MessageBox(owner, "Text", "Title", MB_YESNOCANCEL) == (isOfStranger ? c.ofStranger : c.own));
            // Otherwise it would go on into the next case, along with the timer set there.
            KillTimer(0, timer);
        }
    }
    // The origin holds for all boxes that follow, so it is reset for the other tests.
    SetDialogsOrigin([] { return std::string(); });
    DestroyWindow(owner);
}

TEST_CASE("a box shows all of its text beside the icon, however long, and the mouse presses its buttons")
{
    const RealUser user;
    const struct {
        uint32_t flags;
        const char* text;
        int button, answer;
    } cases[] = {
        {MB_ICONHAND | MB_OKCANCEL, "An internal error has occurred.\nPlease report this error.", 2, IDCANCEL},
        {MB_ICONQUESTION | MB_YESNOCANCEL, "Save changes to \"Harbour && Sea\"?", IDNO, IDNO},
        {MB_ICONEXCLAMATION | MB_RETRYCANCEL, "Short", IDRETRY, IDRETRY},
        {MB_OK,
         "Cannot open C:\\home\\somebody\\Documents\\Books\\Travels\\Harbours-of-the-north\\second-edition\\"
         "with-pictures\\and-maps\\read-again\\final\\harbours.vlk now.",
         IDOK, IDOK},
        {MB_OK,
         "A text without line ends that is far too long for one line goes on in the next, so that a box is never wider "
         "than the better part of the screen.",
         IDOK, IDOK},
    };
    // In pixels: where the text may begin beside an icon, and how wide the inside of a box may be.
    constexpr int iconRoom = 50, widest = 600;
    for (const auto& c : cases) {
        CAPTURE(c.text);
        // Filled while the box is open and checked after it has closed, when its windows can no
        // longer be measured.
        RECT inside, label, needed = {};
        whileOpen("Vellumia", [&] {
            const HWND box = FindWindow("#32770", "Vellumia"), text = GetWindow(box, GW_CHILD);
            GetClientRect(box, &inside);
            GetWindowRect(text, &label);
            // From the screen to the inside of the box; the two points are the corners of the
            // rectangle.
            MapWindowPoints(0, box, reinterpret_cast<POINT*>(&label), 2);
            const HDC dc = GetDC(text);
            SelectObject(dc, HFONT(SendMessage(text, WM_GETFONT, 0, 0)));
            // DrawText breaks lines at this width and gives the height needed. A word that is
            // wider than the line widens the rectangle instead, which is how a long path that
            // doesn't fit is noticed.
            needed.right = label.right - label.left;
            DrawText(dc, GetWindowText(text).c_str(), -1, &needed, DT_CALCRECT | DT_WORDBREAK | DT_NOPREFIX);
            ReleaseDC(text, dc);
            RECT r;
            GetWindowRect(GetDlgItem(box, c.button), &r);
            // A little inside the corner of the button.
            user.click({r.left + 5, r.top + 5});
        });
        CHECK(MessageBox(0, c.text, "Vellumia", c.flags) == c.answer);
        // The mask picks the icon out of the flags; without one the text may start at the edge.
        CHECK(label.left >= (c.flags & 0xF0 ? iconRoom : 0));
        CHECK(label.right <= inside.right);
        CHECK(inside.right <= widest);
        CHECK((needed.right <= label.right - label.left && needed.bottom <= label.bottom - label.top));
    }
}

TEST_CASE("a box has room for all that its title says")
{
    const RealUser user;
    static constexpr char title[] = "from-a-stranger.vlk - Error";
    SetDialogsOrigin([] { return std::string("from-a-stranger.vlk"); });
    RECT box;
    whileOpen(title, [&] {
        GetWindowRect(FindWindow("#32770", title), &box);
        user.key(VK_ESCAPE);
    });
    CHECK(MessageBox(0, "No.", "Error", MB_OK) == IDOK);
    // The text is just "No.", so this width has to come from the title.
    CHECK(box.right - box.left > 250);
    SetDialogsOrigin([] { return std::string(); });
}

TEST_CASE("a box that stops the program disables its windows and puts them back as they were")
{
    const RealUser user;
    const HWND first = makeWindow(), second = makeWindow(300), disabled = makeWindow(500);
    // Disabled before the box opens, so it must still be disabled afterwards.
    EnableWindow(disabled, false);
    SetActiveWindow(first);
    // The box has to take the mouse away from this window, or clicks would go on to it.
    SetCapture(first);
    bool allDisabled = false;
    whileOpen("Outer", [&] {
        allDisabled = !IsWindowEnabled(first) && !IsWindowEnabled(second) && GetCapture() == 0;
        // Another one inside it, in which the owner of the outer one dies.
        whileOpen("Inner", [&] {
            // This window owns the outer box, which is still open beneath the inner one.
            DestroyWindow(second);
            user.key(VK_RETURN);
        });
        CHECK(MessageBox(0, "", "Inner", MB_TASKMODAL) == IDOK);
        // The end of the inner box mustn't enable what the outer one still keeps disabled.
        allDisabled = allDisabled && !IsWindowEnabled(first);
        user.key(VK_ESCAPE);
    });
    // The result is 0 and not IDCANCEL, because the owner died while the box was open.
    CHECK(MessageBox(second, "", "Outer", MB_SYSTEMMODAL | MB_OKCANCEL) == 0);
    CHECK(allDisabled);
    CHECK(IsWindowEnabled(first));
    CHECK(!IsWindowEnabled(disabled));
    CHECK(GetActiveWindow() == first);
    // Without its owner the box isn't shown at all. No timer is set here that could answer it.
    CHECK(MessageBox(second, "Nobody is left to ask", "", MB_OK) == 0);
    TestPump(100);
    DestroyWindow(first);
    DestroyWindow(disabled);
}

TEST_CASE("after a box the user is where he was, whatever lies above")
{
    const RealUser user;
    const HWND window = makeWindow();
    // Owned by the window, so it lies above it and goes with it at the end. The focus must return
    // to the edit field below and not to this one.
    CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 300, 10, 100, 100, window, 0, 0, nullptr);
    const HWND child = CreateWindowEx(0, "Edit", "", WS_CHILD | WS_VISIBLE, 10, 10, 100, 20, window, 1, 0, nullptr);
    SetFocus(child);
    whileOpen("Title", [&] { user.key(VK_RETURN); });
    CHECK(MessageBox(0, "", "Title", MB_TASKMODAL) == IDOK);
    CHECK(GetFocus() == child);
    DestroyWindow(window);
}

TEST_CASE("another thread's box is shown by the user-interface thread")
{
    const RealUser user;
    // Static, since the thread's procedure can't capture. No button has the value 0, so 0 means
    // that there is no answer yet.
    static int answer;
    answer = 0;
    const HANDLE thread = CreateThread(
        0, [](void*) -> uint32_t { return uint32_t(answer = MessageBox(0, "", "From afar", MB_YESNO)); }, nullptr);
    whileOpen("From afar", [&] { user.key('N'); });
    // The box needs this thread to show it and to take the key, so messages are pumped here
    // instead of waiting for the other thread.
    while (!answer)
        TestPump(10);
    CHECK(answer == IDNO);
    CloseHandle(thread);
}
