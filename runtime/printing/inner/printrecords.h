// The print settings, as the runtime holds them and as books store them. Read next: printsheet.h
// (paper, sheets and the pages that go on them), printjob.h, printreport.h, printdialogs.h.
//
// There is one set for the runtime. SettingsInUse loads it from a book; whoever changes it saves it there.
#pragma once

#include "base/value/value.h"
#include "common/records.h"
#include "common/types.h"

#include <optional>
#include <string>
#include <vector>

namespace runtime {

enum class PrintStyle : uint16_t { Pages = 1, Columns = 2, Groups = 3 };
enum class Scaling : uint8_t { CustomMargins = 0, ActualSize = 1, PrinterMargins = 2 };
enum class OutputMode : uint16_t { WholeSheet = 0, FullSize = 1, Printer = 2 };

enum class PageRange : int16_t {
    // What settings hold until a dialog has been used. They select all pages.
    PagesUnchosen = 2,
    ReportWithCondition = 2,
    ReportUnchosen = 3,
    PagesWithCondition = 4,
    // The numbers of their buttons.
    ThisPage = 2700,
    Where = 2701,
    Background = 2702,
    FromTo = 2703,
    All = 2704,
};

constexpr int mostPagesOnSheet = 32, mostGroupsAcross = 4;
constexpr size_t longestFieldName = 32;

struct Margins {
    uint16_t left = 0, right = 0, top = 0, bottom = 0;

    static constexpr void layout(auto& bytes, auto& m) { bytes.fields(m.left, m.right, m.top, m.bottom); }
};

struct ShortRect {
    int16_t left = 0, top = 0, right = 0, bottom = 0;

    static constexpr void layout(auto& bytes, auto& r) { bytes.fields(r.left, r.top, r.right, r.bottom); }
    static ShortRect of(const RECT& rect);

    int width() const { return right - left; }
};

// A record field that reports print.
struct ReportField {
    static constexpr uint32_t endOfTable = 0xFFFFFFFF;
    static constexpr uint8_t ownName = 2;  // else "ID n"

    uint32_t id = 0;
    ShortRect bounds;  // on its background
    ShortRect column;  // from the corner of the paper
    uint8_t flags = 0;
    char nameBytes[longestFieldName + 1] = {};
    int16_t chosenByName = 0;

    static constexpr void layout(auto& bytes, auto& f)
    {
        bytes.fields(f.id, f.bounds, f.column, f.flags, f.nameBytes, f.chosenByName);
    }

    std::string name() const { return {nameBytes, strnlen(nameBytes, longestFieldName)}; }
    bool isShown() const { return column.width() > 1; }
};
static_assert(storedSize<ReportField>() == 56);

// As it is made, it holds the defaults. Lengths are page units.
struct StoredSettings {
    PageRange pageRange = PageRange::PagesUnchosen, reportRange = PageRange::ReportUnchosen;
    uint16_t firstPage = 0, lastPage = 0;  // from 0
    int16_t down = 1, across = 1;
    int16_t groupWidth = 0, groupHeight = 0;  // 0: as the fields need
    int16_t pageBitmap = 0;
    int16_t groupsAcross = 1;
    int16_t fieldCount = 0;
    uint8_t fieldNamesAsLabels = 1;
    uint8_t flags = 0;
    uint32_t currentPageId = 0;
    Margins customMargins{1440, 1440, 1440, 1440};
    uint16_t gutterWidth = 360, gutterHeight = 360;
    uint32_t headerId = 0, footerId = 0;
    int16_t headerPresent = 0, footerPresent = 0;
    PrintStyle style = PrintStyle::Pages;
    OutputMode outputMode = OutputMode::WholeSheet;
    uint8_t borders = 1, clipText = 0, showMargins = 0;
    int16_t labelWidth = 2160;
    uint16_t reserved[6] = {};

    static constexpr void layout(auto& bytes, auto& s)
    {
        bytes.unused(1);
        bytes.fields(s.pageRange, s.reportRange, s.firstPage, s.lastPage);
        bytes.fields(s.reserved[0], s.reserved[1], s.reserved[2], s.reserved[3], s.down, s.across);
        bytes.unused(24);  // sheet, gutters and printable area in the pixels of some device, and an address
        bytes.fields(s.groupWidth, s.groupHeight, s.reserved[4], s.pageBitmap, s.groupsAcross, s.fieldCount);
        bytes.fields(s.reserved[5], s.fieldNamesAsLabels, s.flags, s.currentPageId, s.customMargins);
        bytes.fields(s.gutterWidth, s.gutterHeight);
        bytes.unused(8);  // where the header lay on some sheet, and then the footer
        bytes.fields(s.headerId);
        bytes.unused(8);
        bytes.fields(s.footerId, s.headerPresent, s.footerPresent);
        bytes.fields(s.style, s.outputMode, s.borders, s.clipText, s.showMargins, s.labelWidth);
    }

    static constexpr uint8_t scalingBits = 7;
    Scaling scaling() const { return Scaling(flags & scalingBits); }
    void setScaling(Scaling scaling) { flags = (flags & ~scalingBits) | uint8_t(scaling); }
    bool printsPages() const { return style == PrintStyle::Pages; }
    PageRange& range() { return printsPages() ? pageRange : reportRange; }
};
static_assert(storedSize<StoredSettings>() == 114);

struct PrintSettings : StoredSettings {
    std::string condition;
    std::vector<ReportField> fields;
    bool changed = false;  // by a dialog or the preview, and not in the book yet
    VALUE book = noValue;  // only compared; noValue: they aren't in use
};

extern PrintSettings settings;

// The settings are those of the current viewer's book for as long as it lives. Scripts of other books that come to
// their turn meanwhile, amid a dialog or between two sheets, have those of their own.
class [[nodiscard]] SettingsInUse {
public:
    SettingsInUse();
    ~SettingsInUse();
    SettingsInUse(const SettingsInUse&) = delete;
    SettingsInUse& operator=(const SettingsInUse&) = delete;

private:
    std::optional<PrintSettings> others_;
};

constexpr bool isArrangement(int across, int down)
{
    return across >= 1 && down >= 1 && int64_t{across} * down <= mostPagesOnSheet;
}

// In the book that they belong to. WrongState: the current viewer shows another one.
Status SavePrintSettings();
// Which pages he prints is remembered, too, but doesn't make the book one that he is asked to save.
void saveChangedSettings();

// Checks them against the paper, and may ask the user: false when he keeps the old ones.
Result<bool> setCustomMargins(int left, int right, int top, int bottom);
enum class Hears { User, Script };
// False: he or it has been told what is wrong with it.
bool conditionCompiles(const std::string& text, Hears who = Hears::User);

}
