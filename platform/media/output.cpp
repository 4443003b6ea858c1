// Sound on its way to the server. A thread sends it as the server takes it, and sets the clock by what has been
// heard. Where there is no sound, or no more, the clock runs on by itself.

#include "platform/media/inner/output.h"

#include "platform/inner/clock.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <pulse/pulseaudio.h>

#include <condition_variable>
#include <list>

namespace platform {
namespace {

MediaTime now() { return std::chrono::milliseconds(ClockTime()); }

bool isSilenced() { return IsTestClock() || AsciiCompare(GetProfileString("Sound", "Device", ""), "none") == 0; }

// A stream to the server, for one thread after the other. The server or its device may stand still: whoever waits for
// it here goes on as soon as `stop` is asked for, since the user-interface thread waits for that, and gives it up after
// some seconds, since scripts wait for the end of a sound.
class Server {
public:
    std::stop_token stop;  // of the thread that uses it

    bool connect()
    {
        constexpr uint32_t serversChoice = UINT32_MAX, tenthOfASecond = Sample::perSecond / 10 * sizeof(Sample);
        const pa_sample_spec form = {PA_SAMPLE_S16NE, Sample::perSecond, 2};
        const pa_buffer_attr buffer = {serversChoice, tenthOfASecond, serversChoice, serversChoice, serversChoice};
        constexpr auto timing =
            pa_stream_flags_t(PA_STREAM_INTERPOLATE_TIMING | PA_STREAM_AUTO_TIMING_UPDATE | PA_STREAM_ADJUST_LATENCY);
        context_.reset(loop_ ? pa_context_new(pa_mainloop_get_api(loop_.get()), "Vellumia") : nullptr);
        if (!context_ || pa_context_connect(context_.get(), nullptr, PA_CONTEXT_NOFLAGS, nullptr) < 0
            || !wait([&] { return pa_context_get_state(context_.get()) == PA_CONTEXT_READY; }))
            return false;
        stream_.reset(pa_stream_new(context_.get(), "Clip", &form, nullptr));
        return stream_ && pa_stream_connect_playback(stream_.get(), nullptr, &buffer, timing, nullptr, nullptr) >= 0
            && wait([&] { return pa_stream_get_state(stream_.get()) == PA_STREAM_READY; });
    }

    bool write(std::span<const Sample> samples)
    {
        return wait([&] { return pa_stream_writable_size(stream_.get()) > 0; })
            && pa_stream_write(stream_.get(), samples.data(), samples.size_bytes(), nullptr, 0, PA_SEEK_RELATIVE) >= 0;
    }

    // Between what was written and what is heard. Nothing: the server hasn't told yet.
    std::optional<MediaTime> latency()
    {
        pa_usec_t time = 0;
        int isNegative = 0;
        if (pa_stream_get_latency(stream_.get(), &time, &isNegative) < 0)
            return std::nullopt;
        return isNegative ? MediaTime() : MediaTime(std::min<pa_usec_t>(time, INT32_MAX));
    }

    // Until all is heard. False: it was told to stop, and may go on.
    bool drain()
    {
        const Part<pa_operation, pa_operation_unref> drained(pa_stream_drain(stream_.get(), nullptr, nullptr));
        wait([&] { return !drained || pa_operation_get_state(drained.get()) != PA_OPERATION_RUNNING; });
        return !stop.stop_requested();
    }

    void close()
    {
        stream_.reset();
        context_.reset();
        hasFailed_ = true;
    }
    bool isOpen() const { return !hasFailed_; }
    // It has ended, or the stream's device is there no more. Another try may find a new one.
    bool isGone() const { return hasFailed_ && !standsStill_; }

private:
    template<class T, void (*free)(T*)> using Part = std::unique_ptr<T, decltype([](T* part) { free(part); })>;

    static void leave(pa_context* context)
    {
        pa_context_disconnect(context);
        pa_context_unref(context);
    }
    static void end(pa_stream* stream)
    {
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }

    // False: it was told to stop, or the server is gone or stands still. The latter is so for good.
    bool wait(auto happened)
    {
        using Clock = std::chrono::steady_clock;
        constexpr int longestSleep = 20'000;  // microseconds
        constexpr std::chrono::seconds longestWait(5);
        const Clock::time_point end = Clock::now() + longestWait;
        while (!hasFailed_ && PA_CONTEXT_IS_GOOD(pa_context_get_state(context_.get()))
               && (!stream_ || PA_STREAM_IS_GOOD(pa_stream_get_state(stream_.get())))) {
            if (stop.stop_requested())
                return false;
            if (happened())
                return true;
            standsStill_ = Clock::now() > end;  // looked at afterwards: this process may have stood still itself
            if (standsStill_)
                break;
            hasFailed_ = pa_mainloop_prepare(loop_.get(), longestSleep) < 0 || pa_mainloop_poll(loop_.get()) < 0
                || pa_mainloop_dispatch(loop_.get()) < 0;
        }
        hasFailed_ = true;
        return false;
    }

    const Part<pa_mainloop, pa_mainloop_free> loop_{pa_mainloop_new()};
    Part<pa_context, leave> context_;
    Part<pa_stream, end> stream_;
    bool hasFailed_ = false, standsStill_ = false;
};

// Streams to which all of a sound has been sent. It is heard to its end, while scripts are told already. What they
// play then goes on in the same stream, without a gap.
class Endings {
public:
    // The program ends only after them.
    ~Endings()
    {
        for (Ending& ending : endings_)
            ending.thread.join();
    }

    void add(std::shared_ptr<Server> server)
    {
        const std::lock_guard lock(mutex_);
        std::erase_if(endings_, [](const Ending& ending) { return ending.isHeard.load(); });
        Ending& ending = endings_.emplace_back(std::move(server));
        ending.thread = std::jthread([&ending](std::stop_token stop) {
            ending.server->stop = std::move(stop);
            if (ending.server->drain())
                ending.server->close();
            ending.isHeard = true;
        });
    }

    // Null: there is none.
    std::shared_ptr<Server> take()
    {
        const std::lock_guard lock(mutex_);
        while (!endings_.empty()) {
            const std::shared_ptr<Server> server = endings_.front().server;
            endings_.pop_front();  // stops its thread
            if (server->isOpen())
                return server;
        }
        return nullptr;
    }

private:
    struct Ending {
        explicit Ending(std::shared_ptr<Server> server) : server(std::move(server)) {}

        const std::shared_ptr<Server> server;
        std::atomic<bool> isHeard = false;
        std::jthread thread;
    };

    std::mutex mutex_;
    std::list<Ending> endings_;
};

Endings endings;

void amplify(std::span<Sample> samples, int thousandths)
{
    for (Sample& sample : samples)
        for (int16_t* const channel : {&sample.left, &sample.right})
            *channel = int16_t(std::clamp<int64_t>(int64_t{*channel} * thousandths / 1000, INT16_MIN, INT16_MAX));
}

}

Output::Output(Sound* sound, End end, MediaTime from, MediaTime until, const std::atomic<int>& volume)
    : end_(end), from_(from), until_(until), told_(from), isSounding_(sound && !isSilenced())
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
    constexpr MediaTime betweenTries = std::chrono::seconds(1);
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any never;
    for (MediaTime from = from_; !sendFrom(from, stop, sound, volume) && !stop.stop_requested() && from < until_;) {
        never.wait_for(lock, stop, std::min(betweenTries, until_ - position()), [] { return false; });
        from = position();
    }
}

bool Output::sendFrom(MediaTime from, std::stop_token stop, Sound& sound, const std::atomic<int>& volume)
{
    std::shared_ptr<Server> server = endings.take();
    const bool isNew = !server;
    if (isNew)
        server = std::make_shared<Server>();
    server->stop = stop;
    if (isNew && !server->connect())
        return setClock(from, until_), from == from_;
    sound.seek(from, stop);
    const int64_t all = samplesIn(until_) - samplesIn(from);
    Sample buffer[Sample::perSecond / 50];
    MediaTime heard = from;
    int64_t sent = 0;
    while (!stop.stop_requested()) {
        const std::span room(buffer, size_t(std::min(all - sent, std::ssize(buffer))));
        const std::span samples = room.first(sound.read(room));
        amplify(samples, volume);
        if (samples.empty() || !server->write(samples))
            break;
        sent += std::ssize(samples);
        const MediaTime written = from + timeOfSamples(sent);
        if (const std::optional<MediaTime> latency = server->latency())
            heard = std::max(heard, written - *latency);
        setClock(heard, written);
    }
    constexpr int64_t filling = Sample::perSecond / 10;  // of packed sound, which has whole blocks
    if (end_ == End::Sent && all - sent < filling && server->isOpen() && !stop.stop_requested()) {
        endings.add(std::move(server));
        return setClock(until_, until_), true;
    }
    setClock(heard, until_);
    server->drain();
    return !server->isGone();
}

}
