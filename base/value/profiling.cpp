// A timer for measurements, switches of the profiler, and whether a message
// packet can be used.

#include "base/value/profiling.h"

#include "base/value/message.h"
#include "platform/memory.h"
#include "platform/process.h"

namespace base {
namespace {

double ticksPerMillisecond = 0;  // 0: the timer doesn't run

}

void StartTimer() { ticksPerMillisecond = double(QueryPerformanceFrequency()) * 0.001; }

void StopTimer() { ticksPerMillisecond = 0; }

double SampleTimer()
{
    if (ticksPerMillisecond == 0)
        StartTimer();
    return double(QueryPerformanceCounter()) / ticksPerMillisecond;
}

int HDLRINFO_IsValid(const MSGPACKET* message)
{
    constexpr size_t entryHead = 16;
    return message && (message->code == 0 || InRegion(message->code, entryHead));
}

// The profiler is not part of the system; its switches have always answered 1.

int Profile_On() { return 1; }
int Profile_Off() { return 1; }
int Profile_ClearLogFile() { return 1; }
void Profile_RecordEvent_FoundHandler(ARG, ARG, ARG) {}
void Profile_RecordEvent_BeginHndlr() {}
void Profile_RecordEvent_EndHandler() {}
void Profile_RecordEvent_Evaluate() {}
void Profile_RecordEvent_Execute() {}
void Profile_WriteEventQueue() {}

}
