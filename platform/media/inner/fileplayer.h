// A file's sound and frames, kept together by the clock of the output.
#pragma once

#include "platform/media/inner/output.h"
#include "platform/media/inner/picture.h"

namespace platform {

class FilePlayer final : public Player {
public:
    explicit FilePlayer(const std::string& nativePath);

    const MediaFacts& facts() const override { return facts_; }
    void play(MediaTime until) override;
    void pause() override { seek(position()); }
    void seek(MediaTime to) override;
    MediaTime position() override { return output_ ? output_->position() : position_; }
    bool isOver() override { return output_ && output_->isOver(); }
    void setVolume(int thousandths) override { volume_ = thousandths; }
    bool takeFrame() override;
    MediaTime untilChange() override;
    HDC picture(SIZE size) override;

    // What its picture is drawn of.
    bool draw(SIZE size, std::span<uint32_t> pixels) { return video_ && video_->draw(size, pixels); }

private:
    MediaFacts facts_;
    std::optional<Sound> sound_;
    std::optional<Video> video_;
    FramePicture picture_{Whose::User};
    std::atomic<int> volume_ = 1000;
    MediaTime position_{};
    std::optional<Output> output_;  // while it plays
};

// Plays a file of strangers in the process for all of those.
std::unique_ptr<Player> openApart(const std::string& nativePath);

}
