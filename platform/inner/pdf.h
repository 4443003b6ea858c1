// The PDF that a printer's context draws.
#pragma once

#include <QImage>
#include <QPdfWriter>

#include <deque>

namespace platform {

// Qt knows a picture again by its object and stores that once. So a logo that stands on every page, and is made anew for
// each, takes the room of one.
class Pdf : public QPdfWriter {
public:
    using QPdfWriter::QPdfWriter;

    // The equal one that it has already, or else a copy. Valid until the next call.
    const QImage& stored(const QImage& picture);

private:
    std::deque<QImage> latest_;  // the last used at the end
    qsizetype bytes_ = 0;        // of all these
};

// The painter may be for a sheet, or for any other device.
void drawOnSheet(QPainter& sheet, const QRect& place, const QImage& picture);

}
