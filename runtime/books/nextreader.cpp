// Starts other readers with a list of arguments: an address may hold whatever looks like a switch.

#include "runtime/books/nextreader.h"

#include "base/model/loaded.h"
#include "base/model/store.h"
#include "base/tables/objectclass.h"
#include "common/urls.h"
#include "platform/file.h"
#include "platform/urls.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/home.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

constexpr uint32_t lastError = 32;

HandedBook fetchedForNext;  // as state.nextBook

std::string argumentFor(const HandedBook& fetched, const std::string& path)
{
    return fetched.url().empty() ? path : withoutLogin(fetched.url());
}

// Scripts of a guest's lead only from one stranger's server to another, once for each click or key: else two that lead
// to each other could never be closed, and one could do what he may not by the address of a book that may.
bool mayLeadTo(const std::string& url)
{
    return !environment.isGuests || OnBehalf::isUsersChoice()
        || ((environment.secureMode || isGuestsBook(url)) && takeActOfUser());
}

}

HandedBook bookForNext(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(book);
    if (!entry || !entry->isRemote || entry->address.empty())
        return {};
    return {InternetCanonicalizeUrl(entry->source, 0).value_or(entry->address), entry->address, entry->path};
}

bool openBeside(VALUE bookOrPage)
{
    const HandedBook fetched = bookForNext(bookOrPage);
    const std::string path = bookPathOf(bookOrPage);
    if (!mayLeadTo(fetched.url()))
        return raiseError(SeverityNumber, ScriptError::NotForRemoteBook), false;
    std::vector<std::string> arguments{argumentFor(fetched, path)};
    if (ObjectFacts page;
        classOfReference(bookOrPage) == ObjectClass::Page && ask(CdbQueryVALUE, bookOrPage, &page) && page.layerIndex)
        arguments.push_back("-SYS:PG#=" + std::to_string(page.layerIndex + 1));
    if (environment.secureMode)
        arguments.emplace_back("-SYS:S");
    if (startReader(NextReader::Beside, arguments, SW_SHOWNORMAL, fetched) <= lastError)
        return raiseError(SeverityText, Status::BadPath, path.c_str()), false;
    return succeeded(Status::Failed);
}

bool openInItsPlace(const std::string& book)
{
    if (!canBeFirstBook(book, &fetchedForNext))
        return false;
    state.nextBook = book;
    leaveReader(currentViewer());
    return true;
}

uint32_t startReaderInItsPlace(const std::vector<std::string>& switches, uint32_t show)
{
    if (state.nextBook.empty() || state.sessionEnds)
        return 0;
    // Its book may be one that was open here, or that only one program at a time may have.
    std::vector<std::string> arguments{argumentFor(fetchedForNext, state.nextBook)};
    arguments.insert(arguments.end(), switches.begin(), switches.end());
    if (fetchedForNext.url().empty())
        SetCurrentDirectory(SplitPath(state.nextBook).folder);
    const uint32_t outcome = startReader(NextReader::InItsPlace, arguments, show, fetchedForNext);
    return outcome > lastError ? 0 : outcome;
}

uint32_t (*startReader)(NextReader, const std::vector<std::string>&, uint32_t,
                        const HandedBook&) = [](NextReader, const std::vector<std::string>& arguments, uint32_t show,
                                                const HandedBook& book) { return StartAnew(arguments, show, book); };

}
