// The reader from its start to its end.
//
// Start-up has three stages, and a failure undoes what came before it: the libraries below,
// of whose failure nobody can be told; the script runtime with the store; the first book.
// Only one reader of a user is in the second at a time.

#include "runtime/startup/startup.h"

#include "base/display/view.h"
#include "base/model/handlercache.h"
#include "base/objfile/streams.h"
#include "generated/scriptmessage.h"
#include "net/service.h"
#include "ole/automationserver.h"
#include "platform/com.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/place.h"
#include "platform/process.h"
#include "platform/settings.h"
#include "runtime/books/books.h"
#include "runtime/books/clipcommands.h"
#include "runtime/books/history.h"
#include "runtime/books/lastbook.h"
#include "runtime/books/nextreader.h"
#include "runtime/books/passwords.h"
#include "runtime/books/systembooks.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "runtime/programs/remotecontrol.h"
#include "runtime/programs/translation.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/home.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/startup/inner/start.h"
#include "runtime/viewers/keyboard.h"
#include "runtime/viewers/messageloop.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/browser.h"
#include "util/config.h"
#include "util/help.h"
#include "util/late.h"
#include "util/messages.h"

namespace runtime {
namespace {

// Held for a moment while a reader starts. Others that the user starts meanwhile wait for it.
class StartLock {
public:
    static constexpr uint32_t longestWait = 20'000;

    // If the mutex can't be made, outcome_ stays WAIT_FAILED: the lock is neither held nor with
    // another. startStore gives up then, while isLeftToOtherReader lets the start go on.
    explicit StartLock(const std::string& name, uint32_t wait = longestWait) : mutex_(CreateMutex(name))
    {
        if (mutex_)
            outcome_ = WaitForSingleObject(mutex_, wait);
    }
    // A mutex belongs to the thread that waited for it, so the lock has to end on the thread that
    // made it. Releasing comes before closing, which alone would leave the mutex owned.
    ~StartLock()
    {
        if (isHeld())
            ReleaseMutex(mutex_);
        if (mutex_)
            CloseHandle(mutex_);
    }
    StartLock(const StartLock&) = delete;
    StartLock& operator=(const StartLock&) = delete;

    // Abandoned means that the owner ended without releasing it. The waiting thread owns it all
    // the same and has to release it.
    bool isHeld() const { return outcome_ == WAIT_OBJECT_0 || outcome_ == WAIT_ABANDONED; }
    bool isWithOther() const { return outcome_ == WAIT_TIMEOUT; }

private:
    HANDLE mutex_;  // 0: on a full disk there is none
    uint32_t outcome_ = WAIT_FAILED;
};

bool createMainInstance()
{
    constexpr uint8_t twoImages = 2;
    const Result<CDBID> instance = ask(ZaCdbCreateInstance, ZarandNotifyProc, 1, twoImages);
    if (!instance)
        return false;
    InitMainViewer(*instance, 0);
    SetCurrentViewer(&mainViewer());
    return true;
}

// A book that can't be opened leaves the user with a new one, and the question for another.
bool OpenInitialBook()
{
    const std::string named = bookNameIn(state.commandLine);
    // The command line goes before the settings, whose book is asked for only when no other is
    // named.
    const std::string book = FileBehindLink(named.empty() ? startBook() : named);
    const OnBehalf whose(OnBehalf::OfUser, book);
    mainViewer().title = book;  // what boxes on the way are about
    if (!book.empty() && putBookIntoViewer(book.c_str(), noValue, mainViewer())) {
        // A server that the user trusts has led on to another.
        if (!isAtHome(mainViewer().bookRef)) {
            // The first setGuards stopped early for a reader that wasn't a guest's. It has to run
            // again with the flag set to add the remaining guards, and the OLE service, which a
            // guest's reader doesn't offer, goes.
            environment.isGuests = true;
            setGuards();
            WithdrawOleRemote();
        }
        noteFirstBook(mainViewer().bookRef);
        if (state.launched)
            PluginSetLaunchBook(bookPathOf(mainViewer().bookRef).c_str());
        return true;
    }
    // A launching program asked for this very book, so no new one replaces it. The error isn't
    // reset here: InitRuntime looks at environment.code to decide whether to tell the user.
    if (!book.empty() && state.launched)
        return false;
    ReportPendingScriptError();
    ResetScriptError();
    // Makes InitRuntime post the Open command at its end. This also happens when no book was named
    // at all.
    state.openOnStart = true;
    return mainViewer().bookRef != noValue || putBookIntoViewer(nullptr, noValue, mainViewer());
}

void setUpDisplay()
{
    const std::string decimal = GetProfileString(runtimeText(RuntimeText::CountrySection).c_str(),
                                                 runtimeText(RuntimeText::DecimalKey).c_str(), ".");
    SetAllViewersDisplayState(DISPLAY_SET | DISPLAY_SET_TEXT_BYTE, uint8_t(decimal[0]));
    SetAllViewersDisplayState(DISPLAY_SET | (state.hotwordsShown ? DISPLAY_HOTWORDS_SHOWN : 0));
    SetAllViewersDisplayState(DISPLAY_CLEAR | DISPLAY_AUTHOR_MODE);
}

void loadSystemBooks()
{
    const OnBehalf whose(OnBehalf::OfUser);
    VALUE books;
    // A failure is reported and reset, and the start goes on without these books. The bound ones
    // are dealt with in either case.
    if (!newString(&environment, &books, startupSystemBooks()) || !SetSystemBooks(books)) {
        ReportPendingScriptError();
        ResetScriptError();
    }
    boundSystemBooksChanged(addBoundSystemBooks | reportSystemBookFailure);
}

bool showFirstPage(const Switches& switches)
{
    VIEWER& viewer = mainViewer();
    // Without a switch for the page neither variant matches. With one that leads nowhere, the
    // error is cleared and the book opens at index 0, so a bad page number alone doesn't stop the
    // start.
    if (const auto* position = std::get_if<uint16_t>(&switches.firstPage);
        position && ViewerNavigate(PageBy::Index, *position, viewer))
        return true;
    if (const auto* name = std::get_if<std::string>(&switches.firstPage);
        name && ViewerNavigate(PageBy::Name, name->c_str(), viewer))
        return true;
    ResetScriptError();
    return ViewerNavigate(PageBy::Index, 0, viewer);
}

bool startStore()
{
    // Held until the function returns, so the whole chain below runs in one reader at a time. A
    // reader that waits the full 20 seconds in vain fails to start.
    const StartLock lock(productSection);  // all wait for it: the user is asked nothing meanwhile
    return lock.isHeld() && InitFirstInstance() && ReadStartupSettings(SettingsToRead::AtStart) && createMainInstance();
}

bool openFirstBook(const Switches& switches)
{
    if (void* breakByte = nullptr; ObjNetGetBreakAddress(&breakByte) && breakByte)
        environment.breakByte = static_cast<const std::atomic<uint8_t>*>(breakByte);
    state.newObjectDefaults.font = startFont();
    // The book is opened before the main window is made. The host window may have gone since the
    // command line was written; the frame then gets none.
    if (!OpenInitialBook() || !CreateMainFrameWindow(IsWindow(state.hostWindow) ? state.hostWindow : 0, switches.place))
        return false;
    setUpDisplay();
    loadSystemBooks();
    state.activateEditFields = GetVlkIniProfileInt(productSection, "ActivateEditFields", 1) != 0;
    return showFirstPage(switches);
}

// Serves both the regular end and AbortStartup, so each step also has to work after a start that
// broke off, for example in startStore before a book was open.
void releaseScriptRuntime()
{
    RestoreAllWindowProcs();
    MediaShutdown();
    FreeDeferredCalls();
    ReleasePasswordCache();
    clearPageHistory();
    HCachePurge();
    ShutdownScriptRuntime();
}

void AbortStartup(bool tellUser)
{
    // Read first, since the calls that follow can overwrite the last error.
    const bool isDiskFull = GetLastError() == ERROR_DISK_FULL;
    if (tellUser)
        RuntimeMessageBox(isDiskFull ? TextNumber(Status::DiskFull) : RuntimeText::StartFailed, MB_ICONEXCLAMATION);
    state.quitting = true;
    dropMainBook();
    // The start may have failed before there was a main window.
    if (IsWindow(state.mainFrame))
        DestroyWindow(state.mainFrame);
    releaseScriptRuntime();
}

// Who clicks too often starts several at once: the first one has the lock until it has a window to show.
bool isLeftToOtherReader(const std::string& book, const std::string& request, std::optional<StartLock>& lock)
{
    constexpr uint32_t wait = 200;
    const uint32_t since = GetTickCount();
    do {
        // The name holds a hash of the request, so only readers with the same request wait for
        // each other. emplace closes the former mutex before it tries again.
        lock.emplace(productSection + std::to_string(std::hash<std::string>()(request)), wait);
        // Even with the lock in hand, the book may be open in a reader that finished starting long
        // ago. If that one doesn't show it, this reader goes on.
        if ((lock->isWithOther() || IsInUse(book)) && isShownByOtherReader(request))
            return true;
    } while (lock->isWithOther() && GetTickCount() - since < StartLock::longestWait);  // it may hang
    // The caller may now hold the lock and keeps it until its own window can answer. After 20
    // seconds of waits of 200 milliseconds, about 100 rounds, it starts without the lock.
    return false;
}

// In secure mode with the book that keeps scores, whatever it shows. A new book or one from afar isn't there any more.
std::vector<std::string> argumentsAfterLogin()
{
    const VALUE book = state.mainFrame ? mainViewer().bookRef : noValue;
    const std::string path = !bookOfReader().empty() ? bookOfReader() : CdbIsBookRemote(book) ? "" : bookPathOf(book);
    // Nothing is passed on for a launched reader either, even when its book has a path.
    if (path.empty() || state.launched)
        return {};
    return environment.secureMode ? std::vector<std::string>{"-SYS:S", path} : std::vector{path};
}

// False has three sources: another reader has taken over, an early step failed and nobody is told,
// or a later one failed and AbortStartup has cleaned up. WinMainProxy shuts down the libraries
// after each of them.
bool InitRuntime(HMODULE module, char* commandLine, int show)
{
    const std::optional<Switches> switches = ParseSystemSwitches(commandLine);
    // Without its message texts the reader couldn't explain any failure, so this is checked before
    // all else.
    if (messageText(int(RuntimeText::MissingText)).empty() || !switches)
        return false;
    const std::string book = bookNameIn(switches->rest);
    const std::string request = requestToShow(book, switches->secure);
    std::optional<StartLock> lock;
    if (!switches->launched && !request.empty() && isLeftToOtherReader(book, request, lock))
        return false;
    std::strcpy(commandLine, switches->rest.c_str());
    state.module = module;
    // Readers started meanwhile need somebody to answer their request. This window does so until
    // the main window can.
    const HWND listener = listenDuringStart(request);
    state.commandLine = switches->rest;
    state.pendingShow = show;
    state.launched = switches->launched;
    state.hostWindow = switches->hostWindow;
    setStartupSystemBook(switches->systemBook);
    // With both switches given, secure wins over trusting.
    const bool isGuests = chooseKindOfReader(FileBehindLink(book),
                                             switches->secure         ? Trust::Nobody
                                                 : switches->trusting ? Trust::Everybody
                                                                      : Trust::AsUsual);
    // A guest's would answer nothing, and callers would wait for it.
    if (SUCCEEDED(OleInitialize()) && !isGuests)
        InitializeOleRemote(module, OleRemoteCommandCallback, OleRemoteGetCallback, OleRemoteSetCallback);
    PluginSvcInit(module, state.launched, state.hostWindow, state.launched);
    if (!registerWindowMessages() || !InitScriptRuntime() || !TesselInitialize() || !MediaStartup())
        return false;
    // These two come before setGuards, which reads them at once to choose the guards and the
    // ending of the title.
    environment.secureMode = switches->secure;
    environment.isGuests = isGuests;
    setGuards();
    SetArgumentsAfterLogin(argumentsAfterLogin);
    SetEndWithoutDisplay(saveWithoutDisplay);
    CxtHelpInit();
    // The hook covers this thread only.
    state.keyboardHook = SetWindowsHookEx(WH_KEYBOARD, KeyboardHookProc, 0, GetCurrentThreadId());
    // The order matters: the first book needs the store, and a failure keeps the later steps from
    // running. AbortStartup then undoes whatever has been done.
    if (!state.keyboardHook || !startStore() || !openFirstBook(*switches)) {
        const bool toldAlready = state.launched && environment.code == uint16_t(Status::ExtensionsNotAllowed);
        AbortStartup(!toldAlready);
        return false;
    }
    // From here on the main window exists and can answer, so waiting readers may go on and the
    // temporary listener is no longer needed.
    lock.reset();
    DestroyWindow(listener);
    if (!finishOpening()) {
        AbortStartup(true);
        return false;
    }
    if (mainViewer().barsStale)
        StatusBarRefreshPage(mainViewer());
    // Opening the book may already have led to a request to end. Such a book isn't noted as the
    // last one.
    if (!state.exitRequested) {
        RegisterOpenBookEnum();
        noteLastBook();
    }
    // Posted, not sent, so that it is handled in the main loop, after the start is complete.
    if (state.openOnStart)
        PostMessage(state.mainFrame, WM_COMMAND, WPARAM(ScriptMessage::Open), 0);
    return true;
}

// Another book comes where the user has the window of the last one.
struct {
    // Empty for a maximized or minimized window; the next reader then gets no place. A frame at
    // 40,60 gives "40,60" and the switch -SYS:AT=40,60.
    std::string place;
    uint32_t show = SW_SHOWNORMAL;
} windowOfNext;

void noteWindowForNext()
{
    const HWND frame = state.mainFrame;
    RECT bounds;
    if (IsZoomed(frame))
        windowOfNext.show = SW_SHOWMAXIMIZED;
    else if (!IsIconic(frame) && GetWindowRect(frame, &bounds))
        windowOfNext.place = Format("%d,%d", bounds.left, bounds.top);
}

// As this one was started, but for what belongs to its book.
std::vector<std::string> switchesForNext()
{
    std::vector<std::string> switches;
    if (environment.secureMode || isEverybodyTrusted())
        switches.emplace_back(environment.secureMode ? "-SYS:S" : "-SYS:NS");
    if (!windowOfNext.place.empty())
        switches.push_back("-SYS:AT=" + windowOfNext.place);
    if (const std::string& books = systemBooksOfCommandLine(); !books.empty())
        switches.push_back("-SYS:STARTUPSYSBOOK=" + books);
    return switches;
}

int startNext()
{
    // Keeps errors of the next start apart from small results: 0 stays 0, while error 2 becomes 5.
    constexpr int offset = 3;
    const uint32_t error = startReaderInItsPlace(switchesForNext(), windowOfNext.show);
    return error ? int(error) + offset : 0;
}

// Whatever wants to end the reader sets exitRequested, and the loop sees it once the current
// message is done. If a book or the user refuses, the flag is cleared and messages go on.
void runUntilExit()
{
    for (;;) {
        if (!state.exitRequested) {
            VLHeapClearCritSect(environment.heap);
            PumpMessage();
        } else if (QueryExitRuntime(ExitReason::Close)) {
            return;
        } else {
            state.exitRequested = false;
        }
    }
}

}

int WinMainProxy(HMODULE module, HMODULE, char* commandLine, int show, HWND* splash, HMODULE program,
                 const char* iniName)
{
    STATUS status = 0;
    // If this fails, nothing is started and only the shutdown below runs.
    InitConfig(&status, module, nullptr, program, nullptr, iniName);
    if (status == Status::Ok) {
        StartVlkNet3Thread();
        if (InitRuntime(module, commandLine, show)) {
            // The caller's handle is set to 0, so that it doesn't use the window after it is gone.
            if (splash && *splash)
                DestroyWindow(std::exchange(*splash, 0));
            runUntilExit();
            ReleaseClosedViewers();
            UninitializeHtmlHelp();
            // The scripts' libraries go while the script runtime still exists. The failing branch
            // needs none of this, as AbortStartup has released what there was.
            UnloadScriptDlls();
            releaseScriptRuntime();
        } else {
            OutputDebugString("Vellumia: the reader could not start.\n");
            tellHost("RM_VL_LOAD_FAILED");
        }
    }

    // Reached after a failure at any stage too, so these calls have to bear an end without a
    // beginning.
    UninitializeOleRemote();
    OleUninitialize();
    PluginSvcShutdown();
    if (state.downloadNotifyWindow)
        DestroyWindow(std::exchange(state.downloadNotifyWindow, 0));
    tellHost("RM_SET_VL_HFRAMEWND");
    ShutdownW32to16(0);
    StopVlkNet3Thread();
    ShutdownConfig();
    ShutdownW32to16(1);
    // Comes last, when this reader has let go of everything it shares. The window's place was
    // noted before the window was destroyed.
    return startNext();
}

// At the end of a session the books are closed without a chance to refuse, and the main window
// stays. The loop then sees exitRequested and calls again with Close, which destroys it. With
// Close alone, a refusal leaves everything running.
bool QueryExitRuntime(ExitReason reason)
{
    if (reason == ExitReason::EndOfSession) {
        state.sessionEnds = true;
        closeBooksForced();
        // Without the flag the main loop would go on taking messages after the quit message.
        state.exitRequested = true;
        // Ends dialogs too, in which scripts wait for an answer.
        PostQuitMessage(0);
        endRunningScripts();
    } else if (!closeBooksAtExit()) {
        return false;
    }
    if (reason == ExitReason::Close) {
        // Has to come before DestroyWindow, as it asks the frame for its place and state.
        noteWindowForNext();
        ResetViewerResources(mainViewer());
        DestroyWindow(state.mainFrame);
    }
    return true;
}

}
