// What the user was shown before he could go on, above all the box that tells why a script has failed.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace runtime {

// So far. Whoever runs scripts by himself, again and again, stops when they have shown one: else the reader
// would never get past them.
inline uint32_t errorBoxesShown = 0;
// They stop as if there had been one.
inline void sendNothingAgain() { errorBoxesShown++; }
// So far: errors that have ended scripts, and no box has told.
inline uint32_t errorsUntold = 0;

// For a while no box comes: a failure is for another program to tell, or the user has read enough of its kind.
inline bool errorsStayHidden = false;

// So far: dialogs and windows that the user had to answer before he could go on.
inline uint32_t questionsAsked = 0;

// Where a handler stands.
struct ScriptPlace {
    std::string words = {};   // line, name and object
    std::string script = {};  // whose text has that line
    uint32_t line = 0;        // 0: the text is gone
};

#pragma GCC visibility push(default)

// Before the first window shows, it says whose error it is.
std::string titleOfErrorBox();

// Of the handlers that are running: the one that has failed, or waits for the user, and behind it those that have
// called it.
std::vector<ScriptPlace> placesOfScripts();

#pragma GCC visibility pop

}
