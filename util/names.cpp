// Names and hashes, and look-ups in tables of names.

#include "util/names.h"

#include <cstring>

const CharacterInfo* GetCharInfo()
{
    return characterTable.data();
}

uint32_t SymHash(uint16_t length, const char* name)
{
    return nameHash({name, length ? strnlen(name, length) : std::strlen(name)});
}

uint32_t CompilerHashName(const char* name, uint32_t seed)
{
    // The system's lower case knows one more pair of letters than the character
    // table: 0x8E and 0x9E.
    uint32_t sum = seed;
    for (; *name; name++) {
        const uint8_t c = uint8_t(*name);
        const uint32_t lower = c == 0x8E ? 0x9E : characterTable[c].folded;
        sum += lower * lower;
    }
    return sum;
}
