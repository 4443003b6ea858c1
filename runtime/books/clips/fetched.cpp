// The files of clips in books from URLs. They lie where the book came from and nowhere else: what is beside its copy,
// or along the media paths, is the reader's own.

#include "runtime/books/inner/clips.h"

#include "base/objfile/objfile.h"
#include "base/store/files.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/window.h"
#include "runtime/shared/cursors.h"
#include "util/browser.h"
#include "util/paths.h"

#include <map>

namespace runtime {
namespace {

// By URL. A script may ask for a clip's length, size and tracks before it plays it, and each time the file is opened.
std::map<std::string, std::string> copies;

}

std::optional<std::vector<std::string>> urlsOfSource(const ClipDefinition& clip)
{
    DOWNLOADCONTEXT book;
    const auto file = ask(ResMgrOpenBookFile, clip.clip.book);
    if (!file || !ObjGetDownloadContext(*file, &book) || !*book.url || IsPluginInstance())
        return std::nullopt;
    std::vector<std::string> urls;
    const auto add = [&](std::string_view name) { urls.push_back(urlBeside(book.url, std::string(name))); };
    const std::string_view source = clip.source;
    if (const auto below = belowFolderOf(book.folder, source)) {
        add(*below);
    } else if (isWholePath(source)) {
        // On the author's machine: who gets the book has it beside that, or in a folder there.
        const size_t name = FindLastSeparator(source);
        add(source.substr(name + 1));
        add(source.substr(FindLastSeparator(source.substr(0, name)) + 1));
    } else if (source.find("://") == source.npos) {
        add(source);
    }
    return urls;
}

std::string fetchSource(const std::string& url)
{
    if (const auto known = copies.find(url); known != copies.end())
        return known->second;
    // A film takes a while, and the window stands still for as long: the button is up again, and the pointer says why.
    UpdateWindow(currentViewer().hwndClient);
    const WaitCursor hourglass;
    const DOWNLOADCONTEXT* const task = GetTaskDownloadContext();
    char copy[localPathSize] = "";
    if (BRIS_URLDownloadEx(url.c_str(), nullptr, copy, sizeof copy, 0, task ? task->notifyWindow : 0) != FILE_DONE)
        return "";
    return copies[url] = GetFullPathName(copy);
}

void dropFetchedSources()
{
    for (const auto& [url, copy] : std::exchange(copies, {}))
        DropDownloadedCopy(copy);
}

}
