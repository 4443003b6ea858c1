// The inside of a viewer's frame: status bar, tiled viewers, scroll bars and the page
// window, and the size that the frame needs for them. All in pixels.
#pragma once

#include "runtime/shell/viewer.h"

#pragma GCC visibility push(default)

// Lays the inside out for the frame as it is.
void ViewerSyncLayout(VIEWER& viewer);
// Sizes the frame so that the page window keeps its size. True: that has to wait.
bool ViewerRelayout(VIEWER& viewer);
// After a change of the page's size.
void ViewerSizeChanged(VIEWER& viewer, bool fitFrameToPage, bool centre);
void SetViewerClientSize(VIEWER& viewer, SIZE client, bool centre);

// The frame around a page window of this size.
SIZE frameSizeFor(VIEWER& viewer, SIZE client);
// Widths of the four borders.
RECT FrameBorderSize(const VIEWER& viewer, bool zoomed);

void ViewerScrollMessage(uint32_t message, WPARAM wParam, VIEWER& viewer);

// The order counts from 1; 0: behind the others.
bool SetViewerTileSide(VIEWER& viewer, ViewerTile side, uint16_t order);
void UntileViewer(VIEWER& viewer);
void TiledExtent(VIEWER& viewer);
void RelayoutTiled(VIEWER& parent);

#pragma GCC visibility pop
