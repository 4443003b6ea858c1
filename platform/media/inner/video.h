// The frames of a film as pictures. A thread decodes and converts them, a few ahead of the time that is asked for, so
// that no film holds up whoever shows it.
#pragma once

#include "platform/media/inner/pixels.h"
#include "platform/media/inner/stream.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace platform {

class Video {
public:
    // Waits for the first frame, or until the user wants an end to that.
    explicit Video(Stream stream);
    ~Video();
    Video(const Video&) = delete;
    Video& operator=(const Video&) = delete;

    // Empty when not one frame can be decoded.
    SIZE size() const { return size_; }
    // Goes on to the frame of that time. If it isn't ready within so long, the thread brings it later. False: the frame
    // is the same as before.
    bool goTo(MediaTime time, std::chrono::milliseconds patience);
    // Whether the frame of that time is still to come.
    bool isLate();
    // When the next frame is due. Never, once no more come.
    MediaTime nextChange() const { return isUpToDate() ? shown_.until : MediaTime::max(); }
    // 0: there is no memory for it, or nothing to draw.
    HDC picture(SIZE size);

private:
    struct Picture {
        Frame frame;
        MediaTime until = MediaTime::min();
        unsigned course = 0;
        std::shared_ptr<Surface> pixels;
        SIZE size;  // of the pixels
    };

    void decode(const std::stop_token& stop);
    void takeReady();
    bool isUpToDate() const { return shown_.course == course_ && shown_.until > asked_; }
    // To the time that is asked for. Who steps back from one frame to the last sees no key frame from far before.
    bool isNearer(const Frame& frame) const { return abs(frame.begin - asked_) < abs(shown_.frame.begin - asked_); }

    // The thread's.
    Stream stream_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    unsigned course_ = 1;  // a new one begins where the frames that come don't lead to the time
    MediaTime asked_{};
    SIZE wanted_;
    std::deque<Picture> ready_;
    std::shared_ptr<Surface> spare_;
    bool hasEnded_ = false;  // no more frames come in this course
    Picture shown_;          // only the caller changes it

    // The caller's.
    const int quarterTurns_;
    const double pixelAspect_;
    SIZE size_;
    PixelMaker maker_;
    std::shared_ptr<Surface> drawn_;
    HDC context_ = 0;

    std::jthread decoder_;  // last, so that it ends first
};

}
