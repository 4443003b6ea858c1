// The dialog "Print Report". Each line of its two lists holds the index of its field.

#include "runtime/printing/inner/printdialogs.h"

#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

// Chooses a report's fields and their order, its range of pages, and its style, which is columns
// or groups side by side. The two lists share out the fields: each field stands in one of them,
// and its line carries its index in fields_. Those indexes hold because the vector keeps its size
// and order while the dialog lives. Opening divides the fields by the stored settings, the buttons
// move them across, and accept reads the printed list from top to bottom into the settings.
constexpr uint16_t reportTemplate = 726;
enum Control {
    availableList = 2604,
    columnsButton = 2605,
    groupsButton = 2606,
    // The ids from oneAcross to fourAcross must be four in a row, since command and showStyle
    // count with them.
    oneAcross = 2607,
    fourAcross = 2610,
    defineButton = 2612,
    printedList = 2614,
    removeButton = 2615,
    addButton = 2616,
    clearButton = 2617,
    acrossBox = 2619,
    deviceLabel = 2715,
};

class ReportDialog : public RangeDialog {
public:
    explicit ReportDialog(std::vector<ReportField> fields) : RangeDialog(false, deviceLabel), fields_(std::move(fields))
    {
    }

private:
    bool open() override;
    void command(int id, int notice) override;
    bool accept() override;

    int lineCount(int list) const { return int(send(list, LB_GETCOUNT)); }
    void addField(int list, size_t index) const;
    void FillReportFieldList();
    void MoveReportFieldListItem(int from, int line) const;
    void followLists(int nextButton) const;
    void showStyle() const;

    std::vector<ReportField> fields_;
    // This and the count below are working copies, written back only in accept.
    bool inGroups_ = settings.style == PrintStyle::Groups;
    int groupsAcross_ = settings.groupsAcross;
};

bool ReportDialog::open()
{
    showStyle();
    FillReportFieldList();
    followLists(addButton);
    openWith(settings.reportRange);
    // False, as an answer to WM_INITDIALOG, leaves the focus where the code has put it.
    return false;
}

void ReportDialog::command(int id, int notice)
{
    if (id == addButton || (id == availableList && notice == LBN_DBLCLK)) {
        MoveReportFieldListItem(availableList, selectedLine(availableList));
        followLists(removeButton);
    } else if (id == removeButton || (id == printedList && notice == LBN_DBLCLK)) {
        MoveReportFieldListItem(printedList, selectedLine(printedList));
        // With 0 the focus stays where it is unless one of the lists has run empty.
        followLists(0);
    } else if (id == clearButton) {
        while (lineCount(printedList) > 0)
            MoveReportFieldListItem(printedList, 0);
        send(availableList, LB_SETCURSEL, 0);
        followLists(addButton);
    } else if (id == availableList || id == printedList) {
        // If a click leaves nothing selected, the last line is taken, so that the buttons have a
        // line to work on.
        if (notice == LBN_SELCHANGE && selectedLine(id) == LB_ERR)
            send(id, LB_SETCURSEL, lineCount(id) - 1);
    } else if (id == columnsButton || id == groupsButton) {
        inGroups_ = id == groupsButton;
        showStyle();
    } else if (id >= oneAcross && id <= fourAcross) {
        groupsAcross_ = id - oneAcross + 1;
        showStyle();
    } else if (id == defineButton) {
        // The dialog writes into the whereField control itself; if it is confirmed, the range must
        // follow.
        if (DefineWhereDialog(window, fields_, item(whereField)))
            choose(PageRange::Where);
    } else {
        RangeDialog::command(id, notice);
    }
}

bool ReportDialog::accept()
{
    if (range == PageRange::Where && !takeCondition())
        return false;
    const uint16_t current = currentViewer().pageIndex;
    std::vector<ReportField> chosen;
    for (int line = 0; line < lineCount(printedList); line++)
        chosen.push_back(fields_[size_t(send(printedList, LB_GETITEMDATA, line))]);
    PrintSettings& s = settings;
    // Compared before anything is stored. The fields count by id and position, so a new order
    // alone is a change too.
    s.changed |= inGroups_ != (s.style == PrintStyle::Groups) || s.groupsAcross != groupsAcross_
        || !std::ranges::equal(s.fields, chosen, {}, &ReportField::id, &ReportField::id);
    s.reportRange = range;
    // Apart from a single page, the whole book is the range, also when a condition picks from it.
    s.firstPage = range == PageRange::ThisPage ? current : 0;
    s.lastPage = range == PageRange::ThisPage ? current : uint16_t(pageCount() - 1);
    s.groupsAcross = int16_t(groupsAcross_);
    s.style = inGroups_ ? PrintStyle::Groups : PrintStyle::Columns;
    s.fields = std::move(chosen);
    return true;
}

void ReportDialog::addField(int list, size_t index) const
{
    addLine(list, fields_[index].name());
    // The index goes to the last line, so the lists must append and not sort; else it would land
    // on another field's line.
    send(list, LB_SETITEMDATA, lineCount(list) - 1, index);
}

void ReportDialog::FillReportFieldList()
{
    std::vector<bool> printed(fields_.size());
    for (const ReportField& stored : settings.fields) {
        const auto index = size_t(std::ranges::find(fields_, stored.id, &ReportField::id) - fields_.begin());
        // Skips a stored field that is no longer there, and one stored twice, which would
        // otherwise get two lines for one index.
        if (index == fields_.size() || printed[index])
            continue;
        printed[index] = true;
        // The stored layout is copied into fields_, since accept builds the new settings from
        // there and would lose it otherwise.
        fields_[index].bounds = stored.bounds;
        fields_[index].column = stored.column;
        addField(printedList, index);
    }
    // The rest follow in the order in which they were collected.
    for (size_t index = 0; index < fields_.size(); index++)
        if (!printed[index])
            addField(availableList, index);
    for (const int list : {availableList, printedList})
        send(list, LB_SETCURSEL, 0);
}

// To the end of the other list.
void ReportDialog::MoveReportFieldListItem(int from, int line) const
{
    if (line == LB_ERR)
        return;
    const int to = from == availableList ? printedList : availableList;
    // The index is read and added to the other list before the line that holds it is deleted.
    addField(to, size_t(send(from, LB_GETITEMDATA, line)));
    send(to, LB_SETCURSEL, lineCount(to) - 1);
    send(from, LB_DELETESTRING, line);
    send(from, LB_SETCURSEL, std::min(line, lineCount(from) - 1));
}

// The focus goes to that button, if there is one, and never stays on one that is disabled.
void ReportDialog::followLists(int nextButton) const
{
    const bool canAdd = lineCount(availableList) > 0, canRemove = lineCount(printedList) > 0;
    enable({availableList, addButton}, canAdd);
    enable({printedList, removeButton, clearButton}, canRemove);
    // nextButton counts only while both lists have lines; with one empty, the button that can
    // still do something gets the focus.
    if (const int next = !canAdd ? removeButton : !canRemove ? addButton : nextButton)
        focusOn(next);
}

void ReportDialog::showStyle() const
{
    CheckRadioButton(window, columnsButton, groupsButton, inGroups_ ? groupsButton : columnsButton);
    enable({acrossBox}, inGroups_);
    for (int id = oneAcross; id <= fourAcross; id++) {
        enable({id}, inGroups_);
        // No count is marked for columns, but groupsAcross_ keeps it for a return to groups.
        CheckDlgButton(window, id, inGroups_ && id - oneAcross + 1 == groupsAcross_);
    }
}

}

PrintChoice runPrintReportDialog(HWND owner)
{
    std::optional<std::vector<ReportField>> fields = CollectReportFields();
    // A failure while collecting is told to the user and then counts as cancelling.
    if (!fields) {
        complainOfScriptError();
        return PrintChoice::Cancel;
    }
    return PrintChoice{ReportDialog(std::move(*fields)).run(owner, reportTemplate)};
}

}
