// One stream of a media file, as decoded frames with their times.

#include "platform/media/inner/stream.h"

#include "platform/endrequest.h"
#include "platform/memory.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <thread>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace platform {
namespace {

constexpr AVRational microseconds = {1, 1'000'000};
constexpr int64_t mostPixels = 8192 * 8192;
constexpr MediaTime longest = 1000h;  // its milliseconds fit into 32 bits

// The library reads on until it has found what it looks for, and a file may go on with nothing for gigabytes. While one
// of these lives, files end for this thread after so much work, and as soon as nobody wants them: a thread that may be told
// to stop hears it so, and that of the windows asks the user, once it takes long.
class Reading {
public:
    explicit Reading(std::chrono::seconds most, const std::stop_token& stop = {})
        : stop_(stop), whole_(most), outer_(std::exchange(innermost, this))
    {
    }
    ~Reading() { innermost = outer_; }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

    static int mustEnd(void*)
    {
        return innermost && (innermost->stop_.stop_requested() || innermost->isOver() || isUnwanted());
    }
    // To decode takes long, too.
    static bool isUnwanted()
    {
        return innermost && !innermost->stop_.stop_possible() && innermost->takesLong() && IsBreakAsked();
    }

private:
    using Clock = std::chrono::steady_clock;

    // A slow disk keeps the user waiting without any work.
    bool takesLong() const { return quick_.isOver() || Clock::now() > late_; }
    bool isOver() const { return whole_.isOver() || (outer_ && outer_->isOver()); }

    static inline thread_local const Reading* innermost = nullptr;
    const std::stop_token stop_;
    const WorkLimit quick_{100ms}, whole_;
    const Reading* const outer_;
    const Clock::time_point late_ = outer_ ? outer_->late_ : Clock::now() + 5s;
};
constexpr std::chrono::seconds longestLook = 3s, longestStep = 1s;  // the index of a film of ten hours takes one or two

MediaTime timeOf(int64_t stamp, AVRational unit)
{
    return std::clamp(MediaTime(av_rescale_q(stamp, unit, microseconds)), -longest, longest);
}

// In some KB a frame of JPEG 2000 may claim a part for every few pixels, each of which takes a kilobyte. This bounds
// them, too.
int64_t mostPixelsIn(const AVStream& stream)
{
    if (stream.disposition & AV_DISPOSITION_ATTACHED_PIC)
        return 1;  // nobody sees it
    return stream.codecpar->codec_id == AV_CODEC_ID_JPEG2000 ? 2048 * 1152 : mostPixels;
}

// A few bytes may claim millions of samples, and the decoder makes room for them. Only where each takes its bits does
// the file bound them.
int64_t mostSamplesIn(const AVStream& stream)
{
    constexpr int64_t mostPacked = 8 * 65536;  // of all channels together
    return av_get_bits_per_sample(stream.codecpar->codec_id) > 0 ? INT_MAX : mostPacked;
}

// Their names, as the library wants them.
const std::string& soundDecoders()
{
    static const std::string all = [] {
        std::string names;
        void* at = nullptr;
        while (const AVCodec* const codec = av_codec_iterate(&at))
            if (av_codec_is_decoder(codec) && codec->type == AVMEDIA_TYPE_AUDIO)
                names += std::string(names.empty() ? "" : ",") + codec->name;
        return names;
    }();
    return all;
}

// Only containers that hold their data themselves: a play list would make a book's clip read any file.
DecoderPart<AVFormatContext> openFile(const std::string& path, Stream::Kind kind)
{
    av_log_set_level(AV_LOG_QUIET);
    AVDictionary* options = nullptr;
    av_dict_set(&options, "format_whitelist",
                "wav,avi,mpeg,mpegvideo,mpegts,mp3,mov,asf,aiff,au,flic,aac,flac,ogg,matroska", 0);
    av_dict_set(&options, "protocol_whitelist", "file", 0);
    // The library decodes some frames of each stream, but each sound has a thread: many pictures at once would fill the
    // memory.
    if (kind == Stream::Kind::Sound)
        av_dict_set(&options, "codec_whitelist", soundDecoders().c_str(), 0);
    AVFormatContext* opened = avformat_alloc_context();
    if (opened)
        opened->interrupt_callback.callback = Reading::mustEnd;
    avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, &options);
    av_dict_free(&options);
    DecoderPart<AVFormatContext> file(opened);
    if (!file)
        return nullptr;
    std::vector<AVDictionary*> ofStreams(file->nb_streams);
    for (size_t i = 0; i < ofStreams.size(); i++) {
        av_dict_set_int(&ofStreams[i], "max_pixels", mostPixelsIn(*file->streams[i]), 0);
        av_dict_set_int(&ofStreams[i], "max_samples", mostSamplesIn(*file->streams[i]), 0);
    }
    const int found = avformat_find_stream_info(file.get(), ofStreams.data());
    for (AVDictionary*& ofStream : ofStreams)
        av_dict_free(&ofStream);
    return found >= 0 ? std::move(file) : nullptr;
}

// Below 0: none. The cover of a sound file is no video.
int findStream(AVFormatContext& file, Stream::Kind kind)
{
    const AVMediaType type = kind == Stream::Kind::Video ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
    const int index = av_find_best_stream(&file, type, -1, -1, nullptr, 0);
    return index >= 0 && file.streams[index]->disposition & AV_DISPOSITION_ATTACHED_PIC ? -1 : index;
}

// One chunk may hold minutes, and converted they take many times as much.
DecoderPart<AVFrame> cutLongSound(AVFrame& frame)
{
    constexpr int most = 4096;
    DecoderPart<AVFrame> rest(frame.nb_samples > most ? av_frame_clone(&frame) : nullptr);
    if (!rest)
        return nullptr;
    const auto format = AVSampleFormat(frame.format);
    const bool isEachApart = av_sample_fmt_is_planar(format);
    const int channels = frame.ch_layout.nb_channels;
    const int bytes = most * av_get_bytes_per_sample(format) * (isEachApart ? 1 : channels);
    for (uint8_t*& samples : std::span(rest->extended_data, size_t(isEachApart ? channels : 1)))
        samples += bytes;
    rest->nb_samples -= most;
    frame.nb_samples = most;
    return rest;
}

// A large film is too much for one, and each holds a frame. What other decoders do would escape the limits of work.
int threadsFor(const AVStream& stream)
{
    constexpr AVCodecID ofLargeFilms[] = {AV_CODEC_ID_H264, AV_CODEC_ID_HEVC, AV_CODEC_ID_VP9, AV_CODEC_ID_AV1,
                                          AV_CODEC_ID_MPEG2VIDEO};
    if (!std::ranges::count(ofLargeFilms, stream.codecpar->codec_id))
        return 1;
    constexpr int64_t enoughForOne = 250'000;
    const int64_t pixels = std::max<int64_t>(int64_t{stream.codecpar->width} * stream.codecpar->height, 1);
    return int(std::clamp<int64_t>(std::min(pixels / enoughForOne, mostPixels / pixels), 1,
                                   std::max(std::thread::hardware_concurrency(), 1U)));
}

DecoderPart<AVCodecContext> openDecoder(const AVStream& stream)
{
    const AVCodec* const decoder = avcodec_find_decoder(stream.codecpar->codec_id);
    DecoderPart<AVCodecContext> codec(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    if (!codec || avcodec_parameters_to_context(codec.get(), stream.codecpar) < 0)
        return nullptr;
    codec->pkt_timebase = stream.time_base;
    codec->max_pixels = mostPixelsIn(stream);
    codec->max_samples = mostSamplesIn(stream);
    codec->thread_count = threadsFor(stream);
    return avcodec_open2(codec.get(), decoder, nullptr) >= 0 ? std::move(codec) : nullptr;
}

MediaTime beginningOf(const AVStream& stream)
{
    return stream.start_time == AV_NOPTS_VALUE ? 0us : timeOf(stream.start_time, stream.time_base);
}

int quarterTurnsOf(const AVStream& stream)
{
    const uint8_t* const matrix = av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr);
    const double degrees = matrix ? av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix)) : 0;
    return std::isfinite(degrees) ? (4 - int(std::lround(degrees / 90))) % 4 : 0;
}

}

void FreeDecoderPart::operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
void FreeDecoderPart::operator()(AVFormatContext* file) const { avformat_close_input(&file); }
void FreeDecoderPart::operator()(AVFrame* frame) const { av_frame_free(&frame); }
void FreeDecoderPart::operator()(AVPacket* packet) const { av_packet_free(&packet); }
void FreeDecoderPart::operator()(SwrContext* resampler) const { swr_free(&resampler); }
void FreeDecoderPart::operator()(SwsContext* scaler) const { sws_freeContext(scaler); }

std::optional<Stream> Stream::open(const std::string& nativePath, Kind kind)
{
    const Reading reading(longestLook);
    Stream stream(nativePath, kind);
    stream.packet_.reset(av_packet_alloc());
    if (!stream.packet_ || !stream.rewind())
        return std::nullopt;
    stream.measure();
    return stream.length_ > 0us ? std::optional(std::move(stream)) : std::nullopt;
}

// Opens the file again: no seek reaches the very first frame in all formats.
bool Stream::rewind()
{
    constexpr double usualRate = 25;
    DecoderPart<AVFormatContext> opened = openFile(path_, kind_);
    if (!opened && file_)
        return jumpTo(0us);  // deleted meanwhile, but still open here
    rest_.reset();
    reached_ = 0us;
    file_ = std::move(opened);
    index_ = file_ ? findStream(*file_, kind_) : -1;
    if (index_ < 0)
        return codec_.reset(), false;
    AVStream& stream = *file_->streams[index_];
    const int video = findStream(*file_, Kind::Video);
    // Matroska has an index of the video alone. By its sound, the library reads all that lies before a place.
    const bool isMatroska = std::string_view(file_->iformat->name).starts_with("matroska");
    guide_ = isMatroska && video >= 0 ? video : index_;
    origin_ = beginningOf(video < 0 ? stream : *file_->streams[video]);
    for (AVStream* const other : std::span(file_->streams, file_->nb_streams))
        other->discard = other == &stream ? AVDISCARD_DEFAULT : AVDISCARD_ALL;

    // The times of packed sound in a wave file come from a byte rate, which many writers get wrong.
    const bool isPackedWave = std::string_view(file_->iformat->name) == "wav"
        && !std::string_view(avcodec_get_name(stream.codecpar->codec_id)).starts_with("pcm_");
    timesHold_ = !isPackedWave && !(file_->iformat->flags & AVFMT_NOTIMESTAMPS);
    hasIndex_ = kind_ == Kind::Video && !(file_->iformat->flags & AVFMT_TS_DISCONT);
    if (kind_ == Kind::Video) {
        const AVRational rate = av_guess_frame_rate(file_.get(), &stream, nullptr);
        framesPerSecond_ = rate.num > 0 && rate.den > 0 ? std::clamp(av_q2d(rate), 0.01, 1000.0) : usualRate;
        const AVRational pixel = av_guess_sample_aspect_ratio(file_.get(), &stream, nullptr);
        pixelAspect_ = pixel.num > 0 && pixel.den > 0 ? std::clamp(av_q2d(pixel), 0.1, 10.0) : 1;
        quarterTurns_ = quarterTurnsOf(stream);
    }
    // Its frames are much memory, which it keeps for the next ones.
    if (codec_)
        avcodec_flush_buffers(codec_.get());
    else
        codec_ = openDecoder(stream);
    return bool(codec_);
}

// 0: they don't tell. In MPEG some have only the time at which they are decoded, which is another one there.
MediaTime Stream::endOfPackets(MediaTime told, const WorkLimit& limit)
{
    MediaTime end{};
    bool isTold = true;
    const AVRational unit = file_->streams[index_]->time_base;
    for (MediaTime runUp = 1s; end == 0us && jumpTo(std::max(told - runUp, MediaTime()), To::AnyFrame); runUp *= 4) {
        while (isTold && !limit.isOver() && av_read_frame(file_.get(), packet_.get()) >= 0) {
            const int64_t stamp = packet_->pts != AV_NOPTS_VALUE ? packet_->pts : packet_->dts;
            if (packet_->stream_index == index_ && stamp != AV_NOPTS_VALUE)
                end = std::max(end, timeOf(stamp, unit) - origin_ + lengthOfFrame());
            isTold = hasIndex_ || packet_->stream_index != index_ || packet_->pts != AV_NOPTS_VALUE;
            av_packet_unref(packet_.get());
        }
        if (!isTold)
            return 0us;
        if (runUp >= told)
            break;
    }
    return limit.isOver() ? std::max(end, told) : end;
}

// Headers tell of more than a file that is cut short holds, and MPEG has only an estimate: the end itself knows. Where
// it can't be reached soon, they are believed.
void Stream::measure()
{
    const WorkLimit limit(1s);
    const MediaTime told = file_->duration == AV_NOPTS_VALUE ? 0us : timeOf(file_->duration, microseconds);
    if (kind_ == Kind::Video)
        length_ = std::min(endOfPackets(told, limit), longest);
    for (Frame frame = length_ > 0us ? Frame() : seek(told, limit); frame; frame = next()) {
        length_ = std::min(frame.end, longest);
        if (limit.isOver())
            return void(length_ = std::max(length_, told));
    }
}

bool Stream::jumpTo(MediaTime time, To landing)
{
    if (!codec_ || !timesHold_)
        return false;
    const int64_t stamp = av_rescale_q((origin_ + time).count(), microseconds, file_->streams[guide_]->time_base);
    if (av_seek_frame(file_.get(), guide_, stamp,
                      AVSEEK_FLAG_BACKWARD | (landing == To::AnyFrame ? AVSEEK_FLAG_ANY : 0))
        < 0)
        return false;
    avcodec_flush_buffers(codec_.get());
    rest_.reset();
    // A picture that comes without its time is the film's last, which the decoder has held back.
    reached_ = kind_ == Kind::Video ? longest : time;
    return true;
}

void Stream::feedDecoder(const WorkLimit& limit)
{
    const Reading reading(longestStep, stop);
    while (!limit.isOver() && av_read_frame(file_.get(), packet_.get()) >= 0) {
        const bool taken = packet_->stream_index == index_ && packet_->size > 0
            && avcodec_send_packet(codec_.get(), packet_.get()) >= 0;
        av_packet_unref(packet_.get());
        if (taken)
            return;
    }
    // Brings out the frames that the decoder holds back.
    avcodec_send_packet(codec_.get(), nullptr);
}

// False: the stream is over.
bool Stream::decode(AVFrame& frame)
{
    constexpr int mostFailures = 10'000;
    constexpr std::clock_t longestOfAll = 10 * CLOCKS_PER_SEC;
    const WorkLimit limit(3s);
    // The decoder's own threads aren't counted there. The whole process is here, which may be at work on other films: so
    // this is what all processors do in ten seconds.
    const std::clock_t latest = std::clock() + longestOfAll * std::max(std::thread::hardware_concurrency(), 1U);
    for (int failures = 0, outcome; (outcome = avcodec_receive_frame(codec_.get(), &frame)) < 0;) {
        if (limit.isOver() || std::clock() > latest || IsMemoryShort()) {
            codec_.reset();  // else the next one would take as long
            return false;
        }
        if (outcome == AVERROR_EOF || ++failures > mostFailures || stop.stop_requested())
            return false;
        feedDecoder(limit);
    }
    return true;
}

Frame Stream::next()
{
    const bool goesOn{rest_};
    Frame frame{goesOn ? std::move(rest_) : DecoderPart<AVFrame>(av_frame_alloc())};
    if (!codec_ || !frame || Reading::isUnwanted() || (!goesOn && !decode(*frame.data)))
        return {};
    if (kind_ == Kind::Sound)
        rest_ = cutLongSound(*frame.data);
    const AVFrame& data = *frame.data;
    const bool hasTime = !goesOn && timesHold_ && data.best_effort_timestamp != AV_NOPTS_VALUE;
    frame.begin = hasTime ? timeOf(data.best_effort_timestamp, file_->streams[index_]->time_base) - origin_ : reached_;
    frame.end = reached_ = frame.begin
        + (kind_ == Kind::Video ? lengthOfFrame() : timeOf(data.nb_samples, {1, std::max(data.sample_rate, 1)}));
    return frame;
}

// A jump may land behind its target, and decoders need a run-up, unless the file tells where one may begin: it aims
// short, and shorter if that wasn't enough.
Frame Stream::approach(MediaTime time)
{
    const Reading reading(longestLook, stop);
    const MediaTime shortest = hasIndex_ ? 0s : kind_ == Kind::Video ? 2s : 1s;
    Frame frame;
    for (MediaTime runUp = shortest; runUp <= time && (!frame || frame.begin > time);
         runUp = std::max<MediaTime>(runUp * 4, 1s))
        frame = jumpTo(time - runUp) ? next() : Frame();
    if (!frame || frame.begin > time)
        frame = rewind() ? next() : Frame();
    return frame;
}

bool Stream::isJumpShorter(MediaTime time) const
{
    constexpr MediaTime farWithoutIndex = 3s;
    AVStream& stream = *file_->streams[index_];
    const int64_t stamp = av_rescale_q((origin_ + time).count(), microseconds, stream.time_base);
    const AVIndexEntry* const key = avformat_index_get_entry_from_timestamp(&stream, stamp, AVSEEK_FLAG_BACKWARD);
    if (key && timeOf(key->timestamp, stream.time_base) - origin_ > reached_)
        return true;
    // Some are made while the file is read, and tell nothing of what lies behind.
    const bool isIndexed = avformat_index_get_entry_from_timestamp(&stream, stamp, AVSEEK_FLAG_ANY);
    return !isIndexed && time > reached_ + farWithoutIndex;
}

Frame Stream::seek(MediaTime time, const WorkLimit& limit)
{
    const Reading reading(longestLook, stop);
    Frame frame = approach(time);
    while (frame && frame.end <= time && !limit.isOver()) {
        Frame following = next();
        if (!following)
            break;
        frame = std::move(following);
    }
    return frame;
}

}
