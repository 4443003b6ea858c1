// The reader, until it has shown the first page of a book and has nothing left to do. Then it says
// so and ends. Started by a benchmark.

#include "launch/start/program.h"
#include "platform/process.h"
#include "platform/test.h"

#include <unistd.h>

int main(int argc, char** argv)
{
    return PlatformRun(argc, argv, [](HMODULE program, const char* commandLine, int show) {
        TestClock(0);  // so the rests before the first ticks of Idle take no time
        TestWhenIdle([] { _exit(write(1, "!", 1) == 1 ? 0 : 1); });
        return runStartProgram(readerProgram, program, commandLine, show);
    });
}
