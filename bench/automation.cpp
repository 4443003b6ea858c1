// What a script pays for using a member of an automation object, beside calling a handler of its own
// that does the same. Processor time, the best of several turns.

#include "base/store/automation.h"
#include "base/model/book.h"
#include "base/model/instance.h"
#include "base/store/files.h"
#include "net/service.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "util/classregistry.h"
#include "util/config.h"

#include <cstdio>
#include <ctime>
#include <filesystem>

using namespace runtime;

namespace {

// Compares the processor time of using an automation object's member with that of a script handler
// doing the same. For each use, a script with both loops is compiled into the current book, then
// the two loops are measured in turn and the shortest time of each is kept. Their results must
// agree, or the program reports failure. The book and the instance are reached through the
// runtime's shared environment, so the runtime has to be started and the book made before the
// first comparison.
constexpr int calls = 200000, turns = 7;

// The handlers and the loops share total and cell as system variables; loopOf sets both anew at
// the start of a run.
constexpr char ownHandlers[] = R"(
to get addOwn amount
    system total
    total = total + amount
    return total
end
to get joinOwn one, other
    return one & "+" & other
end
to get addOwnTimes amount, factor
    system total
    total = total + amount * factor
    return total
end
to get ownCount
    system total
    return total
end
to set ownCount to amount
    system total
    total = amount
end
to get ownCell row, column
    system cell
    return cell
end
to set ownCell row, column to what
    system cell
    cell = what
end
)";

// One statement in both forms, and what must be the same after them.
struct Use {
    // The results are script expressions, evaluated after the loop. Statements that set something
    // need one that reads it back, as they leave n alone.
    const char *what, *own, *member, *ownResult = "n", *memberResult = "n";
};
// For "a real" the handler's sum is 200,000 * 1.25 = 250,000, and divided by 1.25 it is 200,000.
// The member must thus come to 1 per call to agree.
constexpr Use uses[] = {
    {"a number", "n = addOwn(1) of self", "n = extAdd(1) of counter"},
    {"two texts", R"(n = joinOwn("left", "right") of self)", R"(n = extJoin("left", "right") of counter)"},
    {"a variant", "n = addOwnTimes(1, 2) of self", "n = extAdd(1, 2) of counter"},
    {"a real", "n = addOwn(1.25) of self", "n = extAdd(1.25) of counter", "n / 1.25"},
    {"get", "n = ownCount of self", "n = extCount of counter"},
    {"set", "ownCount of self = i", "extCount of counter = i", "ownCount of self", "extCount of counter"},
    {"get cell", "n = ownCell(1, 2) of self", "n = extCell(1, 2) of counter"},
    {"set cell", R"(ownCell(1, 2) of self = "y")", R"(extCell(1, 2) of counter = "y")", "ownCell(1, 2) of self",
     "extCell(1, 2) of counter"},
};

std::string loopOf(const char* name, const char* statement, const char* result)
{
    // Both loops prepare the handlers' variables and the counter's cell alike, so this costs them
    // the same and "get cell" finds "x" on either side.
    return Format(R"(
to get %s counter, calls
    system total, cell
    total = 0; cell = "x"; extCell(1, 2) of counter = "x"
    step i from 1 to calls; %s; end
    return %s
end
)",
                  name, statement, result);
}

struct Figure {
    // High enough that the first turn replaces it, unless a call takes a second or more.
    double nanoseconds = 1e9;
    std::string result;
};

void measure(const char* handler, Figure& best)
{
    // A new counter for each run, made before the clock starts, so that its creation isn't
    // measured.
    const VALUE counter = CreateAutomationObject(&environment, "Test.Counter", environment.instance, noValue);
    const std::clock_t start = std::clock();
    VALUE result = sendScriptMessageByName(environment.currentBook, handler,
                                           std::array{counter, makeValue(KindInteger, calls)}, MessageGet);
    // 0.02 seconds for 200,000 calls give 100 ns. Sending the message and preparing the loop are
    // in it, spread over the calls.
    best.nanoseconds = std::min(best.nanoseconds, double(std::clock() - start) * 1e9 / CLOCKS_PER_SEC / calls);
    VALUEtoSTRING(&environment, &result, result);
    best.result = textOf(&environment, result);
}

bool compare(const Use& use)
{
    const std::string script =
        ownHandlers + loopOf("own", use.own, use.ownResult) + loopOf("member", use.member, use.memberResult);
    if (!CompileAndSetScript(environment.currentBook, script.c_str()))
        return false;
    Figure ofHandler, ofMethod;
    // Taking turns lets a slow phase of the machine touch both sides instead of one.
    for (int turn = 0; turn < turns; turn++) {
        measure("own", ofHandler);
        measure("member", ofMethod);
    }
    std::printf("%-10s handler %6.1f ns   method %6.1f ns   %4.2f times\n", use.what, ofHandler.nanoseconds,
                ofMethod.nanoseconds, ofMethod.nanoseconds / ofHandler.nanoseconds);
    // Two empty texts would be equal too, so emptiness counts as failure.
    return !ofMethod.result.empty() && ofMethod.result == ofHandler.result;
}

int run(HMODULE, const char*, int)
{
    STATUS status = 0;
    int found = 0;
    InitConfig(&status, 0, ("C:" + std::string(std::getenv("VELLUMIA_HOME"))).c_str(), 0, nullptr, nullptr);
    StartVlkNet3Thread();
    const BookDefaults defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
    bool isRight =
        InitScriptRuntime() && ask(CdbInit) && BRIS_DllRegisterServer("COUNTER.DLL", &found) == S_OK && found;
    environment.instance = CdbCreateInstance(&status, nullptr, 1, 2);
    isRight = isRight && ask(CdbFileNew, environment.instance, &defaults, 0);
    environment.currentBook = CdbCreateBookRef(&status, environment.instance, nullptr);
    // Stops at the first use that fails, and isn't tried when the preparation failed.
    isRight = isRight && std::ranges::all_of(uses, compare);
    ShutdownScriptRuntime();
    StopVlkNet3Thread();
    if (!isRight)
        std::puts("the scripts didn't run as they should");
    // Turned round for the exit code: 0 is success.
    return !isRight;
}

}

int main(int argc, char** argv)
{
    // The last 0 keeps a platform that the user has set already.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    std::string home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    // mkdtemp writes the real name over the X's, so home is the path of the directory from here
    // on.
    if (!mkdtemp(home.data()))
        return 2;
    // Must precede PlatformRun, because run builds a string from this variable.
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    const int result = PlatformRun(argc, argv, run);
    std::filesystem::remove_all(home);
    return result;
}
