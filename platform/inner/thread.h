// What each thread with windows has: its messages, timers, and which of its
// windows the user works with. Shared by the files of the window area.
#pragma once

#include "platform/inner/queue.h"
#include "platform/input.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

class QGuiApplication;

namespace platform {

struct Queue;
struct Window;

// A message or a call on its way to another thread. Its sender waits.
struct Request {
    HWND window = 0;
    uint32_t message = 0;
    WPARAM wParam = 0;
    LPARAM lParam = 0;
    const std::function<void()>* call = nullptr;
    std::shared_ptr<Queue> sender;
    std::atomic<bool> isToEnd = false;  // the user wants to close a window: the thread that serves it can't see that
    // Guarded by the sender's lock:
    LRESULT result = 0;
    bool answered = false, started = false, abandoned = false;
};

struct Timer {
    HWND window;
    uintptr_t id;
    uint32_t interval, due;
    TIMERPROC call;
};

struct Caret {
    HWND window = 0;
    int width = 0, height = 0;
    POINT place;
    int hidden = 1;      // seen at 0
    uint32_t since = 0;  // it blinks from there
};

// Which messages a caller wants.
struct Filter {
    HWND window;
    uint32_t first, last;

    bool wants(uint32_t message) const { return (first == 0 && last == 0) || (message >= first && message <= last); }
    bool isForAll() const { return window == 0 && first == 0 && last == 0; }
    bool wants(HWND target, uint32_t message) const
    {
        return wants(message) && (window == 0 || window == target || IsChild(window, target));
    }
};

struct Queue {
    Queue(uint32_t number, bool isUi);
    ~Queue();

    const uint32_t thread;
    bool ui;

    std::mutex lock;  // for the next six
    std::condition_variable changed;
    std::deque<std::shared_ptr<Request>> sent;
    std::deque<MSG> posted;
    bool quit = false, closed = false;
    int quitCode = 0;

    // Goes up whenever something arrives. What has been looked at and left does
    // not end a wait again.
    std::atomic<uint32_t> arrivals = 0;
    std::atomic<bool> anySent = false, anyPosted = false, sleepsInQt = false;

    // Used by the thread itself only:
    uint32_t looked = 0;    // arrivals at the last look
    uint32_t lookedAt = 0;  // its time
    int emptyPeeks = 0;
    int depth = 0;  // procedures that run
    const Request* served = nullptr;
    std::vector<Timer> timers;
    std::vector<std::unique_ptr<Window>> destroyed;  // freed when no procedure runs
    uint32_t paintsDue = 0;                          // windows with something to paint
    HWND active = 0, focus = 0, capture = 0;
    Caret caret;
    uint32_t menuKey = 0;    // Alt or F10, pressed alone so far
    uint8_t keys[256] = {};  // at the message in hand: 0x80 down, 1 toggled
    uint32_t messageTime = 0;

    uint32_t lookAgainAt = 0;  // 0: only when something arrives

    void arrived();  // wakes the thread
    void lookAgainIn(uint32_t limit);
};

// Null before the thread's first use of windows or messages.
extern constinit thread_local Queue* queueHere;
// Of the calling thread; made when first asked for.
Queue& queueOfThread();
std::shared_ptr<Queue> findQueue(uint32_t thread);
uint32_t milliseconds();
uint32_t threadNumber();

// Runs what other threads sent.
void runSent(Queue& queue);
// Waits until something arrives after the count, at most so long.
constexpr uint32_t forEver = 0xFFFFFFFF;
void waitForArrival(Queue& queue, uint32_t after, uint32_t limit);
// The same for a thread that has nothing to do.
void waitForUser(Queue& queue, uint32_t limit);
// The thread has nothing to do. False: no test has asked to hear of that.
bool letTestAct(Queue& queue);
// Window of the thread's own: its posted messages, timers and requests go.
void forgetWindow(Queue& queue, HWND window);
void dropWindowsOf(Queue& queue);
LRESULT callProcedure(Queue& queue, WNDPROC procedure, HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Qt's half, on the user-interface thread.
void hearEndRequests(QGuiApplication& application);
void settleEndRequests();
bool isAnsweringEnd();  // while windows are asked and told
void limitEnd();        // the program has been told to end, and does so within seconds
bool isUiThread();
void leaveQt();  // this thread is none any more, and goes on like others, which have no display
void wakeQt();
void noteNative(Queue& queue);  // takes in what the desktop reports
void waitInQt(Queue& queue, uint32_t after, uint32_t limit);
void noteOnly();               // the same, but no procedure runs
inline bool isNoting = false;  // the session's question waits, which windows answer at once
bool takeInput(Queue& queue, MSG* message, const Filter& filter, bool remove);
// The key has gone down in a menu: no window hears of its release.
void keepReleaseBack(uint32_t key);
POINT lastPointer();
// Where the desktop keeps the places of windows to itself, another one is no way of the mouse.
void pointerMovesWith(HWND top, int x, int y);
bool pressWaitsFor(HWND top);
// A click on a control of a dialog, or a key that presses its button.
bool answerWaitsFor(HWND dialog, std::chrono::seconds patience);
bool inputHasWaited(std::chrono::seconds patience);  // keys or clicks, for any window
void noteAct();                                      // for GetTimeSinceInput

// To end something, which must wait until all is heard that the user has done before: he types the last words, and
// closes.
class EndWish {
public:
    EndWish();
    bool isDue() const;
    bool hasWaited(std::chrono::seconds patience) const;

private:
    uint64_t newestInput_;
    std::chrono::steady_clock::time_point since_ = std::chrono::steady_clock::now();
};

// What the desktop tells of the window under the pointer: 0 over another program or a title bar, nothing where only
// the places of windows can tell.
std::optional<HWND> desktopWindowAt(POINT screen);
bool takePaint(Queue& queue, MSG* message, const Filter& filter);

}
