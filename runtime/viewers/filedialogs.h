// Asking the user for the name of a file. Nothing: he has chosen none.
#pragma once

#include "runtime/shared/messagebox.h"

namespace runtime {

struct VIEWER;

// What a book is saved as.
enum class BookFileKind : uint16_t { Book = 1, Program = 2 };

#pragma GCC visibility push(default)

// Completes the request with what all of the runtime's have in common, and runs it.
std::optional<std::string> runFileDialog(bool (*dialog)(OPENFILENAME*), OPENFILENAME& request, std::string filter,
                                         std::string_view proposed);

// The filter's parts are separated by "|". Without an extension, that of the pattern ("*.vlk")
// is added to a name that has none. The help context is the caller's.
std::optional<std::string> runOpenFileDialog(const char* title, TextNumber pattern, TextNumber filter,
                                             const char* extension = nullptr);
std::optional<std::string> runOpenBookDialog();
std::optional<std::string> runOpenProgramDialog(std::string_view proposed);
// Proposes the name of the viewer's book.
std::optional<std::string> SaveBookAsDialog(BookFileKind kind, const VIEWER& viewer);

#pragma GCC visibility pop

}
