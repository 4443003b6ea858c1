// For programs that measure or debug scripts: a timer, and a profiler that does nothing.
#pragma once

#include "common/types.h"

namespace base {

struct MSGPACKET;

#pragma GCC visibility push(default)

void StartTimer();
void StopTimer();
double SampleTimer();  // milliseconds

// Whether its code can be read.
int HDLRINFO_IsValid(const MSGPACKET* message);

int Profile_On();
int Profile_Off();
int Profile_ClearLogFile();
void Profile_RecordEvent_FoundHandler(ARG, ARG, ARG);
void Profile_RecordEvent_BeginHndlr();
void Profile_RecordEvent_EndHandler();
void Profile_RecordEvent_Evaluate();
void Profile_RecordEvent_Execute();
void Profile_WriteEventQueue();

#pragma GCC visibility pop

}
