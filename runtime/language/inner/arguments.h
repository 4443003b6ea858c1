// For commands that take any number of objects or files.
#pragma once

#include "runtime/machine/commands.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"

#include <algorithm>

namespace runtime {

// Lists are taken item by item. False: the action has answered so, or left a script error, which ends the walk.
inline bool forEachArgument(const CommandCall& call, const std::function<bool(VALUE)>& action)
{
    const auto withOne = [&](VALUE item) { return action(item) && !environment.severity; };
    return std::ranges::all_of(call.arguments, [&](VALUE argument) {
        return kindOf(argument) == KindStack ? ForEachListItem(argument, withOne) : withOne(argument);
    });
}

}
