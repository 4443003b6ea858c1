// A reader in a process of its own, on an empty book, and the window of this process that it answers to.
#pragma once

#include "base/model/arguments.h"
#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/window.h"
#include "runtime/programs/scriptrequests.h"
#include "tools/driving/driving.h"

#include <doctest/doctest.h>

#include <csignal>
#include <deque>
#include <filesystem>
#include <thread>

using namespace std::literals;
namespace fs = std::filesystem;

// Starts the reader program on a fresh copy of an empty book and drives it from the test by
// WM_COPYDATA. The constructor returns once the reader's frame shows a book; from then on run,
// value and outcome pass their text to ask, and a value that comes back reaches lastResult by way
// of listen. Messages of conversations with this process pile up in heard. Waiting for the frame
// and for the exit code goes through comesTrue, which dispatches this thread's messages between
// tries, so that its windows keep answering.
inline bool comesTrue(const std::function<bool()>& condition)
{
    // 3000 tries with 10 ms after each give up after about 30 seconds. The condition is tested
    // before the first sleep.
    for (int tries = 0; tries < 3000; tries++, std::this_thread::sleep_for(10ms)) {
        for (MSG message; PeekMessage(&message, 0, 0, 0, PM_REMOVE);)
            DispatchMessage(&message);
        if (condition())
            return true;
    }
    return false;
}

inline std::string lastResult;
inline std::deque<MSG> heard;  // of conversations

inline LRESULT listen(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The sender's block lasts no longer than this call, so the text is copied, up to its first
    // zero.
    if (message == WM_COPYDATA)
        lastResult = static_cast<const char*>(pointerIn<const COPYDATASTRUCT>(lParam)->lpData);
    // Leaves out the initiate, which a broadcast brings to this window too. The atoms and blocks
    // of an entry are still to be freed by whoever reads it.
    if (message > WM_DDE_INITIATE && message <= WM_DDE_EXECUTE)
        heard.push_back({window, message, wParam, lParam, 0, {}});
    return DefWindowProc(window, message, wParam, lParam);
}

inline HWND ownWindow()
{
    static const WNDCLASS description{.lpfnWndProc = listen, .lpszClassName = "Listener"};
    // The comma registers the class before the window is created, once, on the first call.
    static const HWND window =
        (RegisterClass(&description), CreateWindowEx(0, "Listener", "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr));
    return window;
}

inline fs::path homeFile(const std::string& name) { return fs::path(getenv("VELLUMIA_HOME")) / name; }

class Reader {
public:
    explicit Reader(const std::string& book, const std::string& switches = "")
    {
        const std::string path = DrivePath(homeFile(book).native());
        // Written once in this process and then copied, so no reader sees what another did to its
        // book.
        static const bool isWritten = bool(
            driving::writeEmptyBooks(GetModuleHandle(nullptr), {DrivePath(homeFile("empty.vlk").native()).c_str()}));
        REQUIRE(isWritten);
        fs::copy_file(homeFile("empty.vlk"), homeFile(book), fs::copy_options::overwrite_existing);
        process_ = CreateProcess("VLSHELLR.EXE \"" + path + "\" " + switches, "", SW_SHOW, &id);
        REQUIRE(comesTrue([&] {
            // The callback can't capture, so the reader comes as its argument. A frame alone
            // doesn't end the wait: its title must name a .vlk too.
            EnumWindows(
                [](HWND window, LPARAM self) {
                    uint32_t process = 0;
                    GetWindowThreadProcessId(window, &process);
                    if (process == pointerIn<Reader>(self)->id && GetClassName(window) == "VLKMain")
                        pointerIn<Reader>(self)->frame = window;
                    return true;
                },
                toArg(this));
            return frame && CharUpper(std::string_view(GetWindowText(frame))).find(".VLK") != std::string::npos;
        }));
        run("sysChangesDB = false");
    }
    ~Reader()
    {
        // A test that stops early leaves its reader running.
        if (!hasEnded())
            kill(pid_t(id), SIGKILL);
        WaitForSingleObject(process_, INFINITE);
        CloseHandle(process_);
    }

    bool hasEnded() const { return WaitForSingleObject(process_, 0) == WAIT_OBJECT_0; }
    uint32_t exitCode() const
    {
        // Also the result when time runs out, so that a check for 0 fails instead of hanging.
        uint32_t code = STILL_ACTIVE;
        comesTrue([&] { return GetExitCodeProcess(process_, &code) && code != STILL_ACTIVE; });
        return code;
    }
    // Without the s suffix the literal would end at its first zero.
    bool run(const std::string& statements) const { return ask(runtime::CopyDataExecute, "\0\0\0\0"s + statements); }
    std::string value(const std::string& expression) const
    {
        return ask(runtime::CopyDataEvaluate, "\0\0\0\0\x09\0"s + expression) ? lastResult : "(failed)";
    }
    // It, and sysError.
    std::string outcome(const std::string& statements) const
    {
        // "get null" empties it first, so statements that set nothing give "|OK..." and not a
        // value left from before.
        return run("get null; " + statements + "; outcome of this book = it & \"|\" & sysError")
            ? value("outcome of this book")
            : "(failed)";
    }

    uint32_t id = 0;
    HWND frame = 0;

private:
    bool ask(runtime::CopyDataKind kind, const std::string& bytes) const
    {
        // The size counts the closing zero.
        const COPYDATASTRUCT data{kind, uint32_t(bytes.size() + 1), bytes.c_str()};
        return SendMessage(frame, WM_COPYDATA, ownWindow(), toArg(&data));
    }

    HANDLE process_ = 0;
};
