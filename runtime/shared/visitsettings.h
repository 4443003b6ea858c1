// Settings that scripts of books from URLs have to themselves during a visit (visit.h): all members of ScriptSettings
// and ReaderSettings. In force are those of whose turn it is: of the running script, and for what the system does by
// itself, of the page on show.
#pragma once

#include "runtime/shared/state.h"
#include "runtime/shared/visit.h"

#include <utility>

namespace runtime {

#pragma GCC visibility push(default)

extern bool isTurnOfVisit;
extern bool hasVisitBegun;  // it has had a turn

void changeTurn();
inline void giveTurnTo(bool visit)
{
    if (visit != isTurnOfVisit) [[unlikely]]
        changeTurn();
}

// A script from afar is about to change settings. Until then they are the user's, as he has them.
void keepSettingsApart();
const ReaderSettings& settingsOf(bool visit);
// The visit is over, and the user's are in force.
void dropSettingsOfVisit();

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
        if (turn_ && visit_ != visitsLeft)
            return;
        keepSettingsApart();  // a script may have given them up meanwhile
        setting_ = before_;
    }
    SetForNow(const SetForNow&) = delete;
    SetForNow& operator=(const SetForNow&) = delete;

private:
    T& setting_;
    T before_;
    const bool turn_ = isTurnOfVisit;
    const unsigned visit_ = visitsLeft;
};

#pragma GCC visibility pop

}
