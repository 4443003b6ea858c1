// For programs that run the reader inside their own process and tell it what to do, as script text.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <optional>
#include <string>
#include <vector>

namespace driving {

// As the command New makes them. Not in a process in which a reader runs, or will.
Result<void> writeEmptyBooks(HMODULE program, std::initializer_list<const char*> paths);

HWND mainFrame();

// Texts are UTF-8 here. False or nothing: an error ended the request.
bool execute(std::string_view statements);
std::optional<std::string> evaluate(std::string_view expression);
// sysErrorNumber, and a description of it.
int lastError();
std::string lastErrorText();

std::string fromUtf8(std::string_view text);
std::string toUtf8(std::string_view text);

// An expression whose value is these lines, joined by CR LF.
std::string literalOf(const std::vector<std::string>& lines);

}
