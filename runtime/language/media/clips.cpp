// The commands that begin with "mm".

#include "base/model/stage.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "pcode/routinecalls.h"
#include "runtime/books/clipcommands.h"
#include "runtime/books/clipproperties.h"
#include "runtime/language/subject.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

void report(Status status)
{
    if (status != Status::Ok)
        raiseError(SeverityNumber, status);
}

// Parameters come from the command alone; type_identity_t keeps the arguments out of the
// deduction, so each converts to the type that the command declares.
template<class... Parameters> void run(Status (*command)(const ClipRequest&, Parameters...), VALUE notify, bool wait,
                                       VALUE clip, std::type_identity_t<Parameters>... arguments)
{
    // The command is called only for a value of kind resource. Anything else is reported as
    // WrongKind.
    report(kindOf(clip) == KindResource ? command({resourceOfValue(&environment, clip), wait, notify}, arguments...)
                                        : Status::WrongKind);
    endIfUserWants();
}

template<Status (*command)(const ClipRequest&)> void forClip(VALUE notify, uint16_t wait, VALUE clip)
{
    run(command, notify, wait, clip);
}

template<Status (*command)(const ClipRequest&)> void forClipOrType(VALUE notify, uint16_t wait, VALUE which)
{
    // ClipCommandByType has no parameter for waiting, so wait has no effect here, nor for a type
    // name below.
    if (which == emptyValue)
        return report(ClipCommandByType("", command, notify));
    // clip starts as a copy of which: a resource is used as it stands, and only other kinds go
    // through the conversion.
    if (VALUE clip = which; kindOf(which) == KindResource || VALUEconvert(&environment, KindResource, &clip, which))
        return run(command, notify, wait, clip);
    // A failed conversion may have left an error. It is cleared before the value is read as a
    // type's name, so that errors raised from here on are kept.
    ResetScriptError();
    if (const std::optional<std::string> type = asText(which))
        report(ClipCommandByType(*type, command, notify));
}

void seek(VALUE notify, uint16_t fromStart, const char* target, uint16_t wait, VALUE clip)
{
    run(ClipSeek, notify, wait, clip, target, fromStart ? SeekFrom::Start : SeekFrom::End);
}

void step(VALUE notify, uint16_t forward, const char* amount, uint16_t wait, VALUE clip)
{
    run(ClipStep, notify, wait, clip, amount, forward ? SeekFrom::Forward : SeekFrom::Back);
}

void play(VALUE notify, uint16_t mode, VALUE stage, const char* to, const char* from, uint16_t wait, VALUE clip)
{
    // The script's call brings to before from, but ClipPlay wants from first. Both are const
    // char*, so the compiler wouldn't notice a swap.
    run(ClipPlay, notify, wait, clip, from, to, PlayMode(mode), stage);
}

void show(VALUE notify, VALUE stage, uint16_t wait, VALUE clip) { run(ClipShow, notify, wait, clip, stage); }

bool tellStage(VALUE stage, StoreMessage message)
{
    const StageMediaRequest request{environment.instance, mediaEngineHandle()};
    // No answer counts as 0. Only the low 16 bits decide: 0x0001 gives true, 0x10000 gives false.
    return uint16_t(storeSend(stage, message, &request).value_or(0));
}

bool createViewer(const char*, VALUE stage) { return tellStage(stage, StoreMessage::OpenStageMedia); }

bool destroyViewer(VALUE stage) { return tellStage(stage, StoreMessage::CloseStageMedia); }

}

// Names and commands don't always match: MediaStop runs ClipSuspend, MediaRewind runs ClipStop.
// Close, Stop, Rewind and Pause also take a type or the empty value; the other clip commands need
// a clip.
BUILTIN(MediaOpen, forClip<ClipOpen>)
BUILTIN(MediaCue, forClip<ClipCue>)
BUILTIN(MediaClipOp, forClip<ClipResume>)
BUILTIN(MediaHide, forClip<ClipHide>)
BUILTIN(MediaClose, forClipOrType<ClipClose>)
BUILTIN(MediaStop, forClipOrType<ClipSuspend>)
BUILTIN(MediaRewind, forClipOrType<ClipStop>)
BUILTIN(MediaPause, forClipOrType<ClipPause>)
BUILTIN(MediaSeek, seek)
BUILTIN(MediaStep, step)
BUILTIN(MediaPlay, play)
BUILTIN(MediaShow, show)
BUILTIN(MmViewerCreate, createViewer)
BUILTIN(MmViewerDestroy, destroyViewer)

}
