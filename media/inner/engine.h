// What the engine keeps of applications and their open media.
//
// Between calls:
// - A media has a `running` request exactly while it plays.
// - Its window shows exactly while it plays or is paused.
// - A request that has ended is in the queue of notices until its procedure is called. That call may close
//   any media, so it is the last thing that a function does with one.
#pragma once

#include "media/attention.h"
#include "media/inner/screen.h"
#include "media/inner/times.h"
#include "media/media.h"

#include <map>
#include <memory>

namespace media {

struct Application {
    std::string hardDiskPaths, cdPaths;
    uint16_t breakKey = 0;
    MediaAttention attention;
};

struct Request {
    MediaCommand command{};
    MPMEDIA media = 0;
    MPNOTIFYPROC notify = nullptr;
    void* data = nullptr;
    uint32_t serial = 0;
};

struct Media {
    MPAPPHANDLE application = 0;
    MediaType type = MediaType::Any;
    std::unique_ptr<Player> player;  // none for a bitmap, and for a device without a file
    std::unique_ptr<Screen> screen;  // none without a picture
    MediaState state = MediaState::Stopped;
    TimeScale scale;
    MediaTime begin{}, end{};  // like all times here, from the start of the source
    MPAUDIOPARMS audio;

    std::optional<Request> running;
    MediaTime until{};  // of the last play
    bool holds = false;

    MediaTime length() const { return player ? player->facts().length : MediaTime(); }
    MediaTime position() const { return player ? player->position() : MediaTime(); }
};

extern std::map<MPAPPHANDLE, Application> applications;
extern std::map<MPMEDIA, Media> openMedia;

uint32_t newHandle();
// Both set the block's status.
Application* applicationOf(MPMEDIABLOCK& block);
Media* mediaOf(MPMEDIABLOCK& block);

inline int fail(MPMEDIABLOCK& block, MediaError error)
{
    block.status = error;
    return 0;
}

// soundfile.cpp
void stopSoundFile();

// sources.cpp
constexpr MediaType playableTypes[] = {MediaType::Bitmap, MediaType::DigitalVideo, MediaType::WaveAudio};
// Once loaded, it stays. 0: it is missing.
HMODULE loadPlayerLibrary();
// Null when the library is missing, too.
std::unique_ptr<Player> openPlayer(const std::string& path);
MediaError openSource(Media& media, MPMEDIABLOCK& block, const MPOPENPARMS& source);

// playing.cpp
void queueNotice(const Request& request, RequestState state);
// In the order in which their requests have ended. 0: those of all media.
void deliverNotices(MPMEDIA media);
void startPlaying(Media& media, const Request& request);
// Ends the running request, if there is one.
void stopPlaying(Media& media, RequestState outcome);
// Leaves a media that doesn't play paused or stopped.
void rest(Media& media, bool visible, Screen::WithEffect effect = Screen::WithEffect::No);
// Shows the frame that is due, and sees whether the play is over.
void catchUp(Media& media);
// Serves messages until the request no longer runs.
void waitFor(const Request& request);

}
