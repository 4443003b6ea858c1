// For tests that drive a whole program from inside its own message loop.

#include "platform/inner/native.h"
#include "platform/test.h"

#include <QImage>

namespace platform {
namespace {

std::function<void()> whenIdle;

}

void TestWhenIdle(std::function<void()> function) { whenIdle = std::move(function); }

bool letTestAct(Queue& queue)
{
    if (!queue.ui || !whenIdle || isChooserAtWork())
        return false;
    // A sleep inside what the test starts is no idle moment.
    queue.emptyPeeks = 0;
    whenIdle();
    queue.arrived();
    return true;
}

bool TestWritePicture(const TestPicture& picture, const std::string& path)
{
    const QImage image(reinterpret_cast<const uchar*>(picture.pixels.data()), picture.width, picture.height,
                       QImage::Format_RGB32);
    return image.save(QString::fromStdString(path), "PNG");
}

}
