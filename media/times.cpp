// The time formats, as a table of their fields.

#include "media/inner/times.h"

#include "platform/text.h"

#include <charconv>
#include <cmath>
#include <span>

using namespace platform;

namespace {

enum class Unit : uint8_t { Track, Hour, Minute, Second, Millisecond, CdFrame, VideoFrame };

struct Field {
    Unit unit{};
    int bits = 0;  // 0: there is no such field

    uint32_t largest() const { return uint32_t((uint64_t{1} << bits) - 1); }
};

struct FormatRow {
    std::string_view name;
    Field all[4];

    std::span<const Field> fields() const { return {all, std::ranges::find(all, 0, &Field::bits)}; }
};

using enum Unit;

// In the order of TimeFormat.
constexpr FormatRow formats[] = {
    {"", {}},
    {"milliseconds", {{Millisecond, 32}}},
    {"HMS", {{Hour, 8}, {Minute, 8}, {Second, 8}}},
    {"MSF", {{Minute, 8}, {Second, 8}, {CdFrame, 8}}},
    {"TMSF", {{Track, 8}, {Minute, 8}, {Second, 8}, {CdFrame, 8}}},
    {"Frames", {{VideoFrame, 32}}},
    {"HMSF", {{Hour, 8}, {Minute, 8}, {Second, 8}, {VideoFrame, 8}}},
    {"MS", {{Minute, 8}, {Second, 8}}},
    {"MSMS", {{Minute, 8}, {Second, 8}, {Millisecond, 16}}},
};
static_assert(std::size(formats) == size_t(TimeFormat::MSMS) + 1);

const FormatRow& rowOf(TimeFormat format) { return formats[size_t(format) < std::size(formats) ? size_t(format) : 0]; }

// A file has one track, so its number stands for no time.
double microsecondsIn(Unit unit, double framesPerSecond)
{
    constexpr double fixed[] = {0, 3600e6, 60e6, 1e6, 1e3, 1e6 / 75};
    return unit == VideoFrame ? 1e6 / framesPerSecond : fixed[size_t(unit)];
}

}

// Fields that are left out at the end are 0.
uint32_t mpParseTimeString(std::string_view text, TimeFormat format)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const char* at = text.data();
    const char* const end = at + (text.find_last_not_of(' ') + 1);
    uint32_t time = 0;
    int shift = 0;
    for (const Field& field : rowOf(format).fields()) {
        uint32_t number = 0;
        const auto [behind, error] = std::from_chars(at, end, number);
        if (error != std::errc() || number > field.largest())
            break;
        time |= number << shift;
        if (behind == end)
            return time;
        if (*behind != ':')
            break;
        at = behind + 1;
        shift += field.bits;
    }
    return noMediaTime;
}

std::string mpFormatTimeString(uint32_t time, TimeFormat format)
{
    if (time == noMediaTime)
        return "";
    const std::span fields = rowOf(format).fields();
    std::string text;
    uint64_t rest = time;
    for (const Field& field : fields) {
        const char* const form = fields.size() == 1 ? "%u" : field.unit == Millisecond ? "%03u" : "%02u";
        text += (text.empty() ? "" : ":") + Format(form, uint32_t(rest) & field.largest());
        rest >>= field.bits;
    }
    return text;
}

TimeFormat mpParseTimeFormatString(std::string_view name)
{
    const auto row = std::ranges::find_if(formats, [&](const FormatRow& r) { return AsciiCompare(r.name, name) == 0; });
    return row == std::end(formats) ? TimeFormat::None : TimeFormat(row - formats);
}

std::string mpFormatTimeFormatString(TimeFormat format) { return std::string(rowOf(format).name); }

namespace media {

bool TimeScale::isUsable() const
{
    const std::span fields = rowOf(format).fields();
    return !fields.empty() && (framesPerSecond > 0 || fields.back().unit != VideoFrame);
}

uint32_t TimeScale::numberOf(MediaTime time) const
{
    double rest = double((std::max(time, MediaTime()) + rounding).count());
    uint32_t number = 0;
    int shift = 0;
    for (const Field& field : rowOf(format).fields()) {
        const double unit = microsecondsIn(field.unit, framesPerSecond);
        const double count = field.unit == Track ? 1 : std::floor(rest / unit);
        if (count > field.largest())
            return noMediaTime;
        number |= uint32_t(count) << shift;
        shift += field.bits;
        rest = std::max(rest - count * unit, 0.0);
    }
    return number;
}

MediaTime TimeScale::timeOf(uint32_t number) const
{
    double time = 0;
    uint64_t rest = number;
    for (const Field& field : rowOf(format).fields()) {
        time += double(rest & field.largest()) * microsecondsIn(field.unit, framesPerSecond);
        rest >>= field.bits;
    }
    return MediaTime(std::llround(time));
}

}
