// Saving books, and the questions before changes are lost. Nothing is saved after a
// "No", and a question that could not be shown counts as "Cancel".
#pragma once

#include "base/store/files.h"
#include "common/result.h"
#include "runtime/viewers/filedialogs.h"

#include <optional>
#include <string>

namespace runtime {

struct VIEWER;

struct SaveAsOptions {
    std::optional<std::string> path;  // none: the user is asked
    bool fromScript = false;          // failures become script errors, not boxes
    bool replace = false;
    bool compact = false;
    BookFileKind kind = BookFileKind::Book;
};

// Not as a plug-in of a browser, nor in secure mode.
bool mayWriteBooks();

#pragma GCC visibility push(default)

// What the store asks when several books close together: IDYES, IDNO or IDCANCEL.
int BookQuerySave(const char* path, VALUE book, SaveKind kind);
// Saves those that got a "Yes".
bool ZaCdbMultiSave(MultiSave which);
void forgetAnswers();
// Whether one of the questions before changes are lost waits for him.
bool isAskedAboutChanges();

// The menu's Save: an untitled book asks for a name. Failures are shown.
bool saveViewerBook(VIEWER& viewer);

// "save changes to": any book that is loaded.
Result<void> SaveBookByValue(VALUE book);

// Writes the viewer's book under another name; all viewers that showed it show the copy then. A book from afar stays on
// show as it is: the copy is the user's own, and gets the rights of such a book, once he opens it.
bool SaveBookCommand(const SaveAsOptions& options, VIEWER& viewer);

#pragma GCC visibility pop

}
