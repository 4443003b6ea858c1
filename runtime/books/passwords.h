// The passwords of books. A right answer for authoring or opening holds until the reader
// ends; the one for saving is asked every time.
#pragma once

#include "base/model/book.h"
#include "runtime/shared/needs.h"

#include <string_view>

namespace runtime {

constexpr size_t longestPassword = 32;

enum class PasswordAnswer { NotAsked, Right, Cancelled, Wrong };

#pragma GCC visibility push(default)

void ReleasePasswordCache();
// A list of the names of those that the book has; emptyValue for none.
int PasswordTypes(VALUE book, VALUE* out);

// Looks among sysPasswords, then asks the user. The prompt names the book, or else shows the text.
PasswordAnswer AskPassword(PasswordKind kind, std::string_view scrambled, VALUE book, const char* bookName);

#pragma GCC visibility pop

}
