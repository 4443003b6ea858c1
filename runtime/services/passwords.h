// The passwords of books. A right answer for authoring or opening holds until the reader
// ends; the one for saving is asked every time.
#pragma once

#include "base/classes/book.h"

#include <string_view>

constexpr size_t longestPassword = 32;

enum class PasswordCheck : uint16_t {
    AtAuthorLevel = 1,  // which a reader never is at
    Save = 2,
    Open = 3,
    // All of these want the author's password.
    AuthorThreeTries = 51,
    Author = 52,
    AuthorToEdit = 53,
    Scripts = 54,  // three tries
};

enum class PasswordAnswer { NotAsked, Right, Cancelled, Wrong };

#pragma GCC visibility push(default)

// Whether the book has no such password, or the user knows it.
bool CheckPassword(VALUE book, PasswordCheck check);
// The same for a password to save that is at hand, scrambled.
bool CheckTextPassword(std::string_view scrambled, const char* bookName);
void ReleasePasswordCache();
// A list of the names of those that the book has; emptyValue for none.
int PasswordTypes(VALUE book, VALUE* out);

// Looks among sysPasswords, then asks the user. The prompt names the book, or else shows the text.
PasswordAnswer AskPassword(PasswordKind kind, std::string_view scrambled, VALUE book, const char* bookName);

#pragma GCC visibility pop
