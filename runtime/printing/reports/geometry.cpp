// Where the columns and groups of a report lie. One factor stretches or shrinks all widths.

#include "runtime/printing/printreport.h"

#include <algorithm>
#include <functional>

namespace runtime {
namespace {

float factorFor(int room, int wanted)
{
    constexpr float leastFactor = 0.01f;
    const float factor = wanted ? float(room) / float(wanted) : 1;
    return factor < leastFactor ? 1 : factor;
}

// Gutters and labels leave the texts a third at least.
bool isTooMuch(int taken, int room) { return taken > 0 && 3 * (room - taken) < room; }

int scaledWidth(const ReportField& field, float factor)
{
    return int(std::clamp(factor * float(field.column.width()), 1.f, float{INT16_MAX}));
}

// Columns without a width stay hidden, unless none has one.
void fitColumns(const RECT& area)
{
    std::vector<ReportField*> shown;
    for (ReportField& field : settings.fields)
        if (field.isShown())
            shown.push_back(&field);
    if (shown.empty()) {
        settings.gutterWidth = 0;
        for (ReportField& field : settings.fields)
            shown.push_back(&field);
    }
    const int gaps = int(shown.size()) - 1, room = widthOf(area);
    while (isTooMuch(gaps * settings.gutterWidth, room))
        settings.gutterWidth /= 2;
    int sum = 0;
    for (const ReportField* const field : shown)
        sum += field->column.width();

    const float factor = factorFor(room - gaps * settings.gutterWidth, sum);
    int x = area.left;
    for (ReportField& field : settings.fields) {
        const bool isShown = std::ranges::count(shown, &field);
        const int width = isShown ? scaledWidth(field, factor) : 1;
        field.column = ShortRect::of({x, area.top, x + width, area.bottom});
        if (isShown)
            x += width + settings.gutterWidth;
    }
}

// The column of the first field stands for the group.
void fitGroups(const RECT& area)
{
    PrintSettings& s = settings;
    ReportField& first = s.fields.front();
    if (s.groupWidth)
        first.column = ShortRect::of({0, 0, s.groupWidth, 0});
    const int room = widthOf(area), labelled = s.fieldNamesAsLabels ? s.groupsAcross : 0;
    const auto gutters = [&] { return (s.groupsAcross - 1 + labelled) * s.gutterWidth; };
    const auto labels = [&] { return labelled * s.labelWidth; };
    while (isTooMuch(gutters() + labels(), room))
        if (labels() > gutters())
            s.labelWidth /= 2;
        else
            s.gutterWidth /= 2;

    const int width = scaledWidth(first, factorFor(room - labels() - gutters(), s.groupsAcross * first.column.width()));
    if (s.groupWidth)
        s.groupWidth = int16_t(width);
    const int left = area.left + (labelled ? s.labelWidth + s.gutterWidth : 0);
    first.column = ShortRect::of({left, area.top, left + width, area.bottom});
}

}

void ReportSheetGeometry(const Paper& paper)
{
    if (!settings.fields.empty())
        (settings.style == PrintStyle::Groups ? fitGroups : fitColumns)(insideMargins(paper, EffectiveMargins(paper)));
}

void SetReportColumnWidth(size_t index, int width)
{
    std::vector<ReportField>& fields = settings.fields;
    if (index >= fields.size())
        return;
    const bool groups = settings.style == PrintStyle::Groups;
    ShortRect& column = fields[groups ? 0 : index].column;
    const auto neighbour =
        std::find_if(fields.begin() + int(index) + 1, fields.end(), std::mem_fn(&ReportField::isShown));
    if (groups) {
        settings.groupWidth = int16_t(width);
    } else if (neighbour != fields.end()) {
        neighbour->column.left = int16_t(neighbour->column.left + width - column.width());
        neighbour->column.right = std::max(neighbour->column.right, neighbour->column.left);
    }
    column.right = int16_t(column.left + width);
}

}
