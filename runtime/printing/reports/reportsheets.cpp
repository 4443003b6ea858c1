// Sheets of a report. Every sheet gets further: at its top a line is printed even when it is too
// tall, and a sheet without room for any fails.
//
// Conditions are scripts, which may paint windows: neither the next record nor a message is
// looked for while a TextSheet lives.

#include "runtime/printing/printreport.h"

#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "runtime/printing/inner/printjob.h"

#include <algorithm>
#include <ranges>

namespace runtime {
namespace {

constexpr int leastCellHeight = 2;

bool hasNoText(VALUE field)
{
    const Result<ARG> length = getProperty(0, field, Property::TextLength);
    return length && *length == 0;
}

}

// Answers where the rows begin.
int ReportPrintout::drawColumnLabels(const TextSheet& text, int top) const
{
    const int bottom = top + 2 * text.labelSize();
    for (size_t i = 0; i < fields_.size(); i++) {
        const ShortRect& column = fields_[i].column;
        if (!fields_[i].isShown())
            continue;
        const Reference field = fieldOfRecord(i);
        const ARG alignment = field ? getProperty(0, *field, Property::TextAlignment).valueOr(0) : 0;
        text.DrawReportLabel(fields_[i].name(), {column.left, top}, column.width(), LabelAt(alignment));
        text.drawRule(column.left, column.right, bottom - text.labelSize() / 2);
    }
    return bottom;
}

Result<bool> ReportPrintout::prepareSheet()
{
    if (!std::exchange(begun_, true))
        TRY(nextRecord());
    return bool(record_);
}

Status ReportPrintout::draw(Sheet& sheet)
{
    TRY(DrawHeaderFooter(sheet));
    if (std::ranges::none_of(fields_, &ReportField::isShown)) {
        record_ = {};
        return Status::Ok;
    }
    if (const RECT area = sheet.inside(); heightOf(area) < leastCellHeight || widthOf(area) < 1)
        return Status::PrintingFailed;
    firstHeight_ = 0;
    RefreshReportLabels();
    return settings.style == PrintStyle::Groups ? LayoutReportGroups(sheet) : LayoutReportColumns(sheet);
}

Status ReportPrintout::nextRecord()
{
    TRY_SET(record_, selection_->NextSelectedPage());
    continues_ = false;
    nextLines_.clear();
    for (size_t i = 0; record_ && i < fields_.size(); i++)
        nextLines_.push_back(fields_[i].isShown() && fieldOfRecord(i) ? 0 : ReportCell::allPrinted);
    return Status::Ok;
}

void ReportPrintout::RefreshReportLabels()
{
    for (size_t i = 0; i < fields_.size(); i++)
        if (const Reference field = fieldOfRecord(i))
            ReportFieldName(*field, fields_[i]);
}

// Empty for one that the background doesn't have.
Reference ReportPrintout::fieldOfRecord(size_t index) const
{
    Result<Reference> field =
        askReference(CdbCreateGraphicRef, *record_, ObjectClass::RecordField, ObjectBy::Id, ARG{fields_[index].id});
    return field ? std::move(*field) : Reference();
}

bool ReportPrintout::isComplete() const
{
    return std::ranges::count(nextLines_, ReportCell::allPrinted) == std::ssize(nextLines_);
}

Status ReportPrintout::LayoutReportColumns(const Sheet& sheet)
{
    const RECT area = sheet.inside();
    const int top = settings.fieldNamesAsLabels ? drawColumnLabels(TextSheet(sheet), area.top) : area.top;
    if (area.bottom - top < leastCellHeight)
        return Status::PrintingFailed;
    for (int y = top; record_ && !userCancels(sheet);) {
        {
            const TextSheet text(sheet);
            if (!text)
                return Status::NoMemory;
            if (y > top) {
                TRY_SET(const int height, MeasureReportRow(text));
                if (y + std::max(height, leastCellHeight) >= area.bottom)
                    break;
            }
            TRY_SET(const int bottom, drawRow(text, y, area.bottom, y == top));
            if (y == top)
                firstHeight_ = bottom - area.top;
            y = bottom + settings.gutterHeight;
        }
        if (!isComplete())
            break;
        TRY(nextRecord());
    }
    return Status::Ok;
}

Result<int> ReportPrintout::MeasureReportRow(const TextSheet& text) const
{
    int tallest = 0;
    for (size_t i = 0; i < nextLines_.size(); i++) {
        if (nextLines_[i] == ReportCell::allPrinted)
            continue;
        TRY_SET(const int height, text.measure(*fieldOfRecord(i), fields_[i].column.width(), settings.clipText));
        tallest = std::max(tallest, height);
    }
    return tallest;
}

// Answers the bottom of its tallest cell.
Result<int> ReportPrintout::drawRow(const TextSheet& text, int top, int bottom, bool atTop)
{
    int lowest = top;
    for (size_t i = 0; i < nextLines_.size(); i++) {
        if (nextLines_[i] == ReportCell::allPrinted)
            continue;
        const ShortRect& column = fields_[i].column;
        ReportCell cell{.bounds = {column.left, top, column.right, bottom},
                        .drawn = {},
                        .nextLine = nextLines_[i],
                        .oneLine = settings.clipText != 0,
                        .forceLine = atTop};
        TRY(text.DrawReportCell(*fieldOfRecord(i), cell));
        nextLines_[i] = cell.nextLine;
        lowest = std::max(lowest, cell.bounds.bottom);
    }
    return lowest;
}

Status ReportPrintout::LayoutReportGroups(const Sheet& sheet)
{
    const RECT area = sheet.inside();
    const ShortRect column = fields_.front().column;
    const int stride = column.right - area.left + settings.gutterWidth;
    int height = settings.groupHeight;
    for (int across = 0, y = area.top; record_ && across < settings.groupsAcross && !userCancels(sheet);) {
        {
            const TextSheet text(sheet);
            if (!text)
                return Status::NoMemory;
            // Clipped groups are all as tall as the first.
            if (!continues_ && !settings.groupHeight && !(settings.clipText && height)) {
                TRY_SET(height, measureGroup(text));
            }
            const bool atTop = y == area.top;
            if (!atTop && y + std::max(height, leastCellHeight) > area.bottom) {
                across++, y = area.top;
                continue;
            }
            const int bottom = continues_ ? area.bottom : std::min(y + height, area.bottom);
            TRY_SET(const int used, drawGroup(text, across * stride, y, bottom, atTop));
            if (!firstHeight_)
                firstHeight_ = bottom - y;
            y = (continues_ ? used : bottom) + settings.gutterHeight;
            continues_ = !isComplete() && bottom == area.bottom;
        }
        if (continues_)
            across++, y = area.top;
        else
            TRY(nextRecord());
    }
    return Status::Ok;
}

Result<int> ReportPrintout::measureGroup(const TextSheet& text) const
{
    const int least = settings.fieldNamesAsLabels ? text.labelLineHeight() : 0;
    int sum = 0;
    for (size_t i = 0; i < nextLines_.size(); i++) {
        if (nextLines_[i] == ReportCell::allPrinted)
            continue;
        TRY_SET(const int height, text.measure(*fieldOfRecord(i), fields_.front().column.width(), settings.clipText));
        sum += std::max(height, least);
    }
    return sum;
}

// So far to the right of the first group. Answers the bottom of its last field.
Result<int> ReportPrintout::drawGroup(const TextSheet& text, int shift, int top, int bottom, bool atTop)
{
    const ShortRect column = fields_.front().column;
    const int least = settings.fieldNamesAsLabels ? text.labelLineHeight() : 0;
    int y = top;
    for (size_t i = 0; i < nextLines_.size() && bottom - y >= leastCellHeight; i++) {
        if (nextLines_[i] == ReportCell::allPrinted)
            continue;
        const Reference field = fieldOfRecord(i);
        if (settings.clipText && hasNoText(*field)) {
            nextLines_[i] = ReportCell::allPrinted;
            continue;
        }
        ReportCell cell{.bounds = {column.left + shift, y, column.right + shift, bottom},
                        .drawn = {},
                        .nextLine = nextLines_[i],
                        .oneLine = settings.clipText != 0,
                        .forceLine = atTop && y == top};
        TRY(text.DrawReportCell(*field, cell));
        if (settings.fieldNamesAsLabels && nextLines_[i] == 0 && cell.nextLine != 0) {
            const int left = cell.bounds.left - settings.gutterWidth - settings.labelWidth;
            text.DrawReportLabel(fields_[i].name(), {left, y}, settings.labelWidth);
        }
        nextLines_[i] = cell.nextLine;
        if (cell.nextLine != ReportCell::allPrinted)
            return bottom;
        y += std::max(heightOf(cell.bounds), least);
    }
    return y;
}

}
