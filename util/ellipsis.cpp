// Paths made short enough to be shown: "C:\...\readme.txt".

#include "util/ellipsis.h"

#include "common/guards.h"
#include "platform/font.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/inner/paths.h"
#include "util/paths.h"
#include "util/resultblocks.h"

namespace util {
namespace {

// Both script entries supply a way to measure text, in bytes or in pixels of a font, and shortened
// checks their arguments and packs the answer. The work is done in shortenedPath, which keeps the
// root and as much of the end as fits around the dots. Where that leaves too little room it falls
// back to the file name, and then to a cut name unless the style forbids it.
constexpr std::string_view gap = "\\...\\", cut = "...";

std::string_view trimmed(std::string_view text)
{
    const size_t first = text.find_first_not_of(' ');
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

// "C:" or "\\server\share"; empty for other paths.
std::string_view rootOf(std::string_view path)
{
    // "C:\a" gives "C:", without the separator, because the gap brings its own.
    if (!path.starts_with("\\\\"))
        return path.size() > 2 && path.substr(1, 2) == ":\\" ? path.substr(0, 2) : std::string_view();
    const size_t share = path.find('\\', 2);
    // A path without a share or with an empty server name has no root.
    if (share == path.npos || share == 2)
        return {};
    // The share may be the end of the path; min then turns npos into its length.
    const size_t end = std::min(path.find('\\', share + 1), path.size());
    return end == share + 1 ? std::string_view() : path.substr(0, end);
}

// Where the letter in front of a place begins.
size_t letterBefore(std::string_view text, size_t place)
{
    // CharPrev steps over whole characters, so a double-byte letter is never split.
    return size_t(CharPrev(text.data(), text.data() + place) - text.data());
}

std::optional<std::string> shortenedName(std::string_view name, size_t limit, const TextMeasure& measure)
{
    // Goes from the longest beginning down: "readme.txt" with a limit of 6 bytes gives "rea...".
    // Nothing comes back if not even one letter fits beside the dots.
    for (size_t length = name.size(); length > 0; length = letterBefore(name, length))
        if (measure(name.substr(0, length)) + measure(cut) <= limit)
            return std::string(name.substr(0, length)).append(cut);
    return std::nullopt;
}

OSSTRING32 shortened(const char* path, int limit, EllipsisStyle style, const TextMeasure& measure)
{
    const auto failed = [](FileCode code) { return OSSTRING32(uint16_t(code)); };
    if (!path || !*path)
        return failed(FILE_NO_PATH);
    if (std::string_view(path).size() >= 260)
        return failed(FILE_LONG_NAME);
    // Limits of 0 and below stop here, since a negative one would turn huge as size_t.
    const auto result = limit > 0 ? shortenedPath(path, size_t(limit), style, measure) : std::nullopt;
    return result ? OSSTRING32_Create(result->c_str(), 0, nullptr) : failed(FILE_FAILED);
}

}

std::optional<std::string> shortenedPath(std::string_view path, size_t limit, EllipsisStyle style,
                                         const TextMeasure& measure)
{
    path = trimmed(path);
    const std::string_view root = rootOf(path);
    if (path.size() < 3 || isUrl(path) || root.empty())
        return std::nullopt;
    if (measure(path) <= limit)
        return std::string(path);

    const size_t lastSeparator = FindLastSeparator(path, "\\");
    const std::string_view name = path.substr(lastSeparator + 1);
    const size_t nameSize = measure(name);
    // With keepFileName a name wider than the limit passes on and is returned whole below.
    if (nameSize > limit && !style.keepFileName)
        return shortenedName(name, limit, measure);
    const size_t around = measure(root) + measure(gap);
    if (around + nameSize > limit)
        return std::string(name);

    // The tail grows to the left while it fits.
    size_t kept = lastSeparator;
    for (size_t place = lastSeparator; place > root.size();) {
        // Steps back by a folder or by a letter. For "C:\work\docs\readme.txt" and 22 bytes, whole
        // folders reach "docs\readme.txt", as 15 + 7 = 22; "work" would make it 27.
        place = style.wholeFolders ? FindLastSeparator(path.substr(0, place), "\\") : letterBefore(path, place + 1) - 1;
        if (measure(path.substr(place + 1)) + around > limit)
            break;
        kept = place;
    }
    // The tail reaches back to the root, so the dots would stand for nothing.
    if (kept <= root.size())
        return std::string(path);
    std::string_view tail = path.substr(kept + 1);
    // A tail cut inside a folder name follows the dots directly, without a separator.
    const std::string_view middle = style.wholeFolders ? gap : gap.substr(0, gap.size() - 1);
    // Happens where the path has a doubled separator.
    if (middle.ends_with('\\') && tail.starts_with('\\'))
        tail.remove_prefix(1);
    // Narrow dots may make room for more characters than the path has.
    const size_t longest = path.size() - root.size() - middle.size();
    if (tail.size() > longest)
        tail.remove_prefix(tail.size() - longest);
    return std::string(root).append(middle).append(tail);
}

}

using namespace util;

OSSTRING32 GetEllipsisByCharCount32(int limit, const char* path, int keepFileName, int wholeFolders)
{
    return shortened(path, limit, {keepFileName != 0, wholeFolders != 0},
                     [](std::string_view text) { return text.size(); });
}

OSSTRING32 GetEllipsisByFont32(const char* face, int points, int bold, int italic, const char* path, int widthTwips,
                               int keepFileName, int wholeFolders)
{
    const HDC context = CreateCompatibleDC(0);
    // A negative height asks for the size of the characters themselves: 12 points at 96 dots per
    // inch give -16.
    const HFONT font = CreateFont(-MulDiv(points, GetDeviceCaps(context, LOGPIXELSY), 72), 0, 0, 0,
                                  bold ? FW_BOLD : FW_NORMAL, italic != 0, 0, 0, 0, 0, 0, 0, 0, face);
    const HGDIOBJ before = SelectObject(context, font);
    const AtExit release([&] {
        // The font has to leave the context before it can be deleted.
        SelectObject(context, before);
        DeleteObject(font);
        DeleteDC(context);
    });
    // An inch has 1440 twips, so 2880 at 96 dots per inch are 192 pixels. The product is taken in
    // 64 bits so that it can't overflow.
    const int limit = int(int64_t{GetDeviceCaps(context, LOGPIXELSX)} * widthTwips / 1440);
    return shortened(path, limit, {keepFileName != 0, wholeFolders != 0}, [&](std::string_view text) {
        SIZE extent;
        GetTextExtentPoint(context, text.data(), int(text.size()), &extent);
        return size_t(extent.cx);
    });
}
