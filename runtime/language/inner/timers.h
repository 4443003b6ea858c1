// The end of the timers that scripts have started.
#pragma once

namespace runtime {

void stopTimersOfScripts();

}
