// Objects, pages and books that are hearing right now that the user leaves them. Their handlers may move the focus or
// turn the page themselves. They aren't told a second time then, and the move that began it all is given up.
#pragma once

#include "common/types.h"

#include <functional>

enum class ScriptMessage : uint16_t;

namespace runtime {

// Sends by `tell`, which answers whether that went well. False: the move is to be given up.
bool tellLeaving(VALUE object, ScriptMessage message, const std::function<bool()>& tell);

// Counts the moves that were given up because a handler has made another.
extern uint32_t movesGivenUp;

}
