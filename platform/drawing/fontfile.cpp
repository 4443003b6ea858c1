// Qt tells the tables of a font, but not where its file lies. So the file is put together anew: a
// directory, then the tables, each filled up to four bytes. All numbers have their high byte first.

#include "platform/fontfile.h"

#include "platform/inner/font.h"
#include "platform/inner/fonttrial.h"
#include "platform/inner/wide.h"

#include <QDataStream>
#include <QFont>
#include <QIODevice>
#include <QRawFont>
#include <QtEndian>

#include <bit>
#include <cstring>
#include <functional>
#include <string_view>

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

QByteArray joined(const std::vector<Table>& tables)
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

// No others: fonts may have many, of any length.
QByteArray namesWith(const std::u16string& family, const std::u16string& style)
{
    constexpr quint16 format = 0, count = 2, textsAt = 6 + count * 12, windows = 3, unicode = 1, english = 0x409;
    QByteArray names;
    QDataStream out(&names, QIODevice::WriteOnly);
    out << format << count << textsAt;
    out << windows << unicode << english << quint16(1) << quint16(2 * family.size()) << quint16(0);
    out << windows << unicode << english << quint16(2) << quint16(2 * style.size()) << quint16(2 * family.size());
    for (const char16_t letter : family + style)
        out << quint16(letter);
    return names;
}

// FreeType isn't asked about a stranger's file before it is tried. Tables that lie upon each other could fill the
// memory.
class GivenTables {
public:
    explicit GivenTables(const QByteArray& file) : file_(file), left_(file.size()) {}

    QByteArray take(const char* tag)
    {
        constexpr quint32 firstOfCollectionAt = 12;
        const quint64 directory = file_.startsWith("ttcf") ? numberAt(firstOfCollectionAt) : 0;
        const quint64 end = directory + headBytes + (numberAt(directory + 4) >> 16) * entryBytes;
        for (quint64 entry = directory + headBytes; entry < end; entry += entryBytes)
            if (numberAt(entry) == qFromBigEndian<quint32>(tag)) {
                const QByteArray bytes = file_.mid(numberAt(entry + 8), numberAt(entry + 12));
                return (left_ -= bytes.size()) < 0 ? QByteArray() : bytes;
            }
        return {};
    }

private:
    quint32 numberAt(quint64 at) const
    {
        return at + 4 <= quint64(file_.size()) ? qFromBigEndian<quint32>(file_.constData() + at) : 0;
    }

    const QByteArray file_;
    qsizetype left_;
};

// With a family, for a stranger's. Each letter of it may bring a program that moves its points onto pixels, and runs
// for as long as it likes. Where a font has none, FreeType moves them itself.
QByteArray fileOf(const std::function<QByteArray(const char* tag)>& tableOf, const std::string& family = {},
                  const std::string& style = {})
{
    constexpr qsizetype longestProgramAt = 26, maxpBytes = 32;  // FreeType reads on behind a shorter one
    std::vector<Table> tables;
    for (const char* const tag : tags) {
        QByteArray bytes = tableOf(tag);
        if (!family.empty()) {
            if (tag == std::string_view("fpgm") || tag == std::string_view("prep"))
                continue;
            if (tag == std::string_view("maxp"))
                bytes = bytes.leftJustified(maxpBytes, '\0').replace(longestProgramAt, 2, "\0\0", 2);
            if (tag == std::string_view("name"))
                bytes = namesWith(Wide(family), Wide(style));
        }
        if (!bytes.isEmpty())
            tables.push_back({tag, std::move(bytes)});
    }
    // A font of coloured pictures has the other tables too, and would draw nothing.
    const bool hasOutlines = std::ranges::any_of(tables, [](const Table& table) {
        return table.tag == std::string_view("glyf") || table.tag == std::string_view("CFF ");
    });
    return hasOutlines ? joined(tables) : QByteArray();
}

std::vector<std::byte> bytesOf(const QByteArray& file)
{
    const auto bytes = std::as_bytes(std::span(file.constData(), size_t(file.size())));
    return {bytes.begin(), bytes.end()};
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
    return bytesOf(fileOf([&](const char* tag) { return raw.fontTable(tag); }));
}

std::vector<std::byte> GetHarmlessFont(std::span<const std::byte> fontFile, const std::string& family,
                                       const std::string& style)
{
    GivenTables given(QByteArray(reinterpret_cast<const char*>(fontFile.data()), qsizetype(fontFile.size())));
    const std::vector<std::byte> file =
        bytesOf(fileOf([&](const char* tag) { return given.take(tag); }, family, style));
    return drawsQuickly(file) ? file : std::vector<std::byte>();
}

}
