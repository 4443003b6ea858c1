// What scripts may read, fetch and keep in secure mode. The user trusts no book then, and his own may lie beside the
// one that he opens.
//
// - They read books in the folder of the one that he has opened, or gone back to, and other files there and below it.
// - They fetch from servers until they have read a second book, as the request could tell what that says. For a book
//   that keeps scores nothing is fetched: they may hold what another one says. Those that are called system books
//   (".sbk") don't count: they hold scripts for others, and keep no scores.
// - Scores are kept in the first book that he opens, and only until he opens another. All that scripts have set or
//   started ends then, and he gets all books as they are on the disk.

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
#include "runtime/books/history.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/visit.h"

#include <algorithm>
#include <filesystem>

namespace runtime {
namespace {

std::vector<std::string> openedByReader;
std::string opened;  // the last of them that he has chosen, if it is a book of this machine
std::string folder;  // a native path

bool isOpenedByReader(const std::string& path) { return std::ranges::count(openedByReader, path) != 0; }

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

// He would take for his own what scripts have made of his books, or of the system books that help these.
bool readBooksAnew(VIEWER& viewer, const std::string& path)
{
    if (path.empty())
        return bool(ask(CdbRevertBooks, noValue));
    CdbDerefVALUE(std::exchange(viewer.bookRef, noValue));
    return ask(ZaCdbFileClose, viewer.instance, 1) && ask(CdbRevertBooks, noValue)
        && ask(ZaCdbFileOpen, viewer.instance, path.c_str())
        && ZaCdbCreateBookRef(&viewer.bookRef, viewer.instance, nullptr);
}

}

bool liesElsewhere(VALUE book)
{
    return environment.secureMode && !folder.empty() && !CdbIsBookRemote(book)
        && RealFolderOf(bookPathOf(book)) != folder;
}

bool noteWhoOpened(VIEWER& viewer)
{
    if (!environment.secureMode || !isMainViewer(viewer))
        return true;
    const std::string path = bookPathOf(viewer.bookRef);
    const bool isLocal = !CdbIsBookRemote(viewer.bookRef);
    const bool isChosen = OnBehalf::isUsersChoice() && !path.empty();
    const bool isAnother = isChosen && isLocal && !openedByReader.empty() && !SameFile(path, opened);
    const bool leavesOthers = isAnother || liesElsewhere(viewer.bookRef);
    if (isLocal)
        folder = RealFolderOf(path);  // "" of a new book
    if (leavesOthers) {
        endRunningScripts();
        closeAllBesideMainBook();
        if (!readBooksAnew(viewer, path))
            return false;
        endWhatScriptsHaveStarted();
        forgetPagesFromAfar();
    }
    if (isChosen && isLocal) {
        opened = path;
        if (quietlyGet(viewer.bookRef, Property::SaveOnClose) == ARG(SaveOnClose::Yes))
            CutOffServers();
    }
    if (isChosen && !isOpenedByReader(path))
        openedByReader.push_back(path);
    return true;
}

bool mayBookBeSaved(const std::string& path)
{
    const bool isFirst = openedByReader.empty() || (openedByReader.size() == 1 && isOpenedByReader(path));
    return !environment.secureMode || (isFirst && !isCalledSystemBook(path));
}

bool mayBookTakeTime(const std::string& path)
{
    return !environment.secureMode || SameFile(path, OnBehalf::fileOfUser());
}

const std::string& bookOfReader() { return opened; }

bool mayKeepScores(VALUE book) { return !openedByReader.empty() && mayBookBeSaved(bookPathOf(book)); }

GoingBackTo::GoingBackTo(const std::string& book)
{
    // The scripts of the book on show know nothing of another that he has opened, as in File > Open.
    const bool isAnother = isOpenedByReader(book) && !SameFile(book, opened);
    if (environment.secureMode && (isAnother || !mayBookBeNamed(book)))
        whose_.emplace(OnBehalf::OfUser, book);
}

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
