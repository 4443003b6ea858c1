// Letters of the system's code page as names and texts are compared. Stored hashes know nothing of it: they are made with
// characterTable in every page.
#pragma once

#include "common/characters.h"
#include "platform/types.h"

#include <span>

namespace platform {

#pragma GCC visibility push(default)

// Of a byte from 128 on. That of 1252 is what characterTable has.
const CharacterInfo& CharacterBeyondAscii(uint8_t byte);
// False: a stored hash depends on the case of the name's letters. An entry with another hash may have the name too.
bool HashTellsName(std::string_view name);
// The second byte of a letter has no case.
bool IsSecondByte(std::string_view text, size_t place);

// Which letters are the same when people compare texts. Case doesn't count, nor the dot of a Turkish i, nor that a Greek s
// ends a word; and a Greek capital may lack the accents that the small letter has.
struct ComparedLetters {
    std::array<char, 256> letter;    // the small one, without the accents that may be missing
    std::array<uint8_t, 256> forms;  // what it may be with its accents: a bit for each

    bool isSame(char a, char b) const
    {
        return letter[uint8_t(a)] == letter[uint8_t(b)] && forms[uint8_t(a)] & forms[uint8_t(b)];
    }
};
const ComparedLetters& LettersOfTexts();
bool IsSameText(std::string_view a, std::string_view b);

// What people read, as their language writes it: Turkish has an i without a dot and an I with one, Greek another s at the
// end of words, and no accents on words in capitals. What programs read is for CharUpper and CharLower.
void WriteInCapitals(std::span<char> text);
void WriteInSmallLetters(std::span<char> text);

// Two letters are on the same Alt key when this is the same of both. In Turkish the i with a dot has another than that
// without, which may be meant as well: not all captions are Turkish.
char AltLetter(char letter);
char OtherAltLetter(char letter);  // 0: none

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
