// The inside of a viewer's frame: status bar, tiled viewers, scroll bars and the page
// window, and the size that the frame needs for them. All in pixels.
#pragma once

#include "runtime/shared/viewer.h"

namespace runtime {

#pragma GCC visibility push(default)

RECT roomAboveStatusBar(const VIEWER& viewer);
// The square where both scroll bars end. Empty: one is hidden.
RECT cornerOfScrollBars(const VIEWER& viewer);
// Lays the inside out for the frame as it is.
void ViewerSyncLayout(VIEWER& viewer);
// Sizes the frame so that the page window keeps its size. True: that has to wait.
bool ViewerRelayout(VIEWER& viewer);
// After a change of the page's size.
void ViewerSizeChanged(VIEWER& viewer, bool fitFrameToPage, bool centre);
void SetViewerClientSize(VIEWER& viewer, SIZE client, bool centre);

// The frame around a page window of this size.
SIZE frameSizeFor(VIEWER& viewer, SIZE client);
// ... and the page window that a frame of this size leaves room for.
SIZE clientSizeFor(VIEWER& viewer, SIZE frame);
POINT CentredPosition(const VIEWER& viewer, SIZE frame);
// Widths of the four borders.
RECT FrameBorderSize(const VIEWER& viewer);

void ViewerScrollMessage(uint32_t message, WPARAM wParam, VIEWER& viewer);
// These take and answer page units. False: outside the page, with the script error.
bool ScrollViewerTo(VIEWER& viewer, POINT origin);
POINT ViewerExtentToPage(const VIEWER& viewer);
// Around a point of the page, or around what is in the middle now.
void SetViewerMagnification(VIEWER& viewer, uint16_t magnification, std::optional<POINT> centre);
void CentreViewerOn(VIEWER& viewer, POINT centre);
// No further than needed, and only where the reader can scroll himself.
void ScrollIntoView(VIEWER& viewer, const RECT& place);
// Where he types, or what he has come to by a key.
void ScrollToFocus(VIEWER& viewer);

// The order counts from 1; 0: behind the others.
bool SetViewerTileSide(VIEWER& viewer, ViewerTile side, uint16_t order);
void UntileViewer(VIEWER& viewer);
// From 1; 0: not tiled.
uint16_t TileIndex(const VIEWER& viewer);
void SetTileOrder(VIEWER& viewer, uint16_t order);
void TiledExtent(VIEWER& viewer);
void RelayoutTiled(VIEWER& parent);

#pragma GCC visibility pop

}
