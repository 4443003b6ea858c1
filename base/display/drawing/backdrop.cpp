// What lies under all objects: the pattern of the background, and its backdrop.

#include "base/display/inner/backdrop.h"

#include "base/display/bitmaps.h"
#include "base/display/damage.h"
#include "base/display/draw.h"
#include "base/display/inner/pens.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/model/dib.h"
#include "base/model/layer.h"
#include "base/model/resources.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "platform/image.h"
#include "platform/window.h"

namespace base {
namespace {

// How a repeating style lays its tiles: centred shifts the grid so that it overhangs the page
// equally on both sides, checkered leaves out every other tile, and withFirst tells which half
// stays, the one with the tile at column 0, row 0 or the other. withFirst has no effect unless
// checkered is set.
struct Tiling {
    BackdropStyle style;
    bool centred, checkered, withFirst;
};

// Center and Stretch are missing because they show the picture once; tilingOf answers null for
// them.
constexpr Tiling tilings[] = {
    // clang-format off
    {BackdropStyle::Tiled, false, false, true},         {BackdropStyle::TileCenter, true, false, true},
    {BackdropStyle::CheckeredOne, false, true, true},   {BackdropStyle::CheckeredTwo, false, true, false},
    {BackdropStyle::CheckeredThree, true, true, true},  {BackdropStyle::CheckeredFour, true, true, false},
    // clang-format on
};

// The tiles along one side of the page that reach from one place to another.
struct Run {
    // Works in whole tiles, with the far end exclusive. Page 1000 and tile 300 give a count of 4;
    // centred, the origin is (1000 - 1200) / 2 = -100. An area from 250 to 500 then gives first =
    // 350 / 300 = 1 and behind = 899 / 300 = 2, so only the tile from 200 to 500. The tile must be
    // larger than zero, as it divides.
    Run(int page, int tile, bool centred, int from, int to)
    {
        const int count = (page + tile - 1) / tile;
        origin = centred ? (page - tile * count) / 2 : 0;
        first = std::max(0, (from - origin) / tile);
        behind = std::min(count, (to - origin + tile - 1) / tile);
    }

    // The origin is where tile 0 starts, and may be negative; tiles run from first up to, but not
    // including, behind.
    int origin, first, behind;
};

void fillWithPattern(const BackgroundRecord& background, HRGN region, HDC hdc)
{
    // The top byte of a COLORREF chooses how the rest is read, so only the three bytes of colour
    // are kept.
    COLORREF foreground = background.strokeColor & 0xFFFFFF, behind = background.fillColor & 0xFFFFFF;
    if (background.useWindowsColors) {
        foreground = GetSysColor(COLOR_APPWORKSPACE);
        behind = GetSysColor(background.useDialogColor ? COLOR_BTNFACE : COLOR_WINDOW);
    }
    // The brush that the background holds will not do for system colours or for a printer, so a
    // pattern is locked for this one fill; likewise when it holds none.
    const bool ownBrush = (background.useWindowsColors || isPrinting() || !background.patternBrush)
        && IsValidPatternIndex(background.pattern);
    const uint16_t locked = ownBrush ? LockPattern(background.pattern, forOutput(foreground), forOutput(behind)) : 0;
    // Runs when the function returns, after the fill has used the brush and the last look at the
    // handle is over.
    const AtExit release([&] { releasePattern(locked); });

    // Nothing lies behind a background: without a pattern, what was drawn before would stay.
    HBRUSH brush = gdiRegistry.handleAt(ownBrush ? locked : background.patternBrush.get());
    if (!brush || brush == storeScreen.nullBrush)
        brush = storeScreen.whiteBrush;

    // For monochrome patterns.
    const COLORREF textBefore = SetTextColor(hdc, forOutput(foreground)),
                   backBefore = SetBkColor(hdc, forOutput(behind));
    FillRgn(hdc, region, brush);
    // A draw context skips colours that it believes are set already, so a change left behind here
    // would go unnoticed by it.
    SetTextColor(hdc, textBefore);
    SetBkColor(hdc, backBefore);
}

// Null for styles that don't repeat, and for a stored value that matches no style.
const Tiling* tilingOf(BackdropStyle style)
{
    const Tiling* const tiling = std::ranges::find(tilings, style, &Tiling::style);
    return tiling == std::end(tilings) ? nullptr : tiling;
}

// Goes by the tile's place in the page's grid, not in the damaged area, so that a partial repaint
// meets its surroundings. With withFirst, column 1, row 1 (sum 2) is drawn and column 1, row 0
// (sum 1) is not; without it, the reverse.
bool isWanted(const Tiling& tiling, int column, int row)
{
    return !tiling.checkered || ((row + column) % 2 == 0) == tiling.withFirst;
}

// Many tiles in one picture, with a mask where some are left out.
class Block {
public:
    // Columns and rows must be even and at least 2, because fill starts from a square of two by
    // two tiles.
    Block(const LockedPicture& tile, const Tiling& tiling, int columns, int rows)
        : size{tile.pixels.cx * columns, tile.pixels.cy * rows}
    {
        bitmaps_.image = CreateBitmap(size.cx, size.cy, 1, 32, nullptr);
        // Places that are left out stay black in the image and white in the mask.
        fill(bitmaps_.image, tile.image, BLACKNESS, SRCCOPY, tile.pixels, tiling);
        // Every place is covered by an opaque tile, so no mask is needed.
        if (!tile.mask && !tiling.checkered)
            return;
        bitmaps_.mask = CreateBitmap(size.cx, size.cy, 1, 1, nullptr);
        // A tile without a mask of its own is opaque: its places are simply blackened, and only
        // the ones left out stay white.
        fill(bitmaps_.mask, tile.mask, WHITENESS, tile.mask ? SRCCOPY : BLACKNESS, tile.pixels, tiling);
    }
    ~Block() { deleteBitmaps(bitmaps_); }
    // Each block deletes its bitmaps, so a copy would delete the same ones again.
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

    void draw(HDC hdc, const RECT& pixels) const { (void)drawMaskedBitmap(hdc, pixels, bitmaps_, size); }

    const SIZE size;

private:
    void fill(HBITMAP block, HBITMAP tile, uint32_t ground, uint32_t operation, SIZE one, const Tiling& tiling) const
    {
        const HDC to = CreateCompatibleDC(0), from = CreateCompatibleDC(0);
        // Both device contexts must be gone before the block is used further: a bitmap can be
        // selected into only one at a time, and can't be deleted while it is selected.
        const AtExit release([&] {
            DeleteDC(to);
            DeleteDC(from);
        });
        SelectObject(to, block);
        // There is none when a mask is made for an opaque tile; BLACKNESS reads no source.
        if (tile)
            SelectObject(from, tile);
        PatBlt(to, 0, 0, size.cx, size.cy, ground);
        // Two by two tiles are the smallest piece that repeats in a chequered pattern.
        for (int row = 0; row < 2; row++)
            for (int column = 0; column < 2; column++)
                if (isWanted(tiling, column, row))
                    BitBlt(to, column * one.cx, row * one.cy, one.cx, one.cy, from, 0, 0, operation);
        // What is there makes as much again: a block may have thousands of tiles, and is made for each paint.
        for (int done = 2 * one.cx; done < size.cx; done *= 2)
            BitBlt(to, done, 0, std::min(done, size.cx - done), 2 * one.cy, to, 0, 0, SRCCOPY);
        // The first two rows are complete by now, so whole widths are copied downwards. With tiles
        // 5 pixels high and 24 rows, 10 grows to 20, 40 and 80, and the last copy is cut to the
        // remaining 40.
        for (int done = 2 * one.cy; done < size.cy; done *= 2)
            BitBlt(to, 0, done, size.cx, std::min(done, size.cy - done), to, 0, 0, SRCCOPY);
    }

    MaskedBitmap bitmaps_;
};

// One by one they would keep the screen busy for seconds, and a printer, which gets each picture by itself, for
// minutes.
void drawTinyTiles(const LockedPicture& tile, const Tiling& tiling, SIZE page, const RECT& area, HDC hdc)
{
    constexpr int pixelsOfBlock = 128;
    // Even, so that a chequered one goes on in the next.
    const auto countFor = [](int pixels) { return std::max(pixelsOfBlock / pixels / 2 * 2, 2); };
    // A side of 5 pixels gives 128 / 5 = 25, made even: 24 tiles. A side of 100 gives 0, which is
    // raised to 2.
    const int across = countFor(tile.pixels.cx), down = countFor(tile.pixels.cy);
    const Run columns(page.cx, tile.sizeTwips.cx, tiling.centred, area.left, area.right);
    const Run rows(page.cy, tile.sizeTwips.cy, tiling.centred, area.top, area.bottom);
    const Block block(tile, tiling, across, down);
    // Starts at a multiple of the block's tiles, so that its first tile has an even place and the
    // chequers agree with isWanted: with 24 down and first at 30, it starts at row 24. Blocks may
    // reach beyond the area; the clip set by drawPicture cuts them.
    for (int row = rows.first / down * down; row < rows.behind; row += down)
        for (int column = columns.first / across * across; column < columns.behind; column += across) {
            const int x = columns.origin + column * tile.sizeTwips.cx, y = rows.origin + row * tile.sizeTwips.cy;
            block.draw(hdc, toPixels({x, y, x + across * tile.sizeTwips.cx, y + down * tile.sizeTwips.cy}));
        }
}

// One short side is enough, as a strip of 4 by 600 pixels also takes many tiles. The test against
// zero also protects the divisions in drawTinyTiles.
bool hasTinyTiles(const RESSLOT& picture, const LockedPicture& locked)
{
    constexpr int smallest = 16;
    return picture.type == ResourceType::Bitmap && locked.pixels.cx > 0 && locked.pixels.cy > 0
        && std::min(locked.pixels.cx, locked.pixels.cy) < smallest;
}

void drawPicture(const DRAWLISTS& lists, OP background, HRGN region, HDC hdc)
{
    const RESSLOT* picture = backdropSlotOf(background);
    const auto extra = storedNear<LayerExtra>(background, layerOf(background).extra);
    const LockedPicture* locked = picture ? lockedPicture(picture) : nullptr;
    // Without a picture that can be locked, the pattern alone is the ground.
    if (!locked || !extra)
        return;
    const auto style = BackdropStyle((*extra)->backdropStyle.get());
    RECT box;
    GetRgnBox(region, &box);
    // One pixel more on each side, so that rounding between pixels and twips doesn't lose a tile
    // at the edge.
    const RECT area = grown(toTwips(box), storeScreen.onePixelX, storeScreen.onePixelY);

    // Tiles at the border reach out of the region and would otherwise paint over what isn't
    // damaged.
    SelectLevelClip(hdc, region);
    if (const Tiling* const tiling = tilingOf(style); tiling && hasTinyTiles(*picture, *locked))
        return drawTinyTiles(*locked, *tiling, lists.sizeTwips, area, hdc);
    for (const RECT& place : backdropTiles(style, lists.sizeTwips, locked->sizeTwips, area)) {
        // The tiles were chosen by the region's box; those that fall into its gaps are skipped
        // here.
        if (const RECT pixels = toPixels(place); RectInRegion(region, &pixels))
            DrawResource(hdc, picture, &place, style == BackdropStyle::Stretch ? Stretch::Yes : Stretch::No, nullptr);
    }
}

}

// Answers places in twips, row by row. Only repeating styles are narrowed to the area; Center and
// Stretch give their one place regardless of it.
std::vector<RECT> backdropTiles(BackdropStyle style, SIZE page, SIZE tile, const RECT& area)
{
    // A picture whose size could not be read has none.
    if (tile.cx < storeScreen.onePixelX || tile.cy < storeScreen.onePixelY)
        return {};
    const auto tileAt = [&](int x, int y) { return RECT{x, y, x + tile.cx, y + tile.cy}; };
    // A picture larger than the page gets a negative corner and loses equally on both sides: page
    // 100 and tile 300 start at -100.
    if (style == BackdropStyle::Center)
        return {tileAt((page.cx - tile.cx) / 2, (page.cy - tile.cy) / 2)};
    if (style == BackdropStyle::Stretch)
        return {rectOfSize(page)};
    const Tiling* const tiling = tilingOf(style);
    if (!tiling)
        return {};

    const Run columns(page.cx, tile.cx, tiling->centred, area.left, area.right);
    const Run rows(page.cy, tile.cy, tiling->centred, area.top, area.bottom);
    std::vector<RECT> tiles;
    for (int row = rows.first; row < rows.behind; row++) {
        for (int column = columns.first; column < columns.behind; column++) {
            if (isWanted(*tiling, column, row))
                tiles.push_back(tileAt(columns.origin + column * tile.cx, rows.origin + row * tile.cy));
        }
    }
    return tiles;
}

// The pattern goes first and the picture over it, so that the pattern shows wherever the picture
// leaves gaps. A missing picture still counts as Ok.
Result<void> DrawLayerBackdrop(CDBINSTANCE* view, OP background, HRGN region, HDC hdc)
{
    // Must come first, since the page's size is read through the view below.
    if (!showsSomething(view))
        return Status::WrongState;
    // An earlier clip could keep parts of the region from being filled.
    SelectLevelClip(hdc, 0);
    fillWithPattern(backgroundOf(background), region, hdc);
    drawPicture(*view->view->lists, background, region, hdc);
    return Status::Ok;
}

}
