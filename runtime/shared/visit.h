// A visit: a book from a URL is on show, in place of the user's own or beside them. Whatever the scripts of such books set
// or start beyond their books belongs to the visit and ends with it, and the user's own scripts notice none of it. They
// keep their system variables, and their settings: all that is a member of ScriptSettings or ReaderSettings.
//
// The user leaves when the last such book goes from the screen, and when the main window gets a book of his own or one of
// another server. Windows and clips of the books that he leaves are closed then, and scripts of theirs that still run end
// as soon as they want something.
//
// Who keeps something of scripts for later, or sets something that lies elsewhere, says how it ends:
//
//     const EndOfVisit ends([] { std::erase_if(waiting, isFromAfar); });
#pragma once

#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"

#include <utility>

namespace runtime {

#pragma GCC visibility push(default)

// In language/system/: what scripts have set or started beyond their books ends, as far as later ones would meet it. In secure
// mode all of them belong to a visit.
void endWhatScriptsHaveStarted();

struct EndOfVisit {
    explicit EndOfVisit(void (*end)());
};

// The visit ends here if the user has left since somebody asked last.
void noticeLeaving();
// The same while a book comes on show. What that takes is done for the user and the book, not for the script that wanted it.
void noticeArrival();
void endVisit();

// Those that run now end as soon as they want something.
void endScriptsFromAfar();
// All others, too.
void endRunningScripts();
// Those that the user doesn't trust: in secure mode all.
void endUntrustedScripts();
// Whether the running script is one of these, and still waits for something.
bool isRunningScriptLeft();
// Whether some may be at work now, also between two scripts.
bool mayUntrustedScriptsRun();
// The user has clicked or pressed a key on a page that he doesn't trust: from a URL, and in secure mode any. Before that, its
// scripts print nothing.
void noteActOnVisit(VALUE book);
bool isVisitUsed();
// Whether he has ever done so in the book with that path: what has changed there may be his own work.
bool hasUserActedIn(const std::string& path);

// With the next message all that these have started ends, too.
void endAllWithNextMessage();

// In secure mode a book that the user opens finds the settings with which the reader has started, not those of a stranger's.
void keepFirstSettings();
void returnToFirstSettings();

// Of a book from a URL, while the main window shows one of the user's own or of another server.
bool isOfOtherServer(VALUE object);
// Of a book from a URL that isn't trusted; else "". For titles, like the next.
std::string serverForTitle(VALUE object);
bool isOwnBookOnShow();

// Whose script that the user doesn't trust has led to what happens now: a server, or in secure mode a book's file. "": none.
std::string originOfScript();

// For whose pages a script from afar works: those of its own server, or as a system book for that of the main window.
std::string serverOfScript();
// Whether this book belongs to them. The script may also have had the system do what it does now.
bool isOfItsServer(VALUE object);
// Whether the running script may know and change what belongs to this book. It may name others, go there and send them
// messages.
bool mayScriptAsk(VALUE object);

extern unsigned visitsLeft;

// What a script has begun. It is over when it was one from afar, and the user has left.
class BegunByScript {
public:
    bool isOver() const { return isFromAfar_ && visit_ != visitsLeft; }

private:
    bool isFromAfar_ = isScriptFromAfar();
    unsigned visit_ = visitsLeft;
};

// A script from afar is about to change settings. Until then they are the user's, as he has them.
void keepSettingsApart();
const ReaderSettings& settingsOf(bool visit);
// Whether sysError tells what went wrong before a script from afar came to its turn. It may name files.
bool isErrorOfUser();

// Whose settings are in force: the running script's, and what the system does by itself has those of the page on show.
extern bool isTurnOfVisit;
extern unsigned visitsEnded;
void changeTurn();
inline void giveTurnTo(bool visit)
{
    if (visit != isTurnOfVisit) [[unlikely]]
        changeTurn();
}

// A setting that the system itself changes for a while.
template<class T> class [[nodiscard]] SetForNow {
public:
    SetForNow(T& setting, T value) : setting_(setting)
    {
        keepSettingsApart();
        before_ = std::exchange(setting, value);
    }
    ~SetForNow()
    {
        giveTurnTo(turn_);
        if (!turn_ || visit_ == visitsEnded)
            setting_ = before_;
    }
    SetForNow(const SetForNow&) = delete;
    SetForNow& operator=(const SetForNow&) = delete;

private:
    T& setting_;
    T before_;
    const bool turn_ = isTurnOfVisit;
    const unsigned visit_ = visitsEnded;
};

#pragma GCC visibility pop

}
