// The files of clips in books from URLs. They lie where the book came from and nowhere else: what is beside its copy, or
// along the media paths, is the reader's own.

#include "runtime/books/inner/clips.h"

#include "base/objfile/objfile.h"
#include "base/store/files.h"
#include "base/store/sources.h"
#include "platform/download.h"
#include "platform/file.h"
#include "runtime/shared/visit.h"
#include "util/browser.h"
#include "util/paths.h"

#include <map>

namespace runtime {
namespace {

// By URL. A script may ask for a clip's length, size and tracks before it plays it, and each time the file is opened.
std::map<std::string, std::string> copies;

const EndOfVisit ends([] {
    const auto isFromAfar = [](const OpenClip& open) {
        return !open.isClosing && CdbIsBookRemote(bookOfResource(open.clip));
    };
    for (auto row = openClips.begin(); (row = std::ranges::find_if(openClips, isFromAfar)) != openClips.end();)
        closeClip(blockOf(row->media));
    for (const auto& [url, copy] : std::exchange(copies, {}))
        DropDownloadedCopy(copy);
});

}

std::optional<std::string> urlOfSource(const ClipDefinition& clip)
{
    DOWNLOADCONTEXT book;
    const auto file = ask(ResMgrOpenBookFile, clip.clip.book);
    if (!file || !ObjGetDownloadContext(*file, &book) || !*book.url || IsPluginInstance())
        return std::nullopt;
    std::string name = clip.source;
    if (const auto below = belowFolderOf(book.folder, name))
        name = std::string(*below);
    else if (isWholePath(name))  // on the author's machine: who gets the book has it beside that
        name = SourceFileName(name);
    return name.find("://") == name.npos ? urlBeside(book.url, name) : "";
}

std::string fetchSource(const std::string& url)
{
    if (const auto known = copies.find(url); known != copies.end())
        return known->second;
    const DOWNLOADCONTEXT* const task = GetTaskDownloadContext();
    char copy[localPathSize] = "";
    if (BRIS_URLDownloadEx(url.c_str(), nullptr, copy, sizeof copy, 0, task ? task->notifyWindow : 0) != FILE_DONE)
        return "";
    return copies[url] = GetFullPathName(copy);
}

}
