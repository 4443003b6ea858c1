// The authors' start program.

#include "launch/start/program.h"
#include "platform/process.h"

// Hands PlatformRun a function that starts the shared start program with the authors' settings.
int main(int argc, char** argv)
{
    return PlatformRun(argc, argv, [](HMODULE instance, const char* commandLine, int show) {
        return runStartProgram(authorProgram, instance, commandLine, show);
    });
}
