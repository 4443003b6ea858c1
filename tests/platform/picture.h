// Compares with a picture that was looked at. VELLUMIA_PICTURES=<folder> writes
// what is drawn now.
#pragma once

#include <QImage>

#include <cstdlib>

inline bool looksLike(const QImage& now, const char* name)
{
    if (const char* folder = std::getenv("VELLUMIA_PICTURES"))
        now.save(QString("%1/%2.png").arg(folder, name));
    return now == QImage(QString(TEST_FOLDER "/pictures/%1.png").arg(name)).convertToFormat(QImage::Format_RGB32);
}
