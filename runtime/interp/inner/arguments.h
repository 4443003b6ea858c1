// For commands that take any number of objects or files.
#pragma once

#include "runtime/interp/commands.h"
#include "runtime/interp/environment.h"
#include "runtime/interp/routines.h"

#include <algorithm>

namespace interp {

// Lists are taken item by item. False: the action has answered so, or left a script error, which ends the walk.
inline bool forEachArgument(const CommandCall& call, const std::function<bool(VALUE)>& action)
{
    const auto withOne = [&](VALUE item) { return action(item) && !environment.severity; };
    return std::ranges::all_of(call.arguments, [&](VALUE argument) {
        return kindOf(argument) == KindStack ? ForEachListItem(argument, withOne) : withOne(argument);
    });
}

}
