// The yardstick for first-page.cpp: a window of the sample's size with a text in it.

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
    window.setGeometry(100, 100, 720, 480);
    window.show();
    application.exec();
    return write(1, "!", 1) == 1 ? 0 : 1;
}
