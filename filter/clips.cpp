// The filter of clips. A clip only names its source, which stays a file of its own.
//
// An exported clip is a clip library: the line "[Clips]", then one with its name, "=", its definition in
// hexadecimal digits, "," and its source. Any other file that is imported becomes the source of a new clip.

#include "filter/inner/filters.h"

#include "base/model/book.h"
#include "common/folderlists.h"
#include "platform/file.h"

#include <algorithm>
#include <charconv>

namespace filter {
namespace {

constexpr size_t longestPathList = 1000, longestLibrary = 4096;
constexpr std::string_view libraryHead = "[Clips]\r\n";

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

// Of data that are large enough for a clip.
std::string sourceIn(Bytes resource)
{
    const Bytes text = resource.subspan(sizeof(CLIPDEF));
    const auto* const begin = reinterpret_cast<const char*>(text.data());
    return {begin, std::find(begin, begin + text.size(), '\0')};
}

Result<ARG> writeLibrary(const FILTERPARAM& call)
{
    const auto* const clip = recordIn<CLIPDEF>(call.resource);
    if (!clip)
        return Status::BadResource;
    std::string line = call.second ? pointerIn<const char>(call.second) : "";
    std::ranges::replace(line, '=', '_');
    line += '=';
    for (const std::byte byte : bytesOfRecord(*clip).subspan(sizeof clip->header))
        line += Format("%02X", unsigned(byte));
    line += ',' + sourceIn(call.resource);
    if (line.find_first_of("\r\n") != line.npos)
        return Status::BadResource;
    const std::string text = std::string(libraryHead) + line + "\r\n";
    return writeFile(call, {std::as_bytes(std::span(text))});
}

Result<GlobalBlock> readLibraryLine(std::string_view text)
{
    CLIPDEF clip{};
    const auto definition = std::span(reinterpret_cast<uint8_t*>(&clip), sizeof clip).subspan(sizeof clip.header);
    const size_t end = text.find("\r\n"), equals = text.find('='), comma = text.find(',', equals);
    if (end == text.npos || comma > end || comma - equals - 1 != 2 * definition.size())
        return Status::BadResource;
    const char* digits = &text[equals + 1];
    for (uint8_t& byte : definition) {
        if (std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2)
            return Status::BadResource;
        digits += 2;
    }
    return dataOf(clip, std::string(text.substr(comma + 1, end - comma - 1)));
}

// A film is not read whole only to learn that it is no library.
std::string beginningOf(const std::string& path)
{
    std::string text(longestLibrary, '\0');
    uint32_t count = 0;
    if (const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
        file != INVALID_HANDLE_VALUE) {
        ReadFile(file, text.data(), uint32_t(text.size()), &count);
        CloseHandle(file);
    }
    return text.substr(0, count);
}

Result<GlobalBlock> import(const std::string& path)
{
    if (!isFile(path))
        return Status::BadPath;
    if (const std::string text = beginningOf(path); text.starts_with(libraryHead))
        return readLibraryLine(std::string_view(text).substr(libraryHead.size()));
    CLIPDEF clip{};
    clip.isFile = 1;
    clip.searchesHardDisk = clip.searchesCd = 1;
    return dataOf(clip, path);
}

std::string findIn(const std::string& folders, const std::string& bookFolder, const std::string& source)
{
    char real[longestPathList];
    if (size_t(CopyText(real, sizeof real, folders)) != folders.size()
        || !ask(ConvertToRuntimeMediaPath, bookFolder.c_str(), real, uint32_t{sizeof real}))
        return {};
    for (const std::string& folder : foldersIn(real))
        if (const std::string path = folder + '\\' + source; isFile(path))
            return GetFullPathName(path);
    return {};
}

Result<ARG> findSource(const CLIPDEF& clip, const std::string& source, ClipSearch& search)
{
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
    case ResourceQuestion::ClipMediaType:
        return clip->mediaType.get();
    case ResourceQuestion::ClipSourceName: {
        const auto buffer = *pointerIn<const std::span<char>>(call.second);
        return CopyText(buffer.data(), uint32_t(buffer.size()), sourceIn(call.resource));
    }
    case ResourceQuestion::ClipTimeFormat:
        return clip->timeFormat.get();
    case ResourceQuestion::ClipFirst:
        return clip->beginPoint.get();
    case ResourceQuestion::ClipSecond:
        return clip->endPoint.get();
    case ResourceQuestion::ClipSource:
        return findSource(*clip, sourceIn(call.resource), *pointerIn<ClipSearch>(call.second));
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
    case FilterMessage::Export:
        return writeLibrary(call);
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
