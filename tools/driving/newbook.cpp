// A reader of its own on an empty book, for programs that make books or measure them.

#include "tools/driving/driving.h"

#include "base/store/files.h"
#include "common/guards.h"
#include "launch/start/program.h"
#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/process.h"
#include "platform/test.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <thread>

namespace fs = std::filesystem;

namespace driving {
namespace {

// Native paths.
std::string newBook;
std::string placeOfBook;  // to which it is brought, if it is kept
std::function<void()> pendingWork;
std::function<void()> whileWaiting = [] {};

int writeEmptyBook(HMODULE program, const char*, int)
{
    return !writeEmptyBooks(program, {DrivePath(newBook).c_str()});
}

// The book must find those beside its place from there.
void tellPlace()
{
    if (const auto book = askReference(CdbCreateBookRef, runtime::mainViewer().instance, DrivePath(newBook).c_str());
        book && !placeOfBook.empty())
        (void)ask(CdbWillLieAt, **book, DrivePath(placeOfBook).c_str());
}

int runReader(HMODULE program, const char*, int show)
{
    // One at the start has a reason that only the user can put right, like a full disk.
    TestAnswer([](const TestQuestion& question) -> std::optional<int> {
        std::cerr << toUtf8(question.text) << std::endl;
        _exit(EXIT_FAILURE);
    });
    TestWhenIdle([] {
        if (!pendingWork)
            return whileWaiting();
        std::exchange(pendingWork, nullptr)();
        if (pendingWork)
            return;
        tellPlace();
        if (!execute("sysSuspendMessages = true; save changes to this book")) {
            std::cerr << lastErrorText() << std::endl;
            _exit(EXIT_FAILURE);
        }
        endReader();
    });
    return runStartProgram(readerProgram, program, ('"' + DrivePath(newBook) + '"').c_str(), show);
}

// A script without end would go on for ever when an editor, or a time limit, has ended the program alone.
void endWithProgram(pid_t program)
{
    std::thread([program] {
        while (getppid() == program)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        std::error_code ignored;
        fs::remove_all(fs::path(newBook).parent_path(), ignored);
        _exit(EXIT_FAILURE);
    }).detach();
}

// The store starts once in a process, and so do the settings. The work gets the file as its command line.
bool inOwnProcess(int (*work)(HMODULE, const char*, int), char** argv, const std::string& file = "")
{
    const pid_t program = getpid();
    const pid_t process = fork();
    if (process == 0) {
        endWithProgram(program);
        char* arguments[] = {argv[0], const_cast<char*>(file.c_str()), nullptr};
        std::exit(PlatformRun(file.empty() ? 1 : 2, arguments, work));
    }
    int how = 0;
    return process > 0 && waitpid(process, &how, 0) > 0 && how == 0;
}

// A reader that may write into its book shares the file with nobody.
int openForReading(HMODULE, const char* quotedPath, int)
{
    std::string path = quotedPath;
    std::erase(path, '"');
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    return file == INVALID_HANDLE_VALUE && GetLastError() == ERROR_SHARING_VIOLATION;
}

void replace(const fs::path& book, const std::string& made, std::error_code& failure)
{
    std::string folder = book.string() + ".XXXXXX";
    if (!mkdtemp(folder.data())) {
        failure.assign(errno, std::generic_category());
        return;
    }
    const AtExit tidyUp([&] {
        std::error_code ignored;
        fs::remove_all(folder, ignored);
    });
    const std::string copy = folder + "/new.vlk";
    if (!fs::copy_file(made, copy, failure))
        return;
    if (const auto rights = platform::FileRights::of(book.string())) {
        const int file = open(copy.c_str(), O_RDWR | O_CLOEXEC);
        rights->passOnTo(file);
        close(file);
    }
    fs::rename(copy, book, failure);
}

// Who only reads the old book goes on with it. What somebody writes into it would be lost.
bool keep(const std::string& made, const char* wanted, char** argv)
{
    std::error_code failure;
    const fs::path book = fs::weakly_canonical(wanted, failure);  // a link stays
    if (!failure && !inOwnProcess(openForReading, argv, book)) {
        std::cerr << wanted << ": A reader that may write into this book has it open. Close it there first.\n";
        return false;
    }
    if (!failure)
        replace(book, made, failure);
    if (failure)
        std::cerr << wanted << ": " << failure.message() << '\n';
    return !failure;
}

}

void whenIdleAgain(std::function<void()> work) { pendingWork = std::move(work); }

void whenWorkWaits(std::function<void()> function) { whileWaiting = std::move(function); }

bool runInNewBook(char** argv, const std::function<void()>& work, const char* keepAs, uint32_t codePage)
{
    std::signal(SIGCHLD, SIG_DFL);  // as PlatformRun has it
    // It may have gone since it was set.
    const char* const folder = std::getenv("TMPDIR");
    std::string home = std::string(folder ? folder : "/tmp") + "/vellumia-new-XXXXXX";
    const auto refuse = [&home] {
        std::cerr << home << ": No book can be written there. Is the disk full?\n";
        return false;
    };
    if (!mkdtemp(home.data()))
        return refuse();
    fs::create_directories(home + "/config/Vellumia");
    std::ofstream(home + "/config/Vellumia/platform.ini") << "[Text]\nCodePage=" << codePage << '\n';
    newBook = home + "/new.vlk";
    if (keepAs)
        placeOfBook = fs::absolute(keepAs);
    pendingWork = work;
    for (const auto& [name, value] : {std::pair{"VELLUMIA_HOME", home.c_str()},
                                      {"XDG_RUNTIME_DIR", home.c_str()},
                                      {"QT_QPA_PLATFORM", "offscreen"},
                                      {"QT_ENABLE_HIGHDPI_SCALING", "0"},
                                      {"QT_FONT_DPI", "96"}})
        setenv(name, value, 1);
    const bool isDone = (inOwnProcess(writeEmptyBook, argv) || refuse()) && inOwnProcess(runReader, argv)
        && (!keepAs || keep(home + "/new.vlk", keepAs, argv));
    std::error_code ignored;
    fs::remove_all(home, ignored);
    return isDone;
}

}
