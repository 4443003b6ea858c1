// Pictures from files.

#include "platform/image.h"

#include "platform/inner/dib.h"
#include "platform/inner/image.h"
#include "platform/inner/mimedata.h"
#include "platform/inner/path.h"
#include "platform/memory.h"
#include "platform/picturefile.h"

#include <QBuffer>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QPainter>
#include <QtEndian>

namespace platform {
namespace {

HGLOBAL refused()
{
    SetLastError(ERROR_INVALID_DATA);
    return 0;
}

// The short header, masks, colours and rows in one block. Rows are given as they
// follow each other there.
HGLOBAL pack(const Dib& dib, const auto& rowAt)
{
    BITMAPINFOHEADER header;
    header.biWidth = dib.width;
    header.biHeight = dib.height;
    header.biBitCount = uint16_t(dib.bits);
    header.biCompression = dib.compression;
    header.biSizeImage = uint32_t(dib.imageBytes());
    header.biClrUsed = uint32_t(dib.colours.size());
    const size_t masks = dib.compression == BI_BITFIELDS ? sizeof dib.masks : 0;
    const size_t colours = dib.colours.size() * 4;
    const HGLOBAL block = GlobalAlloc(GHND, sizeof header + masks + colours + dib.imageBytes());
    if (!block)
        return 0;
    auto* to = static_cast<uint8_t*>(GlobalLock(block));
    const auto add = [&](const void* from, size_t bytes) {
        if (bytes)
            std::memcpy(to, from, bytes);
        to += bytes;
    };
    add(&header, sizeof header);
    add(dib.masks.data(), masks);
    for (const uint32_t colour : dib.colours) {
        const uint32_t entry = colour & 0xFFFFFF;
        add(&entry, 4);
    }
    if (dib.isPacked())
        add(rowAt(0), dib.packedBytes);
    else
        for (int y = 0; y < dib.height; y++)
            add(rowAt(y), dib.rowBytes());
    GlobalUnlock(block);
    return block;
}

// Kept as it is, but standing on its bottom row.
HGLOBAL readBitmapFile(const Bytes& file, size_t size)
{
    constexpr size_t fileHeader = 14;
    const std::optional<Dib> found = file.has(fileHeader) ? Dib::read(file.from(fileHeader)) : std::nullopt;
    const size_t place = found ? file.at<uint32_t>(10) : 0;
    if (!found || place < fileHeader || place > size || !isSmallPicture(found->width, found->height))
        return refused();
    Dib dib = *found;
    if (dib.isPacked() && dib.packedBytes == 0)
        dib.packedBytes = size - place;
    const Bytes rows = file.from(place);
    if (!rows.has(dib.imageBytes()) || (dib.isPacked() && !unpackRows(dib, rows, dib.height)))
        return refused();
    return pack(dib,
                [&](int y) { return rows.data() + size_t(dib.topDown ? dib.height - 1 - y : y) * dib.rowBytes(); });
}

// Where the first picture lies on the file's screen, when the file goes on to its end. The reader takes any part of
// one.
std::optional<QRect> findWholeGifPicture(const QByteArray& data)
{
    constexpr qsizetype fileHeader = 13, fileFlags = 10, pictureHeader = 10;
    const auto byteAt = [&](qsizetype place) { return uint8_t(place < data.size() ? data[place] : 0); };
    const auto wordAt = [&](qsizetype place) { return byteAt(place) | byteAt(place + 1) << 8; };
    const auto tableBytes = [](uint8_t flags) { return flags & 0x80 ? 6 << (flags & 7) : 0; };
    for (qsizetype at = fileHeader + tableBytes(byteAt(fileFlags)); at < data.size(); at++) {
        // Else an extension, with one byte for its kind. Both go on in pieces with a length in front.
        const bool isPicture = byteAt(at) == ',';
        const QRect place(wordAt(at + 1), wordAt(at + 3), wordAt(at + 5), wordAt(at + 7));
        at += isPicture ? pictureHeader + tableBytes(byteAt(at + pictureHeader - 1)) + 1 : 2;
        while (byteAt(at) != 0)
            at += 1 + byteAt(at);
        if (isPicture && at < data.size())
            return place;
        if (isPicture)
            break;
    }
    return {};
}

int countScansOfJpeg(const QByteArray& data)
{
    constexpr uint8_t firstWithLength = 0xC0, firstRestart = 0xD0, end = 0xD9, scan = 0xDA, filler = 0xFF;
    int scans = 0;
    for (qsizetype at = data.indexOf('\xFF', 2); at >= 0 && at + 4 <= data.size(); at = data.indexOf('\xFF', at)) {
        const auto marker = uint8_t(data[at + 1]);
        if (marker == end)
            break;
        scans += marker == scan;
        const bool hasLength = marker >= firstWithLength && marker != filler && (marker < firstRestart || marker > end);
        at += hasLength ? 2 + qFromBigEndian<quint16>(data.constData() + at + 2) : 1;
    }
    return scans;
}

// For each scan the reader goes through all pixels, however little it says. Photographs have ten or so.
bool isQuicklyRead(const QByteArray& jpeg, QSize size)
{
    constexpr int64_t mostPixels = 1 << 30, leastForScan = 1 << 20;
    return countScansOfJpeg(jpeg) * std::max(leastForScan, int64_t{size.width()} * size.height()) <= mostPixels;
}

QImage onWhite(const QImage& image, QRect part)
{
    if (!image.hasAlphaChannel() && part.contains(image.rect()))
        return image;
    QImage ground(image.size(), QImage::Format_RGB32);
    ground.fill(Qt::white);
    QPainter(&ground).drawImage(part, image, part);
    return ground;
}

// Desktops bring readers of other formats, too. Those of drawings follow what these name, be it a pipe.
QByteArray formatOf(const QByteArray& data)
{
    return data.startsWith("\x89PNG") ? "png"
        : data.startsWith("\xFF\xD8") ? "jpeg"
        : data.startsWith("GIF")      ? "gif"
                                      : "";
}

uint32_t onWhite(QRgb colour)
{
    const auto blend = [&](int value) { return uint32_t(value * qAlpha(colour) + 255 * (255 - qAlpha(colour))) / 255; };
    return 0xFF000000 | blend(qRed(colour)) << 16 | blend(qGreen(colour)) << 8 | blend(qBlue(colour));
}

HGLOBAL packImage(QImage image)
{
    Dib dib;
    dib.width = image.width();
    dib.height = image.height();
    if (image.depth() <= 8) {
        image.convertTo(image.depth() == 1 ? QImage::Format_Mono : QImage::Format_Indexed8);
        dib.bits = image.depth();
        for (const QRgb colour : image.colorTable())
            dib.colours.push_back(onWhite(colour));
        return pack(dib, [&](int y) { return image.constScanLine(dib.height - 1 - y); });
    }
    dib.bits = 24;
    image = onWhite(image, image.rect()).convertToFormat(QImage::Format_RGB32);
    NearestColour none({});
    std::vector<uint8_t> row(dib.rowBytes());
    return pack(dib, [&](int y) {
        packRow(dib, none, reinterpret_cast<const uint32_t*>(image.constScanLine(dib.height - 1 - y)), dib.width,
                row.data());
        return row.data();
    });
}

}

// The reader makes room for any length that a chunk claims, and unpacks all texts.
QByteArray pictureOfPng(const QByteArray& data)
{
    constexpr qsizetype signature = 8, aroundChunk = 12, kindAt = 4;
    QByteArray picture = data.left(signature);
    for (qsizetype at = signature; at + aroundChunk <= data.size();) {
        const QByteArray chunk = data.mid(at, aroundChunk + qFromBigEndian<quint32>(data.constData() + at));
        const QByteArray kind = chunk.mid(kindAt, 4);
        at += chunk.size();
        if (kind == "IHDR" || kind == "PLTE" || kind == "tRNS" || kind == "IDAT" || kind == "IEND")
            picture += chunk;
        if (kind == "IEND")
            return picture;
    }
    return {};
}

HGLOBAL ReadPictureFile(std::string_view path)
{
    const std::string native = NativePath(path);
    if (native.empty())
        return 0;
    QFile file(QString::fromStdString(native));
    // Reading a pipe or a device might never end.
    if (!QFileInfo(file).isFile() || !file.open(QIODevice::ReadOnly)) {
        SetLastError(file.exists() ? ERROR_ACCESS_DENIED : ERROR_FILE_NOT_FOUND);
        return 0;
    }
    if (file.size() > int64_t{mostPictureMegabytes} << 20)
        return refused();
    return readPictureData(file.readAll());
}

HGLOBAL ReadPictureBytes(std::string_view bytes) { return readPictureData({bytes.data(), qsizetype(bytes.size())}); }

HGLOBAL readPictureData(QByteArray data)
{
    if (data.startsWith("BM"))
        return readBitmapFile(Bytes(data.constData(), size_t(data.size())), size_t(data.size()));

    const QByteArray format = formatOf(data);
    if (format.isEmpty()) {
        const QImage image = imageOfPcx({reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())});
        return image.isNull() ? refused() : packImage(image);
    }
    // The reader fills up what is missing of a photograph.
    if (format == "jpeg" && data.lastIndexOf("\xFF\xD9") <= data.lastIndexOf("\xFF\xDA"))
        return refused();
    if (format == "png")
        data = pictureOfPng(data);
    const auto gifPicture = format == "gif" ? findWholeGifPicture(data) : QRect();
    if (!gifPicture)
        return refused();
    QBuffer buffer(&data);
    QImageReader reader(&buffer, format);
    reader.setAutoDetectImageFormat(false);
    const QSize size = reader.size();
    if (!size.isValid() || !isSmallPicture(size.width(), size.height())
        || (format == "jpeg" && !isQuicklyRead(data, size)))
        return refused();
    QImageReader::setAllocationLimit(mostPictureMegabytes);
    reader.setAutoTransform(true);  // cameras store which side was up
    QImage image = reader.read();
    // It had a table of colours, which the reader doesn't hand on. With transparency Qt would make a coarser one.
    // Around a picture that is smaller than its screen the reader puts the first colour.
    if (format == "gif")
        image =
            onWhite(image, *gifPicture).convertToFormat(QImage::Format_Indexed8, Qt::ThresholdDither | Qt::AvoidDither);
    return image.isNull() ? refused() : packImage(image);
}

QByteArray makeBitmapFile(const QByteArray& packed)
{
    constexpr int sizeAt = 2, rowsAt = 10, headBytes = 14;
    const std::optional<Dib> dib = Dib::read(Bytes(packed.constData(), size_t(packed.size())));
    if (!dib)
        return {};
    QByteArray file = QByteArray("BM").leftJustified(headBytes, '\0') + packed;
    qToLittleEndian(quint32(file.size()), file.data() + sizeAt);
    qToLittleEndian(quint32(headBytes + dib->headerBytes), file.data() + rowsAt);
    return file;
}

}
