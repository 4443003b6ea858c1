// What a script pays for calling a method of an automation object, beside calling a handler of its own
// that does the same. Processor time, the best of several turns.

#include "base/value/automation.h"
#include "base/classes/book.h"
#include "base/store/files.h"
#include "base/store/instance.h"
#include "net/service.h"
#include "platform/process.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/errors.h"
#include "runtime/interp/needs.h"
#include "util/classregistry.h"
#include "util/config.h"

#include <cstdio>
#include <ctime>
#include <filesystem>

using interp::environment;

namespace {

constexpr int calls = 200000, turns = 7;

constexpr char script[] = R"(
to get addOwn amount
    system total
    total = total + amount
    return total
end
to get joinOwn one, other
    return one & "+" & other
end
to get ownNumber counter, calls
    system total
    total = 0
    step i from 1 to calls; n = addOwn(1) of self; end
    return n
end
to get methodNumber counter, calls
    extCount of counter = 0
    step i from 1 to calls; n = extAdd(1) of counter; end
    return n
end
to get ownText counter, calls
    step i from 1 to calls; n = joinOwn("left", "right") of self; end
    return n
end
to get methodText counter, calls
    step i from 1 to calls; n = extJoin("left", "right") of counter; end
    return n
end
)";

struct Figure {
    double nanoseconds = 1e9;
    std::string result;
};

void measure(const char* handler, Figure& best)
{
    const VALUE counter = CreateAutomationObject(&environment, "Test.Counter", environment.instance, noValue);
    const std::clock_t start = std::clock();
    VALUE result = SendScriptMessageByName(environment.currentBook, handler,
                                           std::array{counter, makeValue(KindInteger, calls)}, MessageGet);
    best.nanoseconds = std::min(best.nanoseconds, double(std::clock() - start) * 1e9 / CLOCKS_PER_SEC / calls);
    VALUEtoSTRING(&environment, &result, result);
    best.result = textOf(&environment, result);
}

bool compare(const char* what, const char* own, const char* method)
{
    Figure ofHandler, ofMethod;
    for (int turn = 0; turn < turns; turn++) {
        measure(own, ofHandler);
        measure(method, ofMethod);
    }
    std::printf("%-10s handler %6.1f ns   method %6.1f ns   %4.2f times\n", what, ofHandler.nanoseconds,
                ofMethod.nanoseconds, ofMethod.nanoseconds / ofHandler.nanoseconds);
    return !ofMethod.result.empty() && ofMethod.result == ofHandler.result;
}

int run(HMODULE, const char*, int)
{
    STATUS status = 0;
    int found = 0;
    InitConfig(&status, 0, ("C:" + std::string(std::getenv("VELLUMIA_HOME"))).c_str(), 0, nullptr, nullptr);
    StartVlkNet3Thread();
    const BOOKDEFAULTS defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
    bool isRight =
        InitScriptRuntime() && ask(CdbInit) && BRIS_DllRegisterServer("COUNTER.DLL", &found) == S_OK && found;
    environment.instance = CdbCreateInstance(&status, nullptr, 1, 2);
    isRight = isRight && ask(CdbFileNew, environment.instance, &defaults, 0);
    environment.currentBook = CdbCreateBookRef(&status, environment.instance, nullptr);
    isRight = isRight && CompileAndSetScript(environment.currentBook, script)
        && compare("a number", "ownNumber", "methodNumber") && compare("two texts", "ownText", "methodText");
    ShutdownScriptRuntime();
    StopVlkNet3Thread();
    if (!isRight)
        std::puts("the scripts didn't run as they should");
    return !isRight;
}

}

int main(int argc, char** argv)
{
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    std::string home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    if (!mkdtemp(home.data()))
        return 2;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    const int result = PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
