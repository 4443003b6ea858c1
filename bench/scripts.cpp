// How fast scripts compile and run, beside the same programs in Lua and Tcl.
//
// One line for each program: milliseconds here, in Lua and in Tcl, and how many times
// as fast the better one to compare with is. The others are processes that measure
// their own loop. All take turns and count only their own processor time, so that a
// busy machine changes little; shown is the median.
//
//     bench-scripts [part of a name] [rounds]

#include "base/classes/book.h"
#include "base/store/files.h"
#include "base/store/instance.h"
#include "bench/source.h"
#include "compiler/compiler.h"
#include "net/service.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "platform/test.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/errors.h"
#include "runtime/interp/needs.h"
#include "util/config.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <sstream>
#include <string>

using namespace compiler;
using interp::environment;

namespace {

struct Program {
    const char* name;
    const char* here;  // what stands between "to get" and "end"; the others are functions too
    const char* lua;
    const char* tcl;
};

constexpr Program programs[] = {
    {"nested loops", R"(
to get program
    n = 0
    step i from 1 to 1000
        step j from 1 to 1000
            n = n + j
        end step
    end step
    return n
end program
)",
     R"(
local function program()
    local n = 0
    for i = 1, 1000 do
        for j = 1, 1000 do
            n = n + j
        end
    end
    return n
end
)",
     R"(
proc program {} {
    set n 0
    for {set i 1} {$i <= 1000} {incr i} {
        for {set j 1} {$j <= 1000} {incr j} {
            incr n $j
        }
    }
    return $n
}
)"},
    {"recursion", R"(
to get fib n
    if n < 2
        return n
    end if
    return fib(n - 1) + fib(n - 2)
end fib

to get program
    return fib(24)
end program
)",
     R"(
local function fib(n)
    if n < 2 then
        return n
    end
    return fib(n - 1) + fib(n - 2)
end

local function program()
    return fib(24)
end
)",
     R"(
proc fib n {
    if {$n < 2} {
        return $n
    }
    return [expr {[fib [expr {$n - 1}]] + [fib [expr {$n - 2}]]}]
}

proc program {} {
    return [fib 24]
}
)"},
    {"sieve", R"(
to get program
    local word array prime[60000]
    step i from 1 to 60000
        prime[i] = 1
    end step
    count = 0
    step i from 2 to 60000
        if prime[i] = 1
            increment count
            step j from i * 2 to 60000 by i
                prime[j] = 0
            end step
        end if
    end step
    return count
end program
)",
     R"(
local function program()
    local prime = {}
    for i = 1, 60000 do
        prime[i] = 1
    end
    local count = 0
    for i = 2, 60000 do
        if prime[i] == 1 then
            count = count + 1
            for j = i * 2, 60000, i do
                prime[j] = 0
            end
        end
    end
    return count
end
)",
     R"(
proc program {} {
    set prime [lrepeat 60001 1]
    set count 0
    for {set i 2} {$i <= 60000} {incr i} {
        if {[lindex $prime $i] == 1} {
            incr count
            for {set j [expr {$i * 2}]} {$j <= 60000} {incr j $i} {
                lset prime $j 0
            }
        }
    }
    return $count
}
)"},
    {"joining texts", R"(
to get program
    s = ""
    step i from 1 to 5000
        put i & "," after s
    end step
    return charCount(s)
end program
)",
     R"(
local function program()
    local s = ""
    for i = 1, 5000 do
        s = s .. i .. ","
    end
    return #s
end
)",
     R"(
proc program {} {
    set s ""
    for {set i 1} {$i <= 5000} {incr i} {
        append s $i ","
    }
    return [string length $s]
}
)"},
    {"items", R"(
to get program
    names = "Ann,Bob,Cleo,Dan,Eve,Frank,Grace,Hugo,Ida,Jon"
    put names & "," & names into names
    put names & "," & names & "," & names & "," & names & "," & names into names
    longest = ""
    total = 0
    step i from 1 to itemCount(names)
        who = item i of names
        total = total + charCount(who)
        if charCount(who) > charCount(longest)
            longest = who
        end if
    end step
    return longest & total
end program
)",
     R"(
local function program()
    local names = "Ann,Bob,Cleo,Dan,Eve,Frank,Grace,Hugo,Ida,Jon"
    names = names .. "," .. names
    names = names .. "," .. names .. "," .. names .. "," .. names .. "," .. names
    local longest = ""
    local total = 0
    for who in names:gmatch("[^,]+") do
        total = total + #who
        if #who > #longest then
            longest = who
        end
    end
    return longest .. total
end
)",
     R"(
proc program {} {
    set names "Ann,Bob,Cleo,Dan,Eve,Frank,Grace,Hugo,Ida,Jon"
    set names "$names,$names"
    set names "$names,$names,$names,$names,$names"
    set longest ""
    set total 0
    foreach who [split $names ","] {
        incr total [string length $who]
        if {[string length $who] > [string length $longest]} {
            set longest $who
        }
    }
    return $longest$total
}
)"},
    {"numbers in texts", R"(
to get program
    numbers = ""
    step i from 1 to 1000
        put i mod 10 & "," after numbers
    end step
    total = 0
    step i from 1 to 1000
        total = total + item i of numbers
    end step
    return total
end program
)",
     R"(
local function program()
    local numbers = ""
    for i = 1, 1000 do
        numbers = numbers .. i % 10 .. ","
    end
    local total = 0
    for number in numbers:gmatch("[^,]+") do
        total = total + number
    end
    return total
end
)",
     R"(
proc program {} {
    set numbers ""
    for {set i 1} {$i <= 1000} {incr i} {
        append numbers [expr {$i % 10}] ","
    }
    set total 0
    foreach number [split [string trimright $numbers ","] ","] {
        incr total $number
    }
    return $total
}
)"},
    {"words", R"(
to get program
    sentence = "the quick brown fox jumps over the lazy dog and runs away "
    txt = ""
    step i from 1 to 100
        put sentence after txt
    end step
    found = ""
    step i from 1 to wordCount(txt)
        if charCount(word i of txt) > 4
            put word i of txt & " " after found
        end if
    end step
    return charCount(found)
end program
)",
     R"(
local function program()
    local line = "the quick brown fox jumps over the lazy dog and runs away "
    local txt = ""
    for i = 1, 100 do
        txt = txt .. line
    end
    local found = ""
    for word in txt:gmatch("%S+") do
        if #word > 4 then
            found = found .. word .. " "
        end
    end
    return #found
end
)",
     R"(
proc program {} {
    set line "the quick brown fox jumps over the lazy dog and runs away "
    set txt ""
    for {set i 1} {$i <= 100} {incr i} {
        append txt $line
    }
    set found ""
    foreach word $txt {
        if {[string length $word] > 4} {
            append found $word " "
        }
    }
    return [string length $found]
}
)"},
    {"characters", R"(
to get program
    txt = ""
    step i from 1 to 100
        put "abcdefgh " after txt
    end step
    n = 0
    step i from 1 to charCount(txt)
        if char i of txt = "a"
            increment n
        end if
    end step
    return n
end program
)",
     R"(
local function program()
    local txt = ""
    for i = 1, 100 do
        txt = txt .. "abcdefgh "
    end
    local n = 0
    for i = 1, #txt do
        if txt:sub(i, i) == "a" then
            n = n + 1
        end
    end
    return n
end
)",
     R"(
proc program {} {
    set txt ""
    for {set i 1} {$i <= 100} {incr i} {
        append txt "abcdefgh "
    }
    set n 0
    for {set i 0} {$i < [string length $txt]} {incr i} {
        if {[string index $txt $i] eq "a"} {
            incr n
        }
    }
    return $n
}
)"},
    {"lists", R"(
to get program
    local stack waiting
    total = 0
    step i from 1 to 100
        step j from 1 to 100
            push j onto waiting
        end step
        while waiting <> null
            pop waiting into n
            total = total + n
        end while
    end step
    return total
end program
)",
     R"(
local function program()
    local waiting = {}
    local total = 0
    for i = 1, 100 do
        for j = 1, 100 do
            table.insert(waiting, j)
        end
        while #waiting > 0 do
            total = total + table.remove(waiting)
        end
    end
    return total
end
)",
     R"(
proc program {} {
    set waiting {}
    set total 0
    for {set i 1} {$i <= 100} {incr i} {
        for {set j 1} {$j <= 100} {incr j} {
            lappend waiting $j
        }
        while {[llength $waiting] > 0} {
            incr total [lindex $waiting end]
            set waiting [lrange $waiting 0 end-1]
        }
    }
    return $total
}
)"},
};

// As much text to compile in both languages: 60 times this, answering the lines.
constexpr int copies = 60;
constexpr char sourceLua[] = R"(function countLong(txt, minLen)
    local n = 0
    for i = 1, wordCount(txt) do
        if #word(i, txt) >= minLen then
            n = n + 1
        end
    end
    return n
end

function refresh(self, changed)
    -- shows how much there is, and keeps the rest for later
    local total
    total = 0
    while total < 100 and changed do
        total = total + countLong(field("log").text, 4)
        if total > 50 then
            self.page.field("state").text = "many: " .. total
            break
        else
            rest = total * 2 + 1
        end
    end
    self.fillColor = red
    self.page:update(rest, total)
end
)";

// Each prints the milliseconds of one run and what the program answers.
constexpr char luaLoop[] = R"(
local result = program()
local runs, start, used = 0, os.clock(), 0
repeat
    program()
    runs = runs + 1
    used = os.clock() - start
until used > 0.05
print(used * 1000 / runs, result)
)";
constexpr char tclLoop[] = R"(
proc used {} {
    set file [open /proc/self/schedstat]
    set nanoseconds [lindex [read $file] 0]
    close $file
    return $nanoseconds
}
proc measure {} {
    set result [program]
    set runs 0
    set start [used]
    for {set batch 1} {[used] - $start < 50000000} {set batch [expr {$batch * 2}]} {
        for {set i 0} {$i < $batch} {incr i} {
            program
        }
        incr runs $batch
    }
    puts "[expr {([used] - $start) / 1e6 / $runs}] $result"
}
measure
)";

struct Figure {
    double milliseconds = 0;  // 0: not installed
    std::string result = {};
};

double usedMilliseconds()
{
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

template<class Run> double measure(Run run)
{
    run();
    const double start = usedMilliseconds();
    double used = 0;
    int runs = 0;
    for (; used < 50; runs++, used = usedMilliseconds() - start)
        run();
    return used / runs;
}

Figure runOther(const std::string& interpreter, const std::string& script)
{
    FILE* const process =
        popen((interpreter + " - 2>&1 <<'END OF SCRIPT'\n" + script + "\nEND OF SCRIPT\n").c_str(), "r");
    std::string output;
    for (int c; process && (c = fgetc(process)) != EOF;)
        output += char(c);
    if (!process || pclose(process) != 0)
        return {0, output};
    Figure figure;
    std::istringstream(output) >> figure.milliseconds >> figure.result;
    return figure;
}

bool isInstalled(const std::string& program)
{
    return std::system(("command -v " + program + " >/dev/null").c_str()) == 0;
}

// Makes a new book the current one. The programs become its script in turn.
bool startWithBook(const std::string& home)
{
    STATUS status = 0;
    InitConfig(&status, 0, ("C:" + home).c_str(), 0, nullptr, nullptr);
    StartVlkNet3Thread();
    if (!InitScriptRuntime() || !ask(CdbInit))
        return false;
    environment.instance = CdbCreateInstance(&status, nullptr, 1, 2);
    const BOOKDEFAULTS defaults{.width = 9000, .height = 6000, .font = {.faceName = "Sans", .size = -200}};
    if (!ask(CdbFileNew, environment.instance, &defaults, 0))
        return false;
    environment.currentBook = CdbCreateBookRef(&status, environment.instance, nullptr);
    return status == Status::Ok;
}

void compile(const char* text)
{
    COMPILECTX made{.packet = &environment};
    if (!CompilerCompileText(&made, environment.currentBook, text, COMPILE_BLOCK))
        std::printf("%s at %u\n", made.errorText, made.errorPosition);
    for (const HGLOBAL each : {made.block, made.source})
        if (each)
            GlobalFree(each);
}

Figure compileHere()
{
    const std::string text = sourceToCompile(copies);
    return {measure([&] { compile(text.c_str()); }), std::to_string(std::ranges::count(text, '\n'))};
}

Figure runHere(const char* text)
{
    if (!CompileAndSetScript(environment.currentBook, text)) {
        ReportPendingScriptError();
        return {};
    }
    const auto send = [] { return SendScriptMessageByName(environment.currentBook, "program", {}, MessageGet); };
    VALUE result;
    VALUEtoSTRING(&environment, &result, send());
    const std::string answer(textOf(&environment, result));
    return {measure(send), answer};
}

double median(std::vector<double> figures)
{
    std::ranges::sort(figures);
    return figures[figures.size() / 2];
}

void compare(const Program& program, int rounds)
{
    static const bool hasLua = isInstalled("lua5.4"), hasTcl = isInstalled("tclsh");
    std::vector<double> here, lua, tcl;
    for (int round = 0; round < rounds; round++) {
        const Figure ours = program.here ? runHere(program.here) : compileHere();
        here.push_back(ours.milliseconds);
        const auto add = [&](std::vector<double>& figures, const char* name, const char* text, const char* loop) {
            const Figure other = runOther(name, std::string(text) + loop);
            figures.push_back(other.milliseconds);
            if (other.result != ours.result)
                std::printf("%s: %s here, %s in %s\n", program.name, ours.result.c_str(), other.result.c_str(), name);
        };
        if (hasLua && program.lua)
            add(lua, "lua5.4", program.lua, luaLoop);
        if (hasTcl && program.tcl)
            add(tcl, "tclsh", program.tcl, tclLoop);
    }
    std::printf("%-16s %9.4f", program.name, median(here));
    for (const auto& other : {lua, tcl})
        if (other.empty())
            std::printf("  not installed   ");
        else
            std::printf(" %9.4f (%5.2f)", median(other), median(other) / median(here));
    std::printf("\n");
    std::fflush(stdout);
}

}

int main(int argc, char** argv)
{
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    static const std::string wanted = argc > 1 ? argv[1] : "";
    static const int rounds = argc > 2 ? std::max(std::atoi(argv[2]), 1) : 5;
    static std::string home = std::filesystem::temp_directory_path() / "vellumia-bench-XXXXXX";
    if (!mkdtemp(home.data()))
        return 2;
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    const int result = platform::PlatformRun(argc, argv, [](platform::HMODULE, const char*, int) {
        if (!startWithBook(home))
            return 1;
        platform::TestAnswer([](const platform::TestQuestion& question) -> int {
            std::printf("script error %u %s\n", environment.sysErrorNumber, question.text.c_str());
            std::fflush(stdout);
            std::_Exit(1);
        });
        std::printf("%-16s %9s %9s         %9s\n", "milliseconds", "here", "Lua", "Tcl");
        for (const Program& program : programs)
            if (std::string_view(program.name).find(wanted) != std::string_view::npos)
                compare(program, rounds);
        const std::string lua =
            "local text = [==[" + std::string(sourceLua) + "]==]\nlocal copies = " + std::to_string(copies) + R"(
local all = {}
for copy = 1, copies do
    all[copy] = text:gsub("countLong", "%0" .. copy):gsub("refresh", "%0" .. copy)
end
all = table.concat(all)
local function program()
    assert(load(all))
    return select(2, all:gsub("\n", ""))
end
)";
        if (std::string_view("compiling").find(wanted) != std::string_view::npos)
            compare({"compiling", nullptr, lua.c_str(), nullptr}, rounds);
        StopVlkNet3Thread();
        return 0;
    });
    std::filesystem::remove_all(home);
    return result;
}
