// A user who does things at random in the real reader. A run is a row of sittings: each is one reader in a process of
// its own, from its start until the monkey happens to end it or has no events left.
//
// The monkey acts only when the reader looks for input, time moves only when one of them moves it, and all chance comes
// from `below`. So the same seed gives the same run, on a busy machine too.
#pragma once

#include "platform/test.h"
#include "tools/driving/driving.h"

#include <filesystem>
#include <map>

namespace monkey {

using namespace driving;

// In the home of a run. The books lie on a drive of their own, so that no dialog shows the home's name.
constexpr const char* booksFolder = "books";
constexpr const char* bookName = "sample.vlk";
// A line for each event, which begins with its number, and one for all that is met: "+ KIND: NAME".
constexpr const char* traceFile = "trace";
// Is there once the monkey has cut a page out. Scripts may miss it then, and the next sitting gets a new copy.
constexpr const char* spoiltFile = "spoilt";

inline std::filesystem::path programFolder() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

// fence.cpp

bool canFenceIn();
// From now on this process, which has only one thread yet, writes nowhere but in the home and starts no program.
bool fenceIn(const std::filesystem::path& home);

// sitting.cpp

struct Sitting {
    std::filesystem::path home;
    uint32_t seed = 0;
    int firstEvent = 0, lastEvent = 0;
    bool isAuthor = false;  // does what an author's scripts may do, too
};

// The exit code of the process.
int sit(const Sitting& sitting, char** argv);

// From 0 on.
int below(size_t limit);
inline int between(int least, int most) { return least + below(size_t(most - least + 1)); }
inline bool oneIn(size_t times) { return below(times) == 0; }
auto anyOf(const auto& choices) { return choices[size_t(below(std::size(choices)))]; }

// When the reader looks for input again, after what was put off earlier and before the next event.
void thenDo(std::function<void()> action);
void noteMet(std::string_view kind, std::string_view name);
std::filesystem::path inHome(std::string_view name);
[[noreturn]] void fail(const std::string& reason);
// Scripts of the book may then miss what is gone, and fail.
bool isAuthor();

// looking.cpp: what the monkey sees.

// Text: a page on which a field has the focus.
enum class Scene { Page, Text, Preview, Dialog, Menu, Away };

Scene sceneNow();
inline bool isOnPage() { return sceneNow() <= Scene::Text; }
// No script runs, and nothing is open or held but viewers.
bool isAtRest();
// Those of the program, the foremost first; with a parent, all that lie in it.
std::vector<HWND> allWindows(HWND parent = 0);
std::vector<HWND> shownWindows(HWND parent = 0);
// The foremost that takes input; 0: none.
HWND frontWindow();
// As of the last moment of rest.
const std::string& pageName();
void lookAround();
// A place on the screen that is likely to answer.
POINT aim();
POINT anywhereIn(HWND window);

// events.cpp

// Puts off the actions of one event, and tells what they are.
std::string planEvent();
void pressKey(int key);

// authoring.cpp: the same, for an author at rest.

std::string planAuthoring();

// faults.cpp: these end the sitting when they find one.

// With the scene to which it is the answer.
void checkBox(const TestQuestion& box, Scene scene);
// At rest.
void checkViewers();
void checkGrowth(int eventsSoFar);
// When the reader has ended.
void checkLeftovers();

}
