// Frames that the runtime paints itself: with a shadow, or with the thin caption of a palette.
#pragma once

#include "runtime/shared/viewer.h"

namespace runtime {

enum class FrameStyle { System, Shadowed, PaletteCaption };

inline FrameStyle FrameStyleOf(const VIEWER& viewer)
{
    if (viewer.borderStyle == ViewerBorder::Shadowed)
        return FrameStyle::Shadowed;
    return viewer.captionBar == CaptionBar::Thin ? FrameStyle::PaletteCaption : FrameStyle::System;
}

// ... and it shows.
inline bool hasPaletteCaption(const VIEWER& viewer)
{
    return FrameStyleOf(viewer) == FrameStyle::PaletteCaption && !IsIconic(viewer.hwndFrame)
        && GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_CAPTION;
}

constexpr int paletteCaptionHeight = 12;
constexpr RECT shadowedBorders{2, 2, 14, 14};

#pragma GCC visibility push(default)

// After any change of its size or style: beside the two ends of a shadow there is no window.
void shapeFrame(const VIEWER& viewer);
void PaintShadowFrame(HWND window);
void ShadowFrameNcCalcSize(RECT* rect);

// For WM_NCPAINT or WM_NCACTIVATE, whose answer it gives. Only the second has the flag.
LRESULT PaintPaletteCaption(HWND window, uint32_t message, bool becomesActive);
void PaletteCaptionNcCalcSize(HWND window, RECT* rect);
LRESULT PaletteCaptionHitTest(HWND window, POINT screen);
// These two answer false when the message is used up.
bool PaletteCaptionButtonDown(HWND window, int hit);
// For the moves of the mouse, its release, and WM_CANCELMODE.
bool PaletteCaptionTrack(HWND window, uint32_t message, POINT client);

#pragma GCC visibility pop

}
