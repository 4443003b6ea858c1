// The engine as a whole: who has checked in, their settings, and the names of its numbers.

#include "media/inner/engine.h"

#include "platform/text.h"

#include <utility>

namespace media {

// Keeps the tables of checked-in applications and open media, and looks up in them what a
// request's block names, leaving the outcome in the block's status. An application's settings are
// written through one shared helper, and checking out takes its media along. The rest turns media
// types and states into words, and words into types.
std::map<MPAPPHANDLE, Application> applications;
std::map<MPMEDIA, Media> openMedia;

uint32_t newHandle()
{
    static uint32_t last = 0;
    // Runs from 1 to INT32_MAX and then starts at 1 again, so 0 is never a handle.
    return last = last % INT32_MAX + 1;
}

Application* applicationOf(MPMEDIABLOCK& block)
{
    const auto found = applications.find(block.application);
    block.status = found == applications.end() ? MediaError::BadRequest : MediaError::None;
    return found == applications.end() ? nullptr : &found->second;
}

Media* mediaOf(MPMEDIABLOCK& block)
{
    if (!applicationOf(block))
        return nullptr;
    const auto found = openMedia.find(block.media);
    // Another application's media counts as not open, so a caller can't reach it with a guessed
    // number.
    if (found == openMedia.end() || found->second.application != block.application)
        return fail(block, MediaError::NotOpen), nullptr;
    return &found->second;
}

}

using namespace media;

namespace {

constexpr std::string_view typePrefix = "MediaType:";
// In the order of MediaType.
constexpr std::string_view typeNames[] = {"Any",       "Animation", "CDAudio", "DigitalVideo", "Overlay",
                                          "Sequencer", "Videodisc", "Bitmap",  "WaveAudio",    "VCR",
                                          "DAT",       "Scanner",   "PhotoCD", "Other"};
// The names are indexed by number, so the build stops when their count no longer fits the
// enumeration.
static_assert(std::size(typeNames) == size_t(MediaType::Other) + 1);

int volumeManager = 1;

// Answers whether the application exists; an unknown handle changes nothing. type_identity_t
// leaves T to the member alone, so that a const char* can be given for a std::string.
template<class T> int set(MPAPPHANDLE handle, T Application::*setting, std::type_identity_t<T> value)
{
    const auto found = applications.find(handle);
    if (found != applications.end())
        found->second.*setting = std::move(value);
    return found != applications.end();
}

}

// The decoders are loaded with the first file, and nothing else needs getting ready.
int TesselInitialize() { return 1; }

uint16_t mpGetVersion() { return mediaEngineVersion; }

MPAPPHANDLE mpAppCheckin() { return applications.emplace(newHandle(), Application()).first->first; }

int mpAppCheckout(MPAPPHANDLE application)
{
    if (!applications.erase(application))
        return 0;
    // Stopping comes before erasing, since it needs the media to end its running request as
    // aborted.
    for (auto& [handle, media] : openMedia)
        if (media.application == application)
            stopPlaying(media, RequestState::Aborted);
    std::erase_if(openMedia, [&](const auto& entry) { return entry.second.application == application; });
    if (applications.empty())
        stopSoundFile();
    // Comes last, because a notice procedure may itself close media, which must not happen during
    // the loop above.
    deliverNotices(0);
    return 1;
}

// Answers the selection that was in force before.
int mpSetVolumeMgr(int selection) { return std::exchange(volumeManager, selection); }

int mpGetVolumeMgr() { return volumeManager; }

void mpSetBreakKey(MPAPPHANDLE application, uint16_t key) { set(application, &Application::breakKey, key); }

uint16_t mpGetBreakKey(MPAPPHANDLE application)
{
    // The check keeps operator[] from adding an application for an unknown handle.
    return applications.contains(application) ? applications[application].breakKey : 0;
}

int mpSetAttention(MPAPPHANDLE application, MediaAttention attention)
{
    return set(application, &Application::attention, attention);
}

int mpSetHDMediaPath(MPAPPHANDLE application, const char* paths)
{
    return set(application, &Application::hardDiskPaths, paths);
}

int mpSetCDMediaPath(MPAPPHANDLE application, const char* paths)
{
    return set(application, &Application::cdPaths, paths);
}

MediaType mpObjectTypeFromObjectString(std::string_view name)
{
    // The name needs its prefix: "MediaType:CDAudio" gives number 2. The search starts after Any,
    // so "MediaType:Any" comes out as Unknown.
    for (auto number = uint16_t(MediaType::Animation); number < std::size(typeNames); ++number)
        if (AsciiCompare(name, mpObjectStringFromObjectType(MediaType(number))) == 0)
            return MediaType(number);
    return MediaType::Unknown;
}

std::string mpObjectStringFromObjectType(MediaType type)
{
    return std::string(typePrefix).append(size_t(type) < std::size(typeNames) ? typeNames[size_t(type)] : "Unknown");
}

std::string mpMediaTypesSupported(MPAPPHANDLE)
{
    std::string names;
    // Without the prefix, in the order of playableTypes: "Bitmap,DigitalVideo,WaveAudio".
    for (const MediaType type : playableTypes)
        names.append(names.empty() ? "" : ",").append(typeNames[size_t(type)]);
    return names;
}

std::string mpFormatStatusString(MediaState state)
{
    using enum MediaState;
    constexpr std::pair<MediaState, const char*> names[] = {
        {NotReady, "notReady"}, {Stopped, "stopped"}, {Paused, "paused"}, {Playing, "playing"}, {Seeking, "seeking"}};
    for (const auto& [named, name] : names)
        if (named == state)
            return name;
    return "";
}
