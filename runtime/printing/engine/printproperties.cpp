// The printer properties of scripts. A value that is refused changes nothing.

#include "runtime/books/printsettings.h"

#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/printing/inner/printdialogs.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"

#include <algorithm>
#include <ranges>

namespace runtime {
namespace {

using enum SystemProperty;

// Reads and changes the print settings on behalf of scripts. getPrinterProperty turns a setting
// into a script value; setPrinterProperty sends a value through change to the setter for its kind,
// then saves the settings and refreshes the preview. The setters check before they assign, and
// those for margins, gutters and group sizes open the printer to measure its paper. This status
// stands for both a negative measure and a printer that can't be opened, as both leave the setters
// without a paper.
constexpr Status negativeOrNoPrinter = Status::BufferTooSmall;

std::optional<int> numberOf(SystemProperty property)
{
    const PrintSettings& s = settings;
    const std::pair<SystemProperty, int> numbers[] = {
        {PrinterBorders, s.borders},
        {PrinterClipText, s.clipText},
        {PrinterFieldNames, s.fieldNamesAsLabels},
        {PrinterPageBitmap, s.pageBitmap},
        {PrinterLeftMargin, s.customMargins.left},
        {PrinterRightMargin, s.customMargins.right},
        {PrinterTopMargin, s.customMargins.top},
        {PrinterBottomMargin, s.customMargins.bottom},
        {PrinterGutterWidth, s.gutterWidth},
        {PrinterGutterHeight, s.gutterHeight},
        {PrinterStyle, int(s.style)},
        {PrinterGroupsAcross, s.groupsAcross},
        {PrinterLabelWidth, s.labelWidth},
        {PrinterScaling, int(s.scaling())},
    };
    // A property that isn't in the table is no number, and valueOfProperty then answers 0.
    const auto found = std::ranges::find(numbers, property, &std::pair<SystemProperty, int>::first);
    return found == std::end(numbers) ? std::nullopt : std::optional(found->second);
}

// Where that fails, the script error says so.
VALUE valueOfText(const std::string& text)
{
    VALUE value = emptyValue;
    return !text.empty() && newString(&environment, &value, text) ? value : emptyValue;
}

VALUE valueOfPoint(int x, int y)
{
    VALUE value;
    return VALUEnewPOINT(&environment, &value, x, y) ? value : emptyValue;
}

VALUE listOfFields(auto itemOf)
{
    VALUE list;
    if (settings.fields.empty() || !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // A pushed item goes in front of the earlier ones, so fields A, B, C are pushed as C, B, A to
    // read in their own order.
    for (const ReportField& field : settings.fields | std::views::reverse)
        if (!STACKpushOne(&environment, list, itemOf(field)))
            return emptyValue;
    return list;
}

VALUE valueOfProperty(SystemProperty property)
{
    const PrintSettings& s = settings;
    switch (property) {
    case PrinterGutters:
        return valueOfPoint(s.gutterWidth, s.gutterHeight);
    case PrinterArrangement:
        return valueOfPoint(s.across, s.down);
    case PrinterSize:
        return valueOfPoint(s.groupWidth, s.groupHeight);
    case PrinterMargins: {
        const auto [left, right, top, bottom] = s.customMargins;
        VALUE value;
        // The four margins go in as left, right, top, bottom, so the second place of the script's
        // rectangle holds the right margin. The setter reads them back in the same order.
        return VALUEnewRECT(&environment, &value, left, right, top, bottom) ? value : emptyValue;
    }
    case PrinterConditions:
        return valueOfText(s.condition);
    case PrinterName: {
        const PrinterEntry printer = PrinterEntry::current();
        return valueOfText(printer.name.empty() ? "" : printer.text());
    }
    case PrinterFields:
        return listOfFields([](const ReportField& field) { return valueOfText(field.name()); });
    case PrinterFieldWidths:
        return listOfFields([&](const ReportField& field) {
            // Groups are all as wide as their first field, so that width is repeated for each
            // field. The first field exists, because listOfFields doesn't call this for an empty
            // list.
            const ReportField& counting = s.style == PrintStyle::Groups ? s.fields.front() : field;
            return makeValue(KindInteger, uint32_t(counting.column.width()));
        });
    default:
        return makeValue(KindInteger, uint32_t(numberOf(property).value_or(0)));
    }
}

template<class T> Status setWithin(T& setting, int value, int least, int most)
{
    // Checked as an int, before the cast could wrap: 70000 would become 4464 in 16 bits and pass
    // for a proper value.
    if (value < least || value > most)
        return Status::BadValue;
    setting = T(value);
    return Status::Ok;
}

// For gutters and the size of groups.
template<class T> Status setExtent(T& width, T& height, POINT wanted)
{
    // A negative measure is refused without opening the printer, which may put up a message.
    const std::optional<Paper> paper = wanted.x < 0 || wanted.y < 0 ? std::nullopt : currentPaper();
    if (!paper)
        return negativeOrNoPrinter;
    // An extent as large as the paper is refused too, as nothing would be left beside it. Both are
    // checked before either is stored.
    if (wanted.x >= GetPrinterPageSize(*paper).cx || wanted.y >= GetPrinterPageSize(*paper).cy)
        return Status::BadValue;
    width = T(wanted.x);
    height = T(wanted.y);
    return Status::Ok;
}

Status setNumber(SystemProperty property, int number)
{
    PrintSettings& s = settings;
    // A single margin is set together with the other three as they stand, so that it passes the
    // same checks against the opposite side.
    const auto [left, right, top, bottom] = s.customMargins;
    switch (property) {
    case PrinterBorders:
        // Any number but 0 turns the setting on, so the range check can't fail here.
        return setWithin(s.borders, number != 0, 0, 1);
    case PrinterClipText:
        return setWithin(s.clipText, number != 0, 0, 1);
    case PrinterFieldNames:
        return setWithin(s.fieldNamesAsLabels, number != 0, 0, 1);
    case PrinterPageBitmap:
        return setWithin(s.pageBitmap, number != 0, 0, 1);
    case PrinterLeftMargin:
        return setCustomMargins(number, right, top, bottom).status();
    case PrinterRightMargin:
        return setCustomMargins(left, number, top, bottom).status();
    case PrinterTopMargin:
        return setCustomMargins(left, right, number, bottom).status();
    case PrinterBottomMargin:
        return setCustomMargins(left, right, top, number).status();
    case PrinterGutterWidth:
        return setExtent(s.gutterWidth, s.gutterHeight, {number, s.gutterHeight});
    case PrinterGutterHeight:
        return setExtent(s.gutterWidth, s.gutterHeight, {s.gutterWidth, number});
    case PrinterStyle:
        return setWithin(s.style, number, int(PrintStyle::Pages), int(PrintStyle::Groups));
    case PrinterGroupsAcross:
        return setWithin(s.groupsAcross, number, 1, mostGroupsAcross);
    case PrinterLabelWidth:
        return setWithin(s.labelWidth, number, 1, INT16_MAX);
    default:
        // Read into a local first, so that a refused number never reaches setScaling. Every
        // property not listed above ends up here.
        Scaling scaling;
        TRY(setWithin(scaling, number, int(Scaling::CustomMargins), int(Scaling::PrinterMargins)));
        s.setScaling(scaling);
        return Status::Ok;
    }
}

Status setPoint(SystemProperty property, POINT point)
{
    if (property == PrinterGutters)
        return setExtent(settings.gutterWidth, settings.gutterHeight, point);
    if (property == PrinterSize)
        return setExtent(settings.groupWidth, settings.groupHeight, point);
    // Only the arrangement is left by now: x is the number of columns, y the number of rows.
    if (!isArrangement(point.x, point.y))
        return Status::BadValue;
    settings.across = int16_t(point.x);
    settings.down = int16_t(point.y);
    return Status::Ok;
}

Status setCondition(const std::string& text)
{
    // Compiled only as a test; BeginPageSelection compiles the text again when it prints.
    if (!text.empty() && !conditionCompiles(text, Hears::Script))
        return Status::Failed;
    settings.condition = text;
    // The ranges follow the condition, for pages and for reports, so that a script needn't choose
    // them separately. An empty text takes both back to unchosen.
    settings.pageRange = text.empty() ? PageRange::PagesUnchosen : PageRange::PagesWithCondition;
    settings.reportRange = text.empty() ? PageRange::ReportUnchosen : PageRange::ReportWithCondition;
    return Status::Ok;
}

Status setPrinterName(const std::string& text)
{
    // Comes first, so that a script without this right can't even find out whether a printer
    // exists.
    if (!pcode::mayReach(pcode::Reach::Outside))
        return Status::Failed;
    if (!text.empty()) {
        const PrinterEntry entry = PrinterEntry::parse(text);
        // A context is made only to see whether the printer opens, and deleted at once. DeleteDC
        // fails for the null of an unknown printer, which makes this one test. An empty text skips
        // it.
        if (!DeleteDC(CreateIC(entry.driver.c_str(), entry.name.c_str(), entry.port.c_str(), nullptr)))
            return Status::BadValue;
    }
    PrinterEntry::choose(text);
    return Status::Ok;
}

std::vector<VALUE> itemsOf(VALUE list)
{
    std::vector<VALUE> items;
    // An empty list and no value at all both give no items, which the setters take as a wish to
    // reset.
    if (list != emptyValue && list != noValue)
        ForEachListItem(list, [&](VALUE item) { return items.push_back(item), true; });
    return items;
}

std::string fieldNameIn(VALUE item)
{
    std::string name = textOfValue(item);
    // Leading spaces go before the cut, so that they don't use up the length, and trailing ones
    // after it, since the cut may fall just behind a space.
    name = name.erase(0, name.find_first_not_of(' ')).substr(0, longestFieldName);
    return name.erase(name.find_last_not_of(' ') + 1);
}

Status setFields(const std::vector<VALUE>& names)
{
    // Without names there is nothing to look up, and the assignment at the end clears the fields.
    const auto available = names.empty() ? std::vector<ReportField>() : CollectReportFields();
    if (!available)
        return Status::Failed;
    // Gathered aside, so that an unknown name further on leaves the old fields untouched. The
    // order of the names is kept, and a name given twice yields two fields.
    std::vector<ReportField> chosen;
    for (const VALUE item : names) {
        const std::string name = fieldNameIn(item);
        const auto found = std::ranges::find_if(
            *available, [&](const ReportField& field) { return lstrcmpi(field.name().c_str(), name.c_str()) == 0; });
        if (found == available->end()) {
            raiseError(SeverityNumber, ScriptError::BadRecordFieldName);
            return Status::Failed;
        }
        chosen.emplace_back(*found).chosenByName = 1;
    }
    settings.fields = std::move(chosen);
    return Status::Ok;
}

void setFieldWidths(const std::vector<VALUE>& widths)
{
    std::vector<ReportField>& fields = settings.fields;
    // Widths may be set before the fields are chosen; there is then one blank field for each
    // width.
    if (fields.empty())
        fields.resize(widths.size());
    // An empty list gives every field its original bounds back.
    if (widths.empty())
        for (ReportField& field : fields)
            field.column = field.bounds;
    // An item that isn't a number must not raise a script error here; it counts as a width of 1.
    const Replaced<uint8_t> quietly(environment.quiet, 1);
    for (size_t i = 0; i < std::min(widths.size(), fields.size()); i++) {
        CDatum width;
        const bool isNumber = VALUEasC(&environment, KindLong, &width, widths[i]);
        fields[i].column.left = 0;
        // The column starts at 0, so its right edge is its width, held within 16 bits: 0 becomes 1
        // and 40000 becomes 32767. Surplus widths are ignored, and fields without one keep theirs.
        fields[i].column.right = int16_t(isNumber ? std::clamp<int64_t>(width.number, 1, INT16_MAX) : 1);
    }
}

Status change(SystemProperty property, VALUE value)
{
    CDatum datum;
    switch (property) {
    case PrinterGutters:
    case PrinterArrangement:
    case PrinterSize:
        return VALUEasC(&environment, KindPoint, &datum, value) ? setPoint(property, datum.point) : Status::BadValue;
    case PrinterMargins:
        if (!VALUEasC(&environment, KindRect, &datum, value))
            return Status::BadValue;
        // The rectangle's places stand for left, right, top and bottom, so its top is the right
        // margin and its right is the top margin.
        return setCustomMargins(datum.rect.left, datum.rect.top, datum.rect.right, datum.rect.bottom).status();
    case PrinterConditions:
        return setCondition(textOfValue(value));
    case PrinterFields:
        return setFields(itemsOf(value));
    case PrinterFieldWidths:
        setFieldWidths(itemsOf(value));
        return Status::Ok;
    default:
        return setNumber(property, integerOf(value));
    }
}

}

Result<bool> setCustomMargins(int left, int right, int top, int bottom)
{
    const std::optional<Paper> paper = std::min({left, right, top, bottom}) < 0 ? std::nullopt : currentPaper();
    if (!paper)
        return negativeOrNoPrinter;
    // Added in 64 bits, as two large numbers from a script could overflow an int and seem to fit.
    if (int64_t{left} + right >= GetPrinterPageSize(*paper).cx
        || int64_t{top} + bottom >= GetPrinterPageSize(*paper).cy)
        return Status::BadValue;
    // A file has no edge that a printer can't reach, so nothing counts as unprintable there.
    const Margins border = PrintsToFile(PrinterEntry::current().port) ? Margins() : GetPrinterMargins(*paper);
    const bool unprintable = left < border.left || right < border.right || top < border.top || bottom < border.bottom;
    // Asked only while suspend is set; otherwise such margins are taken without a question. A No
    // answers false and keeps the old margins, which is not an error.
    if (unprintable && environment.suspend
        && RuntimeMessageBox(RuntimeText::KeepMargins, MB_YESNO | MB_ICONQUESTION) == IDNO)
        return false;
    settings.customMargins = {uint16_t(left), uint16_t(right), uint16_t(top), uint16_t(bottom)};
    return true;
}

bool conditionCompiles(const std::string& text, Hears who)
{
    const HGLOBAL code = CompileScriptText(text.c_str(), who == Hears::User);
    FreeCompiledScript(code);
    return code != 0;
}

Result<VALUE> getPrinterProperty(SystemProperty property)
{
    const SettingsInUse own;
    return valueOfProperty(property);
}

Result<void> setPrinterProperty(SystemProperty property, VALUE value)
{
    // The name is kept apart from the settings, so it is neither saved with them nor followed by a
    // refresh.
    if (property == PrinterName)
        return setPrinterName(textOfValue(value));
    {
        const SettingsInUse own;
        TRY(change(property, value));
        TRY(SavePrintSettings());
    }
    // Reached only once the change is saved, and after the block has given up its hold on the
    // settings.
    refreshPreview();
    return Status::Ok;
}

}
