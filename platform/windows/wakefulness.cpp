// Desktops have a service that keeps the screen on for as long as a program holds it. Without a desktop there is only the
// X server, which forgets how long nobody has touched anything.

#include "platform/wakefulness.h"

#include "platform/inner/clock.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QGuiApplication>

#include <memory>
#include <xcb/xcb.h>

namespace platform {
namespace {

// One that isn't there isn't started.
QDBusPendingCall askDesktop(const char* method, const QVariantList& arguments)
{
    constexpr char service[] = "org.freedesktop.ScreenSaver";
    QDBusMessage question = QDBusMessage::createMethodCall(service, "/org/freedesktop/ScreenSaver", service, method);
    question.setArguments(arguments);
    question.setAutoStartService(false);
    return QDBusConnection::sessionBus().asyncCall(question);
}

// The answer may come after the film is over.
void letGo(const QDBusPendingCall& held)
{
    auto* const answer = new QDBusPendingCallWatcher(held, qApp);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer] {
        if (const QDBusPendingReply<uint> number = *answer; !number.isError())
            askDesktop("UnInhibit", {number.value()});
        answer->deleteLater();
    });
}

void resetScreenSaver()
{
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    xcb_connection_t* const server = x11 ? x11->connection() : nullptr;
    if (!server)
        return;
    xcb_force_screen_saver(server, XCB_SCREEN_SAVER_RESET);
    xcb_flush(server);
}

}

void KeepScreenOn(bool isNeeded)
{
    constexpr uint64_t interval = 10'000;
    static std::unique_ptr<const QDBusPendingCall> held;
    static uint64_t nextReset = 0;
    if (isNeeded && !held)
        held = std::make_unique<QDBusPendingCall>(
            askDesktop("Inhibit", {QString("Vellumia"), QString("A film is playing")}));
    if (!isNeeded && held)
        letGo(*std::exchange(held, nullptr));
    if (isNeeded && ClockTime() >= nextReset) {
        nextReset = ClockTime() + interval;
        resetScreenSaver();
    }
}

}
