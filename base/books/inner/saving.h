// What the files that save books share with those that close them.
#pragma once

#include "base/model/loaded.h"
#include "base/store/files.h"

namespace base {

// Open and current; no layer is.
Result<BookEntry*> enterBook(WhichBook which);
// In place. After a failure the book is open and still changed.
Result<void> saveBook(BookEntry& book, HWND progress, SaveOptions options);

// Before a book from a URL is opened: what isn't saved is kept until none is open any more (unsavedcopies.cpp).
void keepUnsavedBooks();
// It is saved, or given up.
void dropUnsavedCopy(ObjFile file);

}
