// For commands that take objects or files. What came with a message is opened and changed as whoever has sent that may do it.
#pragma once

#include "runtime/machine/commands.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"

#include <algorithm>

namespace runtime {

// Lists are taken item by item. False: the action has answered so, or left a script error, which ends the walk.
inline bool forEachArgument(const CommandCall& call, const std::function<bool(VALUE)>& action)
{
    const OnBehalf whose(OnBehalf::ofCommand(call.arguments));
    const auto withOne = [&](VALUE item) { return action(item) && !environment.severity; };
    return std::ranges::all_of(call.arguments, [&](VALUE argument) {
        return kindOf(argument) == KindStack ? ForEachListItem(argument, withOne) : withOne(argument);
    });
}

}
