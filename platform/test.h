// What tests do in place of the user, the machine and its accidents.
#pragma once

#include "platform/types.h"

#include <functional>
#include <optional>
#include <vector>

namespace platform {

struct TestPicture {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels;  // 0xFFrrggbb, the top row first

    uint32_t at(int x, int y) const { return pixels.at(size_t(y) * size_t(width) + size_t(x)); }
};

// What a program is about to ask its user.
struct TestQuestion {
    enum class Kind { Box, Menu };

    Kind kind = Kind::Box;
    std::string title, text;  // of a box
    uint32_t flags = 0;
    int usual = 0;   // number of its default button
    HMENU menu = 0;  // that pops up
};

// A dialog for files or folders, as it shows. All in UTF-8.
struct TestFileDialog {
    std::string title, name, type;
    std::vector<std::string> files;  // folders too
    HWND added = 0;                  // the dialog with its caller's controls
};

#pragma GCC visibility push(default)

// Asked before a message box or a pop-up menu shows. Answers in the user's place
// with the number of a button or command (0: none), or nothing: then it shows. No
// function: all show. The function before.
using TestAnswers = std::function<std::optional<int>(const TestQuestion&)>;
TestAnswers TestAnswer(TestAnswers function);
// The one that is open. Keys of tests go there, too.
std::optional<TestFileDialog> TestLookAtFiles();

// Lets the n-th allocation from now on fail: heaps, global blocks and slots. 0:
// none.
void TestFailAllocation(int n);

// Bytes that all files together may still grow by; negative: as many as fit.
void TestFullDisk(int64_t bytes);

// What GetDeviceCaps tells of the screen's colours: 8 bits have a palette. 0: the
// truth.
void TestDisplay(int bits);

// Moves the clock of ticks, timers and sleeps on; from the first call on only
// this and Sleep do so. Negative: the machine's clock again.
void TestClock(int64_t milliseconds);

// What the user does, put into the queue like native input. The message is one
// of WM_MOUSEMOVE, WM_LBUTTONDOWN, WM_LBUTTONUP ...; places are on the screen.
void TestMouse(uint32_t message, int x, int y);
void TestWheel(int notches, int x, int y);  // below 0: towards the user
void TestKey(int key, bool down);
void TestText(const char* text);
// Runs this thread's messages until none is left, or the process has worked for that long.
void TestPump(uint32_t milliseconds);
// Called on the user-interface thread whenever a loop there has found no message and
// would wait or sleep. It doesn't wait then. Loops that the function starts call it again.
void TestWhenIdle(std::function<void()> function);
// Whether a real desktop has done all that was asked of it, and the windows have heard it. If not, they may have now:
// ask again when the thread is idle. Under a test's clock nothing but this lets the desktop's answers come.
bool TestDesktopSettled();
// What a window shows, its borders too.
TestPicture TestPixels(HWND window);
// The same as a scaled screen gets it, in more pixels.
TestPicture TestScreenPixels(HWND window);
// As PNG, under a native path.
bool TestWritePicture(const TestPicture& picture, const std::string& path);

#pragma GCC visibility pop

}
