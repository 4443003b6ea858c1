// Stages: the objects in which clips play.
#pragma once

#include "base/store/arguments.h"

// With the properties OverlayOpen, OverlayAlias, StageMedia and StageSizing, in place of the packet.
struct StageMediaRequest {
    CDBID instance = 0;
    uint32_t engine = 0;
};
