// The dialogs "Print Page Options" and "Print Report Options": scaling, margins, and two switches each.

#include "runtime/printing/inner/printdialogs.h"

#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"

#include <algorithm>
#include <charconv>

namespace runtime {
namespace {

// Runs one dialog class over two templates, one for printing pages and one for reports, with
// margins shown in a unit the user picks. open fills the controls from the settings, command
// follows clicks on the scaling buttons and changes of unit, and OK goes through accept, which
// checks the four fields before it stores and saves anything. Lengths are held in twips; lengthOf
// and textOfLength turn them from and into text. The unit is shared by all openings through
// unitIndex, which open must fill before any field is read or written.
constexpr uint16_t pageOptionsTemplate = 782, reportOptionsTemplate = 783;
enum Control {
    actualSizeButton = 2750,
    printerMarginsButton,
    customMarginsButton,
    leftField,
    rightField,
    topField,
    bottomField,
    bitmapBox,
    bordersBox,
    labelsBox,
    clipBox,
    unitBox,
    unitLabel,
};

// In the order of Scaling.
constexpr int scalingButtons[] = {customMarginsButton, actualSizeButton, printerMarginsButton};

struct Unit {
    RuntimeText name;
    double twips;
};
// The position here is also the line in unitBox and the value of unitIndex. state.metricUnits is
// used as such an index too: 0 gives inches, 1 centimetres.
constexpr Unit units[] = {
    {RuntimeText::InchesName, 1440}, {RuntimeText::CentimetresName, 1440 / 2.54}, {RuntimeText::PageUnitsName, 1}};

// Lengths are cut, not rounded: 2.54 centimetres must not fall short of an inch by a hair.
constexpr double hair = 1e-6;

// Empty until the first opening. A change takes effect at once, so it stays even if the dialog is
// cancelled.
std::optional<size_t> unitIndex;  // stays from one opening to the next

char decimalSeparator() { return environment.intl ? environment.intl->decimal[0] : '.'; }

// Reads the first word as a number of units and gives twips, or nothing if it is no plain number.
// With inches "1.5 in" gives 1.5 * 1440 = 2160.
std::optional<int> lengthOf(std::string text, const Unit& unit)
{
    constexpr size_t longestText = 32;
    text = text.substr(0, longestText);
    text.erase(0, text.find_first_not_of(' '));
    text = text.substr(0, text.find(' '));
    std::ranges::replace(text, decimalSeparator(), '.');
    double number = 0;
    const char* const end = text.data() + text.size();
    // The set of characters keeps out what from_chars would take, such as "-1", "1e3" or "inf".
    // The test of the end refuses a rest, as the ".3" in "1.2.3".
    if (text.empty() || text.find_first_not_of("0123456789.") != std::string::npos
        || std::from_chars(text.data(), end, number).ptr != end)
        return std::nullopt;
    // The cap comes before the cast, so that a very long number cannot overflow int: 30 inches,
    // 43200 twips, become 32767.
    return int(std::min(number * unit.twips + hair, double{INT16_MAX}));
}

// Counts in thousandths of the unit and drops closing zeros, but keeps one decimal: in inches 1440
// twips give "1.0", 2160 "1.5" and 1000 "0.694".
std::string textOfLength(int twips, const Unit& unit)
{
    constexpr int leastWithoutDecimals = 20;
    const int thousandths = int(twips / unit.twips * 1000 + hair), whole = thousandths / 1000;
    // Whole values from 20 up go without decimals: in units of one twip 1440 shows as "1440", but
    // 10 as "10.0".
    if (whole >= leastWithoutDecimals && thousandths % 1000 == 0)
        return std::to_string(whole);
    std::string decimals = Format("%03d", thousandths % 1000);
    while (decimals.size() > 1 && decimals.back() == '0')
        decimals.pop_back();
    return std::to_string(whole) + decimalSeparator() + decimals;
}

class OptionsDialog : public Dialog {
public:
    explicit OptionsDialog(bool forPages) : forPages_(forPages) {}

private:
    bool open() override;
    void command(int id, int notice) override;
    bool accept();

    std::optional<int> read(int field) const { return lengthOf(GetDlgItemText(window, field), units[*unitIndex]); }
    void write(int field, int twips) const
    {
        SetDlgItemText(window, field, textOfLength(twips, units[*unitIndex]).c_str());
    }
    void showScaling(const Margins& margins) const;
    Margins marginsFor(Scaling scaling) const;
    void changeUnit(size_t index);

    const bool forPages_;
    // A working copy; the settings get it only in accept.
    Scaling scaling_ = settings.scaling();
};

bool OptionsDialog::open()
{
    CheckDlgButton(window, bitmapBox, settings.pageBitmap != 0);
    CheckDlgButton(window, bordersBox, settings.borders != 0);
    CheckDlgButton(window, labelsBox, settings.fieldNamesAsLabels != 0);
    CheckDlgButton(window, clipBox, settings.clipText != 0);
    for (const Unit& unit : units)
        send(unitBox, CB_ADDSTRING, 0, runtimeText(unit.name).c_str());
    unitIndex = unitIndex.value_or(state.metricUnits);
    send(unitBox, CB_SETCURSEL, ARG(*unitIndex));
    // Reports open with the custom margins whatever their scaling is. Pages open with the
    // printer's margins unless the scaling is custom.
    const bool custom = !forPages_ || scaling_ == Scaling::CustomMargins;
    showScaling(marginsFor(custom ? Scaling::CustomMargins : Scaling::PrinterMargins));
    return true;
}

void OptionsDialog::command(int id, int notice)
{
    if (const auto button = std::ranges::find(scalingButtons, id); button != std::end(scalingButtons)) {
        const auto chosen = Scaling(button - scalingButtons);
        // A second click on the chosen button must not fill the fields again, or it would wipe out
        // margins just typed.
        if (std::exchange(scaling_, chosen) != chosen)
            showScaling(marginsFor(chosen));
    } else if (id == unitBox && notice == CBN_SELCHANGE) {
        changeUnit(size_t(send(unitBox, CB_GETCURSEL)));
    } else if (id == IDOK && accept()) {
        EndDialog(window, 1);
    }
}

bool OptionsDialog::accept()
{
    // All four fields must hold numbers even when the scaling is not custom and they are disabled.
    for (const int field : {topField, bottomField, leftField, rightField}) {
        if (read(field))
            continue;
        if (forPages_)
            RuntimeMessageBox(RuntimeText::NotANumber, MB_ICONEXCLAMATION);
        focusOn(field);
        return false;
    }
    if (scaling_ == Scaling::CustomMargins) {
        // An error and a refusal are treated alike: the dialog stays open, and nothing below is
        // stored.
        const Result<bool> taken =
            setCustomMargins(*read(leftField), *read(rightField), *read(topField), *read(bottomField));
        if (!taken || !*taken) {
            focusOn(topField);
            return false;
        }
    }
    const auto isChecked = [&](int box) { return IsDlgButtonChecked(window, box) != 0; };
    // Just the two boxes of this kind of printing are stored; the other two settings keep their
    // values.
    if (forPages_) {
        settings.pageBitmap = isChecked(bitmapBox);
        settings.borders = isChecked(bordersBox);
    } else {
        settings.fieldNamesAsLabels = isChecked(labelsBox);
        settings.clipText = isChecked(clipBox);
    }
    settings.setScaling(scaling_);
    SavePrintSettings();
    return true;
}

void OptionsDialog::showScaling(const Margins& margins) const
{
    // Reports have no actual size.
    const int button = scalingButtons[size_t(scaling_)];
    // The ids from actualSizeButton to customMarginsButton must follow one another, since this
    // call clears the whole run. Where the template lacks the button, printer margins is marked
    // instead, but scaling_ keeps its value.
    CheckRadioButton(window, actualSizeButton, customMarginsButton, item(button) ? button : printerMarginsButton);
    write(leftField, margins.left);
    write(rightField, margins.right);
    write(topField, margins.top);
    write(bottomField, margins.bottom);
    enable({leftField, rightField, topField, bottomField, unitBox, unitLabel}, scaling_ == Scaling::CustomMargins);
}

Margins OptionsDialog::marginsFor(Scaling scaling) const
{
    if (scaling == Scaling::CustomMargins)
        return settings.customMargins;
    // Actual size, or a paper that cannot be found out, gives default margins.
    const std::optional<Paper> paper = scaling == Scaling::PrinterMargins ? currentPaper() : std::nullopt;
    return paper ? GetPrinterMargins(*paper) : Margins();
}

void OptionsDialog::changeUnit(size_t index)
{
    // CB_ERR, cast to size_t, lies past the end and is dropped here as well.
    if (index >= std::size(units) || index == unitIndex)
        return;
    // unitIndex must change before the loop: write formats in the new unit, while the old text is
    // still read in the one before.
    const Unit& before = units[*std::exchange(unitIndex, index)];
    for (int field = leftField; field <= bottomField; field++)
        if (const std::optional<int> twips = lengthOf(GetDlgItemText(window, field), before))
            write(field, *twips);
}

}

bool runPrintOptionsDialog(HWND owner, bool forPages)
{
    return OptionsDialog(forPages).run(owner, forPages ? pageOptionsTemplate : reportOptionsTemplate) != 0;
}

}
