// Dates and times, and the pictures in which scripts read and write them:
// "d. M yyyy", "h:min AMPM".

#include "base/value/dates.h"

#include "base/value/kinds.h"
#include "common/records.h"
#include "generated/scripterror.h"
#include "platform/module.h"
#include "platform/text.h"
#include "platform/time.h"
#include "util/language.h"

#include <chrono>
#include <cstring>
#include <vector>

namespace base {
namespace {

// Turns dates and times into text and back by pictures, and makes and compares such values. nextOf
// cuts a picture into tokens from the left; write prints them, and a Reader matches them against a
// text and checks the ranges. Both work on a Moment, so the templates below serve either record
// with the same code, and a Form supplies what differs. Month names and the packet's texts for
// morning and afternoon must be there before either runs, so writeValue and readText call
// haveNames first.
enum class Token : uint8_t {
    Literal,
    MonthName,
    MonthShort,
    Month,
    Day,
    Year,
    Year2,
    Year4,
    Hour12,
    Hour24,
    Minute,
    Second,
    AmPm,
    Seconds,
    Nothing,
};

// Tokens that are not numbers leave both counts at 0. "dd" reads at most two digits and writes at
// least two, so day 5 becomes "05"; "d" writes "5".
struct Keyword {
    std::string_view name;
    Token token;
    uint8_t digits = 0;  // most that are read
    uint8_t width = 0;   // least that are written
};
// The order is free, since nextOf looks at every entry and keeps the longest match. A name must
// not be empty, because its first letter is read unchecked.
constexpr Keyword keywords[] = {
    {"M", Token::MonthName},       {"MMM", Token::MonthShort},
    {"m", Token::Month, 11, 1},    {"mm", Token::Month, 2, 2},
    {"d", Token::Day, 11, 1},      {"dd", Token::Day, 2, 2},
    {"y", Token::Year, 11, 1},     {"yy", Token::Year2, 2, 2},
    {"yyyy", Token::Year4, 4, 4},  {"h", Token::Hour12, 11, 1},
    {"hh", Token::Hour12, 2, 2},   {"h24", Token::Hour24, 11, 1},
    {"hh24", Token::Hour24, 2, 2}, {"min", Token::Minute, 2, 2},
    {"sec", Token::Second, 2, 2},  {"seconds", Token::Seconds, 11, 1},
    {"AMPM", Token::AmPm},         {"{", Token::Nothing},
    {"}", Token::Nothing},
};

// Texts of different lengths are never the same, so a keyword does not match a picture that ends
// in the middle of it.
bool sameText(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, [](char x, char y) { return CharLower(x) == CharLower(y); });
}

// What the picture begins with: the longest keyword whose first letter is
// exactly this one, or a character that stands for itself.
Keyword nextOf(std::string_view picture)
{
    // The picture must not be empty. For "min" the entry "m" is found first, "mm" does not match,
    // and "min" then replaces "m" because it is longer. Only the first letter is strict about
    // case, which keeps "M" and "m" apart.
    Keyword found{picture.substr(0, 1), Token::Literal};
    for (const Keyword& keyword : keywords)
        if (keyword.name[0] == picture[0] && (found.token == Token::Literal || keyword.name.size() > found.name.size())
            && sameText(keyword.name, picture.substr(0, keyword.name.size())))
            found = keyword;
    return found;
}

using MonthNames = std::array<std::string, 13>;  // by number, from 1

// "SIZE" and u16 count, then each name with its number.
MonthNames loadMonths(int id)
{
    constexpr int rawData = 10, header = 7;
    MonthNames names;
    const HMODULE module = GetRuntimeLocalizedDLL();
    const HRSRC resource = module ? FindResource(module, id, rawData) : 0;
    const auto* const bytes = static_cast<const char*>(LockResource(LoadResource(module, resource)));
    // Without the resource all names stay empty, which haveNames turns into an error.
    if (!bytes)
        return names;
    std::string_view rest(bytes, SizeofResource(module, resource));
    rest.remove_prefix(std::min<size_t>(header, rest.size()));
    // An entry is a name, a zero byte and a number of two bytes, so three bytes must follow the
    // name; an entry cut short ends the loop. Numbers above 12 are passed over.
    for (size_t end; (end = rest.find('\0')) != rest.npos && end + 3 <= rest.size(); rest.remove_prefix(end + 3))
        if (const uint16_t number = loadNumber<uint16_t>(rest.data() + end + 1); number < names.size())
            names[number] = rest.substr(0, end);
    return names;
}

const MonthNames& months(Token token)
{
    // The first call loads both lists, whichever is asked for, and they stay until the process
    // ends. A failed load is not repeated.
    static const MonthNames full = loadMonths(1001), brief = loadMonths(1002);
    return token == Token::MonthName ? full : brief;
}

// Names of months and the texts for morning and afternoon, before any work.
bool haveNames(ENVPACKET* packet)
{
    // write and Reader use packet->intl without checking it, so it has to be loaded here.
    if (!packet->intl)
        VALUELoadIntlPkt(packet);
    if (!months(Token::MonthName)[1].empty() && !months(Token::MonthShort)[1].empty())
        return true;
    return CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMonthNames), false;
}

int century()
{
    // Worked out once, from the year in UTC. The integer division drops the last two digits: 2024
    // / 100 * 100 is 2000.
    static const int hundreds = [] {
        SYSTEMTIME now;
        GetSystemTime(&now);
        return now.wYear / 100 * 100;
    }();
    return hundreds;
}

// Both kinds, as the pictures see them.
struct Moment {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
};

// The calendar repeats after 400 years, and <chrono> ends with the year 32767.
constexpr int cycleYears = 400, cycleDays = 146097;

int daysIn(int year, int month)
{
    using namespace std::chrono;
    // Month 0 means that none was read; it has 0 days, so Reader then refuses a day above 0. The
    // year is moved into 400 to 799, which keeps the leap years: 2024 becomes 424, and both have
    // 29 days in February.
    return month ? int(unsigned((std::chrono::year(cycleYears + year % cycleYears) / month / last).day())) : 0;
}

int64_t secondsOf(const Moment& moment)
{
    using namespace std::chrono;
    // Years below 100 count as years of the current century.
    const int year = moment.year < 100 ? moment.year + century() : moment.year;
    // The year is moved as in daysIn and whole cycles make up for it. 1 January 1970 is looked up
    // as year 770, which lies 3 * 146097 days earlier; 1970 / 400 - 1 = 3 cycles bring it back to
    // day 0.
    const int64_t days =
        sys_days(std::chrono::year(cycleYears + year % cycleYears) / moment.month / 1).time_since_epoch().count()
        + int64_t{year / cycleYears - 1} * cycleDays + moment.day - 1;
    return days * 86400 + moment.hour * 3600 + moment.minute * 60 + moment.second;
}

void setDays(Moment& moment, int64_t days)
{
    using namespace std::chrono;
    // Days count from 1 January 1970 and may be negative. Reader takes at most 11 digits of
    // seconds, about 1157407 days, so the year does not get past 5138 and <chrono> can hold it.
    const year_month_day date{sys_days(std::chrono::days(days))};
    moment.year = int(date.year());
    moment.month = int(unsigned(date.month()));
    moment.day = int(unsigned(date.day()));
}

enum class Which : bool { Date, Time };

bool belongsTo(Token token, Which which)
{
    // Relies on the order in Token: whatever stands from Hour12 on is good for times too, so a new
    // token must go on the right side of it.
    return which == Which::Date || token == Token::Literal || token >= Token::Hour12;
}

// The number that a token writes.
int64_t fieldOf(Token token, const Moment& moment, Which which)
{
    switch (token) {
    case Token::Month:
        return moment.month;
    case Token::Day:
        return moment.day;
    case Token::Year2:
        return moment.year % 100;
    case Token::Hour12:
        // Hour 0 gives 11 % 12 + 1 = 12, hour 12 gives 23 % 12 + 1 = 12, and hour 13 gives 24 % 12
        // + 1 = 1.
        return (moment.hour + 11) % 12 + 1;
    case Token::Hour24:
        return moment.hour;
    case Token::Minute:
        return moment.minute;
    case Token::Second:
        return moment.second;
    case Token::Seconds:
        // A date counts from 1970, a time from midnight.
        return which == Which::Date ? secondsOf(moment) : moment.hour * 3600 + moment.minute * 60 + moment.second;
    default:
        // Year and Year4 both write the whole year and differ only in the least width.
        return moment.year;
    }
}

// False: a month has no name, or a time has no such part.
bool write(std::string& out, ENVPACKET* packet, const Moment& moment, std::string_view picture, Which which)
{
    constexpr size_t longest = 260;
    while (!picture.empty()) {
        const Keyword next = nextOf(picture);
        // A token has at least one character, so the picture shrinks on each turn and the loop
        // ends.
        picture.remove_prefix(next.name.size());
        if (!belongsTo(next.token, which))
            return false;
        switch (next.token) {
        case Token::Literal:
            out += next.name;
            break;
        case Token::Nothing:
            break;
        case Token::MonthName:
        case Token::MonthShort:
            if (moment.month < 1 || moment.month > 12)
                return false;
            out += months(next.token)[size_t(moment.month)];
            break;
        case Token::AmPm:
            if (which == Which::Date)
                out += moment.hour < 12 ? "AM" : "PM";
            else
                out += moment.hour < 12 ? packet->intl->am : packet->intl->pm;
            break;
        default: {
            const std::string digits = std::to_string(fieldOf(next.token, moment, which));
            // Zeros fill up to the least width, so year 33 under "yyyy" is "0033". A longer number
            // is not cut.
            out.append(next.width > digits.size() ? next.width - digits.size() : 0, '0');
            out += digits;
        }
        }
    }
    out.resize(std::min(out.size(), longest));
    // Comes after the cut, so that blanks at the new end go too. If there are only blanks, npos +
    // 1 is 0 and the text becomes empty.
    out.resize(out.find_last_not_of(" \t") + 1);
    return true;
}

// Reads a text by a picture.
class Reader {
public:
    // Keeps a reference and a view, so the packet and the text must outlive it. One Reader serves
    // one text, since its state is not reset.
    Reader(const IntlPacket& intl, std::string_view text, Which which) : intl_(intl), text_(text), which_(which) {}

    bool read(std::string_view picture, Moment& out)
    {
        while (!picture.empty()) {
            const Keyword next = nextOf(picture);
            picture.remove_prefix(next.name.size());
            // The marker may be left out together with the one character before it: "9:30" fits
            // "h:min AMPM" and stays 9:30, because half_ remains None.
            if (next.token == Token::Literal && text_.empty() && !picture.empty()
                && nextOf(picture).token == Token::AmPm)
                picture.remove_prefix(nextOf(picture).name.size());
            else if (!belongsTo(next.token, which_) || !readPart(next, out))
                return false;
        }
        // The day can be checked only now, as month and year may follow it in the picture. 29
        // February 2023 passes the range 1 to 31 but fails against 28. Text left over is an error
        // as well.
        if (!text_.empty() || out.day > daysIn(out.year, out.month))
            return false;
        // 12 AM becomes 0, 12 PM stays 12 and 3 PM becomes 15. An hour from the 24-hour clock
        // already says which half it is, so the marker does not change it.
        if (half_ != Half::None && !clock24_)
            out.hour = out.hour % 12 + (half_ == Half::Afternoon ? 12 : 0);
        return true;
    }

private:
    bool readPart(const Keyword& next, Moment& out)
    {
        switch (next.token) {
        case Token::Nothing:
            return true;
        case Token::Literal:
            if (!text_.starts_with(next.name))
                return false;
            text_.remove_prefix(1);
            return true;
        case Token::MonthName:
        case Token::MonthShort:
            return readMonth(months(next.token), out);
        case Token::AmPm:
            // Compares all of the remaining text, so nothing in the text may follow the marker.
            half_ = sameText(text_, intl_.am) ? Half::Morning
                : sameText(text_, intl_.pm)   ? Half::Afternoon
                                              : Half::None;
            text_ = {};
            return half_ != Half::None;
        default:
            return readNumber(next, out);
        }
    }

    bool readMonth(const MonthNames& names, Moment& out)
    {
        size_t length = 0;
        for (size_t month = 1; month < names.size(); month++) {
            const std::string& name = names[month];
            // The longest match wins, because one name can begin another, as "Jun" begins "June".
            // Empty names never match, since length starts at 0.
            if (name.size() > length && sameText(name, text_.substr(0, name.size()))) {
                length = name.size();
                out.month = int(month);
            }
        }
        text_.remove_prefix(length);
        return length > 0;
    }

    bool readNumber(const Keyword& next, Moment& out)
    {
        // Days before 1970 are negative.
        const bool isNegative = next.token == Token::Seconds && which_ == Which::Date && text_.starts_with('-');
        text_.remove_prefix(isNegative);
        int64_t number = 0;
        size_t digits = 0;
        // The limit separates numbers that touch: "ddmmyyyy" reads "05122024" as 5, 12 and 2024.
        // Even 11 digits fit in int64_t.
        for (; digits < next.digits && digits < text_.size() && text_[digits] >= '0' && text_[digits] <= '9'; digits++)
            number = number * 10 + text_[digits] - '0';
        text_.remove_prefix(digits);
        // Checks the number and not the field, which may have lost high bits. The field is set
        // even on failure; that does no harm, as readText drops the Moment then.
        const auto keep = [&](int& field, int64_t least, int64_t most) {
            field = int(number);
            return number >= least && number <= most;
        };
        if (digits == 0)
            return false;
        switch (next.token) {
        case Token::Month:
            return keep(out.month, 1, 12);
        case Token::Day:
            return keep(out.day, 1, 31);
        case Token::Hour12:
            return keep(out.hour, 1, 12);
        case Token::Hour24:
            clock24_ = true;
            return keep(out.hour, 0, 23);
        case Token::Minute:
            return keep(out.minute, 0, 59);
        case Token::Second:
            return keep(out.second, 0, 59);
        case Token::Seconds:
            if (which_ == Which::Date) {
                const std::chrono::seconds seconds(isNegative ? -number : number);
                // Rounds down, so that the rest is never negative: -1 second is day -1 and 86399
                // seconds, which is 31 December 1969, 23:59:59.
                const auto days = std::chrono::floor<std::chrono::days>(seconds);
                setDays(out, days.count());
                number = (seconds - days).count();
            } else if (number >= 86400) {
                return false;
            }
            out.hour = int(number / 3600);
            out.minute = int(number / 60 % 60);
            out.second = int(number % 60);
            clock24_ = true;
            // Refuses dates before year 0, which the record cannot hold. For a time the year is
            // still 0 and passes.
            return out.year >= 0;
        default:
            // "yy" and "yyyy" put 24 into the current century, such as 2024; "y" keeps it as 24.
            if (next.token != Token::Year && number < 100)
                number += century();
            // The upper limit is what the 16 bits of the record's year can hold.
            return keep(out.year, 0, 0xFFFF);
        }
    }

    enum class Half : uint8_t { None, Morning, Afternoon };

    const IntlPacket& intl_;
    // What is not read yet; each part takes its piece from the front.
    std::string_view text_;
    Which which_;
    Half half_ = Half::None;
    bool clock24_ = false;
};

std::string_view trimmed(std::string_view text, size_t longest)
{
    // The cut comes first, so leading blanks count towards the limit. A text of blanks only
    // becomes empty.
    text = text.substr(0, longest);
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

bool read(ENVPACKET* packet, Moment& out, std::string_view text, std::string_view picture, Which which)
{
    return Reader(*packet->intl, trimmed(text, 499), which).read(trimmed(picture, 260), out);
}

// What differs between the two kinds.

template<class Record> struct Form;

template<> struct Form<DateRecord> {
    static constexpr KIND kind = KindDate;
    static constexpr Which which = Which::Date;
    static constexpr ScriptError unreadable = ScriptError::NotADate;
    // Names the field of the packet that holds the usual picture, so usualPicture needs no case
    // for each kind.
    static constexpr VALUE ENVPACKET::*picture = &ENVPACKET::dateFormat;

    static DateRecord& in(CDatum& datum) { return datum.date; }
    static Moment momentOf(const DateRecord& d) { return {d.year, d.month, d.day, d.hour, d.minute, d.second}; }
    static DateRecord recordOf(const Moment& m)
    {
        // The casts lose nothing after a successful read, as Reader has checked each range.
        return {uint16_t(m.year),
                uint8_t(m.month),
                uint8_t(m.day),
                uint8_t(m.hour),
                uint8_t(m.minute),
                uint8_t(m.second),
                0};
    }
    static int refuse(ENVPACKET* packet, VALUE)
    {
        // CDBsetPLErr can return 1, so the 0 for failure has to be given separately.
        return CDBsetPLErr(packet, SeverityNumber, ScriptError::CannotFormatDate), 0;
    }
};

template<> struct Form<TimeRecord> {
    static constexpr KIND kind = KindTime;
    static constexpr Which which = Which::Time;
    static constexpr ScriptError unreadable = ScriptError::NotATime;
    static constexpr VALUE ENVPACKET::*picture = &ENVPACKET::timeFormat;

    static TimeRecord& in(CDatum& datum) { return datum.time; }
    // Year, month and day stay 0; belongsTo keeps write from asking for them.
    static Moment momentOf(const TimeRecord& t) { return {0, 0, 0, t.hour, t.minute, t.second}; }
    static TimeRecord recordOf(const Moment& m) { return {uint8_t(m.hour), uint8_t(m.minute), uint8_t(m.second)}; }
    static int refuse(ENVPACKET* packet, VALUE time)
    {
        return CDBsetPLErr(packet, SeverityValue, ScriptError::CannotFormatTime, time), 0;
    }
};

template<class Record> Record recordOf(ENVPACKET* packet, VALUE value)
{
    Record record;
    // Copies the bytes, which needs no alignment and leaves a record independent of the heap. The
    // kind is not checked, so the caller must pass a value of the right one.
    std::memcpy(&record, inHeap(packet, value), sizeof record);
    return record;
}

template<class Record> int newRecord(ENVPACKET* packet, VALUE* out, uint16_t frame, const Record& record)
{
    return newObject(packet, out, frame, Form<Record>::kind, &record, sizeof record);
}

template<class Record> int writeValue(ENVPACKET* packet, VALUE* out, VALUE value, std::string_view picture)
{
    *out = noValue;
    if (!haveNames(packet))
        return 0;
    std::string text;
    if (!write(text, packet, Form<Record>::momentOf(recordOf<Record>(packet, value)), picture, Form<Record>::which))
        return Form<Record>::refuse(packet, value);
    return newString(packet, out, text);
}

template<class Record> int readText(ENVPACKET* packet, Record* out, std::string_view text, std::string_view picture)
{
    if (!haveNames(packet))
        return 0;
    Moment moment;
    // *out is written only after success. The text may be a view without a closing zero, so the
    // error gets a copy, which lives until the call is over.
    if (!read(packet, moment, text, picture, Form<Record>::which))
        return CDBsetPLErr(packet, SeverityText, Form<Record>::unreadable, std::string(text).c_str()), 0;
    *out = Form<Record>::recordOf(moment);
    return 1;
}

template<class Record> std::string_view usualPicture(ENVPACKET* packet)
{
    // Loaded on first need, then read again from the packet.
    if (packet->*Form<Record>::picture == noValue)
        VALUELoadIntlPkt(packet);
    return textOf(packet, packet->*Form<Record>::picture);
}

template<class Record> int toString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    return writeValue<Record>(packet, out, value, usualPicture<Record>(packet));
}

template<class Record> int toC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    if (text == emptyValue)
        return CDBsetPLErr(packet, SeverityValue, Form<Record>::unreadable, text), 0;
    return readText(packet, &Form<Record>::in(*out), textOf(packet, text), usualPicture<Record>(packet));
}

template<class Record> int fromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    // The record is read into a local first, so no object is made for a text that cannot be read.
    return toC<Record>(packet, &datum, text, 0) && newRecord(packet, out, packet->frame, Form<Record>::in(datum));
}

template<class Record> int data(ENVPACKET* packet, CDatum* out, VALUE value)
{
    Form<Record>::in(*out) = recordOf<Record>(packet, value);
    return 1;
}

template<class Record> int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    return newRecord(packet, out, frame, recordOf<Record>(packet, value));
}

// The first five entries are made for each record; the last four are the same functions for both
// kinds.
template<class Record> constexpr Kind row = {.toString = toString<Record>,
                                             .fromString = fromString<Record>,
                                             .data = data<Record>,
                                             .toC = toC<Record>,
                                             .copy = copy<Record>,
                                             .validate = validHeapValue,
                                             .streamSize = textStreamSize,
                                             .load = loadText,
                                             .store = storeText};

}

const Kind date = row<DateRecord>;
const Kind time = row<TimeRecord>;

int VALUEnewDATE(ENVPACKET* packet, VALUE* out, const DateRecord* date)
{
    return newRecord(packet, out, packet->frame, *date);
}

int VALUEnewTIME(ENVPACKET* packet, VALUE* out, const TimeRecord* time)
{
    return newRecord(packet, out, packet->frame, *time);
}

int STRINGfromDATEwithFmt(ENVPACKET* packet, VALUE* out, VALUE date, const char* format)
{
    return writeValue<DateRecord>(packet, out, date, format);
}

int STRINGfromTIMEwithFmt(ENVPACKET* packet, VALUE* out, VALUE time, const char* format)
{
    return writeValue<TimeRecord>(packet, out, time, format);
}

int PSTRtoDATEwithFmt(ENVPACKET* packet, DateRecord* out, const char* text, const char* format)
{
    // The type of out selects the Form, and with it the rules for dates.
    return readText(packet, out, text, format);
}

int PSTRtoTIMEwithFmt(ENVPACKET* packet, TimeRecord* out, const char* text, const char* format)
{
    return readText(packet, out, text, format);
}

int VALUEcompareDATE(ENVPACKET* packet, VALUE a, VALUE b)
{
    const DateRecord x = recordOf<DateRecord>(packet, a), y = recordOf<DateRecord>(packet, b);
    // Compares down to the day only, so two moments of one day are equal. The fields widen to int
    // before the subtraction, so 2023 - 2024 gives -1.
    return x.year != y.year ? x.year - y.year : x.month != y.month ? x.month - y.month : x.day - y.day;
}

int VALUEcompareTIME(ENVPACKET* packet, VALUE a, VALUE b)
{
    const TimeRecord x = recordOf<TimeRecord>(packet, a), y = recordOf<TimeRecord>(packet, b);
    return x.hour != y.hour ? x.hour - y.hour : x.minute != y.minute ? x.minute - y.minute : x.second - y.second;
}

}
