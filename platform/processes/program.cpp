// Programs: started, and watched by their numbers.

#include "platform/inner/program.h"

#include "platform/codepage.h"
#include "platform/file.h"
#include "platform/inner/ending.h"
#include "platform/inner/handle.h"
#include "platform/inner/path.h"
#include "platform/inner/process.h"
#include "platform/inner/startbyuser.h"
#include "platform/inner/wait.h"
#include "platform/inner/wide.h"
#include "platform/process.h"
#include "platform/separators.h"

#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <elf.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <thread>

namespace platform {
namespace {

// Finds programs, or the applications for documents and URLs, starts them, and lets others wait
// for their end. The calls that start something end in startProgram, which spawns the child and
// gives it to watch; there a thread reaps it and tells its exit code to a shared Ending. Handles
// refer to a Process: with an Ending for children of this process, otherwise with a number and
// start time that are looked up in /proc. Failures leave their reason in the last error, which
// startError turns into an answer below 33.
constexpr uint32_t startDone = 33;  // the smallest answer that isn't an error

// How soon the kernel ends this process when memory runs out, from -1000 to 1000.
class RankWithoutMemory {
public:
    // Adds 500 to the usual rank, up to the limit: 0 becomes 500, 700 becomes 1000. To be called
    // once, since a second call would take the raised rank for the usual one. Until then both are
    // 0, and lower and raiseAgain do nothing.
    void raise()
    {
        std::ifstream(path) >> usual_;
        raised_ = std::min(usual_ + 500, 1000);
        set(raised_);
    }
    // Around a start: the rank passes on.
    void lower() const
    {
        if (raised_ != usual_)
            set(usual_);
    }
    void raiseAgain() const
    {
        if (raised_ != usual_)
            set(raised_);
    }

private:
    static constexpr char path[] = "/proc/self/oom_score_adj";
    static void set(int rank) { std::ofstream(path) << rank; }

    int usual_ = 0, raised_ = 0;
} rankWithoutMemory;

// The kernel gives numbers out again, so a process that isn't a child is known by its number
// together with its start time.
struct Process {
    int64_t number, started;         // started counts without ending
    std::shared_ptr<Ending> ending;  // only of those that this process started
};

Table<Process, Kind::Process>& processes()
{
    static Table<Process, Kind::Process> table;
    return table;
}

// Programs started from here, until somebody has looked at them or they are
// gone: a thread of its own waits for each, since the kernel keeps them until then.
struct Children {
    std::mutex lock;
    std::map<int64_t, std::shared_ptr<Ending>> endings;
};

Children& children()
{
    static Children* const all = new Children;  // threads look at it until the very end
    return *all;
}

std::shared_ptr<Ending> watch(pid_t child)
{
    const auto ending = std::make_shared<Ending>();
    {
        std::lock_guard hold(children().lock);
        // Entered before the thread starts, so that the thread finds the entry even if the child
        // ends at once.
        children().endings[child] = ending;
    }
    std::thread([child, ending] {
        int state = 0;
        while (waitpid(child, &state, 0) < 0 && errno == EINTR) {}
        {
            std::lock_guard hold(children().lock);
            const auto place = children().endings.find(child);
            // Once waitpid has returned, the kernel may give the number to a new child, whose
            // entry then stands here and must stay.
            if (place != children().endings.end() && place->second == ending)
                children().endings.erase(place);
        }
        // An exit code stays as it is, 0 to 255; a signal gets the top bit, so that signal 9 gives
        // 0x80000009.
        ending->tell(WIFEXITED(state) ? uint32_t(WEXITSTATUS(state)) : 0x80000000u | uint32_t(WTERMSIG(state)));
    }).detach();
    return ending;
}

std::shared_ptr<Ending> endingOf(int64_t child)
{
    std::lock_guard hold(children().lock);
    const auto place = children().endings.find(child);
    return place == children().endings.end() ? nullptr : place->second;
}

// The slash keeps out neighbours whose names merely begin alike: /opt/app2/x isn't in /opt/app.
bool isOwnProgram(const std::string& native) { return native.starts_with(FolderPath(Folder::Program) + "/"); }

std::vector<std::string> argumentsFor(const std::string& program, std::string_view line)
{
    const bool own = isOwnProgram(program);
    std::vector<std::string> arguments = splitCommandLine(line, own ? For::OwnProgram : For::Others);
    for (std::string& argument : arguments)
        argument = own ? ForAnyCodePage(argument) : argumentForOthers(argument);
    return arguments;
}

// The mark alone doesn't tell: disks without rights give it to every file.
bool isProgram(const std::string& native)
{
    std::error_code failed;  // a pipe would wait for somebody who writes
    if (!std::filesystem::is_regular_file(native, failed) || access(native.c_str(), X_OK) != 0)
        return false;
    char start[SELFMAG] = {};
    std::ifstream file(native);
    const bool isSecret = !file;  // may be run, not read
    // A shorter file leaves zeros in the rest of start, so the comparisons still have four bytes
    // to look at.
    file.read(start, SELFMAG);
    return isSecret || std::string_view(start, 2) == "#!" || std::memcmp(start, ELFMAG, SELFMAG) == 0;
}

// The application that the user has chosen for a document or a URL, and its arguments. None: error 2, 3 or 31.
std::vector<std::string> openerOf(std::string_view file, std::string_view folder)
{
    // One letter before the colon is a drive.
    const size_t colon = file.find(':');
    const bool isUrl = colon != file.npos && colon > 1 && file.find_first_of("\\/ ") > colon;
    std::string target = Utf8(file);
    if (!isUrl) {
        const std::string found = SearchPath(folder.empty() ? nullptr : std::string(folder).c_str(), file);
        if (found.empty())
            return {};
        target = NativePath(found);
    }
    std::vector<std::string> application = applicationFor(target);
    if (application.empty())
        SetLastError(SE_ERR_NOASSOC);
    return application;
}

// The program's name at the beginning of a line; the rest is taken off.
std::string takeFirst(std::string_view& line)
{
    while (line.starts_with(' ') || line.starts_with('\t'))
        line.remove_prefix(1);
    const bool quoted = line.starts_with('"');
    // For "a b" c with its quotes, end is 4: the name is a b, and what stays of the line is the
    // blank and c. Without a closing quote end is the size of the line, and the name takes all the
    // rest.
    const size_t end = std::min(quoted ? line.find('"', 1) : line.find_first_of(" \t"), line.size());
    const std::string first(line.substr(quoted, end - quoted));
    line.remove_prefix(std::min(end + quoted, line.size()));
    return first;
}

StartedProgram startLine(std::string_view line, std::string_view folder, uint32_t show)
{
    // The folder isn't searched for the program; it only becomes the directory in which the
    // program starts.
    const std::string program = findProgram(takeFirst(line), {});
    return program.empty() ? StartedProgram() : startProgram(program, argumentsFor(program, line), folder, show);
}

// What the kernel tells of a process, from its state on. Its name comes before that, in brackets, and may hold
// anything.
std::istringstream stateOf(int64_t process)
{
    std::ifstream file("/proc/" + std::to_string(process) + "/stat");
    std::string line;
    std::getline(file, line);
    // From "42 (a) b) S 1" the last bracket leaves " S 1". For a process that is gone the line is
    // empty, rfind gives npos, npos + 1 is 0, and the stream is empty too.
    return std::istringstream(line.substr(line.rfind(')') + 1));
}

// What WinExec and ShellExecute answer.
uint32_t startError()
{
    const uint32_t error = GetLastError();
    // Callers take 33 and more for success, so a greater error, such as 50, must not get through
    // and becomes "file not found".
    return error > 0 && error < startDone ? error : uint32_t(ERROR_FILE_NOT_FOUND);
}

}

// A path may name a file that they are to make.
std::string argumentForOthers(const std::string& argument)
{
    // "C:\new\a.txt" is translated if its folder exists, whether or not the file does. Everything
    // else, such as "/c" or "D:", goes on as text in UTF-8.
    const bool isPath = argument.size() > 2 && argument[1] == ':' && (argument[2] == '\\' || argument[2] == '/')
        && GetFileAttributes(WithoutFileName(argument)) != INVALID_FILE_ATTRIBUTES;
    const std::string native = isPath ? NativePath(argument) : "";
    return native.empty() ? Utf8(argument) : native;
}

int64_t startOfProcess(int64_t process)
{
    std::istringstream fields = stateOf(process);
    std::string state, field;
    fields >> state;
    constexpr int startField = 22;
    // The state was field 3, so the loop starts at 4 and leaves field 22, the start time, in
    // field. A process that is gone gives an empty field and so 0, like a zombie, which has ended
    // but keeps its number.
    for (int i = 4; i <= startField; i++)
        fields >> field;
    return state == "Z" || state == "X" ? 0 : std::atoll(field.c_str());
}

bool isProcessStopped(int64_t process) { return (stateOf(process) >> std::ws).get() == 'T'; }

std::string findProgram(std::string_view name, std::string_view folder)
{
    const std::string places = std::string(folder) + ";" + ProgramFolders();
    // The name as given is looked for in all the places before ".EXE" is tried: a "tool" in a
    // later folder wins over a "tool.EXE" in the first. A find that isn't a program leads on to
    // the next ending.
    for (const char* ending : {"", ".EXE"}) {
        const std::string found = SearchPath(places.c_str(), std::string(name) + ending);
        if (const std::string native = found.empty() ? "" : NativePath(found); isProgram(native))
            return native;
    }
    SetLastError(ERROR_FILE_NOT_FOUND);
    return {};
}

StartedProgram startProgram(const std::string& program, const std::vector<std::string>& arguments,
                            std::string_view folder, uint32_t show, const ForNextProgram& further)
{
    // These vectors hold bare pointers, so the strings behind them must live unchanged until
    // posix_spawn has returned.
    std::vector<char*> argv{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments)
        argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);

    // The program's layer hands the state to its entry.
    const std::string shown = "VELLUMIA_SHOW=" + std::to_string(show);
    // Others might hand it on to what is started from them much later.
    const std::string start = isOwnProgram(program) ? startForProgram() : "";
    std::vector<char*> variables{const_cast<char*>(shown.c_str())};
    if (!start.empty())
        variables.push_back(const_cast<char*>(start.c_str()));
    if (!further.variable.empty())
        variables.push_back(const_cast<char*>(further.variable.c_str()));
    // An inherited show state is left out, or the child would have two of them.
    for (char** variable = environ; *variable; variable++)
        if (!std::string_view(*variable).starts_with("VELLUMIA_SHOW="))
            variables.push_back(*variable);
    variables.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    const std::string native = folder.empty() ? "" : NativePath(folder);
    if (!native.empty())
        posix_spawn_file_actions_addchdir_np(&actions, native.c_str());
    // Duplicating a descriptor onto itself takes its close-on-exec mark away in the child alone;
    // here it keeps the mark.
    if (further.file >= 0)
        posix_spawn_file_actions_adddup2(&actions, further.file, further.file);  // so that it stays open there
    pid_t child = 0;
    // The child inherits the rank of the moment, so it is lowered before the spawn and raised
    // again afterwards, also when the start has failed.
    rankWithoutMemory.lower();
    // A folder was asked for but has no native path: the start fails rather than run the program
    // in the current directory.
    const int failed = !folder.empty() && native.empty()
        ? ENOENT
        : posix_spawn(&child, program.c_str(), &actions, nullptr, argv.data(), variables.data());
    rankWithoutMemory.raiseAgain();
    posix_spawn_file_actions_destroy(&actions);
    if (failed) {
        SetLastError(failed == ENOEXEC ? uint32_t(ERROR_FILE_NOT_FOUND) : ErrorOf(failed));
        return {};
    }
    return {uint32_t(child), watch(child)};
}

uint32_t WinExec(std::string_view commandLine, uint32_t show)
{
    return startLine(commandLine, {}, show) ? startDone : startError();
}

HANDLE CreateProcess(std::string_view commandLine, std::string_view folder, uint32_t show, uint32_t* processId)
{
    const StartedProgram started = startLine(commandLine, folder, show);
    if (!started)
        return 0;
    if (processId)
        *processId = started.number;
    // No start time is needed, as the Ending alone answers for a child.
    return processes().add(std::make_shared<Process>(started.number, 0, started.ending));
}

uint32_t ShellExecute(HWND, const char* verb, std::string_view file, std::string_view parameters,
                      std::string_view folder, uint32_t show)
{
    // No verb, an empty one and "open" mean the same; others are refused before anything is
    // searched.
    if (verb && *verb && std::string_view(verb) != "open") {
        SetLastError(SE_ERR_NOASSOC);
        return SE_ERR_NOASSOC;
    }
    if (const std::string program = findProgram(file, folder); !program.empty())
        return startProgram(program, argumentsFor(program, parameters), folder, show) ? startDone : startError();

    const std::vector<std::string> application = openerOf(file, folder);
    if (application.empty())
        return startError();
    std::vector<std::string> arguments(application.begin() + 1, application.end());
    // The application's own arguments come first, then those of the caller, split by the rules
    // that hold for that application.
    std::ranges::move(argumentsFor(application[0], parameters), std::back_inserter(arguments));
    return startProgram(application[0], arguments, folder, show) ? startDone : startError();
}

std::string FindExecutable(std::string_view file, std::string_view folder)
{
    if (const std::string program = findProgram(file, folder); !program.empty())
        return DrivePath(program);
    const std::vector<std::string> application = openerOf(file, folder);
    return application.empty() ? "" : DrivePath(application[0]);
}

HANDLE OpenProcess(uint32_t processId)
{
    // Asked for before the start time: if a child ends in between, its Ending is already held here
    // and still tells the exit code.
    const auto ending = endingOf(processId);
    const int64_t started = startOfProcess(processId);
    if (!ending && started == 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    return processes().add(std::make_shared<Process>(processId, started, ending));
}

bool GetExitCodeProcess(HANDLE handle, uint32_t* code)
{
    const auto process = processes().get(handle);
    if (!process) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    // Exit codes of children end at 255 or have the top bit, so none looks like STILL_ACTIVE, 259.
    // The kernel tells the code of other processes to their parent, not to us: once gone, they
    // count as 0.
    if (process->ending)
        *code = process->ending->code().value_or(STILL_ACTIVE);
    else
        *code = isProcessAlive(process->number, process->started) ? STILL_ACTIVE : 0;
    return true;
}

std::optional<uint32_t> waitForProcess(HANDLE handle, uint32_t milliseconds)
{
    const auto process = processes().get(handle);
    if (!process)
        return std::nullopt;
    if (process->ending)
        return process->ending->wait(milliseconds);
    // First the descriptor, then the check: the descriptor stays with one process, so if the
    // number still belongs to the right one afterwards, a later reuse of it can't mislead the
    // wait.
    const int descriptor = int(syscall(SYS_pidfd_open, pid_t(process->number), 0));
    if (descriptor < 0 || !isProcessAlive(process->number, process->started)) {
        if (descriptor >= 0)
            close(descriptor);
        return WAIT_OBJECT_0;
    }
    pollfd ended = {descriptor, POLLIN, 0};
    // The descriptor becomes readable when the process ends. poll takes a signed int, so times
    // above INT32_MAX, INFINITE among them, become -1, a wait without limit.
    const int answer = poll(&ended, 1, milliseconds > INT32_MAX ? -1 : int(milliseconds));
    close(descriptor);
    return answer > 0 ? WAIT_OBJECT_0 : answer == 0 ? WAIT_TIMEOUT : WAIT_FAILED;
}

uint32_t GetCurrentProcessId() { return uint32_t(getpid()); }

void EndFirstWithoutMemory() { rankWithoutMemory.raise(); }

}
