// Messages: sent, posted, and taken by their thread.
//
// Between calls:
// - What is sent to a thread runs at its next retrieval, or while it waits for an
//   answer itself; so two threads that send to each other never lock up.
// - Taken in this order: sent, posted, quit, input, paint, timers.

#include "platform/inner/tree.h"

#include "platform/inner/class.h"
#include "platform/inner/clock.h"
#include "platform/inner/far.h"
#include "platform/inner/look.h"
#include "platform/inner/shared.h"

#include "platform/endrequest.h"
#include "platform/process.h"

#include "common/guards.h"

#include <chrono>

namespace platform {

// Gives each thread that needs one a Queue and carries messages through it. A message to a window
// of the calling thread runs its procedure directly; one to another thread becomes a Request in
// that thread's queue, and the sender waits at its own queue until answerRequest() fills in the
// result. GetMessage, PeekMessage and Pump all take messages through retrieve(). A queue's lock
// guards what other threads add to it, while the flags and the arrivals counter let its own thread
// look without locking. Windows of other processes are reached through SendFar() and PostFar().
constinit thread_local Queue* queueHere = nullptr;

namespace {

constexpr size_t mostPosted = 10000;
constexpr uint32_t shortestTimer = 10;
constexpr uint32_t ERROR_INVALID_THREAD_ID = 1444, ERROR_TIMEOUT = 1460;

// Guards the map alone, not what is in the queues. findQueue() hands out shared ownership, so a
// queue stays valid for its user even after its thread has erased it here.
std::mutex queuesLock;

std::map<uint32_t, std::shared_ptr<Queue>>& queues()
{
    // Not destroyed by exit(): other threads go on until the process has ended.
    static auto& all = *new std::map<uint32_t, std::shared_ptr<Queue>>;
    return all;
}

// The result is set under the lock with which sendAcross() tests answered; otherwise the wake
// could fall between its test and its wait. Callers let go of the target's lock first, so no two
// queue locks are held together.
void answerRequest(Request& request, LRESULT result)
{
    Queue& sender = *request.sender;
    std::lock_guard hold(sender.lock);
    request.result = result;
    request.answered = true;
    sender.changed.notify_all();
}

// Ends with the thread: who waits for it gets 0, its windows are gone.
struct QueueOfThread {
    std::shared_ptr<Queue> queue;

    ~QueueOfThread()
    {
        if (!queue)
            return;
        dropWindowsOf(*queue);
        std::deque<std::shared_ptr<Request>> waiting;
        {
            std::lock_guard hold(queue->lock);
            // Set under the lock that sendAcross() and post() take before they add anything. What
            // came earlier is in the swapped list and gets its 0, what comes later is refused, so
            // no sender is left waiting.
            queue->closed = true;
            waiting.swap(queue->sent);
        }
        for (const auto& request : waiting)
            answerRequest(*request, 0);
        queueHere = nullptr;
        std::lock_guard hold(queuesLock);
        queues().erase(queue->thread);
    }
};

// A thread's end must not be held up by what a procedure throws in it, nor its
// sender.
void run(Request& request)
{
    {
        // Under this lock sender and receiver agree on who was first. Either the sender has given
        // up and the procedure doesn't run, or started is set and the sender sees it before it may
        // leave.
        std::lock_guard hold(request.sender->lock);
        if (request.abandoned)
            return;
        request.started = true;
    }
    const Replaced<const Request*> served(queueHere->served, &request);
    LRESULT result = 0;
    try {
        if (request.call)
            (*request.call)();
        else if (Window* w = ownWindow(request.window))
            result = send(*w, request.message, request.wParam, request.lParam);
    } catch (...) {
        result = 0;
    }
    answerRequest(request, result);
}

// The parameters point into the sender's memory, so once the procedure has begun
// the sender can't leave.
bool readsSender(const Request& request)
{
    // A call belongs here because CallIn() stores only the address of its caller's function
    // object.
    return request.call || request.message == WM_GETTEXT || request.message == WM_SETTEXT
        || request.message == WM_COPYDATA;
}

// A Serving sender also wakes for what is sent to it and runs that while it waits. With Blocked
// the wait condition looks for the answer alone.
enum class While { Serving, Blocked };

// False when no answer came in time or the thread is gone.
bool sendAcross(Queue& target, const std::shared_ptr<Request>& request, uint32_t limit, While how)
{
    Queue& here = queueOfThread();
    // Shared ownership keeps the sender's queue, and the lock in it, alive for the answer even if
    // the sender gave up and its thread has ended.
    request->sender = findQueue(here.thread);
    {
        std::lock_guard hold(target.lock);
        if (target.closed)
            return false;
        target.sent.push_back(request);
        target.anySent = true;
        target.changed.notify_all();
    }
    // The notification reaches only a thread that waits at the condition variable. One that sleeps
    // in Qt's event loop has to be woken there.
    if (target.sleepsInQt)
        wakeQt();

    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(limit);
    const auto ready = [&] { return request->answered || (how == While::Serving && !here.sent.empty()); };
    // A user interface thread that waits without limit wakes at least once a second, so that it
    // can ask whether the user wants to break off and note that in the request.
    const bool looks = here.ui && limit == forEver;
    std::unique_lock hold(here.lock);
    while (!request->answered) {
        if (looks) {
            here.changed.wait_for(hold, std::chrono::seconds(1), ready);
        } else if (limit == forEver || (request->started && readsSender(*request))) {
            here.changed.wait(hold, ready);
        } else if (!here.changed.wait_until(hold, end, ready)) {
            // The procedure may have begun during the timed wait, so this is tested again. With a
            // limit of 100 ms and a WM_GETTEXT begun after 60 ms, the sender doesn't leave at 100:
            // the next round takes the branch without a limit and waits for the answer.
            if (request->started && readsSender(*request))
                continue;
            request->abandoned = true;
            return false;
        }
        if (!request->answered) {
            // runSent() takes this lock itself, and the procedures it runs may send or post in
            // turn, so it can't be held here.
            hold.unlock();
            runSent(here);
            if (looks)
                request->isToEnd = UserWantsBreak();
            hold.lock();
        }
    }
    return true;
}

bool post(Queue& queue, const MSG& message)
{
    {
        std::lock_guard hold(queue.lock);
        // The limit counts for each queue: with 9999 messages waiting one more is accepted, with
        // 10000 the post fails until the thread has taken some.
        if (queue.closed || queue.posted.size() >= mostPosted) {
            SetLastError(ERROR_NOT_ENOUGH_MEMORY);
            return false;
        }
        queue.posted.push_back(message);
        queue.anyPosted = true;
    }
    // Called after the lock is released, because arrived() may take the same lock.
    queue.arrived();
    return true;
}

std::shared_ptr<Queue> queueOfWindow(HWND window)
{
    // The tree is locked only for the lookup. The returned pointer keeps the queue alive if the
    // window's thread ends before it is used.
    std::lock_guard hold(treeLock);
    Window* w = anyWindow(window);
    return w ? w->queue : nullptr;
}

// Registered messages, changed settings and the search for a server concern the user's other programs too.
bool goesToAllProcesses(uint32_t message)
{
    return message >= 0xC000 || message == WM_WININICHANGE || message == WM_FONTCHANGE || message == WM_DDE_INITIATE;
}

constexpr uint32_t longestBroadcast = 5000;  // for each window of a process that may hang

std::vector<HWND> allTopWindows()
{
    // Handles are copied, not pointers, since the lock is gone when the messages go out and a
    // procedure may destroy windows further down the list.
    std::lock_guard hold(treeLock);
    std::vector<HWND> result;
    for (const Window* w : topWindows())
        result.push_back(w->id);
    return result;
}

bool takePosted(Queue& queue, MSG* message, const Filter& filter, bool remove)
{
    if (!queue.anyPosted)
        return false;
    std::unique_lock hold(queue.lock);
    // The oldest match wins and the others keep their places. If A for one window stands before B
    // for another, a filter for the second window takes B and leaves A in front.
    for (size_t i = 0; i < queue.posted.size(); i++) {
        const MSG& next = queue.posted[i];
        if (!filter.wants(next.message))
            continue;
        // IsChild looks at this thread's windows only, so the lock may stay.
        if (filter.window && filter.window != next.hwnd && !IsChild(filter.window, next.hwnd))
            continue;
        *message = next;
        if (remove) {
            queue.posted.erase(queue.posted.begin() + ptrdiff_t(i));
            queue.anyPosted = !queue.posted.empty();
        }
        return true;
    }
    return false;
}

bool takeQuit(Queue& queue, MSG* message, bool remove)
{
    if (!queue.quit)
        return false;
    *message = {.message = WM_QUIT, .wParam = WPARAM(queue.quitCode), .time = milliseconds(), .pt = {}};
    if (remove)
        queue.quit = false;
    return true;
}

// Timers are never queued but worked out at each look, so missed ticks melt into one. With
// interval 100 and due time 1000, a look at 1030 sets the next to 1100, while a look at 1250 sets
// it to 1350.
bool takeTimer(Queue& queue, MSG* message, const Filter& filter, bool remove)
{
    if (queue.timers.empty())
        return false;
    const uint32_t now = milliseconds();
    Timer* next = nullptr;
    // The longest overdue timer goes first. Differences are compared as signed numbers so that the
    // order survives the clock's wrap: at 5, a timer due at 0xFFFFFFF0 is 21 ms late, not far in
    // the future.
    for (Timer& t : queue.timers)
        if (int32_t(now - t.due) >= 0 && filter.wants(t.window, WM_TIMER) && (!next || int32_t(next->due - t.due) > 0))
            next = &t;
    if (!next)
        return false;
    *message = {next->window, WM_TIMER, next->id, reinterpret_cast<LPARAM>(next->call), now, {}};
    // From when it was due, so that clocks keep time; what came too late for a whole interval is left out.
    if (remove)
        next->due = (now - next->due < next->interval ? next->due : now) + next->interval;
    return true;
}

// Until a timer comes due that the last look has not seen.
uint32_t untilTimer(const Queue& queue)
{
    const uint32_t now = milliseconds();
    uint32_t least = queue.lookAgainAt ? uint32_t(std::max(0, int32_t(queue.lookAgainAt - now))) : forEver;
    // A timer that was already due at the last look but was filtered out must not count, or the
    // wait would be 0 over and over. After a look at 1000, one due at 990 is skipped and one due
    // at 1040 gives 40.
    for (const Timer& t : queue.timers)
        if (int32_t(t.due - queue.lookedAt) > 0)
            least = std::min(least, int32_t(t.due - now) > 0 ? t.due - now : 0);
    return least;
}

bool retrieve(Queue& queue, MSG* message, const Filter& filter, bool remove)
{
    // At depth 0 no procedure or Pump() of this thread is under way that might still use what is
    // kept here.
    if (queue.depth == 0)
        queue.destroyed.clear();
    // Cleared before looking, so that only what lookAgainIn() asks for from now on shortens the
    // next wait.
    queue.lookAgainAt = 0;
    runSent(queue);
    // Who only looks whether he has posted something may be in the middle of a save, where nobody can end the program.
    if (queue.ui && (remove || filter.first < WM_USER)) {
        noteNative(queue);
        // Once more, so that what was sent in the meantime still goes before anything posted.
        runSent(queue);
    }
    // Noted before the sources are searched. What arrives during the search makes the two differ,
    // and the next wait returns at once instead of missing it.
    queue.looked = queue.arrivals;
    if (!queue.timers.empty())
        queue.lookedAt = milliseconds();
    // Who takes only some messages leaves the end to the loop further out.
    const bool mayTakeQuit = !remove || filter.isForAll();
    // The first source with a match ends the search, so a steady stream of posted messages holds
    // back paint and timers.
    return takePosted(queue, message, filter, remove) || (mayTakeQuit && takeQuit(queue, message, remove))
        || takeInput(queue, message, filter, remove) || takePaint(queue, message, filter)
        || takeTimer(queue, message, filter, remove);
}

}

Queue::Queue(uint32_t number, bool isUi) : thread(number), ui(isUi) {}
Queue::~Queue() = default;

void Queue::arrived()
{
    arrivals++;
    // The queue's own thread is running and so can't be waiting for this.
    if (queueHere == this)
        return;
    {
        // Without it the waiting thread could miss the change between test and wait.
        std::lock_guard hold(lock);
        changed.notify_all();
    }
    if (sleepsInQt)
        wakeQt();
}

void Queue::lookAgainIn(uint32_t limit)
{
    // 0 stands for no request, so a sum that wraps to exactly 0 is stored as 1. An earlier request
    // stays if the new one lies later.
    const uint32_t at = std::max(1u, milliseconds() + limit);
    if (lookAgainAt == 0 || int32_t(lookAgainAt - at) > 0)
        lookAgainAt = at;
}

Queue& queueOfThread()
{
    if (queueHere)
        return *queueHere;
    // Made at the thread's first call; its destructor does the clearing up when the thread ends.
    thread_local QueueOfThread own;
    const uint32_t thread = threadNumber();
    own.queue = std::make_shared<Queue>(thread, isUiThread());
    queueHere = own.queue.get();
    // From here on other threads can find the queue. Until a thread has come this far,
    // PostThreadMessage() to it fails.
    std::lock_guard hold(queuesLock);
    queues()[thread] = own.queue;
    return *queueHere;
}

std::shared_ptr<Queue> findQueue(uint32_t thread)
{
    std::lock_guard hold(queuesLock);
    const auto found = queues().find(thread);
    return found == queues().end() ? nullptr : found->second;
}

uint32_t threadNumber() { return GetCurrentThreadId(); }

uint32_t milliseconds() { return uint32_t(ClockTime()); }

void runSent(Queue& queue)
{
    // Each request leaves the queue before it runs, and runs without the lock, so a procedure that
    // retrieves messages itself goes on with the next one and doesn't meet its own again. What is
    // sent meanwhile is run in the same loop.
    while (queue.anySent) {
        std::shared_ptr<Request> request;
        {
            std::lock_guard hold(queue.lock);
            if (!queue.sent.empty()) {
                request = std::move(queue.sent.front());
                queue.sent.pop_front();
            }
            queue.anySent = !queue.sent.empty();
        }
        if (request)
            run(*request);
    }
}

// The caller passes the arrivals count it last saw; if the count has moved since, there is no
// wait. The reason for returning isn't told, so callers that need a message have to look again.
void waitForArrival(Queue& queue, uint32_t after, uint32_t limit)
{
    // A test moves the clock: nothing comes by waiting, but the test may run in
    // another thread.
    if (IsTestClock() && (queue.ui || limit != forEver))
        limit = std::min(limit, 1u);
    if (queue.ui) {
        waitInQt(queue, after, limit);
        return;
    }
    std::unique_lock hold(queue.lock);
    // Sent requests are tested separately because sendAcross() doesn't raise the arrivals count.
    const auto ready = [&] { return queue.arrivals != after || !queue.sent.empty(); };
    if (limit == forEver)
        queue.changed.wait(hold, ready);
    else
        queue.changed.wait_for(hold, std::chrono::milliseconds(limit), ready);
}

void waitForUser(Queue& queue, uint32_t limit)
{
    // When the test has acted there is no wait, and the caller goes on at once.
    if (!letTestAct(queue))
        waitForArrival(queue, queue.looked, limit);
}

void forgetWindow(Queue& queue, HWND window)
{
    std::erase_if(queue.timers, [&](const Timer& t) { return t.window == window; });
    forgetDdeCopies(window);
    std::vector<std::shared_ptr<Request>> unanswered;
    {
        std::lock_guard hold(queue.lock);
        std::erase_if(queue.posted, [&](const MSG& m) { return m.hwnd == window; });
        queue.anyPosted = !queue.posted.empty();
        std::erase_if(queue.sent, [&](const std::shared_ptr<Request>& r) {
            // Calls from CallIn() belong to the thread, not to a window, so they stay.
            if (r->call || r->window != window)
                return false;
            unanswered.push_back(r);
            return true;
        });
    }
    // Their senders would otherwise wait for a window that is gone. They are answered after the
    // lock is released, as this takes the senders' locks.
    for (const auto& request : unanswered)
        answerRequest(*request, 0);
}

LRESULT callProcedure(Queue& queue, WNDPROC procedure, HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Counts nested procedures, also when one throws. retrieve() relies on it to know when
    // destroyed windows may be let go.
    struct Deeper {
        int& depth;
        explicit Deeper(int& d) : depth(d) { depth++; }
        ~Deeper() { depth--; }
    } deeper(queue.depth);
    const DesktopColours colours(window, message);
    return procedure(window, message, wParam, lParam);
}

LRESULT send(Window& w, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The window must belong to the calling thread, since queueHere is used unchecked. One no
    // longer alive answers 0.
    return w.alive() ? callProcedure(*queueHere, w.procedure, w.id, message, wParam, lParam) : 0;
}

LRESULT SendMessage(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (Window* w = ownWindow(window))
        return callProcedure(*queueHere, w->procedure, window, message, wParam, lParam);
    if (window == HWND_BROADCAST) {
        for (const HWND top : allTopWindows())
            SendMessage(top, message, wParam, lParam);
        if (goesToAllProcesses(message))
            for (const FarWindow& far : FarWindows())
                SendFar(far.window, message, wParam, lParam, longestBroadcast);
        return 1;
    }
    const std::shared_ptr<Queue> target = queueOfWindow(window);
    if (!target) {
        // DDE messages go out even if farWindow() doesn't know the window; others need a known
        // one.
        if (isDdeMessage(message) || farWindow(window))
            return SendFar(window, message, wParam, lParam, forEver).value_or(0);
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    const auto request = std::make_shared<Request>(window, message, wParam, lParam);
    return sendAcross(*target, request, forEver, While::Serving) ? request->result : 0;
}

LRESULT SendMessageTimeout(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam, uint32_t flags,
                           uint32_t milliseconds, uintptr_t* result)
{
    // Every failure thus leaves 0. In a broadcast each window writes here in turn, so the last
    // one's answer remains.
    if (result)
        *result = 0;
    if (window == HWND_BROADCAST) {
        for (const HWND top : allTopWindows())
            SendMessageTimeout(top, message, wParam, lParam, flags, milliseconds, result);
        if (goesToAllProcesses(message))
            for (const FarWindow& far : FarWindows())
                SendFar(far.window, message, wParam, lParam, milliseconds);
        return 1;
    }
    if (Window* w = ownWindow(window)) {
        // Within one thread the procedure is called directly, so the time limit has no effect.
        const LRESULT answer = send(*w, message, wParam, lParam);
        if (result)
            *result = uintptr_t(answer);
        return 1;
    }
    const std::shared_ptr<Queue> target = queueOfWindow(window);
    if (!target) {
        const auto answer = farWindow(window) ? SendFar(window, message, wParam, lParam, milliseconds) : std::nullopt;
        if (answer && result)
            *result = uintptr_t(*answer);
        // A window that exists in another process but gave no answer isn't reported as an invalid
        // handle.
        if (!answer && !farWindow(window))
            SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return answer.has_value();
    }
    const auto request = std::make_shared<Request>(window, message, wParam, lParam);
    if (!sendAcross(*target, request, milliseconds, flags & SMTO_BLOCK ? While::Blocked : While::Serving)) {
        SetLastError(ERROR_TIMEOUT);
        return 0;
    }
    if (result)
        *result = uintptr_t(request->result);
    return 1;
}

bool PostMessage(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const MSG m{window, message, wParam, lParam, milliseconds(), {}};
    // Window 0 means the calling thread itself: the message lands in its own queue.
    if (window == 0 || ownWindow(window))
        return post(queueOfThread(), m);
    if (window == HWND_BROADCAST) {
        for (const HWND top : allTopWindows())
            PostMessage(top, message, wParam, lParam);
        if (goesToAllProcesses(message))
            for (const FarWindow& far : FarWindows())
                PostFar(far.window, message, wParam, lParam);
        return true;
    }
    const std::shared_ptr<Queue> target = queueOfWindow(window);
    if (!target) {
        if (isDdeMessage(message) || farWindow(window))
            return PostFar(window, message, wParam, lParam);
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    return post(*target, m);
}

bool PostThreadMessage(uint32_t thread, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const std::shared_ptr<Queue> target = findQueue(thread);
    if (!target) {
        SetLastError(ERROR_INVALID_THREAD_ID);
        return false;
    }
    return post(*target, {0, message, wParam, lParam, milliseconds(), {}});
}

void PostQuitMessage(int code)
{
    Queue& queue = queueOfThread();
    // A flag, not a posted message: it comes out after everything already posted, and a second
    // call before that only replaces the code.
    queue.quit = true;
    queue.quitCode = code;
    queue.arrived();
}

int GetMessage(MSG* message, HWND window, uint32_t first, uint32_t last)
{
    if (window && !ownWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return -1;
    }
    Queue& queue = queueOfThread();
    queue.emptyPeeks = 0;
    // With a filter, retrieve() leaves the quit alone, and the second test then ends this call
    // without clearing it. A loop that waits for certain messages gets 0, and the outer loop gets
    // 0 again.
    while (!retrieve(queue, message, {window, first, last}, true) && !takeQuit(queue, message, false))
        waitForUser(queue, untilTimer(queue));
    // Gives 1 for a message and 0 for WM_QUIT. The -1 above also counts as true in a plain loop
    // condition.
    return message->message != WM_QUIT;
}

bool PeekMessage(MSG* message, HWND window, uint32_t first, uint32_t last, uint32_t flags)
{
    // A loop that only peeks, as while a button is held, would take a whole core.
    constexpr int spinningPeeks = 200;

    Queue& queue = queueOfThread();
    if (retrieve(queue, message, {window, first, last}, flags & PM_REMOVE)) {
        queue.emptyPeeks = 0;
        return true;
    }
    // From the 201st empty peek in a row, each waits up to 1 ms. A message found, or a call of
    // GetMessage or WaitMessage, starts the count anew.
    if (++queue.emptyPeeks > spinningPeeks)
        waitForUser(queue, 1);
    return false;
}

bool WaitMessage()
{
    Queue& queue = queueOfThread();
    queue.emptyPeeks = 0;
    for (;;) {
        runSent(queue);
        // Only what came after the last look counts. A message that PeekMessage saw and left in
        // the queue doesn't end the wait.
        if (queue.arrivals != queue.looked)
            return true;
        const uint32_t limit = untilTimer(queue);
        if (limit == 0)
            return true;
        waitForUser(queue, limit);
    }
}

// By the ordinary clock it may return early: with a limit of 500 and a timer due in 40, it waits
// 40 at most.
void SleepUntilMessage(uint32_t limit)
{
    Queue& queue = queueOfThread();
    if (IsTestClock())
        Sleep(limit);
    else
        waitForArrival(queue, queue.looked, std::min(limit, untilTimer(queue)));
}

LRESULT DispatchMessage(const MSG* message)
{
    Queue& queue = queueOfThread();
    if (message->message == WM_TIMER && message->lParam) {
        // Only a timer that lives is called: anybody can post such a message.
        for (const Timer& t : queue.timers)
            if (t.window == message->hwnd && t.id == message->wParam
                && reinterpret_cast<LPARAM>(t.call) == message->lParam) {
                // Copied because the function may set or kill timers, which changes the list under
                // t. For the same reason the loop ends right after the call.
                const TIMERPROC call = t.call;
                queue.depth++;
                AtExit back([&] { queue.depth--; });
                call(message->hwnd, WM_TIMER, message->wParam, milliseconds());
                break;
            }
        return 0;
    }
    Window* w = ownWindow(message->hwnd);
    const LRESULT result = w ? send(*w, message->message, message->wParam, message->lParam) : 0;
    // The procedure may have destroyed the window, so the handle is passed on and not w.
    if (message->message == WM_SYSCOMMAND && queue.ui)
        settleState(message->hwnd);
    return result;
}

uint32_t RegisterWindowMessage(const char* name)
{
    return name && *name ? SharedNumber("message", foldedName(name)) : 0;
}

uintptr_t SetTimer(HWND window, uintptr_t id, uint32_t interval, TIMERPROC call)
{
    if (window && !ownWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    Queue& queue = queueOfThread();
    // An interval of 0 becomes 10 ms. The upper bound keeps the due time within half the clock's
    // range, where the signed comparisons still tell before from after.
    interval = std::clamp(interval, shortestTimer, 0x7FFFFFFFu);
    const uint32_t due = milliseconds() + interval;
    // Setting a timer that exists replaces it and starts its interval afresh.
    for (Timer& t : queue.timers)
        if (t.window == window && t.id == id) {
            t = {window, id, interval, due, call};
            return id;
        }
    if (!window) {
        // Shared by all threads, hence atomic. A timer without a window gets its number here,
        // whatever id was passed, and 0 is skipped because it means failure.
        static std::atomic<uint16_t> next = 0;
        do {
            id = ++next;
        } while (id == 0);
    }
    queue.timers.push_back({window, id, interval, due, call});
    // A window's timer with id 0 is kept under 0, and KillTimer() must be given 0, but the caller
    // gets 1 so that it doesn't look like a failure.
    return window && !id ? 1 : id;
}

bool KillTimer(HWND window, uintptr_t id)
{
    return std::erase_if(queueOfThread().timers, [&](const Timer& t) { return t.window == window && t.id == id; }) > 0;
}

// Returns only when the call is done, or at once without running it if the thread has no queue. An
// exception reaches the caller only within the same thread; in another, run() swallows it.
void CallIn(uint32_t thread, const std::function<void()>& call)
{
    if (queueOfThread().thread == thread) {
        call();
        return;
    }
    if (const std::shared_ptr<Queue> target = findQueue(thread)) {
        const auto request = std::make_shared<Request>();
        request->call = &call;
        sendAcross(*target, request, forEver, While::Serving);
    }
}

bool Pump(const std::function<bool()>& done)
{
    Queue& queue = queueOfThread();
    queue.depth++;  // callers keep records of windows
    AtExit back([&] { queue.depth--; });
    while (!done()) {
        MSG message;
        if (!retrieve(queue, &message, {0, 0, 0}, true)) {
            // What was sent may have ended it.
            if (!done())
                waitForUser(queue, untilTimer(queue));
            continue;
        }
        if (message.message == WM_QUIT) {
            // retrieve() has already taken the quit, so it is set again for the loop further out,
            // which has to end too.
            PostQuitMessage(int(message.wParam));
            return false;
        }
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    return true;
}

}
