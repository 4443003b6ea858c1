// mmSource: the file or device of a clip. A new source is tried out before the book gets it.

#include "runtime/books/inner/clips.h"

#include "base/model/book.h"
#include "base/model/loaded.h"
#include "base/store/trust.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "runtime/shared/references.h"
#include "util/paths.h"

namespace runtime {
namespace {

// The end of the path that was found, with as many folders as the name has.
std::string cutLike(std::string_view name, std::string_view found)
{
    // Such a name doesn't lie below the folder that was searched, so the path need not end like it.
    if (name.find("..") != name.npos || name.find_first_of(".\\/") == 0)
        return std::string(name);
    // Counts separators, so "films\a.avi" has one folder and "a.avi" none.
    const auto foldersIn = [](std::string_view path) {
        int count = 0;
        for (size_t at = 0; (at = FindSeparator(path, at)) != path.npos; at++)
            count++;
        return count;
    };
    // For the name "films\a.avi" and the found path "\media\films\a.avi" the counts are 1 and 3,
    // so two leading parts go, "\" and "media\", and "films\a.avi" is left. Without a surplus the
    // found path stays whole.
    for (int surplus = foldersIn(found) - foldersIn(name); surplus > 0; --surplus)
        found.remove_prefix(FindSeparator(found) + 1);
    return std::string(found);
}

// "": there is none that the running script may know of.
std::string findFile(const MPOPENPARMS& source)
{
    MPMEDIABLOCK block = blockOf(0);
    const std::string found = mpMediaFound(&block, &source);
    // A file that exists but may not be read looks just like a missing one to the callers.
    return bookTrust.mayBeRead(found) ? found : "";
}

// Takes over from the media what the definition lacks, or has of another source.
void fitToMedia(CLIPDEF& stored, MPMEDIABLOCK& block)
{
    stored.mediaType = uint16_t(mpMediaType(&block));
    // Only a definition without a format takes over the media's, and open points are then read in
    // that same unit. This has to precede the calls below, which try the values out on the media.
    if (stored.timeFormat == 0) {
        stored.timeFormat = uint16_t(mpMediaTimeformat(&block));
        if (stored.beginPoint == noMediaTime)
            stored.beginPoint = mpGetBeginPoint(&block);
        if (stored.endPoint == noMediaTime)
            stored.endPoint = mpGetEndPoint(&block);
    }
    // From here each stored value is tried on the open media and replaced if refused. The format
    // leads, because both points are measured in it: a refused begin becomes 0, a refused end the
    // real length.
    if (!mpSetTimeFormat(&block, TimeFormat(stored.timeFormat.get())))
        stored.timeFormat = uint16_t(mpMediaTimeformat(&block));
    if (!mpSetBeginPoint(&block, stored.beginPoint))
        stored.beginPoint = 0;
    if (!mpSetEndPoint(&block, stored.endPoint))
        stored.endPoint = mpRealLength(&block);
}

// Opens the source only to test it and to fit the definition, then closes it without a row in the
// table. A failure is raised here and leaves the book unchanged, since ClipSetSource stores only
// afterwards.
Status tryOut(CLIPDEF& stored, const MPOPENPARMS& source)
{
    MPMEDIABLOCK block = blockOf(0);
    if (!mayBePlayed(source))
        return raiseClipError(Status::MediaNotFound, source.file);
    if (!mpOpenMedia(&block, &source))
        return block.status == MediaError::NotFound ? raiseClipError(Status::MediaNotFound, source.file)
                                                    : raiseEngineError(block.status, source.file);
    fitToMedia(stored, block);
    mpCloseMedia(&block);
    return Status::Ok;
}

// Who gets the book has what lies beside it, or below, but not the folders above. The current folder is another one
// soon.
MPOPENPARMS fromBookFolder(const RESREF& clip, MPOPENPARMS source)
{
    const BookEntry* const book = bookEntryOf(bookOfResource(clip));
    const std::string whole = GetFullPathName(source.file);
    const bool isOfBook = !isWholePath(source.file) && !fileOfClip(*book, book->path, source.file).empty();
    // The name stays if it already works from the book, or if the search finds another file than
    // the one the current folder gives. The comparison ignores case.
    if (isOfBook || lstrcmpi(findFile(source), whole) != 0)
        return source;
    source.file = clipFileFrom(*book, book->path, *book, whole);
    // A name that is no longer whole can only be found through a search list, so
    // ClipFindSourceFile must be allowed to look.
    source.searchHardDisk |= !isWholePath(source.file);
    return source;
}

// The name to store. The list of paths that has the file is searched from now on.
std::string ClipFindSourceFile(CLIPDEF& stored, MPOPENPARMS source)
{
    const std::string& name = source.file;
    if (isWholePath(name)) {
        stored.searchesHardDisk = stored.searchesCd = 0;
    } else {
        // The lists are searched one at a time, as only then does a hit tell which of them has the
        // file. The hard disk goes first and wins when both have it.
        const bool searchCd = std::exchange(source.searchCd, false);
        if (const std::string found = source.searchHardDisk ? findFile(source) : ""; !found.empty())
            return stored.searchesHardDisk = 1, cutLike(name, found);
        source.searchHardDisk = false;
        source.searchCd = true;
        if (const std::string found = searchCd ? findFile(source) : ""; !found.empty())
            return stored.searchesCd = 1, cutLike(name, found);
    }
    // Reached by whole paths and by names that neither list has. If no long name can be had, the
    // given one is stored, in lower case either way.
    char whole[MAX_PATH + 1];
    return CharLower(BRIS_GetLongFileName(name.c_str(), true, whole, sizeof whole) ? whole : name);
}

}

bool mayBePlayed(const MPOPENPARMS& source)
{
    return source.source != MPOPENPARMS::Source::File || !findFile(source).empty();
}

// The source as defined comes first, then files below the book's folder. If none can be played,
// the defined source is returned all the same, and the caller's own check reports it.
Result<MPOPENPARMS> sourceToPlay(const ClipDefinition& clip)
{
    TRY_SET(const MPOPENPARMS source, clip.openParameters());
    if (mayBePlayed(source))
        return source;
    const std::string folder = WithoutFileName(bookPathOf(bookOfResource(clip.clip)));
    // A whole path loses one leading part each round: "d:\work\films\a.avi" is tried later as
    // "films\a.avi" and last as "a.avi", so the longest match wins. A relative name gets a single
    // try.
    for (std::string_view name = clip.source;; name.remove_prefix(FindSeparator(name) + 1)) {
        const MPOPENPARMS beside{.file = folder + std::string(name), .priority = source.priority};
        if (mayBePlayed(beside))
            return beside;
        if (!isWholePath(clip.source) || FindSeparator(name) == name.npos)
            return source;
    }
}

std::string mediaTypeName(MediaType type)
{
    const std::string name = mpObjectStringFromObjectType(type);
    // Without a colon, find gives npos, and adding 1 wraps to 0, so the whole name is returned.
    return name.substr(name.find(':') + 1);
}

Result<std::string> sourceOfClip(const RESREF& clip)
{
    TRY_SET(const ClipDefinition definition, ClipDefinition::load(clip));
    if (definition.stored.isFile == 0)
        return mediaTypeName(MediaType(definition.stored.mediaType.get()));
    if (urlsOfSource(definition))
        return definition.source;
    TRY_SET(const MPOPENPARMS source, sourceToPlay(definition));
    // Only a relative name is searched for, and the answer shows the folders as they are on disk.
    const std::string found = isWholePath(source.file) ? "" : findFile(source);
    return found.empty() ? source.file : cutLike(source.file, found);
}

Status ClipSetSource(const RESREF& clip, const std::string& text)
{
    if (findOpenClip(clip))
        return Status::MediaSourceInUse;
    if (text.empty())
        return Status::BadPath;
    TRY_SET(ClipDefinition definition, ClipDefinition::load(clip));
    CLIPDEF& stored = definition.stored;
    // Device names are tried first, so a text that names a device is never taken for a file. The
    // prefix is the one that mediaTypeName cuts off.
    const MediaType device = mpObjectTypeFromObjectString("MediaType:" + text);
    const bool isFile = device == MediaType::Unknown;
    stored.isFile = isFile;
    definition.source = isFile ? text : "";
    if (!isFile) {
        stored.mediaType = uint16_t(device);
        stored.searchesHardDisk = stored.searchesCd = 0;
    }
    TRY_SET(MPOPENPARMS source, definition.openParameters());
    // With neither list chosen, both are searched, and ClipFindSourceFile then notes the one that
    // had the file.
    if (isFile && !source.searchHardDisk && !source.searchCd)
        source.searchHardDisk = source.searchCd = true;
    TRY(tryOut(stored, source));
    // In a book from a URL the name stays as given, since it is resolved against that URL and not
    // against local folders.
    if (isFile && !urlsOfSource(definition))
        definition.source = ClipFindSourceFile(stored, fromBookFolder(clip, source));
    return definition.store();
}

}
