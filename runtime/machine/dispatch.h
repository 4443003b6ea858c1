// Who answers a message.
#pragma once

#include "base/value/message.h"

#include <string_view>

namespace runtime {

struct SCRIPTCALLREC;

// The object that a message was sent to, and where the search begins.
struct MessageObjects {
    VALUE searchFrom;
    VALUE target;
};

// Asks the store for the packet's handler. Nothing runs, and what the system
// does by itself is no answer.
bool MsgLookupHandler(MSGPACKET& packet);

// Which one of the system's own it is, also where a handler was found by its name. None: the system has no such
// message.
ScriptMessage systemMessageOf(const MSGPACKET& packet);

// "forward" goes on with the shared script of this object when that is where the message is sent to next.
inline VALUE lastForwarder = noValue;

// The text of a script with this handler in place of the one that was found, or
// behind all others. noValue: it would be too long, and the error is recorded.
VALUE ReplaceHandlerInText(std::string_view handler, std::string_view script, const MSGPACKET* found);

#pragma GCC visibility push(default)

// Each fills the packet and looks for an answer: a handler, or what the system
// does by itself. 1: packet->code is ready to run. 0: nobody answers, or a
// script error was recorded. Nothing runs yet.
int SendMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects);
int SendMsgByNameStr(uint16_t category, MSGPACKET* packet, const char* name, MessageObjects objects);
// Bit 15 of the category: scripts of resources too.
int SendMsgByNameReported(const char* name, uint16_t category, MSGPACKET* packet, MessageObjects objects);
// The name as it lies in compiled code: u16 hash, text, NUL.
int SendMsgByPcodeName(int allowDefault, const uint8_t* name, uint16_t category, MSGPACKET* packet,
                       MessageObjects objects);
// Skips all scripts.
int ForwardMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects);

// For a message that objects of the page want to hear of. 1 while there is more to do for it.
int NotifyStep(const VALUE* arguments, uint16_t argumentBytes, NotificationRecord* record);
// Ends the notifications of messages that were sent during the call.
void releaseEventRecords(SCRIPTCALLREC* record);

#pragma GCC visibility pop

}
