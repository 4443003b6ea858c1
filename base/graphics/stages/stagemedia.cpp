// The media that the views of a stage play in it.
//
// A stage has an entry for each view that shows it, beside its record, so none ever reaches a file.
// The engine serves messages while it works, and anything may happen then: an entry is found
// again after each request, and media are forgotten before they are closed.

#include "base/graphics/stages.h"

#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/stored.h"
#include "platform/module.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/language.h"
#include "util/units.h"

#include <map>

namespace base {

// Keeps track of what plays in each view of a stage and tells the media engine where and how to
// show it. enterView makes the entry that openMedia and openOverlay need, and leaveView closes its
// media and removes it. Changes of place, sizing or effects reach the engine through
// refreshInView, which works out all video settings anew from the record and the view's mapping.
// This flag makes closeMedia leave media without an overlay unsuspended, merely taking their place
// in the view away.
bool mediaOutlastStages = false;

namespace {

// In the language library.
constexpr uint32_t colourFormatText = 211, colourWordText = 212;

struct MediaWindow {
    StageMedia playing;
    ViewMapping mapping;
};

using Key = std::tuple<ObjFile, OH, CDBID>;
// The view comes last in the key, so the entries of one stage lie next to each other; viewsOf
// depends on that.
std::map<Key, MediaWindow> windows;

Key keyOf(OP stage, CDBID view) { return {fileOfRecord(stage), handleOfRecord(stage), view}; }

Result<MediaWindow*> windowOf(OP stage, CDBID view)
{
    const auto found = windows.find(keyOf(stage, view));
    if (found == windows.end())
        return Status::NoMediaInView;
    return &found->second;
}

// The callers loop over this copy, because closing media or leaving a view can change the map
// meanwhile.
std::vector<CDBID> viewsOf(OP stage)
{
    std::vector<CDBID> views;
    const auto end = windows.upper_bound(keyOf(stage, UINT16_MAX));
    for (auto window = windows.lower_bound(keyOf(stage, 0)); window != end; ++window)
        views.push_back(std::get<2>(window->first));
    return views;
}

HWND clientOf(CDBID view) { return findInstance(view) ? findInstance(view)->window : 0; }

void redraw(OP stage) { ObjRedrawByFlags(stage, REDRAW_OBJECT | DAMAGE_OVERLAPS); }

RECT rectInView(const StageRecord& stage, const ViewMapping& mapping)
{
    const RECT16 bounds = stage.bounds;
    const int pixel = mapping.magnification;
    POINT corners[] = {{bounds.left, bounds.top}, {bounds.right, bounds.bottom}};
    PageToClientPoly(corners, corners, 2, mapping.scrollX, mapping.scrollY, mapping.magnification);
    // The corners give the upper left of a pixel, so the last one is added in its magnified size.
    // At magnification 2, corners at 100 and 300 give 100 to 302, and a frame of 5 pixels, now 10,
    // leaves 110 to 292.
    RECT rect{corners[0].x, corners[0].y, corners[1].x + pixel, corners[1].y + pixel};
    const SIZE frame = frameWithin(stage, rect, pixel);
    InflateRect(&rect, -frame.cx, -frame.cy);
    return {rect.left, rect.top, std::max(rect.right, rect.left + 1), std::max(rect.bottom, rect.top + 1)};
}

bool isShownIn(OP stage, CDBID view)
{
    const CDBINSTANCE* const instance = findInstance(view);
    return instance && GraphicIsShown(stage) && (instance->view->authorMode || !scriptedOf(stage).hiddenFromReaders);
}

uint16_t alignmentOf(const StageRecord& stage)
{
    using V = MPVIDEOPARMS;
    constexpr uint16_t byAnchor[] = {V::center, V::top | V::left, V::top | V::right, V::bottom | V::left,
                                     V::bottom | V::right};
    // The table follows the order of StageAnchor. Values beyond it are centred.
    const auto anchor = size_t(stage.anchor.get());
    return stage.sizing == StageSizing::CenterMedia || anchor >= std::size(byAnchor) ? V::center : byAnchor[anchor];
}

// It ends in the stage's own colour unless it names another.
std::string closingEffect(const StageRecord& stage)
{
    const std::string effect(nameOf(stage.postEffect));
    const HMODULE texts = GetRuntimeLocalizedDLL();
    const std::string word = LoadString(texts, colourWordText);
    // The word is looked for at every position, without regard to case.
    for (size_t at = 0; at < effect.size(); at++)
        if (lstrcmpi(std::string_view(effect).substr(at, word.size()), word) == 0)
            return effect;
    const COLORREF fill = stage.fill();
    return effect.empty()
        ? effect
        : effect + Format(LoadString(texts, colourFormatText), GetRValue(fill), GetGValue(fill), GetBValue(fill));
}

// Media without a picture have nothing to change.
Status changeVideo(const StageMedia& playing, auto change)
{
    const SavedContext saved;
    MPMEDIABLOCK block = playing.block();
    MPVIDEOPARMS video;
    // The present settings are read first, so that whatever the change does not set stays as it
    // is.
    if (!block.media || !mpGetVideoParms(&block, &video))
        return Status::Ok;
    change(video);
    mpSetVideoParms(&block, &video);
    // Just these two errors are reported; any other outcome of setting the video counts as Ok.
    const bool isRefused = block.status == MediaError::BadWindow || block.status == MediaError::BadPlace;
    return isRefused ? Status::MediaCannotShow : Status::Ok;
}

Status refreshInView(OP object, CDBID view)
{
    const Result<MediaWindow*> found = windowOf(object, view);
    if (!found)
        return Status::Ok;
    // A copy, since the entry may be gone once the engine has served messages.
    const MediaWindow window = **found;
    const StageRecord& stage = stageOf(object);
    TRY(changeVideo(window.playing, [&](MPVIDEOPARMS& video) {
        video.flags = MPVIDEOPARMS::inWindow;
        video.window = clientOf(view);
        // In a hidden stage it goes on without a place to be seen.
        video.rect = isShownIn(object, view) ? rectInView(stage, window.mapping) : RECT();
        video.stretch = stage.sizing == StageSizing::StretchMedia;
        video.magnification = window.mapping.magnification;
        video.alignment = alignmentOf(stage);
        video.preEffect = nameOf(stage.preEffect);
        video.postEffect = closingEffect(stage);
    }));
    // An overlay starts once it has its window and place; one that already plays is left alone.
    if (MPMEDIABLOCK block = window.playing.block();
        window.playing.overlay && mpMediaStatus(&block) != MediaState::Playing) {
        const SavedContext saved;
        mpPlayMedia(&block, noMediaTime, noMediaTime, false);
    }
    return Status::Ok;
}

MPMEDIA makeOverlay(MPAPPHANDLE engine)
{
    const SavedContext saved;
    MPMEDIABLOCK block{engine};
    MPOPENPARMS device;
    device.source = MPOPENPARMS::Source::Device;
    device.type = MediaType::Overlay;
    return mpOpenMedia(&block, &device) ? block.media : 0;
}

Status show(OP stage, CDBID view, const StageMedia& playing)
{
    TRY_SET(MediaWindow* const window, windowOf(stage, view));
    // The entry is filled first, because both the redraw, which picks the overlay colour through
    // mediaInView, and refreshInView read it. The pointer must not be used after the engine has
    // been called.
    window->playing = playing;
    if (playing.overlay)
        redraw(stage);
    TRY(followMedia(stage, view));
    return refreshMedia(stage);
}

}

void enterView(OP stage, CDBID view)
{
    const ViewMapping mapping = mappingOf(view);
    // For a view already entered this replaces the mapping and leaves its media alone.
    if (findInstance(view))
        windows[keyOf(stage, view)].mapping = mapping;
}

void leaveView(OP stage, CDBID view)
{
    closeMedia(stage, view);
    windows.erase(keyOf(stage, view));
}

void leaveAllViews(OP stage)
{
    for (const CDBID view : viewsOf(stage))
        leaveView(stage, view);
}

Status changeMapping(OP stage, CDBID view, const ViewMapping& mapping)
{
    const Result<MediaWindow*> window = windowOf(stage, view);
    if (!window)
        return Status::Ok;
    // exchange stores the new mapping and hands back the old one, so this is the place that the
    // media are about to leave.
    const RECT before = rectInView(stageOf(stage), std::exchange((*window)->mapping, mapping));
    if ((*window)->playing.block().media && clientOf(view))
        InvalidateRect(clientOf(view), &before, false);
    return refreshInView(stage, view);
}

Result<StageMedia> mediaInView(OP stage, CDBID view)
{
    TRY_SET(const MediaWindow* const window, windowOf(stage, view));
    return window->playing;
}

Result<RECT> mediaBounds(OP stage, CDBID view)
{
    TRY_SET(const MediaWindow* const window, windowOf(stage, view));
    return rectInView(stageOf(stage), window->mapping);
}

Status openMedia(OP stage, const StageMediaRequest& request, MPMEDIA media)
{
    // Fails if the view was never entered. What played before is closed even if the overlay then
    // cannot be made.
    TRY(closeMedia(stage, request.instance));
    StageMedia playing{request.engine, media};
    if (MPMEDIABLOCK block = playing.block();
        media && mpCanOverlay(&block) && !(playing.overlay = makeOverlay(request.engine)))
        return Status::MediaFailed;
    return show(stage, request.instance, playing);
}

Result<bool> openOverlay(OP stage, const StageMediaRequest& request)
{
    TRY(closeMedia(stage, request.instance));
    const MPMEDIA overlay = makeOverlay(request.engine);
    if (overlay)
        TRY(show(stage, request.instance, {request.engine, 0, overlay}));
    // An engine without an overlay device gives false, not an error.
    return overlay != 0;
}

Status closeMedia(OP stage, CDBID view)
{
    TRY_SET(MediaWindow* const window, windowOf(stage, view));
    // The entry is emptied before any request to the engine, so that messages served meanwhile
    // find nothing to close a second time.
    const StageMedia playing = std::exchange(window->playing, {});
    MPMEDIABLOCK block = playing.block();
    if (!block.media)
        return Status::Ok;
    if (mediaOutlastStages && !playing.overlay)
        return changeVideo(playing, [](MPVIDEOPARMS& video) { video.rect = RECT(); });
    {
        const SavedContext saved;
        mpSuspendMedia(&block);
        // An overlay was opened here and is closed here; other media are just suspended and stay
        // open for whoever opened them.
        if (playing.overlay)
            mpCloseMedia(&block);
    }
    if (playing.overlay) {
        // The entry no longer names an overlay, so the inside gets its usual colour back.
        redraw(stage);
        return Status::Ok;
    }
    // The media must not keep the window of a view that may be about to go.
    return changeVideo(playing, [](MPVIDEOPARMS& video) {
        video.flags = MPVIDEOPARMS::ownWindow;
        video.window = 0;
    });
}

void closeMediaEverywhere(OP stage, MPMEDIA media)
{
    for (const CDBID view : viewsOf(stage))
        if (const Result<StageMedia> playing = mediaInView(stage, view); playing && playing->media == media)
            closeMedia(stage, view);
}

void copyPicture(OP stage, HDC to, const RECT& pixels)
{
    // The first view whose media yield a picture ends the search.
    for (const CDBID view : viewsOf(stage)) {
        const Result<StageMedia> playing = mediaInView(stage, view);
        if (MPMEDIABLOCK block = playing ? playing->block() : MPMEDIABLOCK(); copyMediaPicture(&block, to, pixels))
            return;
    }
}

Status refreshMedia(OP stage)
{
    // The first failure ends the loop, and the views after it are not refreshed.
    for (const CDBID view : viewsOf(stage))
        TRY(refreshInView(stage, view));
    return Status::Ok;
}

}
