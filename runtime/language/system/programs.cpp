// Starting other programs. The line is never cut and never meets a shell.

#include "runtime/language/programs.h"

#include "base/model/answer.h"
#include "base/objfile/objfile.h"
#include "pcode/routinecalls.h"
#include "platform/companionfile.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/window.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "util/paths.h"

#include <algorithm>

namespace runtime {
namespace {

// What ShellExecute answers.
constexpr uint32_t lacksMemory = 8, lastFailure = 32;

// Only spaces are skipped, not tabs. For a text of nothing but spaces the search answers npos,
// which min turns into the length, so the result is empty.
std::string_view withoutLeadingBlanks(std::string_view text)
{
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// The file stands here without its quotes. The parameters keep theirs, for the started program to
// read.
struct CommandLine {
    std::string file, parameters;
};

// Splits at the closing quote if the line starts with one, else at the first space. From "C:\my
// files\a.exe" /p 1, with the quotes, come C:\my files\a.exe and /p 1. The caller must have
// removed leading spaces, or the file would be empty.
CommandLine split(std::string_view line)
{
    const bool isQuoted = line.starts_with('"');
    line.remove_prefix(isQuoted);
    // Without a closing quote or a space, the whole rest is the file. The second min below then
    // keeps substr from starting past the end, where it would throw.
    const size_t end = std::min(line.find(isQuoted ? '"' : ' '), line.size());
    return {std::string(line.substr(0, end)),
            std::string(withoutLeadingBlanks(line.substr(std::min(end + 1, line.size()))))};
}

// Gives the name the default extension and looks for it along the search path. When nothing is
// found, the completed name comes back, so that later checks and messages have a name to work
// with.
std::string completed(std::string_view file)
{
    PathParts parts = SplitPath(file);
    // A folder of just "C:" means the current folder of that drive. Adding ".\" keeps this
    // meaning: C:tool becomes C:.\tool.
    if (parts.folder.ends_with(':'))
        parts.folder += ".\\";
    const std::string name = parts.folder + ChangeFileExtension(parts.name, runtimeText(RuntimeText::DefaultExtension));
    char found[MAX_PATH];
    const uint32_t length = BRIS_SearchPath(nullptr, name.c_str(), found, sizeof found, true);
    // A length of 0 means not found; one that reaches the size of the buffer means the path didn't
    // fit.
    return length && length < sizeof found ? found : name;
}

// Judges by the ending alone, in either case of letters. Whether the file exists is asked
// separately in CheckRunnableName.
bool isProgram(const std::string& file)
{
    const std::string name = AsciiLower(file);
    return std::ranges::any_of(std::array{".exe", ".com", ".pif", ".bat"},
                               [&](const char* end) { return name.ends_with(end); });
}

// Also one that was saved as a program.
bool isBook(const std::string& file) { return isFileThere(file) && ask(ObjBookVersion, file.c_str()); }

std::string readerProgram() { return SplitPath(GetModuleFileName(state.module)).folder + "VLSHELLR.EXE"; }

// Documents are named with their ending: without one, only a program is meant.
bool opensSomething(const std::string& file)
{
    const std::string program = FindExecutable(file), name = SplitPath(file).name;
    return !program.empty() && (name.find('.') != name.npos || lstrcmpi(SplitPath(program).name, name) == 0);
}

// A bare name means a program first: a stranger's book may have it, too. Without one it means a book beside that on
// show, but none in the current folder, where anybody may have left it.
bool isMeantBook(const std::string& file, const std::string& path)
{
    const std::string name = AsciiLower(file), onShow = bookPathOf(mainViewer().bookRef);
    // A folder or a book's ending settles that a book is meant, but the file must still prove to
    // be one. So "intro.vlk" skips the tests for a bare name, while "intro" must lie beside the
    // book on show, must not have been left by a stranger and must not open anything else.
    const bool saysSo = !SplitPath(file).folder.empty() || name.ends_with(".vlk") || name.ends_with(".sbk");
    const bool isBeside = lstrcmpi(SplitPath(GetFullPathName(path)).folder, SplitPath(onShow).folder) == 0;
    return isBook(path) && (saysSo || (isBeside && !IsLeftByStranger(path, onShow) && !opensSomething(file)));
}

// The answer is taken from the environment's severity, so an error that was already pending also
// makes it false.
bool CheckRunnableName(const std::string& file)
{
    if (!isProgram(file))
        raiseError(SeverityText, ScriptError::BadFileName, file.c_str());
    else if (!isFileThere(file))
        raiseError(SeverityNumber, Status::BadPath);
    return !environment.severity;
}

// Runs the line for a script and turns the result into an outcome that the script can ask for.
void run(uint16_t minimised, std::string_view commandLine)
{
    RunProgramReporting(commandLine, minimised ? SW_SHOWMINNOACTIVE : SW_SHOWNORMAL);
    if (!environment.severity) {
        reportOutcome(Outcome::Done);
        return;
    }
    // A missing program is an ordinary answer for a script: the error is cleared and reported as
    // NoSuchFile. Other errors, such as lack of memory, stay raised.
    constexpr Status notThere[] = {Status::BadPath, Status::ProgramNotFound, Status::ProgramPathNotFound};
    if (std::ranges::count(notThere, environment.code, [](Status status) { return uint16_t(status); })) {
        ResetScriptError();
        reportOutcome(Outcome::NoSuchFile);
    }
}

}

BUILTIN(Run, run)

int RunProgram(std::string_view commandLine, uint32_t showState)
{
    // The trimmed copy is kept whole beside its two parts, because the error message at the end
    // shows the full line.
    const std::string line(withoutLeadingBlanks(commandLine));
    if (line.empty())
        return 0;
    auto [file, parameters] = split(line);
    const std::string path = completed(file);
    if (isMeantBook(file, path)) {
        // The desktop need not know this reader, or may have another one for books.
        file = readerProgram();
        // The full path is quoted since it may contain spaces, and full since the new reader need
        // not resolve a short name the same way. The script's own parameters follow it.
        parameters = '"' + GetFullPathName(path) + "\" " + parameters;
    } else if (file.find("://") == file.npos && !opensSomething(file) && !CheckRunnableName(path)) {
        // This is reached for a name that is no book, no URL and nothing the desktop opens, and
        // whose completed path isn't a program on disk. CheckRunnableName has raised the error.
        return 0;
    }
    // File and parameters go separately, so no part of the parameters can be read as the name of
    // the program.
    const uint32_t outcome = ShellExecute(0, "open", file, parameters, {}, showState);
    if (outcome <= lastFailure)
        raiseError(SeverityText, outcome == lacksMemory ? ScriptError::NoMemoryToRun : ScriptError::CannotRun,
                   line.c_str());
    return !environment.severity;
}

int RunProgramReporting(std::string_view commandLine, uint32_t showState)
{
    const int started = RunProgram(commandLine, showState);
    // A running script receives the error itself. The message box is for starts without a script,
    // where nobody else would tell the user.
    if (environment.severity && !scriptRuns())
        ScriptMessageBox(ScriptError(environment.code), MB_OK, InScript::Show, {commandLine});
    return started;
}

}
