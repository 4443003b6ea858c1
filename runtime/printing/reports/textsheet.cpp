// Texts of fields, and labels, on a sheet. The context is mapped to page units; on the printer
// the text engine sets that aside and converts by itself.

#include "runtime/printing/printreport.h"

#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/font.h"
#include "runtime/shared/state.h"

namespace runtime {
namespace {

// In page units.
POINT GetPrinterOffset(const Paper& paper)
{
    const Margins border = GetPrinterMargins(paper);
    return {border.left, border.top};
}

HFONT makeFont(const FDESC& font)
{
    return CreateFont(font.size, 0, 0, 0, font.style & FDESC::Bold ? FW_BOLD : FW_NORMAL,
                      !!(font.style & FDESC::Italic), !!(font.style & FDESC::Underline),
                      !!(font.style & FDESC::Strikeout), font.charset, 0, 0, 0, font.pitchAndFamily,
                      std::string(font.face()).c_str());
}

}

TextSheet::TextSheet(const Sheet& sheet)
    : sheet_(sheet), savedState_(SaveDC(sheet.device)), labelFont_(makeFont(state.newObjectDefaults.font))
{
    const HDC device = sheet.device;
    InitMetrics(device, 0, 0, 100, !sheet.isPreview());
    SetMapMode(device, MM_ANISOTROPIC);
    const SIZE paper = GetPrinterPageSize(sheet.paper);
    SetWindowExtEx(device, paper.cx, paper.cy, nullptr);
    SetViewportExtEx(device, widthOf(sheet.area), heightOf(sheet.area), nullptr);
    SetViewportOrgEx(device, sheet.area.left, sheet.area.top, nullptr);
    SetBkMode(device, TRANSPARENT);
    if (!sheet.isPreview()) {
        offset_ = GetPrinterOffset(sheet.paper);
        SetViewportOrgEx(device, 0, 0, nullptr);
    }
}

TextSheet::~TextSheet()
{
    RestoreDC(sheet_.device, savedState_);
    DeleteObject(labelFont_);
}

ReportCell TextSheet::SetupReportCell(ReportCell cell) const
{
    OffsetRect(&cell.bounds, -offset_.x, -offset_.y);
    cell.device = sheet_.device;
    cell.toScreen = sheet_.isPreview();
    cell.reduced = sheet_.mode == OutputMode::WholeSheet;
    return cell;
}

Result<int> TextSheet::measure(VALUE field, int width, bool oneLine) const
{
    ReportCell cell = SetupReportCell({});
    cell.bounds = {0, 0, width, INT16_MAX};
    cell.oneLine = oneLine;
    const MetricsKept metrics;
    TRY(sendMessage(sheet_.view, field, StoreMessage::FieldPrintLayout, &cell, sheet_.device));
    TRY(sendMessage(sheet_.view, field, StoreMessage::FieldPrintEnd, &cell, sheet_.device));
    return cell.bounds.bottom;
}

Status TextSheet::DrawReportCell(VALUE field, ReportCell& wanted) const
{
    const MetricsKept metrics;
    ReportCell measured = SetupReportCell(wanted), cell = measured;
    TRY(sendMessage(sheet_.view, field, StoreMessage::FieldPrintLayout, &measured, sheet_.device));
    const AtExit end([&] { (void)sendMessage(sheet_.view, field, StoreMessage::FieldPrintEnd, &cell, sheet_.device); });
    cell.drawn = cell.bounds;
    TRY(sendMessage(sheet_.view, field, StoreMessage::FieldPrintDraw, &cell, sheet_.device));
    wanted.bounds.bottom = cell.bounds.bottom + offset_.y;
    wanted.nextLine = cell.nextLine;
    return Status::Ok;
}

int TextSheet::labelSize() const { return std::abs(state.newObjectDefaults.font.size); }

int TextSheet::labelLineHeight() const
{
    TEXTMETRIC metrics;
    SelectObject(sheet_.device, labelFont_);
    GetTextMetrics(sheet_.device, &metrics);
    return metrics.tmAscent + metrics.tmDescent;
}

void TextSheet::DrawReportLabel(const std::string& text, POINT corner, int width, LabelAt at) const
{
    SelectObject(sheet_.device, labelFont_);
    SetTextColor(sheet_.device, RGB(0, 0, 0));
    int length = int(text.size());
    SIZE extent;
    while (length > 0 && GetTextExtentPoint32(sheet_.device, text.data(), length, &extent) && extent.cx > width)
        length--;
    const int spare = width - extent.cx;
    corner.x += at == LabelAt::Right ? spare : at == LabelAt::Middle ? spare / 2 : 0;
    TextOut(sheet_.device, corner.x - offset_.x, corner.y - offset_.y, text.data(), length);
}

void TextSheet::drawRule(int left, int right, int y) const
{
    SelectObject(sheet_.device, GetStockObject(BLACK_PEN));
    MoveToEx(sheet_.device, left - offset_.x, y - offset_.y, nullptr);
    LineTo(sheet_.device, right - offset_.x, y - offset_.y);
}

}
