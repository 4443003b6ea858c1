// The runtime as an application of the media engine, and its table of open clips.

#include "runtime/books/inner/clips.h"

#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/store/objectvalues.h"
#include "media/attention.h"
#include "runtime/books/clipproperties.h"
#include "runtime/books/clips.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/config.h"

namespace runtime {
namespace {

MPAPPHANDLE application = 0;

}

std::vector<OpenClip> openClips;

OpenClip* findOpenClip(const RESREF& clip)
{
    // A book that was saved over one that scripts or the history know has two numbers.
    const BookEntry* const book = bookEntryOf(bookOfResource(clip));
    const auto row = std::ranges::find_if(openClips, [&](const OpenClip& open) {
        return open.clip.type == clip.type && open.clip.id == clip.id && bookEntryOf(bookOfResource(open.clip)) == book;
    });
    return row == openClips.end() ? nullptr : &*row;
}

OpenClip* findOpenClip(MPMEDIA media)
{
    const auto row = std::ranges::find(openClips, media, &OpenClip::media);
    return row == openClips.end() ? nullptr : &*row;
}

Result<MPMEDIA> readyMediaOf(const RESREF& clip)
{
    const OpenClip* const row = findOpenClip(clip);
    if (!row)
        return Status::MediaNeedsOpen;
    if (row->isClosing)
        return Status::MediaBusy;
    return row->media;
}

MPMEDIABLOCK blockOf(MPMEDIA media) { return {application, media}; }

MediaState stateOf(MPMEDIA media)
{
    MPMEDIABLOCK block = blockOf(media);
    return mpMediaStatus(&block);
}

// A script that goes on after errors may compare sysError. Nobody does where the error ends it.
Status raiseClipError(ErrorCode code, const std::string& file)
{
    const bool isFirst = !environment.severity;
    raiseError(SeverityNumber, code);
    if (isFirst && environment.suspend && !file.empty()) {
        const std::string message(textOf(&environment, environment.text));
        VALUEcopy(&environment, &environment.text, globalFrame, textValue(message + " (" + file + ")"));
    }
    return Status::Failed;
}

// Texts are found 3000 below these numbers, among those of multimedia.
Status raiseEngineError(MediaError error, const std::string& file)
{
    constexpr uint32_t firstOfEngine = 10000, aboveOfDevices = 14000, aboveOfEngine = 3000;
    const auto number = uint32_t(error);
    return raiseClipError(ErrorCode(uint16_t(number + (number < firstOfEngine ? aboveOfDevices : aboveOfEngine))),
                          file);
}

VALUE valueOfClip(const RESREF& clip)
{
    VALUE value;
    return VALUEnewRESOURCE(&environment, &value, bookOfResource(clip), clip.type, ResourceBy::Record, toArg(&clip))
        ? value
        : emptyValue;
}

bool MediaStartup()
{
    MediaShutdown();
    application = mpAppCheckin();
    mpSetAttention(
        application,
        {.isBusy = [] { return waitsForDialog(currentViewer()); }, .wantsToEnd = [] { return state.exitRequested; }});
    mpSetVolumeMgr(GetVlkIniProfileInt(productSection, "SoundMgr", 1));
    return application != 0;
}

void closeClips()
{
    // One that is closing already goes by itself.
    for (auto row = openClips.begin();
         (row = std::ranges::find(openClips, false, &OpenClip::isClosing)) != openClips.end();)
        closeClip(blockOf(row->media));
    dropFetchedSources();
}

bool MediaShutdown()
{
    if (!application)
        return false;
    closeClips();
    // The notifications that still come find no application.
    return mpAppCheckout(std::exchange(application, 0));
}

uint32_t mediaEngineHandle() { return application; }

bool isClipOpen(const RESREF& clip) { return findOpenClip(clip); }

bool clipOfEngineHandle(ARG handle, RESREF* clip)
{
    const OpenClip* const row = findOpenClip(MPMEDIA(handle));
    if (row)
        *clip = row->clip;
    return row;
}

void yieldToMedia() { TesselYield(application); }

}
