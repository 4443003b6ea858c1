// Scripts that are to end before they are done. The system may be at work for one just then: it finishes that, and the
// script ends as soon as it wants something more or calls a handler.
//
//     who ends            when
//     those of a guest's  the user wants no more of their windows (patience.h), holds both Shift keys, or cancels a
//                         print job; he opens a book that gets another reader; he goes, and what he does elsewhere
//                         waits
//     all                 the desktop ends
//
// Both Shift keys also end the running script of a book that he trusts, and that one alone.
#pragma once

#include "common/types.h"

namespace runtime {

#pragma GCC visibility push(default)

// Those that run now.
void endUntrustedScripts();
void endRunningScripts();
// Whether the running script is one of these, and still waits for something.
bool isRunningScriptLeft();
// What it has the system do now is finished first: a book comes on show.
void letRunningScriptFinish();

// Those of a guest's, by both Shift keys. What the reader sends them again and again (errorbox.h) stops, too, and with
// the next message all that they have set or started ends.
void stopUntrustedScripts();
// Does that if they have been stopped since it was asked last.
void clearUpAfterStopped();
// In language/system/: what scripts have set or started beyond their books ends, as far as later ones would meet it.
void endWhatScriptsHaveStarted();
// Without a word, whatever it does with errors.
[[noreturn]] void endByUser();
// He wants the running script to end by both Shift keys, and one that he doesn't trust also by closing a window, if it
// keeps him from that for some seconds. The keys take all along that such scripts have started. Asked by whatever takes
// long, too, within one statement.
void endIfUserWants();
// When the dialog of a script's question begins: it may be asked again and again, so both Shift keys close it, too.
void closeWithBothShiftKeys(HWND question);
// When nobody has answered it: the script ends there, if they have.
void endIfQuestionWasStopped();
// One that he doesn't trust doesn't hold up a logout. Others run meanwhile, which hear his last words: asked between
// two statements, or in a rest.
void hearLogout();

#pragma GCC visibility pop

}
