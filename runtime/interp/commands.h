// What the system does by itself when no script answers a system message, such
// as "Paste" or "Next": a command. The file that holds its function enters it
// with one line:
//
//     uint32_t pasteCommand(const CommandCall& call);
//     COMMAND(18, pasteCommand)
//
// behaviours.def tells which message reaches which command. A command answers 1
// when it was carried out; when refused, it records a script error or answers 0.
#pragma once

#include "base/value/errors.h"
#include "pcode/reach.h"

#include <array>
#include <cassert>
#include <span>

namespace interp {

struct CommandCall {
    std::span<const VALUE> arguments;  // of the message, the first one first

    VALUE argument(size_t n) const { return n < arguments.size() ? arguments[n] : emptyValue; }
};

using CommandFunction = uint32_t (*)(const CommandCall&);

// Null: the runtime has no such command.
inline std::array<CommandFunction, 208> commandFunctions{};

inline constexpr auto reachOfCommand = [] {
    std::array<pcode::Reach, commandFunctions.size()> all{};
#define BEHAVIOUR(message, command, answers, reach) all[command] = pcode::Reach::reach;
#include "runtime/interp/behaviours.def"
    return all;
}();

template<int number, CommandFunction function> struct CommandEntry {
    static_assert(number >= 0 && number < 208);
    CommandEntry()
    {
        assert(!commandFunctions[number] && "the command has a function already");
        commandFunctions[number] = function;
    }
};

}

#define COMMAND(number, function) \
    namespace { \
    const interp::CommandEntry<number, &function> command##number; \
    }
