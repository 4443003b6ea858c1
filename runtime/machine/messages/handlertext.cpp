// The text of one handler inside the text of a script.

#include "runtime/machine/dispatch.h"
#include "runtime/shared/environment.h"

#include <algorithm>

namespace runtime {
namespace {

// Puts the text of a handler into a script, in place of the one that a packet found by its source
// offset and length, or at the end if there is none. Positions beyond the script are cut to its
// size, and line ends are added only where missing.
constexpr std::string_view lineEnd = "\r\n";

bool endsLine(std::string_view text) { return text.ends_with('\r') || text.ends_with('\n'); }

}

VALUE ReplaceHandlerInText(std::string_view handler, std::string_view script, const MSGPACKET* found)
{
    const size_t start = found ? std::min<size_t>(found->sourceOffset, script.size()) : script.size();
    std::string text(script.substr(0, start));
    if (!text.empty() && !endsLine(text))
        text += lineEnd;
    text += handler;
    if (found) {
        if (!endsLine(handler))
            text += lineEnd;
        std::string_view after = script.substr(std::min<size_t>(start + found->sourceLength, script.size()));
        // The new handler has ended its line by now, so a line end left over from the old one
        // would make an empty line.
        if (after.starts_with(lineEnd))
            after.remove_prefix(lineEnd.size());
        text += after;
    }
    VALUE value;
    return newString(&environment, &value, text) ? value : noValue;
}

}
