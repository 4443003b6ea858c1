// The words of the script language. One search finds everything that a word can
// mean; which meaning counts depends on where it stands, and that the scanner
// decides. The tables are tokens.def and words.def, and those of pcode/.
#pragma once

#include "common/types.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace compiler {

// -1: not that kind of word.
struct Meanings {
    int16_t dllType = -1;
    int16_t key = -1;
    int16_t systemProperty = -1;
    int32_t property = -1;
    int16_t function = -1;     // its routine
    int16_t command = -1;      // token
    int16_t constant = -1;     // token of a constant or of a keyword like "name"
    int16_t variableType = 0;  // type id, 0 for none
    bool noise = false;        // skipped
    bool escaped = false;      // a free name in older scripts
};

// In any case of letters. A name that the language doesn't know means nothing,
// and that is what the answer says.
const Meanings& findWord(std::string_view name);

struct Sign {
    int token = -1;
    size_t length = 0;
};

// The longest sign at the beginning of the text.
Sign findSign(std::string_view text);

// A word whose token is a keyword in few places, and what it is elsewhere.
struct ConstantWord {
    enum Otherwise : uint8_t {
        OnlyConstant,  // is never a keyword
        Constant,
        Property,
        Name,
        Reader,  // depends on the words around
    };

    Otherwise otherwise = Name;
    int16_t number = 0;  // of the constant or property
};

// Of the tokens that findWord answers as constant; for others, -1 too, a name.
ConstantWord constantWord(int token);

}
