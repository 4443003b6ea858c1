// Properties of the system that say how numbers, dates and times are written, and the text of the last error.

#include "runtime/language/inner/systemproperty.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "common/guards.h"
#include "platform/text.h"
#include "runtime/machine/errors.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;
using I = IntlPacket;

// Scripts change what the value functions only read.
IntlPacket& intl()
{
    // This packet stands in when none can be loaded. It is emptied on each such call, so what a
    // setter writes into it is gone at the next read.
    static IntlPacket whenNoneLoads;
    if (!environment.intl)
        VALUELoadIntlPkt(&environment);
    return environment.intl ? const_cast<IntlPacket&>(*environment.intl) : whenNoneLoads = {};
}

// The field is a template argument, so neither lambda captures anything and the whole entry can be
// built at compile time. A value outside 0 to most is dropped without an error: with most = 2, a
// script that sets 3 leaves the old value standing.
template<uint32_t IntlPacket::*field, ARG most = UINT16_MAX> constexpr SystemAccess number(S property)
{
    return {property, [](S) -> ARG { return intl().*field; },
            [](S, ARG value) {
                if (isWithin(value, 0, most))
                    intl().*field = uint32_t(value);
            }};
}

template<auto field> ARG getText(S) { return textValue(intl().*field).word; }
template<auto field> void setText(S, ARG text)
{
    // The text is cut to one byte less than the field, which leaves room for the closing zero. A
    // field of 4 bytes keeps 3.
    CopyText(intl().*field, sizeof(intl().*field), std::string_view(textIn(text)).substr(0, sizeof(intl().*field) - 1));
}
template<auto field> constexpr SystemAccess text(S property) { return {property, getText<field>, setText<field>}; }

// Decimal tabs line up on it.
void setDecimal(S property, ARG text)
{
    // The packet must be written first, because the display gets its byte from there. Only the
    // first byte counts for the tabs, and the cast to uint8_t keeps a character above 127 from
    // turning negative.
    setText<&I::decimal>(property, text);
    ZaCdbDisplayState(environment.instance, DISPLAY_SET_TEXT_BYTE, uint8_t(intl().decimal[0]));
    STATUS ignored;
    CdbSyncScreens(&ignored, environment.instance);
}

// A text that outlives the handler that sets it.
template<auto field> constexpr SystemAccess kept(S property)
{
    return {property,
            [](S) -> ARG {
                intl();  // brings the formats of dates and times
                // A value that was never set reads as 0. One that is set but can't be written as
                // text reads as an empty text.
                return environment.*field == noValue ? 0 : textValue(asText(environment.*field).value_or("")).word;
            },
            [](S, ARG text) {
                intl();
                // The frame is 0 while the new text is made, so that the text doesn't belong to
                // the running handler. The guard puts the old frame back on leaving.
                const Replaced global(environment.frame, uint16_t{0});
                const VALUE made = textValue(textIn(text));
                // If making the text failed, the old value stays.
                if (!environment.severity)
                    replaceKept(environment.*field, made);
            }};
}

// The number and text entries live in the loaded packet, the last four in the environment itself.
// A second template argument is the highest value allowed; without it the limit is 65535. The
// decimal sign has its own setter because the display must follow it.
constexpr SystemAccess properties[] = {
    number<&I::country>(SysICountry),
    number<&I::currencyDigits>(SysICurrDigits),
    number<&I::currencyPosition, 3>(SysICurrency),
    number<&I::dateOrder, 2>(SysIDate),
    number<&I::digits>(SysIDigits),
    number<&I::leadingZero, 1>(SysILZero),
    number<&I::measure, 1>(SysIMeasure),
    number<&I::negativeCurrency, 7>(SysINegCurr),
    number<&I::clock24, 1>(SysITime),
    number<&I::hourLeadingZero, 1>(SysITLZero),
    text<&I::countryName>(SysCountry),
    text<&I::currency>(SysCurrency),
    text<&I::am>(SysMorning),
    text<&I::pm>(SysEvening),
    text<&I::language>(SysLanguage),
    text<&I::list>(SysList),
    text<&I::longDate>(SysLongDate),
    text<&I::shortDate>(SysShortDate),
    text<&I::thousands>(SysThousand),
    text<&I::timeSeparator>(SysTimeChar),
    {SysDecimal, getText<&I::decimal>, setDecimal},
    kept<&Environment::dateFormat>(SysDateFormat),
    kept<&Environment::timeFormat>(SysTimeFormat),
    kept<&Environment::numberFormat>(SysNumberFormat),
    kept<&Environment::sysError>(SysError),
};

}

// The span points to a constant table with static lifetime, so callers may keep it.
std::span<const SystemAccess> localeProperties() { return properties; }

}
