// The user-interface thread's connection to the outside library: its start, its
// events, and waiting for them. No program code runs inside its event handlers.

#include "platform/inner/tree.h"

#include "common/guards.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QScreen>

namespace platform {

namespace {

std::unique_ptr<QApplication> application;
std::atomic<QAbstractEventDispatcher*> dispatcher = nullptr;
uint32_t uiThread = 0;

// Ends a wait in Qt: its own time limit doesn't wait.
class Alarm : public QObject {
public:
    explicit Alarm(uint32_t limit) { startTimer(int(std::min(limit, 0x7FFFFFFFu)), Qt::PreciseTimer); }
};

}

void StartQt(int& argc, char** argv)
{
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    QGuiApplication::setHighDpiScaleFactorRoundingPolicy(Qt::HighDpiScaleFactorRoundingPolicy::Floor);
    application = std::make_unique<QApplication>(argc, argv);
    QGuiApplication::setQuitOnLastWindowClosed(false);
    QApplication::setStyle("Fusion");
    QApplication::setCursorFlashTime(0);
    dispatcher = QAbstractEventDispatcher::instance();
    uiThread = threadNumber();
    queueOfThread();
}

void EndQt()
{
    dropWindowsOf(queueOfThread());
    dispatcher = nullptr;
    application.reset();
}

bool isUiThread()
{
    return uiThread != 0 && uiThread == threadNumber();
}

void wakeQt()
{
    if (QAbstractEventDispatcher* d = dispatcher)
        d->wakeUp();
}

void noteNative(Queue&)
{
    QCoreApplication::processEvents(QEventLoop::AllEvents);
}

void waitInQt(Queue& queue, uint32_t after, uint32_t limit)
{
    const uint32_t end = milliseconds() + limit;
    std::optional<Alarm> alarm;
    if (limit != forEver)
        alarm.emplace(limit);
    // Set before the test: who comes later sees it and wakes us.
    queue.sleepsInQt = true;
    AtExit awake([&] { queue.sleepsInQt = false; });
    while (queue.arrivals == after && !queue.anySent && (limit == forEver || int32_t(end - milliseconds()) > 0))
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
}

void RunForeign(const std::function<void()>& loop)
{
    // The outside library can't be left by an exception: it is kept until the
    // loop has ended.
    std::exception_ptr thrown;
    Queue& queue = queueOfThread();
    const auto serve = QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, [&] {
        try {
            runSent(queue);
        } catch (...) {
            if (!thrown)
                thrown = std::current_exception();
        }
    });
    queue.sleepsInQt = true;
    loop();
    queue.sleepsInQt = false;
    QObject::disconnect(serve);
    if (thrown)
        std::rethrow_exception(thrown);
}

SIZE screenSize()
{
    return {1024, 768};
}

RECT workArea()
{
    return {0, 0, 1024, 768};
}

void tellDesktop(Window&) {}
void captureChanged(Queue&) {}

void ShowDrawn() {}

}
