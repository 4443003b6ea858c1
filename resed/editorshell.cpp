// An editor's command line, and its dialogs that know nothing of resources.

#include "resed/editorshell.h"

#include "platform/commondialogs.h"
#include "platform/input.h"
#include "platform/text.h"
#include "resed/inner/texts.h"

#include <algorithm>
#include <charconv>

using namespace resed;

namespace {

// Takes apart the command line an editor is started with, and runs the file, splash and about
// dialogs. Both file dialogs share runFileDialog, which turns the caller's folder and name into
// one path and splits the chosen path again. Results are written to the caller's variables only on
// success. The splash and about dialogs are modal, so their functions return once the window is
// closed.
constexpr size_t pathSize = sizeof BookArguments::path;
constexpr uintptr_t splashTimer = 1;
constexpr uint32_t splashMilliseconds = 1000;

// A comma and a number, which are taken from the text.
bool takeNumber(std::string_view& text, uint16_t& number)
{
    if (!text.starts_with(','))
        return false;
    // A number above 65535 is an error and leaves number as it was. The text moves on even then,
    // so the caller must start from a fresh copy after a failure.
    const auto [end, error] = std::from_chars(text.begin() + 1, text.end(), number);
    text = {end, text.end()};
    return error == std::errc();
}

int runFileDialog(bool (*dialog)(OPENFILENAME*), OPENFILENAME request, std::string filter, char* folder, char* name,
                  uint32_t* filterIndex)
{
    char path[pathSize];
    CopyText(path, sizeof path, name);
    // Turns "Books|*.sbk" into two strings that each end in a NUL. The dialog wants one more NUL
    // after the last; c_str() has it.
    std::ranges::replace(filter, '|', '\0');
    filter += '\0';
    request.lpstrFilter = filter.c_str();
    request.nFilterIndex = filterIndex ? *filterIndex : 1;
    request.lpstrFile = path;
    request.nMaxFile = sizeof path;
    request.lpstrInitialDir = *folder ? folder : nullptr;
    if (!dialog(&request))
        return 0;
    // nFileOffset is where the name begins: for "C:\dir\a.sbk" it is 7, so the folder is "C:\dir\"
    // with its backslash and the name "a.sbk". Both buffers must hold pathSize bytes.
    CopyText(folder, pathSize, {path, request.nFileOffset});
    CopyText(name, pathSize, path + request.nFileOffset);
    if (filterIndex)
        *filterIndex = request.nFilterIndex;
    return 1;
}

intptr_t splashProc(HWND dialog, uint32_t message, WPARAM, LPARAM)
{
    switch (message) {
    case WM_INITDIALOG:
        // Lets a click beside the window end it as well. WM_DESTROY releases the mouse and the
        // timer, whichever way the dialog ends.
        SetCapture(dialog);
        return intptr_t(SetTimer(dialog, splashTimer, splashMilliseconds, nullptr));
    case WM_LBUTTONDOWN:
    case WM_RBUTTONDOWN:
    case WM_TIMER:
        return EndDialog(dialog, 1);
    case WM_DESTROY:
        ReleaseCapture();
        KillTimer(dialog, splashTimer);
        return 0;
    default:
        return 0;
    }
}

intptr_t aboutProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    const bool ends = message == WM_COMMAND && (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL);
    return ends ? EndDialog(dialog, 1) : message == WM_INITDIALOG;
}

}

int GetVLCmdLineArgs(const char* commandLine, BookArguments* arguments)
{
    const std::string mark = textOf(Text::CommandLineMark);
    std::string_view rest = commandLine ? commandLine : "";
    const size_t start = rest.find(mark);
    // An empty mark would be found at the start of any command line, so it is refused.
    if (mark.empty() || start == rest.npos)
        return 0;
    rest.remove_prefix(start + mark.size());
    BookArguments given{.isBookOpen = 1};
    uint16_t type = 0;
    // The path may have commas, too, and so may what stands behind the numbers.
    std::string_view path = rest, numbers;
    // Goes from the last comma to the left until three numbers follow. With "a,b.sbk,1,2,3,x" the
    // tries at ",x", ",3,x" and ",2,3,x" fail; ",1,2,3,x" gives book 1, type 2, id 3 and the path
    // "a,b.sbk". A failed try may leave numbers in given, which the one that succeeds overwrites.
    do {
        const size_t comma = path.rfind(',');
        if (comma == path.npos)
            return 0;
        path = rest.substr(0, comma);
        numbers = rest.substr(comma);
    } while (!takeNumber(numbers, given.book) || !takeNumber(numbers, type) || !takeNumber(numbers, given.id));
    // A path that fills the buffer has no room for its NUL. It is refused rather than cut, as a
    // cut path would name another file.
    if (path.size() >= pathSize)
        return 0;
    given.type = ResourceType(type);
    CopyText(given.path, pathSize, path);
    *arguments = given;
    return 1;
}

// Judges by the end of the name, in upper or lower case; the file itself isn't opened.
int IsVLKFile(const char* path)
{
    const std::string name = AsciiLower(path);
    return name.ends_with(AsciiLower(textOf(Text::BookExtension))) || name.ends_with(".sbk");
}

int DoOpenFileDB(HWND owner, const char* extension, const char* filter, char* folder, char* name, uint32_t* filterIndex,
                 const char* title)
{
    return runFileDialog(
        GetOpenFileName,
        {.hwndOwner = owner, .lpstrTitle = title, .Flags = OFN_FILEMUSTEXIST, .lpstrDefExt = extension}, filter, folder,
        name, filterIndex);
}

int DoSaveAsFileDB(HWND owner, const char* extension, const char* filter, char* folder, char* name,
                   uint32_t* filterIndex, const char* title)
{
    return runFileDialog(GetSaveFileName,
                         {.hwndOwner = owner,
                          .lpstrTitle = title,
                          .Flags = OFN_OVERWRITEPROMPT | OFN_NOREADONLYRETURN,
                          .lpstrDefExt = extension},
                         filter, folder, name, filterIndex);
}

// True once the timer or a click has ended it, false if the dialog can't be made.
int CreateSplashWnd(int dialog, HWND owner) { return DialogBoxParam(thisModule(), dialog, owner, splashProc, 0) == 1; }

int DoAboutBox(int dialog, HWND owner)
{
    DialogBoxParam(thisModule(), dialog, owner, aboutProc, 0);
    return 1;
}
