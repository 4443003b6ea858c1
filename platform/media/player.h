// Sound and video files. This is a library of its own, found by name with the first file that is opened:
// the decoders that it stands on take longer to load than all the rest of a reader.
//
// Sound goes to the desktop's sound server. Without one, with "[Sound] Device=none" and while a test moves
// the clock, a player keeps the time silently.
#pragma once

#include "platform/types.h"

#include <chrono>
#include <optional>

namespace platform {

using MediaTime = std::chrono::microseconds;

struct MediaFacts {
    MediaTime length{};
    bool hasSound = false;
    SIZE size;  // of the frames; empty without video
    double framesPerSecond = 0;

    bool hasVideo() const { return size.cx > 0; }
};

// For the user-interface thread. Whoever shows the frames asks for them; nothing calls back.
class Player {
public:
    virtual ~Player() = default;

    virtual const MediaFacts& facts() const = 0;
    // From the position on.
    virtual void play(MediaTime until) = 0;
    virtual void pause() = 0;
    // Pauses too.
    virtual void seek(MediaTime to) = 0;
    // Of what is being heard.
    virtual MediaTime position() = 0;
    // Whether a play has reached its end, and all of it was heard. Sound without a picture is over a moment before,
    // once the server has it all, so that what is played next follows without a gap.
    virtual bool isOver() = 0;
    // 1000 leaves the sound as it is.
    virtual void setVolume(int thousandths) = 0;

    // Goes on to the frame of the position. If it isn't decoded within so long, it comes with a later call. False: the
    // frame is the same as before.
    virtual bool takeFrame(std::chrono::milliseconds patience) = 0;
    // How long until there may be another frame, or the end. Nothing: all is at rest.
    virtual std::optional<MediaTime> untilChange() = 0;
    // A context with the frame that was taken, in that size. It is the player's, until the next call. 0: none.
    virtual HDC picture(SIZE size) = 0;
};

constexpr const char* playerLibrary = "VLPLATFORMMEDIA.DLL";
constexpr const char* playerEntry = "OpenPlayer";

}

#pragma GCC visibility push(default)

// The caller deletes it. Null: the file is of no known kind, holds nothing to play, or only names other files.
platform::Player* OpenPlayer(const char* path);

#pragma GCC visibility pop
