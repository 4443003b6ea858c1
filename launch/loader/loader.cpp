// The course of the loader.

#include "launch/loader/loader.h"

#include "launch/loader/inner/products.h"
#include "launch/loader/inner/update.h"
#include "launch/loader/version.h"
#include "launch/start/arguments.h"
#include "platform/text.h"
#include "platform/window.h"

namespace loader {
namespace {

// Takes the loader from its command line to a started program or to the update wizard. Arguments
// packed into atoms are unpacked first, because every later step searches the plain text. run then
// finds the book, reads its version and hands over to startProgramFor. When it answers false in
// reader mode, the waiting window named on the line is told.
std::string withoutAtoms(const char* commandLine)
{
    if (!HasAtomArgs(commandLine))
        return commandLine;
    const std::optional<std::string> unpacked = UnpackAtomArgs(commandLine);
    // After unpacking, since the texts are gone then, and also when unpacking failed.
    DeleteArgAtoms(commandLine);
    return unpacked.value_or(commandLine);
}

// Other switches begin with the same letters.
bool isReaderMode(std::string_view commandLine)
{
    // "/SYS:P" counts only with a blank behind it; "/SYS:PX" is passed over and the search goes on
    // behind it.
    for (auto rest = textBehind(commandLine, "/SYS:P"); rest; rest = textBehind(*rest, "/SYS:P"))
        if (!rest->empty() && std::isspace(uint8_t(rest->front())))
            return true;
    return false;
}

void tellCallerOfFailure(std::string_view commandLine)
{
    constexpr size_t mostDigits = 9;
    const auto digits = textBehind(commandLine, "/SYS:HP32=0x");
    const auto caller = HWND(digits ? IntegerOfText(digits->substr(0, mostDigits), 16) : 0);
    // Without the switch the handle is 0, which is no window, so nothing is sent.
    if (IsWindow(caller))
        SendMessage(caller, RegisterWindowMessage("RM_VL_LOAD_FAILED"), 0, 0);
}

// False: no program was started for a book.
bool run(const Launch& launch)
{
    if (launch.commandLine.empty() || textBehind(launch.commandLine, updateSwitch)) {
        RunUpdateWizard(launch.instance, launch.commandLine);
        return false;
    }
    STATUS status;
    const std::string book = FindBookArgument(launch.commandLine).name;
    const uint16_t version = CheckBookVersion(launch.instance, book.c_str(), &status);
    // The version means something only when the status is 0.
    return status == 0 && startProgramFor(version, launch);
}

}

std::optional<std::string_view> textBehind(std::string_view commandLine, std::string_view word)
{
    // Lowering ASCII letters keeps the length, so the place found also fits the original line. The
    // result is a view into that line and must not outlive it.
    const size_t place = AsciiLower(commandLine).find(AsciiLower(word));
    return place == commandLine.npos ? std::nullopt : std::optional(commandLine.substr(place + word.size()));
}

}

int runLoader(HMODULE instance, const char* commandLine, int show)
{
    using namespace loader;

    const std::string arguments = withoutAtoms(commandLine);
    const Launch launch = {instance, arguments, show, isReaderMode(arguments)};
    if (!run(launch) && launch.readerMode)
        tellCallerOfFailure(arguments);

    // WM_QUIT comes out only after the other posted messages, so the loop handles those and then
    // ends.
    PostQuitMessage(0);
    for (MSG message; GetMessage(&message, 0, 0, 0) > 0;)
        DispatchMessage(&message);
    return 0;
}
