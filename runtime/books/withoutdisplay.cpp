// What the user can't be asked about any more is kept in a copy beside the book, "diary (not saved).vlk": at the very
// end, what scripts have written after he was asked and can't be saved; and all that he hasn't saved when the display
// has gone. Then the program ends where it stands, and no script hears of it.

#include "base/store/files.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/attention.h"
#include "platform/control.h"
#include "platform/filerights.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/saving.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "util/break.h"

namespace runtime {
namespace {

void keepCopy(VALUE book, const std::string& path)
{
    const OnlyForUser mayBePrivate;
    storeSet(book, Property::OpenReadOnly, false);  // he goes on with it
    for (const std::string& copy : freePathsForUnsaved(path))
        if (ask(CdbFileSaveAs, storeReference(book), SaveAsRequest{.path = copy.c_str()}))
            return;
}

int keepChanges(const char* path, VALUE book, SaveKind kind)
{
    // A page of a server becomes his own only by his wish.
    if (const std::string own = kind == SaveKind::Remote ? copyOfUser(book) : path; !own.empty())
        keepCopy(book, own);
    return IDNO;
}

int settleAlone(const char* path, VALUE book, SaveKind kind)
{
    const int answer = BookQuerySave(path, book, kind);
    return answer != IDCANCEL ? answer : keepChanges(path, book, kind);
}

void forChangedBooks(QuerySaveCallback settle)
{
    STATUS status = 0;
    ZaCdbCallRetry(&status, CdbQueryMultiSave, CallClass::General, settle, MultiSave::Unsettled, state.module,
                   mainViewer().bookRef);
}

}

void saveWithoutDisplay()
{
    VIEWER& viewer = mainViewer();
    if (!viewer.instance)
        return;
    forgetBreak();
    const Replaced untold(environment.noScripts, true);
    const OnBehalf user(OnBehalf::OfUser);  // a script may be running
    SetDialogsGuard([] { return false; });
    if (mainBookUntitled && settleChanges(viewer) == SaveAnswer::Cancel)
        keepCopy(viewer.bookRef, "");
    forChangedBooks(settleAlone);
}

void keepWhatIsUnsaved()
{
    const OnBehalf user(OnBehalf::OfUser);
    forChangedBooks(keepChanges);
}

}
