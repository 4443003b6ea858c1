// scenarios [--only TEXT] [--jobs N] FILE...: runs the cases of scenario files, several at
// a time; with --only those whose name holds the text. Answers 0 when none fails.
//
// Every reader is a process of its own: this program once more, started with --drive in
// the case's folder, with a home and a run-time folder that no other case shares.

#include "tools/sanitizers.h"
#include "tools/scenarios/driver.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <iostream>
#include <mutex>
#include <thread>

namespace scenarios {

namespace {

namespace fs = std::filesystem;

const fs::path thisProgram = fs::read_symlink("/proc/self/exe");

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
        std::ofstream(folder_ / "home/config/Vellumia/platform.ini") << "[Fonts]\nSmooth=0\n";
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

    // Nothing when the program ends with 0; else what it printed, and how it ended.
    std::optional<std::string> failureOf(std::vector<std::string> command) const
    {
        const std::string home = folder_ / "home", log = folder_ / "log", current = books();
        command.insert(command.begin(), {"env", "VELLUMIA_HOME=" + home, "XDG_RUNTIME_DIR=" + home});
        std::vector<char*> arguments;
        for (std::string& argument : command)
            arguments.push_back(argument.data());
        arguments.push_back(nullptr);

        const pid_t process = fork();
        if (process == 0) {
            const int output = open(log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
            if (dup2(output, STDOUT_FILENO) >= 0 && dup2(output, STDERR_FILENO) >= 0 && chdir(current.c_str()) == 0)
                execv("/usr/bin/env", arguments.data());
            _exit(127);
        }
        int how = 0;
        if (process < 0 || waitpid(process, &how, 0) < 0)
            return "no process could be started\n";
        if (WIFSIGNALED(how))
            return contentsOf(log) + (WTERMSIG(how) == SIGALRM ? "it hangs" : strsignal(WTERMSIG(how))) + "\n";
        if (WEXITSTATUS(how) != 0)
            return contentsOf(log);
        return std::nullopt;
    }

private:
    fs::path folder_;
};

std::optional<std::string> failureOf(const Case& c, const Place& place)
{
    for (size_t run = 0; run < c.runs.size(); run++) {
        if (run > 0)
            if (const auto damage = place.failureOf({thisProgram.parent_path() / "bookinfo", c.runs[run].book}))
                return "bookinfo refuses " + c.runs[run].book + ":\n" + *damage;
        if (auto failure = place.failureOf(
                {thisProgram, "--drive", fs::absolute(c.file), std::to_string(c.line), std::to_string(run)}))
            return failure;
    }
    return std::nullopt;
}

// How many have failed.
int runCases(const std::vector<Case>& cases, unsigned jobs, const fs::path& folder)
{
    const Place fixtures(folder / "fixtures");
    if (const std::optional<std::string> failure = fixtures.failureOf({thisProgram, "--fixtures"})) {
        std::cout << "no empty book could be made:\n" << *failure;
        return int(cases.size());
    }
    std::atomic<size_t> next = 0;
    std::mutex printing;
    int failed = 0;
    const auto work = [&] {
        for (size_t index; (index = next++) < cases.size();) {
            const Case& c = cases[index];
            const Place place(folder / std::to_string(index));
            fs::copy(fixtures.books(), place.books());
            if (const std::optional<std::string> failure = failureOf(c, place)) {
                const std::lock_guard hold(printing);
                failed++;
                std::cout << c.file.string() << ':' << std::max(place.lineReached(), c.line) << ": " << c.name << '\n'
                          << *failure << std::endl;
            }
        }
    };
    std::vector<std::jthread> workers;
    for (unsigned job = 0; job < jobs; job++)
        workers.emplace_back(work);
    workers.clear();
    return failed;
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
        } else if (argument == "--jobs" && at + 1 < arguments.size()) {
            jobs = unsigned(std::max(1, std::atoi(arguments[++at])));
        } else if (fs::is_regular_file(argument)) {
            std::ranges::move(readCases(argument), std::back_inserter(cases));
        } else {
            std::cout << argument << ": there is no such file\n";
            unreadable++;
        }
    }
    std::erase_if(cases, [&](const Case& c) { return c.name.find(only) == c.name.npos; });

    setenv(startFolderVariable, fs::current_path().c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    setenv("QT_ENABLE_HIGHDPI_SCALING", "0", 1);
    setenv("QT_FONT_DPI", "96", 1);
    std::string folder = fs::temp_directory_path() / "vellumia-cases-XXXXXX";
    const int failed = mkdtemp(folder.data()) ? runCases(cases, jobs, folder) : int(cases.size());
    rmdir(folder.c_str());
    std::cout << int(cases.size()) - failed << " passed, " << failed + unreadable << " failed\n";
    return failed + unreadable == 0 ? 0 : 1;
}

}

}

int main(int argc, char** argv)
{
    using namespace scenarios;
    const std::string_view first = argc > 1 ? argv[1] : "";
    if (first == "--fixtures")
        return makeFixtures(1, argv);
    if (first == "--drive" && argc == 5) {
        for (const Case& c : readCases(argv[2]))
            if (c.line == std::atoi(argv[3]))
                return driveReader(c.runs.at(size_t(std::atoi(argv[4]))), 1, argv);
        return 2;
    }
    if (argc < 2) {
        std::cerr << "usage: scenarios [--only TEXT] [--jobs N] FILE...\n";
        return 2;
    }
    return runFiles({argv + 1, size_t(argc - 1)});
}
