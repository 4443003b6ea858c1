// System books: their scripts stand behind those of every book. The active ones are
// environment.systemBooks; each is told when it joins them and when it leaves.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

namespace runtime {

#pragma GCC visibility push(default)

// A list of paths, or a text of them; emptyValue: none. The current book's bound system
// books are added. False: one can't be loaded, and the list stays as it was.
bool SetSystemBooks(VALUE list);
// Those that the user has given himself stay.
void dropSystemBooksOfScripts();

// sysBooks: the paths as a new list, or emptyValue.
VALUE listOfSystemBooks();

// Scripts and settings make a text of such a list, and that is cut at the commas in a folder's name, too. So items that
// only together name a book are one.
std::vector<std::string> namesOfItems(const std::vector<std::string>& items, bool (*isThere)(const std::string& name));

// The dialog in which the main book's bound system books are edited.
bool SysBooksDialogRun();

#pragma GCC visibility pop

}
