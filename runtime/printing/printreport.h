// The texts of fields on a sheet: reports of record fields, and the header and footer.
#pragma once

#include "base/text/reportcell.h"
#include "runtime/printing/inner/printsheet.h"

namespace runtime {

// Numbered as fields store their alignment. A justified text begins at the left.
enum class LabelAt : uint8_t { Left, Right, Middle, Justified };

// Draws on a sheet in page units from the corner of the paper.
class TextSheet {
public:
    explicit TextSheet(const Sheet& sheet);
    ~TextSheet();
    TextSheet(const TextSheet&) = delete;
    TextSheet& operator=(const TextSheet&) = delete;

    explicit operator bool() const { return bool(fonts_); }

    // The height that the field's text needs at this width.
    Result<int> measure(VALUE field, int width, bool oneLine) const;
    // Moves the cell's bottom and next line.
    Status DrawReportCell(VALUE field, ReportCell& cell) const;

    // Labels are written in the font of new text.
    int labelSize() const;
    int labelLineHeight() const;
    // As many whole characters as fit.
    void DrawReportLabel(const std::string& text, POINT corner, int width, LabelAt at = LabelAt::Left) const;
    void drawRule(int left, int right, int y) const;

private:
    ReportCell SetupReportCell(ReportCell cell) const;

    const Sheet& sheet_;
    PrinterFonts fonts_;
    POINT offset_;  // of the device's corner from the paper's
    int savedState_;
    HFONT labelFont_;
};

// The record fields of the current background. Nothing: see the script error.
std::optional<std::vector<ReportField>> CollectReportFields();
void ReportFieldName(VALUE field, ReportField& entry);

// Makes the columns or groups of the settings fill the paper between its margins. Gutter and
// labels are halved, in the settings, until there is room.
void ReportSheetGeometry(const Paper& paper);
void SetReportColumnWidth(size_t column, int width);

// One record after the other, as rows or groups. A text that a sheet has no room for goes on on the next.
class ReportPrintout : public Printout {
public:
    explicit ReportPrintout(std::unique_ptr<PageSelection> selection) : selection_(std::move(selection)) {}

    Result<bool> prepareSheet() override;
    Status draw(Sheet& sheet) override;

    // Of the first row or group of the last sheet, from the upper margin on.
    int firstHeight() const { return firstHeight_; }

private:
    Status nextRecord();
    void RefreshReportLabels();
    int drawColumnLabels(const TextSheet& text, int top) const;
    Reference fieldOfRecord(size_t index) const;
    bool isComplete() const;

    Status LayoutReportColumns(const Sheet& sheet);
    Result<int> MeasureReportRow(const TextSheet& text) const;
    Result<int> drawRow(const TextSheet& text, int top, int bottom, bool atTop);

    Status LayoutReportGroups(const Sheet& sheet);
    Result<int> measureGroup(const TextSheet& text) const;
    Result<int> drawGroup(const TextSheet& text, int shift, int top, int bottom, bool atTop);

    std::unique_ptr<PageSelection> selection_;
    std::vector<ReportField> fields_ = settings.fields;  // a script may change those between two rows
    bool begun_ = false;
    Reference record_;            // empty at the end
    std::vector<int> nextLines_;  // of each field in it
    bool continues_ = false;      // some of it is printed
    int firstHeight_ = 0;
};

// The ids of their fields on the book's hidden page.
enum class Band : uint32_t { Header = 0, Footer = 1 };
// What a band's text may hold; these are its characters too.
enum class BandItem : uint8_t { Date = 1, Time = 2, PageNumber = 3 };

int16_t& presenceOf(Band band);
// Lets the view show the hidden page, and makes both fields there if they are missing. The area is in page units.
Result<Reference> openBandField(CDBID view, Band band, SIZE area);
// What the item shows from now on, in every band.
void SetPageNumberText(VALUE field, int sheetNumber);
void SetDateTimeText(VALUE field, BandItem item);
// The next band that is drawn takes date and time anew.
void forgetDateAndTime();
// Into the margins of the sheet. Those grow where they have too little room, for what is drawn afterwards.
Status DrawHeaderFooter(Sheet& sheet);

}
