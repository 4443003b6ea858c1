// Sound on its way to the server. Writes block, so a thread makes them; after each it sets the clock by
// what has been heard. Where there is no sound, or no more, the clock runs on by itself.

#include "platform/media/inner/output.h"

#include "platform/inner/clock.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <pulse/simple.h>

namespace platform {

namespace {

using Connection = std::unique_ptr<pa_simple, decltype(&pa_simple_free)>;

MediaTime now() { return std::chrono::milliseconds(ClockTime()); }

bool isSilenced() { return IsTestClock() || AsciiCompare(GetProfileString("Sound", "Device", ""), "none") == 0; }

Connection connect()
{
    constexpr uint32_t serversChoice = UINT32_MAX, tenthOfASecond = Sample::perSecond / 10 * sizeof(Sample);
    const pa_sample_spec form = {PA_SAMPLE_S16NE, Sample::perSecond, 2};
    const pa_buffer_attr buffer = {serversChoice, tenthOfASecond, serversChoice, serversChoice, serversChoice};
    return {pa_simple_new(nullptr, "Vellumia", PA_STREAM_PLAYBACK, nullptr, "Clip", &form, nullptr, &buffer, nullptr),
            pa_simple_free};
}

void amplify(std::span<Sample> samples, int thousandths)
{
    for (Sample& sample : samples)
        for (int16_t* const channel : {&sample.left, &sample.right})
            *channel = int16_t(std::clamp<int64_t>(int64_t{*channel} * thousandths / 1000, INT16_MIN, INT16_MAX));
}

}

Output::Output(Sound* sound, MediaTime from, MediaTime until, const std::atomic<int>& volume)
    : from_(from), until_(until), told_(from), isSounding_(sound && !isSilenced())
{
    setClock(from, isSounding_ ? from : until);
    if (isSounding_)
        sender_ = std::jthread([this, sound, &volume](std::stop_token stop) {
            send(stop, *sound, volume);
            isSounding_ = false;
        });
}

MediaTime Output::position()
{
    const std::lock_guard lock(clockMutex_);
    return told_ = std::max(told_, std::min({now() - clockAtZero_, limit_, until_}));
}

void Output::setClock(MediaTime heard, MediaTime limit)
{
    const std::lock_guard lock(clockMutex_);
    clockAtZero_ = now() - heard;
    limit_ = limit;
}

void Output::send(std::stop_token stop, Sound& sound, const std::atomic<int>& volume)
{
    const Connection server = connect();
    if (!server)
        return setClock(from_, until_);
    sound.seek(from_);
    const int64_t all = samplesIn(until_) - samplesIn(from_);
    Sample buffer[Sample::perSecond / 50];
    MediaTime heard = from_;
    for (int64_t sent = 0; !stop.stop_requested();) {
        const std::span room(buffer, size_t(std::min(all - sent, std::ssize(buffer))));
        const std::span samples = room.first(sound.read(room));
        amplify(samples, volume);
        if (samples.empty() || pa_simple_write(server.get(), buffer, samples.size_bytes(), nullptr) < 0)
            break;
        sent += std::ssize(samples);
        const MediaTime written = from_ + timeOfSamples(sent);
        const pa_usec_t latency = std::min<pa_usec_t>(pa_simple_get_latency(server.get(), nullptr), INT32_MAX);
        heard = std::max(heard, written - MediaTime(latency));
        setClock(heard, written);
    }
    setClock(heard, until_);
    if (!stop.stop_requested())
        pa_simple_drain(server.get(), nullptr);
}

}
