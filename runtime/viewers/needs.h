// What windows hand on to the folders above theirs: a book that a viewer is to show or lose, the wishes of other
// programs, and the end of the reader.
#pragma once

#include "base/model/store.h"
#include "base/store/files.h"
#include "util/runtimewindow.h"

#include <string_view>

namespace platform {
struct COPYDATASTRUCT;
struct MSG;
}
namespace base {
enum class PageListChange : uint16_t;
struct GRAPHICIMPORT;
}

namespace runtime {

struct ClipResourceRequest;
struct VIEWER;

enum class CloseOutcome { Closed, Cancelled, Failed };
// Whether the viewer's own object hears "CloseWindow".
enum class TellWindow : bool { No, Yes };

// Flags of boundSystemBooksChanged
constexpr uint32_t addBoundSystemBooks = 1, reportSystemBookFailure = 2;

// Why the runtime is asked to end.
enum class ExitReason : uint16_t {
    Close = 16,         // the user or a script wants it; a book may refuse
    EndOfSession = 22,  // the desktop goes, and has asked before
};

enum class SettingsToRead {
    AtStart,            // all but the system books' list, which start-up applies itself
    AfterReset,         // all, with the system books
    AfterSystemChange,  // only what the desktop can have changed
};

// dwData of WM_COPYDATA, and the bytes that go with it.
enum CopyDataKind : uintptr_t {
    CopyDataExecute = 3,   // u32 quiet, statements, NUL
    CopyDataEvaluate = 4,  // u32 unused, u16 ResultKind, an expression, NUL
    CopyDataResult = 5,    // sent back to the window that asked
    CopyDataShow = 6,      // a book that somebody has opened once more: its reader comes up
};

#pragma GCC visibility push(default)

// A page of the viewer's book. Lookups that count from a page count from the one on show.
bool ViewerNavigate(PageBy by, Argument key, VIEWER& viewer);
// A page, or the first page of a book; another book than the viewer's is opened in it. One in the main viewer then has
// that folder as the current one, if it is named.
bool ViewerGoToObject(VALUE object, VIEWER& viewer, const std::string& folder = {});

// Before a viewer other than the main one closes: asks about changes that would be lost. False: it is to stay.
bool mayCloseViewer(VIEWER& viewer);
// The user has dropped a file onto the main window. He is heard like one who chooses Open.
void fileWasDropped(const char* path);
// Asks about changes, sends the leave messages and closes the viewer's book.
CloseOutcome ViewerCloseBook(VIEWER& viewer, TellWindow tell);
// Asks about each changed book. False: the user has cancelled.
bool ZaCdbQueryMultiSave(MultiSave which);
// CheckPassword for a password to save that is at hand, scrambled.
bool CheckTextPassword(std::string_view scrambled, const char* bookName);
// The pages of the main viewer's book have changed.
void PageHistoryForgetPage(uint32_t position);
void followPageListInHistory(PageListChange change, uint32_t parameter);

// The store has changed a book's bound system books. Whether it may go on.
bool boundSystemBooksChanged(uint32_t flags);
// 0 when the record was filled, else the number of a script error or a filter's own code.
int LoadGraphicFile(const char* path, GRAPHICIMPORT* import);
// A flag, or a new string in lower case. It goes by the clip's own book, which no viewer need show.
ARG ClipResourceQuery(ClipResourceRequest* query);

// "VLM_EXECUTE" and "VLM_EVALUATE": 1 when the text ran without an error. No error is
// pending afterwards. quiet is wParam: the user isn't asked about changes.
int RunExecuteRequest(uint32_t quiet, const char* text);
int RunEvaluateRequest(uint32_t, const EVALREQUEST* request);
// The same for the text of a timer, which has to know more.
TimerTurn runTimerRequest(const char* text);
// The same requests as copied bytes, the only form for another process; the sender is wParam of
// WM_COPYDATA. In secure mode other processes are refused.
int HandleExecuteCopyData(HWND receiver, const COPYDATASTRUCT& data);
int HandleEvaluateCopyData(HWND receiver, HWND sender, const COPYDATASTRUCT& data);
int HandleShowCopyData(const COPYDATASTRUCT& data);  // heard from all
// ShellTranslated and ShellTranslated32: runs the handler for the message, and answers what the window is to answer.
LRESULT runTranslatedMessage(uint32_t request, const MSG& message);
// WM_DDE_INITIATE of the main frame.
void DdeOnInitiate(HWND client, ATOM application, ATOM topic);
// After each message of the main loop: ends what scripts have used and not kept.
void closeIdleConversations();
// Whenever there is nothing to do: so that the first clip of the book needn't wait for the player.
void getReadyForClips();

// WM_QUERYENDSESSION of the main frame: asks about every changed book. His answers stay until the session ends or goes
// on after all.
bool settleForSession();
void sessionGoesOn();
// Closes the books. False: the user or a book has refused, and the reader goes on.
bool QueryExitRuntime(ExitReason reason);

// False: the system books could not be set.
bool ReadStartupSettings(SettingsToRead which);

#pragma GCC visibility pop

}
