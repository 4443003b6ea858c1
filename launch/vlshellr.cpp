// The reader: opens the book that its command line names.

#include "launch/start/program.h"
#include "launch/start/sample.h"
#include "platform/process.h"

#include <cstdio>
#include <string_view>

// Answers --version and --help itself when one of them is the sole argument, and otherwise runs
// the shared start program with the reader's settings. With an empty command line it first asks
// for the sample book.
int main(int argc, char** argv)
{
    const std::string_view option = argc == 2 ? argv[1] : "";
    if (option == "--version")
        return std::puts("Vellumia " VELLUMIA_VERSION) < 0;
    if (option == "--help")
        return std::puts("usage: vellumia [BOOK] [-SYS:S] [-SYS:PG=\"PAGE\"]\n"
                         "BOOK is a file or a URL. With -SYS:S its scripts reach no files, programs or other books.")
            < 0;
    return PlatformRun(argc, argv, [](HMODULE instance, const char* commandLine, int show) {
        const std::string sample = *commandLine ? "" : sampleForNewReader(instance);
        // The quotes keep a path with spaces in one piece. The temporary string lives until the
        // call returns.
        return runStartProgram(readerProgram, instance, sample.empty() ? commandLine : ('"' + sample + '"').c_str(),
                               show);
    });
}
