// How fast scripts compile and run in the real reader, beside the same programs in Lua and Tcl.
//
// One line for each program: milliseconds here, in Lua and in Tcl, and how many times
// as fast the better one to compare with is. The others are processes that measure
// their own loop. All take turns and count only their own processor time, so that a
// busy machine changes little; shown is the median.
//
//     bench-scripts [part of a name] [rounds]

#include "bench/source.h"
#include "compiler/compiler.h"
#include "platform/memory.h"
#include "platform/test.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"
#include "tools/driving/driving.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

using namespace compiler;
using namespace runtime;

namespace {

// A file below bench/scripts/, by its sections: "== here", "== lua" and "== tcl" define the function
// `program`; "== page" are statements that prepare the page. The section "here" is the book's script.
struct Program {
    std::string name;
    std::map<std::string, std::string> sections;
};

std::vector<Program> readPrograms()
{
    std::vector<Program> programs;
    for (const auto& file : std::filesystem::recursive_directory_iterator(SCRIPTS_FOLDER)) {
        if (file.is_directory())
            continue;
        Program& program = programs.emplace_back(file.path().stem());
        std::ifstream in(file.path());
        for (std::string line, section; std::getline(in, line);) {
            if (line.starts_with("== "))
                section = line.substr(3);
            else
                program.sections[section] += line + '\n';
        }
    }
    std::ranges::sort(programs, {}, &Program::name);
    return programs;
}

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
    // As between two clicks: else the results of all earlier runs stay in the heap.
    CollectRuntimeGarbage();
    if (!CompileAndSetScript(environment.currentBook, text)) {
        ReportPendingScriptError();
        return {};
    }
    const auto send = [] { return sendScriptMessageByName(environment.currentBook, "program", {}, MessageGet); };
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

// Answers how many times as fast as Lua it is.
double compare(Program program, int rounds)
{
    static const bool hasLua = isInstalled("lua5.4"), hasTcl = isInstalled("tclsh");
    auto& texts = program.sections;
    if (texts.contains("page"))
        driving::execute(texts["page"]);
    std::vector<double> here, lua, tcl;
    for (int round = 0; round < rounds; round++) {
        const Figure ours = texts.contains("here") ? runHere(texts["here"].c_str()) : compileHere();
        here.push_back(ours.milliseconds);
        const auto add = [&](std::vector<double>& figures, const char* name, const std::string& text) {
            const Figure other = runOther(name, text);
            figures.push_back(other.milliseconds);
            if (other.result != ours.result)
                std::printf("%s: %s here, %s in %s\n", program.name.c_str(), ours.result.c_str(), other.result.c_str(),
                            name);
        };
        if (hasLua)
            add(lua, "lua5.4", texts["lua"] + luaLoop);
        if (hasTcl && texts.contains("tcl"))
            add(tcl, "tclsh", texts["tcl"] + tclLoop);
    }
    std::printf("%-18s %9.4f", program.name.c_str(), median(here));
    for (const auto& other : {lua, tcl})
        if (!other.empty())
            std::printf(" %9.4f (%5.2f)", median(other), median(other) / median(here));
    std::printf("\n");
    std::fflush(stdout);
    return lua.empty() ? 0 : median(lua) / median(here);
}

Program compiling()
{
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
    return {"compiling", {{"lua", lua}}};
}

void compareAll(const std::string& wanted, int rounds)
{
    platform::TestAnswer([](const platform::TestQuestion& question) -> int {
        std::printf("script error %u %s\n", environment.sysErrorNumber, question.text.c_str());
        std::fflush(stdout);
        std::_Exit(1);
    });
    std::printf("%-18s %9s %9s         %9s\n", "milliseconds", "here", "Lua", "Tcl");
    double logarithms = 0;
    int count = 0;
    for (const Program& program : readPrograms()) {
        if (program.name.find(wanted) == std::string::npos)
            continue;
        logarithms += std::log(compare(program, rounds));
        count++;
    }
    if (count > 1)
        std::printf("%-38s (%5.2f)\n", "geometric mean", std::exp(logarithms / count));
    if (compiling().name.find(wanted) != std::string::npos)
        compare(compiling(), rounds);
}

}

int main(int argc, char** argv)
{
    const std::string wanted = argc > 1 ? argv[1] : "";
    const int rounds = argc > 2 ? std::max(std::atoi(argv[2]), 1) : 3;
    return driving::runInNewBook(argv, [&] { compareAll(wanted, rounds); }) ? EXIT_SUCCESS : EXIT_FAILURE;
}
