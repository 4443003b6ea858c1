// What the system does by itself when no script answers a system message, such as "Paste" or "Next": a command. It has
// a row in behaviours.def, and the file that holds its function enters it with one line:
//
//     uint32_t pasteCommand(const CommandCall& call);
//     COMMAND(Paste, pasteCommand)
//
// A command answers 1 when it was carried out; when refused, it records a script error or answers 0.
#pragma once

#include "base/value/errors.h"
#include "pcode/reach.h"

#include <span>
#include <vector>

namespace runtime {

struct CommandCall {
    std::span<const VALUE> arguments;  // of the message, the first one first

    VALUE argument(size_t n) const { return n < arguments.size() ? arguments[n] : emptyValue; }
};

using CommandFunction = uint32_t (*)(const CommandCall&);

struct Behaviour {
    CommandFunction command = nullptr;  // null: the system does nothing
    bool givesValue = false;
    pcode::Reach reach = pcode::Reach::Inside;
};

// By message. Those behind the last one do nothing.
extern std::vector<Behaviour> behaviours;

namespace commands {
#define BEHAVIOUR(message, ...) uint32_t message(const CommandCall&);
#include "runtime/machine/behaviours.def"
}

#define COMMAND(message, function) \
    uint32_t commands::message(const CommandCall& call) { return (function)(call); }

}
