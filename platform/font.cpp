// Fonts: which installed face stands for the one asked for, its sizes and widths.
//
// Widths come from the design and not from the hinted outlines: those change with
// smoothing and with the settings of the user's desktop, and stored lines must
// break alike everywhere.

#include "platform/inner/font.h"

#include "platform/inner/draw.h"
#include "platform/inner/handle.h"
#include "platform/inner/wide.h"
#include "platform/text.h"

#include <QCoreApplication>
#include <QFont>
#include <QFontDatabase>
#include <QFontInfo>

#include <atomic>
#include <cmath>
#include <cstring>
#include <map>

namespace platform {

namespace {

// Made at first use, so that it doesn't depend on the order in which globals are set up.
Table<const FontShape, Kind::Font>& fonts()
{
    static Table<const FontShape, Kind::Font> table;
    return table;
}

// Faces of equal widths.
constexpr struct {
    const char *asked, *used;
} standIns[] = {
    {"Arial", "Liberation Sans"},
    {"Courier", "Liberation Mono"},
    {"Courier New", "Liberation Mono"},
    {"Helv", "Liberation Sans"},
    {"MS Sans Serif", "Liberation Sans"},
    {"MS Shell Dlg", "Liberation Sans"},
    {"MS Shell Dlg 2", "Liberation Sans"},
    {"System", "Liberation Sans"},
    {"Times New Roman", "Liberation Serif"},
    {"Tms Rmn", "Liberation Serif"},
};

// For a height of 0. Negative heights give the size of the letters, positive ones that of the
// whole cell.
constexpr int defaultHeight = -16;      // 12 points

// What decides how a font looks.
struct Key {
    // Filled with zeros after the name; a name of 32 characters has no NUL.
    char face[32];
    int height;
    bool bold, italic;
    // The whole lfPitchAndFamily, pitch bits included, since choose() goes by both.
    uint8_t family;
    // Compares raw bytes, padding too, so a Key must be zeroed as a whole before it is filled. The
    // order means nothing beyond being consistent.
    friend bool operator<(const Key& a, const Key& b) { return std::memcmp(&a, &b, sizeof(Key)) < 0; }
};

struct Choice {
    std::string name;       // that programs hear
    QString family;
};

// Each thread compares it with its own cache's number, and so needs no lock on the caches of
// others.
std::atomic<uint32_t> generation = 0;   // counts added and removed fonts

// Raw fonts belong to the thread that made them, and must go before the outside
// library does.
struct Cache {
    std::map<Key, Typeface> faces;
    uint32_t generation = 0;
};

Cache& cache()
{
    // When fonts have changed, the next call empties the map, and references to its faces end with
    // it.
    thread_local Cache own;
    // Registered once, by whichever thread comes first. The routine clears the cache of the thread
    // that it runs on; other caches go with their threads.
    static const bool once = (qAddPostRoutine([] { cache().faces.clear(); }), true);
    (void)once;
    // Read once: were it read again for storing, a change in between would be missed.
    const uint32_t now = generation;
    if (own.generation != now) {
        own.faces.clear();
        own.generation = now;
    }
    return own;
}

// Answers the family as the database spells it, or an empty string.
QString installed(const QString& wanted)
{
    for (const QString& family : QFontDatabase::families())
        if (family.compare(wanted, Qt::CaseInsensitive) == 0)
            return family;
    return {};
}

QString text(const std::string& bytes) { return QString::fromStdU16String(Wide(bytes)); }

// The setting goes first, then the table, then the face itself, and last pitch and family. So
// Arial becomes Liberation Sans even where Arial is installed, and the program still hears
// "Arial". If the substitute isn't installed, the face asked for gets its turn.
Choice choose(const LOGFONT& font)
{
    // A name that fills the whole field has no NUL to stop at.
    const std::string asked(font.lfFaceName, strnlen(font.lfFaceName, sizeof font.lfFaceName));
    if (!asked.empty()) {
        std::string used = LayerSetting("Fonts", asked.c_str(), "");
        for (const auto& s : standIns)
            if (used.empty() && strcasecmp(s.asked, asked.c_str()) == 0)
                used = s.used;
        if (!used.empty())
            if (const QString found = installed(text(used)); !found.isEmpty())
                return {asked, found};
        if (const QString found = installed(text(asked)); !found.isEmpty())
            return {Bytes(found.toStdU16String()), found};
    }
    // The high four bits are the family, the low two the pitch. Fixed pitch outweighs the family:
    // 0x11, roman but fixed, gives Liberation Mono.
    const uint8_t family = font.lfPitchAndFamily & 0xF0;
    const char* const used = (font.lfPitchAndFamily & 3) == FIXED_PITCH || family == FF_MODERN ? "Liberation Mono"
        : family == FF_ROMAN ? "Liberation Serif" : "Liberation Sans";
    return {used, used};
}

// Letters by how often they occur, in thousandths: the average width that layouts
// of dialogs and fields were made for.
int averageWidth(const std::vector<double>& widths)
{
    // These add up to 834, and with 166 for the blank to 1000, so a font whose characters are all
    // 8 wide averages 8. Whoever changes one weight must keep that sum.
    constexpr int often[26] = {64, 14, 27, 35, 100, 20, 14, 42, 63, 3, 6, 35, 20, 56, 56, 17, 4, 49, 56, 71, 31, 10, 18, 3, 18, 2};
    double sum = widths[' '] * 166;
    for (size_t i = 0; i < 26; i++)
        sum += widths['a' + i] * often[i];
    return int(std::lround(sum / 1000));
}

QRawFont rawFont(const QString& family, const Key& key, int size, bool smooth, bool hinted = true)
{
    QFont font(family);
    // Qt refuses a pixel size of 0 or less.
    font.setPixelSize(std::max(1, size));
    // Widths are added up character by character, which kerning would contradict.
    font.setKerning(false);
    font.setBold(key.bold);
    font.setItalic(key.italic);
    font.setHintingPreference(hinted ? QFont::PreferFullHinting : QFont::PreferNoHinting);
    font.setStyleStrategy(smooth ? QFont::PreferAntialias : QFont::NoAntialias);
    return QRawFont::fromFont(font);
}

// Takes size, weight and slant from the key; the description serves choose() alone. What choose()
// reads there must be in the key, too, or different fonts would share one cached face. Settings
// are read here, so a change of them doesn't reach faces already made.
Typeface make(const LOGFONT& font, const Key& key)
{
    const Choice choice = choose(font);
    Typeface face;
    face.name = choice.name;
    // Of the design, like the widths: lines must be as high everywhere.
    const QRawFont large = rawFont(choice.family, key, 1000, false);
    const double above = large.ascent() / 1000, below = large.descent() / 1000;
    // A positive height covers ascent and descent together: with 0.9 above and 0.2 below, 22 gives
    // 22 / 1.1 = 20 for the letters.
    const int size = key.height < 0 ? -key.height : std::max(1, int(std::lround(key.height / (above + below))));
    if (key.height < 0) {
        // The 0.01 keeps a tiny excess from costing a row: 18.005 gives 18, not 19.
        face.ascent = int(std::ceil(above * size - 0.01));      // room for accents
        face.descent = int(std::lround(below * size));
    } else {
        // The descent takes what is left, so that both make up exactly the height asked for,
        // however they round: 18 and 4 for 22. The limit keeps the descent from going below 0.
        face.ascent = std::min(int(std::lround(above * size)), key.height);
        face.descent = key.height - face.ascent;
    }
    face.sharp = rawFont(choice.family, key, size, false);
    const bool smoothing = LayerSetting("Fonts", "Smooth", "1") != "0";
    face.smooth = smoothing ? rawFont(choice.family, key, size, true) : face.sharp;
    face.leading = std::max(0, face.height() - size);

    // Codes below 32 stay blanks, and so get the glyph and width of one.
    std::string bytes(256, ' ');
    for (int i = 32; i < 256; i++)
        bytes[size_t(i)] = char(i);
    const QList<quint32> glyphs = face.sharp.glyphIndexesForString(text(bytes));
    // Design metrics leave hinting out of the widths.
    const QList<QPointF> advances = face.sharp.advancesForGlyphIndexes(glyphs, QRawFont::UseDesignMetrics);
    std::vector<double> exact(256);
    for (int i = 0; i < 256; i++) {
        // Should there be fewer glyphs than bytes, the rest get glyph 0 and no width.
        const bool known = i < glyphs.size();
        face.glyphs[size_t(i)] = known ? glyphs[i] : 0;
        exact[size_t(i)] = known ? advances[i].x() : 0;
        // Rounded one by one, as text is measured by adding these up; the average is taken from
        // the exact ones.
        face.widths[size_t(i)] = int(std::lround(exact[size_t(i)]));
    }
    // Hinting lifts the accents of small capitals out of their cells, where they
    // would be cut off.
    face.soft = rawFont(choice.family, key, size, smoothing, false);
    // Upwards is negative here: with an ascent of 14, a glyph whose top is at -15 sticks out. The
    // ascent must be set before this.
    for (size_t i = 0x80; i < 256; i++)
        face.lifted[i] = face.sharp.boundingRect(face.glyphs[i]).top() < -face.ascent;
    face.average = std::max(1, averageWidth(exact));
    face.widest = *std::max_element(face.widths.begin(), face.widths.end());
    face.fixed = QFontInfo(QFont(choice.family)).fixedPitch();
    face.family = face.fixed ? FF_MODERN : choice.family.contains("Serif") ? FF_ROMAN : FF_SWISS;
    return face;
}

}

std::shared_ptr<const FontShape> fontOf(HFONT font)
{
    // Unsigned, so a handle below the first stock object wraps to a huge number and one comparison
    // is enough. Stock objects that aren't fonts give null.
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
    // The place in this list is the stock number less OEM_FIXED_FONT. Number 15 is no font, and
    // its null keeps 16 and 17 in their places.
    static const std::shared_ptr<const FontShape> made[] = {
        stock(12, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),       // 10: fixed
        stock(12, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),
        stock(13, FW_NORMAL, VARIABLE_PITCH | FF_SWISS, "MS Sans Serif"),
        stock(16, FW_BOLD, VARIABLE_PITCH | FF_SWISS, "System"),
        stock(16, FW_BOLD, VARIABLE_PITCH | FF_SWISS, "System"),        // 14: of the device
        nullptr,
        stock(15, FW_NORMAL, FIXED_PITCH | FF_MODERN, "Courier"),
        stock(-11, FW_NORMAL, VARIABLE_PITCH | FF_SWISS, "MS Shell Dlg"),
    };
    if (which < OEM_FIXED_FONT || which > DEFAULT_GUI_FONT)
        return {};
    return {GetStockObject(which), made[which - OEM_FIXED_FONT]};
}

// The reference points into this thread's cache. Further faces don't move it, but a call after
// fonts were added or removed may end it.
const Typeface& typefaceOf(const Context& context)
{
    const LOGFONT& font = context.font.object->description;
    Key key;
    // Clears the padding and the rest of the name, which the comparison of keys looks at.
    std::memset(&key, 0, sizeof key);
    for (size_t i = 0; i < sizeof key.face && font.lfFaceName[i]; i++)
        key.face[i] = font.lfFaceName[i];
    // A font that the scale would make vanish keeps a pixel.
    const int scaled = std::abs(context.deviceHeight(font.lfHeight));
    // The sign survives the scale, since it decides what the height means: -3 scaled to 0 becomes
    // -1. The default isn't scaled.
    key.height = font.lfHeight == 0 ? defaultHeight : font.lfHeight > 0 ? std::max(1, scaled) : -std::max(1, scaled);
    // There are but two weights: 400 is normal, 700 bold, and the line is drawn between them.
    key.bold = font.lfWeight > 550;
    key.italic = font.lfItalic != 0;
    key.family = font.lfPitchAndFamily;
    auto& faces = cache().faces;
    const auto found = faces.find(key);
    return found != faces.end() ? found->second : faces.emplace(key, make(font, key)).first->second;
}

void fontsChanged()
{
    generation++;
    // Empties this thread's cache at once; other threads notice at their next call.
    cache();
}

HFONT CreateFont(int height, int width, int escapement, int orientation, int weight, uint32_t italic, uint32_t underline,
                 uint32_t strikeOut, uint32_t characterSet, uint32_t outPrecision, uint32_t clipPrecision,
                 uint32_t quality, uint32_t pitchAndFamily, const char* face)
{
    // Any italic, underline or strikeOut but 0 counts as 1; the values after them are cut to eight
    // bits. Without a face the name stays empty, and pitch and family decide.
    LOGFONT font{height, width, escapement, orientation, weight, uint8_t(italic != 0), uint8_t(underline != 0),
                 uint8_t(strikeOut != 0), uint8_t(characterSet), uint8_t(outPrecision), uint8_t(clipPrecision),
                 uint8_t(quality), uint8_t(pitchAndFamily), {}};
    CopyText(font.lfFaceName, sizeof font.lfFaceName, face ? face : "");
    return CreateFontIndirect(&font);
}

HFONT CreateFontIndirect(const LOGFONT* description)
{
    // Keeps a copy of the description and looks for no face yet: typefaceOf does so when the font
    // is first used at some size.
    return fonts().add(std::make_shared<const FontShape>(FontShape{*description}));
}

}
