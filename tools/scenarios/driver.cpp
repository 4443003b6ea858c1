// Starts the reader as its start program does, and feeds it the steps of a case.
//
// Time stands still unless a step or a sleep of the reader moves it, so a case goes the
// same way on a busy machine.

#include "tools/scenarios/driver.h"

#include "launch/start/program.h"
#include "platform/control.h"
#include "platform/input.h"
#include "platform/process.h"
#include "runtime/books/nextreader.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/viewer.h"
#include "runtime/startup/startup.h"
#include "tools/scenarios/user.h"

#include <sys/time.h>
#include <unistd.h>

#include <csignal>
#include <deque>
#include <filesystem>
#include <fstream>

using namespace runtime;

namespace scenarios {
namespace {

// Of the processor's time: on a busy machine a step may take many times as long.
constexpr int secondsOfWork = 60;
constexpr unsigned longestWait = 500;
// The first idle moment comes before the tick that sends "FirstIdle".
constexpr int idleMomentsToSettle = 2;
constexpr int idleMomentsToExit = 50;

struct ExpectedBox {
    int button;
    std::string text;
};

enum class Phase { Starting, Steps, Exiting, TidyingUp };

struct Driver {
    const Run* run = nullptr;
    size_t next = 0;
    Phase phase = Phase::Starting;
    std::deque<std::function<void()>> actions;
    std::deque<ExpectedBox> boxes;
    bool errorExpected = false;
    int idleMoments = 0;
    std::filesystem::path progress, nextReader;  // whole: the reader changes the current folder
    bool isFollowed = false;
    std::string beside;  // what the last reader was started with that has opened beside this one
} driver;

void limitStep()
{
    const itimerval limit{{}, {secondsOfWork, 0}};
    setitimer(ITIMER_PROF, &limit, nullptr);
    alarm(longestWait);
}

std::optional<int> answerBox(const TestQuestion& question)
{
    if (question.kind != TestQuestion::Kind::Box)
        return std::nullopt;
    const std::string text = toUtf8(question.text);
    if (driver.phase == Phase::TidyingUp)
        return question.usual == IDYES ? IDNO : question.usual;
    const std::string whole = toUtf8(question.title) + "\n" + text;
    if (!driver.boxes.empty() && whole.find(driver.boxes.front().text) != whole.npos) {
        const int button = driver.boxes.front().button;
        driver.boxes.pop_front();
        return button;
    }
    if (driver.errorExpected && question.title.ends_with("Error"))
        return IDOK;
    std::string places;
    for (const ScriptPlace& place : placesOfScripts())
        places += "\n    " + toUtf8(place.words);
    fail("a box that nobody expected: " + toUtf8(question.title) + ": " + text + places);
}

void expectNoBoxLeft()
{
    if (!driver.boxes.empty())
        fail("expected a box with \"" + driver.boxes.front().text + "\", and none came");
}

// The reader's own end is part of every case, but what the book's scripts say to it is not.
void tidyUp()
{
    driver.phase = Phase::TidyingUp;
    endReader();
}

void beginStep()
{
    const std::vector<Step>& steps = driver.run->steps;
    // What others do may bring it only later.
    const std::string before = driver.next > 0 ? steps[driver.next - 1].word : "answer";
    if (before != "answer" && (before != "outside" || driver.next == steps.size()))
        expectNoBoxLeft();
    if (driver.next == steps.size())
        return tidyUp();
    const Step& step = steps[driver.next++];
    std::ofstream(driver.progress) << step.line;
    limitStep();
    driver.errorExpected = false;
    runStep(step);
}

void onIdle()
{
    if (!TestDesktopSettled())
        return;
    if (++driver.idleMoments < (driver.phase >= Phase::Exiting ? idleMomentsToExit : idleMomentsToSettle))
        return;
    driver.idleMoments = 0;
    if (driver.phase == Phase::Exiting)
        fail("the reader didn't end");
    if (driver.phase == Phase::TidyingUp)  // in a modal loop, or with a button held
        _exit(0);

    if (driver.phase == Phase::Starting) {
        driver.phase = Phase::Steps;
        if (IsWindowVisible(mainFrame()) && IsWindowEnabled(mainFrame()))  // not while a dialog of the start waits
            SetActiveWindow(mainFrame());
    } else if (!driver.actions.empty()) {
        const std::function<void()> action = std::move(driver.actions.front());
        driver.actions.pop_front();
        action();
    } else {
        beginStep();
    }
}

std::string asSwitch(std::string argument)
{
    if (argument.find(' ') != argument.npos)
        argument.insert(argument.find('=') + 1, 1, '"') += '"';
    return ' ' + argument;
}

// One that opens beside is only noted. In that which takes its place boxes may come that are still expected.
uint32_t noteNextReader(NextReader where, const std::vector<std::string>& arguments, uint32_t, const HandedBook&)
{
    constexpr uint32_t done = 33;
    const std::string& book = arguments.front();
    std::string switches;
    for (size_t n = 1; n < arguments.size(); n++)
        switches += asSwitch(arguments[n]);
    if (where == NextReader::Beside) {
        driver.beside = toUtf8(book + switches);
        return done;
    }
    driver.isFollowed = true;
    std::ofstream(driver.nextReader) << std::filesystem::current_path().native() << '\n'
                                     << toUtf8(book) << '\n'
                                     << toUtf8(switches) << '\n'
                                     << driver.next << ' ' << driver.boxes.size();
    return done;
}

int runReader(HMODULE instance, const char*, int show)
{
    startReader = noteNextReader;
    while (nextStep() && nextStep()->word == "answer")
        runStep(driver.run->steps[driver.next++]);
    TestClock(0);
    TestAnswer(answerBox);
    TestWhenIdle(onIdle);
    sendMouse(WM_MOUSEMOVE, {GetSystemMetrics(SM_CXSCREEN) - 1, GetSystemMetrics(SM_CYSCREEN) - 1});
    const std::string commandLine = fromUtf8('"' + driver.run->book + '"' + driver.run->switches);
    const int code = runStartProgram(readerProgram, instance, commandLine.c_str(), show);
    TestWhenIdle(nullptr);

    if (driver.isFollowed)
        return code;
    // A step may end the reader itself, when no other follows or the next one starts it anew.
    const Step* next = nextStep();
    if (driver.phase == Phase::Starting || (next && next->word != "reopen"))
        fail("the reader has ended");
    expectNoBoxLeft();
    return code;
}

}

bool isHang(int signal) { return signal == SIGALRM || signal == SIGPROF; }

int driveReader(const Run& run, int argc, char** argv)
{
    driver.run = &run;
    driver.progress = std::filesystem::absolute(progressFile);
    driver.nextReader = std::filesystem::absolute(nextFile);
    std::filesystem::current_path(run.folder);
    limitStep();
    return PlatformRun(argc, argv, runReader);
}

std::optional<Run> takeNextRun(const Run& run, const std::filesystem::path& books)
{
    const std::filesystem::path file = books / nextFile;
    std::ifstream in(file);
    Run next;
    std::string folder;
    size_t step = 0, boxes = 0;
    if (!std::getline(in, folder) || !std::getline(in, next.book) || !std::getline(in, next.switches)
        || !(in >> step >> boxes))
        return std::nullopt;
    std::filesystem::remove(file);
    next.folder = folder;
    next.steps.assign(run.steps.begin() + ptrdiff_t(step), run.steps.end());
    for (size_t at = step; boxes > 0 && at-- > 0;)
        if (run.steps[at].word == "answer") {
            next.steps.insert(next.steps.begin(), run.steps[at]);
            boxes--;
        }
    return next;
}

void fail(const std::string& reason)
{
    std::printf("%s\n", reason.c_str());
    std::fflush(stdout);
    _exit(1);
}

void expectEqual(std::string_view expected, std::string_view came)
{
    if (expected != came)
        fail("expected " + std::string(expected) + "\ncame     " + std::string(came));
}

std::string takeReaderBeside() { return std::exchange(driver.beside, {}); }

void thenDo(std::function<void()> action) { driver.actions.push_back(std::move(action)); }

void expectBox(int button, std::string text) { driver.boxes.push_back({button, std::move(text)}); }

void expectError()
{
    driver.errorExpected = true;
    environment.sysErrorNumber = 0;
}

const Step* nextStep() { return driver.next < driver.run->steps.size() ? &driver.run->steps[driver.next] : nullptr; }

void expectExit() { driver.phase = Phase::Exiting; }

HWND pageWindow() { return mainViewer().hwndClient; }

}
