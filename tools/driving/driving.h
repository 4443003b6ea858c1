// For programs that run the reader inside their own process and tell it what to do, as script text.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace driving {

// As the command New makes them. Not in a process in which a reader runs, or will.
Result<void> writeEmptyBooks(HMODULE program, std::initializer_list<const char*> paths);

// Starts a reader on an empty book, off the screen, in a process and with settings of its own; does the work when it is
// idle, and ends it. With `keepAs` the book is then saved there: a native path, whose old file goes only on success.
bool runInNewBook(char** argv, const std::function<void()>& work, const char* keepAs = nullptr,
                  uint32_t codePage = 1252);
// From such work: more of it, for when the reader has done all that came of this.
void whenIdleAgain(std::function<void()> work);
// Called again and again while that work waits: in a pause, or in a dialog that it has opened.
void whenWorkWaits(std::function<void()> function);

HWND mainFrame();
// No script hears of it, so none can refuse. What is saved then is up to each changed book's saveOnClose.
void endReader();

// Texts are UTF-8 here. False or nothing: an error ended the request.
bool execute(std::string_view statements);
std::optional<std::string> evaluate(std::string_view expression);
// What they leave in "it".
std::optional<std::string> resultOf(std::string_view statements);
// sysErrorNumber, and a description of it.
int lastError();
std::string lastErrorText();

std::string fromUtf8(std::string_view text);
std::string toUtf8(std::string_view text);

// An expression whose value is these lines, joined by CR LF.
std::string literalOf(const std::vector<std::string>& lines);

}
