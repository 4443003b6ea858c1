// Which fonts there are, and fonts that come from files.

#include "platform/inner/font.h"

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <QFontDatabase>
#include <QPainterPath>

#include <cstring>
#include <map>
#include <mutex>

namespace platform {
namespace {

// Qt's number for each added file, and how often it was added.
struct Added {
    int number = -1, count = 0;
    QStringList families = {};  // Qt forgets them for a while when another file goes
};

// Keyed by the path that fontFileOf gives. Its users must hold addedFontsLock.
std::map<std::string, Added>& addedFonts()
{
    static std::map<std::string, Added> fonts;
    return fonts;
}

// Each once, without the maker that Qt adds where there are several.
QStringList allFamilies()
{
    QStringList families = QFontDatabase::families();
    for (QString& family : families)
        family = family.left(family.indexOf(" ["));
    families.removeDuplicates();
    return families;
}

// Any thread may be choosing a face.
std::mutex addedFontsLock;

// CreateScalableFontResource writes this mark and fontFileOf looks for it, so after a change the
// files already written are no longer recognised.
constexpr std::string_view resourceMark = "Font file: ";

// A small file of ours stands for the font that it names.
std::string fontFileOf(const char* path)
{
    const std::string native = NativePath(path);
    std::string text;
    if (FILE* const file = native.empty() ? nullptr : std::fopen(native.c_str(), "rb")) {
        char buffer[1024];
        text.assign(buffer, std::fread(buffer, 1, sizeof buffer, file));
        std::fclose(file);
    }
    // "Font file: C:\a.ttf" leads to the native path of C:\a.ttf. A file without the mark, or one
    // that can't be opened, is itself taken for the font.
    return text.starts_with(resourceMark) ? NativePath(text.substr(resourceMark.size())) : native;
}

// Qt crashes where FreeType has no room for the pixels of a letter, as in a damaged font that draws far off the place.
bool drawsInPlace(const QString& file)
{
    constexpr int size = 2048, farthest = 5 * size;
    const QRawFont font(file, size, QFont::PreferNoHinting);
    std::string letters;
    for (int letter = ' '; letter <= 0xFF; letter++)
        letters += char(letter);
    QList<quint32> glyphs = font.glyphIndexesForString(QString::fromStdU16String(Wide(letters)));
    glyphs.push_back(0);  // drawn for each letter that the font hasn't
    const QRectF room(-farthest, -farthest, 2 * farthest, 2 * farthest);
    // A blank has no outline, and contains() is false for its null rectangle, so it needs a test
    // of its own. A file that Qt can't load has no outlines either and is left for
    // addApplicationFont to refuse.
    return std::ranges::all_of(glyphs, [&](quint32 glyph) {
        const QRectF place = font.pathForGlyph(glyph).controlPointRect();
        return place.isNull() || room.contains(place);
    });
}

bool describe(HDC context, const std::string& name, const QString& family, const QString& style, ENUMLOGFONT& font,
              TEXTMETRIC& metrics)
{
    if (name.size() >= sizeof font.elfLogFont.lfFaceName)
        return false;
    font = {};
    font.elfLogFont.lfHeight = 16;
    font.elfLogFont.lfWeight = QFontDatabase::bold(family, style) ? FW_BOLD : FW_NORMAL;
    font.elfLogFont.lfItalic = QFontDatabase::italic(family, style);
    CopyText(font.elfLogFont.lfFaceName, sizeof font.elfLogFont.lfFaceName, name);
    const std::string styleName = Bytes(style.toStdU16String());
    CopyText(font.elfStyle, sizeof font.elfStyle, styleName);
    // Of the font itself, also where it stands in for another.
    const std::string ownName = Bytes(family.toStdU16String());
    CopyText(font.elfFullName, sizeof font.elfFullName, style == "Regular" ? ownName : ownName + ' ' + styleName);

    // A context of its own leaves the caller's selected font alone. The old font goes back in
    // before the handle is deleted, as a selected object mustn't be deleted.
    const HDC apart = CreateCompatibleDC(context);
    const HFONT handle = CreateFontIndirect(&font.elfLogFont);
    const HGDIOBJ before = SelectObject(apart, handle);
    const bool good = GetTextMetrics(apart, &metrics);
    SelectObject(apart, before);
    DeleteObject(handle);
    DeleteDC(apart);
    // The two fields use this bit in opposite senses: TMPF_FIXED_PITCH set means variable pitch.
    font.elfLogFont.lfPitchAndFamily =
        uint8_t((metrics.tmPitchAndFamily & 0xF0)
                | (metrics.tmPitchAndFamily & TMPF_FIXED_PITCH ? VARIABLE_PITCH : FIXED_PITCH));
    return good;
}

}

bool isAddedFamily(const QString& family)
{
    // The lock isn't recursive: code that holds it must not choose a face, since choose comes
    // here.
    const std::lock_guard hold(addedFontsLock);
    return std::ranges::any_of(
        addedFonts(), [&](const auto& file) { return file.second.families.contains(family, Qt::CaseInsensitive); });
}

int EnumFontFamilies(HDC context, const char* face, FONTENUMPROC call, LPARAM parameter)
{
    ENUMLOGFONT font;
    TEXTMETRIC metrics;
    int answer = 1;
    const bool listsAll = !face || !*face;
    for (const QString& family : listsAll ? allFamilies() : QStringList{familyOfFace(face)}) {
        // A face that another stands in for is there under its own name.
        std::string name = Bytes(family.toStdU16String());
        if (!listsAll && lstrcmpi(name, face) != 0)
            name = face;
        // An unknown face arrives as one empty family. It has no styles, so the callback isn't
        // called and the answer stays 1.
        QStringList styles = family.isEmpty() ? QStringList() : QFontDatabase::styles(family);
        if (listsAll)
            styles = styles.mid(0, 1);
        for (const QString& style : styles) {
            if (!describe(context, name, family, listsAll ? "Regular" : style, font, metrics))
                continue;
            // addedFontsLock isn't held here, so a callback that adds a font doesn't block.
            answer = call(&font, &metrics, TRUETYPE_FONTTYPE, parameter);
            if (answer == 0)
                return 0;
        }
    }
    return answer;
}

int AddFontResource(const char* path)
{
    const std::string file = fontFileOf(path);
    if (file.empty())
        return 0;
    const std::lock_guard hold(addedFontsLock);
    // Creates a missing entry with number -1 and count 0, so one whose file is refused must be
    // erased again below.
    Added& added = addedFonts()[file];
    if (added.count == 0 && drawsInPlace(QString::fromStdString(file)))
        added.number = QFontDatabase::addApplicationFont(QString::fromStdString(file));
    if (added.number < 0) {
        addedFonts().erase(file);
        return 0;
    }
    if (added.count++ == 0)
        added.families = QFontDatabase::applicationFontFamilies(added.number);
    // Can run under the lock because it only empties a cache and chooses no face.
    fontsChanged();
    // At least 1, as 0 means failure.
    return std::max(1, int(added.families.size()));
}

bool RemoveFontResource(const char* path)
{
    const std::lock_guard hold(addedFontsLock);
    // A resource file is read again here, so it must still name the same font for the entry to be
    // found.
    const auto found = addedFonts().find(fontFileOf(path));
    if (found == addedFonts().end())
        return false;
    // Each successful add needs its own removal: after two adds the first removal only brings the
    // count to 1.
    if (--found->second.count == 0) {
        // This thread's raw fonts must go before Qt drops the file; the entry goes last, as its
        // number is still needed.
        fontsChanged();
        QFontDatabase::removeApplicationFont(found->second.number);
        addedFonts().erase(found);
    }
    return true;
}

bool CreateScalableFontResource(uint32_t, const char* resource, const char* fontFile, const char* folder)
{
    std::string font = fontFile;
    if (folder && *folder)
        font = std::string(folder) + (EndsInSeparator(folder) ? "" : "\\") + fontFile;
    if (NativePath(font).empty() || GetFileAttributes(font.c_str()) == 0xFFFFFFFF)
        return false;
    const HANDLE file = CreateFile(resource, GENERIC_WRITE, 0, CREATE_NEW);  // never over another
    if (file == INVALID_HANDLE_VALUE)
        return false;
    // The path is stored as the program gave it, and made native when fontFileOf reads it.
    const std::string text = std::string(resourceMark) + font;
    uint32_t done;
    const bool written = WriteFile(file, text.data(), uint32_t(text.size()), &done);
    // Kept now because CloseHandle and DeleteFile may set an error of their own. A half-written
    // file is deleted, or CREATE_NEW would refuse the name at the next try.
    const uint32_t error = GetLastError();
    CloseHandle(file);
    if (!written) {
        DeleteFile(resource);
        SetLastError(error);
    }
    return written;
}

}
