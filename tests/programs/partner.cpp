// The other process in tests: does what it is told line by line on its standard
// input, and answers each with a line. With "/report:<file>" it writes there how
// it was started.

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/inner/shared.h"
#include "platform/process.h"
#include "platform/window.h"

#include <fstream>
#include <iostream>
#include <sstream>

using namespace platform;

namespace {

// Answers copied bytes with their number and what their sender's window says to
// the same number.
LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Only exactly the six bytes "copied" with the number 5 are accepted. The result is then 6
    // plus the sender's answer, or 6 - 1000 = -994 if no answer comes within ten seconds; other
    // data gives -1.
    if (message == WM_COPYDATA) {
        const auto& copy = *reinterpret_cast<const COPYDATASTRUCT*>(lParam);
        const std::string text(static_cast<const char*>(copy.lpData), copy.cbData);
        const uint32_t question = RegisterWindowMessage("Partner asks");
        return copy.dwData == 5 && text == "copied"
            ? LRESULT(copy.cbData) + SendFar(HWND(wParam), question, 30, 4, 10'000).value_or(-1000)
            : -1;
    }
    if (message == WM_CLOSE)
        PostQuitMessage(0);
    return DefWindowProc(window, message, wParam, lParam);
}

// Until the window is closed from outside.
void serveWindow(const std::string& title)
{
    // The window is published before its number is printed, so whoever reads the number can
    // already find it. Likewise "closed" is printed only after it is withdrawn.
    WNDCLASS kind = {};
    kind.lpfnWndProc = procedure;
    kind.lpszClassName = "PARTNER";
    RegisterClass(&kind);
    const HWND window = CreateWindowEx(0, "PARTNER", title.c_str(), 0, 0, 0, 10, 10, 0, 0, 0, nullptr);
    Publish(window, "PARTNER", title);
    std::cout << window << std::endl;
    for (MSG message; GetMessage(&message, 0, 0, 0);)
        DispatchMessage(&message);
    Withdraw(window);
    std::cout << "closed" << std::endl;
}

int serve(HMODULE, const char* commandLine, int show)
{
    if (std::string_view line = commandLine; line.starts_with("/report:")) {
        // From "/report:out.txt a b" this leaves "out.txt a b". The end is then 7: the first seven
        // characters name the file, and " a b" is written with its leading space.
        line.remove_prefix(line.find(':') + 1);
        const size_t end = line.find(' ');
        std::ofstream(NativePath(line.substr(0, end))) << show << ' ' << GetCurrentDirectory() << line.substr(end);
        return 42;
    }

    // Both live outside the loop because commands build on each other: "close" closes what the
    // last "open" gave.
    HANDLE file = INVALID_HANDLE_VALUE, mutex = 0;
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string command, text;
        words >> command >> text;
        if (command == "open") {
            uint32_t access = 0, share = 0;
            words >> access >> share;
            file = CreateFile(text, access, share, OPEN_EXISTING);
            // Prints 0 for success, otherwise the error, which has to be read before another call
            // can change it.
            std::cout << (file == INVALID_HANDLE_VALUE ? GetLastError() : 0) << std::endl;
        } else if (command == "close") {
            std::cout << CloseHandle(file) << std::endl;
        } else if (command == "add-atom") {
            std::cout << GlobalAddAtom(text) << std::endl;
        } else if (command == "drive") {
            std::cout << GetDriveType(text) << ' ' << GetLongPathName(text) << ' ' << DrivePath(NativePath(text))
                      << std::endl;
        } else if (command == "window") {
            serveWindow(text);
        } else if (command == "send") {
            std::string message;
            // The name of the message is the rest of the line, so it may contain spaces; the
            // blanks before it are skipped.
            std::getline(words >> std::ws, message);
            const bool isTaken =
                SendFar(HWND(std::stoul(text)), RegisterWindowMessage(message.c_str()), 0, 0, 10'000).has_value();
            std::cout << (isTaken ? "taken" : "refused") << std::endl;
        } else if (command == "run") {
            const HANDLE process = CreateProcess(text, {}, 1);
            uint32_t code = 0;
            // Waits ten seconds at most, so a program that hangs can't hang this process as well.
            WaitForSingleObject(process, 10'000);
            GetExitCodeProcess(process, &code);
            std::cout << code << std::endl;
        } else if (command == "take") {
            mutex = CreateMutex(text);
            // A wait of 0 only tries: it tells at once whether the mutex was free. No command
            // releases it, so it stays taken while this process goes on serving.
            std::cout << WaitForSingleObject(mutex, 0) << std::endl;
        }
    }
    return 0;
}

}

int main(int argc, char** argv) { return PlatformRun(argc, argv, serve); }
