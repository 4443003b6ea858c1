// drag-file FILE: a small window at the right edge of a desktop, from which the file can be dragged as out of a file
// manager. Started by a test.

#include <QApplication>
#include <QDrag>
#include <QMimeData>
#include <QUrl>
#include <QWidget>

namespace {

class Source : public QWidget {
    void mousePressEvent(QMouseEvent*) override
    {
        auto* const file = new QMimeData;
        file->setUrls({QUrl::fromLocalFile(QCoreApplication::arguments().value(1))});
        auto* const drag = new QDrag(this);
        drag->setMimeData(file);
        drag->exec(Qt::CopyAction);
    }
};

}

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    Source source;
    source.setWindowTitle("drag-file");
    source.setGeometry(900, 600, 100, 100);
    source.show();
    return QApplication::exec();
}
