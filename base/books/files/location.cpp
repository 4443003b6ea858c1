// From the name by which a client asks for a book to a file on this machine. A remote
// book is fetched once, by the browser or by ourselves, and known by its URL afterwards.

#include "base/store/books.h"

#include "base/model/context.h"
#include "base/objfile/streams.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "base/value/pathnames.h"
#include "common/urls.h"
#include "platform/download.h"
#include "platform/endrequest.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "platform/urls.h"
#include "util/paths.h"
#include "util/plugin.h"

#include <map>

namespace base {
namespace {

// By the paths of the copies. Scripts, the history and references as text name a book by that path, also after it was
// closed. Whose an open book is stands in its entry alone.
std::map<std::string, Location> copies;

// Of the copy, or of what would lie beside it. Each copy has a folder of its own.
std::string urlOfCopy(const std::string& name)
{
    const std::string path = AsciiLower(name);
    for (const auto& [copy, location] : copies) {
        const size_t folder = FindLastSeparator(copy) + 1;
        if (copy == path)
            return location.url;
        if (path.starts_with(copy.substr(0, folder)))
            return urlBeside(location.address, name.substr(folder));
    }
    return "";
}

// A book is known by the URL that was asked for, and by that of the place where it was found: its scripts and what lies
// beside it know no other, and no login.
std::vector<std::string> urlsOf(const std::string& asked, const std::string& place)
{
    return {UrlInOneSpelling(asked), UrlInOneSpelling(withoutLogin(asked)), UrlInOneSpelling(place),
            UrlInOneSpelling(withoutLogin(place))};
}

std::optional<Location> findRemote(std::string_view url)
{
    const std::string wanted = UrlInOneSpelling(url);
    const auto locationOf = [](const BookEntry& book) { return Location{book.path, book.source, book.address, true}; };
    const BookEntry *const own = storeContext.thread ? storeContext.thread->book : nullptr, *found = nullptr;
    for (const BookEntry* book : loadedBooks()) {
        if (book->path.empty())
            continue;
        if (std::ranges::count(book->urls, wanted))
            return locationOf(*book);
        // Where several are open, scripts mean their own.
        if ((!found || book == own) && std::ranges::count(book->urlsWithoutQuery, wanted))
            found = book;
    }
    return found ? std::optional(locationOf(*found)) : std::nullopt;
}

Result<Location> locateFile(const char* name, const std::string& url = {})
{
    const std::string full = GetFullPathName(name);
    const std::string path = full.empty() ? "" : GetLongPathName(full);
    if (path.size() >= MAX_PATH)
        return Status::BadArgument;
    if (!path.empty() && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES) {
        const bool isLeftCopy = url.empty() && IsDownloadedCopy(path);
        // It may be what another reader shows.
        if (isLeftCopy && !bookTrust.mayBeNamed(path))
            return Status::BadArgument;
        return Location{path, url, url, isLeftCopy || !url.empty()};
    }
    // A book that is open lives on when its file has gone.
    if (const BookEntry* const book = findBookByPath(full); book && book->file)
        return Location{book->path, {}, {}, book->isRemote};
    return Status::BadArgument;
}

// Scripts hear no login, and books keep none of another's. What a page names of its own server is asked for with that
// of the page.
std::string withLoginOf(const std::string& page, const std::string& url)
{
    const auto from = InternetCrackUrl(page, 0);
    auto wanted = InternetCrackUrl(url, 0);
    if (!from || !wanted || from->userName.empty() || !wanted->userName.empty() || serverIn(page) != serverIn(url))
        return url;
    wanted->userName = from->userName;
    wanted->password = from->password;
    return *InternetCreateUrl(*wanted, 0);
}

Result<Location> locateUrl(const std::string& url)
{
    if (auto loaded = findRemote(url))
        return *loaded;
    return fetchBook(withLoginOf(contextForNames(storeContext.thread ? storeContext.thread->book : nullptr).url, url));
}

Result<Location> locateInBrowser(const char* name, const DOWNLOADCONTEXT& context)
{
    char local[localPathSize] = "";
    const std::string url = *context.url ? urlBeside(context.url, name) : "";
    if (const auto loaded = findRemote(url))
        return *loaded;
    // The first book is the browser's own copy.
    constexpr int preferLocal = 1;
    TRY_SET(const int mustFetch, ask(FileRequiresPluginAPIEx, name, local, uint32_t(sizeof local), preferLocal));
    if (!mustFetch || findBookByPath(GetFullPathName(local)))
        return locateFile(local);
    // The browser keeps only so many files.
    STATUS ignored;
    CdbClearBookRefs(&ignored, nullptr);
    if (PluginGetFileEx(name, local, sizeof local) <= 0)
        return Status::BadPath;
    return locateFile(local, url);
}

// The system's own books lie beside the program.
bool isOwnBook(const std::string& path)
{
    return lstrcmpi(WithoutFileName(path), WithoutFileName(GetModuleFileName(0))) == 0;
}

Result<Location> locate(const char* name)
{
    if (!name || !*name)
        return Status::BadArgument;
    const PluginData* const process = GetTaskRemoteData();
    if (process && process->instance)
        return locateInBrowser(name, process->context);
    if (PathIsURL(name))
        return locateUrl(name);
    if (const std::string url = urlOfCopy(name); !url.empty())
        return locateUrl(url);
    const DOWNLOADCONTEXT context = contextForNames(storeContext.thread ? storeContext.thread->book : nullptr);
    if (!*context.url)
        return locateFile(name);
    // A book from there means what lies beside it, though the reader may have a file of that name.
    const bool isOfBook = bookTrust.isScriptRunning() || bookTrust.trustsBooksFromAfar();
    const std::string url = isOfBook ? urlBeside(context.url, name) : "";
    // Scripts name open ones again and again, and files are looked for in all folders that may have programs.
    if (const auto open = findRemote(url))
        return *open;
    char place[urlSize];
    TRY_SET(const int mustFetch, ask(FileRequiresINetAPI, name, &context, place, uint32_t(sizeof place)));
    if (mustFetch)
        return locateUrl(place);
    if (!url.empty() && !isOwnBook(place))
        if (const Result<Location> beside = locateUrl(url))
            return beside;
    return locateFile(*place ? place : name);
}

}

Result<Location> locateBook(const char* name)
{
    TRY_SET(const Location location, locate(name));
    if (!location.isRemote && !mayBookLieAt(location.path))
        return Status::BadArgument;
    return location;
}

// Else books of the user's could be read, or become system books, for somebody who only knows their names.
bool mayBookLieAt(const std::string& path) { return bookTrust.mayBeNamed(path) || isOwnBook(path); }

Result<Location> fetchBook(const std::string& url)
{
    const PluginData* const process = GetTaskRemoteData();
    const DOWNLOADCONTEXT context = process ? process->context : DOWNLOADCONTEXT();
    char copy[localPathSize];
    const SavedContext saved;
    const bool fetched = process && process->instance
        ? PluginGetFileEx(url.c_str(), copy, sizeof copy) > 0
        : BRIS_URLDownloadEx(url.c_str(), nullptr, copy, sizeof copy, context.flags, context.notifyWindow) == FILE_DONE;
    // Who has ended it himself needs no box.
    if (!fetched)
        return IsBreakAsked() ? Status::Failed : Status::BadArgument;
    TRY_SET(Location location, locateFile(copy, url));
    if (const std::string place = PlaceOfDownload(copy); !place.empty())
        location.address = place;
    return copies[AsciiLower(location.path)] = location;
}

DOWNLOADCONTEXT contextForNames(const BookEntry* onShow)
{
    const PluginData* const process = GetTaskRemoteData();
    DOWNLOADCONTEXT context = process ? process->context : DOWNLOADCONTEXT();
    if (!bookTrust.isScriptRunning())
        return context;
    const std::string folder = bookTrust.folderOfScript();
    if (folder.empty())
        return bookTrust.trustsBooksFromAfar() ? context : DOWNLOADCONTEXT();
    if (DOWNLOADCONTEXT own; onShow && ObjGetDownloadContext(onShow->file, &own) && *own.url)
        context = own;
    CopyText(context.url, sizeof context.url, folder);
    return context;
}

void setLocation(BookEntry& book, const Location& location)
{
    book.path = location.path;
    book.address = location.address;
    if (!book.isRemote)
        return;
    const std::string& url = book.address;
    // Nobody knows any more where a copy without one is from: it has nothing in common with any other book.
    if (url.empty()) {
        book.server = AsciiLower(book.path);
        return;
    }
    book.server = serverIn(url);
    const std::string file = url.substr(0, url.find_first_of("?#"));
    const size_t start = file.find("//") + 2, end = FindLastSeparator(file, "\\/") + 1;
    book.folder = end == start ? file : file.substr(0, end);  // "http://museum" lies in the first one of its server
    book.urls = urlsOf(book.source, url);
    // Newsletters and the like add a query to their links, which scripts leave out when they name the book.
    const std::string& named = AsciiLower(file).ends_with(".vlk") ? file : url;
    book.urlsWithoutQuery = {UrlInOneSpelling(named), UrlInOneSpelling(withoutLogin(named))};
}

std::string urlBeside(const std::string& book, const std::string& name)
{
    DOWNLOADCONTEXT context;
    CopyText(context.url, sizeof context.url, book);
    char url[urlSize] = "";
    GetUrlFromContext(name.c_str(), &context, url, sizeof url);
    return url;
}

std::string urlOfBookCopy(std::string_view path)
{
    if (const BookEntry* const book = findBookByPath(std::string(path)); book && book->file)
        return withoutLogin(book->address);
    const auto copy = copies.find(AsciiLower(path));
    return copy == copies.end() ? "" : withoutLogin(copy->second.address);
}

std::string copyOfUrl(std::string_view url)
{
    if (!PathIsURL(std::string(url).c_str()))
        return "";
    if (const std::optional<Location> open = findRemote(url))
        return open->path;
    const auto found = std::ranges::find_if(copies, [wanted = UrlInOneSpelling(url)](const auto& copy) {
        return std::ranges::count(urlsOf(copy.second.url, copy.second.address), wanted) > 0;
    });
    return found == copies.end() ? "" : found->second.path;
}

void CdbSetTaskDownloadContext(STATUS* status, CDBID handle)
{
    answer(status, [&]() -> Result<void> {
        TRY(enterContext(handle));
        if (!storeContext.file)
            return Status::WrongState;
        DOWNLOADCONTEXT context;
        // A new book has no file yet, and comes from nowhere.
        if (const auto got = ObjGetDownloadContext(storeContext.file, &context);
            !got && got.status() != Status::NoBookFile)
            return got.status();
        SetTaskDownloadContextPaths(context.url, context.folder);
        return {};
    });
}

}
