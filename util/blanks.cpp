// Blanks around the last part of a path.

#include "util/blanks.h"

#include "platform/separators.h"

void StripOuterBlanks(std::string& path)
{
    path.erase(path.find_last_not_of(' ') + 1);
    const size_t lastPart = platform::FindLastSeparator(path) + 1;
    path.erase(lastPart, path.find_first_not_of(' ', lastPart) - lastPart);
}
