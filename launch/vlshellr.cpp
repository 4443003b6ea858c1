// The reader: opens the book that its command line names.

#include "launch/start/program.h"
#include "platform/process.h"

int main(int argc, char** argv)
{
    return PlatformRun(argc, argv, [](HMODULE instance, const char* commandLine, int show) {
        return RunStartProgram(readerProgram, instance, commandLine, show);
    });
}
