// Finding handlers, for those who read and write them.
#pragma once

#include "base/value/message.h"

#include <string_view>

namespace runtime {

// Asks the store for the packet's handler. Nothing runs, and what the system
// does by itself is no answer.
bool MsgLookupHandler(MSGPACKET& packet);

// "forward" goes on with the shared script of this object when that is where the message is sent to next.
inline VALUE lastForwarder = noValue;

// The text of a script with this handler in place of the one that was found, or
// behind all others. noValue: it would be too long, and the error is recorded.
VALUE ReplaceHandlerInText(std::string_view handler, std::string_view script, const MSGPACKET* found);

}
