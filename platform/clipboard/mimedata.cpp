// The names of clipboard formats, and their data on the way to other programs and back.

#include "platform/inner/mimedata.h"

#include "common/globalblock.h"
#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"

#include <QImage>
#include <QMimeData>
#include <QUrl>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace platform {
namespace {

constexpr char ownPrefix[] = "application/x-vellumia;format=\"";

std::mutex namesLock;
std::map<uint32_t, std::string> names;

uint32_t richTextFormat() { return RegisterClipboardFormat("Rich Text Format"); }

// Only given: Qt's reader of markup opens files that it names, and doesn't survive all of it.
uint32_t htmlFormat() { return RegisterClipboardFormat("HTML"); }

uint32_t fileNameFormat() { return RegisterClipboardFormat("FileName"); }

// In the order to ask for: a BMP has black where the picture was transparent. Qt would take any that the desktop has a
// reader for, and those of drawings open what these name.
constexpr const char* pictureTypes[] = {"image/png", "image/bmp", "image/gif", "image/jpeg"};

QString mimeTypeOf(uint32_t format)
{
    if (format == richTextFormat())
        return "text/rtf";
    if (format == htmlFormat())
        return "text/html";
    const std::string name = GetClipboardFormatName(format);
    return name.empty() ? QString() : ownPrefix + QString::fromStdU16String(Wide(name)) + '"';
}

uint32_t formatOf(const QString& type)
{
    if (type.startsWith("text/plain"))
        return CF_TEXT;
    if (type == "text/rtf")
        return richTextFormat();
    if (type == "text/uri-list")
        return fileNameFormat();
    if (std::ranges::count(pictureTypes, type))
        return CF_DIB;
    if (!type.startsWith(ownPrefix) || !type.endsWith('"'))
        return 0;
    const std::u16string name = type.chopped(1).mid(qsizetype(std::size(ownPrefix) - 1)).toStdU16String();
    return RegisterClipboardFormat(Bytes(std::u16string_view(name)).c_str());
}

HGLOBAL blockOf(std::string_view bytes, size_t zerosBehind)
{
    GlobalBlock block(bytes.empty() ? 0 : GlobalAlloc(GHND, bytes.size() + zerosBehind));
    if (block)
        std::memcpy(block.bytes().data(), bytes.data(), bytes.size());
    return block.release();
}

void exportPicture(QMimeData& outside, const QByteArray& packed)
{
    const QByteArray file = makeBitmapFile(packed);
    if (file.isEmpty())
        return;
    outside.setData("image/bmp", file);
    // Qt makes PNG of it for whoever asks.
    outside.setImageData(QImage::fromData(file, "BMP"));
}

HGLOBAL importPicture(const QMimeData& outside)
{
    for (const char* const type : pictureTypes)
        if (const HGLOBAL picture = outside.hasFormat(type) ? readPictureData(outside.data(type)) : 0)
            return picture;
    return 0;
}

}

uint32_t RegisterClipboardFormat(const char* name)
{
    const uint32_t format = RegisterWindowMessage(name);
    const std::lock_guard hold(namesLock);
    if (format)
        names.try_emplace(format, name);
    return format;
}

std::string GetClipboardFormatName(uint32_t format)
{
    const std::lock_guard hold(namesLock);
    const auto found = names.find(format);
    return found == names.end() ? "" : found->second;
}

void exportFormat(QMimeData& outside, uint32_t format, HGLOBAL data)
{
    const QString type = mimeTypeOf(format);
    if (type.isEmpty() && format != CF_TEXT && format != CF_DIB)
        return;
    const LockedGlobal block(data);
    QByteArray bytes(reinterpret_cast<const char*>(block.bytes().data()), qsizetype(block.bytes().size()));
    if (format == CF_TEXT)
        outside.setText(QString::fromStdU16String(Wide(bytes.constData())).replace("\r\n", "\n"));
    else if (format == fileNameFormat())
        outside.setUrls({QUrl::fromLocalFile(QString::fromStdString(NativePath(bytes.constData())))});
    else if (format == CF_DIB)
        exportPicture(outside, bytes);
    else if (format == htmlFormat())
        outside.setHtml(QString::fromStdU16String(Wide(bytes.constData())));
    else
        outside.setData(type, format == richTextFormat() && bytes.endsWith('\0') ? bytes.chopped(1) : bytes);
}

std::vector<uint32_t> importableFormats(const QMimeData& outside)
{
    const QStringList types = outside.formats();  // asks the other program, which may hang
    std::vector<uint32_t> formats;
    for (const QString& type : types)
        if (const uint32_t format = formatOf(type); format && !std::ranges::count(formats, format))
            formats.push_back(format);
    // Some programs give a page of the web without its words; a picture has none.
    if (types.contains("text/html") && !std::ranges::count(formats, CF_TEXT) && !std::ranges::count(formats, CF_DIB))
        formats.push_back(CF_TEXT);
    return formats;
}

HGLOBAL importFormat(const QMimeData& outside, uint32_t format)
{
    if (format == CF_DIB)
        return importPicture(outside);
    if (format == CF_TEXT) {
        QString text = outside.hasText() ? outside.text() : textOfMarkup(outside.html());
        text.replace("\r\n", "\n").replace("\n", "\r\n");
        return blockOf(InCodePage(text.toStdU16String()), 1);
    }
    if (format == fileNameFormat()) {
        const QString file = outside.urls().value(0).toLocalFile();
        return file.isEmpty() ? 0 : blockOf(DrivePath(file.toStdString()), 1);
    }
    // Another process may spell the name with other capitals.
    for (const QString& type : outside.formats())
        if (formatOf(type) == format)
            return blockOf(outside.data(type).toStdString(), format == richTextFormat() ? 1 : 0);
    return 0;
}

}
