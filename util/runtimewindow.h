// How libraries below the runtime reach it: by a message to its main window.
#pragma once

#include "common/types.h"

#include <optional>

// What native code wants a script's result to be.
enum class ResultKind : uint16_t { Char, Byte, Int, Word, Long, Dword, Float, Double, Point, String };

// lParam of "VLM_EVALUATE", inside one process.
struct EVALREQUEST {
    const char* text = nullptr;
    ResultKind kind = ResultKind::String;
    void* result = nullptr;   // Int and Word take four bytes here
    uint16_t size = 0;        // of the result, for String; 0: nothing is written
    bool isOfSystem = false;  // no script has had a say in the text: it may ask what the one that runs may not
};

// Of this process; 0: there is none.
struct RuntimeWindows {
    HWND main = 0;
    HWND firstUnowned = 0;  // of the top-level windows before it
};

// What has become of a timer's text.
enum class TimerTurn : uint8_t {
    Refused,  // the runtime takes no requests now, as while a box is open
    Done,
    ShowedError,  // the user has read in a box why it failed
};
// lParam is the text, the result a TimerTurn.
constexpr const char* timerMessage = "VLM_TIMER";
// lParam is a MSG of a key. 1: it was one of the reader's own, such as Ctrl+C, and is done.
constexpr const char* readerKeyMessage = "VLM_READER_KEY";
// From the runtime to the window that holds the mouse: the frame in wParam shows another page, or is hidden with all in
// it.
constexpr const char* pageTurnedMessage = "VLM_PAGE_TURNED";

#pragma GCC visibility push(default)

RuntimeWindows findRuntimeWindows();

// The text of an expression, cut to the length of a path. Nothing in it may come from a script, and the one that runs
// stays as it is.
// Nothing: the window takes no requests now, or the expression has failed.
std::optional<std::string> evaluateInRuntime(HWND window, const std::string& expression);

#pragma GCC visibility pop
