// The handlers that are running, for error messages and tools that look at them.
#pragma once

#include "base/value/heap.h"
#include "base/value/value.h"

namespace runtime {

// By the number of their frames in the heap: environment.frame is the newest.
struct Level {
    Addr32 owner = 0;
    uint32_t callerFrame = 0;
    uint8_t runMode = 0;  // how the machine was dispatching when it began
};
extern Level levels[heapFrames];

struct ScriptFrame {
    Addr32 handler = 0;        // its header
    Addr32 position = 0;       // where it stands
    uint16_t offset = 0;       // ... from its first instruction
    uint16_t sourceStart = 0;  // of its text in the script
    uint16_t sourceLength = 0;
    const char* name = "";
    VALUE object = noValue;  // whose script it belongs to
    Addr32 frame = 0;        // on the machine's stack
    Addr32 variables = 0;    // the record of its variables; 0: it has none
};

// 1 is the handler that was called first. False: none runs there.
bool ScriptFrameInfo(uint16_t level, ScriptFrame* out);
// The same, or the nearest one that called it.
bool ScriptFrameInfoNearest(uint16_t level, ScriptFrame* out);
// Whether the newest one belongs to this object.
bool isRunningScriptOf(VALUE object);

}
