// Which lines of a list are chosen outlasts the unloading of its page: until its text changes, or the book closes.
// The bodies lie in base/text/layout/.
#pragma once

#include <string>

namespace base {

struct BookEntry;

#pragma GCC visibility push(default)

// The book closes.
void forgetFieldViews(const BookEntry& book);
// Whoever opens the copy next finds its fields as they are in the book now, also how far they are scrolled.
void noteFieldsSavedAs(const BookEntry& book, const std::string& path);

#pragma GCC visibility pop

}
