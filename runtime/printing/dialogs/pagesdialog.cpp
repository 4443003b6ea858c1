// The dialog "Print Pages".

#include "runtime/printing/inner/printdialogs.h"

#include "common/guards.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

// Lets the user choose which pages to print and how many go on one sheet. The range buttons and
// the two number fields drive each other: choosing a range fills the fields, and typing in a field
// chooses the range from-to. accept turns the result into settings for the print job. Page numbers
// count from 0 in the members and the settings, but from 1 in the fields. The lines of
// arrangementList are little sheets drawn here, which turn with the orientation of the paper.
constexpr uint16_t pagesTemplate = 725;
enum Control { fromField = 2705, toField = 2706, deviceLabel = 2720, arrangementList = 2721 };

// Across and down on portrait paper; landscape has them the other way round.
constexpr SIZE arrangements[] = {{1, 1}, {1, 2}, {2, 2}, {2, 4}, {2, 8}, {4, 8}};

class PagesDialog : public RangeDialog {
public:
    PagesDialog() : RangeDialog(true, deviceLabel) {}

private:
    bool open() override;
    void command(int id, int notice) override;
    intptr_t handle(uint32_t message, WPARAM, LPARAM lParam) override;
    void choose(PageRange wanted) override;
    bool accept() override;
    void followSettings() override;

    SIZE arrangementOf(size_t index) const;
    void drawArrangement(const DRAWITEMSTRUCT& line) const;
    std::optional<int> numberIn(int field, int whenEmpty) const;
    bool readFromTo();

    const int currentPage_ = currentViewer().pageIndex, lastPage_ = pageCount() - 1;
    // A stored range is cut to the pages there are now: with five pages a stored last index of 9
    // becomes 4.
    int from_ = std::min<int>(settings.firstPage, lastPage_), to_ = std::min<int>(settings.lastPage, lastPage_);
    bool portrait_ = true;
    // Up while choose fills the fields, so that command does not take this for typing.
    bool writesRange_ = false;
};

bool PagesDialog::open()
{
    // Without pages lastPage_ is -1 and no range makes sense, so the dialog ends at once.
    if (lastPage_ < 0)
        return EndDialog(window, 0);
    // Must come before the loop below, since it sets portrait_, by which arrangementOf turns the
    // entries.
    followSettings();
    RECT list;
    GetClientRect(item(arrangementList), &list);
    send(arrangementList, LB_SETITEMHEIGHT, 0, list.bottom);
    // The columns share the width but get no wider than the list is high: 300 by 60 gives min(60,
    // 300 / 6) = 50.
    send(arrangementList, LB_SETCOLUMNWIDTH, std::min(list.bottom, list.right / int(std::size(arrangements))));
    int chosen = LB_ERR;  // of an arrangement that only scripts can choose
    for (size_t index = 0; index < std::size(arrangements); index++) {
        send(arrangementList, LB_ADDSTRING, 0, index);
        if (arrangementOf(index) == SIZE{settings.across, settings.down})
            chosen = int(index);
    }
    send(arrangementList, LB_SETCURSEL, ARG(chosen));
    return openWith(settings.pageRange);
}

void PagesDialog::command(int id, int notice)
{
    // An emptied field leaves the range as it is, because choosing from-to would write the old
    // number back into it.
    if (id != fromField && id != toField)
        RangeDialog::command(id, notice);
    else if (notice == EN_CHANGE && !writesRange_ && !GetDlgItemText(window, id).empty())
        checkRange(PageRange::FromTo);
}

intptr_t PagesDialog::handle(uint32_t message, WPARAM, LPARAM lParam)
{
    const auto* const line = pointerIn<const DRAWITEMSTRUCT>(lParam);
    // The message is tested first, since lParam points to such a structure only for WM_DRAWITEM.
    // An empty list has -1 as itemID, which is unsigned and so past the end. A mere change of
    // focus draws nothing.
    if (message != WM_DRAWITEM || line->itemID >= std::size(arrangements) || line->itemAction == ODA_FOCUS)
        return 0;
    drawArrangement(*line);
    return 1;
}

void PagesDialog::choose(PageRange wanted)
{
    // A range by condition shows the whole book, as all pages does. From-to keeps the numbers held
    // so far.
    if (wanted != PageRange::FromTo) {
        from_ = wanted == PageRange::ThisPage ? currentPage_ : 0;
        to_ = wanted == PageRange::ThisPage ? currentPage_ : lastPage_;
    }
    // Must be up before the writes: SetDlgItemInt sends EN_CHANGE at once, and command would
    // answer by switching to from-to.
    const Replaced writing(writesRange_, true);
    SetDlgItemInt(window, fromField, uint32_t(from_ + 1), true);
    SetDlgItemInt(window, toField, uint32_t(to_ + 1), true);
    RangeDialog::choose(wanted);
    if (wanted == PageRange::FromTo)
        focusOn(fromField);
}

bool PagesDialog::accept()
{
    if (range == PageRange::FromTo && !readFromTo()) {
        focusOn(fromField);
        return false;
    }
    if (range == PageRange::Where && !takeCondition())
        return false;
    if (range == PageRange::Where)
        from_ = 0, to_ = lastPage_;
    PrintSettings& s = settings;
    const int line = selectedLine(arrangementList);
    // With no line selected the arrangement in the settings stays, so opening the dialog does not
    // lose one that is not listed.
    const auto [across, down] = line == LB_ERR ? SIZE{s.across, s.down} : arrangementOf(size_t(line));
    // Compared before the new values are stored, and with |= so that a change noted earlier is
    // kept.
    s.changed |= s.across != across || s.down != down;
    s.pageRange = range;
    s.firstPage = uint16_t(from_);
    s.lastPage = uint16_t(to_);
    s.across = int16_t(across);
    s.down = int16_t(down);
    s.style = PrintStyle::Pages;
    return true;
}

void PagesDialog::followSettings()
{
    const std::optional<Paper> paper = currentPaper();
    // An unknown paper counts as portrait.
    portrait_ = !paper || IsPortraitPaper(*paper);
    enable({arrangementList}, settings.scaling() != Scaling::ActualSize);
    // The little sheets show both the orientation and whether the list is enabled, so they must be
    // drawn anew.
    InvalidateRect(item(arrangementList), nullptr, true);
}

SIZE PagesDialog::arrangementOf(size_t index) const
{
    const SIZE upright = arrangements[index];
    // On landscape paper {2, 4} becomes 4 across and 2 down.
    return portrait_ ? upright : SIZE{upright.cy, upright.cx};
}

// A little sheet with its pages.
void PagesDialog::drawArrangement(const DRAWITEMSTRUCT& line) const
{
    const auto brush = [](int colour) { return GetSysColorBrush(colour); };
    const bool enabled = IsWindowEnabled(line.hwndItem);
    RECT sheet = line.rcItem;
    FillRect(line.hDC, &sheet, brush(line.itemState & ODS_SELECTED && enabled ? COLOR_HIGHLIGHT : COLOR_WINDOW));
    InflateRect(&sheet, -2, -2);
    // Takes a quarter off one side, so that a square becomes a sheet of about 3 by 4: at a height
    // of 60 each edge moves in by (60 - 45) / 2 = 7.
    const int narrower = (heightOf(sheet) - MulDiv(heightOf(sheet), 3, 4)) / 2;
    InflateRect(&sheet, portrait_ ? -narrower : 0, portrait_ ? 0 : -narrower);
    FillRect(line.hDC, &sheet, GetStockObject(WHITE_BRUSH));
    FrameRect(line.hDC, &sheet, brush(enabled ? COLOR_WINDOWTEXT : COLOR_GRAYTEXT));

    constexpr int margin = 3;
    const auto [across, down] = arrangementOf(line.itemID);
    const SIZE cell{(widthOf(sheet) - 2 * margin) / across, (heightOf(sheet) - 2 * margin) / down};
    // Centres what is left over from the division into whole pixels: a sheet 45 wide with 2 across
    // has cells of (45 - 6) / 2 = 19 and starts at (45 - 38 + 1) / 2 = 4.
    const POINT first{sheet.left + (widthOf(sheet) - across * cell.cx + 1) / 2,
                      sheet.top + (heightOf(sheet) - down * cell.cy + 1) / 2};
    for (int index = 0; index < across * down; index++) {
        const POINT at{first.x + index % across * cell.cx, first.y + index / across * cell.cy};
        // One pixel less each way leaves a gap between neighbours.
        const RECT page{at.x, at.y, at.x + cell.cx - 1, at.y + cell.cy - 1};
        FillRect(line.hDC, &page, brush(COLOR_BTNSHADOW));
    }
}

// Gives the number, whenEmpty for an empty field, and nothing for any other text.
std::optional<int> PagesDialog::numberIn(int field, int whenEmpty) const
{
    bool isNumber = false;
    const int number = int(GetDlgItemInt(window, field, &isNumber, true));
    return isNumber ? number : GetDlgItemText(window, field).empty() ? std::optional(whenEmpty) : std::nullopt;
}

bool PagesDialog::readFromTo()
{
    const std::optional<int> from = numberIn(fromField, 1), to = numberIn(toField, lastPage_ + 1);
    // A start past the end is refused, but an end past it is cut below: with 5 pages, 6 to 9 is
    // refused, while 3 to 9 gives from_ 2 and to_ 4.
    if (!from || !to || *from < 1 || *to < *from || *from > lastPage_ + 1) {
        RuntimeMessageBox(from && to ? RuntimeText::BadPageRange : RuntimeText::NotANumber, MB_ICONEXCLAMATION);
        return false;
    }
    from_ = *from - 1;
    to_ = std::min(*to - 1, lastPage_);
    return true;
}

}

PrintChoice runPrintPagesDialog(HWND owner)
{
    const PrintChoice choice{PagesDialog().run(owner, pagesTemplate)};
    // This also drops a change noted in an earlier round, when a preview came between that and
    // cancelling.
    if (choice == PrintChoice::Cancel)
        settings.changed = false;
    return choice;
}

}
