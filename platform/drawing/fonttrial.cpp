// Some kilobytes can describe letters that take hours, and FreeType looks at no clock. So a stranger's font is tried in
// a process of its own first, which the kernel ends.

#include "platform/inner/fonttrial.h"

#include "platform/inner/apart.h"
#include "platform/inner/clock.h"
#include "platform/inner/wide.h"
#include "platform/memory.h"
#include "platform/worklimit.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

#include <QCryptographicHash>

#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <set>
#include <string>
#include <utility>

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr int pixels = 40;

// For all fonts together, as a page may bring hundreds. Counted is the processor's time.
class Allowance {
public:
    std::chrono::nanoseconds left()
    {
        const auto now = std::chrono::milliseconds(ClockTime());
        return left_ = std::min(most, left_ + (now - std::exchange(asked_, now)) / 10);
    }
    void take(std::chrono::nanoseconds used) { left_ -= used; }

private:
    static constexpr std::chrono::nanoseconds most = 2s;

    std::chrono::milliseconds asked_ = 0s;
    std::chrono::nanoseconds left_ = most;
};

// Broken ones are drawn as nothing, but lack of memory only ends those that go on and on.
bool draws(FT_Face font, FT_UInt glyph, FT_Int32 hinting)
{
    constexpr int mostPoints = 10'000;  // those of a large letter are filled anew each time
    return FT_Load_Glyph(font, glyph, hinting) != FT_Err_Out_Of_Memory && font->glyph->outline.n_points <= mostPoints;
}

bool drawsAll(FT_Face font)
{
    for (FT_UInt glyph = 0; glyph < FT_UInt(font->num_glyphs); glyph++)
        if (!draws(font, glyph, FT_LOAD_NO_HINTING))
            return false;
    return true;
}

// Whoever lists fonts goes through all characters, as this does. The answer has the glyphs that pages are written in.
std::set<FT_UInt> findLetters(FT_Face font, const std::u16string& letters)
{
    constexpr FT_ULong firstSymbol = 0xF000;
    std::set<FT_UInt> glyphs{0};  // drawn for each letter that the font hasn't
    for (int map = 0; map < font->num_charmaps; map++) {
        FT_Set_Charmap(font, font->charmaps[map]);
        FT_UInt glyph = 0;
        for (FT_ULong character = FT_Get_First_Char(font, &glyph); glyph != 0;)
            character = FT_Get_Next_Char(font, character, &glyph);
        for (const char16_t letter : letters) {
            glyphs.insert(FT_Get_Char_Index(font, letter));
            if (font->charmap->encoding == FT_ENCODING_MS_SYMBOL)
                glyphs.insert(FT_Get_Char_Index(font, firstSymbol + letter));
        }
    }
    return glyphs;
}

bool drawsQuickly(FT_Face font, const std::set<FT_UInt>& letters)
{
    // FreeType has no room for the pixels of much larger ones, or of some far off their place, and Qt crashes then.
    constexpr FT_Pos largest = 5 * 64 * pixels;
    const auto drawsWell = [&](FT_UInt glyph) {
        if (!draws(font, glyph, FT_LOAD_DEFAULT))
            return false;
        FT_BBox place;
        FT_Outline_Get_CBox(&font->glyph->outline, &place);
        return std::max({-place.xMin, -place.yMin, place.xMax, place.yMax}) <= largest;
    };
    // What is found out with the first of them serves for all sizes.
    if (!std::ranges::all_of(letters, drawsWell))
        return false;
    const WorkLimit limit(250ms);
    return std::ranges::all_of(letters, [&](FT_UInt glyph) { return drawsWell(glyph) && !limit.isOver(); });
}

bool passes(std::span<const std::byte> file, const std::u16string& letters)
{
    FT_Library library = nullptr;
    FT_Face font = nullptr;
    if (FT_Init_FreeType(&library) != 0
        || FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(file.data()), FT_Long(file.size()), 0, &font)
            != 0
        || FT_Set_Pixel_Sizes(font, 0, pixels) != 0)
        return false;
    const auto* const header = static_cast<const TT_HoriHeader*>(FT_Get_Sfnt_Table(font, FT_SFNT_HHEA));
    // Whoever lists a font that doesn't tell widths draws each of its letters.
    return header && header->number_Of_HMetrics > 0 && drawsAll(font) && drawsQuickly(font, findLetters(font, letters));
}

void limitThisProcess(std::chrono::nanoseconds work)
{
    constexpr uint64_t mostMemory = 256 << 20;
    const auto seconds = rlim_t(std::ceil(std::chrono::duration<double>(work).count()));
    const rlimit processor{seconds, seconds};
    LimitMemory(mostMemory);
    setrlimit(RLIMIT_CPU, &processor);
}

std::chrono::nanoseconds durationOf(const timeval& time)
{
    return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
}

}

bool drawsQuickly(std::span<const std::byte> fontFile)
{
    // Who goes from page to page meets the same ones again and again.
    static std::set<QByteArray> known;
    const QByteArray hash = QCryptographicHash::hash(
        QByteArray::fromRawData(reinterpret_cast<const char*>(fontFile.data()), qsizetype(fontFile.size())),
        QCryptographicHash::Blake2b_256);
    if (known.contains(hash))
        return true;

    static Allowance allowance;
    const std::chrono::nanoseconds left = allowance.left();
    if (fontFile.empty() || left <= 0s)
        return false;
    std::string bytes;
    for (int letter = ' '; letter <= 0xFF; letter++)
        bytes += char(letter);
    const std::u16string letters = Wide(bytes);

    const WorkLimit own(left);  // to start a process is work, too
    const pid_t child = startApart([&] {
        limitThisProcess(left);
        return passes(fontFile, letters);
    });
    int state = 1;
    rusage used{};
    while (child > 0 && wait4(child, &state, 0, &used) < 0 && errno == EINTR) {}
    allowance.take(left - own.left() + durationOf(used.ru_utime) + durationOf(used.ru_stime));
    if (state == 0)
        known.insert(hash);
    return state == 0;
}

}
