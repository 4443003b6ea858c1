/*
 * Reads texts into date and time records by a picture, turns the records into values and writes
 * them back by the same picture. The helper check runs that circle for both sorts, with the
 * reading, making and writing functions as template arguments and a table of Case rows as input.
 * The remaining tests cover the picture of the country, the comparison of dates, times and names,
 * and a few text services.
 */
#include "base/value/dates.h"

#include "base/value/message.h"
#include "base/value/profiling.h"
#include "base/value/textcompare.h"
#include "platform/memory.h"
#include "platform/time.h"
#include "tests/base/value/client.h"

namespace {

// Numbers have no leading zeros, and a part that the picture did not ask for shows as 0.
std::string written(const DateRecord& d)
{
    return std::to_string(d.year) + "-" + std::to_string(d.month) + "-" + std::to_string(d.day) + " "
        + std::to_string(d.hour) + ":" + std::to_string(d.minute) + ":" + std::to_string(d.second);
}

std::string written(const TimeRecord& t)
{
    return std::to_string(t.hour) + ":" + std::to_string(t.minute) + ":" + std::to_string(t.second);
}

// read is the record in the form that written gives it, or the error; back is looked at only if
// the reading succeeded. read owns its text because one row is put together at run time.
struct Case {
    const char *picture, *text;
    std::string read;
    const char* back;  // as the picture writes it again
};

template<class Record, auto read, auto make, auto write> void check(Client& client, std::span<const Case> cases)
{
    for (const Case& c : cases) {
        CAPTURE(c.picture);
        CAPTURE(c.text);
        Record record;
        CDBresetPLErr(&client.packet);
        const int done = read(&client.packet, &record, c.text, c.picture);
        CHECK((done ? written(record) : client.error()) == c.read);
        if (!done)
            continue;
        VALUE value, text;
        CHECK(make(&client.packet, &value, &record));
        // The result may differ from the text that was read: " 01 jan 2026 " comes back as "01 Jan
        // 2026", without the outer spaces and with the month in its usual form.
        CHECK(write(&client.packet, &text, value, c.picture));
        CHECK(textOf(&client.packet, text) == c.back);
    }
}

// Years of two digits are taken to lie in the century of the system clock, so the expected year
// depends on the day of the run: 2026 / 100 * 100 is 2000, and 96 becomes 2096. A year that ends
// in 96 is a leap year in whatever century, so February 29 stays valid.
int century()
{
    SYSTEMTIME now;
    GetSystemTime(&now);
    return now.wYear / 100 * 100;
}

}

TEST_CASE("dates are read and written by a picture")
{
    Client client;
    const std::string ninetySix = std::to_string(century() + 96);
    // A year and month without a day are enough, and the day is then 0, but a day by itself is
    // refused. seconds counts from the start of 1970 and may be negative: 86400 is one day later,
    // -1 the last second of 1969. Braces in the picture do not appear in the text. Spaces around
    // the text are skipped, while a stray x behind it is an error.
    const Case cases[] = {
        {"m/d/yy", "2/29/96", ninetySix + "-2-29 0:0:0", "2/29/96"},
        {"m/d/yy", "2/29/97", "error 8050", ""},
        {"dd MMM yyyy", " 01 jan 2026 ", "2026-1-1 0:0:0", "01 Jan 2026"},
        {"M d, yyyy", "MAY 5, 2026", "2026-5-5 0:0:0", "May 5, 2026"},
        {"{d}. M y", "5. March 700", "700-3-5 0:0:0", "5. March 700"},
        {"mm/dd/yyyy hh24:min:sec", "02/03/2004 17:05:09", "2004-2-3 17:5:9", "02/03/2004 17:05:09"},
        {"y-m-d h:min AMPM", "2004-2-3 12:05 am", "2004-2-3 0:5:0", "2004-2-3 12:05 AM"},
        {"seconds", "86400", "1970-1-2 0:0:0", "86400"},
        {"seconds", "-1", "1969-12-31 23:59:59", "-1"},
        {"seconds", "-2208988800", "1900-1-1 0:0:0", "-2208988800"},
        {"seconds", "4102444800", "2100-1-1 0:0:0", "4102444800"},
        {"yyyy MM", "2026 MM", "error 8050", ""},
        {"YEAR yyyy, m", "YEAR 2026, 7", "2026-7-0 0:0:0", "YEAR 2026, 7"},
        {"m/d/y", "13/1/2026", "error 8050", ""},
        {"m/d/y", "4/31/2026", "error 8050", ""},
        {"m/d/y", "4/3/65536", "error 8050", ""},
        {"m/d/y", "4/3/2026 ", "2026-4-3 0:0:0", "4/3/2026"},
        {"m/d/y", "4/3/2026 x", "error 8050", ""},
        {"m/d", "4/", "error 8050", ""},
        {"d", "3", "error 8050", ""},
        {"mmdd", "0403", "0-4-3 0:0:0", "0403"},
    };
    check<DateRecord, PSTRtoDATEwithFmt, VALUEnewDATE, STRINGfromDATEwithFmt>(client, cases);
    VALUE value, text;
    // The month stays 0, which has no name, so the picture "M" cannot be written.
    const DateRecord noMonth{.year = 2026};
    VALUEnewDATE(&client.packet, &value, &noMonth);
    CHECK_FALSE(STRINGfromDATEwithFmt(&client.packet, &text, value, "M"));
    CHECK(client.error() == "error 8093");
    // Empty braces write nothing, and the spaces around them go as well, which leaves the empty
    // value.
    CHECK(STRINGfromDATEwithFmt(&client.packet, &text, value, " {} "));
    CHECK(text == emptyValue);
    // A result that is too long is cut at 260 characters, not refused.
    CHECK(STRINGfromDATEwithFmt(&client.packet, &text, value, std::string(300, 'x').c_str()));
    CHECK(textOf(&client.packet, text).size() == 260);
}

TEST_CASE("times are read and written by a picture")
{
    Client client;
    // On the clock of twelve hours 12 AM is hour 0 and 12 PM hour 12, and a 0 or 13 in the text is
    // refused. With h24 the AM in the text has no effect: 12:05 stays and is written back as PM.
    // 3661 seconds are one hour, one minute and one second; 86400 would already be the next day.
    // Minutes are min, and m is refused.
    const Case cases[] = {
        {"h:min AMPM", "12:05 PM", "12:5:0", "12:05 PM"},
        {"h:min AMPM", "12:05 AM", "0:5:0", "12:05 AM"},
        {"h:min AMPM", "1:05 pm", "13:5:0", "1:05 PM"},
        {"h:min AMPM", "1:05", "1:5:0", "1:05 AM"},
        {"h:min AMPM", "1:05 PMx", "error 8049", ""},
        {"h:min AMPM", "13:05 PM", "error 8049", ""},
        {"h24:min AMPM", "12:05 AM", "12:5:0", "12:05 PM"},
        {"hh24minsec", "230509", "23:5:9", "230509"},
        {"hh:min", "00:05", "error 8049", ""},
        {"seconds", "3661", "1:1:1", "3661"},
        {"seconds", "86400", "error 8049", ""},
        {"h:m", "1:2", "error 8049", ""},
    };
    check<TimeRecord, PSTRtoTIMEwithFmt, VALUEnewTIME, STRINGfromTIMEwithFmt>(client, cases);
    VALUE value, text;
    const TimeRecord time{};
    VALUEnewTIME(&client.packet, &value, &time);
    CHECK_FALSE(STRINGfromTIMEwithFmt(&client.packet, &text, value, "d"));
    CHECK(client.error() == "error 8094");
}

TEST_CASE("without a picture the one of the country holds")
{
    Client client;
    CHECK(client.as(KindDate, "7/4/26") == "7/4/26");
    // An empty text is an error here, not an empty value.
    CHECK(client.as(KindDate, "") == "error 8050");
    CHECK(client.as(KindTime, "1:02:03 PM") == "1:02:03 PM");
    CHECK(client.as(KindTime, "") == "error 8049");
}

TEST_CASE("dates and times are compared from the largest part down")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    const auto date = [&](DateRecord d) {
        VALUE v;
        VALUEnewDATE(packet, &v, &d);
        return v;
    };
    const auto time = [&](TimeRecord t) {
        VALUE v;
        VALUEnewTIME(packet, &v, &t);
        return v;
    };
    CHECK(VALUEcompareDATE(packet, date({2025, 12, 31}), date({2026, 1, 1})) < 0);
    CHECK(VALUEcompareDATE(packet, date({2026, 2, 1}), date({2026, 1, 31})) > 0);
    // The hours 5 and 7 do not count: two dates of the same day are equal.
    CHECK(VALUEcompareDATE(packet, date({2026, 2, 1, 5}), date({2026, 2, 1, 7})) == 0);
    CHECK(VALUEcompareTIME(packet, time({1, 59, 59}), time({2, 0, 0})) < 0);
    CHECK(VALUEcompareTIME(packet, time({2, 0, 1}), time({2, 0, 0})) > 0);
}

TEST_CASE("names are in order by last, first and middle name")
{
    // The last word of the first line is the last name and decides first, so Zoe Adams comes
    // before Adam Smith. A name that lacks a part goes before one that has it, case does not
    // count, and null is the same as an empty name.
    const struct {
        const char *a, *b;
        int order;
    } cases[] = {
        {"Adam Smith", "John Smith", -1},
        {"Zoe Adams", "Adam Smith", -1},
        {"Smith", "John Smith", -1},
        {"John Smith", "Smith", 1},
        {"smith", "SMITH\r\nsecond line", 0},
        {"John Smith", "John Adam Smith", -1},
        {"John Adam Smith", "John Brian Smith", -1},
        {"John Adam Smith", "john adam smith", 0},
        {nullptr, "", 0},
        {nullptr, "a", -1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.a);
        CAPTURE(c.b);
        const int order = CompareAsNAME(c.a, c.b);
        // Reduces the answer to -1, 0 or 1, so only its sign is compared and not its size.
        CHECK((order > 0) - (order < 0) == c.order);
    }
}

TEST_CASE("small services for texts")
{
    const char* const text = "Find the THEME";
    CHECK(VALUEstrstri(text, "them") == text + 9);
    CHECK(VALUEstrstri(text, "") == text);
    CHECK(VALUEstrstri(text, "themes") == nullptr);
    CHECK(VALUEstrstri(nullptr, "a") == nullptr);
    for (const size_t place : {0, 255, 256, 300, 319, 320, 700, 995}) {
        CAPTURE(place);
        // A text full of t offers a false start at each position. The five letters put in replace
        // five, so the length stays 1000 and at 995 the word ends exactly with the text. Its
        // accented letter is large here and small in the search.
        std::string longText(1000, 't');
        longText.replace(place, 5, "tH\xC9me");
        CHECK(VALUEstrstri(longText.c_str(), "th\xE9M") == longText.c_str() + place);
        // One letter more than the word that is there, so the search must run to the end and find
        // nothing.
        CHECK(VALUEstrstri(longText.c_str(), "th\xE9mes") == nullptr);
    }

    char buffer[6];
    // Five characters and the closing zero fit into the buffer, so a longer text is cut. Spaces
    // and tabs go at both ends but stay between the letters.
    CHECK(std::string(VALUEcleanSTRING(buffer, sizeof buffer, " \ta b\t ", 0)) == "a b");
    CHECK(std::string(VALUEcleanSTRING(buffer, sizeof buffer, "abcdefgh", 0)) == "abcde");
    CHECK(std::string(VALUEcleanSTRING(buffer, sizeof buffer, "   ", 2)).empty());

    CHECK(VALUEatol(" -12 ") == -12);
    // A letter behind the number makes the whole 0, not 12. The next one, 4294967297, is 2 to the
    // 32nd plus 1 and wraps to 1.
    CHECK(VALUEatol("12a") == 0);
    CHECK(VALUEatol("4294967297") == 1);

    MSGPACKET message;
    CHECK(HDLRINFO_IsValid(&message));
    message.code = 0xFFFFFFF0;
    CHECK_FALSE(HDLRINFO_IsValid(&message));
    CHECK_FALSE(HDLRINFO_IsValid(nullptr));
}
