// Scrambling on bytes with a length: a scrambled text may hold a byte 0.
#pragma once

#include "ext/cbt/cbt.h"

namespace cbt {

enum Code : int16_t {
    Done = 1,
    NoError = 0,
    NotWritten = -1,
    BadText = -10,
    BadFileMode = -30,
    WrongPassword = -40,
    BadMode = -50,
};

struct Scrambled {
    std::string bytes = {};
    Code error = NoError;
};

bool isKnown(ScrambleMode mode);

Scrambled scramble(std::string_view text, std::string_view key, ScrambleMode mode);
Scrambled unscramble(std::string_view text, std::string_view key, ScrambleMode mode);

Scrambled keyedPasswordOf(std::string_view password, ScrambleMode mode);
Scrambled passwordOf(std::string_view keyedPassword, ScrambleMode mode);
Scrambled scrambleByKeyedPassword(std::string_view text, std::string_view keyedPassword, ScrambleMode mode);

}
