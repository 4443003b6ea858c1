// Objects drawn one by one and laid side by side, to compare with a picture that was looked at.
#pragma once

#include "pcode/property.h"
#include "platform/image.h"
#include "tests/base/book.h"
#include "tests/platform/picture.h"

#include <QPainter>

inline QImage rendered(const TestBook& book, VALUE object, COLORREF ground = RGB(200, 220, 200))
{
    const HBITMAP bitmap = HBITMAP(book.get(object, Property::RenderedBitmap, ground));
    BITMAP size;
    GetObject(bitmap, sizeof size, &size);
    QImage image(size.bmWidth, size.bmHeight, QImage::Format_RGB32);
    const HDC dc = CreateCompatibleDC(0);
    SelectObject(dc, bitmap);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const COLORREF colour = GetPixel(dc, x, y);
            image.setPixel(x, y, qRgb(GetRValue(colour), GetGValue(colour), GetBValue(colour)));
        }
    DeleteDC(dc);
    DeleteObject(bitmap);
    return image;
}

class Sheet {
public:
    Sheet(QSize cell, int columns, int rows)
        : image(cell.width() * columns, cell.height() * rows, QImage::Format_RGB32), cell_(cell), columns_(columns)
    {
        image.fill(qRgb(200, 220, 200));
    }

    void add(const QImage& picture)
    {
        QPainter(&image).drawImage(next_ % columns_ * cell_.width() + 2, next_ / columns_ * cell_.height() + 2,
                                   picture);
        ++next_;
    }

    QImage image;

private:
    QSize cell_;
    int columns_, next_ = 0;
};
