// Properties of the system that are the print settings of the current book.

#include "runtime/language/inner/systemproperty.h"

#include "base/value/convert.h"
#include "runtime/books/printsettings.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;

// A property that can't be read gives 0 instead of a status. The getters below build on this, and
// text and list properties use it directly.
ARG getValue(S property)
{
    const auto value = getPrinterProperty(property);
    return succeeded(value.status()) ? value->word : 0;
}

void setValue(S property, ARG value)
{
    // The setters convert the script's value while calling this. If that conversion has raised an
    // error, the setting is left alone and the first error isn't covered by a second one.
    if (!environment.severity && !setPrinterProperty(property, valueIn(value)))
        raiseError(SeverityNumber, ScriptError::CannotSetPrinterProperty);
}

constexpr SystemAccess number(S property)
{
    // Both directions keep 16 bits, but writing takes them as signed: 65535 is handed on as -1,
    // while reading never answers a negative number.
    return {property, [](S p) -> ARG { return uint16_t(getValue(p)); },
            [](S p, ARG value) { setValue(p, integerValue(int16_t(value)).word); }};
}

constexpr SystemAccess point(S property)
{
    return {property,
            [](S p) {
                // The value must be fetched before the severity is tested, since fetching may
                // raise an error itself. After an error, or when the value isn't a point, the
                // answer is 0.
                const VALUE value = valueIn(getValue(p));
                const auto datum = environment.severity ? std::nullopt : datumOf(KindPoint, value);
                return datum ? packed(datum->point) : 0;
            },
            [](S p, ARG value) { setValue(p, pointValue(pointIn(value)).word); }};
}

constexpr SystemAccess text(S property)
{
    return {property, getValue, [](S p, ARG value) { setValue(p, textValue(textIn(value)).word); }};
}

void setMargins(S property, ARG value)
{
    // The value is turned into a rectangle first. If that fails, the margins stay as they were.
    if (VALUE margins; VALUEas(&environment, KindRect, &margins, valueIn(value)))
        setValue(property, margins.word);
}

// Fields and their widths pass through in both directions without conversion here, so
// setPrinterProperty gets the value just as the script gave it.
constexpr SystemAccess properties[] = {
    number(PrinterBorders),
    number(PrinterClipText),
    number(PrinterFieldNames),
    number(PrinterPageBitmap),
    number(PrinterLeftMargin),
    number(PrinterRightMargin),
    number(PrinterTopMargin),
    number(PrinterBottomMargin),
    number(PrinterGutterWidth),
    number(PrinterGutterHeight),
    number(PrinterStyle),
    number(PrinterGroupsAcross),
    number(PrinterLabelWidth),
    number(PrinterScaling),
    point(PrinterGutters),
    point(PrinterArrangement),
    point(PrinterSize),
    text(PrinterConditions),
    text(PrinterName),
    {PrinterMargins, getValue, setMargins},
    {PrinterFields, getValue, setValue},
    {PrinterFieldWidths, getValue, setValue},
};

}

std::span<const SystemAccess> printerProperties() { return properties; }

}
