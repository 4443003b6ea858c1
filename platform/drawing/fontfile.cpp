// Qt tells the tables of a font, but not where its file lies. So the file is put together anew: a
// directory, then the tables, each filled up to four bytes. All numbers have their high byte first.

#include "platform/fontfile.h"

#include "platform/inner/font.h"

#include <QDataStream>
#include <QFont>
#include <QIODevice>
#include <QRawFont>
#include <QtEndian>

#include <bit>
#include <cstring>
#include <span>

namespace platform {
namespace {

// Those that outlines, their hints and their placing need, in the order that the directory wants.
constexpr const char* tags[] = {"CFF ", "GDEF", "GPOS", "GSUB", "OS/2", "cmap", "cvt ", "fpgm", "gasp", "glyf",
                                "head", "hhea", "hmtx", "kern", "loca", "maxp", "name", "post", "prep"};
constexpr quint32 quadraticOutlines = 0x10000, cubicOutlines = 0x4F54544F;
constexpr quint16 headBytes = 12, entryBytes = 16;

struct Table {
    const char* tag;
    QByteArray bytes;

    QByteArray padded() const { return bytes + QByteArray(-bytes.size() & 3, '\0'); }
};

quint32 checksumOf(const QByteArray& padded)
{
    quint32 sum = 0;
    for (qsizetype at = 0; at < padded.size(); at += 4)
        sum += qFromBigEndian<quint32>(padded.constData() + at);
    return sum;
}

QByteArray fileOf(const std::vector<Table>& tables)
{
    QByteArray directory, contents;
    QDataStream out(&directory, QIODevice::WriteOnly);
    const auto count = quint16(tables.size()), searched = std::bit_floor(count);
    out << (std::strcmp(tables.front().tag, "CFF ") == 0 ? cubicOutlines : quadraticOutlines) << count
        << quint16(searched * entryBytes) << quint16(std::countr_zero(searched))
        << quint16((count - searched) * entryBytes);
    for (const Table& table : tables) {
        const QByteArray padded = table.padded();
        out << qFromBigEndian<quint32>(table.tag) << checksumOf(padded)
            << quint32(headBytes + count * entryBytes + contents.size()) << quint32(table.bytes.size());
        contents += padded;
    }
    return directory + contents;
}

}

std::vector<std::byte> GetFontData(const LOGFONT& font)
{
    const QString family = familyOfFace(font.lfFaceName);
    if (family.isEmpty())
        return {};
    QFont wanted(family);
    wanted.setBold(font.lfWeight >= FW_BOLD);
    wanted.setItalic(font.lfItalic != 0);
    const QRawFont raw = QRawFont::fromFont(wanted);
    std::vector<Table> tables;
    for (const char* const tag : tags)
        if (const QByteArray bytes = raw.fontTable(tag); !bytes.isEmpty())
            tables.push_back({tag, bytes});
    // A font of coloured pictures has the other tables too, and would draw nothing.
    const bool hasOutlines = !raw.fontTable("glyf").isEmpty() || !raw.fontTable("CFF ").isEmpty();
    const QByteArray file = hasOutlines ? fileOf(tables) : QByteArray();
    const auto bytes = std::as_bytes(std::span(file.constData(), size_t(file.size())));
    return {bytes.begin(), bytes.end()};
}

}
