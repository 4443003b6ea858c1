// Built-in routines as far as scripts of the tests need them and the runtime has none.
#pragma once

#include "fixture.h"

// Fills what is empty, for as long as it lives. What scripts do to objects, which
// this runtime doesn't have, is written down.
struct Natives {
    Natives();
    ~Natives();

    std::vector<std::string> log;
    std::vector<std::string> answers;  // of the user, the next one first

private:
    std::array<pcode::RoutineFunction, pcode::routines.size()> before_;
};
