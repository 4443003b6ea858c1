// The thread reads on from where it is as long as that leads to the time that is asked for. Else the caller begins a new
// course, and the thread jumps. Frames that are passed over are decoded, but never converted.

#include "platform/media/inner/video.h"

#include "platform/endrequest.h"
#include "platform/image.h"
#include "platform/inner/clock.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <utility>

using namespace std::chrono_literals;

namespace platform {
namespace {

constexpr MediaTime farEnoughToJump = 500ms;

size_t pixelsOf(const Frame& frame) { return size_t(frame.data->width) * size_t(frame.data->height); }

}

Video::Video(Stream stream)
    : stream_(std::move(stream)),
      quarterTurns_(stream_.quarterTurns()),
      pixelAspect_(stream_.pixelAspect()),
      maker_(quarterTurns_),
      decoder_([this](const std::stop_token& stop) { decode(stop); })
{
    std::unique_lock lock(mutex_);
    while (!changed_.wait_for(lock, 100ms, [&] { return hasEnded_ || !ready_.empty(); }) && !IsBreakAsked()) {}
    takeReady();
    if (const AVFrame* const first = shown_.frame.data.get())
        size_ = turned({std::max(int(std::lround(first->width * pixelAspect_)), 1), first->height}, quarterTurns_);
}

Video::~Video() { DeleteDC(context_); }

bool Video::goTo(MediaTime time, std::chrono::milliseconds patience)
{
    constexpr MediaTime rounding = 500us;
    time += rounding;
    std::unique_lock lock(mutex_);
    const MediaTime before = shown_.frame.begin;
    takeReady();  // what has come on the way to the time before, and no more of that place
    const MediaTime last = std::exchange(asked_, time);
    const bool isShown = isUpToDate() && shown_.frame.begin <= time;
    if (!isShown && (time < last || time > last + farEnoughToJump)) {
        ++course_;
        ready_.clear();
        hasEnded_ = false;
    }
    changed_.notify_all();
    const auto isThere = [&] {
        takeReady();
        return isUpToDate() || hasEnded_;
    };
    // While a test moves the clock, no time passes.
    if (IsTestClock())
        changed_.wait(lock, isThere);
    else
        changed_.wait_for(lock, patience, isThere);
    return shown_.frame.begin != before;
}

bool Video::isLate()
{
    const std::lock_guard lock(mutex_);
    return !isUpToDate() && (!hasEnded_ || !ready_.empty());
}

// What comes before the new course has led to the time is shown meanwhile.
void Video::takeReady()
{
    while (!ready_.empty() && (ready_.front().frame.begin <= asked_ || shown_.course != course_ || !shown_.frame)) {
        shown_ = std::move(ready_.front());
        ready_.pop_front();
        changed_.notify_all();
    }
}

HDC Video::picture(SIZE size)
{
    if (!shown_.frame || size.cx <= 0 || size.cy <= 0)
        return 0;
    const std::lock_guard lock(mutex_);
    wanted_ = size;
    if (!shown_.pixels || shown_.size != size) {
        shown_.pixels = maker_.make(*shown_.frame.data, size, nullptr);
        shown_.size = size;
    }
    if (drawn_ != shown_.pixels) {
        DeleteDC(context_);
        context_ = shown_.pixels ? MakeContext(shown_.pixels, {}, shown_.pixels->rect(), {}) : 0;
        spare_ = std::exchange(drawn_, shown_.pixels);
    }
    return context_;
}

void Video::decode(const std::stop_token& stop)
{
    using Clock = std::chrono::steady_clock;
    constexpr size_t mostReady = 3, pixelsOfLarge = 4096 * 2160;
    // After so long without a picture one comes that is nearer than the last: a film that is too much for the processor
    // falls behind its sound, but is seen. So is the way to a far place.
    constexpr auto longestStandstill = 100ms;
    stream_.stop = stop;
    PixelMaker maker(quarterTurns_);
    Frame frame, following;
    unsigned course = 0;
    MediaTime target{};
    Clock::time_point moved = Clock::now();
    std::unique_lock lock(mutex_);
    const auto wait = [&](auto isOver) {
        changed_.wait(lock, stop, isOver);
        moved = Clock::now();
    };
    // Each round does something with `frame`, and goes on to the one that follows.
    while (!stop.stop_requested()) {
        const bool isOverdue = frame && Clock::now() > moved + longestStandstill && isNearer(frame);
        // It may have moved on since the last jump, as when somebody drags a position bar.
        const bool isFarBehind = following && std::max(following.begin, target) + farEnoughToJump < asked_;
        if ((course != course_ || isFarBehind) && !isOverdue) {
            course = course_;
            target = asked_;
            lock.unlock();
            if (!following || following.begin > target || stream_.isJumpShorter(target))
                following = stream_.approach(target);
        } else if (!frame) {
            hasEnded_ = true;
            changed_.notify_all();
            wait([&] { return course != course_; });
            continue;
        } else if (following && following.begin <= asked_ && !isOverdue) {
            lock.unlock();  // its time is over
        } else if (const size_t most = pixelsOf(frame) > pixelsOfLarge ? 1 : mostReady; ready_.size() >= most) {
            wait([&] { return course != course_ || ready_.size() < most; });
            continue;
        } else {
            Picture picture{std::move(frame), following ? following.begin : MediaTime::max(), course, {}, wanted_};
            std::shared_ptr<Surface> spare = std::move(spare_);
            lock.unlock();
            if (picture.size.cx > 0)
                picture.pixels = maker.make(*picture.frame.data, picture.size, std::move(spare));
            lock.lock();
            if (course == course_ || isNearer(picture.frame))
                ready_.push_back(std::move(picture));
            changed_.notify_all();
            moved = Clock::now();
            lock.unlock();
        }
        frame = std::move(following);
        following = frame ? stream_.next() : Frame();
        lock.lock();
    }
}

}
