// What the files of books/ use of each other.
#pragma once

#include "base/model/loaded.h"
#include "base/value/message.h"
#include "platform/nextprogram.h"
#include "runtime/shared/viewer.h"

#include <functional>

namespace runtime {

// entermessages.cpp: the series of messages around a change of page or book.

// What a viewer leaves or enters besides its page.
enum class Reach { Page, Background, Book };
// What gets "Make" before it is entered.
enum class Made { Nothing, Page, PageAndBackground };

// To the viewer's page. False: a script failed, and the error has been reset.
bool sendViewerMessage(ScriptMessage message, VIEWER& viewer);
// Tells the viewer's scripts that something is left, and answers whether it may be. A script that fails or goes
// elsewhere keeps the user from turning the page, never from closing a window or ending the reader: there only "break
// to system" counts, after something that he was asked.
bool mayLeave(VALUE left, ScriptMessage message, VIEWER& viewer);
// The same for the page, and what else is left with it.
bool sendLeaveSeries(Reach reach, VIEWER& viewer);
// Whether its book may be shown.
bool sendOpeningSeries(VIEWER& viewer);
bool sendEnterSeries(Reach reach, Made made, VIEWER& viewer);
// After somebody has refused to close it.
void showMainViewerAgain();

// opening.cpp

extern bool mainBookUntitled;

// Ends what the store shows in the viewer and closes its book, without asking or saving.
Status detachBook(VIEWER& viewer);
// Takes the references for the book that the viewer's instance has now.
bool adoptBook(VIEWER& viewer);
// Puts the book in and lets showPage go to a page of it. If none comes to show, the old book returns.
bool changeBook(const char* path, VALUE book, VIEWER& viewer, const std::function<bool()>& showPage,
                const std::string& folder = {});
// Whether a reader that starts with the book could open it. If not, the user hears why.
bool canBeFirstBook(const std::string& path, HandedBook* fetched);
// The main viewer after a failure that has left it without a book.
void startOverInMainViewer();

// saving.cpp

// Where the user has saved this book of a guest's reader, while the main window shows it; "": nowhere. He saves it there
// again.
std::string copyOfUser(VALUE book);
void forgetCopyOfUser();

// saveprompts.cpp

// As CdbFileStatus tells it; 0: the viewer has no book.
uint16_t fileStatusOf(const VIEWER& viewer);
// In its place. What is open of a book from a URL is a copy that nobody sees again.
bool canBeSaved(const VIEWER& viewer);
bool needsSaving(const VIEWER& viewer);
// What the book's saveOnClose and the runtime's switches answer; nothing: the user must.
std::optional<SaveAnswer> standingAnswer(VALUE book);
// Its book has changes that he hasn't given up, and a file that may be written; and its saveOnClose says "yes", or he
// has worked in it since all were settled.
bool isKeptLate(const VIEWER& viewer);
// Asks about the viewer's book alone, and saves it. Cancel: also when the save failed that he wanted.
SaveAnswer settleChanges(VIEWER& viewer);
// The same once the scripts of a book have heard that it closes: nobody was asked if it had no changes before.
bool settleLateChanges(VIEWER& viewer);

// What questions and warnings call the book. An empty path: the main window's.
std::string nameForUser(const std::string& path);

// He has been asked whether the reader may end, or something has kept him.
void noteUserStays();

// nextreader.cpp

// Of a book from a URL what the next reader needs; else nothing.
HandedBook bookForNext(VALUE book);

// closing.cpp

// Asks about every changed book.
bool queryEndSession();

// withoutdisplay.cpp

// What books still have of changes goes to copies beside them. Nobody is asked.
void keepWhatIsUnsaved();

// systembooks.cpp

// The main window's book lies elsewhere now, and the name of an active one may mean another file there, or none. It
// gives way to that of its own file.
void keepSystemBooks();
// What the book brings that the main window shows now joins the system books, and what the last one has brought goes,
// with that folder as the current one. "": it is the same.
void followMainBook(const std::string& folderBefore);
// The same once another viewer shows its book, or no longer does.
void followOtherBook();

// home.cpp

// In a guest's reader: whether saveOnClose counts.
bool mayKeepScores(VALUE book);

// systembooks.cpp: tell all system books, unless that was the last they heard.

void unlinkSystemBooks();
void relinkSystemBooks();

}
