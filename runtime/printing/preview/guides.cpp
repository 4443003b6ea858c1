// Where the guides of the preview lie, and what a drag of one changes.

#include "runtime/printing/inner/printguides.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/image.h"
#include "runtime/dialogs/measures.h"
#include "runtime/printing/printreport.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/statusbar.h"
#include "util/numbers.h"

#include <algorithm>

namespace runtime {
namespace {

using enum Guide::Kind;

// A handle covers 6 by 8 pixels around an end of its margin's line. guideAt tests the same
// rectangles, so what is seen and what can be grabbed change together.
constexpr SIZE halfHandle{3, 4};
constexpr int hitWidth = 5;

struct GuideFacts {
    RuntimeText label;
    bool vertical;
    bool dotted;
};

// In the order of Guide::Kind.
constexpr GuideFacts facts[] = {
    // clang-format off
    {RuntimeText::TopMargin, false, true},    {RuntimeText::BottomMargin, false, true},
    {RuntimeText::LeftMargin, true, true},    {RuntimeText::RightMargin, true, true},
    {RuntimeText::ColumnGutter, true, true},  {RuntimeText::RowGutter, false, true},
    {RuntimeText::LabelWidth, true, false},   {RuntimeText::GroupHeight, false, false},
    {RuntimeText::FieldWidth, true, false},
    // clang-format on
};
// Checks the number of rows alone, with FieldWidth as the last kind. Two swapped rows would still
// pass.
static_assert(std::size(facts) == size_t(FieldWidth) + 1);

RECT lineOf(const Sheet& sheet, const Guide& guide)
{
    // A margin's line runs across the whole paper, the other lines stay between the margins. Each
    // is one pixel thick, with right and bottom excluded.
    const RECT across = guide.isMargin() ? sheet.area : sheet.printable();
    return guide.isVertical() ? RECT{guide.position, across.top, guide.position + 1, across.bottom}
                              : RECT{across.left, guide.position, across.right, guide.position + 1};
}

std::array<RECT, 2> handlesOf(const Sheet& sheet, const Guide& margin)
{
    const auto around = [](int x, int y) {
        return RECT{x - halfHandle.cx, y - halfHandle.cy, x + halfHandle.cx, y + halfHandle.cy};
    };
    // The handles reach past the ends of the line: one at x 100 from y 0 to 400 gets {97, -4, 103,
    // 4} and {97, 396, 103, 404}.
    const RECT line = lineOf(sheet, margin);
    return {around(line.left, line.top),
            margin.isVertical() ? around(line.left, line.bottom) : around(line.right, line.top)};
}

void addPageGuides(std::vector<Guide>& guides, const Sheet& sheet, const SheetFit& fit)
{
    const RECT inside = sheet.printable();
    const POINT cellEnd{inside.left + fit.cell.cx, inside.top + fit.cell.cy};
    if (fit.down > 1)
        guides.push_back({RowGutter, cellEnd.y + sheet.gutters().cy, cellEnd.y + 1, inside.bottom});
    // The guide lies at the far side of the gutter and its least position is where the cell ends,
    // so lengthOf reads the gutter from the distance between them.
    if (fit.across > 1)
        guides.push_back({ColumnGutter, cellEnd.x + sheet.gutters().cx, cellEnd.x, inside.right});
}

void addReportGuides(std::vector<Guide>& guides, const Sheet& sheet, int firstHeight)
{
    const RECT inside = sheet.printable();
    const bool groups = settings.style == PrintStyle::Groups;
    const auto addEdge = [&](Guide edge, bool withGutter) {
        guides.push_back(edge);
        if (withGutter)
            guides.push_back({ColumnGutter, edge.position + sheet.gutters().cx, edge.position, inside.right});
    };
    // In the groups style just the first field gets a width guide. Without fields the loop does
    // not run.
    const size_t columns = std::min<size_t>(settings.fields.size(), groups ? 1 : SIZE_MAX);
    for (size_t i = 0; i < columns; i++) {
        const ReportField& field = settings.fields[i];
        addEdge(
            {FieldWidth, sheet.x(field.column.right) + !field.isShown(), sheet.x(field.column.left), inside.right, i},
            groups ? settings.groupsAcross > 1 : i + 1 < columns);
    }
    if (groups && columns && settings.fieldNamesAsLabels)
        addEdge({LabelWidth, inside.left + sheet.width(settings.labelWidth), inside.left, inside.right}, true);

    const int firstEnd = inside.top + sheet.height(firstHeight);
    // With a first height of zero, or a first row that reaches the bottom margin, there is nothing
    // below it to drag.
    if (!firstHeight || firstEnd >= inside.bottom)
        return;
    if (groups && sheet.gutters().cy)
        guides.push_back({GroupHeight, inside.top + sheet.height(settings.groupHeight), inside.top, inside.bottom});
    guides.push_back({RowGutter, firstEnd + sheet.gutters().cy, firstEnd, inside.bottom - 1});
}

// In page units.
int lengthOf(const Sheet& sheet, const Guide& guide)
{
    // The bottom and right margins grow as their position falls, so they count from the far edge
    // of the paper. The rest count from the guide's least position.
    const int pixels = guide.kind == BottomMargin ? sheet.area.bottom - guide.position
        : guide.kind == RightMargin               ? sheet.area.right - guide.position
                                                  : guide.position - guide.least;
    const SIZE paper = GetPrinterPageSize(sheet.paper);
    // 50 pixels on a sheet drawn 600 wide, for paper 12240 units wide, give 50 * 12240 / 600 =
    // 1020. One pixel is about 20 units there, so finer values cannot be dragged.
    return std::max(pixels, 0) * (guide.isVertical() ? paper.cx : paper.cy)
        / (guide.isVertical() ? widthOf(sheet.area) : heightOf(sheet.area));
}

bool ensureCustomMargins(const Paper& paper)
{
    if (settings.scaling() == Scaling::CustomMargins)
        return true;
    if (RuntimeMessageBox(RuntimeText::UseCustomMargins, MB_OKCANCEL | MB_ICONQUESTION) != IDOK)
        return false;
    settings.setScaling(Scaling::CustomMargins);
    // All four margins start from the printer's, as the drag that follows sets just one of them.
    settings.customMargins = GetPrinterMargins(paper);
    return true;
}

}

bool Guide::isVertical() const { return facts[size_t(kind)].vertical; }

std::vector<Guide> guidesOf(const Sheet& sheet, const SheetContents& contents)
{
    const RECT paper = sheet.area, inside = sheet.printable();
    // Each margin stops one pixel short of its opposite, so a drag cannot make the printable area
    // vanish: if that runs from 40 to 360, the top may go down to 359 and the bottom up to 41.
    // Margins also come first in the list, and guideAt takes the first hit, so they win over the
    // guides added below.
    std::vector<Guide> guides = {
        {TopMargin, inside.top, paper.top, inside.bottom - 1},
        {BottomMargin, inside.bottom, inside.top + 1, paper.bottom - 1},
        {LeftMargin, inside.left, paper.left, inside.right - 1},
        {RightMargin, inside.right, inside.left + 1, paper.right - 1},
    };
    if (settings.printsPages())
        addPageGuides(guides, sheet, contents.arrangement);
    else
        addReportGuides(guides, sheet, contents.firstHeight);
    return guides;
}

void DrawMarginGuides(const Sheet& sheet, std::span<const Guide> guides)
{
    const HBRUSH black = GetStockObject(BLACK_BRUSH);
    for (Guide guide : guides) {
        // Off the frames of the pages.
        const bool lower = guide.kind == TopMargin && settings.printsPages();
        if (const RECT line = lineOf(sheet, guide); !facts[size_t(guide.kind)].dotted)
            FillRect(sheet.device, &line, black);
        else
            invertGuide(sheet, {guide.kind, guide.position + lower, 0, 0});
        if (guide.isMargin())
            for (const RECT& handle : handlesOf(sheet, guide))
                FillRect(sheet.device, &handle, black);
    }
}

void invertGuide(const Sheet& sheet, const Guide& guide)
{
    constexpr uint16_t rows[] = {0xAAAA, 0x5555, 0xAAAA, 0x5555, 0xAAAA, 0x5555, 0xAAAA, 0x5555};
    const HBITMAP everyOtherPixel = CreateBitmap(8, 8, 1, 1, rows);
    const HBRUSH brush = CreatePatternBrush(everyOtherPixel);
    const HGDIOBJ before = SelectObject(sheet.device, brush);
    const RECT line = lineOf(sheet, guide);
    // PATINVERT is an exclusive or, so the same call at the same position restores the pixels. The
    // preview moves a dragged line that way without painting the sheet again.
    PatBlt(sheet.device, line.left, line.top, widthOf(line), heightOf(line), PATINVERT);
    // The brush must leave the device before it is deleted, as GDI does not free a selected one.
    SelectObject(sheet.device, before);
    DeleteObject(brush);
    DeleteObject(everyOtherPixel);
}

std::optional<Guide> guideAt(const Sheet& sheet, std::span<const Guide> guides, POINT point)
{
    const auto isHit = [&](const Guide& guide) {
        if (guide.isMargin())
            return std::ranges::any_of(handlesOf(sheet, guide), [&](const RECT& h) { return PtInRect(&h, point); });
        const auto [left, top, right, bottom] = lineOf(sheet, guide);
        return PtOnLine(left, top, right - 1, bottom - 1, point.x, point.y, hitWidth) != 0;
    };
    const auto hit = std::ranges::find_if(guides, isHit);
    return hit == guides.end() ? std::nullopt : std::optional(*hit);
}

void ShowGuideStatus(const Sheet& sheet, const Guide& guide)
{
    const MeasureUnit unit = state.metricUnits ? MeasureUnit::Centimetres : MeasureUnit::Inches;
    // ApplyGuideDrag uses the same lengthOf, so the status bar shows what a drop here would store.
    const std::string text = runtimeText(facts[size_t(guide.kind)].label) + FormatMeasure(lengthOf(sheet, guide), unit);
    SetStatusText(mainViewer(), text.c_str());
}

void ApplyGuideDrag(const Sheet& sheet, const Guide& guide)
{
    // If the user declines, no setting changes, and the next painting puts the guide back where it
    // was.
    if (guide.isMargin() && !ensureCustomMargins(sheet.paper))
        return;
    PrintSettings& s = settings;
    // Indexed by Guide::Kind, so the order must follow its first six kinds. The three after them
    // are dealt with before this is used.
    uint16_t* const plain[] = {&s.customMargins.top,   &s.customMargins.bottom, &s.customMargins.left,
                               &s.customMargins.right, &s.gutterWidth,          &s.gutterHeight};
    const int length = lengthOf(sheet, guide);
    if (guide.kind == FieldWidth)
        SetReportColumnWidth(guide.column, length);
    else if (guide.kind == LabelWidth || guide.kind == GroupHeight)
        (guide.kind == LabelWidth ? s.labelWidth : s.groupHeight) = int16_t(length);
    else
        *plain[size_t(guide.kind)] = uint16_t(length);
    s.changed = true;
}

}
