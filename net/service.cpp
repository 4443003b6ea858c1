// The network window and its thread. Requests come as messages and are served
// one after the other; the sender waits.

#include "net/service.h"

#include "common/guards.h"
#include "net/inner/files.h"
#include "net/inner/host.h"
#include "net/inner/splitbook.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/otherprocesses.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/break.h"
#include "util/config.h"

#include <atomic>
#include <string>

using namespace net;

// Runs the window that serves the object store's file requests on one thread. StartVlkNet3Thread
// creates the thread and blocks on state until StartVlkNet3 has a window that the store accepts,
// or has given up. Requests then reach VlkNet3WndProc as ioMessage, and serveRequest passes their
// records to the file and host functions; what it returns is the sender's answer. Destroying the
// window clears networkWindow and posts WM_QUIT, which ends the loop and starts the cleanup.
// StopVlkNet3Thread closes the window, waits for the thread and frees its handle.
std::atomic<HWND> net::networkWindow;

namespace {

enum : uint32_t { classNameText = 30, cacheKeyText = 40, cacheSectionText = 50 };
enum : uint32_t { firstAliveMessage = 1025, secondAliveMessage = 1026 };

enum class Thread { Stopped, Starting, Running };

std::atomic<Thread> state;
HANDLE thread;  // of the thread that has started us
std::atomic<uint32_t> ioMessage;
std::atomic<uint8_t> breakFlag;
std::atomic<uint8_t>* breakAddress;  // null: nobody looks at the keys

void setState(Thread next)
{
    state = next;
    state.notify_all();
}

// Nobody is left who could ask for files.
bool isAlone()
{
    for (const char* module : {"VLAUTH", "VLRUN"})
        if (GetModuleHandle(module))
            return false;
    return !FindWindow("Vellumia", nullptr) && !FindWindow("VLKMain", nullptr);
}

LRESULT serveRequest(HWND window, WPARAM code, LPARAM record)
{
    auto* stream = reinterpret_cast<ObjFileStream*>(record);
    // This request needs no record, so it is answered before the null test below. An answer of 0
    // means there is no break flag to look at.
    if (code == NET_BREAK_ADDRESS)
        return reinterpret_cast<LRESULT>(breakAddress);
    if (!stream)
        return 0;
    static_assert(FetchFileRecord::request == NET_FETCH_FILE && FileUrlRecord::request == NET_FILE_URL);
    switch (code) {
    case NET_FETCH_FILE:
        fetchFile(*reinterpret_cast<FetchFileRecord*>(record));
        return 1;
    case NET_LAUNCH_FOLDER:
        return findLaunchFolder(*reinterpret_cast<LaunchFolderRecord*>(record));
    case NET_FILE_URL:
        findUrl(*reinterpret_cast<FileUrlRecord*>(record));
        return 1;
    case NET_OPEN:
        return openStream(*stream);
    case NET_READ:
        return readStream(*stream);
    case NET_WRITE:
        return writeStream(*stream);
    case NET_CLOSE:
        closeStream(*stream);
        return 1;
    case NET_EXISTS:
        return fileExists(stream->path);
    case NET_BACK_UP:
        return backUp(*stream);
    default:
        return DefWindowProc(window, ioMessage, code, record);
    }
}

struct Names {
    std::string window, cacheKey, cacheSection;
};

bool loadNames(HMODULE module, Names& names)
{
    names = {LoadString(module, classNameText), LoadString(module, cacheKeyText), LoadString(module, cacheSectionText)};
    return !names.window.empty() && !names.cacheKey.empty() && !names.cacheSection.empty();
}

uint32_t runThread(void*)
{
    StartVlkNet3(GetModuleHandle("VLNET.DLL"), 0, "Vellumia16or32", 2);
    // A failed start comes through here as well; without this StartVlkNet3Thread would go on
    // waiting for Starting to change.
    setState(Thread::Stopped);
    return 0;
}

}

LRESULT VlkNet3WndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // ioMessage is 0 until it is registered, and WM_NULL is 0 too, so without the second test it
    // would pass for a request.
    if (message == ioMessage && message != 0)
        return serveRequest(window, wParam, lParam);
    switch (message) {
    case firstAliveMessage:
    case secondAliveMessage:
        return 1;
    case WM_COPYDATA:
        return lParam ? takeReply(HWND(wParam), *reinterpret_cast<const COPYDATASTRUCT*>(lParam)) : 0;
    case WM_TIMER:
        // waitForReply sets a timer on this window, so this also runs inside its wait. The WM_QUIT
        // that follows the destruction ends that wait first, then the main loop.
        if (isAlone())
            DestroyWindow(window);
        return 0;
    case WM_DESTROY:
        networkWindow = 0;
        PostQuitMessage(0);
        return 0;
    default:
        return DefWindowProc(window, message, wParam, lParam);
    }
}

uint32_t StartVlkNet3(HMODULE, uint32_t zero, const char* caller, uint32_t show)
{
    const HMODULE module = GetModuleHandle("VLNET.DLL");
    Names names;
    if (zero != 0 || !loadNames(module, names))
        return 0;
    char setting[10] = "";
    GetVlkIniProfileString(names.cacheSection.c_str(), names.cacheKey.c_str(), "", setting, sizeof setting);
    readsAhead = AsciiCompare(setting, "TRUE") == 0;

    const WNDCLASS description = {.style = CS_HREDRAW | CS_VREDRAW,
                                  .lpfnWndProc = VlkNet3WndProc,
                                  .hInstance = module,
                                  .lpszClassName = names.window.c_str()};
    if (!RegisterClass(&description))
        return 0;
    // Set up only once the class exists; from here on each return undoes the registration, the one
    // for an unknown caller included.
    const AtExit unregister([&] { UnregisterClass(names.window.c_str(), module); });
    const auto isKnown = [&](const char* name) { return AsciiCompare(caller, name) == 0; };
    if (!isKnown("Vellumia") && !isKnown("Vellumia32") && !isKnown("Vellumia16or32"))
        return 0;
    const HWND window = CreateWindowEx(0, names.window.c_str(), names.window.c_str(), WS_OVERLAPPEDWINDOW,
                                       CW_USEDEFAULT, int(show), CW_USEDEFAULT, 0, 0, 0, module, nullptr);
    if (!window)
        return 0;
    networkWindow = window;
    SetHandleCount(255);

    // The store learns of the window last: from then on its requests come.
    ioMessage = RegisterWindowMessage("VlkNet IO Message");
    RefuseFromOtherProcesses(ioMessage);  // it carries the address of a record
    const BreakRequest request = {&breakFlag, uint32_t(GetVlkIniProfileInt("Debugger", "VLKBreakTimer", 100))};
    breakAddress = StartupVlkBreakThread(&request) ? &breakFlag : nullptr;
    const AtExit shutdown([] {
        ShutdownVlkBreakThread();
        breakAddress = nullptr;
    });
    NetComInfo store;
    // A store that names no module or no message counts as failed too. It is then called with 0
    // for the window, as at the end of a normal run.
    if (!CdbNetComInit(window, &store) || !store.module || !store.message) {
        DestroyWindow(window);
        CdbNetComInit(0, &store);
        return 0;
    }
    setState(Thread::Running);

    MSG message;
    while (GetMessage(&message, 0, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    // Part's destructor closes the file and deletes the unpacked copy, so the table is emptied
    // here, after the last request and before the thread ends.
    dropAllParts();
    CdbNetComInit(0, &store);
    return uint32_t(message.wParam);
}

int StartVlkNet3Thread()
{
    if (networkWindow)
        return 1;
    if (thread)
        StopVlkNet3Thread();  // it has ended by itself
    // Must precede CreateThread: the new thread may reach Running at once, and storing Starting
    // after that would leave the wait below without an end.
    state = Thread::Starting;
    thread = CreateThread(16384, runThread, nullptr);
    if (!thread)
        return 0;
    state.wait(Thread::Starting);
    return state == Thread::Running;
}

int StopVlkNet3Thread()
{
    constexpr uint32_t patience = 5000;
    if (const HWND window = networkWindow) {
        SetLastError(0);
        // DefWindowProc answers WM_CLOSE by destroying the window, so WM_QUIT is posted by the
        // time this returns. The thread then has 5000 ms to clean up and end.
        SendMessage(window, WM_CLOSE, 0, 0);
    }
    if (!thread)
        return 0;
    const uint32_t ended = WaitForSingleObject(thread, patience);
    if (ended != WAIT_OBJECT_0) {
        internalError(ended == WAIT_TIMEOUT ? 4275 : 4295);
        // The handle is kept, so a later call can wait for the same thread again.
        return 1;
    }
    CloseHandle(thread);
    thread = 0;
    return 0;
}
