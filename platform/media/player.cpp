// A file's sound and frames, kept together by the clock of the output.

#include "platform/media/player.h"

#include "platform/inner/path.h"
#include "platform/media/inner/output.h"
#include "platform/media/inner/video.h"

#include <filesystem>

namespace platform {
namespace {

// Plays one file through up to two decoders, one for sound and one for video, and an output that
// exists only from play to the next pause or seek. While there is an output, its position is the
// time that the frames follow; otherwise position_ is. Play and pause both go through seek, which
// ends the output and keeps position_ between 0 and the length.
class FilePlayer final : public Player {
public:
    explicit FilePlayer(const std::string& nativePath)
    {
        if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Video)) {
            facts_ = {stream->length(), false, {}, stream->framesPerSecond()};
            facts_.size = video_.emplace(std::move(*stream)).size();
        }
        // Without a frame size the video's length goes too, so that the sound alone decides.
        if (!facts_.hasVideo()) {
            video_.reset();
            facts_ = {};
        }
        if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Sound)) {
            // Packed sound is filled up to whole blocks, which doesn't make a video longer.
            constexpr std::chrono::milliseconds filling(100);
            // A video of 10 s with 10.08 s of sound stays at 10 s; with 10.2 s of sound it becomes
            // 10.2 s.
            if (!video_ || stream->length() > facts_.length + filling)
                facts_.length = stream->length();
            facts_.hasSound = true;
            sound_.emplace(std::move(*stream));
        }
    }

    const MediaFacts& facts() const override { return facts_; }

    void play(MediaTime until) override
    {
        // Stores where a running output stands, which is where the new one begins.
        pause();
        // An end before the position becomes the position, one behind the file its length.
        output_.emplace(sound_ ? &*sound_ : nullptr, video_ ? Output::End::Heard : Output::End::Sent, position_,
                        std::clamp(until, position_, facts_.length), volume_);
    }
    // The position is read while the output still exists, before seek drops it.
    void pause() override { seek(position()); }
    void seek(MediaTime to) override
    {
        output_.reset();
        position_ = std::clamp(to, MediaTime(), facts_.length);
    }
    MediaTime position() override { return output_ ? output_->position() : position_; }
    bool isOver() override { return output_ && output_->isOver(); }
    void setVolume(int thousandths) override { volume_ = thousandths; }

    bool takeFrame(std::chrono::milliseconds patience) override { return video_ && video_->goTo(position(), patience); }
    std::optional<MediaTime> untilChange() override
    {
        constexpr std::chrono::milliseconds soon(5);
        const bool isLate = video_ && video_->isLate();
        // At rest the time stands still, so only a frame that is late can bring a change.
        if (!output_)
            return isLate ? std::optional<MediaTime>(soon) : std::nullopt;
        const MediaTime now = position(), end = output_->until();
        // At 2 s, with the next frame at 2.04 s and the end at 10 s, this gives 40 ms; with a late
        // frame, 5 ms.
        return std::min(end, isLate ? now + soon : video_ ? video_->nextChange() : end) - now;
    }
    HDC picture(SIZE size) override { return video_ ? video_->picture(size) : 0; }

private:
    MediaFacts facts_;
    std::optional<Sound> sound_;
    std::optional<Video> video_;
    std::atomic<int> volume_ = 1000;
    MediaTime position_{};
    // Declared last and so destroyed first, while the sound it was given still exists.
    std::optional<Output> output_;  // while it plays
};

}
}

platform::Player* OpenPlayer(const char* path)
{
    // Reading a pipe or a device might never end.
    const std::string native = platform::NativePath(path);
    // With the error argument, a failed lookup counts as no regular file instead of throwing.
    if (std::error_code error; !std::filesystem::is_regular_file(native, error))
        return nullptr;
    auto player = std::make_unique<platform::FilePlayer>(native);
    return player->facts().hasSound || player->facts().hasVideo() ? player.release() : nullptr;
}
