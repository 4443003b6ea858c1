// The user-interface thread's connection to Qt: its start, its
// events, and waiting for them. No program code runs inside its event handlers.

#include "platform/endrequest.h"
#include "platform/inner/look.h"
#include "platform/inner/native.h"
#include "platform/inner/scroll.h"
#include "platform/inner/startbyuser.h"
#include "platform/inner/wide.h"
#include "platform/inner/xserver.h"
#include "platform/monitor.h"
#include "platform/process.h"

#include "common/guards.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QScreen>
#include <QTimer>

#include <clocale>

namespace platform {
namespace {

// Not destroyed by exit(): Qt's own data would be gone before it.
QApplication* application = nullptr;
std::atomic<QAbstractEventDispatcher*> dispatcher = nullptr;
uint32_t uiThread = 0;
std::atomic<std::atomic<uint8_t>*> breakFlag = nullptr;
std::optional<std::chrono::seconds> (*closingPatience)() = [] { return std::optional(patienceWithClosing); };
bool (*hasRunEnded)() = [] { return false; };

// Ends a wait in Qt: its own time limit doesn't wait.
class Alarm : public QObject {
public:
    explicit Alarm(uint32_t limit) { startTimer(int(std::min(limit, 0x7FFFFFFFu)), Qt::PreciseTimer); }
};

// Pixels of the screen for each of a program, along a side.
double scaleOn(const char* platforms)
{
    qputenv("QT_QPA_PLATFORM", platforms);
    char name[] = "vellumia", *arguments[] = {name, nullptr};
    int count = 1;
    return QGuiApplication(count, arguments).devicePixelRatio();
}

RECT wholeScreen()
{
    const SIZE size = screenSize();
    return {0, 0, size.cx, size.cy};
}

// Or else the first.
const QScreen* screenWith(std::optional<POINT> point)
{
    const QScreen* const there = point ? QGuiApplication::screenAt(QPoint(point->x, point->y)) : nullptr;
    return there ? there : QGuiApplication::primaryScreen();
}

std::optional<POINT> middleOf(HWND window)
{
    RECT r;
    return GetWindowRect(window, &r) ? std::optional(POINT{(r.left + r.right) / 2, (r.top + r.bottom) / 2})
                                     : std::nullopt;
}

}

void StartQt(int& argc, char** argv)
{
    QGuiApplication::setHighDpiScaleFactorRoundingPolicy(Qt::HighDpiScaleFactorRoundingPolicy::PassThrough);
    // Without a display Qt would print a page about its plug-ins, and abort.
    const QtMessageHandler usual =
        qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString&) {
            if (type == QtFatalMsg) {
                std::fputs(
                    "Vellumia needs a display, and cannot open one. QT_QPA_PLATFORM=offscreen lets it run without.\n",
                    stderr);
                if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY"))
                    std::fputs("On this desktop it needs the package xwayland, or else qt6-wayland.\n", stderr);
                std::_Exit(EXIT_FAILURE);
            }
        });
    // Only with an X server can programs place their windows. But where that isn't scaled with the screen, the desktop
    // magnifies them, and all letters are blurred.
    constexpr const char *placing = "xcb;wayland", *sharp = "wayland;xcb";
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM",
                qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && scaleOn(sharp) > 1 && scaleOn(placing) <= 1 ? sharp
                                                                                                            : placing);
    // By this name task lists find the icon in "vellumia.desktop", whatever link the program was started through. The
    // end of an application, as scaleOn's, forgets it.
    QGuiApplication::setApplicationName("vellumia");
    QGuiApplication::setDesktopFileName("vellumia");
    noteStart();
    application = new QApplication(argc, argv);
    // Qt has taken the user's: letters, numbers and month names of the C library would follow it.
    std::setlocale(LC_ALL, "C.UTF-8");
    qInstallMessageHandler(usual);
    QGuiApplication::setQuitOnLastWindowClosed(false);
    QApplication::setStyle("Fusion");
    QApplication::setCursorFlashTime(0);
    followLookOfDesktop();
    // No window gets an event for it that would end a wait, and keys are lost until it is noted.
    if (desktopFrames()) {
        QObject::connect(application, &QGuiApplication::focusWindowChanged, [] { queueOfThread().arrived(); });
        askForSingleReleases();
        letFocusDecide();
        heedKeysOfDesktop();
        followFrames();
        hearEndRequests(*application);
    }
    dispatcher = QAbstractEventDispatcher::instance();
    uiThread = threadNumber();
    queueOfThread();
}

void EndQt()
{
    HideDragPicture();
    dropWindowsOf(queueOfThread());
    dispatcher = nullptr;
    delete std::exchange(application, nullptr);
}

void leaveQt()
{
    uiThread = 0;
    queueOfThread().ui = false;
}

bool isUiThread() { return uiThread != 0 && uiThread == threadNumber(); }

bool IsUiThreadIdle()
{
    const std::shared_ptr<Queue> queue = findQueue(uiThread);
    return queue && queue->sleepsInQt;
}

void SetBreakFlag(std::atomic<uint8_t>* flag) { breakFlag = flag; }
void SetClosingGuard(std::optional<std::chrono::seconds> (*patience)(), bool (*hasEnded)())
{
    closingPatience = patience;
    hasRunEnded = hasEnded;
}

bool IsBreakAsked()
{
    if (isUiThread() && hasRunEnded())
        return true;
    const std::atomic<uint8_t>* const flag = breakFlag;
    const uint8_t found = flag ? flag->load(std::memory_order_relaxed) : uint8_t{0};
    return found && (found != BreakMayBeAsked || UserWantsBreak(isUiThread() ? closingPatience() : std::nullopt));
}

bool UserWantsBreak(std::optional<std::chrono::seconds> patience, bool isLeaving)
{
    // What a busy script has changed last, such as a title that tells what it is at.
    if (isUiThread())
        tellInTime();
    // The thread that watches knows the keys of an X server, and for how long: who types capitals holds both for a
    // moment.
    static const bool isThreadBlind = QGuiApplication::platformName() != "xcb";
    std::atomic<uint8_t>* const flag = breakFlag;
    const uint8_t seen = flag ? flag->load(std::memory_order_relaxed) : uint8_t{0};
    const bool held = isThreadBlind ? GetAsyncKeyState(VK_LSHIFT) < 0 && GetAsyncKeyState(VK_RSHIFT) < 0
                                    : seen && seen != BreakMayBeAsked;
    // Only then: the desktop takes a program that takes events in for one that answers, and doesn't offer to end it.
    if (patience && isUiThread())
        noteOnly();
    const bool closes = !held && patience
        && (isUiThread()
                ? closingHasWaited(*patience) || HasLogoutWaited(*patience) || (isLeaving && inputHasWaited(*patience))
                : queueHere && queueHere->served && queueHere->served->isToEnd);
    // Until the thread that watches asks for another look. The next one looks itself where a window is to close, as
    // scripts of the user's own may hear of that, and at a logout, which waits for the end of a statement.
    const bool looksAgain = closes || (patience && isUiThread() && HasLogoutWaited(std::chrono::seconds(0)));
    uint8_t found = BreakMayBeAsked;
    if (flag)
        flag->compare_exchange_strong(found, looksAgain ? BreakMayBeAsked : uint8_t{held});
    return held || closes;
}

void wakeQt()
{
    if (QAbstractEventDispatcher* d = dispatcher)
        d->wakeUp();
}

void noteOnly()
{
    const Replaced noting(isNoting, true);
    QCoreApplication::processEvents(QEventLoop::AllEvents);
}

void HearSession()
{
    if (isUiThread())
        QCoreApplication::processEvents(QEventLoop::AllEvents);
}

void noteNative(Queue& queue)
{
    ShowDrawn();
    HearSession();
    settleNatives(queue);
    settleEndRequests();
    if (settleWayOut())
        limitEnd();
    blinkCaret(queue);
}

void waitInQt(Queue& queue, uint32_t after, uint32_t limit)
{
    // Without exec() Qt never carries out deleteLater().
    if (queue.depth == 0)
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    ShowDrawn();  // a frame may have been painted since the last look
    // The machine's clock, also while a test moves that of the timers.
    const auto now = [] { return std::chrono::steady_clock::now(); };
    const auto end = now() + std::chrono::milliseconds(limit);
    std::optional<Alarm> alarm;
    if (limit != forEver)
        alarm.emplace(limit);
    // Set before the test: who comes later sees it and wakes us.
    queue.sleepsInQt = true;
    AtExit awake([&] { queue.sleepsInQt = false; });
    while (queue.arrivals == after && !queue.anySent && (limit == forEver || now() < end))
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
}

// The work area and the whole screen, as the desktop last told them.
SIZE screenSize()
{
    static std::atomic<int> width = 0, height = 0;
    if (desktopFrames() && isUiThread()) {
        const QSize size = QGuiApplication::primaryScreen()->size();
        width = size.width();
        height = size.height();
    } else if (width == 0) {
        int x = 1024, y = 768;
        std::sscanf(LayerSetting("Screen", "Size", "1024x768").c_str(), "%d%*[ x,]%d", &x, &y);
        width = x;
        height = y;
    }
    return {width, height};
}

SIZE desktopSize()
{
    if (!desktopFrames() || !isUiThread())
        return screenSize();
    const QSize size = QGuiApplication::primaryScreen()->virtualSize();
    return {size.width(), size.height()};
}

// The desktop tells one area for all monitors. A panel between two of them takes the whole of the one beyond it.
RECT workArea(std::optional<POINT> around)
{
    if (!desktopFrames() || !isUiThread())
        return wholeScreen();
    const QScreen* const screen = screenWith(around);
    const QRect whole = screen->geometry(), left = screen->availableGeometry();
    const bool isOfPanelsHere = 2 * left.width() > whole.width() && 2 * left.height() > whole.height();
    return rectOf(isOfPanelsHere ? left : whole);
}

RECT WorkAreaOf(HWND window) { return workArea(middleOf(window)); }

RECT MonitorOf(HWND window)
{
    const std::optional<POINT> middle = IsWindowVisible(window) ? middleOf(window) : std::nullopt;
    return desktopFrames() && isUiThread() ? rectOf(screenWith(middle)->geometry()) : wholeScreen();
}

}
