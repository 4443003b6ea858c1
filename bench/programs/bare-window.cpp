// The yardstick for first-window.cpp: the same without any layer.

#include <QApplication>
#include <QPainter>
#include <QTimer>
#include <QWidget>

#include <unistd.h>

namespace {

class Window : public QWidget {
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), Qt::white);
        painter.setFont(QFont("Liberation Sans"));
        painter.drawText(20, 32, "First window");
        QTimer::singleShot(0, qApp, &QApplication::quit);
    }
};

}

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    Window window;
    window.setGeometry(100, 100, 600, 400);
    window.show();
    application.exec();
    return write(1, "!", 1) == 1 ? 0 : 1;
}
