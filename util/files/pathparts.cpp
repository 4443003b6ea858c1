// Paths and URLs as texts.

#include "util/inner/paths.h"

#include "common/characters.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/paths.h"

#include <vector>

namespace util {
namespace {

// What stands at a place where a path may be divided.
enum class Prefix { None, Colon, Share, Slash, Backslash, SameFolder, FolderAbove, Scheme };

constexpr bool isSeparator(char c) { return c == '\\' || c == '/'; }

Prefix prefixAt(std::string_view text)
{
    // Must come before the test for a colon, which "://" would pass too.
    if (text.starts_with("://"))
        return Prefix::Scheme;
    if (text.starts_with(':'))
        return Prefix::Colon;
    if (text.empty() || !isSeparator(text[0]))
        return Prefix::None;
    // The separator behind the dot is required: "\.name" is a plain backslash followed by a name,
    // and a closing "\." stays as it is.
    if (text.size() > 2 && text[1] == '.' && isSeparator(text[2]))
        return Prefix::SameFolder;
    if (text.size() > 3 && text.substr(1, 2) == ".." && isSeparator(text[3]))
        return Prefix::FolderAbove;
    if (text.starts_with("\\\\"))
        return Prefix::Share;
    return text[0] == '/' ? Prefix::Slash : Prefix::Backslash;
}

constexpr size_t lengthOf(Prefix prefix)
{
    // In the order of the enum, so a new kind needs its length at the same place. SameFolder and
    // FolderAbove leave out their closing separator, which is then read as the start of the next
    // part.
    constexpr size_t lengths[] = {0, 1, 2, 1, 1, 2, 3, 3};
    return lengths[size_t(prefix)];
}

// In bytes. The second one may look like a separator.
size_t lengthOfLetter(std::string_view text) { return text.size() > 1 && IsDBCSLeadByte(uint8_t(text[0])) ? 2 : 1; }

constexpr bool divides(Prefix prefix) { return prefix == Prefix::Slash || prefix == Prefix::Backslash; }

}

// Puts one backslash between the two, whether folder ends in a separator or name starts with one:
// "C:\a" and "\b" give "C:\a\b". An empty folder gives a path from the root.
std::string joined(std::string_view folder, std::string_view name)
{
    if (!name.empty() && isSeparator(name[0]))
        name.remove_prefix(1);
    std::string path(folder);
    if (!EndsInSeparator(path))
        path += '\\';
    return path += name;
}

std::string_view folderOf(std::string_view path)
{
    const size_t end = FindLastSeparator(path, "\\:");
    if (end == path.npos)
        return {};
    // A colon belongs to the folder and a backslash doesn't: "C:b.txt" gives "C:" and "C:\a\b.txt"
    // gives "C:\a". The result is a view into path and lives no longer than its text.
    return path.substr(0, end + (path[end] == ':'));
}

std::string_view fileNameOf(std::string_view path)
{
    size_t before = FindLastSeparator(path, "\\/");
    // The colon matters just where there is no slash or backslash, as in "C:b.txt".
    if (before == path.npos)
        before = path.rfind(':');
    return path.substr(before == path.npos ? 0 : before + 1);
}

// Resolves "\.\" and "\..\" in one pass from left to right. Each separator written to out is
// remembered with its place, so that a step up can cut out back to it. The result is nullopt when
// the step would leave the root, server or share.
std::optional<std::string> normalised(std::string_view path)
{
    struct Separator {
        size_t place;
        Prefix kind;
    };
    std::vector<Separator> separators;
    std::string out;
    while (!path.empty()) {
        const Prefix prefix = prefixAt(path);
        const size_t length = lengthOf(prefix);
        switch (prefix) {
        case Prefix::None:
            // Whole letters are copied, or the second byte of a double-byte letter could be taken
            // for a separator.
            out += path.substr(0, lengthOfLetter(path));
            path.remove_prefix(lengthOfLetter(path));
            continue;
        case Prefix::SameFolder:
            break;
        case Prefix::FolderAbove: {
            if (separators.empty()) {
                out.clear();
                break;
            }
            const Separator last = separators.back();
            separators.pop_back();
            const bool isShare = !separators.empty() && separators.back().kind == Prefix::Share;
            // "C:\..\x" fails because the last separator is the colon, and "\\server\share\..\x"
            // because the one before the last opens the share.
            if (!divides(last.kind) || isShare)
                return std::nullopt;
            // In "C:\a\b\..\c" the last separator stands at place 4, so out shrinks from "C:\a\b"
            // to "C:\a" and the rest, "\c", is added next.
            out.resize(last.place);
            break;
        }
        default:
            separators.push_back({out.size(), prefix});
            out += path.substr(0, length);
        }
        path.remove_prefix(length);
    }
    return out;
}

std::string relativeTo(std::string_view base, std::string_view name)
{
    const bool isAbsolute = (!name.empty() && isSeparator(name[0])) || (name.size() > 1 && name[1] == ':');
    // Just a relative name is put behind a base that is a URL; in the other cases the name comes
    // back unchanged.
    if (!isUrl(base) || isAbsolute || isUrl(name))
        return std::string(name);
    base = base.substr(0, base.find_first_of("?#"));
    std::string folder(base.substr(0, FindLastSeparator(base, "\\/") + 1));
    if (folder.ends_with("://"))  // "http://museum" lies in the first one of its server
        folder.append(base, folder.size()) += '/';
    // "Sonata in C#.wav" is a file; in a URL the rest would be a place in it.
    for (const char sign : name)
        folder += sign == '#' ? "%23" : std::string(1, sign);
    return folder;
}

// Spaces around the name and one pair of quotes around it are allowed. An empty or blank name
// passes.
bool hasValidCharacters(std::string_view name)
{
    const size_t first = name.find_first_not_of(' ');
    if (first == name.npos)
        return true;
    name = name.substr(first, name.find_last_not_of(' ') - first + 1);
    // The size test keeps a lone quote from counting as both ends of a pair.
    if (name.size() > 1 && name.front() == '"' && name.back() == '"')
        name = name.substr(1, name.size() - 2);
    return FindSeparator(name, 0, notInPaths) == name.npos;
}

// Checks each part between backslashes against the eight-and-three form and returns the code of
// the first offence. A drive and one backslash at the start are skipped. An empty part, as between
// two backslashes, is refused.
int checkDosName(std::string_view name)
{
    if (name.size() > 1 && name[1] == ':')
        name.remove_prefix(2);
    if (name.starts_with('\\'))
        name.remove_prefix(1);
    for (bool more = true; more;) {
        const size_t end = name.find('\\');
        const std::string_view part = name.substr(0, end);
        more = end != name.npos;
        name.remove_prefix(more ? end + 1 : 0);
        if (part == "." || part == "..")
            continue;

        const size_t dot = part.find('.');
        const std::string_view base = part.substr(0, dot);
        const std::string_view extension = dot == part.npos ? "" : part.substr(dot + 1);
        // The part is split at its first dot, so the second dot of "a.b.c" lands in the extension
        // and is refused.
        if (base.empty() || base.size() > 8 || extension.size() > 3 || extension.find('.') != extension.npos)
            return FILE_BAD_DOS_NAME;
        for (const char c : part) {
            const uint8_t known = characterTable[uint8_t(c)].flags & (CharacterInfo::Letter | CharacterInfo::Decimal);
            // The dot is in this list because the loop runs over the whole part, the dividing dot
            // included.
            if (!known && std::string_view("$%'_@{}~'!#().").find(c) == std::string_view::npos)
                return FILE_BAD_DOS_CHARACTER;
        }
    }
    return FILE_DONE;
}

}
