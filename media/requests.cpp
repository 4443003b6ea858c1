// The requests to a media. All but playing are done at once; what takes time is only the telling.

#include "media/inner/engine.h"

using namespace media;
using enum RequestState;
using WithEffect = Screen::WithEffect;

namespace {

// The fresh serial is what runnerOf compares, so that a wait for one play doesn't go on for a
// later play of the same media.
Request requestOf(const MPMEDIABLOCK& block, MediaCommand command)
{
    return {command, block.media, block.notify, block.notifyData, newHandle()};
}

int conclude(MPMEDIABLOCK& block, const Request& request)
{
    // Returns at once unless this very request is playing, so requests that are already done pass
    // through.
    if (block.wait)
        waitFor(request);
    // Delivers what is queued for this media, oldest first, including notices of earlier requests
    // that this one ended.
    if (block.wait && block.notify)
        deliverNotices(request.media);
    // Tells whether the request was accepted. A play that is broken off later still answers 1; its
    // outcome is in the notice.
    return block.status == MediaError::None;
}

int finish(MPMEDIABLOCK& block, MediaCommand command, MediaError error = MediaError::None)
{
    const Request request = requestOf(block, command);
    block.status = error;
    // A refusal leaves before the queue and so notifies nobody. Other errors, such as OutOfRange,
    // answer 0 too but are also told as Failure.
    if (isRefusal(error))
        return 0;
    queueNotice(request, error == MediaError::None ? Successful : Failure);
    return conclude(block, request);
}

// A request that ends the play which is running, and leaves the media at a place, to be seen or not.
int settle(MPMEDIABLOCK& block, MediaCommand command, auto place, bool visible, WithEffect effect = WithEffect::No)
{
    Media* const media = mediaOf(block);
    if (!media)
        return 0;
    // The place is worked out and checked before the play is stopped, so a seek out of range
    // leaves a running play undisturbed.
    const std::optional<MediaTime> to = place(*media);
    if (to && (*to < media->begin || *to > media->end))
        return finish(block, command, MediaError::OutOfRange);
    // Comes before finish, so that the old request's Aborted is queued ahead of this one's
    // success.
    stopPlaying(*media, Aborted);
    if (to && media->player)
        media->player->seek(*to);
    rest(*media, visible, effect);
    return finish(block, command);
}

// No place means no range check and no seek: the media stays where stopping left it.
std::optional<MediaTime> whereItIs(const Media&) { return std::nullopt; }

std::optional<MediaTime> atBeginPoint(const Media& media) { return media.begin; }

int start(MPMEDIABLOCK& block, Media& media, MediaCommand command)
{
    // The same request, serial included, goes to the media and to the wait; two separate ones
    // would never match. During the wait the media may be closed, so it isn't touched after
    // startPlaying.
    const Request request = requestOf(block, command);
    startPlaying(media, request);
    return conclude(block, request);
}

}

int mpOpenMedia(MPMEDIABLOCK* block, const MPOPENPARMS* source)
{
    // Cleared first, so that a failed open leaves no old handle in the block.
    block->media = 0;
    if (!applicationOf(*block))
        return 0;
    const MPMEDIA handle = newHandle();
    // The entry exists before its source is opened and is erased again on an error. The block gets
    // the handle before finish, because the notice copies it from there.
    Media& media = openMedia[handle];
    media.application = block->application;
    const MediaError error = openSource(media, *block, *source);
    if (error == MediaError::None)
        block->media = handle;
    else
        openMedia.erase(handle);
    return finish(*block, MediaCommand::Open, error);
}

int mpCloseMedia(MPMEDIABLOCK* block)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return 0;
    // Must come before the erase, so that the running request is still told Aborted. Queued
    // notices hold their own copy of the request and outlive the media.
    stopPlaying(*media, Aborted);
    openMedia.erase(block->media);
    return finish(*block, MediaCommand::Close);
}

int mpCueMedia(MPMEDIABLOCK* block) { return settle(*block, MediaCommand::Cue, atBeginPoint, false); }

int mpSeekMedia(MPMEDIABLOCK* block, SeekFrom origin, uint32_t time, bool hold)
{
    const auto place = [&](const Media& media) {
        // From the frame or second that the position lies in, so that steps don't drift.
        const TimeScale& scale = media.scale;
        // At 25 frames a second, 1.03 s lies in frame 25, which begins at 1.00 s. One frame
        // forward is then 1.04 s, not 1.07 s.
        const MediaTime here = media.begin + scale.timeOf(scale.numberOf(media.position() - media.begin));
        const MediaTime target = origin == SeekFrom::Start ? media.begin + scale.timeOf(time)
            : origin == SeekFrom::End                      ? media.end - scale.timeOf(time)
            : origin == SeekFrom::Forward                  ? here + scale.timeOf(time)
                                                           : here - scale.timeOf(time);
        const MediaTime inside = std::clamp(target, media.begin, media.end);
        // A target that misses the range by no more than the rounding is moved to its edge. One
        // further out is returned as it is, for settle to refuse with OutOfRange.
        return std::optional(abs(target - inside) <= TimeScale::rounding ? inside : target);
    };
    return settle(*block, MediaCommand::Seek, place, hold);
}

int mpPlayMedia(MPMEDIABLOCK* block, uint32_t from, uint32_t to, bool hold)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return 0;
    const TimeScale& scale = media->scale;
    // What has played to its end plays again.
    const bool fromBegin = from == noMediaTime || (from == presentMediaTime && media->position() == media->end);
    // Numbers count from the begin point: with that at 10 s, a `from` of 2000 ms is 12 s in the
    // source.
    const MediaTime first = fromBegin ? media->begin
        : from == presentMediaTime    ? media->position()
                                      : media->begin + scale.timeOf(from);
    // Formats are coarser than the clock: the length that was read off means the very end.
    const bool toEnd = to == noMediaTime || to == scale.numberOf(media->end - media->begin);
    const MediaTime last = toEnd ? media->end : media->begin + scale.timeOf(to);
    // Still before stopPlaying: a range that doesn't fit leaves the current play running.
    if (first > last || last > media->end)
        return finish(*block, MediaCommand::Play, MediaError::OutOfRange);

    // The earlier play hears Superseded here, not Aborted, since another play takes its place.
    stopPlaying(*media, Superseded);
    if (media->player)
        media->player->seek(first);
    // Both are needed before start: startPlaying hands `until` to the player, and `holds` decides
    // whether the picture stays at the end.
    media->until = last;
    media->holds = hold;
    return start(*block, *media, MediaCommand::Play);
}

int mpResumeMedia(MPMEDIABLOCK* block)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return 0;
    stopPlaying(*media, Superseded);
    // Nothing is left of the last stretch, so it goes on to the end point. After a play from 2 s
    // to 5 s has ended with hold, this plays from 5 s onwards.
    if (media->until <= media->position())
        media->until = media->end;
    return start(*block, *media, MediaCommand::Resume);
}

// Does the same as mpCueMedia; the two differ in the command that the notice names.
int mpStopMedia(MPMEDIABLOCK* block) { return settle(*block, MediaCommand::Stop, atBeginPoint, false); }

int mpSuspendMedia(MPMEDIABLOCK* block) { return settle(*block, MediaCommand::Suspend, whereItIs, false); }

int mpPauseMedia(MPMEDIABLOCK* block) { return settle(*block, MediaCommand::Pause, whereItIs, true); }

int mpShowWithFX(MPMEDIABLOCK* block)
{
    // A media that plays is already shown, and settle would break the play off, so success is
    // reported without touching it.
    if (const Media* const media = mediaOf(*block); media && media->running)
        return finish(*block, MediaCommand::Show);
    return settle(*block, MediaCommand::Show, whereItIs, true, WithEffect::Yes);
}

// Hiding does end a running play, as Aborted, and the position stays.
int mpHideWithFX(MPMEDIABLOCK* block) { return settle(*block, MediaCommand::Hide, whereItIs, false, WithEffect::Yes); }
