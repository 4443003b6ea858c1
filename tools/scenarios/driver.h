// The reader of one case, in a process of its own, and the user who sits in front of it.
// The user acts only when the reader is idle, from inside its own message loop. A check
// that fails ends the process at once, with the reason on the standard output.
#pragma once

#include "platform/test.h"
#include "tools/driving/driving.h"
#include "tools/scenarios/cases.h"

#include <functional>
#include <optional>

namespace scenarios {

using namespace driving;

// Beside the case's folder: the line of the step under way, for whoever sees the process die.
constexpr const char* progressFile = "../line";
// The same of the reader that takes the place of this one.
constexpr const char* nextFile = "../next";
// Of the environment: the folder in which the runner was started.
constexpr const char* startFolderVariable = "SCENARIOS_START_FOLDER";

// Whether that signal ended the reader of a case because a step took too much work, or too long.
bool isHang(int signal);
// The exit code of the process.
int driveReader(const Run& run, int argc, char** argv);
// The rest of the steps, if another reader has taken the place of the one that lived through that run.
std::optional<Run> takeNextRun(const Run& run, const std::filesystem::path& books);

// What the steps are made of.

[[noreturn]] void fail(const std::string& reason);
void expectEqual(std::string_view expected, std::string_view came);

// When the reader is idle again, before the next step and after what was put off earlier.
void thenDo(std::function<void()> action);

// The next box must hold the text, and gets the button.
void expectBox(int button, std::string text);
// During this step the box of a script error is closed with OK.
void expectError();
// The step that follows the one under way; null at the end.
const Step* nextStep();
// The reader is to end now; it fails the case if it doesn't.
void expectExit();

// How the last reader was started that has opened beside this one; "": none since somebody asked.
std::string takeReaderBeside();

platform::HWND pageWindow();

// steps.cpp
void runStep(const Step& step);

// fixtures.cpp: fills the current folder with what every case finds there.
int makeFixtures(int argc, char** argv);

}
