// Child viewers that lie along the sides of their parent's frame. Each takes the whole length
// that those before it have left, and its outer borders disappear under the parent's.

#include "runtime/viewers/geometry.h"

#include "common/guards.h"
#include "runtime/viewers/inner/layout.h"

namespace runtime {
namespace {

// Keeps the list of tiled child viewers that each parent owns, works out what they take from each
// side, and places their windows. A change of side or order rewrites the list in the parent's
// tiling, then RelayoutTiled adds up the margins and calls ViewerRelayout. LayoutTiledViewers cuts
// one strip after the other from the room it is given, so the list's order decides who gets the
// corners. Both passes ask this same test, so a hidden, closing or unmeasured tile leaves neither
// a margin nor a gap.
bool takesRoom(const VIEWER& tile)
{
    const bool visible = tile.pending.visibility ? tile.pending.visibility->visible : tile.shownState;
    return visible && !tile.closing && tile.tiling.extent >= 0;
}

// Gives a reference, so that callers can add to that edge. Whatever isn't one of the three named
// sides, None included, ends at the right edge.
LONG& sideOf(RECT& rect, ViewerTile side)
{
    switch (side) {
    case ViewerTile::Top:
        return rect.top;
    case ViewerTile::Left:
        return rect.left;
    case ViewerTile::Bottom:
        return rect.bottom;
    default:
        return rect.right;
    }
}

bool isAcross(ViewerTile side) { return side == ViewerTile::Top || side == ViewerTile::Bottom; }

ViewerTile opposite(ViewerTile side)
{
    using enum ViewerTile;
    return side == Top ? Bottom : side == Bottom ? Top : side == Left ? Right : Left;
}

void insert(VIEWER& tile, uint16_t order)
{
    std::vector<VIEWER*>& tiles = tile.tiling.parent->tiling.tiles;
    // Orders count from 1, and 0 or one past the list's size appends. With three tiles, order 2
    // goes in at index 1 and order 4 at the end.
    tiles.insert(order && order <= tiles.size() ? tiles.begin() + (order - 1) : tiles.end(), &tile);
}

}

bool SetViewerTileSide(VIEWER& viewer, ViewerTile side, uint16_t order)
{
    // Leaving the old list comes first, or the viewer could stand in two lists, or twice in one.
    UntileViewer(viewer);
    Tiling& tiling = viewer.tiling;
    tiling.side = viewer.viewerType == ViewerType::Child ? side : ViewerTile::None;
    // On another side it keeps its depth: as a strip it is as long as its parent.
    if (tiling.side == ViewerTile::None)
        tiling.extent = -1;
    const HWND above = viewer.pending.parent.value_or(GetParent(viewer.hwndFrame));
    VIEWER* const parent = ViewerFromWindow(above);
    if (tiling.side == ViewerTile::None || !parent)
        return viewer.viewerType == ViewerType::Child;

    // A tile lies in the parent's frame and not in its client window. Under a screen lock the move
    // is only noted.
    if (above != parent->hwndFrame && isScreenLocked(viewer))
        viewer.pending.parent = parent->hwndFrame;
    else if (above != parent->hwndFrame)
        SetParent(viewer.hwndFrame, parent->hwndFrame);
    tiling.parent = parent;
    insert(viewer, order);
    // A viewer that hasn't been shown keeps the extent -1 and so takes no room yet, though it has
    // its place in the list.
    if (viewer.wasShown && tiling.extent < 0)
        TiledExtent(viewer);
    if (takesRoom(viewer))
        RelayoutTiled(*parent);
    return true;
}

void UntileViewer(VIEWER& viewer)
{
    if (VIEWER* const parent = std::exchange(viewer.tiling.parent, nullptr)) {
        std::erase(parent->tiling.tiles, &viewer);
        RelayoutTiled(*parent);
    }
}

uint16_t TileIndex(const VIEWER& viewer)
{
    if (!viewer.tiling.parent)
        return 0;
    const std::vector<VIEWER*>& tiles = viewer.tiling.parent->tiling.tiles;
    return uint16_t(std::ranges::find(tiles, &viewer) - tiles.begin() + 1);
}

void SetTileOrder(VIEWER& viewer, uint16_t order)
{
    if (VIEWER* const parent = viewer.tiling.parent) {
        std::erase(parent->tiling.tiles, &viewer);
        insert(viewer, order);
        RelayoutTiled(*parent);
    }
}

void TiledExtent(VIEWER& viewer)
{
    const SIZE frame = sizeOf(frameRectOf(viewer));
    RECT border = FrameBorderSize(viewer);
    const ViewerTile side = viewer.tiling.side;
    // The border on the tile's own side isn't counted, since it lies under the parent's: a top
    // tile 100 high with a top border of 4 has the extent 96.
    viewer.tiling.extent = std::max(0, (isAcross(side) ? frame.cy : frame.cx) - sideOf(border, side));
}

void RelayoutTiled(VIEWER& parent)
{
    if (parent.closing)
        return;
    parent.tiling.margins = {};
    // Tiles on one side add up: two at the top with 30 and 20 give a top margin of 50.
    for (const VIEWER* const tile : parent.tiling.tiles)
        if (takesRoom(*tile))
            sideOf(parent.tiling.margins, tile->tiling.side) += tile->tiling.extent;
    ViewerRelayout(parent);
}

void LayoutTiledViewers(VIEWER& parent, RECT& room)
{
    // A copy: their scripts hear that they are moved.
    for (VIEWER* const tile : std::vector(parent.tiling.tiles)) {
        if (IsRectEmpty(&room) || !takesRoom(*tile))
            continue;
        const ViewerTile side = tile->tiling.side;
        const int depth = std::min(tile->tiling.extent, isAcross(side) ? sizeOf(room).cy : sizeOf(room).cx);
        const RECT border = FrameBorderSize(*tile);
        RECT strip{room.left - border.left, room.top - border.top, room.right + border.right,
                   room.bottom + border.bottom};
        sideOf(room, side) += side == ViewerTile::Top || side == ViewerTile::Left ? depth : -depth;
        // Only the inner edge follows the room. With a room from 0 to 300, a left tile of extent
        // 80 and a left border of 4, the strip runs from -4 to 80, and the next tile starts at 80.
        sideOf(strip, opposite(side)) = sideOf(room, side);

        const Replaced placed(tile->tiling.beingPlaced, true);
        if (!IsIconic(tile->hwndFrame))
            SetWindowPos(tile->hwndFrame, 0, strip.left, strip.top, sizeOf(strip).cx, sizeOf(strip).cy,
                         SWP_NOZORDER | SWP_NOACTIVATE);
    }
}

}
