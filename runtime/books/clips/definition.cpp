// What the definition of a clip means to the engine.

#include "runtime/books/inner/clips.h"

#include "runtime/shared/home.h"

namespace runtime {

Result<ClipDefinition> ClipDefinition::load(const RESREF& clip)
{
    TRY_SET(StoredClip stored, StoredClip::load(clip));
    return ClipDefinition{std::move(stored)};
}

Result<MPOPENPARMS> ClipDefinition::openParameters() const
{
    MPOPENPARMS parameters{.source = stored.isFile != 0 ? MPOPENPARMS::Source::File : MPOPENPARMS::Source::Device,
                           .file = source,
                           .type = MediaType(stored.mediaType.get()),
                           .searchHardDisk = bool(stored.searchesHardDisk),
                           .searchCd = bool(stored.searchesCd),
                           .priority = stored.priority};
    // A device has no file, so nothing is fetched and no search paths are needed.
    if (stored.isFile == 0)
        return parameters;
    if (const auto urls = urlsOfSource(*this)) {
        // The addresses are tried in turn, and the first that yields a copy wins: the engine then
        // plays that copy, and the search paths are not set.
        for (const std::string& url : *urls)
            if (std::string copy = fetchSource(url); !copy.empty())
                return parameters.file = std::move(copy), parameters;
        // If no copy could be fetched, the source itself goes to the engine only if everybody is
        // trusted.
        if (!isEverybodyTrusted())
            return Status::MediaNotFound;
    }
    // The engine has to know the book's paths before the caller opens the clip with these
    // parameters.
    TRY(ApplyMediaPaths(clip.book));
    return parameters;
}

// A stored 0 means that no format was chosen. Stored points are then read and written as
// milliseconds.
TimeFormat ClipDefinition::timeFormat() const
{
    return stored.timeFormat == 0 ? TimeFormat::Milliseconds : TimeFormat(stored.timeFormat.get());
}

}
