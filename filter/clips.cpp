// The filter of clips. A clip only names its source, which stays a file of its own.

#include "filter/inner/filters.h"

#include "base/classes/book.h"
#include "platform/file.h"

#include <ranges>

namespace filter {

namespace {

constexpr size_t longestPathList = 1000;

bool isFile(const std::string& path)
{
    const uint32_t attributes = GetFileAttributes(path);
    return attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
}

Result<GlobalBlock> dataOf(const CLIPDEF& clip, const std::string& source)
{
    return makeResourceData(
        ResourceType::Clip,
        {bytesOfRecord(clip).subspan(sizeof clip.header), std::as_bytes(std::span(source.c_str(), source.size() + 1))});
}

// All of the file.
Result<GlobalBlock> import(const std::string& path)
{
    if (!isFile(path))
        return Status::BadPath;
    CLIPDEF clip{};
    clip.isFile = 1;
    clip.searchesHardDisk = clip.searchesCd = 1;
    return dataOf(clip, path);
}

// The folders are parted by ";".
std::string findIn(const std::string& folders, const std::string& bookFolder, const std::string& source)
{
    char real[longestPathList];
    if (size_t(CopyText(real, sizeof real, folders)) != folders.size()
        || !ask(ConvertToRuntimeMediaPath, bookFolder.c_str(), real, uint32_t{sizeof real}))
        return {};
    for (const auto part : std::views::split(std::string_view(real), ';'))
        if (const std::string path = std::string(part.begin(), part.end()) + '\\' + source;
            !part.empty() && isFile(path))
            return GetFullPathName(path);
    return {};
}

Result<ARG> findSource(const CLIPDEF& clip, Bytes text, CLIPSEARCH& search)
{
    const auto* const begin = reinterpret_cast<const char*>(text.data());
    const std::string source(begin, std::find(begin, begin + text.size(), '\0'));
    search.found.clear();
    if (clip.searchesHardDisk)
        search.found = findIn(search.hardDiskPaths, search.bookFolder, source);
    if (clip.searchesCd && search.found.empty())
        search.found = findIn(search.cdPaths, search.bookFolder, source);
    if (search.found.empty() && isFile(source))
        search.found = GetFullPathName(source);
    return search.found.empty();
}

Result<ARG> answerQuestion(const FILTERPARAM& call)
{
    const auto* const clip = recordIn<CLIPDEF>(call.resource);
    if (!clip)
        return Status::BadResource;
    switch (questionOf(call)) {
    case ResourceQuestion::ClipFirst:
        return clip->beginPoint.get();
    case ResourceQuestion::ClipSecond:
        return clip->endPoint.get();
    case ResourceQuestion::ClipSource:
        return findSource(*clip, call.resource.subspan(sizeof *clip), *pointerIn<CLIPSEARCH>(call.second));
    default:
        return notHandled;
    }
}

}

Result<ARG> clipFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import:
        return handOver(import(pointerIn<const char>(call.data)));
    case FilterMessage::MakeEmpty: {
        TRY_SET(GlobalBlock data, dataOf({}, ""));
        *pointerIn<HGLOBAL>(call.data) = data.release();
        return 0;
    }
    case FilterMessage::Ask:
        return answerQuestion(call);
    default:
        return notHandled;
    }
}

}
