// Settings of the user's country, and the pictures of dates and times that
// follow from them.

#include "base/value/value.h"
#include "common/guards.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

// Reads the country settings from the user's profile into one IntlPacket that every packet loaded
// here shares, then derives date and time pictures from them for a packet that has none yet. A
// setting missing from the profile keeps the value a fresh IntlPacket starts with. The pictures
// are built from the settings, so they come last.
constexpr char section[] = "intl";

constexpr struct {
    const char* key;
    uint32_t IntlPacket::*field;
} numbers[] = {
    {"iCountry", &IntlPacket::country},
    {"iCurrDigits", &IntlPacket::currencyDigits},
    {"iCurrency", &IntlPacket::currencyPosition},
    {"iDate", &IntlPacket::dateOrder},
    {"iDigits", &IntlPacket::digits},
    {"iLzero", &IntlPacket::leadingZero},
    {"iMeasure", &IntlPacket::measure},
    {"iNegCurr", &IntlPacket::negativeCurrency},
    {"iTime", &IntlPacket::clock24},
    {"iTLZero", &IntlPacket::hourLeadingZero},
};

template<size_t size> void read(const char* key, char (&text)[size])
{
    // The same array is the default and the buffer to be filled, so the default is copied out
    // first.
    const std::string standard = text;
    GetProfileString(section, key, standard.c_str(), text, size);
}

size_t find(const std::string& text, const char* part)
{
    return CharLower(text).find(CharLower(std::string_view(part)));
}

// From a picture of the system to one of ours: "M/d/yyyy" to "m/d/y".
std::string datePicture(std::string text)
{
    const auto cut = [&](const char* part, size_t kept) {
        const size_t at = find(text, part);
        if (at != std::string::npos)
            text.erase(at + kept, std::string_view(part).size() - kept);
        return at != std::string::npos;
    };
    cut("dddd", 2);
    cut("ddd", 2);
    // A month in digits makes the whole picture lower case. MMMM has just become a single M, whose
    // capital alone tells it from digits: "dddd, MMMM d, yyyy" ends as "dd, M d, y".
    if (!cut("MMMM", 1) && find(text, "MMM") == std::string::npos)
        text = CharLower(text);
    // Three of four go, so "yyyy" leaves "y", while "yy" is not matched and stays.
    cut("yyy", 0);
    return text;
}

// With a leading zero, a 24-hour clock, ":" and no morning text this gives "hh24:min:sec".
std::string timePicture(const IntlPacket& intl)
{
    const std::string separator = intl.timeSeparator;
    return std::string("h") + (intl.hourLeadingZero ? "h" : "") + (intl.clock24 ? "24" : "") + separator + "min"
        + separator + "sec" + (*intl.am ? " AMPM" : "");
}

}

int VALUELoadIntlPkt(ENVPACKET* packet)
{
    static IntlPacket shared;
    shared = {};
    for (const auto& [key, field] : numbers)
        shared.*field = uint32_t(GetProfileInt(section, key, int(shared.*field)));
    read("s1159", shared.am);
    read("s2359", shared.pm);
    read("sCountry", shared.countryName);
    read("sCurrency", shared.currency);
    read("sDecimal", shared.decimal);
    read("sLanguage", shared.language);
    read("sList", shared.list);
    read("sLongDate", shared.longDate);
    read("sShortDate", shared.shortDate);
    read("sThousand", shared.thousands);
    read("sTime", shared.timeSeparator);
    read("sDate", shared.dateSeparator);
    packet->intl = &shared;

    // The pictures stay in the packet, so they must not be made in a handler's frame, which is
    // dropped when the handler returns.
    const Replaced global(packet->frame, uint16_t{0});
    // A format that is already set is kept. After a failure the empty value stands here, so a
    // later load doesn't try again.
    if (packet->dateFormat == noValue && !newString(packet, &packet->dateFormat, datePicture(shared.shortDate)))
        packet->dateFormat = emptyValue;
    if (packet->timeFormat == noValue && packet->severity == 0)
        newString(packet, &packet->timeFormat, timePicture(shared));
    return 1;
}

}
