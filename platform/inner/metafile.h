// What the files that keep, play and record metafiles share.
#pragma once

#include "platform/endrequest.h"
#include "platform/inner/polygon.h"
#include "platform/inner/surface.h"
#include "platform/metafile.h"
#include "platform/worklimit.h"

namespace platform {

// While a metafile plays into a context: what its records may come back to, and not go beyond.
struct MetafileStage {
    HDC context = 0;
    int saveLevel = 0;
    std::optional<Region> clip;

    // What the metafile sets and the context doesn't keep, now and for each level that it has saved.
    struct State {
        FillRule fillRule = FillRule::OddEven;
        std::optional<Region> clip;  // on the surface
        int64_t pixels = 0;          // as many would take the memory that this level does
    };
    State own = {};
    std::vector<State> saved = {};

    const WorkLimit limit = {};
    // For all of its pattern brushes and saved levels. A brush that it deletes may stay selected in one of these.
    int64_t pixelsLeft = 64 << 20;

    // Whether the user wants what keeps the program busy to end, and this does. Who ends a script keeps his drawings.
    bool mustEnd() const { return IsBreakAsked() && limit.isOver(); }
};

// The innermost one of this thread, or null.
MetafileStage* currentMetafileStage();

// A context that records gets as many pixels as its window has units. Any other stays as it is.
void sizeRecording(HDC context, SIZE extent);

}
