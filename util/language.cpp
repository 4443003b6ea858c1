// Chooses the language and reaches into its libraries.

#include "util/language.h"

#include "platform/font.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "util/config.h"
#include "util/inner/late.h"
#include "util/inner/module.h"
#include "util/paths.h"

#include <cstring>
#include <vector>

namespace util {
namespace {

// Picks one language for the whole process and forwards calls to the libraries that carry its
// texts, resources and fonts. The candidates come from the setting and the locales, and the first
// whose files lie beside this library wins. File names are built from that choice, and the
// libraries are loaded when something is first needed from them. Without them, the forwarded calls
// answer 0.
struct Language {
    const char* code;
    uint16_t id;
};
constexpr Language languages[] = {
    {"dan", 1030}, {"deu", 1031}, {"eng", 1033}, {"enu", 1033}, {"esn", 3082},
    {"esp", 1034}, {"fin", 1035}, {"fra", 1036}, {"frc", 3084}, {"isl", 1039},
    {"ita", 1040}, {"nld", 1043}, {"nor", 1044}, {"ptg", 2070}, {"sve", 1053},
};

// The pointers in list and code may point into the strings of codes. Moving a Choice keeps them
// valid, because the vector hands over its storage; a copy would still point into the original.
struct Choice {
    std::vector<std::string> codes;
    std::vector<const char*> list;  // the same, closed by a null
    const char* code = "enu";
};

std::string fileName(const std::string& code, int number) { return "VL90" + code + std::to_string(number) + ".DLL"; }

bool isBeside(const std::string& name) { return isFileThere(ownFolder() + name); }

// In order of preference: the setting, the user's locale, the system's locale, then "enu". Codes
// that differ only in case are entered once, at their first place.
std::vector<std::string> candidates()
{
    std::vector<std::string> codes;
    const auto add = [&](std::string_view code) {
        const auto same = [&](const std::string& known) {
            return known.size() == code.size() && strncasecmp(known.data(), code.data(), code.size()) == 0;
        };
        if (!code.empty() && std::ranges::none_of(codes, same))
            codes.emplace_back(code);
    };
    const auto addLocale = [&](LANGID locale) {
        // Masks out the country: 3084, the French of Canada, becomes 12, French alone. So a
        // regional variant without files of its own can still lead to the main language.
        constexpr LANGID languageAlone = 0x3FF;
        const std::string name = GetLocaleInfo(locale, LOCALE_SABBREVLANGNAME);
        add(name);
        if (!name.empty())
            add(GetLocaleInfo(locale & languageAlone, LOCALE_SABBREVLANGNAME));
    };
    // Room for a code of three letters and the closing null.
    char chosen[4] = "";
    GetVlkIniProfileString("Vellumia", "sLanguage", "", chosen, sizeof chosen);
    add(chosen);
    addLocale(GetUserDefaultLangID());
    addLocale(GetSystemDefaultLangID());
    add("enu");
    return codes;
}

const Choice& choice()
{
    // Made at the first call and kept, so a changed setting takes effect with the next start of
    // the process.
    static const Choice made = [] {
        Choice choice{.codes = candidates(), .list = {}};
        // Where the author's program is installed, a language counts only if both its libraries
        // are there. If no candidate passes, the code stays "enu".
        const bool forAuthors = isBeside("VLAUTH.EXE");
        for (const std::string& code : choice.codes)
            choice.list.push_back(code.c_str());
        for (const char* code : choice.list) {
            if (isBeside(fileName(code, 1)) && (!forAuthors || isBeside(fileName(code, 2)))) {
                choice.code = code;
                break;
            }
        }
        // Added after the loop above, which makes a string of each entry and could not do so with
        // a null.
        choice.list.push_back(nullptr);
        return choice;
    }();
    return made;
}

// Bit 15 of an id selects the library: 0x8001 belongs to the author's, 0x0001 to the runtime one.
Library libraryOf(uint32_t id) { return id & 0x8000 ? Library::AuthorLanguage : Library::RuntimeLanguage; }

// Stands in for a function whose library is missing; the 0 then reads as failure or "no" to the
// caller.
int nothing() { return 0; }

}

std::string languageFile(int number) { return fileName(choice().code, number); }

}

using namespace util;

HMODULE GetRuntimeLocalizedDLL() { return ensureLibrary(Library::RuntimeLanguage); }

HMODULE GetAuthorLocalizedDLL() { return ensureLibrary(Library::AuthorLanguage); }

int LoadLocalizedString(STATUS* status, uint32_t id, char* buffer, int size)
{
    const bool author = libraryOf(id) == Library::AuthorLanguage;
    return callEntry<int>(author ? Entry::AuthorLanguage_LoadLocalizedString
                                 : Entry::RuntimeLanguage_LoadLocalizedString,
                          nothing, status, id, buffer, size);
}

std::string localizedString(uint32_t id)
{
    STATUS ignored;
    char buffer[2048];
    // The buffer is read only after a success, so a missing library or text gives an empty string.
    return LoadLocalizedString(&ignored, id, buffer, sizeof buffer) ? buffer : "";
}

HGLOBAL LoadLocalizedResource(STATUS* status, uint32_t id, uint32_t type)
{
    const HMODULE module = ensureLibrary(libraryOf(id));
    // The cut to 16 bits keeps bit 15, so the author's resources are numbered with it.
    const HRSRC resource = module ? FindResource(module, uint16_t(id), int(type)) : 0;
    // The status is written on failure alone; callers who read it must set it beforehand.
    if (!resource && status)
        *status = STATUS(Status::TextMissing);
    return LoadResource(module, resource);
}

int LocalizeLogFont(int kind, LOGFONT* font)
{
    return callEntry<int>(Entry::RuntimeLanguage_LocalizeLogFont, nothing, kind, font);
}

HFONT CreateLocalizedFontFromStockFont(int kind, int stockObject)
{
    const HFONT stock = GetStockObject(stockObject);
    LOGFONT description;
    // Each step that fails falls back on the stock font, so the result may be a shared object of
    // the system rather than a new font.
    if (GetObject(stock, sizeof description, &description) == 0 || !LocalizeLogFont(kind, &description))
        return stock;
    const HFONT font = CreateFontIndirect(&description);
    return font ? font : stock;
}

int IsDBCS(uint32_t characterSet) { return callEntry<int>(Entry::RuntimeLanguage_IsDBCS, nothing, characterSet); }

int InternatRegPaletteControl(ARG first, ARG second)
{
    return callEntry<int>(Entry::AuthorLanguage_InternatRegPaletteControl, nothing, first, second);
}

int InternatUnRegPaletteControl(ARG control)
{
    return callEntry<int>(Entry::AuthorLanguage_InternatUnRegPaletteControl, nothing, control);
}

const char* GetLanguageCode() { return GetRuntimeLocalizedDLL() ? choice().code : nullptr; }

// Holds all candidates in order of preference, including those without files. The array belongs to
// the static choice and must not be freed.
const char* const* GetLanguageList() { return GetRuntimeLocalizedDLL() ? choice().list.data() : nullptr; }

uint32_t GetLanguageId()
{
    // Case is ignored because the code may come from the setting or the system in either spelling.
    // A code that the table lacks gets the id of "enu".
    for (const Language& language : languages)
        if (strcasecmp(language.code, choice().code) == 0)
            return language.id;
    return 1033;
}
