// What a book stores of a clip. The bytes that have no meaning here stay as they were read.

#include "runtime/books/inner/clips.h"

#include "runtime/shared/reach.h"

namespace runtime {

Result<ClipDefinition> ClipDefinition::load(const RESREF& clip)
{
    if (clip.type != ResourceType::Clip)
        return Status::NotAClip;
    TRY_SET(const HGLOBAL copy, ask(ResMgrExtract, clip.type, clip.id, clip.book));
    const GlobalBlock data(copy);
    if (data.bytes().size() <= sizeof(CLIPDEF))
        return Status::NotAClip;
    const std::span text = data.bytes().subspan(sizeof(CLIPDEF));
    const auto* const first = reinterpret_cast<const char*>(text.data());
    return ClipDefinition{clip, *recordIn<CLIPDEF>(data.bytes()), {first, std::find(first, first + text.size(), '\0')}};
}

Status ClipDefinition::store() const
{
    CLIPDEF record = stored;
    record.header.length = uint32_t(sizeof record + source.size() + 1);
    TRY_SET(const GlobalBlock data,
            joinInBlock({bytesOfRecord(record), std::as_bytes(std::span(source.c_str(), source.size() + 1))}));
    return ask(ResMgrReplaceData, &clip, data.handle()).status();
}

Result<MPOPENPARMS> ClipDefinition::openParameters() const
{
    MPOPENPARMS parameters{.source = stored.isFile != 0 ? MPOPENPARMS::Source::File : MPOPENPARMS::Source::Device,
                           .file = source,
                           .type = MediaType(stored.mediaType.get()),
                           .searchHardDisk = bool(stored.searchesHardDisk),
                           .searchCd = bool(stored.searchesCd),
                           .priority = stored.priority};
    if (stored.isFile == 0)
        return parameters;
    if (const std::optional<std::string> url = urlOfSource(*this)) {
        if (std::string copy = fetchSource(*url); !copy.empty())
            return parameters.file = std::move(copy), parameters;
        if (!trustsBooksFromAfar())
            return Status::MediaNotFound;
    }
    TRY(ApplyMediaPaths(clip.book));
    return parameters;
}

TimeFormat ClipDefinition::timeFormat() const
{
    return stored.timeFormat == 0 ? TimeFormat::Milliseconds : TimeFormat(stored.timeFormat.get());
}

}
