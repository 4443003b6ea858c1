// scenarios [--only TEXT] [--jobs N] [--codepage N] [--desktop] FILE...: runs the cases of scenario files, several at
// a time; with --only those whose name holds the text; with --desktop each on a desktop of its own, in real windows.
// Answers 0 when there are some, and none fails.
//
// Every reader is a process of its own in the case's folder, with a home and a run-time
// folder that no other case shares. It is forked from this one, which has loaded the
// libraries but never starts them: under the sanitizers, loading costs more than most cases.

#include "tools/longloops.h"
#include "tools/sanitizers.h"
#include "tools/scenarios/desktop.h"
#include "tools/scenarios/driver.h"
#include "tools/surroundings.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <iostream>
#include <thread>

namespace scenarios {
namespace {

namespace fs = std::filesystem;

char** programArguments;
std::string codePage = "1252";
bool wantsDesktop = false;
// Destructors and the search for leaks run at the end of a process, and take a third of a short case's time.
bool endsWhole = false;

std::string contentsOf(const fs::path& file)
{
    std::ifstream in(file);
    return {std::istreambuf_iterator<char>(in), {}};
}

// Where one case lives: "books" is its current folder.
class Place {
public:
    explicit Place(fs::path folder) : folder_(std::move(folder))
    {
        fs::create_directories(books());
        fs::create_directories(folder_ / "home/config/Vellumia");
        fs::permissions(folder_ / "home", fs::perms::owner_all);
        // Letters of two colours, so that pixels are the same on every machine.
        std::ofstream(folder_ / "home/config/Vellumia/platform.ini")
            << "[Fonts]\nSmooth=0\n[Text]\nCodePage=" << codePage << '\n';
    }
    ~Place()
    {
        std::error_code ignored;
        fs::remove_all(folder_, ignored);
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    fs::path books() const { return folder_ / "books"; }
    int lineReached() const { return std::atoi(contentsOf(books() / progressFile).c_str()); }

    // Does the work in a new process. Nothing when that ends with 0; else what it printed, and how it ended.
    std::optional<std::string> failureOf(const std::function<int()>& work) const
    {
        const std::string home = folder_ / "home", log = folder_ / "log";
        const pid_t process = fork();
        if (process == 0) {
            // The trash lies in the last.
            for (const char* name : {"HOME", "VELLUMIA_HOME", "XDG_RUNTIME_DIR", "XDG_DATA_HOME"})
                setenv(name, home.c_str(), 1);
            const int output = open(log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
            if (dup2(output, STDOUT_FILENO) < 0 || dup2(output, STDERR_FILENO) < 0 || chdir(books().c_str()) != 0)
                _exit(127);
            const int code = work();
            if (endsWhole)
                std::exit(code);
            std::fflush(stdout);
            _exit(code);
        }
        int how = 0;
        if (process < 0 || waitpid(process, &how, 0) < 0)
            return "no process could be started\n";
        if (WIFSIGNALED(how))
            return contentsOf(log) + (isHang(WTERMSIG(how)) ? "it hangs" : strsignal(WTERMSIG(how))) + "\n";
        if (WEXITSTATUS(how) != 0)
            return contentsOf(log);
        return std::nullopt;
    }

private:
    fs::path folder_;
};

int runBookinfo(const std::string& book)
{
    const fs::path program = fs::read_symlink("/proc/self/exe").replace_filename("bookinfo");
    return execl(program.c_str(), program.c_str(), book.c_str(), nullptr);
}

std::optional<std::string> failureOf(const Case& c, const Place& place)
{
    for (const Run& run : c.runs) {
        if (&run != &c.runs.front() && run.book.find("://") == run.book.npos)
            if (const auto damage = place.failureOf([&] { return runBookinfo(run.book); }))
                return "bookinfo refuses " + run.book + ":\n" + *damage;
        for (std::optional<Run> part = run; part; part = takeNextRun(*part, place.books()))
            if (auto failure = place.failureOf([&] { return driveReader(*part, 1, programArguments); }))
                return failure;
    }
    return std::nullopt;
}

// Where a case wants the port of a server of its folder.
void putPort(Case& c, Desktop& desktop, const fs::path& folder)
{
    constexpr std::string_view wanted = "{http}";
    std::string port;
    const auto putInto = [&](std::string& text) {
        for (size_t at = 0; (at = text.find(wanted, at)) != text.npos;) {
            if (port.empty())
                port = desktop.serve(folder);
            text.replace(at, wanted.size(), port);
        }
    };
    for (Run& run : c.runs) {
        putInto(run.book);
        for (Step& step : run.steps) {
            putInto(step.rest);
            std::ranges::for_each(step.block, putInto);
        }
    }
}

bool passes(Case c, const Place& fixtures, const fs::path& folder)
{
    const Place place(folder);
    fs::copy(fixtures.books(), place.books());
    std::optional<Desktop> desktop;
    if (wantsDesktop)
        putPort(c, desktop.emplace(folder), place.books());
    const std::optional<std::string> failure = failureOf(c, place);
    if (failure)  // in one piece: other cases print too
        std::cout << c.file.string() + ':' + std::to_string(std::max(place.lineReached(), c.line)) + ": " + c.name
                + '\n' + *failure + '\n'
                  << std::flush;
    return !failure;
}

// How many have failed.
int runCases(const std::vector<Case>& cases, unsigned jobs, const fs::path& folder)
{
    const Place fixtures(folder / "fixtures");
    if (const auto failure = fixtures.failureOf([] { return makeFixtures(1, programArguments); })) {
        std::cout << "no empty book could be made:\n" << *failure;
        return int(cases.size());
    }
    // One case in ten ends whole, and others each day.
    const size_t share = std::min<size_t>(cases.size(), 10);
    int passed = 0;
    unsigned running = 0;
    const auto awaitOne = [&] {
        int how = 0;
        passed += wait(&how) > 0 && how == 0;
        running--;
    };
    for (size_t index = 0; index < cases.size(); index++) {
        if (running == jobs)
            awaitOne();
        const pid_t process = fork();
        if (process == 0) {
            endsWhole = std::getenv("VELLUMIA_STEPS") || index % share == daySeed() % share;
            _exit(passes(cases[index], fixtures, folder / std::to_string(index)) ? 0 : 1);
        }
        running += process > 0;
    }
    while (running > 0)
        awaitOne();
    return int(cases.size()) - passed;
}

int runFiles(std::span<char*> arguments)
{
    std::vector<Case> cases;
    std::string only;
    unsigned jobs = std::max(2u, std::thread::hardware_concurrency() / 2);
    int unreadable = 0;
    for (size_t at = 0; at < arguments.size(); at++) {
        const std::string_view argument = arguments[at];
        if (argument == "--only" && at + 1 < arguments.size()) {
            only = arguments[++at];
        } else if (argument == "--codepage" && at + 1 < arguments.size()) {
            codePage = arguments[++at];
        } else if (argument == "--jobs" && at + 1 < arguments.size()) {
            jobs = unsigned(std::max(1, std::atoi(arguments[++at])));
        } else if (argument == "--desktop") {
            wantsDesktop = true;
        } else if (fs::is_regular_file(argument)) {
            std::ranges::move(readCases(argument), std::back_inserter(cases));
        } else {
            std::cout << argument << ": there is no such file" << std::endl;
            unreadable++;
        }
    }
    std::erase_if(cases, [&](const Case& c) { return c.name.find(only) == c.name.npos; });

    setenv(startFolderVariable, fs::current_path().c_str(), 1);
    useTestSurroundings();
    std::string folder = fs::temp_directory_path() / "vellumia-cases-XXXXXX";
    const int failed = mkdtemp(folder.data()) ? runCases(cases, jobs, folder) : int(cases.size());
    rmdir(folder.c_str());
    std::cout << int(cases.size()) - failed << " passed, " << failed + unreadable << " failed\n";
    return failed + unreadable == 0 && !cases.empty() ? 0 : 1;
}

}

}

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::cerr << "usage: scenarios [--only TEXT] [--jobs N] [--codepage N] [--desktop] FILE...\n";
        return 2;
    }
    scenarios::programArguments = argv;
    return scenarios::runFiles({argv + 1, size_t(argc - 1)});
}
