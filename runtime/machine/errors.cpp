// Script errors: shown to the user, which ends the running scripts, or kept in
// sysError for the script, which goes on.
//
// The first error wins: until it is dealt with, no other is recorded.

#include "runtime/machine/errors.h"

#include "common/guards.h"
#include "platform/choose.h"
#include "platform/input.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/errorplace.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/messages.h"

namespace runtime {
namespace {

// Nothing is pending while the box is open: messages run below it.
void show()
{
    // This must come first: it moves the text into sysError, from which the box takes it, and
    // clears the severity, without which raiseError would drop whatever goes wrong while the box
    // is open.
    recordError();
    const bool isTold = !errorsStayHidden && mayDialogOpen();
    (isTold ? errorBoxesShown : errorsUntold)++;
    // The text is copied before the box opens. Messages that run below it may record another
    // error, and replaceKept then frees the value that sysError held.
    if (isTold)
        MessageBox(0, std::string(textOf(&environment, environment.sysError)).c_str(), titleOfErrorBox().c_str(),
                   MB_TASKMODAL | MB_ICONASTERISK);
}

void report(bool showNow)
{
    Environment& env = environment;
    // The situation is taken down once, before anything is changed. Recording resets the severity
    // and the code, and scriptRuns is still needed after the decision.
    const ErrorSituation error = {
        .severity = env.severity,
        .code = env.code,
        .handedOver = env.errorPending,
        .suspend = env.suspend != 0,
        .suspendStackFull = env.suspendStackFull != 0,
        .mediaSuspend = env.mediaSuspend != 0,
        .scriptRuns = env.idleLevel != env.frame,
        .showNow = showNow,
    };
    switch (outcomeOf(error)) {
    case ErrorOutcome::Nothing:
        break;
    case ErrorOutcome::Unwind:
        // With no script running, the abort has nothing left to stop and is cleared. Otherwise the
        // severity stays set while the run unwinds.
        if (!error.scriptRuns)
            CDBresetPLErr(&env);
        AbortToCurrentRecord();
        break;
    case ErrorOutcome::HandOver:
        // The error itself stays in place. The flag makes the next report choose Record instead of
        // deciding afresh.
        env.errorPending = true;
        break;
    case ErrorOutcome::Record:
        recordError();
        env.errorPending = true;
        break;
    case ErrorOutcome::Show:
        show();
        break;
    case ErrorOutcome::ShowAndUnwind: {
        ScriptFrame frame;
        if (env.frame <= 1 && currentSpecialRun() == SpecialRun::Request) {
            // A mistake in the text that another program has sent is that program's to tell.
            recordError();
        } else if (ScriptFrameInfoNearest(env.frame, &frame)) {
            // Scripts stay out of it until the user has read why one failed.
            const Replaced suspended(env.suspendMessages, 1u);
            // A script may have failed while it held the mouse, and the box needs the mouse to be
            // answered.
            ReleaseCapture();
            show();
            // A negative state means that the key is down now: holding Ctrl while closing the box
            // opens the larger dialog with the place of the failure.
            if (!errorsStayHidden && GetAsyncKeyState(VK_CONTROL) < 0)
                runExpandedErrorDialog(std::string(textOf(&env, env.sysError)), placeOf(frame).words);
        } else {
            show();
        }
        // show() has cleared the error, so an abort without a text is set again to go with the
        // unwinding. Set any earlier, it would be reset along with the error that was shown.
        CDBsetPLErr(&env, SeverityAbort, ScriptError::None);
        AbortToCurrentRecord();
        break;
    }
    }
}

}

// Takes over the value. It must not be the one already kept, which would be freed while still
// referred to. The exchange comes before the freeing, so kept never names a freed value.
void replaceKept(VALUE& kept, VALUE value)
{
    const VALUE old = std::exchange(kept, value);
    if (VALUEvalidate(&environment, old))
        VALUEfree(&environment, old);
}

void recordError()
{
    Environment& env = environment;
    // A mere abort has nothing to tell and leaves the earlier sysError alone. The text is moved
    // out, not copied, so that only sysError owns it when the error is reset.
    if (env.severity > SeverityAbort) {
        env.sysErrorNumber = env.code;
        replaceKept(env.sysError, std::exchange(env.text, emptyValue));
    }
    CDBresetPLErr(&env);
}

void settleError()
{
    recordError();
    environment.errorPending = false;
}

bool isMediaError(uint16_t code)
{
    constexpr uint16_t firstOfDevices = 10000, lastOfDevices = 13000;
    // The first range leaves out its end, BadNotifyObject; the second includes both 10000 and
    // 13000.
    return (code >= uint16_t(Status::MediaAlreadyVisible) && code < uint16_t(Status::BadNotifyObject))
        || (code >= firstOfDevices && code <= lastOfDevices);
}

// The order of the tests matters: an error already handed over is recorded even if it is an abort
// or showNow is set. While messages suspend and a script runs, code 10500 is only recorded unless
// mediaSuspend is set too; an ordinary code shows the box and unwinds.
ErrorOutcome outcomeOf(const ErrorSituation& error)
{
    const bool stackFull = error.code == ScriptError::NestedTooDeeply && error.suspendStackFull;
    const bool stops = error.suspend || stackFull;
    if (error.severity == 0 || error.severity > SeverityText)
        return ErrorOutcome::Nothing;
    if (error.handedOver)
        return ErrorOutcome::Record;
    if (error.severity == SeverityAbort)
        return stops ? ErrorOutcome::Unwind : ErrorOutcome::HandOver;
    if (error.showNow || (stops && !error.scriptRuns))
        return ErrorOutcome::Show;
    return stackFull || (error.suspend && (error.mediaSuspend || !isMediaError(error.code)))
        ? ErrorOutcome::ShowAndUnwind
        : ErrorOutcome::Record;
}

void raiseError(uint16_t severity, ErrorCode code, ErrorArgument argument)
{
    if (environment.severity)
        return;
    // Damaged code makes values that lead nowhere, and messages quote them. The store
    // checks its own references.
    if (argument.kind == ErrorArgument::Kind::Value && !isStoreReference(argument.value)
        && !VALUEvalidate(&environment, argument.value))
        argument = emptyValue;
    // The machine's loop calls this before it has written down where its stack ends.
    const Replaced off(collectionIsOff, true);
    CDBsetPLErr(&environment, severity, code, argument);
}

void raiseError(ErrorCode code, std::initializer_list<ErrorArgument> arguments)
{
    if (environment.severity)
        return;
    // Formatted before the error is raised, since the arguments may be values that are used up or
    // changed by it.
    const VALUE text = CDBformatPLErr(&environment, code, arguments);
    raiseError(SeverityNumber, code);
    // The text was made in the current frame, which may be released by the unwinding. The copy in
    // the global frame outlives it.
    if (environment.severity)
        VALUEcopy(&environment, &environment.text, globalFrame, text);
}

void raiseMathError(MathFaultKind kind, const char* function, double first, double second)
{
    constexpr int firstName = 5550;
    Environment& env = environment;
    const std::string name = messageText(firstName + int(kind));
    const VALUE text = CDBformatPLErr(&env, ScriptError::MathInFunction, {name.c_str(), function, first, second});
    // The message goes in as a finished text. The temporary string lives until the call returns,
    // and the heap value is freed afterwards whether or not the error was taken.
    raiseError(SeverityText, ScriptError::AnyText, std::string(textOf(&env, text)).c_str());
    VALUEfree(&env, text);
}

void ReportScriptError() { report(false); }

void ReportPendingScriptError()
{
    report(true);
    // report may have set the flag itself when it recorded the error. An unwinding leaves by
    // exception and doesn't get here.
    environment.errorPending = false;
}

void ResetScriptError()
{
    CDBresetPLErr(&environment);
    environment.errorPending = false;
}

// Doesn't return while a record exists, so callers need code after it only for the case without
// one.
void AbortToCurrentRecord()
{
    Environment& env = environment;
    if (!env.record)
        return;
    // Slots of the frames above go first, so that none refers into a frame released below. With
    // level 2 and five frames, frames 3 and 4 are released and 0 to 2 stay.
    forgetSharedSlots(uint16_t(env.record->level + 1));
    while (env.heap->frameCount > env.record->level + 1)
        HeapReleaseFrame(env.heap);
    env.frame = env.record->level;
    throw ScriptUnwind();
}

void EndOutermostRun()
{
    environment.errorPending = false;
    endAbandonedPrintJob();
    // The error that has ended the run is still to be told to whoever began it.
    if (!environment.severity)
        ZaCdbClearBookRefs();
}

void releaseEventRecords(SCRIPTCALLREC* record)
{
    while (NotificationRecord* const event = record->events) {
        // Unlinked before its references are given back, so the list never leads to a record that
        // is being deleted. At the end it is empty.
        record->events = event->link;
        for (const VALUE reference : {event->owner, event->target, event->page, event->background})
            CdbDerefVALUE(reference);
        delete event;
    }
}

}
