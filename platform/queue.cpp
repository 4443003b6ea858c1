// The thread's messages and the outside library that brings its input.

#include "platform/inner/queue.h"

#include <QApplication>

#include <memory>

namespace platform {

namespace {
std::unique_ptr<QApplication> application;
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
}

void EndQt()
{
    application.reset();
}

}
