// What a guest's scripts have started, and what the user has done among them (home.h).
//
// Who keeps something of scripts for later, or sets something for all of them, says how it ends when the user has
// stopped them by both Shift keys:
//
//     const EndOfVisit ends([] { waiting.clear(); });
#pragma once

#include "runtime/shared/reach.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// In language/system/: what scripts have set or started beyond their books ends, as far as later ones would meet it.
void endWhatScriptsHaveStarted();

struct EndOfVisit {
    explicit EndOfVisit(void (*end)());
};
void endVisit();

// With the next message all that a guest's scripts have started ends, too.
void endAllWithNextMessage();
void noticeLeaving();
// The same while a book comes on show. What that takes is done for the user and the book, not for the script that
// wanted it.
void noticeArrival();

// The user has clicked or pressed a key on a page of a guest's.
void noteActOnVisit();
// By each such act scripts may print once, or lead him elsewhere.
bool takeActOnVisit();

#pragma GCC visibility pop

// These have one answer in every reader, and go with whoever asks them.
inline bool mayUntrustedScriptsRun() { return environment.isGuests; }
constexpr void noteGoingOn() {}
constexpr unsigned visitsLeft = 0;
inline bool hasUserActedIn(const std::string&) { return true; }

struct BegunByScript {
    constexpr bool isOver() const { return false; }
};

}
