// The user's and the machine's language, and the formats of the user's country
// as the profile gives them under "intl".

#include "platform/inner/made.h"
#include "platform/inner/wide.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <cstdlib>
#include <fstream>
#include <langinfo.h>
#include <locale.h>

namespace platform {

namespace {

struct Language {
    std::string_view locale;
    LANGID id;
    const char* code;
    const char* name;
};

// The first row of a language stands for its other lands too.
constexpr Language languages[] = {
    {"en_US", 0x0409, "enu", "English (United States)"},
    {"en_GB", 0x0809, "eng", "English (United Kingdom)"},
    {"en_AU", 0x0C09, "ena", "English (Australia)"},
    {"en_CA", 0x1009, "enc", "English (Canada)"},
    {"en_NZ", 0x1409, "enz", "English (New Zealand)"},
    {"en_IE", 0x1809, "eni", "English (Ireland)"},
    {"en_ZA", 0x1C09, "ens", "English (South Africa)"},
    {"de_DE", 0x0407, "deu", "German (Germany)"},
    {"de_CH", 0x0807, "des", "German (Switzerland)"},
    {"de_AT", 0x0C07, "dea", "German (Austria)"},
    {"de_LU", 0x1007, "del", "German (Luxembourg)"},
    {"de_LI", 0x1407, "dec", "German (Liechtenstein)"},
    {"fr_FR", 0x040C, "fra", "French (France)"},
    {"fr_BE", 0x080C, "frb", "French (Belgium)"},
    {"fr_CA", 0x0C0C, "frc", "French (Canada)"},
    {"fr_CH", 0x100C, "frs", "French (Switzerland)"},
    {"fr_LU", 0x140C, "frl", "French (Luxembourg)"},
    {"es_ES", 0x0C0A, "esn", "Spanish (Spain)"},
    {"", 0x040A, "esp", "Spanish (Spain, traditional sort)"},
    {"es_MX", 0x080A, "esm", "Spanish (Mexico)"},
    {"es_AR", 0x2C0A, "ess", "Spanish (Argentina)"},
    {"it_IT", 0x0410, "ita", "Italian (Italy)"},
    {"it_CH", 0x0810, "its", "Italian (Switzerland)"},
    {"nl_NL", 0x0413, "nld", "Dutch (Netherlands)"},
    {"nl_BE", 0x0813, "nlb", "Dutch (Belgium)"},
    {"pt_PT", 0x0816, "ptg", "Portuguese (Portugal)"},
    {"pt_BR", 0x0416, "ptb", "Portuguese (Brazil)"},
    {"da_DK", 0x0406, "dan", "Danish (Denmark)"},
    {"sv_SE", 0x041D, "sve", "Swedish (Sweden)"},
    {"sv_FI", 0x081D, "svf", "Swedish (Finland)"},
    {"nb_NO", 0x0414, "nor", "Norwegian (Bokm\xE5l)"},
    {"no_NO", 0x0414, "nor", "Norwegian (Bokm\xE5l)"},
    {"nn_NO", 0x0814, "non", "Norwegian (Nynorsk)"},
    {"fi_FI", 0x040B, "fin", "Finnish (Finland)"},
    {"is_IS", 0x040F, "isl", "Icelandic (Iceland)"},
    {"pl_PL", 0x0415, "plk", "Polish (Poland)"},
    {"cs_CZ", 0x0405, "csy", "Czech (Czech Republic)"},
    {"sk_SK", 0x041B, "sky", "Slovak (Slovakia)"},
    {"sl_SI", 0x0424, "slv", "Slovenian (Slovenia)"},
    {"hu_HU", 0x040E, "hun", "Hungarian (Hungary)"},
    {"ro_RO", 0x0418, "rom", "Romanian (Romania)"},
    {"hr_HR", 0x041A, "hrv", "Croatian (Croatia)"},
    {"ca_ES", 0x0403, "cat", "Catalan (Catalan)"},
    {"et_EE", 0x0425, "eti", "Estonian (Estonia)"},
    {"lv_LV", 0x0426, "lvi", "Latvian (Latvia)"},
    {"lt_LT", 0x0427, "lth", "Lithuanian (Lithuania)"},
    {"bg_BG", 0x0402, "bgr", "Bulgarian (Bulgaria)"},
    {"ru_RU", 0x0419, "rus", "Russian (Russia)"},
    {"uk_UA", 0x0422, "ukr", "Ukrainian (Ukraine)"},
    {"el_GR", 0x0408, "ell", "Greek (Greece)"},
    {"tr_TR", 0x041F, "trk", "Turkish (Turkey)"},
    {"he_IL", 0x040D, "heb", "Hebrew (Israel)"},
    {"ar_SA", 0x0401, "ara", "Arabic (Saudi Arabia)"},
    {"ja_JP", 0x0411, "jpn", "Japanese (Japan)"},
    {"ko_KR", 0x0412, "kor", "Korean (Korea)"},
    {"zh_CN", 0x0804, "chs", "Chinese (PRC)"},
    {"zh_TW", 0x0404, "cht", "Chinese (Taiwan)"},
};

// Null for a language that has no row.
const Language* findLanguage(uint32_t id)
{
    const Language* found = nullptr;
    for (const Language& language : languages) {
        if (language.id == id || language.id == (0x400 | id))
            return &language;
        if (!found && (id & ~0x3FFu) == 0 && (language.id & 0x3FF) == id)
            found = &language;
    }
    return found;
}

// "de_AT.UTF-8" -> its row, that of its language, or the first.
const Language& languageOf(std::string_view locale)
{
    locale = locale.substr(0, locale.find_first_of(".@"));
    for (const Language& language : languages)
        if (language.locale == locale)
            return language;
    const std::string_view tongue = locale.substr(0, locale.find('_'));
    for (const Language& language : languages)
        if (tongue.size() >= 2 && language.locale.starts_with(std::string(tongue) + "_"))
            return language;
    return languages[0];
}

// The locale that counts for one kind of thing: LC_ALL, the kind's own, LANG.
std::string userLocale(const char* kind)
{
    for (const char* const name : {"LC_ALL", kind, "LANG"})
        if (const char* const value = std::getenv(name); value && *value)
            return value;
    return "C";
}

std::string systemLocale()
{
    for (const char* const path : {"/etc/locale.conf", "/etc/default/locale"}) {
        std::ifstream file(path);
        for (std::string line; std::getline(file, line);) {
            if (!line.starts_with("LANG="))
                continue;
            std::erase(line, '"');
            return line.substr(5);
        }
    }
    return "C";
}

// "%d.%m.%Y" -> "dd.MM.yyyy"
std::string datePattern(std::string_view format)
{
    std::string pattern;
    for (size_t i = 0; i < format.size(); i++) {
        if (format[i] != '%' || i + 1 == format.size()) {
            pattern += format[i];
            continue;
        }
        const bool shortForm = format[i + 1] == '-' && i + 2 < format.size();
        i += shortForm ? 2 : 1;
        switch (format[i]) {
        case 'd':
            pattern += shortForm ? "d" : "dd";
            break;
        case 'e':
            pattern += "d";
            break;
        case 'm':
            pattern += shortForm ? "M" : "MM";
            break;
        case 'b':
        case 'h':
            pattern += "MMM";
            break;
        case 'B':
            pattern += "MMMM";
            break;
        case 'y':
            pattern += "yy";
            break;
        case 'Y':
            pattern += "yyyy";
            break;
        case 'D':
            pattern += "MM/dd/yy";
            break;
        case 'F':
            pattern += "yyyy-MM-dd";
            break;
        }
    }
    return pattern;
}

std::map<std::string, std::string> countryFormats()
{
    std::map<std::string, std::string> formats = {
        {"iCountry", "1"},        {"iCurrDigits", "2"}, {"iCurrency", "0"},
        {"iDate", "0"},           {"iDigits", "2"},     {"iLzero", "0"},
        {"iMeasure", "1"},        {"iNegCurr", "0"},    {"iTime", "0"},
        {"iTLZero", "0"},         {"s1159", "AM"},      {"s2359", "PM"},
        {"sCountry", ""},         {"sCurrency", "$"},   {"sDecimal", "."},
        {"sLanguage", "usa"},     {"sList", ","},       {"sLongDate", "dddd, MMMM d, yyyy"},
        {"sShortDate", "M/d/yy"}, {"sThousand", ","},   {"sTime", ":"},
        {"sDate", "/"},
    };
    const std::string name = userLocale("LC_TIME");
    const std::string plain = name.substr(0, name.find_first_of(".@"));
    if (plain == "C" || plain == "POSIX" || plain == "en_US")
        return formats;
    const locale_t locale = newlocale(LC_ALL_MASK, "", nullptr);
    if (!locale)
        return formats;

    const bool unicode = std::string_view(nl_langinfo_l(CODESET, locale)) == "UTF-8";
    const auto text = [&](nl_item item) {
        std::string value = nl_langinfo_l(item, locale);
        // The narrow blank between thousands has no byte, the ordinary one has.
        if (const size_t at = value.find("\xE2\x80\xAF"); unicode && at != value.npos)
            value.replace(at, 3, "\xC2\xA0");
        return unicode ? FromUtf8(value) : value;
    };
    const auto number = [&](nl_item item) { return int(*nl_langinfo_l(item, locale)); };

    const std::string date = datePattern(text(D_FMT));
    const size_t first = date.find_first_of("dMy");
    const size_t mark = date.find_first_not_of("dMy", first);
    if (first != date.npos && mark != date.npos) {
        const int order = date[first] == 'M' ? 0 : date[first] == 'd' ? 1 : 2;
        constexpr const char* longDates[] = {"dddd, MMMM d, yyyy", "dddd, d MMMM yyyy", "yyyy MMMM d, dddd"};
        formats["iDate"] = std::to_string(order);
        formats["sDate"] = date.substr(mark, 1);
        formats["sShortDate"] = date;
        formats["sLongDate"] = longDates[order];
    }
    const std::string time = text(T_FMT);
    const bool halfDay = time.find("%r") != time.npos || time.find("%I") != time.npos || time.find("%l") != time.npos;
    const bool blanks = time.find("%k") != time.npos || time.find("%l") != time.npos;
    formats["iTime"] = halfDay ? "0" : "1";
    formats["iTLZero"] = blanks ? "0" : "1";
    formats["sTime"] = time.size() > 3 && time[0] == '%' && time[2] != '%' ? time.substr(2, 1) : ":";
    formats["s1159"] = text(AM_STR);
    formats["s2359"] = text(PM_STR);

    const bool commaPoint = text(RADIXCHAR) == ",";
    formats["sDecimal"] = text(RADIXCHAR);
    formats["sThousand"] = text(THOUSEP);
    formats["sList"] = commaPoint ? ";" : ",";
    formats["iLzero"] = "1";

    const bool before = number(__P_CS_PRECEDES) == 1;
    const bool blank = number(__P_SEP_BY_SPACE) != 0;
    formats["sCurrency"] = text(__CURRENCY_SYMBOL);
    formats["iCurrDigits"] = std::to_string(std::clamp(number(__FRAC_DIGITS), 0, 9));
    formats["iCurrency"] = std::to_string((before ? 0 : 1) + (blank ? 2 : 0));
    formats["iNegCurr"] = before ? (blank ? "9" : "1") : (blank ? "8" : "5");

    formats["iMeasure"] = number(_NL_MEASUREMENT_MEASUREMENT) == 1 ? "0" : "1";
    formats["iCountry"] = text(_NL_TELEPHONE_INT_PREFIX);
    formats["sCountry"] = text(_NL_ADDRESS_COUNTRY_NAME);
    formats["sLanguage"] = languageOf(name).code;
    freelocale(locale);
    return formats;
}

const bool formatsAreOffered = (OfferProfile("intl", countryFormats), true);

}

LANGID GetUserDefaultLangID() { return languageOf(userLocale("LC_MESSAGES")).id; }

LANGID GetSystemDefaultLangID() { return languageOf(systemLocale()).id; }

std::string GetLocaleInfo(uint32_t locale, uint32_t type)
{
    if (type != LOCALE_SABBREVLANGNAME) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return {};
    }
    if (locale == LOCALE_USER_DEFAULT || locale == 0)
        locale = GetUserDefaultLangID();
    else if (locale == LOCALE_SYSTEM_DEFAULT)
        locale = GetSystemDefaultLangID();
    const Language* const language = findLanguage(locale);
    if (!language)
        SetLastError(ERROR_INVALID_PARAMETER);
    return language ? language->code : "";
}

int GetLocaleInfo(uint32_t locale, uint32_t type, char* buffer, int size)
{
    const std::string text = GetLocaleInfo(locale, type);
    if (text.empty())
        return 0;
    if (size == 0)
        return int(text.size() + 1);
    if (size < 0 || text.size() >= size_t(size)) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    return CopyText(buffer, size_t(size), text) + 1;
}

std::string VerLanguageName(uint32_t language)
{
    const Language* const found = findLanguage(language & 0xFFFF);
    return found ? found->name : "Language Neutral";
}

uint32_t VerLanguageName(uint32_t language, char* buffer, uint32_t size)
{
    return uint32_t(CopyText(buffer, size, VerLanguageName(language)));
}

}
