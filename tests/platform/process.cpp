/*
 * Tests threads, the clock, shared names, atoms, mutexes, starting programs and messages between
 * windows, mostly against a second real process. Partner plays that process: a case tells it what
 * to do by a line of text, reads its answer and then looks at the effect from this side. Several
 * cases kill, stop or end the partner at a chosen moment, so the order of their steps matters.
 * Files, environment variables and published windows are shared with the rest of the process, and
 * some cases put them back at their end.
 */
#include "platform/process.h"

#include "common/guards.h"
#include "platform/file.h"
#include "platform/inner/program.h"
#include "platform/inner/shared.h"
#include "platform/inner/thread.h"
#include "platform/otherprocesses.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tests/platform/partner.h"

#include <doctest/doctest.h>

#include <sys/stat.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>

using namespace platform;

TEST_CASE("a thread is waited for until it ends, and no longer than asked")
{
    struct Gate {
        std::atomic<bool> open = false;
        uint32_t seen = 0;
    } gate;
    uint32_t id = 0;
    const HANDLE thread = CreateThread(
        0,
        [](void* argument) {
            auto& gate = *static_cast<Gate*>(argument);
            gate.seen = GetCurrentThreadId();
            while (!gate.open)
                Sleep(1);
            return 0u;
        },
        &gate, &id);
    CHECK(WaitForSingleObject(thread, 20) == WAIT_TIMEOUT);
    gate.open = true;
    CHECK(WaitForSingleObject(thread, INFINITE) == WAIT_OBJECT_0);
    // The thread writes seen without a lock. It may be read here because the wait before it has
    // seen the thread end.
    CHECK(gate.seen == id);
    CHECK(id != GetCurrentThreadId());
}

TEST_CASE("only a test's clock moves ticks and sleeps while it is set")
{
    TestClock(0);
    const uint32_t start = GetTickCount();
    TestClock(60'000);
    Sleep(5'000);
    // Setting the clock from 0 to 60,000 and sleeping 5,000 makes 65,000. While the clock is set,
    // Sleep moves it forward.
    CHECK(GetTickCount() - start == 65'000);
    // -1 gives back the real clock. Far less than a minute has really passed since the start,
    // hence the smaller difference.
    TestClock(-1);
    CHECK(GetTickCount() - start < 60'000);
}

TEST_CASE("a name has one number in its space, whatever its letters")
{
    const uint16_t number = SharedNumber("message", "RM_Test");
    // Windows gives registered messages and global atoms the numbers from 0xC000 up, clear of
    // fixed ones.
    CHECK(number >= 0xC000);
    CHECK(SharedNumber("message", "rm_test") == number);
    CHECK(SharedNumber("message", "RM_Other") != number);
    CHECK(WindowNumbers() != WindowNumbers());
}

TEST_CASE("atoms outlive their maker and keep his letters")
{
    // Each text is 254 characters long. The second ends in a capital letter outside ASCII, whose
    // lower case depends on the Windows code page.
    const std::string texts[] = {std::string(254, 'A'), std::string(253, 'b') + "\xC4",
                                 "Short_" + std::string(248, 'c')};
    uint32_t atoms[3];
    {
        // The partner ends with this block, and its destructor waits for that, so the atoms below
        // are read when their maker is gone.
        Partner maker;
        for (int i = 0; i < 3; i++)
            atoms[i] = uint32_t(std::stoul(maker.ask("add-atom " + texts[i])));
    }
    for (int i = 0; i < 3; i++) {
        CHECK(GlobalGetAtomName(ATOM(atoms[i])) == texts[i]);
        CHECK(GlobalFindAtom(CharLower(texts[i])) == atoms[i]);
        GlobalDeleteAtom(ATOM(atoms[i]));
        CHECK(GlobalFindAtom(texts[i]) == 0);
    }
    const ATOM twice = GlobalAddAtom("Twice");
    // The second spelling finds the same atom and raises its count to two. The first deletion
    // therefore leaves it, with the letters of the first call, and the second removes it.
    CHECK(GlobalAddAtom("TWICE") == twice);
    GlobalDeleteAtom(twice);
    CHECK(GlobalGetAtomName(twice) == "Twice");
    GlobalDeleteAtom(twice);
    CHECK(GlobalGetAtomName(twice).empty());
    // A # with digits stands for the number itself.
    CHECK(GlobalAddAtom("#123") == 123);
}

TEST_CASE("a mutex is kept while its owner lives and is had at once when he is killed")
{
    Partner owner;
    REQUIRE(owner.ask("take start:1") == "0");
    CHECK(OpenMutex("start:2") == 0);
    const HANDLE mutex = CreateMutex("start:1");
    // The mutex exists already, so this process gets a handle to it but not the ownership, as the
    // waits below show.
    CHECK(GetLastError() == ERROR_ALREADY_EXISTS);
    const int64_t asked = QueryPerformanceCounter();
    CHECK(WaitForSingleObject(mutex, 30) == WAIT_TIMEOUT);
    // The counter runs in nanoseconds, so 30 ms are 30,000,000.
    CHECK(QueryPerformanceCounter() - asked >= 30'000'000);
    CHECK_FALSE(ReleaseMutex(mutex));

    owner.die();
    // WAIT_ABANDONED also hands over the mutex, and the next wait takes it a second time. It is
    // now held twice, which is why exactly two releases succeed below and the third fails.
    CHECK(WaitForSingleObject(mutex, 0) == WAIT_ABANDONED);
    CHECK(WaitForSingleObject(mutex, 0) == WAIT_OBJECT_0);
    CloseHandle(mutex);

    // Scripts release it by its name, after the handle that took it was closed.
    const HANDLE again = OpenMutex("start:1");
    CHECK(ReleaseMutex(again));
    CHECK(ReleaseMutex(again));
    CHECK_FALSE(ReleaseMutex(again));
    CloseHandle(again);
    // The name is gone with the last handle, so a later program finds nothing to open.
    CHECK(OpenMutex("start:1") == 0);
}

TEST_CASE("a program of the system sees the command line as it was written")
{
    // Quotes, a space within them, a backslash and a letter outside ASCII must all arrive as they
    // are, including the leading space.
    const std::string arguments = " \"C:\\a b\\x.vlk\" /X:\"1 2\" caf\xE9 -VL300C:\\a.vlk,7",
                      report = GetTempPath() + "report";
    const HANDLE process = CreateProcess("PARTNER.EXE /report:" + report + arguments, GetTempPath(), 7);
    REQUIRE(process);
    CHECK(WaitForSingleObject(process, 20'000) == WAIT_OBJECT_0);
    uint32_t code = 0;
    CHECK(GetExitCodeProcess(process, &code));
    CHECK(code == 42);
    std::string seen;
    std::getline(std::ifstream(NativePath(report)), seen);
    // The partner reports the 7 given to CreateProcess, its folder and its arguments. GetTempPath
    // ends in a backslash that the reported folder lacks, so one character is cut off.
    CHECK(seen == "7 " + GetTempPath().substr(0, GetTempPath().size() - 1) + arguments);
    CHECK(WinExec("no-such-program x", 1) == ERROR_FILE_NOT_FOUND);
}

TEST_CASE("a name on the command line can't end where it likes and go on as a switch, and a URL keeps its letters")
{
    // An argument with a space or line break is quoted as a whole, and quotes inside it are
    // dropped, so it stays one argument. In a URL they become %22 instead, and bytes outside ASCII
    // are escaped too. A switch with a value has only the value quoted: -SYS:PG=My "page" becomes
    // -SYS:PG="My page".
    const struct {
        std::string argument, line;
    } cases[] = {
        {"a\"\" -SYS:NS .vlk", "\"a -SYS:NS .vlk\""},
        {"a.vlk\n-SYS:NS", "\"a.vlk\n-SYS:NS\""},
        {"http://host/a?b=\"\" -SYS:NS", "\"http://host/a?b=%22%22 -SYS:NS\""},
        {"http://host/a?\"", "\"http://host/a?%22\""},
        {"http://host/\xC5\xBC.vlk", "http://host/%C5%BC.vlk"},
        {"/X:\"1 2\"", "/X:\"1 2\""},
        {"-SYS:PG=My \"page\"", "-SYS:PG=\"My page\""},
        {"-a -SYS:NS=b", "\"-a -SYS:NS=b\""},
        {"C:\\a.vlk", "C:\\a.vlk"},
    };
    // Whoever likes could put such files into a folder.
    const std::vector<std::string> traps{"-SYS:S", "C:\\a.vlk"};
    // These files lie in the current folder under the very names of two arguments. The results
    // must be the same as without them.
    for (const std::string& trap : traps)
        std::ofstream(trap) << "trap";
    for (const auto& c : cases) {
        CAPTURE(c.argument);
        std::string program = "reader", argument = c.argument, last = "-SYS:S";
        char* arguments[] = {program.data(), argument.data(), last.data()};
        // The switch after the tested argument must still stand on its own, which shows that any
        // quotes before it were closed.
        CHECK(joinCommandLine(3, arguments) == c.line + " -SYS:S");
    }
    for (const std::string& trap : traps)
        std::filesystem::remove(trap);
}

TEST_CASE("another's process is watched by its number")
{
    Partner other;
    const HANDLE process = OpenProcess(other.number());
    uint32_t code = 0;
    CHECK(GetExitCodeProcess(process, &code));
    CHECK(code == STILL_ACTIVE);
    CHECK(WaitForSingleObject(process, 10) == WAIT_TIMEOUT);
    // Partner::die sets its number to 0, so it is noted first.
    const uint32_t number = other.number();
    other.die();
    CHECK(WaitForSingleObject(process, 10'000) == WAIT_OBJECT_0);
    CHECK(GetExitCodeProcess(process, &code));
    // The partner was killed, yet 0 is what is reported for a process that was opened by its
    // number.
    CHECK(code == 0);
    CHECK(OpenProcess(number) == 0);
}

TEST_CASE("how a program ends is known, also where whoever has started us doesn't want to know it")
{
    // An ignored signal stays ignored in a program that is started. With SIGCHLD ignored, the
    // system discards how children ended, and the partner must learn the exit code of false all
    // the same.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    Partner other;
    // Set back at once, because only the partner should inherit it.
    std::signal(SIGCHLD, before);
    CHECK(other.ask("run false") == "1");
}

TEST_CASE("a document is opened by the application that the user has chosen")
{
    const std::string applications = FolderPath(Folder::Local) + "/applications";
    std::filesystem::create_directories(applications);
    // Makes the list that begins with proof- count before the general one, which names
    // false.desktop for plain text.
    setenv("XDG_CURRENT_DESKTOP", "Proof:Other", 1);
    std::ofstream(FolderPath(Folder::Roaming) + "/mimeapps.list")
        << "[Default Applications]\nx-scheme-handler/vltest=viewer.desktop\ntext/plain=false.desktop\n";
    // The first entry has no file and the second wants a terminal, so the choice falls on the
    // third, the viewer.
    std::ofstream(FolderPath(Folder::Roaming) + "/proof-mimeapps.list")
        << "[Default Applications]\ntext/plain=gone.desktop;editor.desktop;viewer.desktop\n";
    std::ofstream(applications + "/false.desktop") << "[Desktop Entry]\nExec=false\n";
    std::ofstream(applications + "/editor.desktop") << "[Desktop Entry]\nTerminal=true\nExec=false\n";
    std::ofstream(applications + "/viewer.desktop") << "[Desktop Entry]\nExec=" << FolderPath(Folder::Program)
                                                    << "/partner /report:" << GetTempPath() << "opened %u\n";
    const std::string document = GetTempPath() + "Read me.txt", report = NativePath(GetTempPath() + "opened");
    std::ofstream(NativePath(document)) << "text";

    CHECK(FindExecutable(document) == DrivePath(FolderPath(Folder::Program)) + "\\PARTNER.EXE");
    for (const std::string& target : {document, std::string("vltest://a/?b;touch%20c")}) {
        // Otherwise the report of the first target could be taken for that of the second.
        std::filesystem::remove(report);
        CHECK(ShellExecute(0, "open", target, "more", "", 5) > 32);
        std::string seen;
        // ShellExecute doesn't wait for the program, so the report is polled for up to 2000 * 10
        // ms = 20 s, until its last word is there.
        for (int i = 0; i < 2000 && !seen.ends_with("more"); i++, Sleep(10))
            std::getline(std::ifstream(report), seen);
        // The file name has a space and arrives in quotes; the address of the other target has
        // none and arrives bare, with its ; and %20 unchanged.
        CHECK(seen
              == "5 " + GetCurrentDirectory() + " " + (target == document ? "\"" + target + "\"" : target) + " more");
    }
    CHECK(ShellExecute(0, "open", "other://a", "", "", 5) == SE_ERR_NOASSOC);
    CHECK(ShellExecute(0, "open", GetTempPath() + "none.txt", "", "", 5) == ERROR_FILE_NOT_FOUND);
}

TEST_CASE("no program is what has only the mark of one, or lies in the current folder and is named without it")
{
    const AtExit goBack([before = GetCurrentDirectory()] { SetCurrentDirectory(before); });
    SetCurrentDirectory(GetTempPath());
    std::ofstream(NativePath("planted")) << "#!/bin/sh\n";
    std::ofstream(NativePath("manual")) << "text";
    // Opening a pipe to read waits for a writer, so a look at its first bytes would hang here.
    mkfifo(NativePath("pipe").c_str(), 0700);
    for (const char* name : {"planted", "manual"})
        std::filesystem::permissions(NativePath(name), std::filesystem::perms::owner_all);

    // With the folder given, the script is found, so its refusal below is due to the missing
    // folder alone.
    CHECK(FindExecutable(".\\planted") == GetTempPath() + "planted");
    for (const char* name : {"planted", ".\\manual", ".\\pipe"}) {
        CAPTURE(name);
        CHECK(WinExec(name, SW_SHOWNORMAL) == ERROR_FILE_NOT_FOUND);
    }
}

TEST_CASE("processes that send to each other at the same time both get their answers")
{
    WNDCLASS kind = {};
    kind.lpszClassName = "ASKED";
    kind.lpfnWndProc = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) {
        // The answer depends on both numbers, so it shows that both came across.
        return message == RegisterWindowMessage("Partner asks") ? LRESULT(wParam) + lParam
                                                                : DefWindowProc(window, message, wParam, lParam);
    };
    REQUIRE(RegisterClass(&kind));
    const HWND own = CreateWindowEx(0, "ASKED", "asked", 0, 0, 0, 10, 10, 0, 0, 0, nullptr);
    Publish(own, "ASKED", "asked");

    Partner other;
    const auto window = HWND(std::stoul(other.ask("window Friend")));
    const std::vector<FarWindow> windows = FarWindows();
    // The window published here is not in the list, which holds only those of others.
    REQUIRE(windows.size() == 1);
    CHECK(windows[0].window == window);
    CHECK(windows[0].process == other.number());
    CHECK(windows[0].title == "Friend");

    // The 6 is the number of bytes to copy, the letters without a terminating zero.
    const COPYDATASTRUCT copy = {5, 6, "copied"};
    // The partner asks back while it handles this message. SendFar must serve that question while
    // it waits, or the two would wait for each other.
    CHECK(SendFar(window, WM_COPYDATA, own, LPARAM(&copy), 10'000) == 40);
    RefuseFromOtherProcesses(RegisterWindowMessage("Partner asks"));
    // The question is now refused here, and the partner's result shows it: 6 - 1000 instead of 40.
    CHECK(SendFar(window, WM_COPYDATA, own, LPARAM(&copy), 10'000) == 6 - 1000);
    char title[4];
    // Four bytes hold three letters and the zero, so "Friend" is cut to "Fri".
    CHECK(SendFar(window, WM_GETTEXT, sizeof title, LPARAM(title), 10'000) == 3);
    CHECK(std::string(title) == "Fri");
    CHECK_FALSE(SendFar(window, WM_SETTEXT, 0, LPARAM(title), 10'000).has_value());  // an address means nothing there
    CHECK_FALSE(SendFar(own, WM_CLOSE, 0, 0, 10'000).has_value());

    kill(pid_t(other.number()), SIGSTOP);
    // The stopped partner is alive but can't answer, so even a wait without limit has to give up.
    CHECK_FALSE(SendFar(window, WM_GETTEXT, sizeof title, LPARAM(title), forEver).has_value());
    CHECK_FALSE(PostFar(window, WM_NULL, 0, 0));
    // The partner must run again to handle WM_CLOSE, and also to end when the destructor waits for
    // it.
    kill(pid_t(other.number()), SIGCONT);
    CHECK(PostFar(window, WM_CLOSE, 0, 0));
    CHECK(other.answer() == "closed");
    // The partner still runs, but its window is gone, so the old number gets no result.
    CHECK_FALSE(SendFar(window, WM_CLOSE, 0, 0, 10'000).has_value());
    // Withdrawn first, so that no other process finds a window that is already destroyed.
    Withdraw(own);
    DestroyWindow(own);
}
