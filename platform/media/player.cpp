#include "platform/media/player.h"

#include "platform/inner/path.h"
#include "platform/media/inner/fileplayer.h"

#include <filesystem>

namespace platform {

FilePlayer::FilePlayer(const std::string& nativePath)
{
    if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Video)) {
        facts_.length = stream->length();
        facts_.framesPerSecond = stream->framesPerSecond();
        video_.emplace(std::move(*stream));
        facts_.size = video_->size();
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

void FilePlayer::play(MediaTime until)
{
    pause();
    output_.emplace(sound_ ? &*sound_ : nullptr, video_ ? Output::End::Heard : Output::End::Sent, position_,
                    std::clamp(until, position_, facts_.length), volume_);
}

void FilePlayer::seek(MediaTime to)
{
    output_.reset();
    position_ = std::clamp(to, MediaTime(), facts_.length);
}

// A film that is too much for the processor falls behind its sound, and the reader goes on all the same.
bool FilePlayer::takeFrame()
{
    constexpr std::chrono::milliseconds whilePlaying(100), atRest(2000);
    const bool isOther = video_ && video_->goTo(position(), WorkLimit(output_ ? whilePlaying : atRest));
    if (isOther)
        picture_.forget();
    return isOther;
}

MediaTime FilePlayer::untilChange()
{
    const MediaTime end = output_ ? output_->until() : position_;
    return std::min(end, video_ ? video_->nextChange().value_or(end) : end) - position();
}

HDC FilePlayer::picture(SIZE size)
{
    return picture_.show(size, [&](std::span<uint32_t> pixels) { return draw(size, pixels); });
}

}

platform::Player* OpenPlayer(const char* path, platform::Whose whose)
{
    // Reading a pipe or a device might never end.
    const std::string native = platform::NativePath(path);
    if (std::error_code error; !std::filesystem::is_regular_file(native, error))
        return nullptr;
    std::unique_ptr<platform::Player> player;
    if (whose == platform::Whose::Stranger)
        player = platform::openApart(native);
    else
        player = std::make_unique<platform::FilePlayer>(native);
    return player->facts().hasSound || player->facts().hasVideo() ? player.release() : nullptr;
}
