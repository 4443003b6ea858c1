// The kind of this reader, and what its home is: runtime/shared/home.h tells the rule.

#include "runtime/shared/home.h"

#include "base/model/loaded.h"
#include "base/model/store.h"
#include "common/urls.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/place.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"

#include <ranges>

namespace runtime {
namespace {

bool trustsEverybody = false;

// Of a guest's reader.
std::string opened;  // the first book; of one from a URL the copy
std::string server;  // its home is this,
std::string folder;  // or this, a native path

bool liesIn(const std::string& inner, const std::string& outer)
{
    return !outer.empty() && (inner + '/').starts_with(outer + '/');
}

// Whatever a book brings lies beside it, also while the user is still opening that.
std::string openFolder()
{
    const std::string named = OnBehalf::fileOfUser();
    return named.empty() ? folder : RealFolderOf(named);
}

}

bool chooseKindOfReader(const std::string& book, Trust said)
{
    trustsEverybody = said == Trust::Everybody;
    return said == Trust::Nobody || isGuestsBook(book);
}

bool isGuestsBook(const std::string& book)
{
    const bool isUrl = book.find("://") != book.npos;
    return !trustsEverybody && (isUrl ? !isServerTrusted(serverIn(book)) : IsDownloadedCopy(book));
}

bool isEverybodyTrusted() { return trustsEverybody; }

bool isServerTrusted(const std::string& name)
{
    for (const auto item : std::views::split(ServersOfUser(), ',')) {
        std::string trusted(item.begin(), item.end());
        std::erase(trusted, ' ');
        if (trusted.empty())
            continue;
        const bool isAddress = trusted.find("://") != trusted.npos;
        if (isAddress ? serverIn(trusted) == name
                      : serverIn("https://" + trusted) == name || serverIn("http://" + trusted) == name)
            return true;
    }
    return false;
}

void noteFirstBook(VALUE book)
{
    if (!environment.isGuests)
        return;
    opened = bookPathOf(book);
    if (CdbIsBookRemote(book)) {
        server = bookEntryOf(book)->server;
        return;
    }
    folder = RealFolderOf(opened);
    // It could tell them what lies beside it. A browser fetches for whoever it has started.
    if (!state.launched)
        CutOffServers();
}

bool isHomeFolder() { return !folder.empty(); }

bool isAtHome(VALUE object)
{
    const BookEntry* const book = bookEntryOf(object);
    if (!book || !book->isRemote || trustsEverybody)
        return true;
    return environment.isGuests ? server.empty() || book->server == server : isServerTrusted(book->server);
}

std::string serverForTitle() { return server.empty() ? "" : nameOfHome(); }

std::string nameOfHome()
{
    const std::string& home = server.empty() ? opened : server;
    const std::string name = home.substr(FindLastSeparator(home, "\\") + 1);
    // The end of a long name tells whose it is, and "https://" that nobody on the way has answered for it. The title
    // bar of a small box shows so much.
    constexpr size_t longest = 28;
    const size_t slashes = name.find("//"), start = slashes == name.npos ? 0 : slashes + 2;
    return name.size() > longest ? name.substr(0, start) + "..." + name.substr(name.size() - longest + start) : name;
}

// Scripts of the first one may have had the others say what they like.
bool mayBookBeSaved(const std::string& path)
{
    return !environment.isGuests || opened.empty() || SameFile(path, opened);
}

std::string bookOfReader() { return folder.empty() ? "" : opened; }

bool mayKeepScores(VALUE book) { return !opened.empty() && mayBookBeSaved(bookPathOf(book)); }

bool mayBookBeNamed(const std::string& path)
{
    return !environment.isGuests || liesIn(RealFolderOf(path), openFolder());
}

bool mayFileBeRead(const std::string& path)
{
    if (!environment.isGuests)
        return true;
    // Copies of other readers would tell which pages he has open there.
    static const std::string ownCopies = RealPlaceOf(FolderForCopies()), program = RealFolderOf(GetModuleFileName(0));
    const std::string real = RealFolderOf(path);
    return liesIn(real, ownCopies) || liesIn(real, program) || liesIn(real, openFolder());
}

}
