// The dialog "Paragraph": alignment, spacing, indents and tabs of one field, or of those to come.

#include "runtime/dialogs/commanddialogs.h"

#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"
#include "base/text/fieldtype.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/dialogs/measures.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/selection.h"

namespace runtime {
namespace {

// Edits a copy of a paragraph format and writes it back on OK or Apply. The format comes from a
// given object, the focused field, the selected field, or else the defaults for new objects. The
// procedure works on one structure owned by the function that opens the dialog; its lengths pass
// through text in the user's unit on the way in and out.
constexpr uint16_t paragraphTemplate = 719;
constexpr int applyButton = 4;
constexpr int leftIndentBox = 2419, rightIndentBox = 2421, firstIndentBox = 2423, tabSpacingBox = 2414;
constexpr int unitLabels[] = {2415, 2417, 2428, 2429};

// Radio buttons in the order of the values that they stand for.
struct Radios {
    // The ids from first to last must follow one another without a gap, since a value is the
    // distance from the first: 2404 among the alignments is 2.
    int first, last;

    void check(HWND dialog, int value) const { CheckRadioButton(dialog, first, last, first + value); }
    uint8_t checked(HWND dialog) const
    {
        // With no button checked the loop stops at the first, and the value is 0.
        int id = last;
        while (id > first && !IsDlgButtonChecked(dialog, id))
            id--;
        return uint8_t(id - first);
    }
};
constexpr Radios alignments{2402, 2405}, spacings{2407, 2409}, tabTypes{2411, 2412};

// Keeps a second dialog from opening while one is up, as through a script that runs meanwhile.
bool isOpen = false;

struct Paragraph {
    VALUE target;
    CDBID instance;
    PARAGRAPHFORMAT format;
    // Stays WordWrap, which leaves all alignments open, for the defaults of new objects and where
    // the type cannot be read.
    FieldType fieldType = FieldType::WordWrap;
};

MeasureUnit usersUnit() { return state.metricUnits ? MeasureUnit::Centimetres : MeasureUnit::Inches; }

bool ReadParagraphFormat(Paragraph& p)
{
    // The format decides whether reading has succeeded; the field type is an extra that may be
    // missing. The getter differs by source, the two questions do not.
    const auto readBy = [&](auto get) {
        const bool found = bool(get(Property::ParagraphFormat, toArg(&p.format)));
        if (const auto type = get(Property::FieldType, 0); found && type)
            p.fieldType = FieldType(LOWORD(*type));
        return found;
    };
    const VIEWER& viewer = currentViewer();
    if (p.target != emptyValue)
        return readBy([&](Property property, ARG out) { return storeGet(p.target, property, out); });
    if (IsScriptCommandContext() && isField(viewer.focus.objectClass))
        return readBy(
            [&](Property property, ARG out) { return ask(ZaCdbGetFocusProp, p.instance, property, out, ARG{0}); });
    if (isField(ObjectClass(viewer.selection.kind)))
        return readBy(
            [&](Property property, ARG out) { return ask(ZaCdbGetSelectProp, p.instance, property, out, ARG{0}); });
    // No field to read from: the dialog shows what new objects will get.
    const OBJATTRS& d = state.newObjectDefaults;
    p.format = {d.leftIndent, d.rightIndent, d.firstIndent,         d.alignment,
                d.spacing,    d.decimalTabs, uint16_t(d.tabSpacing)};
    return true;
}

// False: the user has been told why not.
bool writeFormat(const Paragraph& p)
{
    // An object given by reference comes first, then the focus during a script command, then a
    // selection that is not a layer, and last the defaults for new objects.
    const PARAGRAPHFORMAT& f = p.format;
    const SelectionInfo& selection = currentViewer().selection;
    Status status = Status::Ok;
    if (p.target != emptyValue) {
        if (storeSet(p.target, Property::ParagraphFormat, &f))
            return true;
        complainOfScriptError();
        return false;
    }
    if (IsScriptCommandContext()) {
        status = ask(ZaCdbSetFocusProp, p.instance, Property::ParagraphFormat, toArg(&f), ARG{0}).status();
    } else if (selection.count > 0 && !isLayerSelected(selection)) {
        status = ask(ZaCdbSetSelectProp, p.instance, Property::ParagraphFormat, toArg(&f), ARG{0}).status();
    } else {
        OBJATTRS& d = state.newObjectDefaults;
        // Both lists must name the fields in the same order, as they are matched by position.
        std::tie(d.leftIndent, d.rightIndent, d.firstIndent, d.alignment, d.spacing, d.decimalTabs, d.tabSpacing) =
            std::tie(f.leftIndent, f.rightIndent, f.firstIndent, f.alignment, f.spacing, f.decimalTabs, f.tabSpacing);
    }
    // NotSupported counts as done, so the dialog can close over an object that has no such
    // property.
    if (status == Status::Ok || status == Status::NotSupported)
        return true;
    // Status::Failed gets no message from here; the caller just keeps the dialog open.
    if (status != Status::Failed)
        complain(status);
    return false;
}

void fill(HWND dialog, const Paragraph& p)
{
    // Other field types show the first alignment, whatever the format holds, and have the rest
    // disabled. Single lines that wrap get all but the last one, justify.
    const bool wraps = p.fieldType == FieldType::WordWrap || p.fieldType == FieldType::SingleLineWrap;
    alignments.check(dialog, wraps ? p.format.alignment : 0);
    for (int id = alignments.first + 1; id < alignments.last; id++)
        enableItem(dialog, id, wraps);
    enableItem(dialog, alignments.last, p.fieldType == FieldType::WordWrap);  // justify
    spacings.check(dialog, p.format.spacing);
    tabTypes.check(dialog, p.format.decimalTabs);

    const auto show = [&](int box, int length) {
        SetDlgItemText(dialog, box, FormatMeasure(length, usersUnit()).c_str());
    };
    show(leftIndentBox, p.format.leftIndent);
    show(rightIndentBox, p.format.rightIndent);
    show(firstIndentBox, p.format.firstIndent);
    show(tabSpacingBox, p.format.tabSpacing);
    for (const int label : unitLabels)
        SetDlgItemText(dialog, label,
                       runtimeText(state.metricUnits ? RuntimeText::Centimetres : RuntimeText::Inches).c_str());
}

// A box that still reads as it was filled leaves its length alone: the text is rounded.
bool ReadMeasureItem(HWND dialog, int box, auto& length)
{
    // Only the first five characters are parsed, though the comparison below takes the whole text:
    // "12.3456" is read as "12.34".
    constexpr size_t longest = 5;
    const std::string typed = GetDlgItemText(dialog, box);
    // 1001 units show as "0.695" inches, which would be read back as 1000. The comparison also
    // lets a negative length stay, though the parser refuses its minus sign.
    if (typed == FormatMeasure(length, usersUnit()))
        return true;
    const std::optional<int16_t> read = ParseMeasure(std::string_view(typed).substr(0, longest), usersUnit());
    if (!read) {
        complain(Status::OutOfRange);
        // Puts the focus on the box in question, so that the user can correct it at once.
        SendMessage(dialog, WM_NEXTDLGCTL, GetDlgItem(dialog, box), 1);
        return false;
    }
    length = *read;
    return true;
}

// The boxes are read in turn up to the first that fails, and nothing is written unless all four
// succeed. The copy may then hold some new values already; a later OK or Apply reads the dialog
// again.
bool StoreParagraphDialog(HWND dialog, Paragraph& p)
{
    PARAGRAPHFORMAT& f = p.format;
    f.alignment = alignments.checked(dialog);
    f.spacing = spacings.checked(dialog);
    f.decimalTabs = tabTypes.checked(dialog) != 0;
    return ReadMeasureItem(dialog, leftIndentBox, f.leftIndent)
        && ReadMeasureItem(dialog, rightIndentBox, f.rightIndent)
        && ReadMeasureItem(dialog, firstIndentBox, f.firstIndent)
        && ReadMeasureItem(dialog, tabSpacingBox, f.tabSpacing) && writeFormat(p);
}

}

void ParagraphDialogFor(HWND owner, CDBID instance, VALUE target)
{
    if (isOpen)
        return;
    const Replaced open(isOpen, true);
    Paragraph paragraph{target, instance, {}};
    if (!ReadParagraphFormat(paragraph))
        return;
    // The step lives as long as the dialog, so it spans what several presses of Apply and the
    // final OK write. If it cannot be had, the dialog does not open.
    if (const OneUndoStep step(instance); step)
        runDialog(owner, ParagraphDialogProc, paragraphTemplate, &paragraph);
}

intptr_t ParagraphDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Paragraph* const paragraph = dataOf<Paragraph>(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        fill(dialog, *paragraph);
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;
    const int id = LOWORD(wParam);
    // The distance from the first id is the value, so the clicked button gets the check and the
    // others of its group lose it.
    for (const Radios& radios : {alignments, spacings, tabTypes})
        if (id >= radios.first && id <= radios.last)
            radios.check(dialog, id - radios.first);
    // OK with a box that cannot be read, or a format that cannot be written, leaves the dialog
    // open. Cancel stores nothing.
    if (id == IDCANCEL || (id == IDOK && StoreParagraphDialog(dialog, *paragraph))) {
        EndDialog(dialog, id == IDOK);
    } else if (id == applyButton && StoreParagraphDialog(dialog, *paragraph)) {
        // What has been applied is not taken back by Cancel, so Cancel is disabled and OK reads as
        // closing. OK still stores the dialog once more.
        SetDlgItemText(dialog, IDOK, runtimeText(RuntimeText::Close).c_str());
        enableItem(dialog, IDCANCEL, false);
        showChanges();
    }
    return 1;
}

}
