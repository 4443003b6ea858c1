// Programs, threads and what processes of one user share.
#pragma once

#include "platform/types.h"

#include <functional>

namespace platform {

constexpr uint32_t INFINITE = 0xFFFFFFFF;
constexpr uint32_t STILL_ACTIVE = 259;
constexpr uint32_t SE_ERR_NOASSOC = 31;  // ShellExecute: nothing opens this

// WaitForSingleObject
constexpr uint32_t WAIT_OBJECT_0 = 0, WAIT_ABANDONED = 0x80, WAIT_TIMEOUT = 0x102, WAIT_FAILED = 0xFFFFFFFF;

#pragma GCC visibility push(default)

// main() of every program: starts the layer on this thread, which becomes the
// user-interface thread, attaches the modules and runs the entry.
int PlatformRun(int argc, char** argv, int (*entry)(HMODULE instance, const char* commandLine, int show));
// With which a desktop that brings back the user's programs starts this one at his next login. None: it stays away.
void SetArgumentsAfterLogin(std::vector<std::string> (*arguments)());
// False: it runs without one, as it was told to at its start, and nobody sees its windows.
bool HasDisplay();
// Its display has gone, and the program ends as soon as this returns, wherever it stands. No window can be shown.
void SetEndWithoutDisplay(void (*save)());

// Runs a function on a thread of its own and answers its handle. The stack has
// at least the size asked for; 0: the usual one.
HANDLE CreateThread(uint32_t stackBytes, uint32_t (*function)(void* argument), void* argument,
                    uint32_t* threadId = nullptr);
uint32_t GetCurrentThreadId();
// For threads, processes and mutexes. No message is dispatched meanwhile.
uint32_t WaitForSingleObject(HANDLE handle, uint32_t milliseconds);
void Sleep(uint32_t milliseconds);
// Until a message comes, at the longest.
void SleepUntilMessage(uint32_t milliseconds);
// Runs the call on the user-interface thread, at once when this is it, and waits.
void CallOnUiThread(const std::function<void()>& call);
// Whether it waits for something to do.
bool IsUiThreadIdle();

uint32_t GetCurrentProcessId();
// When the machine runs out of memory the kernel ends this program before others. What is started from here is like
// others again.
void EndFirstWithoutMemory();

// Programs are started with an argument for each part of the command line, never
// through a shell. A program is found in ProgramFolders; the ending ".EXE" may
// be missing. The show state (5: normal) reaches the program's entry.
//
// 33: done, else the error: 2 and 3 not found, 8 no memory.
uint32_t WinExec(std::string_view commandLine, uint32_t show);
// Opens a program, a document or a URL, by the application that the user has
// chosen for it, which gets the parameters behind that. 33: done, else 2, 3, 5, 8
// or 31 (nothing is there to open it).
uint32_t ShellExecute(HWND owner, const char* verb, std::string_view file, std::string_view parameters,
                      std::string_view folder, uint32_t show);
// The program that opens a document, or the program itself. "" with error 2 or
// 31.
std::string FindExecutable(std::string_view file, std::string_view folder = {});
// Handle of the process, 0 when it fails. An empty folder: the current one.
HANDLE CreateProcess(std::string_view commandLine, std::string_view folder, uint32_t show,
                     uint32_t* processId = nullptr);
// 0 when there is no such process.
HANDLE OpenProcess(uint32_t processId);
// 259 while it runs. Only for processes that this one started is the code known
// afterwards, for others it is 0.
bool GetExitCodeProcess(HANDLE process, uint32_t* code);
// Ends the program at once, with a text for the user. Nothing is detached.
[[noreturn]] void FatalAppExit(std::string_view text);

// A mutex has its name for all processes of the user, and exists while somebody
// has a handle of it or owns it. Taking it is WaitForSingleObject's business: a
// thread may do so several times. Last error 183: it was there already.
HANDLE CreateMutex(std::string_view name);
HANDLE OpenMutex(std::string_view name);
bool ReleaseMutex(HANDLE mutex);

// Texts of up to 255 bytes with numbers from 0xC000 on, for all processes of the
// user until he logs out. Letter case doesn't matter. "#123" is number 123 and
// needs no place. 0 when it fails.
ATOM GlobalAddAtom(std::string_view text);
ATOM GlobalFindAtom(std::string_view text);
std::string GlobalGetAtomName(ATOM atom);
// Always 0. The text goes when it was deleted as often as it was added.
ATOM GlobalDeleteAtom(ATOM atom);

// Two values in the parameter of a DDE message. Messages 994, 996, 997 and 999
// hold them whole, 1000 only the second one, all others 16 bits of each.
LPARAM PackDDElParam(uint32_t message, uintptr_t low, uintptr_t high);
bool UnpackDDElParam(uint32_t message, LPARAM packed, uintptr_t* low, uintptr_t* high);
bool FreeDDElParam(uint32_t message, LPARAM packed);

// Milliseconds; wraps after 49 days, so compare differences.
uint32_t GetTickCount();
// Nanoseconds.
int64_t QueryPerformanceCounter();
int64_t QueryPerformanceFrequency();

#pragma GCC visibility pop

}
