// Qt tells the tables of a font, but not where its file lies. So the file is put together anew: a
// directory, then the tables, each filled up to four bytes. All numbers have their high byte first.

#include "platform/fontfile.h"

#include "platform/inner/font.h"
#include "platform/inner/wide.h"
#include "platform/inner/worklimit.h"

#include <QDataStream>
#include <QFont>
#include <QIODevice>
#include <QPainterPath>
#include <QRawFont>
#include <QtEndian>

#include <bit>
#include <cstring>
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

// Names in old encodings are left out: fonts have them in Unicode as well.
QByteArray withMarkedFamilies(const QByteArray& names, char mark)
{
    constexpr quint16 headBytes = 6, recordBytes = 12, unicode = 0, singleByte = 1, windows = 3;  // platforms
    QDataStream in(names);
    quint16 format = 0, count = 0, textsAt = 0;
    in >> format >> count >> textsAt;
    QByteArray records, texts;
    QDataStream out(&records, QIODevice::WriteOnly);
    for (; count > 0 && !in.atEnd(); count--) {
        quint16 platform = 0, encoding = 0, language = 0, number = 0, length = 0, offset = 0;
        in >> platform >> encoding >> language >> number >> length >> offset;
        const bool isWide = platform == unicode || (platform == windows && (encoding <= 1 || encoding == 10));
        if (!isWide && platform != singleByte)
            continue;
        QByteArray text = names.mid(textsAt + offset, length);
        if (number == 1 || number == 16 || number == 21)  // the same family, of four styles and of more
            text.prepend(mark).prepend(isWide, '\0');
        if (texts.size() + text.size() > 0xFFFF)
            break;
        out << platform << encoding << language << number << quint16(text.size()) << quint16(texts.size());
        texts += text;
    }
    QByteArray head;
    QDataStream(&head, QIODevice::WriteOnly)
        << quint16(0) << quint16(records.size() / recordBytes) << quint16(headBytes + records.size());
    return head + records + texts;
}

// With a mark, for a stranger's. Each letter of it may bring a program that moves its points onto pixels, and runs for as long
// as it likes. Where a font has none, FreeType moves them itself.
QByteArray fileOf(const QRawFont& font, char familyMark = 0)
{
    constexpr qsizetype longestProgramAt = 26;  // in "maxp", whose short form is for fonts without any
    std::vector<Table> tables;
    for (const char* const tag : tags) {
        QByteArray bytes = font.fontTable(tag);
        if (familyMark) {
            if (tag == std::string_view("fpgm") || tag == std::string_view("prep"))
                continue;
            if (tag == std::string_view("maxp") && bytes.size() > longestProgramAt)
                bytes.replace(longestProgramAt, 2, "\0\0", 2);
            if (tag == std::string_view("name"))
                bytes = withMarkedFamilies(bytes, familyMark);
        }
        if (!bytes.isEmpty())
            tables.push_back({tag, std::move(bytes)});
    }
    // A font of coloured pictures has the other tables too, and would draw nothing.
    const bool hasOutlines = !font.fontTable("glyf").isEmpty() || !font.fontTable("CFF ").isEmpty();
    return hasOutlines ? joined(tables) : QByteArray();
}

std::vector<std::byte> bytesOf(const QByteArray& file)
{
    const auto bytes = std::as_bytes(std::span(file.constData(), size_t(file.size())));
    return {bytes.begin(), bytes.end()};
}

// Else whoever lists it draws each of its letters.
bool tellsWidths(const QRawFont& font)
{
    constexpr qsizetype countAt = 34;
    const QByteArray header = font.fontTable("hhea");
    return !font.fontTable("head").isEmpty() && header.size() >= countAt + 2
        && qFromBigEndian<quint16>(header.constData() + countAt) > 0;
}

// A letter may be made of others, and these of others again. FreeType draws all of them before anybody can look at the clock.
bool isOfFewParts(const QByteArray& places, const QByteArray& outlines, bool longPlaces, uint32_t glyph)
{
    constexpr size_t most = 1000;
    constexpr qsizetype partsAt = 10;
    enum : uint16_t { WordArguments = 1, Scaled = 8, Follows = 0x20, ScaledTwice = 0x40, Turned = 0x80 };
    const auto numberAt = [](const QByteArray& table, qsizetype at) {
        return at + 2 <= table.size() ? qFromBigEndian<quint16>(table.constData() + at) : quint16(0);
    };
    const auto placeOf = [&](uint32_t g) {
        return longPlaces ? qsizetype{numberAt(places, 4 * g)} << 16 | numberAt(places, 4 * g + 2)
                          : 2 * qsizetype{numberAt(places, 2 * g)};
    };
    std::vector<uint32_t> waiting{glyph};
    for (size_t seen = 0; !waiting.empty(); seen++) {
        if (seen + waiting.size() > most)
            return false;
        const uint32_t part = waiting.back();
        waiting.pop_back();
        // Those of a damaged font may lie in any order, and FreeType reads on behind the next one.
        const qsizetype start = placeOf(part);
        const bool hasParts = start != placeOf(part + 1) && int16_t(numberAt(outlines, start)) < 0;
        for (qsizetype at = start + partsAt; hasParts && at < outlines.size() && waiting.size() <= most;) {
            const uint16_t flags = numberAt(outlines, at);
            waiting.push_back(numberAt(outlines, at + 2));
            at += 4 + (flags & WordArguments ? 4 : 2);
            at += flags & Scaled ? 2 : flags & ScaledTwice ? 4 : flags & Turned ? 8 : 0;
            if (!(flags & Follows))
                break;
        }
    }
    return true;
}

bool isOfFewParts(const QRawFont& font)
{
    const QByteArray places = font.fontTable("loca"), outlines = font.fontTable("glyf"), head = font.fontTable("head");
    const bool longPlaces = head.size() > 51 && (head[50] != 0 || head[51] != 0);
    for (qsizetype glyph = 0; glyph < places.size() / (longPlaces ? 4 : 2); glyph++)
        if (!isOfFewParts(places, outlines, longPlaces, uint32_t(glyph)))
            return false;
    return true;
}

bool isQuick(const QByteArray& file)
{
    // FreeType has no room for the pixels of much larger ones, and Qt crashes then.
    constexpr int pixels = 40, largest = 5 * pixels;
    constexpr int mostCorners = 10'000;  // those of a large letter are filled anew each time
    // Those without hints first: to place the points of one letter, FreeType looks at many.
    for (const auto hinting : {QFont::PreferNoHinting, QFont::PreferFullHinting}) {
        const QRawFont font(file, pixels, hinting);
        const WorkLimit limit(std::chrono::milliseconds(500));  // some with Chinese letters take as long to open
        for (int letter = ' '; letter <= 0xFF; letter++)
            for (const uint32_t glyph :
                 font.glyphIndexesForString(QString::fromStdU16String(Wide(std::string(1, char(letter)))))) {
                const QSizeF size = font.boundingRect(glyph).size();
                if (std::max(size.width(), size.height()) > largest || limit.isOver()
                    || font.pathForGlyph(glyph).elementCount() > mostCorners)
                    return false;
            }
    }
    return true;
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
    return bytesOf(fileOf(QRawFont::fromFont(wanted)));
}

std::vector<std::byte> GetHarmlessFont(std::span<const std::byte> fontFile, char familyMark)
{
    const QByteArray given(reinterpret_cast<const char*>(fontFile.data()), qsizetype(fontFile.size()));
    const QRawFont font(given, 1, QFont::PreferNoHinting);
    const QByteArray file =
        font.isValid() && tellsWidths(font) && isOfFewParts(font) ? fileOf(font, familyMark) : QByteArray();
    return !file.isEmpty() && isQuick(file) ? bytesOf(file) : std::vector<std::byte>();
}

}
