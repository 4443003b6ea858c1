// The streams of a media file, decoded. Each reads the file by itself, so that sound and video can be on
// different threads. Times count from the first frame of the video, or of the sound where there is none.
// Damage is passed over, and where no more data come the stream ends.
#pragma once

#include "platform/media/player.h"
#include "platform/worklimit.h"

#include <cmath>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

struct AVCodecContext;
struct AVFormatContext;
struct AVFrame;
struct AVPacket;
struct SwrContext;
struct SwsContext;

namespace platform {

struct FreeDecoderPart {
    void operator()(AVCodecContext* codec) const;
    void operator()(AVFormatContext* file) const;
    void operator()(AVFrame* frame) const;
    void operator()(AVPacket* packet) const;
    void operator()(SwrContext* resampler) const;
    void operator()(SwsContext* scaler) const;
};
template<class T> using DecoderPart = std::unique_ptr<T, FreeDecoderPart>;

struct Frame {
    DecoderPart<AVFrame> data;
    MediaTime begin{}, end{};

    explicit operator bool() const { return bool(data); }
};

class Stream {
public:
    enum class Kind { Sound, Video };

    static std::optional<Stream> open(const std::string& nativePath, Kind kind);

    std::stop_token stop;  // of the thread that uses it: no more frames come then

    MediaTime length() const { return length_; }
    double framesPerSecond() const { return framesPerSecond_; }
    // What brings its frames upright: phones film as they are held, and note it. Clockwise.
    int quarterTurns() const { return quarterTurns_; }
    // Above 1: its pixels are wider than high, as on DVDs.
    double pixelAspect() const { return pixelAspect_; }
    Frame next();
    // A frame from which next() leads to the time, or else the nearest that could be reached.
    Frame approach(MediaTime time);
    // Than to decode all that lies between.
    bool isJumpShorter(MediaTime time) const;
    // The frame in which the time lies, or else the nearest that could be reached. The stream goes on behind it.
    Frame seek(MediaTime time, const WorkLimit& limit = {});

private:
    Stream(std::string nativePath, Kind kind) : path_(std::move(nativePath)), kind_(kind) {}

    bool rewind();
    // One can be decoded only from a key frame on.
    enum class To { KeyFrame, AnyFrame };
    bool jumpTo(MediaTime time, To landing = To::KeyFrame);
    void feedDecoder(const WorkLimit& limit);
    bool decode(AVFrame& frame);
    MediaTime lengthOfFrame() const { return MediaTime(std::llround(1e6 / framesPerSecond_)); }
    MediaTime endOfPackets(MediaTime told, const WorkLimit& limit);
    void measure();

    std::string path_;
    Kind kind_;
    DecoderPart<AVFormatContext> file_;
    DecoderPart<AVCodecContext> codec_;
    DecoderPart<AVPacket> packet_;
    DecoderPart<AVFrame> rest_;  // of a long frame of sound
    int index_ = 0;
    int guide_ = 0;          // the stream whose index leads to a place
    bool hasIndex_ = false;  // of frames that need none before them, each with its time
    bool timesHold_ = true;  // else frames are counted from the start
    MediaTime origin_{}, length_{}, reached_{};
    double framesPerSecond_ = 0, pixelAspect_ = 1;
    int quarterTurns_ = 0;
};

// All sound is brought to this form.
struct Sample {
    static constexpr int perSecond = 44100;

    int16_t left = 0, right = 0;
};

constexpr int64_t samplesIn(MediaTime time) { return (time.count() * Sample::perSecond + 500'000) / 1'000'000; }
constexpr MediaTime timeOfSamples(int64_t count) { return MediaTime(count * 1'000'000 / Sample::perSecond); }

class Sound {
public:
    explicit Sound(Stream stream) : stream_(std::move(stream)) {}

    // From then on it ends, too, when somebody wants an end to the thread.
    void seek(MediaTime time, std::stop_token stop = {});
    // Fewer than there is room for only at the end.
    size_t read(std::span<Sample> samples);

private:
    bool convert(const Frame& frame);

    Stream stream_;
    DecoderPart<SwrContext> resampler_;
    std::vector<Sample> ready_;
    int64_t silence_ = 0;  // before a stream that begins late
};

}
