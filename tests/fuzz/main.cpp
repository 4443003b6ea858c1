// main() of every fuzz target: the fuzzer's loop runs inside the platform layer.

#include "platform/process.h"
#include "platform/test.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
// Two libraries hold a copy of the part that finds books inside programs.
extern "C" [[gnu::weak]] const char* __asan_default_options() { return "detect_odr_violation=0"; }

extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*test)(const uint8_t* data, size_t size));

namespace {

int argumentCount;
char** arguments;

int runFuzzer(platform::HMODULE, const char*, int)
{
    platform::TestAnswer([](const platform::TestQuestion& question) {
        if (question.text.find("fatal error") != std::string::npos)
            std::abort();  // the program would end
        return question.usual;
    });
    return LLVMFuzzerRunDriver(&argumentCount, &arguments, LLVMFuzzerTestOneInput);
}

}

int main(int argc, char** argv)
{
    argumentCount = argc;
    arguments = argv;
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return platform::PlatformRun(argc, argv, runFuzzer);
}
