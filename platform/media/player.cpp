// A file's sound and frames, kept together by the clock of the output.

#include "platform/media/player.h"

#include "common/guards.h"
#include "platform/endrequest.h"
#include "platform/inner/path.h"
#include "platform/media/inner/output.h"

#include <filesystem>
#include <future>
#include <thread>

namespace platform {
namespace {

std::atomic<int> atWork = 0;  // of the threads below

bool mayDecode(Whose whose)
{
    constexpr int most = 3;
    return whose == Whose::User || atWork < most;
}

// Some KB may hold minutes of work for one call of a decoder, which nothing ends. So strangers' films are decoded in threads. Nothing:
// it takes too long, or the user wants to leave; the thread is left alone with all that it uses.
template<class Work> auto doInTime(Whose whose, Work work) -> std::optional<decltype(work())>
{
    constexpr std::chrono::milliseconds step(100), longest(5000);
    if (whose == Whose::User)
        return work();
    if (!mayDecode(whose))
        return std::nullopt;
    atWork++;
    std::packaged_task<decltype(work())()> task([work] {
        const AtExit hasEnded([] { atWork--; });
        return work();
    });
    auto outcome = task.get_future();
    std::thread(std::move(task)).detach();
    for (auto waited = step; outcome.wait_for(step) != std::future_status::ready; waited += step)
        if (waited >= longest || IsBreakAsked())
            return std::nullopt;
    return outcome.get();
}

class FilePlayer final : public Player {
public:
    FilePlayer(const std::string& nativePath, Whose whose) : whose_(whose)
    {
        const auto openVideo = [nativePath, whose] {
            std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Video, whose);
            return stream ? std::make_shared<Video>(std::move(*stream)) : nullptr;
        };
        video_ = doInTime(whose, openVideo).value_or(nullptr);
        if (video_) {
            facts_.length = video_->stream().length();
            facts_.framesPerSecond = video_->stream().framesPerSecond();
            facts_.size = video_->size();
        }
        if (std::optional<Stream> stream = Stream::open(nativePath, Stream::Kind::Sound, whose)) {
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
        if (!video_ || !mayDecode(whose_))
            return false;
        const auto goOn = [video = video_, time = position(), most = output_ ? whilePlaying : atRest] {
            return video->goTo(time, WorkLimit(most));
        };
        const std::optional<bool> isOther = doInTime(whose_, goOn);
        if (!isOther)
            video_.reset();
        return isOther.value_or(true);
    }
    MediaTime untilChange() override
    {
        const MediaTime end = output_ ? output_->until() : position_;
        return std::min(end, video_ ? video_->nextChange().value_or(end) : end) - position();
    }
    HDC picture(SIZE size) override { return video_ ? video_->picture(size) : 0; }

private:
    const Whose whose_;
    MediaFacts facts_;
    std::optional<Sound> sound_;
    std::shared_ptr<Video> video_;
    std::atomic<int> volume_ = 1000;
    MediaTime position_{};
    std::optional<Output> output_;  // while it plays
};

}

}

platform::Player* OpenPlayer(const char* path, platform::Whose whose)
{
    // Reading a pipe or a device might never end.
    const std::string native = platform::NativePath(path);
    if (std::error_code error; !std::filesystem::is_regular_file(native, error))
        return nullptr;
    auto player = std::make_unique<platform::FilePlayer>(native, whose);
    return player->facts().hasSound || player->facts().hasVideo() ? player.release() : nullptr;
}
