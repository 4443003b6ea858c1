// Letters as names are compared in the system's code page. Stored hashes know nothing of it: they are made with
// characterTable in every page.
#pragma once

#include "common/characters.h"
#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Of a byte from 128 on. That of 1252 is what characterTable has.
const CharacterInfo& CharacterBeyondAscii(uint8_t byte);
// False: a stored hash depends on the case of the name's letters. An entry with another hash may have the name too.
bool HashTellsName(std::string_view name);
// The second byte of a letter has no case.
bool IsSecondByte(std::string_view text, size_t place);
// The lower-case forms of all 256.
const char* LowerLetters();

#pragma GCC visibility pop

inline const CharacterInfo& CharacterOf(char character)
{
    const auto byte = uint8_t(character);
    return byte < 128 ? characterTable[byte] : CharacterBeyondAscii(byte);
}

inline bool IsSameLetter(char a, char b) { return CharacterOf(a).folded == CharacterOf(b).folded; }

inline bool IsSameName(std::string_view a, std::string_view b)
{
    bool isSame = a.size() == b.size();
    for (size_t i = 0; isSame && i < a.size(); i++)
        isSame = a[i] == b[i] || (IsSameLetter(a[i], b[i]) && !IsSecondByte(a, i));
    return isSame;
}

}
