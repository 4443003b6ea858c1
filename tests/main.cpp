// main() of every test program. The cases run inside the platform layer, with a
// home and a run-time folder of their own below the temporary folder.

#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "platform/process.h"
#include "platform/test.h"
#include "tools/longloops.h"
#include "tools/sanitizers.h"
#include "tools/surroundings.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

int argumentCount;
char** arguments;

int runCases(platform::HMODULE, const char*, int)
{
    // Nobody is there to answer a box that a case didn't expect.
    platform::TestAnswer([](const platform::TestQuestion& question) {
        std::fprintf(stderr, "%s: %s\n", question.title.c_str(), question.text.c_str());
        return question.usual;
    });
    return doctest::Context(argumentCount, arguments).run();
}

}

int main(int argc, char** argv)
{
    argumentCount = argc;
    arguments = argv;

    std::string home = std::filesystem::temp_directory_path() / "vellumia-test-XXXXXX";
    if (!mkdtemp(home.data()))
        return 2;
    // The trash lies in the last.
    for (const char* name : {"HOME", "VELLUMIA_HOME", "XDG_RUNTIME_DIR", "XDG_DATA_HOME"})
        setenv(name, home.c_str(), 1);
    useTestSurroundings();
    // Letters of two colours, so that stored pictures hold on every machine.
    std::filesystem::create_directories(home + "/config/Vellumia");
    std::ofstream(home + "/config/Vellumia/platform.ini") << "[Fonts]\nSmooth=0\n";

    std::printf("Long loops begin where VELLUMIA_SEED=%u says; VELLUMIA_STEPS makes them whole.\n", daySeed());
    const int result = platform::PlatformRun(argc, argv, runCases);
    std::error_code ignored;
    std::filesystem::remove_all(home, ignored);
    return result;
}
