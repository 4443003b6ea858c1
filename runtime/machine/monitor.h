// Tells a tool of every message that scripts and the system send.
#pragma once

#include "base/value/message.h"

namespace runtime {

// What the tool's window gets in lParam. Names: the unique one, and the one for
// messages to the user; null when there is none.
struct MonitorRecord {
    uint16_t size = sizeof(MonitorRecord);
    uint16_t argCount = 0;
    ScriptMessage symbol{};
    const char* name = nullptr;
    const char* category = nullptr;  // "Send", "Get", "Set", "NotifyBefore", "NotifyAfter"
    const char* target[2] = {};
    const char* owner[2] = {};  // of the handler
    const char* self[2] = {};   // whose handler runs
    const char* searchFrom[2] = {};
};

// Which messages are reported.
enum : uint8_t { MonitorIdle = 1, MonitorSystem = 2, MonitorOther = 4 };
enum : uint8_t { MonitorObjects = 1 };  // else only books, pages, backgrounds and viewers

void TraceMessageToMonitor(const MSGPACKET& packet, bool found);
// Whether a tool listens: then no message may take the short way to its handler.
bool isMonitored();

#pragma GCC visibility push(default)

// 0 the tool's window (low word) and message (high word), 1 answers the window;
// 2 and 3 get and set the kinds of messages, 4 and 5 MonitorObjects, 6 and 7 the
// categories: bit 0 handlers, 1 get, 2 set, 3 and 4 notify.
uint32_t MessageMonitorControl(uint32_t operation, uint32_t value);

#pragma GCC visibility pop

}
