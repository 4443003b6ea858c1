// The dialog "Define Where", which puts a report's condition together from a field, an operator and a text.

#include "runtime/printing/inner/printdialogs.h"

#include "runtime/shared/needs.h"
#include "util/scriptliteral.h"

namespace runtime {
namespace {

// Puts a condition together from a field, an operator and a typed text, and shows it as it grows.
// A command other than OK ends in show, which reads the controls afresh and writes the outcome to
// conditionLabel. OK goes through accept, which sets the prefix before the same text, tests
// whether it compiles and only then offers it to the caller's window. Apart from the operators and
// the kind of comparison, the parts live in the controls alone.
constexpr uint16_t whereTemplate = 709;
enum Control {
    asTextButton = 3101,
    asNameButton = 3104,
    comparisonField,
    conditionLabel,
    operatorList,
    fieldList,
    compareAsBox,
};
constexpr int longestComparison = 156;
// The lines of the operators that don't compare as anything.
enum Operator { isIn = 1, isNotIn = 3, contains = 4 };

// In the order of the buttons, whose ids must follow one another: 3103 - 3101 = 2 gives AsDate.
constexpr RuntimeText comparisonTypes[] = {RuntimeText::AsText, RuntimeText::AsNumber, RuntimeText::AsDate,
                                           RuntimeText::AsName};

class WhereDialog : public Dialog {
public:
    WhereDialog(std::span<const ReportField> fields, HWND target) : fields_(fields), target_(target) {}

private:
    bool open() override;
    void command(int id, int notice) override;
    bool accept() const;

    bool comparesAsType() const;
    // Without its prefix.
    std::string condition() const;
    void show() const;

    // Only a view: the caller's fields must outlive the dialog.
    const std::span<const ReportField> fields_;
    const HWND target_;
    std::vector<std::string> operators_;
    int compareAs_ = asTextButton;
};

bool WhereDialog::open()
{
    for (const ReportField& field : fields_)
        addLine(fieldList, field.name());
    send(fieldList, LB_SETCURSEL, 0);
    // What follows the last comma is not offered.
    const std::string operators = runtimeText(RuntimeText::Operators);
    // Line, index in operators_ and value of Operator are the same number, so the order of this
    // text matters. "a,b,c" gives two lines, a and b.
    for (size_t from = 0, comma; (comma = operators.find(',', from)) != std::string::npos; from = comma + 1)
        addLine(operatorList, operators_.emplace_back(operators, from, comma - from));
    send(comparisonField, EM_LIMITTEXT, longestComparison);
    show();
    return true;
}

void WhereDialog::command(int id, int)
{
    if (id >= asTextButton && id <= asNameButton)
        compareAs_ = id;
    if (id != IDOK)
        show();
    else if (accept())
        EndDialog(window, 1);
    else
        focusOn(comparisonField);
}

bool WhereDialog::accept() const
{
    const bool hasComparison = !GetDlgItemText(window, comparisonField).empty();
    if (!hasComparison || selectedLine(operatorList) == LB_ERR || selectedLine(fieldList) == LB_ERR) {
        // A missing text is told first; a missing operator or field makes it a bad condition.
        complain(hasComparison ? RuntimeText::BadCondition : RuntimeText::NoComparison);
        return false;
    }
    const std::string text = runtimeText(RuntimeText::ConditionPrefix) + condition();
    // A text that does not compile never reaches the target, and the dialog stays open.
    if (!conditionCompiles(text)) {
        ResetScriptError();
        return false;
    }
    const std::string before = GetWindowText(target_);
    // An empty target is filled without asking. Yes replaces the old condition, No keeps it but
    // still closes the dialog as confirmed, and Cancel goes back to the dialog.
    const int replace = before.empty()
        ? IDYES
        : RuntimeMessageBox(RuntimeText::ReplaceCondition, MB_YESNOCANCEL | MB_ICONQUESTION, {before});
    if (replace == IDYES)
        SetWindowText(target_, text.c_str());
    return replace != IDCANCEL;
}

bool WhereDialog::comparesAsType() const
{
    const int line = selectedLine(operatorList);
    // True also when no operator is selected, since LB_ERR equals none of them; show asks about
    // that separately.
    return line != isIn && line != isNotIn && line != contains;
}

// Leaves out each part that is not there yet, so it serves for the growing display as well as for
// accept.
std::string WhereDialog::condition() const
{
    std::string text;
    if (const int line = selectedLine(fieldList); line != LB_ERR) {
        const ReportField& field = fields_[size_t(line)];
        text += (field.flags & ReportField::ownName ? scriptLiteral(field.name()) : field.name()) + ' ';
    }
    if (const int line = selectedLine(operatorList); line != LB_ERR)
        text += operators_[size_t(line)] + ' ';
    if (const std::string typed = GetDlgItemText(window, comparisonField); !typed.empty()) {
        std::string_view inside = typed;
        // Drops one quote at each end, as scriptLiteral makes the literal: abc gives the same with
        // and without quotes. The second test sees what the first has left, so a lone quote
        // becomes an empty text.
        inside.remove_prefix(inside.starts_with('"'));
        inside.remove_suffix(inside.ends_with('"'));
        text += scriptLiteral(inside) + ' ';
    }
    return comparesAsType() ? text + runtimeText(comparisonTypes[compareAs_ - asTextButton]) : text;
}

void WhereDialog::show() const
{
    const bool typed = comparesAsType();
    enable({compareAsBox}, typed && selectedLine(operatorList) != LB_ERR);
    for (int id = asTextButton; id <= asNameButton; id++) {
        enable({id}, typed);
        // No button is marked while the operator does not compare by type, but compareAs_ keeps
        // the choice until one does.
        CheckDlgButton(window, id, typed && id == compareAs_);
    }
    SetDlgItemText(window, conditionLabel, condition().c_str());
}

}

bool DefineWhereDialog(HWND owner, std::span<const ReportField> fields, HWND whereField)
{
    return WhereDialog(fields, whereField).run(owner, whereTemplate) != 0;
}

}
