// monkey [--seed N] [--events N] [--author] [--keep] BOOK: lets the monkey loose on a copy of the book and of the files
// beside it. Answers 0 when it finds no fault. Its home stays after a fault, and with --keep.

#include "tests/monkey/monkey.h"
#include "tools/sanitizers.h"
#include "tools/surroundings.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <iostream>
#include <set>
#include <span>

namespace monkey {
namespace {

namespace fs = std::filesystem;

// Furnishes a temporary home with copies of the books, then runs sittings there, each in a forked
// process, until the events are used up or something fails. The trace file in the home links them:
// after each sitting it is read again to learn where the next one starts, and at the end it yields
// the summary. After each good sitting a separate program checks the books. The exit code is 0
// without a fault, 1 with one, 2 when the run can't start, and 77 when the kernel can't fence it
// in.
constexpr int skipped = 77;  // as CTest is told

struct Options {
    uint32_t seed = 1;
    int events = 1000;
    bool isAuthor = false, keep = false;
    fs::path book;
};

// A last "--seed" without a number is taken for a file name, and unless such a file exists the
// usage is shown. Of several books the last counts. Seeds wrap at 32 bits: 4294967297 is 1. The
// path is made absolute because furnish lists its parent folder, which would be empty for a bare
// name.
std::optional<Options> optionsOf(std::span<char*> arguments)
{
    Options options;
    for (size_t at = 0; at < arguments.size(); at++) {
        const std::string_view argument = arguments[at];
        if (argument == "--seed" && at + 1 < arguments.size())
            options.seed = uint32_t(std::atoll(arguments[++at]));
        else if (argument == "--events" && at + 1 < arguments.size())
            options.events = std::atoi(arguments[++at]);
        else if (argument == "--author")
            options.isAuthor = true;
        else if (argument == "--keep")
            options.keep = true;
        else if (fs::is_regular_file(argument))
            options.book = fs::absolute(argument);
        else
            return std::nullopt;
    }
    return options.book.empty() ? std::nullopt : std::optional(options);
}

// With a program in front or without. Scripts write other files as well.
bool isBook(const fs::path& file)
{
    // Bytes that a shorter file lacks stay zero, so it can't match the four-byte signature.
    std::string begin(4, 0);
    std::ifstream(file, std::ios::binary).read(begin.data(), std::streamsize(begin.size()));
    return begin.starts_with("MZ") || begin == "\x03JBO";
}

void furnish(const fs::path& home, const fs::path& book)
{
    const fs::path books = home / booksFolder;
    fs::create_directories(books);
    fs::copy_file(book, books / bookName);
    for (const fs::path& file : fs::directory_iterator(book.parent_path())) {
        if (!fs::is_regular_file(file) || fs::equivalent(file, book))
            continue;
        fs::copy_file(file, books / file.filename());
        fs::permissions(books / file.filename(), fs::perms::owner_read);  // else a book is saved over it
    }
    fs::create_directories(home / "config/Vellumia");
    std::ofstream(home / "config/Vellumia/platform.ini") << "[Drives]\nD=" << books.string() << '\n';

    // Set in this process, so that each forked sitting and check inherits them.
    for (const char* name : {"HOME", "VELLUMIA_HOME", "XDG_RUNTIME_DIR", "XDG_CACHE_HOME", "XDG_DATA_HOME", "TMPDIR"})
        setenv(name, home.c_str(), 1);
    useTestSurroundings();
}

// The work answers the exit code.
bool succeedsInOwnProcess(const std::function<int()>& work)
{
    // Text still in the buffer would be copied by the fork and printed twice.
    std::cout.flush();
    const pid_t process = fork();
    if (process == 0)
        std::exit(work());
    int how = 0;
    if (process < 0 || waitpid(process, &how, 0) < 0)
        return false;
    if (WIFSIGNALED(how))
        std::cout << (WTERMSIG(how) == SIGALRM ? "it hangs" : strsignal(WTERMSIG(how))) << '\n';
    // The raw status is 0 only for a normal exit with code 0; exit code 1 gives 256, and a signal
    // isn't 0 either.
    return how == 0;
}

// Those saved under other names go afterwards.
bool booksAreSound(const fs::path& home)
{
    const fs::path bookinfo = programFolder() / "bookinfo";
    // The set takes the whole listing before any file is removed, and sorts it, so that the order
    // is the same in each run.
    for (const fs::path& file : std::set<fs::path>(fs::directory_iterator(home / booksFolder), {})) {
        if (!isBook(file))
            continue;
        const auto check = [&] {
            const bool quiet = std::freopen((home / "bookinfo").c_str(), "w", stdout);
            // execl returns only when it fails, and its -1 then becomes a failing exit code: a
            // bookinfo that can't be started counts as a refusal.
            return quiet ? execl(bookinfo.c_str(), bookinfo.c_str(), "--check", file.c_str(), nullptr) : 1;
        };
        if (!succeedsInOwnProcess(check)) {
            std::cout << "bookinfo refuses " << file << '\n';
            return false;
        }
        if (file.filename() != bookName)
            fs::remove(file);
    }
    return true;
}

struct Trace {
    explicit Trace(const fs::path& file)
    {
        std::ifstream in(file);
        for (std::string line; std::getline(in, line);) {
            // The factor makes the order of lines count, so equal digests suggest equal runs.
            digest = digest * 31 + uint32_t(std::hash<std::string>()(line));
            // "+ pages: id 7" has its colon at 7, which gives the kind "pages" and the name "id
            // 7". Only the first ": " divides, so a name may contain more of them.
            if (const size_t colon = line.find(": "); line.starts_with("+ "))
                met[line.substr(2, colon - 2)].insert(line.substr(colon + 2));
            else
                events = std::atoi(line.c_str());
            lines.push_back(line);
        }
    }

    std::vector<std::string> lines;
    std::map<std::string, std::set<std::string>> met;  // by kind
    int events = 0;
    uint32_t digest = 0;
};

bool run(const Options& options, const fs::path& home, char** argv)
{
    constexpr size_t linesShown = 25;
    furnish(home, options.book);
    bool sound = true;
    int sittings = 0;
    // If a sitting of 1000 events ends after 340, the next one starts at 341.
    for (int done = 0; sound && done < options.events; done = Trace(home / traceFile).events, sittings++) {
        // remove answers whether the mark was there, so this clears it and renews the book in one
        // step.
        if (fs::remove(home / spoiltFile))
            fs::copy_file(options.book, home / booksFolder / bookName, fs::copy_options::overwrite_existing);
        const Sitting sitting{home, options.seed, done + 1, options.events, options.isAuthor};
        // After a failed sitting the books are neither checked nor removed.
        sound = succeedsInOwnProcess([&] { return sit(sitting, argv); }) && booksAreSound(home);
    }

    const Trace trace(home / traceFile);
    // The min is needed because last must not ask for more lines than there are.
    if (!sound)
        for (const std::string& line : std::span(trace.lines).last(std::min(trace.lines.size(), linesShown)))
            std::cout << "    " << line << '\n';
    std::cout << "seed " << options.seed << (sound ? ": no fault in " : ": a FAULT after ") << trace.events
              << " events, " << sittings << " sittings";
    for (const auto& [kind, names] : trace.met)
        std::cout << ", " << names.size() << ' ' << kind;
    std::cout << "; trace " << std::hex << trace.digest << '\n';
    return sound;
}

}

}

int main(int argc, char** argv)
{
    using namespace monkey;
    const std::optional<Options> options = optionsOf({argv + 1, size_t(argc - 1)});
    if (!options) {
        std::cerr << "usage: monkey [--seed N] [--events N] [--author] [--keep] BOOK\n";
        return 2;
    }
    if (!canFenceIn()) {
        std::cout << "This kernel has no Landlock, and without it the monkey can't be kept in its home.\n";
        return skipped;
    }
    // mkdtemp writes the final name over the X's, so the string itself becomes the path.
    std::string home = fs::temp_directory_path() / "vellumia-monkey-XXXXXX";
    if (!mkdtemp(home.data()))
        return 2;
    const bool sound = run(*options, home, argv);
    if (sound && !options->keep)
        fs::remove_all(home);
    else
        std::cout << "trace, books and pictures are in " << home << '\n';
    return sound ? 0 : 1;
}
