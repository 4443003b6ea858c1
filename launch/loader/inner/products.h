// The versions of the product, and starting one of their programs.
#pragma once

#include "common/types.h"

#include <string>

namespace loader {

struct Launch {
    HMODULE instance;
    std::string commandLine;
    int show;
    bool readerMode;  // the reader's program is preferred, and later versions need the user's consent
};

bool isKnownVersion(uint16_t version);
// False: the user has been told why not, or didn't want it.
bool startProgramFor(uint16_t version, const Launch& launch);

}
