// Mistakes of our own that the display tells the user about, by the numbers that he is shown.
#pragma once

#include "util/config.h"

namespace display {

enum class Fault {
    NotInDrawList = 586,
    BadStyleForWidth = 664,
    BadStyleOverText = 666,
    NoGraphicInDrawList = 735,
    CurveTooShort = 881,
    BadPatternWithoutColours = 1093,
    BadPatternToLock = 1144,
    BadPatternToUnlockWithoutColours = 1239,
    BadPatternToUnlock = 1258,
    BadStyleToLock = 1344,
    BadStyleToUnlock = 1424,
    BadPatternForBits = 1767,
    PageMissingForLists = 6467,
    PageMissingForEnumeration = 9232,
};

inline void report(Fault fault) { VellumiaFatal(nullptr, int(fault), 1); }

}
