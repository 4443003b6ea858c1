// Loops and branches in compiled code, for those who go on behind an instruction that failed. They are known by their
// jumps: nothing else tells where they begin and end.
#pragma once

#include "runtime/machine/inner/calls.h"

#include <optional>

namespace runtime {

// What a statement has on the stack so far.
struct Pushed {
    Literals literals{};
    int bytes = 0;

    void pass(const uint8_t* at);
};

// Where a loop ends whose bounds, condition or counter the failed statement makes, or the branch begins that a
// condition leads to which isn't true; 0: it is none of these.
uint32_t behindFailedCondition(const Code& code, uint32_t statement, uint32_t end);

// A counter of a declared type can't go on where its type ends. That is no error when the next round would be beyond
// the bound anyway: then the loop is over.
struct FinishedLoop {
    uint32_t end = 0;
    int words = 0;  // of the counter, on the stack
};
std::optional<FinishedLoop> finishedLoop(const Code& code, uint32_t failed, const uint32_t* sp, const uint8_t* fp);

}
