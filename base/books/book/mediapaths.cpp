// Where a book's media files are looked for: two lists of folders, for the hard disk and for
// CDs, kept among the book's user properties. Authors write them with placeholders for the
// book's folder and for the reader's CD drives.

#include "base/books/inner/bookparts.h"

#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/userproperties.h"
#include "base/store/trust.h"
#include "common/folderlists.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/config.h"
#include "util/messages.h"
#include "util/paths.h"

#include <string>

namespace base {
namespace {

// Stores the two lists as text with placeholders and turns them into real folders when they are
// read. runtimeForm puts the text in lower case, fills in the book's folder and then the CD
// drives; setMediaPath stores the placeholders as they are. fileOfClip looks for a file along the
// hard disk list, and clipFileFrom uses it to choose the name by which another book can find the
// same file. Texts are held below mediaPathSize or refused with MediaPathTooLong.
constexpr char hardDiskPaths[] = ":HDMEDIAPATH", cdPaths[] = ":CDMEDIAPATH", showConfirm[] = ":SHOWCONFIRM";
constexpr int bookPathText = 5757, cdromText = 5766;

const char* storedName(Property which)
{
    // The runtime properties have no text of their own: they read the same one and differ in what
    // getMediaPath does with it.
    return which == Property::HDMediaPath || which == Property::RuntimeHDMediaPath ? hardDiskPaths : cdPaths;
}

Result<std::string> loadPlaceholder(int message)
{
    char text[31] = {};
    // An empty placeholder must not get through, because a search for it would succeed at every
    // position.
    if (!LoadResStr(message, text, sizeof text) || !*text)
        return Status::NoMemory;
    return std::string(text);
}

// Each folder that exists as the disk spells it. Relative ones stay relative.
std::string LongPathList(std::string_view paths)
{
    std::string list;
    for (size_t start = 0; start <= paths.size();) {
        const size_t end = std::min(paths.find(';', start), paths.size());
        const std::string_view part = paths.substr(start, end - start);
        const std::string known = part.empty() || part.size() > mediaPathSize ? "" : GetLongPathName(part);
        // The disk's spelling is taken if it differs in case alone. If a short name such as
        // progra~1 comes back as a longer one, the part stays as written.
        list += lstrcmpi(known, part) == 0 ? known : part;
        // Adds the semicolon, or nothing after the last part. Empty parts survive, so "a;" comes
        // out as "a;".
        list += paths.substr(end, 1);
        start = end + 1;
    }
    return list;
}

std::string folderOf(std::string_view bookPath)
{
    const size_t separator = FindLastSeparator(bookPath);
    if (separator == bookPath.npos)
        return {};
    const bool isRoot = separator == 0 || bookPath[separator] == ':' || bookPath[separator - 1] == ':';
    return CharLower(bookPath.substr(0, separator + isRoot));
}

Result<std::string> folderOfBook(OP book, int errorLine)
{
    const BookEntry* const entry = BookFindByNumber(fileOfRecord(book));
    // The entry found by the file must hold this very record, or its path would be that of another
    // book.
    if (entry && entry->record == book)
        return folderOf(entry->path);
    internalError(errorLine);
    return Status::Failed;
}

Status replace(std::string& paths, size_t at, size_t length, std::string_view with, size_t room)
{
    paths.replace(at, length, with);
    // Below room, not equal to it, which leaves a place for the terminating zero: a room of 10
    // takes 9 characters.
    return paths.size() < room ? Status::Ok : Status::MediaPathTooLong;
}

Status expandBookFolder(std::string& paths, std::string_view folder, size_t room)
{
    TRY_SET(const std::string spelt, loadPlaceholder(bookPathText));
    // In lower case like the paths, which runtimeForm has converted; otherwise a placeholder spelt
    // differently wouldn't be found.
    const std::string placeholder = CharLower(spelt);
    // On behind the folder: its own name may hold the placeholder.
    for (size_t at = paths.find(placeholder); at != paths.npos; at = paths.find(placeholder, at + folder.size()))
        TRY(replace(paths, at, placeholder.size(), folder, room));
    return Status::Ok;
}

std::vector<std::string> cdRoots()
{
    std::vector<std::string> roots;
    for (char letter = 'a'; letter <= 'z'; letter++)
        if (std::string root = {letter, ':', '\\'}; GetDriveType(root) == DRIVE_CDROM)
            roots.push_back(std::move(root));
    return roots;
}

Result<std::string> runtimeForm(std::string_view written, std::string_view bookFolder, size_t room)
{
    std::string paths = CharLower(written);
    TRY(expandBookFolder(paths, folderForList(CharLower(bookFolder)), room));
    return expandCdDrives(paths, cdRoots(), room);
}

Result<std::string> loadText(OP book, const char* name)
{
    // One byte longer than the size given to the request, so the text ends in a zero even when it
    // fills that size.
    char text[mediaPathSize + 1] = {};
    auto request = USERPROPREQ::ofBytes(name, text, mediaPathSize);
    TRY(UserPropGet(book, bookOf(book).userProperties, &request));
    return std::string(text);
}

Status storeText(OP book, const char* name, const std::string& text)
{
    const auto request = USERPROPREQ::ofBytes(name, text.c_str(), text.size() + 1);
    return changeUserProperty(book, bookOf(book).userProperties, request).status();
}

}

Result<std::string> expandCdDrives(std::string paths, const std::vector<std::string>& roots, size_t room)
{
    TRY_SET(const std::string spelt, loadPlaceholder(cdromText));
    const std::string placeholder = CharLower(spelt);
    size_t at = paths.find(placeholder);
    if (at == paths.npos)
        return paths;
    // One comma behind the first placeholder makes commas the separator for the whole text;
    // otherwise it is the semicolon.
    const char separator = paths.find(',', at) != paths.npos ? ',' : ';';
    for (; at != paths.npos; at = paths.find(placeholder)) {
        const size_t behind = at + placeholder.size();
        const std::string remainder = paths.substr(behind, paths.find(separator, behind) - behind) + separator;
        if (remainder.size() >= mediaPathSize)
            return Status::MediaPathTooLong;
        // The last drive is followed by the remainder that is there already.
        std::string drives;
        // With CD for the placeholder and drives d and e, "CDclips;c:\x" has the remainder
        // "clips;". drives becomes "d:\clips;e:\", and the text "d:\clips;e:\clips;c:\x". Without
        // a CD drive the placeholder is simply taken out.
        for (const std::string& root : roots)
            drives += drives.empty() ? root : remainder + root;
        TRY(replace(paths, at, placeholder.size(), drives, room));
    }
    return paths;
}

std::string fileOfClip(const BookEntry& book, const std::string& place, const std::string& name)
{
    const auto found = [](const std::string& path) {
        // mayBeRead is asked first, so the disk isn't touched for a path that it refuses.
        const bool isThere = bookTrust.mayBeRead(path) && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES;
        return isThere ? GetLongPathName(GetFullPathName(path)) : "";
    };
    if (isWholePath(name))
        return found(name);
    const std::string own = WithoutFileName(place);
    const auto paths = loadText(book.record, hardDiskPaths);
    // If the list can't be read or grows too long, it counts as empty and the book's own folder is
    // still searched.
    const auto list = paths ? runtimeForm(*paths, folderOf(place), mediaPathSize) : paths;
    // The first folder that has the file wins. Relative folders start from the book's place, and
    // its own folder comes last.
    for (const std::string& folder : foldersIn(list.valueOr("")))
        if (std::string path = found((isWholePath(folder) ? "" : own) + folder + '\\' + name); !path.empty())
            return path;
    return own.empty() ? "" : found(own + name);
}

std::string clipFileFrom(const BookEntry& book, const std::string& place, const BookEntry& holder,
                         const std::string& name)
{
    const std::string file = fileOfClip(holder, holder.path, name);
    const std::string there = isWholePath(name) ? "" : fileOfClip(book, place, name);
    // A book's files may have gone ahead of it. Where another book lies, a file of that name is its own.
    if (file.empty() || (!there.empty() && (&holder == &book || lstrcmpi(there, file) == 0)))
        return name;
    const std::string below(belowFolderOf(place, file).value_or(""));
    // The shorter path is used if looking it up from place leads back to the same file; otherwise
    // the whole path is given.
    return !below.empty() && lstrcmpi(fileOfClip(book, place, below), file) == 0 ? below : file;
}

Result<VALUE> getMediaPath(OP book, Property which, ENVPACKET* packet)
{
    constexpr int32_t keepsPathsAsStored = 2;
    TRY_SET(std::string paths, loadText(book, storedName(which)));
    if (which == Property::RuntimeHDMediaPath || which == Property::RuntimeCDMediaPath) {
        TRY_SET(const std::string folder, folderOfBook(book, 775));
        TRY_SET(paths, runtimeForm(paths, folder, mediaPathSize));
    }
    // Leaves the spelling alone when that bit of the test state is set.
    if (!(internalTestState() & keepsPathsAsStored))
        paths = LongPathList(paths);
    return StrToVALUE(packet, paths.c_str());
}

Status setMediaPath(OP book, Property which, const char* paths)
{
    const std::string list = LongPathList(paths ? paths : "");
    // The text and its zero together must stay below mediaPathSize. Null is stored as an empty
    // list.
    return list.size() + 1 < mediaPathSize ? storeText(book, storedName(which), list) : Status::MediaPathTooLong;
}

Status BookSetDefaultMediaPath(OP book)
{
    // The placeholder itself is stored, not the folder, so the list still fits after the book has
    // been moved.
    TRY_SET(const std::string placeholder, loadPlaceholder(bookPathText));
    return storeText(book, hardDiskPaths, placeholder);
}

Result<VALUE> BookRuntimeFolder(OP book, ENVPACKET* packet)
{
    TRY_SET(const std::string folder, folderOfBook(book, 388));
    return StrToVALUE(packet, folder.c_str());
}

// What is stored is the opposite: whether the question has been switched off.
bool getShowConfirm(OP book)
{
    const auto stored = UserPropGetText(book, bookOf(book).userProperties, showConfirm);
    // With nothing stored the answer is true, so a book asks until setShowConfirm has stored a
    // "1".
    return stored.empty() || stored.front() != std::byte{'1'};
}

Status setShowConfirm(OP book, bool confirms) { return storeText(book, showConfirm, confirms ? "0" : "1"); }

int ConvertToRuntimeMediaPath(STATUS* status, const char* bookFolder, char* paths, uint32_t size)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const std::string converted, runtimeForm(paths, bookFolder ? bookFolder : "", size));
        // paths is input and output at once, and it is overwritten after the whole conversion has
        // succeeded; on an error the caller's text is unchanged.
        std::memcpy(paths, converted.c_str(), converted.size() + 1);
        return 1;
    });
}

}
