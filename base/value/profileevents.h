// Where a profiler would hear of events. They do nothing, and are there for libraries that ask for them by name.
#pragma once

namespace base {

#pragma GCC visibility push(default)

void Profile_RecordEvent_BeginHndlr();
void Profile_RecordEvent_EndHandler();
void Profile_RecordEvent_Evaluate();
void Profile_RecordEvent_Execute();
void Profile_WriteEventQueue();

#pragma GCC visibility pop

}
