// The course of a start program. Whatever fails, the user sees one box at most.

#include "launch/start/program.h"

#include "common/guards.h"
#include "common/urls.h"
#include "launch/start/arguments.h"
#include "launch/start/inner/bookpage.h"
#include "launch/start/inner/splash.h"
#include "platform/choose.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/nextprogram.h"
#include "platform/process.h"
#include "platform/window.h"
#include "util/config.h"
#include "util/language.h"
#include "util/paths.h"

namespace start {
namespace {

using Entry = int (*)(HMODULE library, HMODULE previous, char* commandLine, int show, HWND* splash, HMODULE program,
                      const char* iniName);

// Failure codes. The others up to lastFailure come from the library, or are an error of ShellExecute plus 3.
enum Failure : int {
    NoFileName = 1,
    NoMemory = 2,
    LoadFailed = 3,
    FileNotFound = 5,
    PathNotFound = 6,
    NetworkError = 8,
    NoMemoryToExecute = 11,
    BadExecutable = 14,
    ComponentNotFound = 23,
    lastFailure = 34,
};

// Strings of the language library.
enum class Text : uint32_t { CannotFind = 1, Unexpected, NoMemory, Network, Corrupt, NoFileName };

Text textOf(int failure)
{
    switch (failure) {
    case NoFileName:
        return Text::NoFileName;
    case NoMemory:
    case LoadFailed:
    case NoMemoryToExecute:
        return Text::NoMemory;
    case FileNotFound:
    case ComponentNotFound:
        return Text::CannotFind;
    case NetworkError:
        return Text::Network;
    case BadExecutable:
        return Text::Corrupt;
    }
    return Text::Unexpected;
}

// Answers the exit code.
int report(const StartProgram& program, int failure)
{
    if (failure < NoFileName || failure > lastFailure)
        return 0;
    const std::string text = Format(localizedString(uint32_t(textOf(failure))), program.library);
    MessageBox(0, text.c_str(), "Vellumia", MB_OK | MB_ICONHAND);
    return failure <= NoMemory ? 1 : 2;
}

Failure failureOfLoading(uint32_t error)
{
    switch (error) {
    case ERROR_FILE_NOT_FOUND:
    case ERROR_MOD_NOT_FOUND:
        return FileNotFound;
    case ERROR_PATH_NOT_FOUND:
        return PathNotFound;
    case ERROR_NOT_ENOUGH_MEMORY:
    case ERROR_OUTOFMEMORY:
        return NoMemory;
    case ERROR_BAD_EXE_FORMAT:
        return BadExecutable;
    }
    return LoadFailed;
}

// The switch asks for this very program, whatever the settings name.
bool removeNativeSwitch(std::string& arguments)
{
    constexpr std::string_view name = "/sys:native";
    const std::string lower = AsciiLower(arguments);
    const auto isBorder = [&](size_t at) { return at >= lower.size() || std::isspace(uint8_t(lower[at])); };
    for (size_t at = lower.find(name); at != lower.npos; at = lower.find(name, at + 1)) {
        if ((at == 0 || isBorder(at - 1)) && isBorder(at + name.size())) {
            arguments.erase(at, name.size());
            return true;
        }
    }
    return false;
}

// The reader that has started this one had the book already. The command line names it without a login.
std::string withHandedBook(std::string arguments)
{
    const ReceivedBook book = TakeHandedBook();
    const std::string named = withoutLogin(book.url);
    const size_t at = named.empty() ? arguments.npos : arguments.find(named);
    if (at == arguments.npos)
        return arguments;
    if (!book.copy.empty())
        noteDownloadAhead(book.url, book.copy);
    return arguments.replace(at, named.size(), book.url);
}

// 0: started, or the user has called it off.
int failureOfExecuting(uint32_t result)
{
    constexpr uint32_t lastError = 32, accessDenied = 5, sharing = 26, incompleteAssociation = 27, noLibrary = 32;
    constexpr uint32_t cancelled = 1223, fileNotFound = 2, offset = 3;
    if (result > lastError || (result == accessDenied && GetLastError() == cancelled))
        return 0;
    if (result == sharing)
        return accessDenied + offset;
    if (result == incompleteAssociation || result == noLibrary)
        return fileNotFound + offset;
    const bool hasOwnText = result == 2 || result == 3 || result == 8 || result == 11;
    return int((hasOwnText ? result : 0) + offset);
}

// Nothing: the settings name no other program for this version. Else a failure code, or 0.
std::optional<int> handOver(const std::string& ownFile, const std::string& arguments, int show)
{
    char configured[MAX_PATH + 1] = "";
    STATUS status = 0;
    GetConfigString(&status, "Vellumia Load Information", "VL90", "", configured, sizeof configured, CONFIG_ALL,
                    CONFIG_ALL, nullptr, nullptr);
    if (!*configured || lstrcmpi(GetLongPathName(configured), ownFile) == 0 || SameFile(configured, ownFile))
        return std::nullopt;
    const std::string folder = GetCurrentDirectory();
    if (folder.empty()) {
        constexpr uint32_t invalidDrive = 15;
        return GetLastError() == ERROR_PATH_NOT_FOUND || GetLastError() == invalidDrive ? PathNotFound : NoMemory;
    }
    return failureOfExecuting(ShellExecute(0, "open", configured, arguments, folder, uint32_t(show)));
}

// Only who starts the system anew, and without a book, sees it.
bool wantsSplash(const std::string& arguments)
{
    const std::string book = FindBookArgument(arguments).name;
    return book.find_first_not_of(' ') != 0 && !FindWindow("VlkNet3VL90", nullptr);
}

// A failure code, or 0.
int runLibrary(const StartProgram& program, HMODULE instance, std::string& arguments, int show, HWND* splash)
{
    const HMODULE library = LoadLibrary(program.library);
    if (!library)
        return failureOfLoading(GetLastError());
    const auto entry = reinterpret_cast<Entry>(GetProcAddress(library, "WinMainProxy"));
    return entry ? entry(library, 0, arguments.data(), show, splash, instance, program.iniName) : BadExecutable;
}

}

}

int runStartProgram(const StartProgram& program, HMODULE instance, const char* commandLine, int show)
{
    using namespace start;

    STATUS status = 0;
    InitConfig(&status, instance, nullptr, instance, nullptr, program.iniName);
    if (status != Status::Ok) {
        report(program, NoMemory);
        return -1;
    }

    std::string arguments = commandLine;
    if (HasAtomArgs(commandLine)) {
        const std::optional<std::string> unpacked = UnpackAtomArgs(commandLine);
        if (!unpacked)
            return report(program, NoMemory);
        DeleteArgAtoms(commandLine);
        arguments = *unpacked;
    }
    arguments = inPageOfBook(withHandedBook(arguments));
    const std::string ownFile = GetModuleFileName(instance);
    if (ownFile.empty())
        return report(program, NoFileName);

    if (!removeNativeSwitch(arguments) && program.forAuthors)
        if (const std::optional<int> failure = handOver(ownFile, arguments, show))
            return report(program, *failure);

    HWND splash = 0;
    if (wantsSplash(arguments)) {
        const HMODULE language = program.forAuthors ? GetAuthorLocalizedDLL() : GetRuntimeLocalizedDLL();
        splash = showSplash(program.splashClass, instance, language);
    }
    const AtExit takeSplashAway([&] {
        if (splash) {
            ShowWindow(splash, SW_HIDE);
            DestroyWindow(splash);
        }
    });
    return report(program, runLibrary(program, instance, arguments, show, &splash));
}
