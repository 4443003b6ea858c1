// The guides of the preview: lines over the sheet that stand for settings, and may be dragged.
#pragma once

#include "runtime/printing/inner/printsheet.h"

namespace runtime {

// All in the pixels of the preview's window.
struct Guide {
    enum class Kind : uint8_t {
        TopMargin,
        BottomMargin,
        LeftMargin,
        RightMargin,
        ColumnGutter,
        RowGutter,
        LabelWidth,
        GroupHeight,
        FieldWidth,
    };

    Kind kind;
    int position;
    int least, most;    // of that
    size_t column = 0;  // of FieldWidth

    bool isMargin() const { return kind <= Kind::RightMargin; }
    bool isVertical() const;
};

// What painting a sheet has found out.
struct SheetContents {
    SheetFit arrangement;  // of pages
    int firstHeight = 0;   // of a report's first row or group, in page units
};

// In the order in which they are hit.
std::vector<Guide> guidesOf(const Sheet& sheet, const SheetContents& contents);
void DrawMarginGuides(const Sheet& sheet, std::span<const Guide> guides);
// The second time takes it away.
void invertGuide(const Sheet& sheet, const Guide& guide);
// Margins are held by the handles at their ends.
std::optional<Guide> guideAt(const Sheet& sheet, std::span<const Guide> guides, POINT point);
// What it stands for, and how large that is now.
void ShowGuideStatus(const Sheet& sheet, const Guide& guide);
void ApplyGuideDrag(const Sheet& sheet, const Guide& guide);

}
