// A file's sound and frames, kept together by the clock of the output.

#include "platform/media/player.h"

#include "platform/inner/path.h"
#include "platform/media/inner/output.h"

#include <filesystem>

namespace platform {
namespace {

class FilePlayer final : public Player {
public:
    explicit FilePlayer(const std::string& nativePath)
    {
        if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Video)) {
            facts_.length = stream->length();
            facts_.framesPerSecond = stream->framesPerSecond();
            facts_.size = video_.emplace(std::move(*stream)).size();
        }
        if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Sound)) {
            // Packed sound is filled up to whole blocks, which doesn't make a video longer.
            constexpr std::chrono::milliseconds filling(100);
            if (!video_ || stream->length() > facts_.length + filling)
                facts_.length = stream->length();
            facts_.hasSound = true;
            sound_.emplace(std::move(*stream));
        }
    }

    const MediaFacts& facts() const override { return facts_; }

    void play(MediaTime until) override
    {
        pause();
        output_.emplace(sound_ ? &*sound_ : nullptr, video_ ? Output::End::Heard : Output::End::Sent, position_,
                        std::clamp(until, position_, facts_.length), volume_);
    }
    void pause() override { seek(position()); }
    void seek(MediaTime to) override
    {
        output_.reset();
        position_ = std::clamp(to, MediaTime(), facts_.length);
    }
    MediaTime position() override { return output_ ? output_->position() : position_; }
    bool isOver() override { return output_ && output_->isOver(); }
    void setVolume(int thousandths) override { volume_ = thousandths; }

    // A film that is too much for the processor falls behind its sound, and the reader goes on all the same.
    bool takeFrame() override
    {
        constexpr std::chrono::milliseconds whilePlaying(100), atRest(2000);
        return video_ && video_->goTo(position(), WorkLimit(output_ ? whilePlaying : atRest));
    }
    MediaTime untilChange() override
    {
        const MediaTime end = output_ ? output_->until() : position_;
        return std::min(end, video_ ? video_->nextChange().value_or(end) : end) - position();
    }
    HDC picture(SIZE size) override { return video_ ? video_->picture(size) : 0; }

private:
    MediaFacts facts_;
    std::optional<Sound> sound_;
    std::optional<Video> video_;
    std::atomic<int> volume_ = 1000;
    MediaTime position_{};
    std::optional<Output> output_;  // while it plays
};

}
}

platform::Player* OpenPlayer(const char* path)
{
    // Reading a pipe or a device might never end.
    const std::string native = platform::NativePath(path);
    if (std::error_code error; !std::filesystem::is_regular_file(native, error))
        return nullptr;
    auto player = std::make_unique<platform::FilePlayer>(native);
    return player->facts().hasSound || player->facts().hasVideo() ? player.release() : nullptr;
}
