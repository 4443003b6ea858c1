// The lines in which FTP servers describe a directory.
#pragma once

#include "platform/inet.h"

#include <vector>

namespace platform::internet {

#pragma GCC visibility push(default)

// Facts as MLSD gives them, or the columns that LIST has in its two usual forms. Left out:
// "." and "..", lines of another form, and names that would lead out of a folder.
std::vector<FindData> entriesOfListing(std::string_view listing);

#pragma GCC visibility pop

}
