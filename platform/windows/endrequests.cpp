// Requests to end the program: by the desktop's session, by another program, by Ctrl+C, or by a terminal that closes.
// All are heard alike: each window is asked, and once all have agreed each is told.
//
// A session asks when the user logs out, and ends later. He may call that off, and programs don't hear of it. So
// windows that have agreed go on as before until the end comes; they are told that it doesn't once he does something in
// one of them.

#include "platform/endrequest.h"
#include "platform/inner/program.h"
#include "platform/inner/queue.h"
#include "platform/inner/tree.h"
#include "platform/inner/xserver.h"
#include "platform/process.h"
#include "platform/window.h"

#include "common/guards.h"

#include <QGuiApplication>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QTimer>
#include <QUrl>

#include <algorithm>
#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace platform {
namespace {

std::vector<std::string> (*argumentsAfterLogin)() = [] { return std::vector<std::string>(); };
void (*saveWithoutDisplay)() = [] {};

std::atomic<bool> isRequestWaiting = false;  // to be heard
int signalPipe[2];
bool isBeingAsked = false;
// What windows have agreed to.
enum class Leave { None, Given, TakenBack } leave = Leave::None;
std::optional<EndWish> logout;  // from when it is noted until it may be answered

std::vector<HWND> topWindows()
{
    std::vector<HWND> found;
    EnumThreadWindows(
        threadNumber(),
        [](HWND window, LPARAM list) {
            reinterpret_cast<std::vector<HWND>*>(list)->push_back(window);
            return true;
        },
        addressOf(&found));
    return found;
}

bool allAgree()
{
    return std::ranges::all_of(topWindows(), [](HWND window) {
        return !IsWindow(window) || SendMessage(window, WM_QUERYENDSESSION, 0, 0) != 0;
    });
}

bool tellWindows(bool ends)
{
    for (const HWND window : topWindows())
        SendMessage(window, WM_ENDSESSION, ends, 0);
    return true;
}

// Whoever has asked waits for the answer, so a script's error can't be noted for later.
template<class Ask> bool succeeds(Ask ask)
{
    const Replaced asking(isBeingAsked, true);
    try {
        return ask();
    } catch (...) {
        return false;
    }
}

bool isRequestDue()
{
    static std::optional<EndWish> request;
    if (!isRequestWaiting)
        return false;
    if (!request)
        request.emplace();
    if (!request->isDue())
        return false;
    request.reset();
    return isRequestWaiting.exchange(false);
}

void takeLeaveBack()
{
    if (leave != Leave::Given)
        return;
    leave = Leave::TakenBack;
    queueOfThread().arrived();
}

void hearUserUntil(const std::function<bool()>& done)
{
    succeeds([&] {
        const Replaced hearsOfEnd(isBeingAsked, false);
        return Pump(done);
    });
}

// Qt waits until other programs have asked him, and he may go on working here.
bool isOurTurnToAsk(QSessionManager& session)
{
    QTimer hearing;
    QObject::connect(&hearing, &QTimer::timeout, [] {
        bool hasLooked = false;
        hearUserUntil([&] { return std::exchange(hasLooked, true); });
    });
    if (queueOfThread().sleepsInQt)
        hearing.start(5);
    return session.allowsInteraction();
}

// Without questions the session is only saved, or has asked before.
void answerSession(QSessionManager& session)
{
    constexpr std::chrono::minutes longestLogout(1);
    if (!isOurTurnToAsk(session))
        return;
    // Once it has the answer, the session may end at any time.
    logout.emplace();
    hearUserUntil([wish = *logout] { return wish.isDue(); });
    logout.reset();
    leave = succeeds(allAgree) ? Leave::Given : Leave::TakenBack;
    if (leave == Leave::Given)
        QTimer::singleShot(longestLogout, takeLeaveBack);
    else
        session.cancel();
}

// Desktops store the command as a text. Xfce parts its words by commas and others by lines, without quotes: the name of
// a book could go on as a switch there.
QString inOneWord(const std::string& argument)
{
    const QString text = QString::fromStdString(argument);
    const bool isSafe = std::ranges::none_of(text, [](QChar c) { return c == ',' || c < ' '; });
    return isSafe ? text : "file://" + QUrl::toPercentEncoding(text, "/");
}

// By "-session", which Qt takes out, the desktop knows the program again.
void tellHowToReturn(QSessionManager& session)
{
    const std::vector<std::string> arguments = argumentsAfterLogin();
    QStringList command{QCoreApplication::applicationFilePath(), "-session",
                        session.sessionId() + '_' + session.sessionKey()};
    for (const std::string& argument : arguments)
        command += inOneWord(argumentForOthers(argument));
    // Qt cuts off as many bytes of each word as its letters take beyond one each.
    for (QString& word : command)
        word += QString(word.toUtf8().size() - word.size(), QChar(0));
    session.setRestartCommand(command);
    session.setRestartHint(arguments.empty() ? QSessionManager::RestartNever : QSessionManager::RestartIfRunning);
}

class SessionEvents : public QObject {
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::KeyPress:
        case QEvent::InputMethod:
        case QEvent::MouseButtonPress:
        case QEvent::Drop:
        case QEvent::Close:
            takeLeaveBack();
            return false;
        case QEvent::Quit:
            isRequestWaiting = true;
            queueOfThread().arrived();
            return true;
        case QEvent::SockAct:
            if (!receiver->parent() || !receiver->parent()->inherits("QSmSocketReceiver"))
                return false;
            if (!isNoting)
                logout.reset();
            else if (!logout)
                logout.emplace();
            return isNoting;  // comes again
        default:
            return false;
        }
    }
};

// By default a program exits where it stands when its session manager goes, as it does at the end of a logout while
// books are still saved. Qt has loaded the library, and goes on listening: there must be nothing to hear.
void outliveSessionManager()
{
    using Connection = void*;
    using Handler = void (*)(Connection);
    static int (*descriptorOf)(Connection);
    void* const library = dlopen("libICE.so.6", RTLD_LAZY | RTLD_NOLOAD);
    if (!library)
        return;
    descriptorOf = reinterpret_cast<int (*)(Connection)>(dlsym(library, "IceConnectionNumber"));
    const auto setHandler = reinterpret_cast<Handler (*)(Handler)>(dlsym(library, "IceSetIOErrorHandler"));
    setHandler([](Connection gone) {
        const int silence = eventfd(0, EFD_CLOEXEC);
        dup3(silence, descriptorOf(gone), O_CLOEXEC);
        close(silence);
    });
}

// When its display goes, Qt ends the process where it stands, after a warning. With Wayland other threads do so, too:
// they leave it to this one.
void saveBeforeQtExits()
{
    static QtMessageHandler usual;
    usual = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& context, const QString& text) {
        usual(type, context, text);
        if (!text.startsWith("The X11 connection broke") && !text.startsWith("The Wayland connection"))
            return;
        constexpr unsigned longestWay = 30, longestSave = 600;  // seconds; a stick or a network drive may be slow
        alarm(longestWay);
        while (!isUiThread()) {
            wakeQt();
            pause();
        }
        leaveQt();
        alarm(longestSave);
        succeeds([] {
            saveWithoutDisplay();
            return true;
        });
    });
}

// A second one ends the process at once, and so does the first where no window of the program has ended it.
void noteSignal(int signal)
{
    // A terminal that closes says so more than once, and to several threads at a time.
    static std::atomic<bool> terminalHasGone = false;
    if (signal == SIGHUP && terminalHasGone.exchange(true))
        return;
    isRequestWaiting = true;
    (void)!write(signalPipe[1], "", 1);
}

void listenForSignals()
{
    struct sigaction before, action{};
    action.sa_handler = noteSignal;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        action.sa_flags = SA_RESTART | (signal == SIGHUP ? 0 : int(SA_RESETHAND));
        // "nohup" has a program ignore it, and so does a shell for what runs in the background.
        if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler != SIG_IGN)
            sigaction(signal, &action, nullptr);
    }
}

}

void SetArgumentsAfterLogin(std::vector<std::string> (*arguments)()) { argumentsAfterLogin = arguments; }
void SetEndWithoutDisplay(void (*save)()) { saveWithoutDisplay = save; }

bool IsEndAsked() { return isRequestWaiting || desktopHasGone(); }

bool HasLogoutWaited(std::chrono::seconds patience) { return logout && logout->hasWaited(patience); }

void hearEndRequests(QGuiApplication& application)
{
    application.installEventFilter(new SessionEvents(&application));
    QObject::connect(&application, &QGuiApplication::commitDataRequest, answerSession);
    // Before either request Qt has told a command without our arguments.
    QObject::connect(&application, &QGuiApplication::commitDataRequest, tellHowToReturn);
    QObject::connect(&application, &QGuiApplication::saveStateRequest, tellHowToReturn);
    outliveSessionManager();
    saveBeforeQtExits();
    if (pipe2(signalPipe, O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    auto* const notifier = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, &application);
    QObject::connect(notifier, &QSocketNotifier::activated, [] {
        char byte;
        while (read(signalPipe[0], &byte, 1) == 1) {}
        queueOfThread().arrived();
    });
    listenForSignals();
    // What reads our output may be gone before us. Not ignored, as programs that we start would inherit that.
    std::signal(SIGPIPE, [](int) {});
}

void limitEnd()
{
    constexpr int longest = 5000;
    QTimer::singleShot(longest, [] {
        std::signal(SIGTERM, SIG_DFL);
        raise(SIGTERM);
    });
}

bool isAnsweringEnd() { return isBeingAsked; }

void settleEndRequests()
{
    if (isBeingAsked)
        return;
    if (leave == Leave::TakenBack) {
        leave = Leave::None;
        succeeds([] { return tellWindows(false); });
    }
    if (!isRequestDue())
        return;
    if (!succeeds([] { return (leave == Leave::Given || allAgree()) && tellWindows(true); }))
        return listenForSignals();
    limitEnd();
}

}
