// Pictures in a PDF.

#include "platform/inner/pdf.h"

#include <QPainter>

#include <algorithm>

namespace platform {

// Gives equal pictures one QImage to share, so that Qt can put a repeated picture into the PDF
// once. They stand in order of use: a known one moves to the end, and the oldest go from the
// front.
const QImage& Pdf::stored(const QImage& picture)
{
    constexpr qsizetype mostBytes = 256 << 20;
    constexpr size_t mostPictures = 1000;  // each new one is compared with all
    if (const auto known = std::ranges::find(latest_, picture); known != latest_.end()) {
        std::rotate(known, known + 1, latest_.end());
        return latest_.back();
    }
    bytes_ += latest_.emplace_back(picture.copy()).sizeInBytes();  // its memory may be the caller's
    // The newest stays even if it alone is too large, for the caller gets a reference to it.
    for (; latest_.size() > 1 && (bytes_ > mostBytes || latest_.size() > mostPictures); latest_.pop_front())
        bytes_ -= latest_.front().sizeInBytes();
    return latest_.back();
}

void drawOnSheet(QPainter& sheet, const QRect& place, const QImage& picture)
{
    Pdf* const pdf = dynamic_cast<Pdf*>(sheet.device());
    sheet.drawImage(place, pdf ? pdf->stored(picture) : picture);
}

}
