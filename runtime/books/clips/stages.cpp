// Clips and the stages that they show in. A stage may be deleted while a clip remembers it.

#include "runtime/books/inner/clips.h"

#include "base/model/stage.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

StageMediaRequest of(CDBID viewer) { return {viewer, blockOf(0).application}; }
StageMediaRequest ofCurrentViewer() { return of(environment.instance); }

// Needs a row for the media. The stage is held by a reference of its own, because setting the
// property may run code that changes the table.
Status showInStage(MPMEDIA media)
{
    const StageMediaRequest request = ofCurrentViewer();
    const Reference stage = findOpenClip(media)->stage;
    const Status status = setProperty(request.instance, *stage, Property::StageMedia, media, &request).status();
    // Looked up anew, as the old row may have moved or gone. A stage that refused the clip is
    // forgotten, so the next attach doesn't try it again.
    if (OpenClip* const row = findOpenClip(media); row && status != Status::Ok)
        row->stage = {};
    return status;
}

Status askForOwnWindow(MPMEDIA media)
{
    MPMEDIABLOCK block = blockOf(media);
    MPVIDEOPARMS video;
    const bool hasWindow = mpGetVideoParms(&block, &video) && video.flags == MPVIDEOPARMS::ownWindow;
    // mayHoldUp is asked only for video in a window of its own; sound and video elsewhere pass at
    // once.
    return !hasWindow || mayHoldUp() ? Status::Ok : Status::Failed;
}

}

bool isOtherThanPage(VALUE stage)
{
    // No value, an empty one and the current page all mean that no stage was named.
    return stage != emptyValue && stage != noValue && storeReference(stage) != environment.currentPage;
}

bool isVisual(MPMEDIA media)
{
    MPMEDIABLOCK block = blockOf(media);
    MPVIDEOPARMS video;
    return mpGetVideoParms(&block, &video) || mpCanOverlay(&block);
}

Status ClipAttachStage(MPMEDIA media, VALUE stage)
{
    const VALUE present = *findOpenClip(media)->stage;
    // Without a named stage the remembered one is used again. If there is none, or it can't show
    // the clip now, the clip may still play in its own window.
    if (!isOtherThanPage(stage)) {
        const Status status = present == noValue ? Status::NotFound : showInStage(media);
        // Also when the stage or its page has gone.
        return status == Status::NotFound || status == Status::NoMediaInView ? askForOwnWindow(media) : status;
    }
    const VALUE wanted = storeReference(stage);
    if (kindOf(wanted) != KindCdbGraphic || classOfReference(wanted) != ObjectClass::Stage)
        return Status::NotAStage;
    // For the stage that it already has, the clip is not detached but only shown again.
    if (wanted != present) {
        ClipDetachStage(media, Stage::Release);
        if (!isVisual(media))
            return Status::MediaNotVisual;
        // The row is looked up again because detaching has sent a message in between. The added
        // reference belongs to the row.
        findOpenClip(media)->stage = Reference(CdbRefVALUE(wanted));
    }
    return showInStage(media);
}

void ClipDetachStage(MPMEDIA media, Stage what)
{
    OpenClip* const row = findOpenClip(media);
    if (!row || !row->stage)
        return;
    // Release empties the row before the message goes out, so code that runs meanwhile finds the
    // clip without a stage. Keep leaves it there for the next play. Either way the local reference
    // holds the stage until the message is done.
    const Reference stage = what == Stage::Release ? std::exchange(row->stage, {}) : row->stage;
    const StageMediaRequest request = ofCurrentViewer();
    // It fails when the stage has gone, and then that has let go of the media by itself.
    (void)sendMessage(request.instance, *stage, StoreMessage::CloseStageMedia, &request, media);
}

std::vector<MPMEDIA> clipsOnStagesIn(HWND client)
{
    std::vector<MPMEDIA> shown;
    for (const OpenClip& open : openClips) {
        MPMEDIABLOCK block = blockOf(open.media);
        MPVIDEOPARMS video;
        // The window that the engine draws in decides, not the stage's own viewer, and clips
        // without video are left out.
        if (open.stage && mpGetVideoParms(&block, &video) && video.window == client)
            shown.push_back(open.media);
    }
    return shown;
}

void putOnStagesOf(CDBID viewer, std::span<const MPMEDIA> clips)
{
    const StageMediaRequest request = of(viewer);
    for (const MPMEDIA media : clips) {
        // Setting the property for one clip may close others in the list, so each is looked up
        // when its turn comes and skipped if it has gone.
        const OpenClip* const row = findOpenClip(media);
        if (row && !setProperty(viewer, *row->stage, Property::StageMedia, media, &request)) {
            MPMEDIABLOCK block = blockOf(media);
            // A clip that can't be put back on its stage is suspended rather than left playing
            // without one. Its row remains open.
            mpSuspendMedia(&block);
        }
    }
}

}
