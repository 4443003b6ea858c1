// One more mode for SetStretchBltMode.
#pragma once

namespace platform {

// Colours are blended, so that a small picture of a page still looks like it.
constexpr int HALFTONE = 4;

}
