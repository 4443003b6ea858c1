// Clipboard formats as other programs know them.
#pragma once

#include "platform/types.h"

#include <vector>

class QByteArray;
class QMimeData;
class QString;

namespace platform {

// Nothing for a format that makes sense only within the process.
void exportFormat(QMimeData& outside, uint32_t format, HGLOBAL data);
// In the order of their owner's preference.
std::vector<uint32_t> importableFormats(const QMimeData& outside);
// A new block; 0 when the data are gone or damaged.
HGLOBAL importFormat(const QMimeData& outside, uint32_t format);

QString textOfMarkup(QString markup);

// As ReadPictureFile, from the bytes of such a file.
HGLOBAL readPictureData(QByteArray data);
// Of header, colour table and rows. Empty when the header is damaged.
QByteArray makeBitmapFile(const QByteArray& packed);

}
