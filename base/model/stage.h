// Stages: the objects in which clips play.
#pragma once

#include "base/model/arguments.h"
#include "base/model/picture.h"

namespace base {

enum class StageSizing : uint16_t { StretchMedia, ClipMedia, CenterMedia, StretchStage };
enum class StageAnchor : uint16_t { Centre, TopLeft, TopRight, BottomLeft, BottomRight };

struct StageRecord : PictureRecord {
    using EffectName = char[64];

    Stored<uint16_t> innerBevelWidth, outerBevelWidth, borderWidth;  // page units
    uint8_t outline : 1, roundedCorners : 1, created : 1, : 5;
    Stored<StageSizing> sizing;
    Stored<int16_t> mediaWidth, mediaHeight;  // pixels
    Stored<StageAnchor> anchor;
    Stored<uint16_t> sharedPen;   // in the handle registry
    Stored<POINT16> anchorPoint;  // what stays in its place when the stage follows the media's size
    uint8_t unused[8];
    Stored<uint32_t> ofOneRun[3];  // always 0: the media of the views are kept beside the record
    EffectName preEffect, postEffect;
};
static_assert(liesInPlace<StageRecord>(256));

inline StageRecord& stageOf(OP stage) { return *static_cast<StageRecord*>(stage); }

// With the properties OverlayOpen, OverlayAlias, StageMedia and StageSizing, in place of the packet.
struct StageMediaRequest {
    CDBID instance = 0;
    uint32_t engine = 0;
};

#pragma GCC visibility push(default)

// While it is true, media go on unseen when their stage is no longer shown, and not only stop: for whoever gives them
// to another stage at once.
extern bool mediaOutlastStages;

#pragma GCC visibility pop

}
