// Which files of a book must be fetched, by the browser or from a URL, and fetching them.

#include "util/browser.h"

#include "common/guards.h"
#include "common/result.h"
#include "common/urls.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/window.h"
#include "util/inner/paths.h"
#include "util/paths.h"
#include "util/systemfolders.h"

using namespace util;

namespace {

// That of this process: every other reader has one of the same name.
HWND networkWindow()
{
    // Kept between calls and looked up again once the window is gone.
    static HWND known;
    const auto take = [](HWND window, LPARAM) {
        uint32_t process = 0;
        GetWindowThreadProcessId(window, &process);
        if (process == GetCurrentProcessId() && GetClassName(window) == "VlkNet3VL90")
            known = window;
        return !known;
    };
    if (!IsWindow(known)) {
        // Cleared before the search, because take stops the enumeration as soon as known is set;
        // an old handle would end it at the first window.
        known = 0;
        EnumWindows(take, 0);
    }
    return known;
}

// Sends the browser's window a record to fill in. SendMessage returns after the window has handled
// the message, so a record on the stack will do. Outside a plug-in, or without that window, the
// record comes back with the fields it started with, and the callers must take that as no answer.
template<class Record> Record askBrowser(const char* name)
{
    static const uint32_t message = RegisterWindowMessage("VlkNet IO Message");
    Record record{.host = GetPluginWindow(), .name = name};
    if (const HWND window = IsPluginInstance() ? networkWindow() : 0)
        SendMessage(window, message, Record::request, reinterpret_cast<LPARAM>(&record));
    return record;
}

Result<int> handOut(std::string_view text, char* buffer, uint32_t size, int answer)
{
    // The closing zero needs room too: a text of four letters takes a buffer of five. When it
    // doesn't fit, the buffer is left untouched.
    if (text.size() >= size)
        return Status::BufferTooSmall;
    CopyText(buffer, size, text);
    return answer;
}

// Empty when it is nowhere.
std::string findBeside(const char* book, const char* name)
{
    char found[localPathSize] = "";
    return FileInWinPath(name, book, found) ? found : "";
}

bool hasDrive(std::string_view path) { return path.size() > 1 && path[1] == ':'; }

std::string seenFrom(std::string_view book, std::string_view name)
{
    // A name counts as relative without a drive, a leading backslash or a URL. It is put beside
    // the book if the book is a full local path: "C:\books\a.vlk" and "b.wav" give
    // "C:\books\b.wav".
    const bool isRelative = !hasDrive(name) && !name.starts_with('\\') && !isUrl(name);
    const bool isBookFile = hasDrive(book) && book.substr(2).starts_with('\\') && !EndsInSeparator(book);
    return isRelative && isBookFile ? joined(folderOf(book), name) : std::string(name);
}

}

// Answers 1 with a URL in the buffer when the file must be fetched, and 0 with a local path, or
// nothing, when it needn't be.
int FileRequiresINetAPI(STATUS* status, const char* name, const DOWNLOADCONTEXT* context, char* buffer, uint32_t size)
{
    return answer(status, [&]() -> Result<int> {
        CopyText(buffer, size, "");
        if (isUrl(name))
            return handOut(name, buffer, size, 1);
        // Without a folder in the context the book has no local copy to compare with.
        if (!context || !*context->folder)
            return 0;
        // What lies beside the book's copy is a copy too; what is found elsewhere is this machine's own.
        const std::string found = findBeside(context->folder, name);
        if (!*context->url || (!found.empty() && !belowFolderOf(context->folder, found)))
            return handOut(found, buffer, size, 0);
        const std::string path = found.empty() ? name : found;
        // A path with a drive must lie below the book's folder to have a counterpart at the URL;
        // one without is taken as relative already.
        const auto relative = hasDrive(path) ? belowFolderOf(context->folder, path) : path;
        if (!relative)
            return Status::BadArgument;
        return GetUrlFromContext(std::string(*relative).c_str(), context, buffer, size);
    });
}

int GetUrlFromContext(const char* path, const DOWNLOADCONTEXT* context, char* buffer, uint32_t size)
{
    CopyText(buffer, size, "");
    const std::string whole = relativeTo(context->url, path);
    const auto url = isUrl(whole) ? normalised(whole) : std::nullopt;
    return url && handOut(WithSlashes(*url), buffer, size, 1);
}

int FileRequiresPluginAPIEx(STATUS* status, const char* name, char* buffer, uint32_t size, int preferLocal)
{
    return answer(status, [&]() -> Result<int> {
        CopyText(buffer, size, "");
        if (!IsPluginInstance())
            return handOut(name, buffer, size, 0);
        const char* const book = GetPluginData()->launchBook;
        const std::string found = findBeside(book, name);
        if (!found.empty() && *book)
            return handOut(found, buffer, size, belowFolderOf(book, found).has_value());
        // This is reached when nothing was found or there is no launch book. The answer is 0 just
        // when the caller prefers local files and there is no such book.
        return handOut(seenFrom(book, name), buffer, size, !preferLocal || *book);
    });
}

int FileRequiresPluginAPI(STATUS* status, const char* name, char* buffer, uint32_t size)
{
    return FileRequiresPluginAPIEx(status, name, buffer, size, 0);
}

HANDLE PluginGetFile(const char* name, OFSTRUCT* record)
{
    const std::string copy = askBrowser<FetchFileRecord>(name).localPath;
    // OF_EXIST opens the file and closes it again, so this tests for the copy and fills the
    // record; the handle isn't one to read from.
    return copy.empty() ? INVALID_HANDLE_VALUE : OpenFile(copy, record, OF_EXIST | OF_SHARE_DENY_NONE);
}

int PluginGetFileEx(const char* name, char* buffer, uint32_t size)
{
    const std::string copy = askBrowser<FetchFileRecord>(name).localPath;
    // The answer is 1 if the browser named a copy, the copy is on the disk and its path fits the
    // buffer.
    return !copy.empty() && GetFileAttributes(copy) != INVALID_FILE_ATTRIBUTES && handOut(copy, buffer, size, 1);
}

int PluginGetFileUrl(STATUS* status, const char* name, char* buffer, uint32_t size)
{
    return answer(status, [&]() -> Result<int> {
        // Outside a plug-in the name itself serves as the URL.
        const auto url = IsPluginInstance() ? askBrowser<FileUrlRecord>(name).url : name;
        return url ? handOut(*url, buffer, size, 1) : Status::BadPath;
    });
}

HANDLE UrlContextCreateFile(const char* name, uint32_t access, uint32_t share, uint32_t disposition,
                            const DOWNLOADCONTEXT* context)
{
    char url[urlSize], copy[localPathSize];
    STATUS status;
    // The order matters: url is filled in by the first call and copy by the second, so each is
    // read after its call has succeeded.
    const bool fetched = context && FileRequiresINetAPI(&status, name, context, url, sizeof url)
        && BRIS_URLDownloadEx(url, nullptr, copy, sizeof copy, context->flags, context->notifyWindow) == FILE_DONE;
    if (!fetched)
        return CreateFile(name, access, share, disposition);
    // Runs after the return value has been worked out, so the file is opened before its copy is
    // dropped. It runs on the refusal below as well.
    const AtExit drop([&] { DropDownloadedCopy(copy); });
    // Else a book could have the files of another server for its own.
    const std::string place = PlaceOfDownload(copy);
    // Servers are compared, not whole URLs, so a file that has moved within its server is still
    // accepted.
    const bool isOfBook = place.empty() || serverIn(place) == serverIn(url);
    return isOfBook ? CreateFile(copy, access, share, disposition) : INVALID_HANDLE_VALUE;
}
