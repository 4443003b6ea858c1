// The sound of a file as samples of one form, from any place on.

#include "platform/media/inner/stream.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

#include <numbers>

namespace platform {

void Sound::seek(MediaTime time, std::stop_token stop)
{
    stream_.stop = std::move(stop);
    ready_.clear();
    resampler_.reset();
    const Frame frame = stream_.seek(time);
    const int64_t early = convert(frame) ? samplesIn(time) - samplesIn(frame.begin) : 0;
    silence_ = std::max<int64_t>(-early, 0);
    while (std::ssize(ready_) < early && convert(stream_.next())) {}
    ready_.erase(ready_.begin(), ready_.begin() + std::clamp<int64_t>(early, 0, std::ssize(ready_)));
}

size_t Sound::read(std::span<Sample> samples)
{
    const int64_t silent = std::min(silence_, std::ssize(samples));
    silence_ -= silent;
    ready_.insert(ready_.begin(), size_t(silent), Sample());
    while (ready_.size() < samples.size() && convert(stream_.next())) {}
    const size_t count = std::min(ready_.size(), samples.size());
    std::copy_n(ready_.begin(), count, samples.begin());
    ready_.erase(ready_.begin(), ready_.begin() + ptrdiff_t(count));
    return count;
}

// Adds to what is ready. False: the sound has ended.
bool Sound::convert(const Frame& frame)
{
    // A few kilobytes that claim one sample to the second, or a billion, would fill the memory.
    constexpr int fewestSamplesPerSecond = 1000, mostSamplesPerSecond = 768'000;
    if (!frame || frame.data->sample_rate < fewestSamplesPerSecond || frame.data->sample_rate > mostSamplesPerSecond)
        return false;
    AVFrame& from = *frame.data;
    if (const int channels = from.ch_layout.nb_channels; from.ch_layout.order == AV_CHANNEL_ORDER_UNSPEC)
        av_channel_layout_default(&from.ch_layout, channels);

    // A second try for a stream that changes its form on the way.
    for (int tries = 0; tries < 2; ++tries, resampler_.reset()) {
        if (!resampler_)
            resampler_.reset(swr_alloc());
        const DecoderPart<AVFrame> to(av_frame_alloc());
        if (!resampler_ || !to)
            return false;
        // One channel is spread over both with less than its level, unless told otherwise.
        if (from.ch_layout.nb_channels == 1)
            av_opt_set_double(resampler_.get(), "rematrix_volume", std::numbers::sqrt2, 0);
        // Speech of a film with six channels comes from the middle one, and would be heard at a third of its level: all
        // are lowered until no sum of them could be too loud. Decimals bear one that is, and it is cut.
        if (constexpr double anySum = 100; from.ch_layout.nb_channels > 2) {
            av_opt_set_double(resampler_.get(), "rematrix_maxval", anySum, 0);
            av_opt_set_sample_fmt(resampler_.get(), "internal_sample_fmt", AV_SAMPLE_FMT_FLTP, 0);
        }
        to->format = AV_SAMPLE_FMT_S16;
        to->sample_rate = Sample::perSecond;
        av_channel_layout_default(&to->ch_layout, 2);
        if (swr_convert_frame(resampler_.get(), to.get(), &from) >= 0) {
            const auto* const samples = reinterpret_cast<const Sample*>(to->data[0]);
            ready_.insert(ready_.end(), samples, samples + to->nb_samples);
            return true;
        }
    }
    return false;
}

}
