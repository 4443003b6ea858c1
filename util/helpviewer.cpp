// The viewer of help files, a library that isn't part of the system. It is looked for once.

#include "util/help.h"

#include "platform/file.h"
#include "platform/module.h"
#include "platform/window.h"
#include "util/classkeys.h"
#include "util/inner/module.h"

namespace {

using ViewerEntry = HWND (*)(HWND owner, const char* file, HelpCommand command, ARG data);

// Loads the help viewer on first use and passes requests to its single entry function.
// WinHelpWrapper starts the viewer before the first request and keeps the cookie it gets, which
// UninitializeHtmlHelp hands back at the end. While no viewer can be loaded or started, requests
// answer false, so that callers can turn to something else.
struct KeywordLink {
    uint32_t size = sizeof(KeywordLink), reserved = 0;
    const char* keyword;
    const char *url = nullptr, *message = nullptr, *title = nullptr, *window = nullptr;  // for a word not found
    uint32_t indexOnFailure = 1;
};

bool isStarted = false;
uint32_t cookie = 0;

ViewerEntry loadViewer()
{
    // The function is fetched by its number in the library, not by a name.
    constexpr int entryNumber = 14;
    const std::string entered = classesValue("CLSID\\{ADB880A6-D8FF-11CF-9377-00AA003B7A11}\\InprocServer32");
    // Not by its bare name: a book's folder could bring one.
    for (const std::string& file : {entered, util::ownFolder() + "hhctrl.ocx", GetSystemDirectory() + "\\hhctrl.ocx"})
        if (const HMODULE library = LoadLibrary(file.c_str()))
            return reinterpret_cast<ViewerEntry>(GetProcAddress(library, entryNumber));
    return nullptr;
}

bool askViewer(const char* file, HelpCommand command, ARG data)
{
    // Set once in a process. A null is kept too, so a viewer that is installed later goes
    // unnoticed until the next start.
    static const ViewerEntry entry = loadViewer();
    return entry && entry(0, file, command, data);
}

}

bool WinHelpWrapper(HWND, const char* file, HelpCommand command, ARG data)
{
    // A failed start is tried again with the next request.
    isStarted = isStarted || askViewer(nullptr, HelpCommand::Start, reinterpret_cast<ARG>(&cookie));
    if (!isStarted)
        return false;
    if (command != HelpCommand::Keyword)
        return askViewer(file, command, data);
    const KeywordLink link{.keyword = reinterpret_cast<const char*>(data)};
    // A null or empty keyword leads to the index. The link lives on the stack, so it is there just
    // for the length of the call.
    return link.keyword && *link.keyword ? askViewer(file, command, reinterpret_cast<ARG>(&link))
                                         : askViewer(file, HelpCommand::Index, 0);
}

bool IsHtmlHelpWindow(HWND window) { return GetClassName(window) == "HH Parent"; }

int UninitializeHtmlHelp()
{
    char file[MAX_PATH + 1];
    if (isStarted && GetVlkHelpFileName(file, sizeof file)) {
        askViewer(nullptr, HelpCommand::CloseAll, 0);
        askViewer(nullptr, HelpCommand::End, cookie);
        // Lets a later request start the viewer anew.
        isStarted = false;
    }
    return 1;
}
