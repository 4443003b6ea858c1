// What scripts may read, fetch and keep in secure mode. The user trusts no book then, and his own may lie beside the
// one with which the reader has started. Each further one that he opens gets a reader of its own.
//
// - They read books in the folder of the first one, and other files there and below it.
// - They fetch from servers until they have read a second book, as the request could tell what that says. For a book
//   that keeps scores nothing is fetched: they may hold what another one says. Those that are called system books
//   (".sbk") don't count: they hold scripts for others, and keep no scores.
// - Scores are kept in the first one alone.

#include "base/model/book.h"
#include "base/model/store.h"
#include "base/objfile/objfile.h"
#include "pcode/property.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/place.h"
#include "platform/text.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"

#include <filesystem>

namespace runtime {
namespace {

std::string opened;  // the first one; of one from a URL the copy
std::string folder;  // of one of this machine: a native path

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

// By the name of the file itself, and its only one: an archive can bring links to what lies where it is unpacked.
bool isCalledSystemBook(const std::string& path)
{
    const std::filesystem::path file = RealPlaceOf(path);
    std::error_code failed;
    return AsciiLower(file.extension().native()) == ".sbk" && std::filesystem::hard_link_count(file, failed) == 1;
}

// One that can't be read now may be just being saved.
bool mayHoldBook(const std::string& path)
{
    const Status status = ask(ObjFileType, path.c_str()).status();
    return status != Status::NotABook && status != Status::BadArgument;
}

}

bool liesElsewhere(VALUE book)
{
    return environment.secureMode && !folder.empty() && !CdbIsBookRemote(book)
        && RealFolderOf(bookPathOf(book)) != folder;
}

void noteFirstBook(VALUE book)
{
    if (!environment.secureMode)
        return;
    opened = bookPathOf(book);
    if (CdbIsBookRemote(book))
        return;
    folder = RealFolderOf(opened);
    if (quietlyGet(book, Property::SaveOnClose) == ARG(SaveOnClose::Yes))
        CutOffServers();
}

bool mayBookBeSaved(const std::string& path)
{
    return !environment.secureMode || ((opened.empty() || SameFile(path, opened)) && !isCalledSystemBook(path));
}

bool mayBookTakeTime(const std::string& path)
{
    return !environment.secureMode || SameFile(path, OnBehalf::fileOfUser());
}

std::string bookOfReader() { return folder.empty() ? "" : opened; }

bool mayKeepScores(VALUE book) { return !opened.empty() && mayBookBeSaved(bookPathOf(book)); }

bool mayBookBeNamed(const std::string& path)
{
    if (isScriptFromAfar())
        return false;
    if (!environment.secureMode)
        return true;
    const std::string open = openFolder();
    return !open.empty() && RealFolderOf(path) == open;
}

void noteBookOpened(const std::string& path)
{
    const std::string named = OnBehalf::fileOfUser();
    if (environment.secureMode && !SameFile(path, named.empty() ? opened : named) && !isCalledSystemBook(path))
        CutOffServers();
}

bool mayBringIn()
{
    if (isOfBookFromAfar(environment.currentPage))
        return raiseError(SeverityNumber, ScriptError::NotForRemoteBook), false;
    if (environment.secureMode)
        CutOffServers();
    return true;
}

bool mayFileBeRead(const std::string& path)
{
    if (!environment.secureMode)
        return true;
    // Copies of other readers would tell which pages he has open there.
    static const std::string ownCopies = RealPlaceOf(FolderForCopies()), program = RealFolderOf(GetModuleFileName(0));
    const std::string real = RealFolderOf(path);
    if (liesIn(real, ownCopies))
        return true;
    if (!liesIn(real, program) && !liesIn(real, openFolder()))
        return false;
    // A book that has kept a picture with its scores may be a film to whoever looks for one in it.
    if (mayHoldBook(path))
        noteBookOpened(path);
    return true;
}

}
