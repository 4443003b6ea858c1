// A visit: a book from a URL is on show, in place of the user's own or beside them. Whatever the scripts of such books set
// or start beyond their books belongs to the visit and ends with it, and the user's own scripts notice none of it. They
// keep their system variables, and their settings: all that is a member of ScriptSettings or ReaderSettings.
//
// Who keeps something of scripts for later, or sets something that lies elsewhere, says how it ends:
//
//     const EndOfVisit ends([] { std::erase_if(waiting, isFromAfar); });
#pragma once

#include "runtime/shared/state.h"

#include <utility>

#pragma GCC visibility push(default)

namespace runtime {

struct EndOfVisit {
    explicit EndOfVisit(void (*end)());
};

// Whether there is one. The last such book may have gone since somebody asked last: then the visit ends here.
bool isVisited();
void endVisit();

// The user may save this book from a URL as his own: as long as it is on show, the visit goes on for it.
void continueVisitFor(VALUE book);
// Of a book from a URL, or of such a copy.
bool isOfVisit(VALUE object);

// A script from afar is about to change settings. Until then they are the user's, as he has them.
void keepSettingsApart();
const ReaderSettings& settingsOf(bool visit);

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

}

#pragma GCC visibility pop
