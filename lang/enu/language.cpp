// The functions of the English language library.

#include "lang/enu/language.h"

#include "platform/module.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// Serves the texts and font choices of one language from its own module. LanguageEntry stores the
// module when the library is attached, and LoadLocalizedString reads from it, so the entry has to
// run first.
HMODULE self = 0;

// Character sets with two bytes to a character, and others that need fonts of
// their own.
constexpr uint8_t specialSets[] = {128, 129, 130, 134, 136, 161, 162, 163, 177, 178, 186, 204, 222, 238};

}

int LanguageEntry(HMODULE module, uint32_t reason)
{
    if (reason == DLL_PROCESS_ATTACH)
        self = module;
    return 1;
}

int LoadLocalizedString(STATUS* status, uint32_t id, char* buffer, int size)
{
    const int length = LoadString(self, id, buffer, size);
    // The status may be null, and is left alone on success; a caller must clear it beforehand.
    if (length == 0 && status)
        *status = STATUS(Status::TextMissing);
    return length;
}

int LocalizeLogFont(int kind, LOGFONT* font)
{
    constexpr uint8_t defaultSet = 1;
    // Kinds 8 and 9, and those outside 1 to 15, leave the font untouched.
    if (kind < 1 || kind > 15 || kind == 8 || kind == 9)
        return 1;
    std::strcpy(font->lfFaceName, "MS Shell Dlg");
    // These four get the face only and keep their width and character set.
    if (kind == 2 || kind == 3 || kind == 12 || kind == 13)
        return 1;
    font->lfWidth = 0;
    // Kind 14 gets the new face and width but keeps its character set.
    if (kind != 14)
        font->lfCharSet = defaultSet;
    return 1;
}

int IsDBCS(uint32_t characterSet)
{
    // Only the low byte counts: 0x180 is looked up as 128 and gives 1.
    return std::ranges::find(specialSets, uint8_t(characterSet)) != std::end(specialSets);
}

int FindNamedStringIndex(ARG, ARG, ARG) { return 0; }

int GetNamedStringByIndex(ARG) { return 0; }
