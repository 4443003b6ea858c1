// A VARIANT of one type from one of another. All that isn't a text or an object passes through one
// kind of number, which holds whole numbers of 64 bits exactly.

#include "platform/dispatch.h"
#include "platform/inner/variant.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "platform/time.h"

#include <cfloat>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <optional>

namespace platform {
namespace {

using Number = long double;

// How a whole number lies in a VARIANT. numberIn() reads by it and makeNumber() checks ranges by
// it; a type that isn't in the table needs a case of its own in both.
struct WholeType {
    VARTYPE type;
    uint8_t bits;
    bool isSigned;

    // The first number that is too large: 32768 for VT_I2, 65536 for VT_UI2. Doubling comes after
    // the shift, as a shift by 64 bits is undefined.
    constexpr Number end() const { return Number(uint64_t(1) << (bits - 1)) * (isSigned ? 1 : 2); }
};

constexpr WholeType wholeTypes[] = {
    // clang-format off
    {VT_I4, 32, true},  {VT_I2, 16, true},    {VT_UI2, 16, false}, {VT_UI4, 32, false}, {VT_I1, 8, true},
    {VT_UI1, 8, false}, {VT_INT, 32, true},   {VT_UINT, 32, false}, {VT_I8, 64, true},  {VT_UI8, 64, false},
    {VT_CY, 64, true},
    // clang-format on
};
// VT_CY counts ten-thousandths: 1.5 is stored as 15000.
constexpr int currencyUnits = 10000;

// Day 0 of a VT_DATE, so 2 is the first of January 1900.
constexpr std::chrono::sys_days firstDay = std::chrono::year(1899) / 12 / 30;
constexpr int secondsPerDay = 86400;
constexpr double earliestDate = -657434, latestDate = 2958465.99999;  // the years 100 to 9999

const WholeType* findWholeType(VARTYPE type)
{
    const auto found = std::ranges::find(wholeTypes, type, &WholeType::type);
    return found != std::end(wholeTypes) ? found : nullptr;
}

// No value means that the variant is no text at all; a null pointer to characters counts as an
// empty text.
std::optional<std::string> textIn(const VARIANT& value)
{
    if (value.vt == VT_BSTR)
        return SysStringBytes(value.bstrVal);
    if (value.vt == VT_LPSTR)
        return value.pszVal ? value.pszVal : "";
    if (value.vt == VT_LPWSTR)
        return SysStringBytes(std::u16string_view(value.pwszVal ? value.pwszVal : u""));
    return {};
}

// The time of day counts away from 0, before the first day too.
std::string textOfDate(double date)
{
    // The fraction is taken without its sign: -1.25 is 6:00 on the day before day 0. Rounding may
    // reach 86400, which would read 24:00:00, so it stops at 23:59:59.
    const auto seconds =
        std::min<int>(int(std::lround(std::abs(date - std::trunc(date)) * secondsPerDay)), secondsPerDay - 1);
    // The cast cuts towards 0, which matches the fraction above. The date must be in range before
    // this, as makeText() sees to.
    const std::chrono::year_month_day day = firstDay + std::chrono::days(int(date));
    const std::string text = Format("%02u/%02u/%04d", unsigned(day.month()), unsigned(day.day()), int(day.year()));
    return seconds == 0 ? text : text + Format(" %02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

std::string textOfCurrency(int64_t units)
{
    // The sign is written separately, because -2500 / 10000 is 0 and would lose it. -12500 becomes
    // "-1.2500", then "-1.25".
    std::string text = (units < 0 ? "-" : "") + std::to_string(std::abs(units / currencyUnits))
        + Format(".%04d", int(std::abs(units % currencyUnits)));
    // The point stops the erasing before it gets to the zeros of the whole part: 100000 goes from
    // "10.0000" to "10." and then "10".
    text.erase(text.find_last_not_of('0') + 1);
    return text.ends_with('.') ? text.substr(0, text.size() - 1) : text;
}

// A year of two digits is of this century, as in the dates of scripts.
unsigned wholeYear(unsigned year)
{
    SYSTEMTIME now;
    GetLocalTime(&now);
    return year < 100 ? now.wYear / 100 * 100 + year : year;
}

std::optional<Number> dateOfText(const std::string& text)
{
    unsigned month, day, year, hour = 0, minute = 0, second = 0;
    int dateEnd = 0, end = 0;
    // Month first with slashes, else year first with hyphens. dateEnd is set only after all three
    // numbers, so it belongs to the form that matched.
    if (std::sscanf(text.c_str(), "%2u/%2u/%4u%n", &month, &day, &year, &dateEnd) < 3
        && std::sscanf(text.c_str(), "%4u-%2u-%2u%n", &year, &month, &day, &dateEnd) < 3)
        return {};
    const std::string time = AsciiLower(std::string_view(text).substr(size_t(dateEnd)));
    // The end is noted after the blanks, after the minutes and after the seconds, so whatever was
    // not understood is left in rest. A lone "12" after the date leaves "12" there and is refused.
    const int parts = std::sscanf(time.c_str(), " %n%2u:%2u %n:%2u %n", &end, &hour, &minute, &end, &second, &end);
    const std::string rest = time.substr(size_t(end));
    const bool hasHalfOfDay = parts >= 2 && hour <= 12 && (rest == "am" || rest == "pm");
    if (!(rest.empty() || hasHalfOfDay) || hour > 23 || minute > 59 || second > 59)
        return {};
    year = wholeYear(year);
    // 12 am is hour 0 and 12 pm is hour 12; 5 pm becomes 5 + 12 = 17.
    if (hasHalfOfDay)
        hour = hour % 12 + (rest == "pm" ? 12 : 0);
    // The year must be whole by now, since whether February 29 exists depends on it.
    const std::chrono::year_month_day date = std::chrono::year(int(year)) / int(month) / int(day);
    if (!date.ok())
        return {};
    const Number days = (std::chrono::sys_days(date) - firstDay).count();
    // The time takes the sign of the day, the reverse of textOfDate(): 6:00 on 12/29/1899 is -1 -
    // 0.25 = -1.25.
    return days + std::copysign(Number(hour * 3600 + minute * 60 + second) / secondsPerDay, days);
}

std::optional<Number> numberOfText(const std::string& text, VARTYPE wanted)
{
    if (wanted == VT_DATE)
        return dateOfText(text);
    // Other texts go on as numbers, so "2" is true as well.
    if (wanted == VT_BOOL && (AsciiCompare(text, "true") == 0 || AsciiCompare(text, "false") == 0))
        return AsciiCompare(text, "true") == 0;
    // A double has too few digits for these.
    if (Number exact = 0; wanted == VT_I8 || wanted == VT_UI8 || wanted == VT_CY)
        if (const auto read = std::from_chars(&text[0], &text[text.size()], exact, std::chars_format::fixed);
            read.ec == std::errc() && !*read.ptr)
            return exact;
    size_t used = 0;
    const double number = NumberOfText(text, &used);
    // Blanks and tabs may follow the number, but nothing else; a text with no number in it is not
    // 0 but a failure.
    if (used == 0 || text.find_first_not_of(" \t", used) != text.npos)
        return {};
    return number;
}

std::optional<Number> numberIn(const VARIANT& value, VARTYPE wanted)
{
    if (const WholeType* const whole = findWholeType(value.vt)) {
        // Only the low bits of the union belong to the value. Shifting up and back drops the
        // others and spreads the sign: 0xFFFF is -1 as VT_I2 and 65535 as VT_UI2.
        const int unused = 64 - whole->bits;
        const uint64_t bits = value.ullVal << unused;
        const Number number = whole->isSigned ? Number(int64_t(bits) >> unused) : Number(bits >> unused);
        return value.vt == VT_CY ? number / currencyUnits : number;
    }
    switch (value.vt) {
    case VT_EMPTY:
        return 0;
    case VT_BOOL:
        // True is -1, so it becomes -1 as a number and "-1" as a text.
        return value.boolVal ? VARIANT_TRUE : 0;
    case VT_R4:
        return value.fltVal;
    case VT_R8:
    case VT_DATE:
        return value.dblVal;
    }
    // What is neither number nor text, such as VT_NULL, has no number and ends as a type mismatch.
    const std::optional<std::string> text = textIn(value);
    return text ? numberOfText(*text, wanted) : std::nullopt;
}

HRESULT makeNumber(Number number, VARTYPE type, VARIANT& made)
{
    made.vt = type;
    if (const WholeType* const whole = findWholeType(type)) {
        // Halves go to the even neighbour in the usual rounding mode: 2.5 gives 2, 3.5 gives 4.
        // The range is checked after rounding, so 32767.4 still fits VT_I2 and 32767.5 doesn't.
        // The negated test also refuses NaN.
        const Number rounded = std::rint(type == VT_CY ? number * currencyUnits : number);
        if (!(rounded >= (whole->isSigned ? -whole->end() : 0) && rounded < whole->end()))
            return DISP_E_OVERFLOW;
        made.ullVal = whole->isSigned ? uint64_t(int64_t(rounded)) : uint64_t(rounded);
        return S_OK;
    }
    switch (type) {
    case VT_BOOL:
        made = VariantOfBool(number != 0);
        return S_OK;
    case VT_R4:
        // Clamped before the cast, because casting a value beyond the range of float is undefined.
        made.fltVal = float(std::clamp<Number>(number, -FLT_MAX, FLT_MAX));
        return std::abs(number) > FLT_MAX ? DISP_E_OVERFLOW : S_OK;
    case VT_R8:
    case VT_DATE:
        made.dblVal = double(number);
        return type == VT_R8 || (number >= earliestDate && number <= latestDate) ? S_OK : DISP_E_OVERFLOW;
    default:
        return DISP_E_TYPEMISMATCH;
    }
}

HRESULT makeText(const VARIANT& value, VARIANT& made)
{
    std::optional<std::string> text = value.vt == VT_EMPTY ? "" : textIn(value);
    if (!text) {
        const std::optional<Number> number = numberIn(value, VT_BSTR);
        if (!number)
            return DISP_E_TYPEMISMATCH;
        // This must come before textOfDate(), which casts the days to int.
        if (value.vt == VT_DATE && !(*number >= earliestDate && *number <= latestDate))
            return DISP_E_OVERFLOW;
        if (value.vt == VT_DATE)
            text = textOfDate(value.dblVal);
        else if (value.vt == VT_CY)
            text = textOfCurrency(value.llVal);
        else if (value.vt == VT_R4 || value.vt == VT_R8)
            text = TextOfNumber(double(*number), 'g', value.vt == VT_R4 ? 7 : 15);
        else
            text = *number < 0 ? std::to_string(int64_t(*number)) : std::to_string(uint64_t(*number));
    }
    made = VariantOfText(*text);
    return made.bstrVal ? S_OK : E_OUTOFMEMORY;
}

// Declared ahead because convertObject() and convert() call each other.
HRESULT convert(const VARIANT& value, VARTYPE type, VARIANT& made);

HRESULT convertObject(const VARIANT& value, VARTYPE type, VARIANT& made)
{
    if (type == VT_DISPATCH || type == VT_UNKNOWN) {
        made.vt = type;
        const IID& wanted = type == VT_DISPATCH ? IDispatch::iid : IUnknown::iid;
        // A null object converts to a null one. Otherwise QueryInterface puts a counted pointer
        // into made, and that count goes to the destination.
        return !value.punkVal || SUCCEEDED(value.punkVal->QueryInterface(wanted, &made.byref)) ? S_OK
                                                                                               : DISP_E_TYPEMISMATCH;
    }
    // Any other type is made from the object's default property, which is read without arguments
    // and freed on return.
    OwnedVariant property;
    DISPPARAMS none;
    const auto read = [&] {
        return value.pdispVal->Invoke(DISPID_VALUE, IID_NULL, LOCALE_USER_DEFAULT, DISPATCH_PROPERTYGET, &none,
                                      &property, nullptr, nullptr);
    };
    // An object may be its own default property.
    if (value.vt != VT_DISPATCH || !value.pdispVal || FAILED(GuardedCall(read)) || property.vt == VT_DISPATCH)
        return DISP_E_TYPEMISMATCH;
    return convert(property, type, made);
}

HRESULT convert(const VARIANT& value, VARTYPE type, VARIANT& made)
{
    // The order matters: the same type is copied before anything is interpreted, and objects are
    // asked for their value before a text or a number is sought in them.
    if (value.vt == type)
        return VariantCopy(&made, &value);
    if (type == VT_EMPTY || type == VT_NULL) {
        made.vt = type;
        return S_OK;
    }
    if (value.vt == VT_DISPATCH || value.vt == VT_UNKNOWN)
        return convertObject(value, type, made);
    if (type == VT_BSTR)
        return makeText(value, made);
    if (value.vt == VT_I4 && type == VT_ERROR) {
        made = VariantOfNumber(VT_ERROR, value.lVal);
        return S_OK;
    }
    const std::optional<Number> number = numberIn(value, type);
    return number ? makeNumber(*number, type, made) : DISP_E_TYPEMISMATCH;
}

}

// The result is built apart and put in place last. So the destination may be the source itself,
// and a failed conversion leaves it as it was.
HRESULT VariantChangeType(VARIANT* destination, const VARIANT* source, VARTYPE type)
{
    VARIANT value, made;
    if (!followVariant(*source, value))
        return DISP_E_BADVARTYPE;
    const HRESULT result = convert(value, type, made);
    if (SUCCEEDED(result))
        replaceVariant(*destination, made);
    return result;
}

}
