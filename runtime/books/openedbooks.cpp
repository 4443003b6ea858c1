// Which books and files are open to scripts in secure mode: those in the folder of the book that the reader has opened, or
// gone back to. It is the one that isn't trusted, and may have been made for several.
//
// Some of these books may be his own. So nothing is fetched from a server any more once a script has opened a second one:
// the request could tell what that says. The first could also keep it with its scores, until the next start.
//
// When he opens another book, the scripts of the one before know nothing of it: all that they have set or started ends.
// That first book alone is ever saved, and only until he opens another.

#include "base/model/book.h"
#include "base/model/store.h"
#include "base/objfile/objfile.h"
#include "pcode/property.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/place.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/visit.h"

#include <algorithm>

namespace runtime {
namespace {

std::vector<std::string> openedByReader;
std::string opened;  // the last of them that he has chosen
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

// One that can't be read now may be just being saved.
bool mayHoldBook(const std::string& path)
{
    const Status status = ask(ObjFileType, path.c_str()).status();
    return status != Status::NotABook && status != Status::BadArgument;
}

// He would take for his own what scripts have made of his book before he opened it.
bool dropChanges(const VIEWER& viewer, const std::string& path)
{
    return path.empty() || !(ask(CdbFileStatus, viewer.instance).valueOr(0) & OBJ_DIRTY)
        || (ask(ZaCdbFileClose, viewer.instance, 1) && ask(ZaCdbFileOpen, viewer.instance, path.c_str()));
}

}

std::string systemBookToLoad;

bool liesElsewhere(VALUE book)
{
    return environment.secureMode && !folder.empty() && !CdbIsBookRemote(book)
        && RealFolderOf(bookPathOf(book)) != folder;
}

bool noteWhoOpened(const VIEWER& viewer)
{
    if (!environment.secureMode || !isMainViewer(viewer))
        return true;
    const std::string path = bookPathOf(viewer.bookRef);
    const bool isChosen = OnBehalf::isUsersChoice() && !path.empty();
    const bool isAnother = isChosen && !CdbIsBookRemote(viewer.bookRef) && !opened.empty() && !SameFile(path, opened);
    const bool leavesOthers = isAnother || liesElsewhere(viewer.bookRef);
    if (!CdbIsBookRemote(viewer.bookRef))
        folder = RealFolderOf(path);  // "" of a new book
    if (leavesOthers) {
        endRunningScripts();
        closeAllBesideMainBook();
        endWhatScriptsHaveStarted();
    }
    if (isChosen && !CdbIsBookRemote(viewer.bookRef)) {
        opened = path;
        noteScoresIn(viewer.bookRef);
    }
    if (isChosen && !isOpenedByReader(path))
        openedByReader.push_back(path);
    return !leavesOthers || dropChanges(viewer, path);
}

void noteScoresIn(VALUE book)
{
    if (environment.secureMode && quietlyGet(book, Property::SaveOnClose) == ARG(SaveOnClose::Yes))
        CutOffServers();
}

bool mayBookBeSaved(const std::string& path)
{
    return !environment.secureMode || openedByReader.empty() || (openedByReader.size() == 1 && isOpenedByReader(path));
}

bool mayKeepScores(const VIEWER& viewer)
{
    return !openedByReader.empty() && mayBookBeSaved(bookPathOf(viewer.bookRef));
}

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
    if (environment.secureMode && !SameFile(path, named.empty() ? opened : named) && !SameFile(path, systemBookToLoad))
        CutOffServers();
}

bool mayFileBeRead(const std::string& path)
{
    if (!environment.secureMode)
        return true;
    const std::string real = RealFolderOf(path);
    // Copies of other readers would tell which pages he has open there.
    if (liesIn(real, RealPlaceOf(FolderForCopies())))
        return true;
    if (!liesIn(real, openFolder()) && !liesIn(real, RealFolderOf(GetModuleFileName(0))))
        return false;
    // A book that has kept a picture with its scores may be a film to whoever looks for one in it.
    if (mayHoldBook(path))
        noteBookOpened(path);
    return true;
}

}
