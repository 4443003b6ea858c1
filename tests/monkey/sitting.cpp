// One reader from its start to its end, and the monkey inside its message loop.

#include "tests/monkey/monkey.h"

#include "launch/start/program.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/shared/state.h"

#include <unistd.h>

#include <deque>
#include <fstream>
#include <iostream>
#include <random>

using namespace runtime;

namespace monkey {
namespace {

// Every event sets alarm() anew with this, so SIGALRM comes if a single event, or the start before
// the first one, takes longer than a minute.
constexpr unsigned secondsForAnEvent = 60;
// The first idle moment comes before the tick that sends "FirstIdle".
constexpr int idleMomentsToSettle = 2;
// In leave() tries 1 to 50 only close things as a user would, from 51 on endReader() may be called
// once the reader is at rest, and try 101 fails the run.
constexpr int eventsWithoutRest = 1000, triesToLeave = 100, politeTries = 50;

// The hooks that startReader() sets are plain functions without a context, so all that they share
// lies here. sit() fills it in before PlatformRun() starts the reader.
struct {
    const Sitting* sitting = nullptr;
    std::mt19937 chance;
    std::ofstream trace;
    std::string lastMet;
    std::deque<std::function<void()>> actions;
    int event = 0, lastRest = 0;
    bool beganInDialog = false;  // the event under way
    int idleMoments = 0;
    int leaving = 0;  // tries so far
} now;

std::optional<int> onQuestion(const TestQuestion& question)
{
    if (question.kind != TestQuestion::Kind::Box)
        return std::nullopt;
    // A box that comes up during an event that began in a dialog counts as the dialog's, even if
    // the scene has changed since.
    checkBox(question, now.beganInDialog ? Scene::Dialog : sceneNow());
    if (!now.leaving)
        return std::nullopt;
    // Yes is the usual answer to the question whether to save; who is warned that he can't would stay.
    constexpr uint32_t buttons = 0xF;
    // The mask keeps only the kind of buttons: flags of 0x31 give 1, which is MB_OKCANCEL, so the
    // answer is IDOK.
    return (question.flags & buttons) == MB_OKCANCEL ? IDOK : question.usual;
}

// One step towards the end, from wherever the last event has led.
void leave()
{
    if (++now.leaving > triesToLeave)
        fail("the reader doesn't end");
    // An event may have left the disk full. The limit is lifted first, so that it can't stand in
    // the way of the end.
    TestFullDisk(-1);
    if (TestLookAtFiles())
        return pressKey(VK_ESCAPE);
    // Its box, or a list that has dropped down, may wait behind another program.
    if (sceneNow() == Scene::Away || !GetActiveWindow())
        SetActiveWindow(frontWindow());
    // The desktop asks, whatever is open.
    if (now.leaving == 1 && oneIn(3) && SendMessage(mainFrame(), WM_QUERYENDSESSION, 0, 0)) {
        // As when Windows shuts down, the end is announced only after the query has been answered
        // with something other than 0.
        SendMessage(mainFrame(), WM_ENDSESSION, 1, 0);
        return;
    }
    // The book may keep its readers.
    if (now.leaving > politeTries && isAtRest())
        return endReader();
    switch (sceneNow()) {
    case Scene::Menu:
        return pressKey(VK_ESCAPE);
    case Scene::Dialog:
        // Posted, not sent, so that the box handles it in its own message loop after this idle
        // call has returned. A box without a No button gets Cancel.
        PostMessage(frontWindow(), WM_COMMAND, GetDlgItem(frontWindow(), IDNO) ? IDNO : IDCANCEL, 0);
        return;
    default:
        PostMessage(mainFrame(), WM_SYSCOMMAND, SC_CLOSE, 0);
    }
}

void beginEvent()
{
    alarm(secondsForAnEvent);
    lookAround();
    if (isAtRest()) {
        now.lastRest = now.event;
        // The number of events that this sitting has finished: with firstEvent 501 it is 0 at the
        // start, when event is 500, and 10 when event is 510.
        checkGrowth(now.event + 1 - now.sitting->firstEvent);
        if (oneIn(40))
            checkViewers();
    } else if (now.event - now.lastRest > eventsWithoutRest) {
        fail("the reader doesn't come to rest any more");
    }
    if (now.event == now.sitting->lastEvent) {
        // leave() raises the counter, so the picture is taken once, before the first try. The
        // event number stays at lastEvent from here on, and each further call comes back to
        // leave().
        if (!now.leaving)
            TestWritePicture(TestPixels(frontWindow()), inHome("last.png"));
        return leave();
    }
    // Scene and place are taken before planEvent(), as they describe where the event begins. The
    // trace is flushed line by line, so it is complete up to the event under way if the process
    // dies.
    const std::string where = isOnPage() ? pageName() : toUtf8(GetWindowText(frontWindow()));
    now.beganInDialog = sceneNow() == Scene::Dialog;
    now.trace << ++now.event << " [" << where << "] " << planEvent() << std::endl;
}

void onIdle()
{
    // The count goes on while the reader starts, but nothing is done then. Afterwards an action,
    // or a new event if none is queued, takes two idle moments.
    if (++now.idleMoments < idleMomentsToSettle || state.starting || state.quitting)
        return;
    now.idleMoments = 0;
    if (now.actions.empty())
        beginEvent();
    if (!now.actions.empty()) {
        // Taken out of the queue before it runs, because an action may open a dialog whose message
        // loop calls onIdle() again. Left in the queue, it would run twice.
        const std::function<void()> action = std::move(now.actions.front());
        now.actions.pop_front();
        action();
    }
}

int startReader(HMODULE instance, const char*, int show)
{
    TestClock(0);
    TestAnswer(onQuestion);
    TestWhenIdle(onIdle);
    // As the queue isn't empty, the first settled idle moment runs this and no event begins before
    // the main window is active.
    thenDo([] { SetActiveWindow(mainFrame()); });
    const int code = runStartProgram(readerProgram, instance, Format("D:\\%s", bookName).c_str(), show);
    TestWhenIdle(nullptr);
    // beginEvent() raises the number from firstEvent - 1, so a smaller one means that no event was
    // ever planned.
    if (now.event < now.sitting->firstEvent)
        fail("the reader has ended before the first event");
    checkLeftovers();
    return code;
}

}

int sit(const Sitting& sitting, char** argv)
{
    now.sitting = &sitting;
    now.event = now.lastRest = sitting.firstEvent - 1;
    // Seeded with the first event too: the same sitting draws the same numbers again, and one that
    // starts at another event draws others.
    std::seed_seq seeds{sitting.seed, uint32_t(sitting.firstEvent)};
    now.chance.seed(seeds);
    now.trace.open(sitting.home / traceFile, std::ios::app);
    std::filesystem::current_path(sitting.home / booksFolder);
    if (!fenceIn(sitting.home)) {
        std::perror("the monkey can't be fenced in");
        return 1;
    }
    alarm(secondsForAnEvent);
    return PlatformRun(1, argv, startReader);
}

// From 0 to limit - 1. A limit of 0 gives 0 and draws no number.
int below(size_t limit) { return limit ? int(now.chance() % limit) : 0; }

void thenDo(std::function<void()> action) { now.actions.push_back(std::move(action)); }

void noteMet(std::string_view kind, std::string_view name)
{
    std::string line = Format("+ %s: %s", kind, name);
    std::ranges::replace_if(
        line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    // Only a repetition directly after the same line is dropped: A, A, B, A is traced as A, B, A.
    if (std::exchange(now.lastMet, line) != line)
        now.trace << line << std::endl;
}

bool isAuthor() { return now.sitting->isAuthor; }

std::filesystem::path inHome(std::string_view name) { return now.sitting->home / name; }

void fail(const std::string& reason)
{
    std::cout << reason << std::endl;
    TestWritePicture(TestPixels(frontWindow()), inHome("fault.png"));
    // Ends the process from any depth of nested message loops, without destructors or flushing,
    // which is why the reason is written with std::endl.
    _exit(1);
}

}
