// Sheets of pages: how many fit on one, and drawing each into its cell. All pages of a sheet
// are scaled alike.

#include "runtime/printing/inner/printsheet.h"

#include "base/display/paint.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/image.h"
#include "platform/smoothing.h"
#include "platform/window.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/printing/printreport.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/offscreen.h"

#include <algorithm>

namespace runtime {
namespace {

// Draws the selected pages onto sheets, several to a sheet or a single one at its actual size.
// prepareSheet fills a queue of slots from the selection and has to run before draw, which derives
// one cell size from the largest page waiting, then draws slots from the front and removes them.
// Slots that find no cell stay queued for the next sheet. A page is painted straight onto the
// device, or first into a screen bitmap that is then stretched into its rectangle.
constexpr int fullZoom = 100;
// For a device that can't be told where each character of a text stands.
constexpr uint16_t PRINT_NO_ADVANCES = 4;

// Its background's, or else the book's.
SIZE PageSize(VALUE page)
{
    // A size of zero counts as missing, so the book is asked next. If it has none either, both
    // measures come out zero.
    const Result<Reference> background = askReference(CdbCreateBkgndRef, page);
    for (const VALUE owner : {background ? **background : noValue, currentViewer().bookRef})
        if (const Result<ARG> size = getProperty(0, owner, Property::Size); size && *size)
            return {LOWORD(*size), HIWORD(*size)};
    return {};
}

std::optional<SheetFit> TryArrangement(const Sheet& sheet, SIZE largest, int down, int across)
{
    const RECT printable = sheet.printable();
    const int width = widthOf(printable) - (across - 1) * sheet.gutters().cx;
    const int height = heightOf(printable) - (down - 1) * sheet.gutters().cy;
    if (width < 1 || height < 1)
        return std::nullopt;
    // The width decides first, and the height only if the rows then don't fit. With 1000 by 600
    // free, two by two cells and a largest page of 400 by 300, the cell is 500 by 375; two rows
    // need 750, so it shrinks to 400 by 300.
    SIZE cell{width / across, MulDiv(width / across, largest.cy, largest.cx)};
    if (cell.cy * down > height)
        cell = {std::min(MulDiv(height / down, largest.cx, largest.cy), cell.cx), height / down};
    return cell.cx > 0 && cell.cy > 0 ? std::optional(SheetFit{down, across, cell}) : std::nullopt;
}

std::optional<SheetFit> FitArrangement(const Sheet& sheet, SIZE largest)
{
    if (settings.scaling() == Scaling::ActualSize)
        return SheetFit{1, 1, {sheet.width(largest.cx), sheet.height(largest.cy)}};
    // Only rows are given up, never columns. With a height of 600 and gutters of 250, four rows
    // leave 600 - 750, which is nothing, but three leave 100 to share.
    for (int down = settings.down; down >= 1; down--)
        if (const std::optional<SheetFit> fit = TryArrangement(sheet, largest, down, settings.across))
            return fit;
    return std::nullopt;
}

// These two answer the corner of a page.
POINT PlaceActualSize(const Sheet& sheet, const SheetFit& fit)
{
    // Centred in the whole area, margins included. A page wider than the area starts left of it by
    // half the excess.
    return {sheet.area.left + (widthOf(sheet.area) - fit.cell.cx) / 2,
            sheet.area.top + (heightOf(sheet.area) - fit.cell.cy) / 2};
}

POINT PlaceSheetSlots(const Sheet& sheet, const SheetFit& fit, int index)
{
    // Cells fill row by row: with three across, index 4 is the second column of the second row.
    return {sheet.printable().left + index % fit.across * (fit.cell.cx + sheet.gutters().cx),
            sheet.printable().top + index / fit.across * (fit.cell.cy + sheet.gutters().cy)};
}

// The printer scales by whole per cent. The preview doesn't: a page of it may be two or three.
SIZE sizeOnSheet(const Sheet& sheet, const SheetFit& fit, SIZE page, SIZE largest, int zoom)
{
    if (sheet.isPreview())
        return {MulDiv(fit.cell.cx, page.cx, largest.cx), MulDiv(fit.cell.cy, page.cy, largest.cy)};
    // Zoom is applied to whole pixels and rounded down, so 1500 pixels at 33 per cent make 495.
    // The rectangle has to follow the same zoom that paintPage gives to InitMetrics, or clip and
    // frame would not match the drawing.
    const auto scaled = [&](int twips, int perInch) { return zoom * MulDiv(twips, perInch, twipsPerInch) / fullZoom; };
    return {scaled(page.cx, sheet.paper.perInch.cx), scaled(page.cy, sheet.paper.perInch.cy)};
}

// A page as the screen shows it.
class PageBitmap {
public:
    explicit PageBitmap(SIZE twips)
    {
        const MetricsKept metrics;
        const HDC screen = GetDC(0);
        // The conversions below depend on these metrics, so this comes before them; the bitmap
        // gets the page's size in screen pixels at full zoom.
        InitMetrics(screen, 0, 0, fullZoom, 0);
        size_ = {FmPXTtoCXT(twips.cx), FmPYTtoCYT(twips.cy)};
        picture_.emplace(screen, size_);
        ReleaseDC(0, screen);
    }

    explicit operator bool() const { return bool(*picture_); }

    Status print(const Sheet& sheet, const RECT& page, const RECT& cell) const
    {
        const MetricsKept metrics;
        const HDC context = picture_->context();
        InitMetrics(context, 0, 0, fullZoom, 0);
        TRY(ask(CdbPaintClient, sheet.view, &page, context, uint16_t{0}, HRGN{0}));
        // HALFTONE averages the pixels that a shrunken preview loses, while COLORONCOLOR just
        // drops them.
        SetStretchBltMode(sheet.device, sheet.isPreview() ? HALFTONE : COLORONCOLOR);
        const bool copied = StretchBlt(sheet.device, cell.left, cell.top, widthOf(cell), heightOf(cell), context, 0, 0,
                                       size_.cx, size_.cy, SRCCOPY);
        return copied ? Status::Ok : Status::NoMemory;
    }

private:
    std::optional<OffScreen> picture_;
    SIZE size_;
};

Status paintPage(const Sheet& sheet, SIZE size, const RECT& cell, int zoom)
{
    const RECT page{0, 0, size.cx, size.cy};
    TRY(ask(CdbExclusiveLock, sheet.view, 1));
    // Guards run in reverse, so the device is restored before the view is unlocked, also on the
    // early returns.
    const AtExit unlock([&] { (void)ask(CdbExclusiveLock, sheet.view, 0); });
    const int saved = SaveDC(sheet.device);
    const AtExit restore([&] { RestoreDC(sheet.device, saved); });
    if (settings.pageBitmap || sheet.isPreview()) {
        // Without memory for the bitmap a preview falls through to direct painting, but a printout
        // that asked for a bitmap fails.
        if (const PageBitmap bitmap(size); bitmap)
            return bitmap.print(sheet, page, cell);
        if (!sheet.isPreview())
            return Status::NoMemory;
    }
    const PrinterFonts fonts;
    if (!fonts)
        return Status::NoMemory;
    // Keeps whatever reaches beyond the page out of the neighbouring cells, until RestoreDC lifts
    // the clip.
    IntersectClipRect(sheet.device, cell.left, cell.top, cell.right, cell.bottom);
    InitMetrics(sheet.device, cell.left, cell.top, zoom, 1);
    // Devices with more than 256 colours answer -1, which as an unsigned number is still above 2.
    const bool hasColours = uint32_t(GetDeviceCaps(sheet.device, NUMCOLORS)) > 2;
    const bool takesAdvances = GetDeviceCaps(sheet.device, RASTERCAPS) & RC_OP_DX_OUTPUT;
    const uint16_t mode = PRINT_ON | (hasColours ? PRINT_COLOURS : 0) | (takesAdvances ? 0 : PRINT_NO_ADVANCES);
    return ask(CdbPaintClient, sheet.view, &page, sheet.device, mode, HRGN{0}).status();
}

void drawFrame(HDC device, const RECT& cell)
{
    // The right and bottom of a rectangle lie just outside it, so a cell from 0 to 100 gets its
    // line at 99.
    const int right = cell.right - 1, bottom = cell.bottom - 1;
    const POINT way[] = {
        {cell.left, bottom}, {cell.left, cell.top}, {right, cell.top}, {right, bottom}, {cell.left, bottom}};
    Polyline(device, way, int(std::size(way)));
}

}

bool hasRoomForPageBitmap() { return bool(PageBitmap(PageSize(currentViewer().pageRef))); }

Result<bool> PagePrintout::prepareSheet()
{
    const bool alone = settings.scaling() == Scaling::ActualSize;
    // Slots left over from the last sheet count too. If six were wanted and only four found a
    // cell, two wait here and four more are fetched.
    while (std::ssize(slots_) < (alone ? 1 : settings.down * settings.across)) {
        TRY_SET(Reference page, selection_->NextSelectedPage());
        if (!page)
            break;
        const SIZE size = PageSize(*page);
        slots_.push_back({std::move(page), size});
    }
    return !slots_.empty();
}

Status PagePrintout::draw(Sheet& sheet)
{
    SIZE largest;
    for (const SheetSlot& slot : slots_)
        largest = {std::max(largest.cx, slot.size.cx), std::max(largest.cy, slot.size.cy)};
    const bool actualSize = settings.scaling() == Scaling::ActualSize;
    if (!actualSize)
        TRY(DrawHeaderFooter(sheet));
    const auto fit = largest.cx > 0 && largest.cy > 0 ? FitArrangement(sheet, largest) : std::nullopt;
    if (!fit)
        return Status::PrintingFailed;
    arrangement_ = *fit;
    // Back from pixels to twips, to compare with the page: 600 pixels at 300 per inch are 2880
    // twips, which for a page 9600 wide gives a zoom of 30.
    const int cellTwips = fit->cell.cx * twipsPerInch / GetDeviceCaps(sheet.device, LOGPIXELSX);
    const int zoom = actualSize && sheet.mode != OutputMode::WholeSheet ? fullZoom : cellTwips * fullZoom / largest.cx;
    // A preview can go on, since its bitmaps are stretched to the cell without using the zoom.
    if (zoom < 1 && !sheet.isPreview())
        return Status::PrintingFailed;

    // Cancelling just ends the loop and is not reported as a failure. A slot is removed only once
    // drawn.
    for (int index = 0; index < fit->down * fit->across && !slots_.empty() && !userCancels(sheet); index++) {
        const auto [x, y] = actualSize ? PlaceActualSize(sheet, *fit) : PlaceSheetSlots(sheet, *fit, index);
        const SIZE size = sizeOnSheet(sheet, *fit, slots_.front().size, largest, zoom);
        TRY(drawSlot(sheet, slots_.front(), {x, y, x + size.cx, y + size.cy}, std::max(zoom, 1)));
        slots_.pop_front();
    }
    if (!actualSize)
        return Status::Ok;
    // Over the page, which may be as large as the paper.
    const int beside = (GetPrinterPageSize(sheet.paper).cy - largest.cy) / 2;
    // Moves header and footer into the strips beside the page. With paper 15840 high, a page of
    // 12000 and a top margin of 720, both become 1920. A page taller than the paper makes the
    // strip negative, and both take the top margin.
    sheet.margins.top = sheet.margins.bottom = uint16_t(std::max<int>(sheet.margins.top, beside));
    return DrawHeaderFooter(sheet);
}

Status PagePrintout::drawSlot(const Sheet& sheet, const SheetSlot& slot, const RECT& cell, int zoom) const
{
    if (drawn_ == Drawn::Pages) {
        // The view must show this page first, because paintPage paints whatever the view holds.
        TRY(ask(CdbViewPageVALUE, sheet.view, *slot.page, Repaint::No));
        TRY(paintPage(sheet, slot.size, cell, zoom));
    }
    // Last, so that the page can't cover its frame.
    if (settings.borders)
        drawFrame(sheet.device, cell);
    return Status::Ok;
}

}
