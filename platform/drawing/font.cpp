// Fonts: which installed face stands for the one asked for, its sizes and widths.
//
// Widths come from the design and not from the hinted outlines: those change with
// smoothing and with the settings of the user's desktop, and stored lines must
// break alike everywhere.

#include "platform/inner/font.h"

#include "platform/inner/draw.h"
#include "platform/inner/handle.h"
#include "platform/inner/wide.h"
#include "platform/symbolfont.h"
#include "platform/text.h"

#include <QCoreApplication>
#include <QFont>
#include <QFontDatabase>
#include <QFontInfo>
#include <QPainterPath>
#include <QtEndian>

#include <atomic>
#include <cmath>
#include <cstring>
#include <map>

namespace platform {
namespace {

// Turns the description of a font into an installed family, its measures and the raw fonts that
// draw it. typefaceOf makes a key from the selected font and the scale of the context, and looks
// it up in the cache of the calling thread. On a miss, choose finds the family, makeDesign
// measures it unhinted at designSize, and Typeface scales those numbers to the height wanted. Raw
// fonts for drawing follow on first use. fontsChanged raises a counter, and a thread that finds it
// changed empties its cache.
Table<const FontShape, Kind::Font>& fonts() { return Table<const FontShape, Kind::Font>::lasting(); }

// Faces of equal widths, and one that has all the signs of "Symbol".
constexpr struct {
    const char *asked, *used;
} standIns[] = {
    {"Arial", "Liberation Sans"},          {"Courier", "Liberation Mono"},
    {"Courier New", "Liberation Mono"},    {"Helv", "Liberation Sans"},
    {"MS Sans Serif", "Liberation Sans"},  {"MS Shell Dlg", "Liberation Sans"},
    {"MS Shell Dlg 2", "Liberation Sans"}, {symbolFace, "DejaVu Sans"},
    {"System", "Liberation Sans"},         {"Times New Roman", "Liberation Serif"},
    {"Tms Rmn", "Liberation Serif"},
};

constexpr int defaultHeight = -16;  // 12 points

// What decides how a font looks. Without a height it names a design.
struct Key {
    char face[32];
    int height;
    bool bold, italic;
    uint8_t family;
    // Compares raw bytes, so padding and whatever follows the end of the face count too: a key
    // must be zeroed before it is filled. "Arial" and "arial" are two keys.
    friend bool operator<(const Key& a, const Key& b) { return std::memcmp(&a, &b, sizeof(Key)) < 0; }
};

struct Choice {
    std::string name;  // that programs hear
    QString family;
};

std::atomic<uint32_t> generation = 0;  // counts added and removed fonts

// Raw fonts belong to the thread that made them, and must go before the outside
// library does.
struct Cache {
    std::map<Key, Design> designs;
    std::map<Key, Typeface> faces;
    uint32_t generation = 0;

    void clear()
    {
        faces.clear();
        designs.clear();
    }
};

Cache& cache()
{
    thread_local Cache own;
    // Registered once for the process. Qt runs it as the application object goes, and it empties
    // the cache of that thread.
    static const bool once = (qAddPostRoutine([] { cache().clear(); }), true);
    (void)once;
    const uint32_t now = generation;
    if (own.generation != now) {
        // References that typefaceOf gave out on this thread end here, so none may be held across
        // a change of fonts.
        own.clear();
        own.generation = now;
    }
    return own;
}

// Gives the name as the database spells it, or an empty string. Without " [" left(-1) keeps the
// whole name.
QString installed(const QString& wanted)
{
    // One that several makers have installed is listed as "Family [Maker]" only.
    for (const QString& listed : QFontDatabase::families())
        if (const QString family = listed.left(listed.indexOf(" [")); family.compare(wanted, Qt::CaseInsensitive) == 0)
            return family;
    return {};
}

QString text(const std::string& bytes) { return QString::fromStdU16String(Wide(bytes)); }

Choice choose(const LOGFONT& font)
{
    const std::string asked(font.lfFaceName, strnlen(font.lfFaceName, sizeof font.lfFaceName));
    if (!asked.empty()) {
        std::string used = LayerSetting("Fonts", asked.c_str(), "");
        for (const auto& s : standIns)
            if (used.empty() && strcasecmp(s.asked, asked.c_str()) == 0)
                used = s.used;
        // A document that brings the font itself needs no stand-in.
        if (!used.empty() && !isAddedFamily(text(asked)))
            if (const QString found = installed(text(used)); !found.isEmpty())
                return {asked, found};
        if (const QString found = installed(text(asked)); !found.isEmpty())
            return {Bytes(found.toStdU16String()), found};
    }
    // The high four bits hold the family, the low two the pitch. Fixed pitch wins over the family.
    const uint8_t family = font.lfPitchAndFamily & 0xF0;
    const char* const used = (font.lfPitchAndFamily & 3) == FIXED_PITCH || family == FF_MODERN ? "Liberation Mono"
        : family == FF_ROMAN                                                                   ? "Liberation Serif"
                                                                                               : "Liberation Sans";
    return {used, used};
}

// Letters by how often they occur, in thousandths: the average width that layouts
// of dialogs and fields were made for.
double averageWidth(const std::array<double, 256>& widths)
{
    constexpr int often[26] = {64, 14, 27, 35, 100, 20, 14, 42, 63, 3,  6, 35, 20,
                               56, 56, 17, 4,  49,  56, 71, 31, 10, 18, 3, 18, 2};
    // The blank's 166 and the letters' 834 make 1000, so a font whose characters are all 1200 wide
    // has the average 1200.
    double sum = widths[' '] * 166;
    for (size_t i = 0; i < 26; i++)
        sum += widths['a' + i] * often[i];
    return sum / 1000;
}

// How often an outline turns back, up and down or sideways.
int turnsOf(const QPolygonF& outline, qreal (QPointF::*along)() const)
{
    // Starts at 2 because the loop doesn't see a turn at the closing point; the count is rather
    // too high than too low. A square with the heights 0, 0, 10, 10, 0 counts 3.
    int turns = 2;
    qreal last = 0;
    for (qsizetype i = 1; i < outline.size(); i++)
        if (const qreal way = (outline[i].*along)() - (outline[i - 1].*along)(); way != 0)
            turns += std::exchange(last, way) * way < 0;
    return turns;
}

bool isOrnate(const QPainterPath& letter)
{
    constexpr int mostTurns = 100;
    int upAndDown = 0, sideways = 0;
    for (const QPolygonF& outline : letter.toSubpathPolygons()) {
        upAndDown += turnsOf(outline, &QPointF::y);
        sideways += turnsOf(outline, &QPointF::x);
    }
    return std::max(upAndDown, sideways) > mostTurns;
}

// FreeType has no room for the sharp form of such a letter, and Qt crashes then.
bool hasOrnateLetter(const QRawFont& font, const Design& design)
{
    return std::ranges::any_of(design.glyphs, [&](quint32 glyph) { return isOrnate(font.pathForGlyph(glyph)); });
}

// With Look::Smooth the glyphs of the design aren't read, and makeDesign relies on that: it calls
// this before it has filled them. An ornate letter leads to one more call, which asks for Smooth
// and goes no deeper.
QRawFont rawFont(const Design& design, int size, Look look, QFont::HintingPreference hinting)
{
    QFont font(design.family);
    font.setPixelSize(size);
    font.setKerning(false);
    font.setBold(design.bold);
    font.setItalic(design.italic);
    font.setHintingPreference(hinting);
    font.setStyleStrategy(look == Look::Sharp ? QFont::NoAntialias : QFont::PreferAntialias);
    const QRawFont raw = QRawFont::fromFont(font);
    return look == Look::Sharp && hasOrnateLetter(raw, design) ? rawFont(design, size, Look::Smooth, hinting) : raw;
}

// It thickens the letters of a family without a bold cut, but not those of a fixed-pitch one.
bool lacksBold(const QRawFont& font)
{
    constexpr qsizetype isFixedPitchAt = 12, selectionAt = 62;
    constexpr uint16_t isBold = 0x20;
    // The font was asked for in bold, so a missing bold bit tells that only another cut was found.
    // A table that is absent or too short gives false.
    const QByteArray post = font.fontTable("post"), os2 = font.fontTable("OS/2");
    return post.size() >= isFixedPitchAt + 4 && qFromBigEndian<uint32_t>(post.constData() + isFixedPitchAt) != 0
        && os2.size() >= selectionAt + 2 && !(qFromBigEndian<uint16_t>(os2.constData() + selectionAt) & isBold);
}

// What the 256 characters show.
QString lettersOf(const Choice& face)
{
    const QString symbol = symbolFace;
    // A font of that name, which a book may bring along, has its letters where the code page has its own.
    if (text(face.name).compare(symbol, Qt::CaseInsensitive) == 0
        && face.family.compare(symbol, Qt::CaseInsensitive) != 0)
        return QString(32, ' ') + QString::fromUtf16(symbolLetters.data(), qsizetype(symbolLetters.size()));
    // Codes below 32 stay blanks, so that the index in the string is still the code of the
    // character.
    std::string bytes(256, ' ');
    for (int i = 32; i < 256; i++)
        bytes[size_t(i)] = char(i);
    return text(bytes);
}

// Whatever choose reads from the description, which is the face, pitch and family, must also be in
// the key, or fonts that differ would share one design.
Design makeDesign(const LOGFONT& font, const Key& key)
{
    const Choice choice = choose(font);
    Design design;
    design.name = choice.name;
    design.family = choice.family;
    design.bold = key.bold;
    design.italic = key.italic;
    const QRawFont raw = rawFont(design, designSize, Look::Smooth, QFont::PreferNoHinting);
    design.isThickened = design.bold && lacksBold(raw);
    design.ascent = raw.ascent();
    design.descent = raw.descent();

    const QList<quint32> glyphs = raw.glyphIndexesForString(lettersOf(choice));
    const QList<QPointF> advances = raw.advancesForGlyphIndexes(glyphs, QRawFont::UseDesignMetrics);
    for (int i = 0; i < 256; i++) {
        design.glyphs[size_t(i)] = i < glyphs.size() ? glyphs[i] : 0;
        design.widths[size_t(i)] = i < advances.size() ? advances[i].x() : 0;
    }
    design.average = averageWidth(design.widths);
    design.fixed = QFontInfo(QFont(choice.family)).fixedPitch();
    design.group = design.fixed ? FF_MODERN : choice.family.contains("Serif") ? FF_ROMAN : FF_SWISS;
    return design;
}

}

// Heights come from the design too: lines must be as high everywhere.
Typeface::Typeface(const Design& from, int height) : design(from)
{
    // A negative height is the size of the letters, a positive one the whole cell. If ascent and
    // descent together are 1.15 times designSize, -16 gives the size 16, and 16 gives 16 / 1.15 =
    // 13.9, so 14.
    size = height < 0 ? -height : std::max(1, int(std::lround(height * designSize / (design.ascent + design.descent))));
    const auto scaled = [&](double units) { return units * size / designSize; };
    if (height < 0) {
        // Taking off 0.01 keeps a trifle from costing a whole pixel: 14.004 becomes 14, but 14.2
        // becomes 15.
        ascent = int(std::ceil(scaled(design.ascent) - 0.01));  // room for accents
        descent = int(std::lround(scaled(design.descent)));
    } else {
        // The descent takes what the ascent leaves, so both together are exactly the height asked
        // for; the cap keeps the descent from going below 0. In a cell of 16, an ascent of 12.6
        // becomes 13 and leaves 3.
        ascent = std::min(int(std::lround(scaled(design.ascent))), height);
        descent = height - ascent;
    }
    leading = std::max(0, this->height() - size);
    for (size_t i = 0; i < widths.size(); i++)
        widths[i] = int(std::lround(scaled(design.widths[i])));
    average = std::max(1, int(std::lround(scaled(design.average))));
    widest = *std::max_element(widths.begin(), widths.end());
}

// What the rounded descent lacks at this scale, limited by the room free above the ascent. With a
// descent of 3.4 rounded to 3, an ascent of 12.4 in 13 and the scale 2, ceil(6.8) - 6 = 1 pixel is
// missing and floor(26 - 24.8) = 1 is spare, which gives 1 / 2 = 0.5 in unscaled units.
double Typeface::rise(double scale) const
{
    const double fine = size * scale / designSize;
    const double missing = std::ceil(design.descent * fine) - descent * scale;
    const double spare = std::floor(ascent * scale - design.ascent * fine);
    return std::max(0.0, std::min(missing, spare)) / scale;
}

const QRawFont& Typeface::font(Look look) const
{
    QRawFont& font = fonts_[size_t(look)];
    // Made at the first request and kept. This changes a member without a lock, which works
    // because typefaceOf gives each thread objects of its own.
    if (!font.isValid())
        font = rawFont(design, size, look, QFont::PreferFullHinting);
    return font;
}

const QRawFont& Typeface::plainFont(Look look) const
{
    QRawFont& font = plainFonts_[size_t(look)];
    if (!font.isValid())
        font = rawFont(design, size, look, QFont::PreferNoHinting);
    return font;
}

bool Typeface::isLifted(uint8_t c) const
{
    if (c < 0x80)
        return false;
    if (!asked_[c]) {
        asked_[c] = true;
        // Heights grow downwards from the baseline, so a top of -14.2 with an ascent of 13 sticks
        // out above.
        lifted_[c] = font(Look::Smooth).boundingRect(design.glyphs[c]).top() < -ascent;
    }
    return lifted_[c];
}

std::shared_ptr<const FontShape> fontOf(HFONT font)
{
    // Unsigned, so a handle below the stock ones wraps round to a large number and is looked up in
    // the table.
    const uint32_t which = font - GetStockObject(0);
    if (which <= DEFAULT_GUI_FONT)
        return stockObject<FontShape>(int(which)).object;
    return fonts().get(font);
}

template<> Selected<FontShape> stockObject(int which)
{
    // Cell heights, as programs have always found them.
    static const auto stock = [](int height, int weight, uint8_t family, const char* face) {
        FontShape font;
        font.description.lfHeight = height;
        font.description.lfWeight = weight;
        font.description.lfPitchAndFamily = family;
        std::strcpy(font.description.lfFaceName, face);
        return std::make_shared<const FontShape>(font);
    };
    static const std::shared_ptr<const FontShape> made[] = {
        stock(12, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),  // 10: fixed
        stock(12, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),
        stock(13, FW_NORMAL, VARIABLE_PITCH | FF_SWISS, "MS Sans Serif"),
        stock(16, FW_BOLD, VARIABLE_PITCH | FF_SWISS, "System"),
        stock(16, FW_BOLD, VARIABLE_PITCH | FF_SWISS, "System"),  // 14: of the device
        nullptr,
        stock(15, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),
        stock(-11, FW_NORMAL, VARIABLE_PITCH | FF_SWISS, "MS Shell Dlg"),
    };
    // Guards the index: made starts at number 10, so 13 reads made[3]. Number 15 passes and gives
    // its handle without a font.
    if (which < OEM_FIXED_FONT || which > DEFAULT_GUI_FONT)
        return {};
    return {GetStockObject(which), made[which - OEM_FIXED_FONT]};
}

// The context must have a font. The reference stays good while other faces are added, since a map
// doesn't move its entries, and ends when this thread's cache is emptied.
const Typeface& typefaceOf(const Context& context)
{
    const LOGFONT& font = context.font.object->description;
    Key key;
    std::memset(&key, 0, sizeof key);
    for (size_t i = 0; i < sizeof key.face && font.lfFaceName[i]; i++)
        key.face[i] = font.lfFaceName[i];
    // A font that the scale would make vanish keeps a pixel.
    const int scaled = std::abs(context.deviceHeight(font.lfHeight));
    // The sign comes from the description and not from the scaled value, so a mirrored context
    // doesn't turn a cell height into a letter height. Where deviceHeight gives 0, 13 becomes 1
    // and -11 becomes -1.
    key.height = font.lfHeight == 0 ? defaultHeight : font.lfHeight > 0 ? std::max(1, scaled) : -std::max(1, scaled);
    key.bold = font.lfWeight > 550;
    key.italic = font.lfItalic != 0;
    key.family = font.lfPitchAndFamily;
    Cache& known = cache();
    if (const auto found = known.faces.find(key); found != known.faces.end())
        return found->second;
    Key name = key;
    name.height = 0;
    auto design = known.designs.find(name);
    if (design == known.designs.end())
        design = known.designs.emplace(name, makeDesign(font, name)).first;
    return known.faces.try_emplace(key, design->second, key.height).first->second;
}

bool smoothsText() { return LayerSetting("Fonts", "Smooth", "1") != "0"; }

// Empty when the name that choose gives isn't the face asked for, as when it falls back on a
// general family for an unknown one.
QString familyOfFace(const std::string& face)
{
    LOGFONT font;
    CopyText(font.lfFaceName, sizeof font.lfFaceName, face);
    const auto [name, family] = choose(font);
    return lstrcmpi(name, face) == 0 ? family : QString();
}

void fontsChanged()
{
    generation++;
    // Empties this thread's cache at once, which RemoveFontResource needs; other threads follow at
    // their next access.
    cache();
}

HFONT CreateFont(int height, int width, int escapement, int orientation, int weight, uint32_t italic,
                 uint32_t underline, uint32_t strikeOut, uint32_t characterSet, uint32_t outPrecision,
                 uint32_t clipPrecision, uint32_t quality, uint32_t pitchAndFamily, const char* face)
{
    // The flags are compared with 0 before they are cut to a byte, as 256 would otherwise become
    // 0.
    LOGFONT font{height,
                 width,
                 escapement,
                 orientation,
                 weight,
                 uint8_t(italic != 0),
                 uint8_t(underline != 0),
                 uint8_t(strikeOut != 0),
                 uint8_t(characterSet),
                 uint8_t(outPrecision),
                 uint8_t(clipPrecision),
                 uint8_t(quality),
                 uint8_t(pitchAndFamily),
                 {}};
    CopyText(font.lfFaceName, sizeof font.lfFaceName, face ? face : "");
    return CreateFontIndirect(&font);
}

HFONT CreateFontIndirect(const LOGFONT* description)
{
    return fonts().add(std::make_shared<const FontShape>(FontShape{*description}));
}

}
