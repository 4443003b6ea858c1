// What becomes of the status of a call of the store: a box, a question, or nothing.

#include "runtime/shared/storecalls.h"

#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"
#include "util/config.h"

namespace runtime {
namespace {

using enum Status;
using Statuses = std::initializer_list<Status>;

// Looked at only after the lists of the callers. A status that stands in none of the lists becomes
// Failed without a box, except when a book is saved under a new name or closed.
constexpr Statuses worthARetry = {DiskFull,   ReadFailed,   NoMemory, TableFull,    NoDrawingMemory,
                                  OpenFailed, PageTooLarge, NoFilter, Unexpected245};
constexpr Statuses worthABox = {
    NoFileSpace,     TooLarge,           Unexpected21,  TooManyDrawLists, TooManyInstances,     TooManyThreads,
    Unexpected32,    NoPenOrPattern,     ReadOnly,      NoInstanceMemory, TooManyHotwords,      ListTooLong,
    TextTooLong,     TooManyLines,       Damaged,       NoFileService,    TextMissing,          EmptyPicture,
    BadColorDepth,   RequestsTooDeep,    NoInstance,    AlreadyOpen,      ExtensionsNotAllowed, MediaPathTooLong,
    MediaCannotShow, ExtensionNotLoaded, NoMediaInView, Unexpected248,    TargetIsOpen};
// These go back to the caller whatever the class of the call, without a box.
constexpr Statuses alwaysTheCallers = {WrongState, BadPath, MethodAtAuthorLevel, NoFocus, NotSupported, PropertyFailed};

// What the callers of each class deal with themselves, before all lists above.
const struct {
    CallClass kind;
    Statuses callers;
} classes[] = {
    {CallClass::General, {}},
    {CallClass::OpenBook,
     {BadArgument, NotABook, WrongFileType, NotInitialised, BadPath, Cancelled, IsTemporaryFile, NoTemporaryFile,
      BookTooOld, ExtensionsNotAllowed, Unexpected238}},
    {CallClass::CloseBook, {NeverSaved, ReadOnly, NotFound}},
    {CallClass::SaveAs,
     {BadArgument, ReadOnly, TargetExists, TargetIsOpen, Cancelled, IsTemporaryFile, NoVersion, NeedsOtherFile}},
    {CallClass::PathLength, {BufferTooSmall}},
    {CallClass::SetSelection, {InUseElsewhere, NothingSelected, NotFound, NotSupported}},
    {CallClass::ShowPage, {NoSuchPage}},
    {CallClass::SetProperty,
     {InUseElsewhere, BadValue, OutOfRange, Protected, NotFound, BadPath, WrongResourceType, Unexpected125,
      NotSupported, TextMissing, BadResource}},
    {CallClass::Message, {BadValue, NotFound, NotSupported, CannotTakeFocus, Unexpected250}},
    {CallClass::GetProperty,
     {BufferTooSmall, InUseElsewhere, SeveralSelected, Protected, NothingSelected, NotFound, Cancelled, ObjectHidden,
      NotSupported, PropertyFailed}},
    {CallClass::NewBook, {NoTemporaryFile}},
    {CallClass::Selection, {NothingSelected, NotFound, EmptySelection, OutsideGroup, ObjectHidden, InEditMode}},
    {CallClass::Focus, {OutOfRange, NoFocus, NotSupported}},
};

bool isAmong(Statuses statuses, Status status) { return std::ranges::find(statuses, status) != statuses.end(); }

// Some classes know a status under another name.
Status asSeenBy(CallClass kind, Status status)
{
    // The new name is the one that is looked up and handed back. SegmentMissing while a book is
    // opened becomes NotABook, which the OpenBook row leaves to the caller.
    if (kind == CallClass::OpenBook && status == SegmentMissing)
        return NotABook;
    if (kind == CallClass::ShowPage && status == NotFound)
        return NoSuchPage;
    return status;
}

// A script that goes on behind the box finds the reason in sysError.
void tellScript(Status reason)
{
    if (scriptRuns())
        setSystemError(CDBformatPLErr(&environment, reason, {}), uint16_t(reason));
}

void showReason(Status reason)
{
    ScriptMessageBox(reason, MB_OK, InScript::Show);
    tellScript(reason);
}

bool userWantsRetry(Status reason)
{
    // Any answer but Retry counts as a no, and then a running script finds the reason in sysError.
    if (ScriptMessageBox(reason, MB_RETRYCANCEL | MB_ICONQUESTION, InScript::Show) != IDRETRY) {
        tellScript(reason);
        return false;
    }
    // The box has ended the running script, which is to go on after all.
    if (environment.severity == SeverityAbort)
        ResetScriptError();
    return true;
}

}

// Sorts a status in a fixed order: the caller's own reasons first, then those worth a question,
// then those worth a box. The first list that holds it decides, so ReadOnly reaches the caller of
// SaveAs, but shows a box for General.
Status ZaCdbCheckStatus(STATUS* status, CallClass kind)
{
    // Failed means that nothing is left to tell, so a status that has been checked before brings
    // no second box.
    if (*status == Ok || *status == Failed)
        return Status(*status);
    // Retry is an answer of this function to ZaCdbCallRetry. It is no status that the store may
    // leave.
    if (*status == Retry)
        VellumiaFatal("store calls", 430, 1);

    const Status reason = asSeenBy(kind, Status(*status));
    // The status is set to Failed right after this lookup. Only the branch for the callers'
    // reasons puts a reason back, so all later ways out leave Failed in it.
    const auto row = std::ranges::find(classes, kind, [](const auto& c) { return c.kind; });
    *status = STATUS(Failed);
    if (row == std::end(classes))
        return Failed;
    if (isAmong(row->callers, reason) || isAmong(alwaysTheCallers, reason)) {
        // The one reason that is both shown and handed back. That happens for OpenBook, whose row
        // names it; for other classes it is found in worthABox.
        if (reason == ExtensionsNotAllowed)
            ScriptMessageBox(reason, MB_OK, InScript::Show);
        *status = STATUS(reason);
        return reason;
    }
    // DiskFull during SaveAs isn't in that row, so the user is asked. On Retry the loop in
    // ZaCdbCallRetry makes the call again with the same arguments; otherwise the caller sees
    // Failed.
    if (isAmong(worthARetry, reason))
        return userWantsRetry(reason) ? Retry : Failed;
    // Whatever keeps a book from being saved, the user must not take it for done.
    if (isAmong(worthABox, reason) || kind == CallClass::SaveAs || kind == CallClass::CloseBook)
        showReason(reason);
    // Also the silent end for what no list knows: BadValue in a General call comes here without a
    // box.
    return Failed;
}

}
