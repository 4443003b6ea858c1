// One stretch of playing: sends its sound to the server, and is the clock that frames go by.
#pragma once

#include "platform/media/inner/stream.h"

#include <atomic>
#include <mutex>
#include <thread>

namespace platform {

class Output {
public:
    // When a play is over: once all is heard, or once the server has it.
    enum class End { Heard, Sent };

    // Without sound it only keeps the time. Nobody else uses the sound while this lives.
    Output(Sound* sound, End end, MediaTime from, MediaTime until, const std::atomic<int>& volume);

    // Never goes back.
    MediaTime position();
    MediaTime until() const { return until_; }
    bool isOver() { return !isSounding_ && position() >= until_; }

private:
    void send(std::stop_token stop, Sound& sound, const std::atomic<int>& volume);
    // False: the server has gone meanwhile.
    bool sendFrom(MediaTime from, std::stop_token stop, Sound& sound, const std::atomic<int>& volume);
    void setClock(MediaTime heard, MediaTime limit);

    const End end_;
    const MediaTime from_, until_;
    std::mutex clockMutex_;
    MediaTime clockAtZero_{};
    MediaTime limit_{};  // what the server has got: the clock waits there
    MediaTime told_{};
    std::atomic<bool> isSounding_ = false;
    std::jthread sender_;  // last, so that it ends first
};

}
