// What is asked of an open media, and set at once.

#include "media/inner/engine.h"

#include "platform/text.h"
#include "platform/window.h"

using namespace media;

namespace {

// Both a handle that mediaOf rejects and a time that does not fit the format come back as
// noMediaTime; the block's status tells them apart. `time` is a plain function pointer, so the
// lambdas handed in must capture nothing.
uint32_t timeAsked(MPMEDIABLOCK* block, MediaTime (*time)(const Media&))
{
    const Media* const media = mediaOf(*block);
    return media ? media->scale.numberOf(time(*media)) : noMediaTime;
}

// Null has two causes: mediaOf found no media, or the media lacks what `has` asks for and the
// status becomes NotSupported. Callers just test the pointer and leave the status alone.
Media* mediaThatHas(MPMEDIABLOCK* block, bool (*has)(const Media&))
{
    Media* const media = mediaOf(*block);
    if (media && !has(*media))
        return fail(*block, MediaError::NotSupported), nullptr;
    return media;
}

bool picture(const Media& media) { return bool(media.screen); }

bool sound(const Media& media)
{
    // With a player the source itself decides; without one, only the type can tell.
    return media.player ? media.player->facts().hasSound : media.type == MediaType::WaveAudio;
}

bool track(const Media& media) { return bool(media.player); }

// A media without a player sets NotSupported, while a number other than 1 merely gives false.
bool hasTrack(MPMEDIABLOCK* block, uint32_t number) { return mediaThatHas(block, track) && number == 1; }

// The position stays between the two.
int setRange(MPMEDIABLOCK& block, Media& media, MediaTime begin, MediaTime end)
{
    // Checked before anything is changed, so a range that is refused leaves the old one in force.
    // Begin and end may be equal.
    if (begin > end || end > media.length())
        return fail(block, MediaError::OutOfRange);
    media.begin = begin;
    media.end = end;
    if (!media.player)
        return 1;
    const MediaTime position = media.position();
    if (position >= begin && position <= end && media.until <= end)
        return 1;
    // With the position at 8 s and a play until 10 s, a new range of 2 s to 5 s moves both to 5 s.
    media.player->seek(std::clamp(position, begin, end));
    media.until = std::clamp(media.until, begin, end);
    // The player was given the old end when it started, so it has to be told again. The request
    // stays the same and its notice is still to come.
    if (media.running)
        media.player->play(media.until);
    else
        rest(media, isVisible(media.state));
    return 1;
}

}

MediaState mpMediaStatus(MPMEDIABLOCK* block)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return MediaState::NotReady;
    // A script may ask in a loop in which no timer is served.
    catchUp(*media);
    // Read after catchUp, which may just have ended the play and made it Paused or Stopped. The
    // notice of that end is only queued there, not delivered.
    return media->state;
}

MediaType mpMediaType(MPMEDIABLOCK* block)
{
    const Media* const media = mediaOf(*block);
    return media ? media->type : MediaType::Unknown;
}

SIZE mpMediaSize(MPMEDIABLOCK* block)
{
    const Media* const media = mediaThatHas(block, picture);
    return media ? media->screen->size() : SIZE();
}

std::string mpMediaAlias(MPMEDIABLOCK* block)
{
    const auto isDevice = [](const Media& media) { return media.type != MediaType::Bitmap; };
    // The name comes from the handle: media 7 is "clip7".
    return mediaThatHas(block, isDevice) ? Format("clip%u", block->media) : "";
}

HWND mpMediaWindow(MPMEDIABLOCK* block)
{
    const Media* const media = mediaOf(*block);
    // Asking creates the window if there is none yet. NoWindow stands for a media without a
    // picture as well as for a parent that has gone; a bad handle keeps the status from mediaOf.
    const HWND window = media && media->screen ? media->screen->ensureWindow() : 0;
    return media && !window ? HWND(fail(*block, MediaError::NoWindow)) : window;
}

// The media is looked up just for what that does to the block; the answer is 0 either way.
int mpCanOverlay(MPMEDIABLOCK* block) { return mediaOf(*block), 0; }

TimeFormat mpMediaTimeformat(MPMEDIABLOCK* block)
{
    const Media* const media = mediaOf(*block);
    return media ? media->scale.format : TimeFormat::None;
}

int mpSetTimeFormat(MPMEDIABLOCK* block, TimeFormat format)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return 0;
    // Tried out on a temporary scale with this media's frame rate, so a format it can't count in
    // is refused while the old one stays.
    if (!TimeScale{format, media->scale.framesPerSecond}.isUsable())
        return fail(*block, MediaError::NotSupported);
    // Begin, end and position are kept as time, not as numbers, so a new format changes what is
    // reported but not the range.
    media->scale.format = format;
    return 1;
}

uint32_t mpMediaPosition(MPMEDIABLOCK* block)
{
    // With the begin point at 10 s and the position at 12 s, this gives 2000 in milliseconds,
    // where mpRealPosition gives 12000.
    return timeAsked(block, [](const Media& media) { return media.position() - media.begin; });
}

uint32_t mpMediaLength(MPMEDIABLOCK* block)
{
    return timeAsked(block, [](const Media& media) { return media.end - media.begin; });
}

uint32_t mpRealPosition(MPMEDIABLOCK* block)
{
    return timeAsked(block, [](const Media& media) { return media.position(); });
}

uint32_t mpRealLength(MPMEDIABLOCK* block)
{
    return timeAsked(block, [](const Media& media) { return media.length(); });
}

uint32_t mpGetBeginPoint(MPMEDIABLOCK* block)
{
    return timeAsked(block, [](const Media& media) { return media.begin; });
}

uint32_t mpGetEndPoint(MPMEDIABLOCK* block)
{
    return timeAsked(block, [](const Media& media) { return media.end; });
}

int mpSetBeginPoint(MPMEDIABLOCK* block, uint32_t time)
{
    Media* const media = mediaOf(*block);
    // The new begin is checked against the end that stands. To move a range from 0-5 s to 10-15 s,
    // set the end point first; to move it back, the begin point.
    return media && setRange(*block, *media, time == noMediaTime ? MediaTime() : media->scale.timeOf(time), media->end);
}

int mpSetEndPoint(MPMEDIABLOCK* block, uint32_t time)
{
    Media* const media = mediaOf(*block);
    if (!media)
        return 0;
    // numberOf rounds down, so a length read off and handed back would cut the source short:
    // 10.0004 s reads as 10000 ms, which is only 10 s. That number therefore means the whole
    // length.
    const bool isAll = time == 0 || time == noMediaTime || time == media->scale.numberOf(media->length());
    return setRange(*block, *media, media->begin, isAll ? media->length() : media->scale.timeOf(time));
}

uint32_t mpNumTracks(MPMEDIABLOCK* block) { return mediaThatHas(block, track) ? 1 : noMediaTime; }

uint32_t mpTrackStart(MPMEDIABLOCK* block, uint32_t track)
{
    // Here `track` is the number asked for and hides the function of that name; hasTrack still
    // uses the function.
    return hasTrack(block, track) ? timeAsked(block, [](const Media&) { return MediaTime(); }) : noMediaTime;
}

uint32_t mpTrackLength(MPMEDIABLOCK* block, uint32_t track)
{
    // A track's length follows the begin and end points, while mpRealTrackLength gives that of the
    // whole source.
    return hasTrack(block, track) ? mpMediaLength(block) : noMediaTime;
}

uint32_t mpRealTrackLength(MPMEDIABLOCK* block, uint32_t track)
{
    return hasTrack(block, track) ? mpRealLength(block) : noMediaTime;
}

int mpGetAudioParms(MPMEDIABLOCK* block, MPAUDIOPARMS* audio)
{
    const Media* const media = mediaThatHas(block, sound);
    // On a refusal the caller's structure is left as it was.
    if (media)
        *audio = media->audio;
    return media != nullptr;
}

int mpSetAudioParms(MPMEDIABLOCK* block, const MPAUDIOPARMS* audio)
{
    Media* const media = mediaThatHas(block, sound);
    if (!media)
        return 0;
    // A block of version 0 is replaced as a whole, so mpGetAudioParms later gives back the
    // defaults and not what was passed.
    media->audio = audio->version == 0 ? MPAUDIOPARMS() : *audio;
    const uint16_t volume = media->audio.volume;
    // The full value is played as 1000 but stored as it came. For other volumes `on` decides: 600
    // with `on` at 0 is played at 0, and the 600 is kept. Without a player the settings are just
    // stored.
    if (media->player)
        media->player->setVolume(volume == MPAUDIOPARMS::full ? MPAUDIOPARMS::normal
                                     : media->audio.on != 0   ? volume
                                                              : 0);
    return 1;
}

int mpGetVideoParms(MPMEDIABLOCK* block, MPVIDEOPARMS* video)
{
    const Media* const media = mediaThatHas(block, picture);
    if (media)
        *video = media->screen->parameters();
    return media != nullptr;
}

bool copyMediaPicture(MPMEDIABLOCK* block, HDC to, const RECT& place)
{
    const Media* const media = mediaThatHas(block, picture);
    return media && media->screen->copyTo(to, place);
}

int mpSetVideoParms(MPMEDIABLOCK* block, const MPVIDEOPARMS* video)
{
    const Media* const media = mediaThatHas(block, picture);
    if (!media)
        return 0;
    // The flags must equal one of the two styles exactly. The parent is looked at only for a
    // child; for an own window it doesn't matter.
    if (video->flags != MPVIDEOPARMS::ownWindow && (video->flags != MPVIDEOPARMS::inWindow || !IsWindow(video->window)))
        return fail(*block, MediaError::BadWindow);
    // Only a reversed rectangle is refused; an empty one passes. Both checks come before
    // setParameters, so a failure leaves the window as it is.
    if (video->rect.right < video->rect.left || video->rect.bottom < video->rect.top)
        return fail(*block, MediaError::BadPlace);
    media->screen->setParameters(*video);
    return 1;
}
