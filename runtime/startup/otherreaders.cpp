// A second double click on a book that is open already.

#include "runtime/startup/inner/start.h"

#include "base/model/arguments.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/window.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

bool isInUse(const std::string& path)
{
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    if (file != INVALID_HANDLE_VALUE)
        CloseHandle(file);
    return file == INVALID_HANDLE_VALUE && GetLastError() == ERROR_SHARING_VIOLATION;
}

// Plain letters and numbers alone: the other reader may have another code page, and half of a letter is a quotation mark there.
std::string literalForAnyPage(std::string_view path)
{
    std::string literal = "(\"";
    for (const char c : path)
        if (c >= ' ' && c < '\x7F' && c != '"')
            literal += c;
        else
            literal += "\" & ansiToChar(" + std::to_string(uint8_t(c)) + ") & \"";
    return literal + "\")";
}

// Whether the reader with that main frame has carried the request out. One that runs a script may not hear it in time.
bool hasAgreed(HWND frame, const COPYDATASTRUCT& request)
{
    constexpr uint32_t longestWait = 2000;
    uint32_t process = 0;
    uintptr_t answer = 0;
    return GetClassName(frame) == mainFrameClass && GetWindowThreadProcessId(frame, &process)
        && process != GetCurrentProcessId()
        && SendMessageTimeout(frame, WM_COPYDATA, 0, toArg(&request), 0, longestWait, &answer) && answer;
}

}

bool isShownByOtherReader(const std::string& book)
{
    const std::string path = GetFullPathName(book);
    if (book.empty() || !isInUse(path))
        return false;
    std::string text(sizeof(uint32_t), '\0');
    text += "if name of this book <> " + literalForAnyPage(path)
        + "; break to system; end; if state of mainWindow contains \"minimized\"; state of mainWindow = \"normal\"; "
          "end; "
          "activate mainWindow";
    const COPYDATASTRUCT request{CopyDataExecute, uint32_t(text.size() + 1), const_cast<char*>(text.c_str())};
    return !EnumWindows(
        [](HWND frame, LPARAM parameter) { return !hasAgreed(frame, *pointerIn<const COPYDATASTRUCT>(parameter)); },
        toArg(&request));
}

}
