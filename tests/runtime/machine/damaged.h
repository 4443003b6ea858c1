// Compiled scripts with wrong bytes in them, for tests that run them all the same.
#pragma once

#include "base/tables/objectclass.h"
#include "fixture.h"

#include "base/store/objectvalues.h"
#include "common/guards.h"
#include "runtime/machine/commands.h"
#include "tests/compiler/compile.h"

#include <csignal>
#include <filesystem>
#include <optional>
#include <span>
#include <sys/time.h>

// Scripts may use all of the region. The sanitizer would mind what is free there, and reads its settings when a
// program starts: so the case runs in a second one. False in that one.
inline bool ranWithWholeRegion(const std::string& testCase)
{
    if (std::getenv("VELLUMIA_DAMAGE"))
        return false;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string command = "VELLUMIA_DAMAGE=1 ASAN_OPTIONS=allow_user_poisoning=0 '" + program + "' --test-case='"
        + testCase + "' --minimal=1";
    CHECK(std::system(command.c_str()) == 0);
    return true;
}

// Ends scripts that run for longer than a moment, as the user's break does. Should they not
// notice, every instruction that they come to fails, and a failure ends them.
class TimeLimit {
public:
    TimeLimit()
    {
        used_ = 0;
        isBroken_ = 0;
        std::signal(SIGVTALRM, endScripts);
        set(moment);
    }
    ~TimeLimit() { set(0); }
    TimeLimit(const TimeLimit&) = delete;
    TimeLimit& operator=(const TimeLimit&) = delete;

    bool isOver() const { return used_ != 0; }

private:
    static constexpr int moment = 20'000;  // microseconds of the processor
    static inline volatile int used_ = 0;
    static inline std::atomic<uint8_t> isBroken_;
    const Replaced<const std::atomic<uint8_t>*> breakByte_{environment.breakByte, &isBroken_};

    static void set(int microseconds)
    {
        const itimerval timer{{0, microseconds}, {0, microseconds}};
        setitimer(ITIMER_VIRTUAL, &timer, nullptr);
    }
    static void end(Code* code)
    {
        if (code && code != &ownCode)
            for (Instruction& instruction : code->instructions)
                instruction.op = OP_END;
    }
    static void endScripts(int)
    {
        used_ = used_ + 1;
        if (used_ > 250) {
            std::fputs("a damaged script never ends\n", stderr);
            std::abort();
        }
        if (isBroken_.exchange(1) == 0)
            return;
        const auto endBoth = [](Code* code) {
            end(code);
            end(code ? code->plain.get() : nullptr);
        };
        for (Code* const code : recent)
            endBoth(code);
        for (const Call& call : openCalls())
            endBoth(call.code);
        endBoth(runningCode);
        environment.suspend = 1;
    }
};

// A wrong byte makes any routine or command of another. While this lives, those fail that could wait for the user,
// start a program or write a file: what is left works on values and properties.
class KeptInside {
public:
    KeptInside()
    {
        using enum Routine;
        constexpr std::pair<Routine, Routine> left[] = {
            // clang-format off
            {LinkLibraryOld, UnlinkLibrary}, {Execute, Execute},               {Seed, Seed},
            {Argument, Sum},                 {PropSetBool, PropGetValue},      {PropertyGetByName, IndexedPropertySetByName},
            {Increment, ConvertNumber},      {BackgroundById, NamesNotGreater}, {IsEmpty, StringChunkRemove},
            {StackItemGet, StackItemPut},    {BreakToSystem, NumberStepReaches}, {ArrayCreate, ArraySetNumber},
            {IsType, Syd},                   {BitAnd, BitXor},                 {ExpandString, LinkLibrary},
            // clang-format on
        };
        routineFunctions = {};
        for (const auto& [first, last] : left)
            std::copy(&routines_[size_t(first)], &routines_[size_t(last) + 1], &routineFunctions[size_t(first)]);
    }
    ~KeptInside() { routineFunctions = routines_; }

private:
    const decltype(routineFunctions) routines_ = routineFunctions;
    const Replaced<std::vector<runtime::Behaviour>> behaviours_{behaviours,
                                                                std::vector<runtime::Behaviour>(behaviours.size())};
};

// What each of them does is of no interest, only that all kinds of code are there.
inline constexpr const char* damagedScripts[] = {
    "to get a n\nlocal long i\nlocal s\nstep i from 1 to 5\ns = s & i\nend\nn = 7\nwhile n > 0\nn = n - 2\nend\nreturn "
    "s & n\nend",
    "to handle a\ns = \"one two,three\"\nput \"x\" into word 2 of s\nput char 1 of item 2 of s after s\nclear last "
    "word of s\n"
    "if s contains \"one\" and wordCount(s) > 1\nget s\nend\nend",
    "to handle a\nlocal long x[3]\nlocal real y[2][2]\nlocal z[2]\nstep i from 1 to 3\nx[i] = i\nend\ny[1][2] = x[2] * "
    "1.5\n"
    "z[1] = \"text\"\nincrement x[2]\nfill y with 4\nget z[1] & y[2][2]\nend",
    "to get b x\nif x < 1\nreturn self\nend\nreturn b(x - 1)\nend\nto handle a\nget b(3)\nsend c 5, \"text\"\nend\n"
    "to handle c m, n\nget n & m\nforward\nend",
    "to set shade to x\nget x\nend\nto handle a\nshade of self = 3\nget shade of self\nfillColor of self = "
    "red\nincrement shade of self\nend",
    "to handle a\nsystem long hits\nsystem name1\nhits = hits + 1\nname1 = \"a\" & hits\npush name1 onto l\npush 2.5 "
    "onto l\npop l into name1\n"
    "get item 1 of l & name1\nend",
    "to handle a\nn = 5\nexecute \"n = n + 1\"\nget evaluate(\"n * 2\")\nend",
    "to handle a\nlinkDLL \"mylib\"\nLONG addTwo = sum2(LONG, STRING)\nend\nget addTwo(3, \"x\")\nend",
    "to get a\nlocal d\nd = sqrt(2) * sin(0.5) + random(5)\nformat number d as \"0.00\"\nconditions\nwhen d > "
    "1\nreturn uppercase(d)\n"
    "when d = 1\nelse\nreturn 1,2,3\nend\nreturn average(1, 2, 3)\nend",
};

// One of them, to be changed and run.
class DamagedScript {
public:
    explicit DamagedScript(const char* text)
    {
        const compiler::CompiledScript made = compiler::compileScript(text);
        REQUIRE(made.error == "");
        good_.assign(made.bytes().begin(), made.bytes().end());
        GlobalFree(made.block);
        bytes = good_;
    }

    std::vector<std::byte> bytes;

    void repair() { bytes = good_; }
    // There is only one machine at a time.
    void endMachine()
    {
        machine_.reset();
        runs_ = 0;
    }

    // False: refused. A machine serves for some of them, for making it takes longest.
    bool run()
    {
        if (!CompiledBlockView::check(bytes))
            return false;
        if (runs_++ % 20 == 0) {
            machine_.emplace();
            machine_->add(ObjectClass::Button);
        }
        TestMachine& machine = *machine_;
        const VALUE button = *machine.held.back();
        machine.setScript(button, bytes);
        const KeptInside inside;
        const TimeLimit limit;
        for (const uint16_t category : {MessageGet, MessageHandle}) {
            // Some go on behind each mistake.
            environment.suspend = category == MessageGet;
            // What it answers is a value like others.
            VALUE text;
            VALUEtoSTRING(&environment, &text, machine.send("a", {integer(3)}, category, button));
            ResetScriptError();
        }
        if (limit.isOver())
            runs_ = 0;
        return true;
    }

    // What a sound handler finds in its variables after it has called this one three times. Nothing: it was
    // refused, or the run was ended.
    std::optional<std::string> runCaller()
    {
        if (!CompiledBlockView::check(bytes))
            return {};
        endMachine();
        TestMachine& machine = machine_.emplace();
        const VALUE button = machine.add(ObjectClass::Button);
        machine.setScript(button, bytes);
        REQUIRE(machine.script(machine.page,
                               "to get call who\nlocal x, n\nx = \"te\" & \"xt\"\nn = 0\nstep i from 1 to 3\n"
                               "n = n + 1\nget a(i) of who\nsend a i to who\nend\nreturn x & n & i\nend")
                == "");
        const KeptInside inside;
        const TimeLimit limit;
        environment.suspend = 0;
        VALUE object, text;
        REQUIRE(VALUEfromCDBvalue(&environment, &object, button));
        VALUEtoSTRING(&environment, &text, machine.send("call", {object}, MessageGet, machine.page));
        const std::string found(textOf(&environment, text));
        ResetScriptError();
        return limit.isOver() || found.empty() ? std::nullopt : std::optional(found);
    }

private:
    std::vector<std::byte> good_;
    TestStore store_;
    std::optional<TestMachine> machine_;
    int runs_ = 0;
};
