// The properties of clips, and those of the system that are about media. Some are stored in the book, some
// only the engine knows: for those a closed clip is opened for a moment.

#include "runtime/books/clipproperties.h"

#include "base/store/keywords.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/text.h"
#include "runtime/books/inner/clips.h"
#include "runtime/shared/environment.h"

#include <charconv>
#include <cstring>
#include <ranges>

namespace runtime {
namespace {

using P = Property;

// The loudest percentage is multiplied by 10 for the engine, which gives 10000 and still fits the
// 16 bits of a volume.
constexpr uint16_t highestPriority = 1000, loudestPercent = 1000;

Result<VALUE> text(std::string_view characters)
{
    VALUE value;
    return newString(&environment, &value, characters) ? Result(value) : Status::Failed;
}

// The engine answers an empty text for what it has no name for.
Result<VALUE> textOr(const std::string& characters, Status otherwise)
{
    return characters.empty() ? otherwise : text(characters);
}

VALUE number(uint32_t small) { return makeValue(KindInteger, small); }

Result<VALUE> TimeValueToText(uint32_t time, TimeFormat format)
{
    return textOr(mpFormatTimeString(time, format), Status::BadMediaTime);
}

// Runs the work with a block for the clip, which must be open.
template<class Work> auto whenOpen(const RESREF& clip, Work work) -> decltype(work(std::declval<MPMEDIABLOCK&>()))
{
    // If the clip isn't ready, the status of that is the result. The work must therefore return a
    // type that can be made from a Status.
    TRY_SET(const MPMEDIA media, readyMediaOf(clip));
    MPMEDIABLOCK block = blockOf(media);
    return work(block);
}

// The same; a closed clip is open meanwhile. No script runs in between.
template<class Work> auto opened(const RESREF& clip, Work work) -> decltype(whenOpen(clip, work))
{
    // A clip that was open already stays open afterwards.
    if (findOpenClip(clip))
        return whenOpen(clip, work);
    TRY_SET(const MPMEDIA media, openClip(clip, EngineErrors::Raised));
    // Closes the clip on every way out, also when the work fails, and only after its result has
    // been made.
    const AtExit close([&] { closeClip(blockOf(media)); });
    return whenOpen(clip, work);
}

// The engine's function is a template argument, so that each use is a plain function that fits
// into the table of questions.
template<uint32_t (*question)(MPMEDIABLOCK*)> Result<VALUE> timeOf(MPMEDIABLOCK& block)
{
    return TimeValueToText(question(&block), mpMediaTimeformat(&block));
}

// A length lies in no track.
template<uint32_t (*question)(MPMEDIABLOCK*)> Result<VALUE> lengthOf(MPMEDIABLOCK& block)
{
    if (mpMediaTimeformat(&block) != TimeFormat::TMSF)
        return timeOf<question>(block);
    // The length is asked for in MSF and then moved up by one byte, which leaves the lowest byte,
    // the track, at 0: 0x001403 becomes 0x00140300, 3 minutes and 20 seconds in no track.
    mpSetTimeFormat(&block, TimeFormat::MSF);
    const uint32_t length = question(&block);
    // The clip may be one that scripts have open, so its own format is put back before anything
    // else is done.
    mpSetTimeFormat(&block, TimeFormat::TMSF);
    // noMediaTime is not shifted, or it could no longer be recognized as the missing time.
    return TimeValueToText(length == noMediaTime ? length : length << 8, TimeFormat::TMSF);
}

template<uint32_t (*question)(MPMEDIABLOCK*)> Result<VALUE> trackCountOf(MPMEDIABLOCK& block)
{
    const uint32_t count = question(&block);
    // The engine's sign for no answer must not reach scripts as a number.
    return count == noMediaTime ? Result<VALUE>(Status::NoMediaTracks) : number(count);
}

// Lists start and length by turns, with commas between: two tracks give start 1, length 1, start
// 2, length 2. Tracks count from 1, and a count of 0 gives an empty text.
template<auto countTracks, auto startOfTrack, auto lengthOfTrack> Result<VALUE> tracksOf(MPMEDIABLOCK& block)
{
    const uint32_t count = countTracks(&block);
    if (count == noMediaTime)
        return Status::NoMediaTracks;
    std::string list;
    for (uint32_t track = 1; track <= count; ++track)
        for (const uint32_t time : {startOfTrack(&block, track), lengthOfTrack(&block, track)}) {
            // One missing time gives up the whole list, since a gap would shift the pairs after
            // it.
            if (time == noMediaTime)
                return Status::NoMediaTracks;
            list += (list.empty() ? "" : ",") + mpFormatTimeString(time, mpMediaTimeformat(&block));
        }
    return text(list);
}

template<HWND (*question)(MPMEDIABLOCK*)> Result<VALUE> windowOf(MPMEDIABLOCK& block)
{
    const HWND window = question(&block);
    // A clip without a window is raised as an error of the engine, not merely returned as a
    // status.
    return window ? Result(number(window)) : raiseEngineError(MediaError::NoWindow);
}

Result<VALUE> sizeOf(MPMEDIABLOCK& block)
{
    const SIZE size = mpMediaSize(&block);
    // The size alone doesn't tell whether there was one; the status that the call leaves in the
    // block does.
    if (block.status != MediaError::None)
        return Status::MediaNotVisual;
    VALUE value;
    return VALUEnewPOINT(&environment, &value, size.cx, size.cy) ? Result(value) : Status::Failed;
}

Result<VALUE> aliasOf(MPMEDIABLOCK& block) { return textOr(mpMediaAlias(&block), Status::NoMediaAlias); }

Result<VALUE> backgroundPaletteOf(MPMEDIABLOCK& block)
{
    MPVIDEOPARMS video;
    return mpGetVideoParms(&block, &video) ? Result(logicalValue(video.backgroundPalette)) : Status::MediaNotVisual;
}

// Serves both directions: volumeOf looks for the number, audioOfVolume for the name. The last
// member matters only when a volume is set.
constexpr struct {
    std::string_view name;
    uint16_t volume;
    bool on;
} namedVolumes[] = {{"Normal", MPAUDIOPARMS::normal, true}, {"Mute", 0, false}, {"Full", MPAUDIOPARMS::full, false}};

Result<VALUE> volumeOf(MPMEDIABLOCK& block)
{
    MPAUDIOPARMS audio;
    if (!mpGetAudioParms(&block, &audio))
        return Status::MediaNotAudible;
    // Names go before numbers, so a volume of 0 reads "Mute" and not "0".
    for (const auto& named : namedVolumes)
        if (named.volume == audio.volume)
            return text(named.name);
    // The engine counts in tenths of a percent: 750 becomes "75", and 759 does too, as the rest is
    // dropped.
    return text(std::to_string(audio.volume / 10));
}

// What only the engine knows.
constexpr struct {
    Property property;
    // Whether a closed clip is opened to get the answer. Where it is false, the question goes to
    // whenOpen and fails for a closed clip.
    bool opens;
    Result<VALUE> (*read)(MPMEDIABLOCK&);
} questions[] = {
    {P::MmPosition, false, timeOf<mpMediaPosition>},
    {P::MmSourcePosition, false, timeOf<mpRealPosition>},
    {P::MmDeviceAlias, false, aliasOf},
    {P::MmClipHandle, false, windowOf<mpMediaWindow>},
    {P::MmClipHandle32, false, windowOf<mpMediaWindow>},
    {P::MmDeviceHandle, false, windowOf<mpMediaWindow>},
    {P::MmDeviceHandle32, false, windowOf<mpMediaWindow>},
    {P::MmLength, true, lengthOf<mpMediaLength>},
    {P::MmSourceLength, true, lengthOf<mpRealLength>},
    {P::MmVisualSize, true, sizeOf},
    {P::MmVolume, true, volumeOf},
    {P::MmBackgroundPalette, true, backgroundPaletteOf},
    {P::MmTrackCount, true, trackCountOf<mpNumTracks>},
    {P::MmSourceTrackCount, true, trackCountOf<mpNumTracks>},
    {P::MmTrackInfo, true, tracksOf<mpNumTracks, mpTrackStart, mpTrackLength>},
    {P::MmSourceTrackInfo, true, tracksOf<mpNumTracks, mpTrackStart, mpRealTrackLength>},
};

Result<VALUE> nameOfFormat(TimeFormat format)
{
    return textOr(mpFormatTimeFormatString(format), Status::BadTimeFormat);
}

Result<VALUE> timeFormatOf(MPMEDIABLOCK& block) { return nameOfFormat(mpMediaTimeformat(&block)); }

// Nothing: the property is not one of those that an open clip answers otherwise than a closed one.
std::optional<Result<VALUE>> getOfOpen(MPMEDIABLOCK block, Property property)
{
    // What is answered here depends on the engine's present state, which may differ from what the
    // book stores. The block is a copy, so the caller's is untouched.
    switch (property) {
    case P::MmStatus:
        return textOr(mpFormatStatusString(mpMediaStatus(&block)), Status::BadMediaState);
    case P::MmVisible:
        return logicalValue(isVisible(mpMediaStatus(&block)));
    case P::MmPlayable:
        return logicalValue(mpMediaStatus(&block) != MediaState::NotReady);
    case P::MmBeginPoint:
        return timeOf<mpGetBeginPoint>(block);
    case P::MmEndPoint:
        return timeOf<mpGetEndPoint>(block);
    case P::MmTimeFormat:
        return timeFormatOf(block);
    default:
        return std::nullopt;
    }
}

// Finds out by trying: the clip is opened without raising errors and closed at once. It is called
// for closed clips only, as getOfOpen answers for open ones; otherwise it would close a clip that
// is in use.
bool isPlayable(const RESREF& clip)
{
    const Result<MPMEDIA> media = openClip(clip, EngineErrors::Quiet);
    if (media)
        closeClip(blockOf(*media));
    return bool(media);
}

Result<VALUE> getStored(const RESREF& clip, Property property)
{
    TRY_SET(const ClipDefinition definition, ClipDefinition::load(clip));
    const CLIPDEF& stored = definition.stored;
    switch (property) {
    case P::MmBeginPoint:
        return TimeValueToText(stored.beginPoint, definition.timeFormat());
    case P::MmEndPoint:
        return TimeValueToText(stored.endPoint, definition.timeFormat());
    case P::MmTimeFormat:
        // With no format stored, the engine is asked, and the clip is opened for that if need be.
        // The points above take milliseconds in the same case, from timeFormat().
        return stored.timeFormat == 0 ? opened(clip, timeFormatOf) : nameOfFormat(definition.timeFormat());
    case P::MmMediaType:
        return text(mediaTypeName(MediaType(stored.mediaType.get())));
    case P::MmSearchHD:
        return logicalValue(stored.searchesHardDisk);
    case P::MmSearchCD:
        return logicalValue(stored.searchesCd);
    case P::MmPriority:
        return number(stored.priority);
    default:
        return Status::NotSupported;
    }
}

Result<VALUE> get(const RESREF& clip, Property property)
{
    // The table comes first, for open and closed clips alike, so none of its properties gets to
    // the steps below.
    for (const auto& question : questions)
        if (question.property == property)
            return question.opens ? opened(clip, question.read) : whenOpen(clip, question.read);
    const OpenClip* const row = findOpenClip(clip);
    // A clip that is being closed answers MediaBusy, but only for properties that depend on the
    // engine's state. Others, such as MmIsOpen and MmSource, are still answered below.
    if (const auto answer = row ? getOfOpen(blockOf(row->media), property) : std::nullopt)
        return row->isClosing ? Status::MediaBusy : *answer;
    switch (property) {
    case P::MmIsOpen:
        return logicalValue(row);
    // Status, visibility and playability get this far only if the clip is closed, because
    // getOfOpen has answered them for an open one.
    case P::MmStatus:
        return text("closed");
    case P::MmVisible:
        return logicalValue(false);
    case P::MmPlayable:
        return logicalValue(isPlayable(clip));
    case P::MmSource: {
        TRY_SET(const std::string source, sourceOfClip(clip));
        return text(source);
    }
    default:
        return getStored(clip, property);
    }
}

// Both points are kept in one format: that of the open clip, if it is.
Status setRangePoint(ClipDefinition& definition, Property which, const std::string& time)
{
    CLIPDEF& stored = definition.stored;
    // A bitmap has no times, so no point can be set in it.
    if (MediaType(stored.mediaType.get()) == MediaType::Bitmap)
        return Status::BadMediaTime;
    const bool isBegin = which == P::MmBeginPoint;
    // Writes the point even if the text is no time. That does no harm to the book, because the
    // status makes set() return before it stores the definition.
    const auto keep = [&](TimeFormat format) {
        const uint32_t point = mpParseTimeString(time, format);
        (isBegin ? stored.beginPoint : stored.endPoint) = point;
        return point == noMediaTime ? Status::BadMediaTime : Status::Ok;
    };
    // A closed clip is not opened for this: the text is read in the stored format, or as
    // milliseconds if there is none.
    if (!findOpenClip(definition.clip))
        return keep(definition.timeFormat());
    return whenOpen(definition.clip, [&](MPMEDIABLOCK& block) {
        // Must come before keep(), which gets its format from the definition and would otherwise
        // read the text in the old one.
        stored.timeFormat = uint16_t(mpMediaTimeformat(&block));
        TRY(keep(definition.timeFormat()));
        // The engine answers 0 if it doesn't take the point, and then nothing is stored in the
        // book.
        const int taken = isBegin ? mpSetBeginPoint(&block, stored.beginPoint) : mpSetEndPoint(&block, stored.endPoint);
        return taken ? Status::Ok : Status::BadMediaTime;
    });
}

Status setTimeFormat(CLIPDEF& stored, MPMEDIABLOCK& block, const std::string& name)
{
    const TimeFormat format = mpParseTimeFormatString(name);
    if (format == TimeFormat::None)
        return Status::BadTimeFormat;
    // The engine is asked before the definition changes, as a known format may still not suit this
    // clip.
    if (!mpSetTimeFormat(&block, format))
        return Status::TimeFormatNotSupported;
    stored.timeFormat = uint16_t(format);
    // The stored points are numbers in the old format. They are read back from the engine, which
    // now gives them in the new one.
    stored.beginPoint = mpGetBeginPoint(&block);
    stored.endPoint = mpGetEndPoint(&block);
    return Status::Ok;
}

std::optional<MPAUDIOPARMS> audioOfVolume(const std::string& volume)
{
    for (const auto& named : namedVolumes)
        if (AsciiCompare(volume, named.name) == 0)
            return MPAUDIOPARMS{.volume = named.volume, .on = uint16_t(named.on)};
    // Stays 0 for an empty text, which the test below lets pass: an empty volume counts as 0.
    uint16_t percent = 0;
    const auto [end, error] = std::from_chars(volume.data(), volume.data() + volume.size(), percent);
    // The whole text has to be a number up to 1000. "75" gives a volume of 750, while "75x" stops
    // before its end, "1001" is too high and "70000" doesn't fit the type. Reading at the end
    // pointer relies on the zero that closes a std::string.
    if (!volume.empty() && (error != std::errc() || *end || percent > loudestPercent))
        return std::nullopt;
    return MPAUDIOPARMS{.volume = uint16_t(percent * 10)};
}

Status setVolume(CLIPDEF& stored, MPMEDIABLOCK& block, const std::string& volume)
{
    // Only tests whether the clip has sound; the values read are not used.
    if (MPAUDIOPARMS before; !mpGetAudioParms(&block, &before))
        return Status::MediaNotAudible;
    const std::optional<MPAUDIOPARMS> audio = audioOfVolume(volume);
    if (!audio)
        return Status::MediaOutOfRange;
    mpSetAudioParms(&block, &*audio);
    // Copied byte by byte, so the stored field and MPAUDIOPARMS have to keep the same layout.
    std::memcpy(stored.audio, &*audio, sizeof stored.audio);
    return Status::Ok;
}

Status setBackgroundPalette(CLIPDEF& stored, MPMEDIABLOCK& block, bool isOn)
{
    MPVIDEOPARMS video;
    // Also fills the other video parameters, which go back unchanged when they are set below.
    if (!mpGetVideoParms(&block, &video))
        return Status::MediaNotVisual;
    stored.backgroundPalette = video.backgroundPalette = isOn;
    mpSetVideoParms(&block, &video);
    return Status::Ok;
}

Status change(ClipDefinition& definition, Property property, VALUE value)
{
    CLIPDEF& stored = definition.stored;
    // A function and not a text, so that the value is read as a text only for the properties that
    // need one.
    const auto words = [&] { return std::string(textOf(&environment, value)); };
    // Only the lowest bit of the value counts as the flag.
    const bool isOn = value.word & 1;
    switch (property) {
    case P::MmBeginPoint:
    case P::MmEndPoint:
        return setRangePoint(definition, property, words());
    case P::MmTimeFormat:
        // Format, volume and palette need the engine's consent, so a closed clip is opened for
        // them. What is set in the engine ends with the closing, and what is written to the
        // definition remains.
        return opened(definition.clip, [&](MPMEDIABLOCK& block) { return setTimeFormat(stored, block, words()); });
    case P::MmVolume:
        return opened(definition.clip, [&](MPMEDIABLOCK& block) { return setVolume(stored, block, words()); });
    case P::MmBackgroundPalette:
        return opened(definition.clip, [&](MPMEDIABLOCK& block) { return setBackgroundPalette(stored, block, isOn); });
    case P::MmSearchHD:
        return stored.searchesHardDisk = isOn, Status::Ok;
    case P::MmSearchCD:
        return stored.searchesCd = isOn, Status::Ok;
    case P::MmPriority:
        stored.priority = uint16_t(value.word);
        // The value is in the definition already, but a status other than Ok keeps set() from
        // storing it.
        return stored.priority > highestPriority ? Status::MediaOutOfRange : Status::Ok;
    default:
        return Status::NotSupported;
    }
}

Result<void> set(const RESREF& clip, Property property, VALUE value)
{
    // The source takes a way of its own, which doesn't use the definition loaded below.
    if (property == P::MmSource)
        return ClipSetSource(clip, std::string(textOf(&environment, value)));
    TRY_SET(ClipDefinition definition, ClipDefinition::load(clip));
    // Works on a loaded copy. If it fails, the copy is dropped and the book keeps what it had.
    TRY(change(definition, property, value));
    return definition.store();
}

Result<VALUE> OpenMediaList()
{
    VALUE list;
    if (!VALUEnewSTACK(&environment, &list, 0))
        return Status::Failed;
    // Goes through the open clips from last to first. If one of them can't be made a value or
    // pushed, the whole list fails rather than lacking a clip.
    for (const OpenClip& open : openClips | std::views::reverse) {
        const VALUE clip = valueOfClip(open.clip);
        if (clip == emptyValue || !STACKpushOne(&environment, list, clip))
            return Status::Failed;
    }
    return list;
}

}

// The clip must not be null, here and in setClipProperty.
Result<VALUE> getClipProperty(const RESREF* clip, Property property) { return get(*clip, property); }

Result<void> setClipProperty(const RESREF* clip, Property property, VALUE value) { return set(*clip, property, value); }

Result<VALUE> getMediaProperty(SystemProperty property)
{
    switch (property) {
    case SystemProperty::SysMMEngineVersion:
        // The high byte is the main version and the low one has two digits: 0x0405 gives "4.05".
        return text(Format("%d.%02d", HIBYTE(mpGetVersion()), LOBYTE(mpGetVersion())));
    case SystemProperty::SysMediaBreakKey:
        return number(mpGetBreakKey(mediaEngineHandle()));
    case SystemProperty::SysOpenMedia:
        return OpenMediaList();
    case SystemProperty::SysSupportedMedia:
        return text(mpMediaTypesSupported(mediaEngineHandle()));
    case SystemProperty::SysSoundManager:
        return number(uint16_t(mpGetVolumeMgr()));
    default:
        return Status::NotSupported;
    }
}

Result<void> setMediaProperty(SystemProperty property, VALUE value)
{
    // The break key is the only one of these properties that can be set; getMediaProperty reads
    // the others.
    if (property != SystemProperty::SysMediaBreakKey)
        return Status::NotSupported;
    mpSetBreakKey(mediaEngineHandle(), uint16_t(value.word));
    return {};
}

}
