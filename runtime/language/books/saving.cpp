// "save changes to" and "save as". A save that has failed never looks done: the script gets an
// error, or finds the reason in sysError.

#include "runtime/books/saving.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/passwords.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/storedimages.h"
#include "runtime/shared/viewer.h"
#include "util/paths.h"

namespace runtime {
namespace {

// An untitled main book is refused only when it is the book to be saved; another book can still be
// saved meanwhile. A password that isn't accepted ends as Status::Failed, and the save is not
// started.
void save(VALUE object)
{
    const VALUE book = storeReference(object);
    if (isMainBookUntitled() && CdbSameVALUEP(book, mainViewer().bookRef, Same::Book))
        raiseError(SeverityNumber, ScriptError::BookIsUntitled);
    else if (CdbIsBookRemote(book))
        raiseError(SeverityNumber, ScriptError::NotForRemoteBook);
    else
        succeeded(CheckPassword(book, PasswordCheck::Save) ? SaveBookByValue(book).status() : Status::Failed);
}

// At the end of the path and at the start of its last part.
std::string withoutOuterBlanks(std::string_view path)
{
    PathParts parts = SplitPath(path.substr(0, path.find_last_not_of(' ') + 1));
    return parts.folder + parts.name.erase(0, parts.name.find_first_not_of(' '));
}

// Leaves no file behind that wasn't there.
bool canBeMade(const std::string& path)
{
    // Finds out by making the file. The flag is set only if the call created it, so a file that
    // was there before is never deleted.
    int created = 0;
    const bool isGood = BRIS_FileExists(path.c_str(), true, &created, nullptr) == FILE_DONE;
    if (created)
        DeleteFile(path);
    return isGood;
}

void reportInstead(Outcome outcome)
{
    // The error goes first, so that the script is left with the outcome alone.
    ResetScriptError();
    reportOutcome(outcome);
}

void saveAs(uint16_t asProgram, bool overwrite, std::string_view given)
{
    const std::string trimmed = withoutOuterBlanks(given);
    // The blanks must be gone by now, or those at the end would count as part of the old
    // extension.
    const std::string name =
        ChangeFileExtension(trimmed, asProgram ? ".exe" : runtimeText(RuntimeText::DefaultExtension));
    // The last part is tested before the extension is added: "C:\Books\" has no file name, but
    // would seem to have one afterwards. An empty path marks the bad name from here on.
    const std::string path = SplitPath(trimmed).name.empty() ? "" : GetFullPathName(name);
    // Must come before canBeMade, which creates the file for a moment.
    if (!path.empty() && !overwrite && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES) {
        reportInstead(Outcome::FileExists);
        return;
    }
    // Replacing is allowed without condition, since a file that may not be overwritten has already
    // ended the call.
    const SaveAsOptions options{.path = path,
                                .fromScript = true,
                                .replace = true,
                                .compact = state.optimizedSave,
                                .kind = asProgram ? BookFileKind::Program : BookFileKind::Book};
    const bool isGoodName = !path.empty() && canBeMade(path);
    if (isGoodName && SaveBookCommand(options, currentViewer())) {
        reportOutcome(Outcome::Done);
        return;
    }
    // Looks at the error that the failed save has left in the environment; a severity of 0 means
    // that there is none.
    const auto failedWith = [](Status status) { return environment.severity && environment.code == uint16_t(status); };
    // A name that failed the tests above never reached the save, so the left error is not
    // consulted for it. The message shows the name with its new extension.
    if (!isGoodName || failedWith(Status::BadArgument)) {
        ResetScriptError();
        raiseError(SeverityText, ScriptError::BadFileName, name.c_str());
    } else if (failedWith(Status::ReadOnly)) {
        reportInstead(Outcome::ReadOnly);
    } else if (failedWith(Status::TargetExists)) {
        reportInstead(Outcome::FileExists);
    } else {
        succeeded(Status::Failed);
    }
}

void storeImages(bool remove, bool ofBackground)
{
    // Scripts say whether to remove the images, the callee wants to know whether to store them;
    // hence the negation.
    succeeded(StoreImagesWithProgress(!remove, ofBackground, false).status());
}

}

BUILTIN(Save, save)
BUILTIN(SaveAs, saveAs)
BUILTIN(StoreImages, storeImages)
BUILTIN(StoreImagesTwin, storeImages)

}
