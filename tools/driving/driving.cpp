// Requests to the reader of this process, and the empty books from which others are made.

#include "tools/driving/driving.h"

#include "base/store/files.h"
#include "common/guards.h"
#include "launch/start/program.h"
#include "net/service.h"
#include "platform/text.h"
#include "platform/window.h"
#include "runtime/books/books.h"
#include "runtime/machine/variables.h"
#include "runtime/programs/scriptrequests.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "util/config.h"
#include "util/messages.h"
#include "util/scriptliteral.h"

using namespace runtime;

namespace driving {
namespace {

// Goes by way of UTF-16, as Windows has no direct conversion. A byte gives at most one UTF-16
// unit, and a unit at most three bytes, so both buffers are large enough and are then cut to the
// length that was written.
std::string converted(std::string_view text, uint32_t from, uint32_t to)
{
    std::u16string wide(text.size(), 0);
    wide.resize(size_t(MultiByteToWideChar(from, 0, text.data(), int(text.size()), wide.data(), int(wide.size()))));
    std::string result(wide.size() * 3, 0);
    result.resize(size_t(WideCharToMultiByte(to, 0, wide.data(), int(wide.size()), result.data(), int(result.size()))));
    return result;
}

}

Result<void> writeEmptyBooks(HMODULE program, std::initializer_list<const char*> paths)
{
    STATUS ignored = 0;
    InitConfig(&ignored, program, nullptr, program, nullptr, readerProgram.iniName);
    StartVlkNet3Thread();
    // Runs on every way out, also when a TRY below returns an error. It stops in reverse order:
    // the thread first, then the configuration.
    const AtExit stop([] {
        StopVlkNet3Thread();
        ShutdownConfig();
    });
    const CDBCLIENTPROC agreesToAll = [](Notice, ARG, const NoticeBlock*) -> ARG { return 1; };
    TRY(ask(CdbInit));
    TRY_SET(const CDBID instance, ask(CdbCreateInstance, agreesToAll, 1, 2));
    TRY(ask(startNewBook, instance, state.newPageSize));
    // One new book is saved under each of the paths. The first failure ends the function, and
    // files written before it remain.
    for (const char* name : paths)
        TRY(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = name, .overwrite = true}));
    TRY(ask(CdbFileClose, instance, 1));
    return ask(CdbDestroyInstance, instance);
}

HWND mainFrame() { return mainViewer().hwndFrame; }

// PostMessage doesn't wait, so the frame is still there when this returns. Both values are set
// before it, as they must hold when the message is handled.
void endReader()
{
    environment.suspendMessages = 1;
    state.changesDb = false;
    PostMessage(mainFrame(), WM_CLOSE, 0, 0);
}

bool execute(std::string_view statements)
{
    // While scripts have messages suspended no request is heard, so the text suspends them itself again.
    const bool isSuspended = std::exchange(environment.suspendMessages, 0) != 0;
    // SendMessage returns only after the request is handled, so the pointer to this local text
    // stays valid long enough.
    const std::string text = (isSuspended ? "sysSuspendMessages = true;" : "") + fromUtf8(statements);
    return SendMessage(mainFrame(), RegisterWindowMessage("VLM_EXECUTE"), 0, reinterpret_cast<LPARAM>(text.c_str()));
}

std::optional<std::string> evaluate(std::string_view expression)
{
    const Replaced heard(environment.suspendMessages, 0u);
    const std::string text = fromUtf8(expression);
    std::string result(UINT16_MAX, 0);
    const EVALREQUEST request{text.c_str(), ResultKind::String, result.data(), UINT16_MAX};
    if (!SendMessage(mainFrame(), RegisterWindowMessage("VLM_EVALUATE"), 0, reinterpret_cast<LPARAM>(&request)))
        return std::nullopt;
    // The buffer is filled with nulls up to its full size, and c_str() ends the answer at the
    // first one.
    return toUtf8(result.c_str());
}

std::optional<std::string> resultOf(std::string_view statements)
{
    // Behind what a key of a system variable begins with.
    constexpr char key[] = "\0\0\0\0\0\0lastResult";
    const std::string name = key + 6;
    // 'it' is gone when the request ends, so the last statement copies it into a system variable,
    // which can still be read afterwards.
    if (!execute("system " + name + "\r\n" + std::string(statements) + "\r\n" + name + " = it"))
        return std::nullopt;
    uint32_t handle = UINT32_MAX;
    VALUE result;
    VALUEtoSTRING(&environment, &result, NamedValueGet(&environment.systemVariables, key, &handle));
    const std::string text = toUtf8(textOf(&environment, result));
    // Emptied so that the next call can't take this result for its own if its statements end
    // before the last line.
    NamedValueSetByKey(&environment.systemVariables, key, emptyValue);
    return text;
}

int lastError() { return environment.sysErrorNumber; }

std::string lastErrorText()
{
    VALUE words = emptyValue;
    VALUEtoSTRING(&environment, &words, environment.sysError);
    const std::string_view told = textOf(&environment, words);
    // Where the script's error has no words, the message for its number takes their place.
    const std::string text = toUtf8(told.empty() ? messageText(lastError()) : told);
    return "error " + std::to_string(lastError()) + (text.empty() ? "" : " (" + text + ")");
}

// Characters that the ANSI code page lacks are replaced on the way, so toUtf8 doesn't bring back
// every text.
std::string fromUtf8(std::string_view text) { return converted(text, CP_UTF8, CP_ACP); }

std::string toUtf8(std::string_view text) { return converted(text, CP_ACP, CP_UTF8); }

std::string literalOf(const std::vector<std::string>& lines)
{
    // As few constants as there can be: a sum of 1000 is nested too deeply.
    constexpr char lineEnd = 1;
    constexpr size_t longestConstant = 32000;
    std::string literal = "\"";
    // "begin" is where the current constant starts in the literal. At size 31990 a line of 20
    // would exceed 32000, so '" & "' closes the constant and "begin" becomes 31995. The line's own
    // quotation marks are left out when it is appended.
    for (size_t begin = 0; const std::string& line : lines) {
        if (&line != &lines.front())
            literal += lineEnd;
        const std::string quoted = toUtf8(scriptLiteral(fromUtf8(line), line.npos));
        if (literal.size() + quoted.size() > begin + longestConstant) {
            literal += "\" & \"";
            begin = literal.size();
        }
        literal.append(quoted, 1, quoted.size() - 2);
    }
    literal += '"';
    // No lines give '""', and one line is a plain constant. From two on, the script itself turns
    // each character 1 into a line end.
    return lines.size() < 2 ? literal : "replaceString(" + literal + ", ansiToChar(1), CRLF)";
}

}
