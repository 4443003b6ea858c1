// main() of every fuzz target: the fuzzer's loop runs inside the platform layer.

#include "platform/process.h"
#include "platform/test.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <filesystem>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*test)(const uint8_t* data, size_t size));

// Two libraries hold a copy of the part that finds books inside programs.
#ifdef USES_WHOLE_REGION
extern "C" const char* __asan_default_options() { return "detect_odr_violation=0:allow_user_poisoning=0"; }
#else
extern "C" const char* __asan_default_options() { return "detect_odr_violation=0"; }
#endif

// It keeps what it has found until the process ends.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }

// The fuzzer counts what runs, also in libraries that would be gone by now.
extern "C" int dlclose(void*) { return 0; }

namespace {

int argumentCount;
char** arguments;

int runFuzzer(platform::HMODULE, const char*, int)
{
    platform::TestAnswer([](const platform::TestQuestion& question) {
        // An input is never a mistake of ours.
        if (question.text.find("fatal error") != std::string::npos
            || question.text.find("internal error") != std::string::npos)
            std::abort();
        return question.usual;
    });
    on_exit([](int code, void*) { std::_Exit(code); }, nullptr);  // other threads are still at work
    return LLVMFuzzerRunDriver(&argumentCount, &arguments, LLVMFuzzerTestOneInput);
}

}

int main(int argc, char** argv)
{
    argumentCount = argc;
    arguments = argv;
    // Never the user's own settings. The fuzzer ends the process by itself, so the next run uses the folder again.
    const auto home = std::filesystem::absolute(argv[0]).concat(".home");
    std::filesystem::create_directory(home);
    setenv("VELLUMIA_HOME", home.c_str(), 0);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return platform::PlatformRun(argc, argv, runFuzzer);
}
