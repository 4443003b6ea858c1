// The media engine: plays sound, video and bitmaps for the runtime and its stages. Everything is called on the
// user-interface thread. An application checks in, opens media and sends them requests, each in a block.
//
// - A request whose block names a procedure is answered by exactly one call of it, when the request ends; a
//   refused one (isRefusal) by none. With `wait` that call comes before the request returns, and messages are
//   served meanwhile; without, it comes from the message loop. A request that names none calls nobody.
// - Handles that are stale are refused. Any media may be closed at any moment, also inside a notification.
// - Times are in the media's time format (times.h). Positions count from the begin point; the "real" ones, and
//   the begin and end points themselves, from the start of the source.
#pragma once

#include "common/stored.h"
#include "common/types.h"
#include "media/times.h"

#include <string>

using MPAPPHANDLE = uint32_t;
using MPMEDIA = uint32_t;

constexpr uint16_t mediaEngineVersion = 0x0900;

enum class MediaError : uint32_t {
    None = 0,
    NotFound = 275,
    OutOfRange = 282,
    NoWindow = 346,
    BadRequest = 10301,
    CannotOpen = 10400,
    BadWindow = 10402,
    BadPlace = 10403,
    NotOpen = 10404,
    NotSupported = 10405,
};

constexpr bool isRefusal(MediaError error)
{
    using enum MediaError;
    return error == BadRequest || error == CannotOpen || error == NotOpen || error == NotSupported;
}

// Step is a seek, as scripts hear of it.
enum class MediaCommand : uint16_t {
    Open = 1,
    Close,
    Cue,
    Seek,
    Play,
    Resume,
    Stop,
    Suspend,
    Pause,
    Show = 15,
    Hide,
    Step = 31
};
enum class RequestState : uint16_t {
    Unknown,
    Working,
    Waiting,
    Blocked,
    Superseded,
    Failure,
    Aborted,
    Successful,
    Unblocked
};
// A media is to be seen while it plays or is paused.
enum class MediaState : uint32_t { NotReady = 1, Stopped = 2, Paused = 16, Playing = 32, Seeking = 64 };
enum class SeekFrom : uint16_t { Start = 1, End, Forward, Back };

constexpr bool isVisible(MediaState state) { return state == MediaState::Paused || state == MediaState::Playing; }

// These numbers are stored in books.
enum class MediaType : uint16_t {
    Any,
    Animation,
    CDAudio,
    DigitalVideo,
    Overlay,
    Sequencer,
    Videodisc,
    Bitmap,
    WaveAudio,
    VCR,
    DAT,
    Scanner,
    PhotoCD,
    Other,
    Unknown = 17
};

using MPNOTIFYPROC = void (*)(MediaCommand command, RequestState state, MPMEDIA media, uint32_t value, void* data);

struct MPMEDIABLOCK {
    MPAPPHANDLE application = 0;
    MPMEDIA media = 0;
    MPNOTIFYPROC notify = nullptr;
    void* notifyData = nullptr;
    bool wait = true;
    MediaError status = MediaError::None;  // set by every call
};

struct MPOPENPARMS {
    enum class Source : uint16_t { Device, File, Memory };

    Source source = Source::File;
    std::string file;
    HBITMAP bitmap = 0;               // in memory; it is copied
    MediaType type = MediaType::Any;  // of a device. A file is opened as what it is.
    bool searchHardDisk = false, searchCd = false;
    uint16_t priority = 0;
};

// As it lies in the definition of a clip. One of version 0 was never set, and means the normal volume.
struct MPAUDIOPARMS {
    static constexpr uint16_t normal = 1000, full = 0xFFFF;

    Stored<uint16_t> version = mediaEngineVersion;
    uint8_t channels = 3;
    Stored<uint16_t> volume = normal;  // tenths of a percent
    Stored<uint16_t> on = 1;
};
static_assert(liesInPlace<MPAUDIOPARMS>(7));

// Of a media's window, whichever it has.
constexpr const char* mediaWindowClass = "VLMediaWindow";

struct MPVIDEOPARMS {
    // Styles of the media's window: a child of `window`, or a window of its own.
    static constexpr uint32_t inWindow = 0x48000000, ownWindow = 0x80C00000;
    // Alignments: centre, or one of top and bottom with one of left and right.
    static constexpr uint16_t top = 1, bottom = 2, center = 4, left = 8, right = 16;

    uint32_t flags = ownWindow;
    HWND window = 0;
    RECT rect = {};  // in the client pixels of `window`. What doesn't fit is cut off.
    uint16_t alignment = center;
    bool stretch = false;
    int magnification = 1;  // of a picture that isn't stretched
    bool backgroundPalette = false;
    std::string preEffect, postEffect;  // "wipe left slow"; the second may end in "color 255,0,0"
};

#pragma GCC visibility push(default)

int TesselInitialize();
// Serves the messages that wait, and with them what plays.
void TesselYield(MPAPPHANDLE application);
uint16_t mpGetVersion();
// Done with the first file, if it wasn't before. It takes a fifth of a second.
void loadMediaPlayer();

MPAPPHANDLE mpAppCheckin();
// Closes what is still open.
int mpAppCheckout(MPAPPHANDLE application);
// The selection before.
int mpSetVolumeMgr(int selection);
int mpGetVolumeMgr();
// The key that ends the waiting for a play. 0: none.
void mpSetBreakKey(MPAPPHANDLE application, uint16_t key);
uint16_t mpGetBreakKey(MPAPPHANDLE application);
// Folders, parted by ";".
int mpSetHDMediaPath(MPAPPHANDLE application, const char* paths);
int mpSetCDMediaPath(MPAPPHANDLE application, const char* paths);
// Looks along the lists that the parameters enable, then in the current folder. The full path; empty: not found.
std::string mpMediaFound(MPMEDIABLOCK* block, const MPOPENPARMS* source);

// "MediaType:WaveAudio"
MediaType mpObjectTypeFromObjectString(std::string_view name);
std::string mpObjectStringFromObjectType(MediaType type);
// "Bitmap,DigitalVideo,..."
std::string mpMediaTypesSupported(MPAPPHANDLE application);
// Empty for what is no state.
std::string mpFormatStatusString(MediaState state);

// Requests. They answer 1, or 0 with a status. With `hold` the media stays to be seen afterwards, paused.
int mpOpenMedia(MPMEDIABLOCK* block, const MPOPENPARMS* source);
int mpCloseMedia(MPMEDIABLOCK* block);
// Gets ready to play from the begin point.
int mpCueMedia(MPMEDIABLOCK* block);
int mpSeekMedia(MPMEDIABLOCK* block, SeekFrom origin, uint32_t time, bool hold);
// noMediaTime: from the begin point, to the end point.
int mpPlayMedia(MPMEDIABLOCK* block, uint32_t from, uint32_t to, bool hold);
int mpResumeMedia(MPMEDIABLOCK* block);
// Stops and goes back to the begin point.
int mpStopMedia(MPMEDIABLOCK* block);
// Stops where it is.
int mpSuspendMedia(MPMEDIABLOCK* block);
int mpPauseMedia(MPMEDIABLOCK* block);
int mpShowWithFX(MPMEDIABLOCK* block);
int mpHideWithFX(MPMEDIABLOCK* block);

// Questions and settings are done at once and notify nobody. A time or count that isn't known is noMediaTime.
MediaState mpMediaStatus(MPMEDIABLOCK* block);
MediaType mpMediaType(MPMEDIABLOCK* block);
SIZE mpMediaSize(MPMEDIABLOCK* block);
std::string mpMediaAlias(MPMEDIABLOCK* block);
HWND mpMediaWindow(MPMEDIABLOCK* block);
// No device here lays its picture over the screen's.
int mpCanOverlay(MPMEDIABLOCK* block);

TimeFormat mpMediaTimeformat(MPMEDIABLOCK* block);
int mpSetTimeFormat(MPMEDIABLOCK* block, TimeFormat format);
uint32_t mpMediaPosition(MPMEDIABLOCK* block);
uint32_t mpMediaLength(MPMEDIABLOCK* block);
uint32_t mpRealPosition(MPMEDIABLOCK* block);
uint32_t mpRealLength(MPMEDIABLOCK* block);
uint32_t mpGetBeginPoint(MPMEDIABLOCK* block);
uint32_t mpGetEndPoint(MPMEDIABLOCK* block);
int mpSetBeginPoint(MPMEDIABLOCK* block, uint32_t time);
// 0 and noMediaTime: the end of the source.
int mpSetEndPoint(MPMEDIABLOCK* block, uint32_t time);

// A file is one track, number 1. A bitmap has none.
uint32_t mpNumTracks(MPMEDIABLOCK* block);
uint32_t mpTrackStart(MPMEDIABLOCK* block, uint32_t track);
uint32_t mpTrackLength(MPMEDIABLOCK* block, uint32_t track);
uint32_t mpRealTrackLength(MPMEDIABLOCK* block, uint32_t track);

// 0 for media without sound, and without a picture.
int mpGetAudioParms(MPMEDIABLOCK* block, MPAUDIOPARMS* audio);
int mpSetAudioParms(MPMEDIABLOCK* block, const MPAUDIOPARMS* audio);
int mpGetVideoParms(MPMEDIABLOCK* block, MPVIDEOPARMS* video);
int mpSetVideoParms(MPMEDIABLOCK* block, const MPVIDEOPARMS* video);
// For a drawing without a window: what the media shows in its rectangle, also where that lies outside of the window.
// False: nothing.
bool copyMediaPicture(MPMEDIABLOCK* block, HDC to, const RECT& place);

#pragma GCC visibility pop
