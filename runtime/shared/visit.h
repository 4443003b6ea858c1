// A visit: a book from a URL is on show, in place of the user's own or beside them. Whatever the scripts of such books
// set or start beyond their books belongs to the visit and ends with it, and the user's own scripts notice none of it.
// They keep their system variables, and their settings (visitsettings.h).
//
// The user leaves when the last such book goes from the screen, and when the main window gets a book of his own or one
// of another server. Windows and clips of the books that he leaves are closed then, and scripts of theirs that still
// run end (endingscripts.h).
//
// Who keeps something of scripts for later, or sets something that lies elsewhere, says how it ends:
//
//     const EndOfVisit ends([] { std::erase_if(waiting, isFromAfar); });
#pragma once

#include "runtime/shared/reach.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// In language/system/: what scripts have set or started beyond their books ends, as far as later ones would meet it. In
// secure mode all of them belong to a visit.
void endWhatScriptsHaveStarted();

struct EndOfVisit {
    explicit EndOfVisit(void (*end)());
};

// The main window has gone on to a book of another server, or of the user's own.
void noteGoingOn();
// The visit ends here if the user has left since somebody asked last.
void noticeLeaving();
// The same while a book comes on show. What that takes is done for the user and the book, not for the script that
// wanted it.
void noticeArrival();
void endVisit();

// Whether scripts that the user doesn't trust may be at work now, also between two of them.
bool mayUntrustedScriptsRun();
// With the next message all that these have started ends, too.
void endAllWithNextMessage();

// The user has clicked or pressed a key on a page that he doesn't trust: from a URL, and in secure mode any.
void noteActOnVisit(VALUE book);
// By each such act scripts may print once.
bool takeActOnVisit();
// Whether he has ever done so in the book with that path: what has changed there may be his own work.
bool hasUserActedIn(const std::string& path);

extern unsigned visitsLeft;

// What a script has begun. It is over when it was one from afar, and the user has left.
class BegunByScript {
public:
    bool isOver() const { return isFromAfar_ && visit_ != visitsLeft; }

private:
    bool isFromAfar_ = isScriptFromAfar();
    unsigned visit_ = visitsLeft;
};

#pragma GCC visibility pop

}
