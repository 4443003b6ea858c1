// The book that a viewer shows: putting one in, taking it out, and the end of them all.
// Read navigation.h for how a page of it comes to show, saving.h for what is asked
// before changes are lost.
//
// A viewer is never left without a book: when the one that was asked for fails, the old
// one comes back, or a new one is started.
#pragma once

#include "common/types.h"

#include <string>

namespace runtime {

struct VIEWER;

#pragma GCC visibility push(default)

// Without a path: a new book. No page shows yet: the caller goes to one, which sends the
// opening messages. False: refused or failed, with the script error recorded.
// The current folder goes with the book of the main viewer. One that is only given as a path enters its own; else it
// stays, unless `folder` is named.
bool putBookIntoViewer(const char* path, VALUE book, VIEWER& viewer, std::string folder = {});

// The same for the main viewer, when the user wants the book: with the first page and the viewers that it
// shows by itself; an error is reported.
bool OpenBookInMainViewer(const char* path);
// The one that he has dropped onto the main window. False: none.
bool openDroppedBook();

// Gives an instance without a book a new one: one page of this size, in page units.
void startNewBook(STATUS* status, uint16_t instance, SIZE page);

// Takes the viewer's file name from its book, and the main frame's caption too.
void updateViewerTitle(VIEWER& viewer);

// The main viewer's book has no file yet.
bool isMainBookUntitled();

// Whether a book of this machine may be opened for whoever names it now.
bool mayBookBeNamed(const std::string& path);
// In a guest's reader: whether scripts may read or show the file.
bool mayFileBeRead(const std::string& path);
// In a guest's reader: whether it is the one with which it has started.
bool mayBookBeSaved(const std::string& path);
// In secure mode: the path of that one. "": it is from a URL, or there is none.
std::string bookOfReader();

// Before a command of the menus: objects that are active in place give their windows back.
void PrepareViewersForCommand();

// The main viewer's book goes, and with it all others. False: somebody has refused.
bool closeBooksAtExit();
// The same when the user has been asked before, and nobody can refuse any more.
void closeBooksForced();
// The program ends in a moment, and can show nothing any more.
void saveWithoutDisplay();
// For a start that has failed: nobody is told or asked.
void dropMainBook();

// The first page shows: from now on scripts hear of everything, first of their book's opening.
bool finishOpening();

#pragma GCC visibility pop

}
