// The commands for clips. Each checks what it is given, and hands the engine a record that comes back with the
// notification, unless the engine refuses the request.

#include "runtime/books/inner/clips.h"

#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"

#include <memory>
#include <ranges>

namespace runtime {
namespace {

// Without a listener the result is an empty Reference, which is no failure. The kinds from
// KindCdbBook to KindCdbGraphic are tested as one range, so their order in the enumeration matters
// here.
Result<Reference> listenerOf(const ClipRequest& request)
{
    if (request.notify == emptyValue)
        return Reference();
    const VALUE object = storeReference(request.notify);
    if (kindOf(object) < KindCdbBook || kindOf(object) > KindCdbGraphic)
        return Status::BadNotifyObject;
    return Reference(CdbRefVALUE(object));
}

// A request for an open clip, on its way to the engine.
struct Command {
    // Its status field is how the engine's answer to a request gets back to send().
    MPMEDIABLOCK block;
    // Owned here until handOver() gives it away, and null from then on unless the engine refuses
    // the request. What has to be set in it must be set before sending.
    std::unique_ptr<CLIPNOTIFYREC> record;

    // The listener is checked before the clip, so a bad listener is reported even if the clip
    // could not be used either.
    static Result<Command> make(const ClipRequest& request)
    {
        TRY_SET(Reference listener, listenerOf(request));
        TRY_SET(const MPMEDIA media, readyMediaOf(request.clip));
        Command command{blockOf(media), std::make_unique<CLIPNOTIFYREC>(request.clip, std::move(listener))};
        command.block.wait = request.wait;
        return command;
    }

    MPMEDIA media() const { return block.media; }

    // Ownership of the record passes to whoever gets the block: ClipNotifyProc finds it again as
    // the block's data.
    MPMEDIABLOCK& handOver()
    {
        block.notify = ClipNotifyProc;
        block.notifyData = record.release();
        return block;
    }
    // The record is given away before the call, because the notification may come while the call
    // still runs. After a refusal none comes, so the record is taken back and freed with the
    // command. The parameter types follow from the engine's function alone, which lets a plain 0
    // be passed as a time.
    template<class... Parameters>
    MediaError send(int (*request)(MPMEDIABLOCK*, Parameters...), std::type_identity_t<Parameters>... arguments)
    {
        request(&handOver(), arguments...);
        if (isRefusal(block.status))
            record.reset(static_cast<CLIPNOTIFYREC*>(block.notifyData));
        return block.status;
    }

    // Reads the text in the format that the clip has at this moment. A null text gives
    // noMediaTime, the same value that ClipSeek and ClipStep take as the sign of a text that is no
    // time.
    uint32_t timeOf(const char* text)
    {
        return text ? mpParseTimeString(text, mpMediaTimeformat(&block)) : noMediaTime;
    }
};

Status outcomeOf(MediaError error) { return error == MediaError::None ? Status::Ok : raiseEngineError(error); }

Status sendPlain(const ClipRequest& request, int (*engineCall)(MPMEDIABLOCK*))
{
    TRY_SET(Command command, Command::make(request));
    return outcomeOf(command.send(engineCall));
}

bool isWord(const char* text, std::string_view word) { return text && AsciiCompare(text, word) == 0; }

// Must follow a successful Command::make, since the row of the clip is used without a test.
Status seek(Command& command, SeekFrom origin, uint32_t time)
{
    constexpr ErrorCode outOfRange(uint16_t{11282});
    const MediaState state = stateOf(command.media());
    // A clip that closes itself is held at the new place only if it was paused; another one is
    // held whenever it is visible. The state is read before the request, which may change it.
    const bool hold = findOpenClip(command.media())->autoClose ? state == MediaState::Paused : isVisible(state);
    const MediaError error = command.send(mpSeekMedia, origin, time, hold);
    // This one error is raised for scripts under a number of its own, and so doesn't pass through
    // outcomeOf.
    if (error == MediaError::OutOfRange)
        return raiseError(SeverityNumber, outOfRange), Status::Failed;
    return outcomeOf(error);
}

// Never gives 0, because 0 in autoClose means that the clip stays open. After 5 comes 6, and after
// UINT32_MAX the remainder is 0, so that 1 comes next.
uint32_t newSerial()
{
    static uint32_t last = 0;
    return last = last % UINT32_MAX + 1;
}

// A sound that is given a stage is an error, and plays all the same.
bool plays(Status status) { return status == Status::Ok || status == Status::MediaNotVisual; }

// The stage is attached before playing starts. MediaNotVisual from that step doesn't prevent the
// request, but is the result once the engine has accepted it; an error of the engine takes
// precedence.
Status play(Command& command, const char* from, const char* to, PlayMode mode, VALUE stage)
{
    const uint32_t first = from ? command.timeOf(from) : presentMediaTime;
    const Status attached = ClipAttachStage(command.media(), stage);
    if (!plays(attached))
        return attached;
    // Worked out before sending, as the record is gone afterwards. A clip that closes itself is
    // not held, nor is one played with Release; Hold holds in any other case, and AsItIs only if
    // the clip is visible now.
    const bool hold = !command.record->autoClose && mode != PlayMode::Release
        && (mode == PlayMode::Hold || isVisible(stateOf(command.media())));
    TRY(outcomeOf(command.send(mpPlayMedia, first, command.timeOf(to), hold)));
    return attached;
}

}

// The listener is told when the row stands, so that it can use the clip.
Status ClipOpen(const ClipRequest& request)
{
    // Checked first, so that a bad listener leaves the clip closed.
    TRY_SET(Reference listener, listenerOf(request));
    TRY_SET(const MPMEDIA media, openClip(request.clip, EngineErrors::Raised));
    // No request is sent to the engine for this: the procedure is called directly, with a new
    // record such as the engine would bring back. The request's wait has no effect here.
    ClipNotifyProc(MediaCommand::Open, RequestState::Successful, media, 0,
                   new CLIPNOTIFYREC{request.clip, std::move(listener)});
    return Status::Ok;
}

Status ClipClose(const ClipRequest& request)
{
    // Tested before the listener, so a closed clip gives MediaNotOpen whatever the listener is.
    if (!findOpenClip(request.clip))
        return Status::MediaNotOpen;
    TRY_SET(Command command, Command::make(request));
    // The record goes along with the block and is not taken back, unlike in send().
    closeClip(command.handOver());
    return Status::Ok;
}

Status ClipCue(const ClipRequest& request) { return sendPlain(request, mpCueMedia); }

Status ClipSeek(const ClipRequest& request, const char* target, SeekFrom origin)
{
    TRY_SET(Command command, Command::make(request));
    // A time is tried first, and only a text that is none is compared with the words. With "end",
    // timeOf gives noMediaTime and the seek goes to SeekFrom::End with 0; the caller's origin
    // counts for times only.
    if (const uint32_t time = command.timeOf(target); time != noMediaTime)
        return seek(command, origin, time);
    // A target that was left out means the start.
    if (!target || isWord(target, "start"))
        return seek(command, SeekFrom::Start, 0);
    return isWord(target, "end") ? seek(command, SeekFrom::End, 0) : Status::BadMediaTime;
}

Status ClipStep(const ClipRequest& request, const char* amount, SeekFrom direction)
{
    TRY_SET(Command command, Command::make(request));
    // Has to be set before seek(), which gives the record away.
    command.record->isStep = true;
    const uint32_t time = command.timeOf(amount);
    // An amount that was left out is an error here, whereas ClipSeek takes a missing target for
    // the start.
    return time == noMediaTime ? Status::BadMediaTime : seek(command, direction, time);
}

Status ClipPlay(const ClipRequest& request, const char* from, const char* to, PlayMode mode, VALUE stage)
{
    // Command::make checks the listener again, but by then the clip may have been opened. Checking
    // here keeps a bad listener from leaving it open.
    TRY(listenerOf(request));
    if (!findOpenClip(request.clip)) {
        TRY(openClip(request.clip, EngineErrors::Raised));
        // Whatever mode was asked for, a clip opened only for this closes at its end.
        mode = PlayMode::AutoClose;
    }
    TRY_SET(Command command, Command::make(request));
    OpenClip& row = *findOpenClip(command.media());
    // A clip that already closes itself goes on doing so, under a new serial. If the row holds 3
    // and the next serial is 7, row and record both get 7, and the record of the earlier play with
    // its 3 no longer matches.
    const uint32_t autoClose = row.autoClose || mode == PlayMode::AutoClose ? newSerial() : 0;
    row.autoClose = command.record->autoClose = autoClose;
    row.closesAtRest = false;

    const Status status = play(command, from, to, mode, stage);
    // Scripts may have closed the clip or played it again during play(), so the row is looked up
    // anew instead of using the reference from above. Only if the serial is still that of this
    // call is the failed clip closed.
    if (const OpenClip* const still = findOpenClip(command.media());
        !plays(status) && autoClose && still && still->autoClose == autoClose)
        closeClip(blockOf(command.media()));
    return status;
}

Status ClipResume(const ClipRequest& request)
{
    TRY_SET(Command command, Command::make(request));
    TRY(ClipAttachStage(command.media(), emptyValue));
    return outcomeOf(command.send(mpResumeMedia));
}

Status ClipStop(const ClipRequest& request) { return sendPlain(request, mpStopMedia); }

Status ClipSuspend(const ClipRequest& request) { return sendPlain(request, mpSuspendMedia); }

// The state is asked first: a clip that isn't visible gives MediaNotPlaying, and the engine gets
// no request.
Status ClipPause(const ClipRequest& request)
{
    TRY_SET(Command command, Command::make(request));
    return isVisible(stateOf(command.media())) ? outcomeOf(command.send(mpPauseMedia)) : Status::MediaNotPlaying;
}

Status ClipShow(const ClipRequest& request, VALUE stage)
{
    TRY_SET(Command command, Command::make(request));
    if (!isVisual(command.media()))
        return Status::MediaNotVisual;
    // Only a stage that is neither the page nor the one the clip already has makes it move. A
    // visible clip can therefore be shown again on another stage, but not where it is.
    const bool moves = isOtherThanPage(stage) && storeReference(stage) != *findOpenClip(command.media())->stage;
    if (!moves && isVisible(stateOf(command.media())))
        return Status::MediaAlreadyVisible;
    // Comes before showing, so that the clip appears on its new stage at once.
    TRY(ClipAttachStage(command.media(), stage));
    return outcomeOf(command.send(mpShowWithFX));
}

Status ClipHide(const ClipRequest& request)
{
    TRY_SET(Command command, Command::make(request));
    if (!isVisual(command.media()))
        return Status::MediaNotVisual;
    return isVisible(stateOf(command.media())) ? outcomeOf(command.send(mpHideWithFX)) : Status::MediaAlreadyHidden;
}

Status ClipCommandByType(std::string_view typeName, Status (*command)(const ClipRequest&), VALUE notify)
{
    const bool takesAll = typeName.empty() || AsciiCompare(typeName, "all") == 0;
    // For "all" or no name the type found here is not used.
    const MediaType type = mpObjectTypeFromObjectString("MediaType:" + std::string(typeName));
    if (!takesAll && type == MediaType::Unknown)
        return Status::BadResource;
    // Stays the result if no open clip matches; otherwise the status of the last command is
    // returned, and earlier failures neither stop the loop nor show in it.
    Status status = Status::MediaNotOpen;
    // A copy, since listeners may open and close clips meanwhile.
    std::vector<MPMEDIA> all;
    std::ranges::transform(openClips | std::views::reverse, std::back_inserter(all), &OpenClip::media);
    for (const MPMEDIA media : all) {
        MPMEDIABLOCK block = blockOf(media);
        // The row may have gone since the copy was made, because of a listener of an earlier
        // command. Such a clip is skipped.
        const OpenClip* const row = findOpenClip(media);
        if (row && (takesAll || mpMediaType(&block) == type))
            status = command({row->clip, true, notify});
    }
    return status;
}

}
