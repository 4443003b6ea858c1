// Calls of the store that are more than the call and its check: most of them turn what
// the check leaves into a script error.

#include "runtime/shared/storecalls.h"

#include "base/display/damage.h"
#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/store/trust.h"
#include "common/guards.h"
#include "common/urls.h"
#include "platform/desktoppath.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/process.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "util/config.h"

namespace runtime {
namespace {

// The type of the number is a parameter because gets and sets take a Property and sends a
// StoreMessage.
template<class Number> Status askObject(ARG (*function)(STATUS*, CDBID, VALUE, Number, ARG, ARG), CallClass kind,
                                        ARG* out, VALUE object, Number number, Argument first, Argument second)
{
    STATUS status = 0;
    const ARG answer = ZaCdbCallRetry(&status, function, kind, environment.instance, storeReference(object), number,
                                      first.word, second.word);
    // Written after a failure too, so callers must look at the status before they use it.
    if (out)
        *out = answer;
    return Status(status);
}

int answerAbout(VALUE object, Status status)
{
    // NotSupported names the object in the script error; other reasons are reported by their
    // number alone.
    if (status == Status::NotSupported)
        raiseError(SeverityValue, ScriptError::PropertyNotSupported, object);
    else if (status != Status::Ok && status != Status::Failed)
        raiseError(SeverityNumber, status);
    return status == Status::Ok;
}

// This user may not read it.
bool isOthersAlone(const char* path)
{
    // Sharing is allowed for reading and writing, so that this attempt gets in the way of others
    // as little as possible. A missing file is not counted, only a denied one. When the file
    // opens, CloseHandle gives it back and its success is turned into false.
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    return file == INVALID_HANDLE_VALUE ? GetLastError() == ERROR_ACCESS_DENIED : !CloseHandle(file);
}

// Books that nobody shows may hold the memory that one more needs.
VALUE createBookRefMakingRoom(STATUS* status, CDBID instance, const char* path)
{
    const VALUE book = CdbCreateBookRef(status, instance, path);
    if (!isShortOfRoom(Status(*status)))
        return book;
    // Room is made once. If the second attempt fails as well, its status stands and goes to the
    // check.
    ZaCdbClearBookRefs();
    return CdbCreateBookRef(status, instance, path);
}

// Who only wants to look something up needn't wait until a colleague has closed the book. Scripts get the error.
VALUE createBookRefBesideOthers(STATUS* status, CDBID instance, const char* path)
{
    const VALUE book = createBookRefMakingRoom(status, instance, path);
    // Only OpenFailed with a path is looked into further. The instance's own book, a running
    // script and all other reasons get the plain result.
    if (*status != Status::OpenFailed || !path || scriptRuns())
        return book;
    if (IsInUse(path)) {
        // A guest's saves none in its main window anyway, and may only try whether the next reader can open it. Without a
        // display there is nobody who could answer.
        if (environment.isGuests || !HasDisplay()
            || RuntimeMessageBox(RuntimeText::ReadAlong, MB_YESNO | MB_ICONQUESTION, {DesktopPath(path)}) == IDYES) {
            // While this lives, mayBeSaved says no for whatever path it is asked about. It must
            // last until the book has been opened, and the old rule returns when the block ends.
            const Replaced onlyRead(
                bookTrust.mayBeSaved, +[](const std::string&) { return false; });
            return createBookRefMakingRoom(status, instance, path);
        }
    } else if (isOthersAlone(path)) {
        // The status becomes Cancelled after this box, as after a no to reading along. The
        // OpenBook row leaves Cancelled to the caller, so no second box follows.
        ScriptMessageBox(RuntimeText::NoRightToRead, MB_ICONEXCLAMATION, InScript::Hide, {DesktopPath(path)});
    } else {
        // OpenFailed stays in the status, so the check offers a retry, and each retry runs this
        // whole function again, with its questions.
        return book;
    }
    *status = STATUS(Status::Cancelled);
    return book;
}

ErrorCode errorOfCreation(Status status)
{
    switch (status) {
    case Status::OutOfRange:
        return ScriptError::WrongVertexCount;
    case Status::ObjectTooSmall:
        return ScriptError::TooSmallToDraw;
    case Status::BeyondLimits:
        return ScriptError::BeyondBoundary;
    default:
        return status;
    }
}

// False: the screens could not be brought up to date.
bool applyDisplayState(const VIEWER& viewer, uint16_t request, uint32_t argument, uint32_t& answer)
{
    answer = ZaCdbDisplayState(viewer.instance, request, argument);
    // While painting is held, by this request or by what the viewer answers, the screens are not
    // synchronised. Without an instance there is nothing to synchronise.
    if (!viewer.instance || (request | answer) & DISPLAY_PAINTING_HELD)
        return true;
    const Result<void> painted = ask(CdbSyncScreens, viewer.instance);
    if (!painted)
        raiseError(SeverityNumber, painted.status());
    return bool(painted);
}

}

int ZaCdbGetVALUEex(ARG* out, VALUE object, Property property, Argument first, Argument second)
{
    return answerAbout(object, askObject(CdbGetVALUEex, CallClass::GetProperty, out, object, property, first, second));
}

int ZaCdbSetVALUEex(ARG* out, VALUE object, Property property, Argument first, Argument second)
{
    // BadValue is taken out before answerAbout, which would report only its number. Here the error
    // names the object whose property can't be set.
    const Status status = askObject(CdbSetVALUEex, CallClass::SetProperty, out, object, property, first, second);
    if (status != Status::BadValue)
        return answerAbout(object, status);
    raiseError(SeverityValue, ScriptError::CannotSetProperty, object);
    return 0;
}

int ZaCdbSendVALUEex(ARG* out, VALUE object, StoreMessage message, Argument first, Argument second)
{
    return answerAbout(object, askObject(CdbSendVALUEex, CallClass::Message, out, object, message, first, second));
}

std::optional<ARG> quietlyGet(VALUE object, Property property, Argument first, Argument second)
{
    // The check still runs, so DiskFull, for example, still asks the user about a retry. Only the
    // status that remains is dropped.
    ARG answer = 0;
    const Status status = askObject(CdbGetVALUEex, CallClass::GetProperty, &answer, object, property, first, second);
    return status == Status::Ok ? std::optional(answer) : std::nullopt;
}

int ZaCdbCreateBookRef(VALUE* out, CDBID instance, const char* path)
{
    // The given instance is the current one until this returns, whichever way out is taken.
    const Replaced current(environment.instance, instance);
    STATUS status = 0;
    *out = ZaCdbCallRetry(&status, createBookRefBesideOthers, CallClass::OpenBook, instance,
                          path && *path ? path : nullptr);
    // An empty path has been passed on as null and so means the instance's own book, like a
    // missing one.
    if (status == Status::Ok)
        return 1;
    *out = noValue;
    // The user has given his answer or seen the box, so Cancelled is reported as Failed: a silent
    // abort instead of an error text.
    if (status == Status::Cancelled || status == Status::Failed)
        return succeeded(Status::Failed);
    // The path goes into the error text, so a login in it is removed first.
    raiseError(SeverityText, status == Status::BadArgument ? ErrorCode(ScriptError::NotABook) : Status(status),
               withoutLogin(path ? path : "").c_str());
    return 0;
}

int ZaCdbCreateBkgndRef(VALUE* out, VALUE page)
{
    STATUS status = 0;
    *out = ZaCdbCallRetry(&status, CdbCreateBkgndRef, CallClass::Message, referenceToName(page));
    return succeeded(status);
}

int ZaCdbClearBookRefs()
{
    STATUS status = 0;
    // No second box can be shown, and its silence would count as a no.
    const SaveBookCallback question = !state.quitting || isMessageBoxOpen() ? nullptr : ZaCdbSaveBook;
    // ZaCdbSaveBook is handed over only while the reader quits and no message box is open. At all
    // other times the store gets null.
    ZaCdbCallRetry(&status, CdbClearBookRefs, CallClass::General, question);
    return succeeded(status);
}

int ZaCdbNewObject(uint32_t* out, ObjectClass objectClass, std::span<const POINT> points, const OBJATTRS& attributes,
                   int ask)
{
    // This call bypasses the check: there is no box and no retry, and every failure becomes a
    // script error. The store takes the number of points in 16 bits, so of 70000 points it is told
    // of 65535.
    STATUS status = 0;
    *out = CdbNewObject(&status, environment.instance, objectClass,
                        uint16_t(std::min<size_t>(points.size(), UINT16_MAX)), points.data(), &attributes, ask);
    if (status != Status::Ok)
        raiseError(SeverityNumber, errorOfCreation(Status(status)));
    return status == Status::Ok;
}

void ZaCdbViewNone(STATUS* status, CDBID instance)
{
    // The store is told to show nothing only if the instance shows something. Otherwise the status
    // is that of the query.
    const uint16_t shown = ZaCdbClientStatus(status, instance) & CLIENT_SHOWS;
    if (*status == Status::Ok && shown)
        ZaCdbCallRetry(status, CdbViewNone, CallClass::General, instance);
}

std::string ZaCdbFilePath(STATUS* status, CDBID instance)
{
    // The masked bits must equal CLIENT_OPENED_BOOK as a whole. In any other state the answer is
    // "" while the status may still be Ok, so "" alone is no sign of failure.
    const uint16_t book = ZaCdbClientStatus(status, instance) & CLIENT_BOOK;
    if (*status != Status::Ok || book != CLIENT_OPENED_BOOK)
        return "";
    char path[bookPathSize] = "";
    ZaCdbCallRetry(status, CdbFilePath, CallClass::General, instance, path, sizeof path);
    return *status == Status::Ok ? path : "";
}

uint32_t ZaCdbDisplayState(CDBID instance, uint16_t request, uint32_t argument)
{
    if (!instance)
        return 0;
    const Result<uint32_t> answer = ask(CdbDisplayState, instance, request, argument);
    // A failure here is fatal and not left to the caller, who gets no status.
    if (!answer)
        VellumiaFatal("store calls", 730, 1);
    return answer ? *answer : 0;
}

uint32_t SetAllViewersDisplayState(uint16_t request, uint32_t argument)
{
    const bool changesMode = request & DISPLAY_AUTHOR_MODE;
    uint32_t answer = 0;
    // The main viewer goes first. If it refuses a change of mode, or its screen can't be updated,
    // the other viewers are left as they are.
    if (!applyDisplayState(mainViewer(), request, argument, answer) || (changesMode && answer & DISPLAY_MODE_REFUSED))
        return answer;
    // Only when author mode is being set are viewers passed over that always stay readers or have
    // failed the password. Taking the mode away reaches them too.
    const uint16_t readersStay =
        changesMode && request & DISPLAY_SET ? ViewersNotAlwaysReader | ViewersNotFailedPassword : 0;
    // The first viewer whose screen can't be updated ends the loop. Those before it keep the new
    // state, and the answer is that of the viewer reached last.
    for (const VIEWER& viewer : Viewers(ViewersButMain | readersStay))
        if (!applyDisplayState(viewer, request, argument, answer))
            break;
    return answer;
}

VALUE referenceToName(VALUE object)
{
    // Only books, layers and graphics are converted; numbers, strings and references come back
    // unchanged.
    const KIND kind = kindOf(object);
    if (kind == KindBook || kind == KindLayer || kind == KindGraphic)
        HeapValueToCdbValue(environment.heap, object, &object);
    return object;
}

VALUE storeReference(VALUE object)
{
    const VALUE reference = referenceToName(object);
    // An unchanged value was no script's object, so it passes without a question. Only one that
    // had to be converted is put to mayScriptAsk.
    if (reference == object || mayScriptAsk(reference))
        return reference;
    raiseError(SeverityNumber, ScriptError::NotForRemoteBook);
    return noValue;
}

bool succeeded(Status status)
{
    // Failed carries no reason any more, so the script is aborted without an error text.
    if (status == Status::Failed)
        raiseError(SeverityAbort, ScriptError::None);
    else if (status != Status::Ok)
        raiseError(SeverityNumber, status);
    return status == Status::Ok;
}

}
