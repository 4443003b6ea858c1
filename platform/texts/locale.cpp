// The user's and the machine's language, and the formats of the user's country
// as the profile gives them under "intl".

#include "platform/inner/made.h"
#include "platform/inner/wide.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <langinfo.h>
#include <locale.h>

namespace platform {
namespace {

struct Language {
    std::string_view locale;
    // The low ten bits are the language and the bits above them its land: 0x0807 is language 7
    // with land 2. Rows may share an id, as nb_NO and no_NO do; a search by id ends at the first
    // of them.
    LANGID id;
    // What GetLocaleInfo answers, and what the profile gets as "sLanguage".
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
    // The rows carry neither a character set nor a modifier, so both go before the comparison.
    locale = locale.substr(0, locale.find_first_of(".@"));
    for (const Language& language : languages)
        if (language.locale == locale)
            return language;
    // Reached when no row has the exact name. "de_BE" is cut to "de" and then matches "de_DE", the
    // first German row. The "_" in the comparison keeps a longer code apart: "fil_PH" looks for
    // "fil_" and does not take the Finnish row. "C" and an empty name are shorter than two letters
    // and end at the first row.
    const std::string_view tongue = locale.substr(0, locale.find('_'));
    for (const Language& language : languages)
        if (tongue.size() >= 2 && language.locale.starts_with(std::string(tongue) + "_"))
            return language;
    return languages[0];
}

// The locale that counts for one kind of thing: LC_ALL, the kind's own, LANG.
std::string userLocale(const char* kind)
{
    // The first variable that is set and not empty wins. An empty one counts as unset, so
    // LC_ALL="" does not hide LANG.
    for (const char* const name : {"LC_ALL", kind, "LANG"})
        if (const char* const value = std::getenv(name); value && *value)
            return value;
    return "C";
}

// The language of the machine comes from its configuration files and not from the environment,
// which belongs to the user. The files are read anew on each call.
std::string systemLocale()
{
    for (const char* const path : {"/etc/locale.conf", "/etc/default/locale"}) {
        // A file that can't be opened gives no lines, so the search simply goes on to the next
        // path.
        std::ifstream file(path);
        for (std::string line; std::getline(file, line);) {
            if (!line.starts_with("LANG="))
                continue;
            // The value may be quoted: LANG="de_DE.UTF-8" becomes de_DE.UTF-8. The first five
            // characters hold no quote, so the offset below stays right after the erasing.
            std::erase(line, '"');
            return line.substr(5);
        }
    }
    return "C";
}

// For these locales the American defaults in countryFormats stand as they are. "C.UTF-8" belongs
// to them too, since the part behind the dot is cut off first.
bool isAmerican(std::string_view locale)
{
    locale = locale.substr(0, locale.find_first_of(".@"));
    return locale == "C" || locale == "POSIX" || locale == "en_US";
}

// One category of the user's locale. Each may be another country's; one that is American or not installed says nothing.
class Category {
public:
    // After this the object is either a loaded locale or null, and the callers must ask which
    // through operator bool. LC_CTYPE is loaded along with the wanted category because CODESET
    // belongs to it: without it, text() would be told the character set of the "C" locale and
    // leave UTF-8 unconverted.
    Category(const char* name, int mask)
    {
        if (const std::string wanted = userLocale(name); !isAmerican(wanted))
            locale_ = newlocale(mask | LC_CTYPE_MASK, wanted.c_str(), nullptr);
    }
    ~Category()
    {
        // freelocale must not be given a null locale, which is what an American or missing one
        // leaves here.
        if (locale_)
            freelocale(locale_);
    }
    // A copy would free the same locale a second time.
    Category(const Category&) = delete;
    Category& operator=(const Category&) = delete;

    // To be asked before the methods below: they hand locale_ to library calls that need a real
    // locale.
    explicit operator bool() const { return locale_; }

    // Without what the code page lacks.
    std::string text(nl_item item, const char* otherwise = "") const
    {
        // Copied at once, because later calls of the library may overwrite the memory it returns.
        std::string value = nl_langinfo_l(item, locale_);
        if (std::string_view(nl_langinfo_l(CODESET, locale_)) == "UTF-8") {
            // The narrow blank between thousands has no byte, the ordinary one has.
            if (const size_t at = value.find("\xE2\x80\xAF"); at != value.npos)
                value.replace(at, 3, "\xC2\xA0");
            value = FromUtf8(value);
        }
        // A question mark is taken as the trace of a letter that could not be converted. The whole
        // text then gives way to the substitute, rather than being shown with a gap.
        return value.find('?') == value.npos ? value : otherwise;
    }
    // A separator is one byte. Some locales have none between thousands, but pictures of numbers need one.
    std::string mark(nl_item item, const char* otherwise) const
    {
        // The length is measured after the conversion, so a separator of several bytes in UTF-8
        // passes if it has become one byte of the code page.
        const std::string value = text(item, otherwise);
        return value.size() == 1 ? value : otherwise;
    }
    // These items are a small number in the first byte, not digits to be parsed. In the monetary
    // ones, CHAR_MAX means that the locale leaves the matter open.
    int number(nl_item item) const { return int(*nl_langinfo_l(item, locale_)); }

    // How the locale writes 22 November 2033, 15:44:55. The digits tell the parts.
    std::string sample(const char* format) const
    {
        // Years count from 1900 and months from 0, so 133 and 10 are November 2033; weekday 2 is
        // Tuesday. Day, month, short year, hour, minute and second are all different numbers,
        // which lets the callers recognize each part wherever the locale puts it.
        tm moment{};
        moment.tm_year = 133, moment.tm_mon = 10, moment.tm_mday = 22, moment.tm_wday = 2;
        moment.tm_hour = 15, moment.tm_min = 44, moment.tm_sec = 55;
        char text[200];
        // strftime_l returns 0 if the text does not fit, and the contents of the buffer are then
        // undefined. The length 0 makes that an empty string.
        return {text, strftime_l(text, sizeof text, format, &moment, locale_)};
    }

private:
    locale_t locale_ = nullptr;
};

// "22.11.2033" -> "dd.MM.yyyy". A date that isn't written in plain numbers becomes one that everybody can read.
std::string datePattern(std::string date)
{
    // The long year must be replaced before the short one, or "2033" would turn into "20yy". With
    // "11/22/33" the first search finds nothing and the others give "MM/dd/yy".
    for (const auto& [digits, part] : {std::pair{"2033", "yyyy"}, {"22", "dd"}, {"11", "MM"}, {"33", "yy"}})
        if (const size_t at = date.find(digits); at != date.npos)
            date.replace(at, std::strlen(digits), part);
    const auto has = [&](char part) { return date.find(part) != date.npos; };
    // Letters other than those of the pattern are left over from a month's name: "22 Nov 2033"
    // becomes "dd Nov yyyy" and is refused. All three parts must be there as well.
    const bool isPlain = date.find_first_not_of("dMy/.- ") == date.npos && has('d') && has('M') && has('y');
    return isPlain ? date : "yyyy-MM-dd";
}

// Overwrites the defaults for date and time, or leaves them all if the category says nothing.
void addDateAndTime(std::map<std::string, std::string>& formats)
{
    const Category category("LC_TIME", LC_TIME_MASK);
    if (!category)
        return;
    const std::string date = datePattern(category.sample("%x"));
    // The first letter of the pattern gives the order: 0 for month first, 1 for day first, 2 for
    // year first. The same number picks the long date below.
    const int order = date[0] == 'M' ? 0 : date[0] == 'd' ? 1 : 2;
    constexpr const char* longDates[] = {"dddd, MMMM d, yyyy", "dddd, d MMMM yyyy", "yyyy MMMM d, dddd"};
    formats["iDate"] = std::to_string(order);
    // The first character that isn't part of a number: "." in "dd.MM.yyyy".
    formats["sDate"] = date.substr(date.find_first_not_of("dMy"), 1);
    formats["sShortDate"] = date;
    formats["sLongDate"] = longDates[order];

    const std::string time = category.sample("%X");
    // Begins at the first digit, since some locales write the half of the day before the time.
    // Without ASCII digits it is empty, and the 24-hour clock is chosen below. It is a view into
    // time, which has to outlive it.
    const std::string_view hour =
        std::string_view(time).substr(std::min(time.find_first_of("0123456789"), time.size()));
    // 7:30 without a word for the half of the day could be either.
    const std::string morning = category.text(AM_STR, "AM"), evening = category.text(PM_STR, "PM");
    // The sample is at 15 o'clock, so an hour that does not begin with "15" comes from a 12-hour
    // clock. That counts only if there are words for both halves.
    const bool halfDay = !hour.empty() && !hour.starts_with("15") && !morning.empty() && !evening.empty();
    formats["iTime"] = halfDay ? "0" : "1";
    // "03:44:55 PM" shows a leading zero and "3:44:55 PM" none. On the 24-hour clock the sample's
    // "15" can't show it, so the zero is assumed.
    formats["iTLZero"] = halfDay && hour[0] != '0' ? "0" : "1";
    // The sign before the minutes is the separator; anything but a dot becomes a colon.
    formats["sTime"] = time.find(".44") != time.npos ? "." : ":";
    formats["s1159"] = halfDay ? morning : "";
    formats["s2359"] = halfDay ? evening : "";
}

// Numbers and money are asked separately, because a user can take them from different countries.
// Either one may leave its defaults untouched.
void addNumbers(std::map<std::string, std::string>& formats)
{
    if (const Category category("LC_NUMERIC", LC_NUMERIC_MASK); category) {
        const std::string decimal = category.mark(RADIXCHAR, ".");
        formats["sDecimal"] = decimal;
        // Where the locale has no usable mark, the one that can't be confused with the decimal
        // sign is taken: "." beside a decimal comma, otherwise ",".
        formats["sThousand"] = category.mark(THOUSEP, decimal == "," ? "." : ",");
        // With a decimal comma, "1,5" in a list would be read as two items, hence the semicolon.
        formats["sList"] = decimal == "," ? ";" : ",";
        formats["iLzero"] = "1";
    }
    if (const Category category("LC_MONETARY", LC_MONETARY_MASK); category) {
        const bool before = category.number(__P_CS_PRECEDES) == 1;
        const bool blank = category.number(__P_SEP_BY_SPACE) != 0;
        // If the code page lacks the symbol, the international code takes its place. Its first
        // three characters are the currency, as in "PLN "; the fourth is a separator.
        formats["sCurrency"] = category.text(__CURRENCY_SYMBOL, category.text(__INT_CURR_SYMBOL).substr(0, 3).c_str());
        // The clamp keeps the value to a single digit, whatever the locale's byte holds.
        formats["iCurrDigits"] = std::to_string(std::clamp(category.number(__FRAC_DIGITS), 0, 9));
        // 0 is "$1", 1 is "1$", 2 is "$ 1" and 3 is "1 $". A symbol behind the number with a blank
        // between gives 1 + 2 = 3.
        formats["iCurrency"] = std::to_string((before ? 0 : 1) + (blank ? 2 : 0));
        // The minus comes first either way: 1 is "-$1" and 5 is "-1$".
        formats["iNegCurr"] = before ? "1" : "5";
    }
}

std::map<std::string, std::string> countryFormats()
{
    // The American formats. What follows replaces just the entries that the user's locale has an
    // answer for, so every key has a value in the end.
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
    addDateAndTime(formats);
    addNumbers(formats);
    // The locale writes 1 for metric, the profile 0.
    if (const Category category("LC_MEASUREMENT", LC_MEASUREMENT_MASK); category)
        formats["iMeasure"] = category.number(_NL_MEASUREMENT_MEASUREMENT) == 1 ? "0" : "1";
    if (const Category category("LC_TELEPHONE", LC_TELEPHONE_MASK); category)
        formats["iCountry"] = category.text(_NL_TELEPHONE_INT_PREFIX);
    if (const Category category("LC_ADDRESS", LC_ADDRESS_MASK); category)
        formats["sCountry"] = category.text(_NL_ADDRESS_COUNTRY_NAME);
    // Needs no Category: the code comes from the table above, so the locale does not have to be
    // installed.
    if (const std::string language = userLocale("LC_MESSAGES"); !isAmerican(language))
        formats["sLanguage"] = languageOf(language).code;
    return formats;
}

// Those of all other languages are written in that of Western Europe.
constexpr struct {
    uint32_t codePage;
    // Two-letter codes with blanks between them. pageOfLanguage searches this as plain text, so
    // the blanks must stay: they keep the end of one code and the start of the next from looking
    // like a third.
    std::string_view languages;
} codePages[] = {
    {874, "th"},
    {932, "ja"},
    {936, "zh"},
    {949, "ko"},
    {1250, "bs cs hr hu pl ro sk sl sq"},
    {1253, "el"},
    {1254, "az tr"},
    {1255, "he yi"},
    {1256, "ar fa ps ug ur"},
    {1251, "be bg kk ky mk mn ru sr tg tt uk"},
    {1258, "vi"},
    {1257, "et lt lv"},
};

// The initialization of this constant is what hands countryFormats over. The comma operator drops
// the result of the call and leaves true as the value.
const bool formatsAreOffered = (OfferProfile("intl", countryFormats), true);

}

uint32_t pageOfLanguage()
{
    const std::string locale = userLocale("LC_CTYPE"), language = locale.substr(0, locale.find_first_of("_.@"));
    // Has to come before the table, where "zh" alone leads to 936, the page of the simplified
    // script.
    if (locale.starts_with("zh_TW") || locale.starts_with("zh_HK"))
        return 950;
    // The length is checked because an empty language would be found in the first row, and a
    // single letter inside another code.
    for (const auto& row : codePages)
        if (language.size() == 2 && row.languages.find(language) != row.languages.npos)
            return row.codePage;
    return 1252;
}

// Reads the environment on each call, so a changed variable shows at once.
LANGID GetUserDefaultLangID() { return languageOf(userLocale("LC_MESSAGES")).id; }

LANGID GetSystemDefaultLangID() { return languageOf(systemLocale()).id; }

std::string GetLocaleInfo(uint32_t locale, uint32_t type)
{
    // The abbreviated language name is the one thing answered here; other types fail with an empty
    // string and an error code.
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

std::string VerLanguageName(uint32_t language)
{
    // Rows are compared by 16 bits, so anything above them is cut off. 0 has no row and gives
    // "Language Neutral".
    const Language* const found = findLanguage(language & 0xFFFF);
    return found ? found->name : "Language Neutral";
}

}
