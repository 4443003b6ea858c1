// A reader of its own on an empty book, for programs that make books or measure them.

#include "tools/driving/driving.h"

#include "launch/start/program.h"
#include "platform/process.h"
#include "platform/test.h"

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iostream>

namespace fs = std::filesystem;

namespace driving {

namespace {

std::string newBook;  // a drive path
std::function<void()> pendingWork;
std::function<void()> whileWaiting = [] {};

int writeEmptyBook(HMODULE program, const char*, int) { return !writeEmptyBooks(program, {newBook.c_str()}); }

int runReader(HMODULE program, const char*, int show)
{
    TestWhenIdle([] {
        if (!pendingWork)
            return whileWaiting();
        std::exchange(pendingWork, nullptr)();
        if (!pendingWork
            // The saved book's own script may not want to end.
            && !execute("sysSuspendMessages = true; save changes to this book; sysChangesDB = false;"
                        "script of this book = \"to handle exit; forward to system; end\"; send exit to this book")) {
            std::cerr << lastErrorText() << std::endl;
            _exit(EXIT_FAILURE);
        }
    });
    return RunStartProgram(readerProgram, program, ('"' + newBook + '"').c_str(), show);
}

// The store starts once in a process.
bool inOwnProcess(int (*work)(HMODULE, const char*, int), char** argv)
{
    const pid_t process = fork();
    if (process == 0)
        std::exit(PlatformRun(1, argv, work));
    int how = 0;
    return process > 0 && waitpid(process, &how, 0) > 0 && how == 0;
}

bool keep(const std::string& made, const std::string& path)
{
    std::error_code failure;
    if (fs::copy_file(made, path + ".new", fs::copy_options::overwrite_existing, failure))
        fs::rename(path + ".new", path, failure);
    if (failure)
        std::cerr << path << ": " << failure.message() << '\n';
    return !failure;
}

}

void whenIdleAgain(std::function<void()> work) { pendingWork = std::move(work); }

void whenWorkWaits(std::function<void()> function) { whileWaiting = std::move(function); }

bool runInNewBook(char** argv, const std::function<void()>& work, const char* keepAs, uint32_t codePage)
{
    std::string home = fs::temp_directory_path() / "vellumia-new-XXXXXX";
    if (!mkdtemp(home.data()))
        return false;
    fs::create_directories(home + "/config/Vellumia");
    std::ofstream(home + "/config/Vellumia/platform.ini") << "[Text]\nCodePage=" << codePage << '\n';
    newBook = "C:" + home + "/new.vlk";
    pendingWork = work;
    for (const auto& [name, value] : {std::pair{"VELLUMIA_HOME", home.c_str()},
                                      {"XDG_RUNTIME_DIR", home.c_str()},
                                      {"QT_QPA_PLATFORM", "offscreen"},
                                      {"QT_ENABLE_HIGHDPI_SCALING", "0"},
                                      {"QT_FONT_DPI", "96"}})
        setenv(name, value, 1);
    const bool isDone = inOwnProcess(writeEmptyBook, argv) && inOwnProcess(runReader, argv)
        && (!keepAs || keep(home + "/new.vlk", keepAs));
    std::error_code ignored;
    fs::remove_all(home, ignored);
    return isDone;
}

}
