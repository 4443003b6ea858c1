// The scripts of objects as texts: reading one, and compiling and storing one. The passwords of the
// book guard both, except when the runtime itself compiles a script of an older version again.

#include "runtime/machine/bridge.h"

#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/objects.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

using compiler::CompileState;

// Reads, compiles and stores the scripts of objects. Storing goes from CompileAndSetScript through
// store to SetObjectScriptData, which picks the kind of storage and writes the property; reading
// goes from ReadObjectScriptData to ExpandScriptText. RecompileObjectScript joins the two: it
// reads the text of a script and compiles it again. While it does, isRecompiling opens
// CheckScriptAccess and turns a failed compilation into an offer to keep the bare text. Failures
// are mostly left as the pending error in the environment, beside a result of 0 or false.
bool isRecompiling = false;

// The 0 lets a caller abort the scripts and report its own failure in one return statement.
int abortSilently()
{
    raiseError(SeverityAbort, ScriptError::None);
    return 0;
}

// The current one for what lies in none.
Reference bookOf(VALUE object)
{
    // A failed request and an empty answer are treated alike: both fall back on the current book.
    Result<Reference> book = askReference(CdbBookOfVALUE, storeReference(object));
    return book && *book ? std::move(*book) : Reference(CdbRefVALUE(environment.currentBook));
}

bool hasNotifyHandlers(const SCRIPTDATA& script)
{
    const LockedGlobal block(script.compiled);
    const auto header = readRecord<pcode::BlockHeader>(block.bytes());
    // A block from which no header can be read counts as having no such handlers.
    return header && header->notifyFlag;
}

bool takesNotifyHandlers(VALUE object)
{
    return kindOf(object) == KindCdbGraphic && classOfReference(object) != ObjectClass::Viewer;
}

// The blocks are only lent to the store: the CompiledText that made them still frees them. Just
// two outcomes raise an error here, since SetObjectScriptData deals with a refusal itself.
int store(VALUE object, const COMPILECTX& compiled)
{
    SCRIPTDATA script{.compiled = compiled.block,
                      .compiledSize = compiled.blockSize,
                      .source = compiled.source,
                      .sourceSize = compiled.sourceSize};
    const ScriptStored outcome = SetObjectScriptData(object, &script);
    if (outcome == ScriptStored::NoRoom)
        raiseError(SeverityNumber, ScriptError::NoRoomForScript);
    else if (outcome == ScriptStored::NoNotifyHandlers)
        raiseError(SeverityNumber, ScriptError::NotifyNotAllowed);
    return outcome == ScriptStored::Done;
}

int showRecompileBox(const std::string& text, uint32_t buttons)
{
    return MessageBox(mainViewer().hwndFrame, text.c_str(), runtimeText(ScriptError::RecompileCaption).c_str(),
                      buttons);
}

// An old script that doesn't compile any more can be kept as a text, for somebody to mend.
int offerToStoreUncompiled(VALUE object, const char* text, const COMPILECTX& failed)
{
    // A text that is too large isn't offered for keeping. The user sees the reason, and the
    // scripts are aborted.
    if (failed.errorState == CompileState::TooLarge) {
        showRecompileBox(failed.errorText, MB_OK);
        return abortSilently();
    }
    VALUE name;
    OBJECTname(&environment, &name, object, NameForUser);
    const ScriptError question =
        failed.errorState == CompileState::NoMemory ? ScriptError::RecompileNoMemory : ScriptError::RecompileFailed;
    if (showRecompileBox(runtimeText(question, {textOf(&environment, name)}), MB_OKCANCEL) != IDOK)
        return abortSilently();
    // RecompileObjectScript judges by the pending error alone, so an old one must be gone before
    // the text is stored.
    ResetScriptError();
    const CompiledText compressed(text);
    if (compressed.succeeded)
        return store(object, compressed.context);
    showRecompileBox(compressed.context.errorText, MB_OK);
    return abortSilently();
}

// These failures bring up the box with Retry in SetObjectScriptData. Any other status, Ok
// included, goes on to outcomeOf.
bool isWorthRetrying(Status status)
{
    constexpr Status passing[] = {Status::DiskFull, Status::WriteFailed, Status::NoMemory, Status::TableFull,
                                  Status::OpenFailed};
    return std::ranges::count(passing, status);
}

ScriptStored outcomeOf(Status status)
{
    // NoRoom goes back without an error because store raises that one. The other failures are
    // dealt with here and become Refused.
    switch (status) {
    case Status::Ok:
        return ScriptStored::Done;
    case Status::NoFileSpace:
    case Status::TooLarge:
        return ScriptStored::NoRoom;
    case Status::NotFound:
        raiseError(SeverityNumber, status);
        break;
    case Status::Damaged:
    case Status::NoFileService:
        ScriptMessageBox(status, MB_OK, InScript::Show);
        break;
    default:
        succeeded(status);
    }
    return ScriptStored::Refused;
}

// Its blocks go with it.
struct ScriptCopy : SCRIPTDATA {
    // ReadObjectScriptData clears the record before it can fail, so the destructor finds empty
    // handles even after a refusal.
    explicit ScriptCopy(VALUE object) { wasRead = ReadObjectScriptData(object, this); }
    ~ScriptCopy() { freeScriptData(this); }
    // Two copies would free the same blocks twice.
    ScriptCopy(const ScriptCopy&) = delete;
    ScriptCopy& operator=(const ScriptCopy&) = delete;

    bool wasRead;
};

// An object's own script, or a shared one.
void setScript(VALUE holder, const char* text)
{
    if (kindOf(holder) == KindResource)
        setResourceScript(holder, text);
    else
        CompileAndSetScript(holder, text);
}

// Without its text an old script can never run again. The pending error says so.
void OfferRemoveDeadScript(VALUE holder)
{
    // Other messages can run while the dialog is open, and one may meet a dead script too. That
    // one is aborted at once, without a second dialog.
    static bool isAsking = false;
    // Copied first, because the reset that follows clears the error to which the text belongs.
    const std::string why(textOf(&environment, environment.text));
    ResetScriptError();
    if (isAsking)
        return void(abortSilently());
    const Replaced asking(isAsking, true);
    // Consent stores an empty script in place of the dead one. Otherwise the scripts are aborted
    // and the dead one stays.
    if (runDeadScriptDialog(why))
        setScript(holder, "");
    else
        abortSilently();
}

}

bool RecompileObjectScript(MSGPACKET& packet)
{
    // The Reference takes the owner over and leaves noValue in the packet. This has to come before
    // the packet is saved below: otherwise the old owner would be put back at the end, after the
    // Reference had released it.
    const Reference owner(std::exchange(packet.handlerOwner, noValue));
    const Replaced recompiling(isRecompiling, true);
    // The boxes let other messages run.
    const Replaced message(packet, MSGPACKET(packet));
    const HeapSection section(environment.heap);
    // What is compiled is either the object's own script or the resource that holds its shared
    // one.
    const VALUE holder = packet.ownScript ? *owner : sharedScriptOf(*owner);
    if (holder == emptyValue)
        return false;
    VALUE text;
    if (packet.ownScript)
        GetObjectScriptText(&text, holder);
    else
        text = resourceScriptText(holder);
    // Removed text is the one failure with a way out, through the dialog. Any other error stays
    // pending and makes the result false.
    if (!environment.severity)
        setScript(holder, textOfValue(text).c_str());
    else if (environment.code == ScriptError::ScriptTextRemoved)
        OfferRemoveDeadScript(holder);
    return !environment.severity;
}

Result<HGLOBAL> compileScript(VALUE object, const void* text)
{
    ExpandedText expanded;
    if (!CompilerExpandText(&expanded, text))
        return 0;
    const GlobalBlock source(expanded.text);
    CompiledText compiled(*bookOf(object), reinterpret_cast<const char*>(source.bytes().data()),
                          compiler::COMPILE_BLOCK);
    if (compiled.context.errorState == CompileState::NoMemory)
        return Status::NoMemory;
    // Taken out of the holder, whose destructor would free it. The caller owns the block from here
    // on.
    return std::exchange(compiled.context.block, 0);
}

int CompileAndSetScript(VALUE object, const char* text)
{
    object = storeReference(object);
    if (!CheckScriptAccess(object, false))
        return abortSilently();
    // Null and empty texts skip the compiler: an empty record is stored instead.
    if (!text || !*text)
        return store(object, {});
    const CompiledText compiled(*bookOf(object), text, compiler::COMPILE_BLOCK);
    if (compiled.succeeded)
        return store(object, compiled.context);
    // While recompiling, the user decides what becomes of a text that fails. At other times the
    // mistake is raised as a script error.
    if (isRecompiling)
        return offerToStoreUncompiled(object, text, compiled.context);
    compiled.raiseMistake();
    return 0;
}

ScriptStored SetObjectScriptData(VALUE object, SCRIPTDATA* script)
{
    object = storeReference(object);
    // Block and source count together, so a small block with a long source can still go to
    // Records. A sum equal to the limit stays Near.
    const bool isLarge = uint32_t{script->compiledSize} + script->sourceSize > nearScriptLimit;
    script->storage = isLarge ? ScriptStorage::Records : ScriptStorage::Near;
    if (hasNotifyHandlers(*script) && !takesNotifyHandlers(object))
        return ScriptStored::NoNotifyHandlers;
    // Ends when the script is stored, when the failure is of a kind not offered for retrying, or
    // when the user gives up.
    for (;;) {
        const Status status = setProperty(0, object, Property::Script, script).status();
        if (!isWorthRetrying(status))
            return outcomeOf(status);
        if (RuntimeMessageBox(status, MB_RETRYCANCEL) != IDRETRY) {
            abortSilently();
            return ScriptStored::Refused;
        }
    }
}

int ReadObjectScriptData(VALUE object, SCRIPTDATA* script)
{
    *script = {};
    if (!CheckScriptAccess(object, false))
        return abortSilently();
    // noValue stands for the selection in the main viewer.
    if (object != noValue)
        return storeGet(object, Property::Script, script).has_value();
    const VIEWER& viewer = mainViewer();
    // Unless exactly one object is selected, nothing is asked for: the record stays empty and the
    // answer is still 1.
    return viewer.selection.count != 1
        || succeeded(ask(ZaCdbGetSelectProp, viewer.instance, Property::Script, toArg(script), 0).status());
}

int GetObjectScriptText(VALUE* out, VALUE object) { return GetObjectScriptTextEx(out, object, nullptr); }

int GetObjectScriptTextEx(VALUE* out, VALUE object, uint32_t* oldNames)
{
    *out = emptyValue;
    const ScriptCopy script(object);
    // A compiled block without a source means that the text has been removed, which is an error.
    // With neither, there is no script and the text stays empty.
    if (script.source)
        ExpandScriptText(out, LockedGlobal(script.source).bytes().data(), oldNames);
    else if (script.compiled)
        raiseError(SeverityValue, ScriptError::ScriptTextRemoved, object);
    return script.wasRead && !script.compiled;
}

int ExpandScriptText(VALUE* out, const void* compressed, uint32_t* oldNames)
{
    *out = emptyValue;
    ExpandedText expanded;
    if (!CompilerExpandText(&expanded, compressed)) {
        raiseError(SeverityNumber, ScriptError::NoMemory);
        return 0;
    }
    const GlobalBlock text(expanded.text);
    if (oldNames)
        *oldNames = expanded.marked;
    newString(&environment, out, reinterpret_cast<const char*>(text.bytes().data()));
    // Looks at the pending error, so one raised before the call also gives 0.
    return !environment.severity;
}

int CheckScriptAccess(VALUE object, int alsoToSave)
{
    if (isRecompiling)
        return 1;
    const Reference book = bookOf(object);
    // The password for saving is asked for only when it is wanted and the one for scripts has
    // passed.
    return CheckPassword(*book, PasswordCheck::Scripts) && (!alsoToSave || CheckPassword(*book, PasswordCheck::Save));
}

int CheckBookScriptAccess(VALUE book)
{
    book = referenceToName(book);
    // The current book is compared first, so that no password is asked for it here.
    if (CdbSameVALUEP(book, environment.currentBook, Same::Book) || CheckPassword(book, PasswordCheck::AtAuthorLevel))
        return 1;
    ZaCdbClearBookRefs();
    return abortSilently();
}

}
