// What the files of the stage share: its frame and the media in it.
#pragma once

#include "base/model/stage.h"
#include "media/media.h"

#include <cstring>
#include <string_view>

namespace base {

struct DRAWPASS;
struct ViewMapping;

inline std::string_view nameOf(const StageRecord::EffectName& effect)
{
    return {effect, strnlen(effect, sizeof effect)};
}

// The frame (stageframe.cpp).

// In pixels, across and down. It is 0 where it would leave nothing of the rectangle.
SIZE frameWithin(const StageRecord& stage, const RECT& pixels, int magnification = 1);
void takeMediaSize(StageRecord& stage);
void takeAnchorPoint(StageRecord& stage);
// At the anchor point, or where they begin now.
RECT16 boundsOfSize(const StageRecord& stage, SIZE twips);
RECT16 boundsRoundMedia(const StageRecord& stage);
RECT innerBounds(const StageRecord& stage);
void drawStage(OP stage, DRAWPASS& pass);

// What each view plays in it (stagemedia.cpp). NoMediaInView: the view doesn't show the stage.

struct StageMedia {
    MPAPPHANDLE engine = 0;
    MPMEDIA media = 0;
    MPMEDIA overlay = 0;  // of a device that lays its picture over a key colour

    MPMEDIABLOCK block() const { return {engine, overlay ? overlay : media}; }
};

void enterView(OP stage, CDBID view);
void leaveView(OP stage, CDBID view);
void leaveAllViews(OP stage);
Status changeMapping(OP stage, CDBID view, const ViewMapping& mapping);

Result<StageMedia> mediaInView(OP stage, CDBID view);
Result<RECT> mediaBounds(OP stage, CDBID view);
Status openMedia(OP stage, const StageMediaRequest& request, MPMEDIA media);
// False: no device has one.
Result<bool> openOverlay(OP stage, const StageMediaRequest& request);
Status closeMedia(OP stage, CDBID view);
// In whichever view has it.
void closeMediaEverywhere(OP stage, MPMEDIA media);
// What a window shows in the stage now, for a drawing of it that has no window: on paper, or in a picture of the page.
void copyPicture(OP stage, HDC to, const RECT& pixels);
// Tells the engine of place, alignment and effects.
Status refreshMedia(OP stage);

// The stage takes the size of what the view plays, if it is one that does (stage.cpp).
Status followMedia(OP stage, CDBID view);

}
