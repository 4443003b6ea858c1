// What the header of a book says of its letters.

#include "base/objfile/codepage.h"

#include "common/locator/file.h"
#include "platform/codepage.h"
#include "util/paths.h"

#include <cstring>

bool ObjHasOurLetters(const char* path)
{
    const bool isUrl = std::strstr(path, "://");
    const uint16_t page = codePageOfBook(isUrl ? DownloadAhead(path) : path);
    return GetACP() == (page ? page : CodePageOfOlderBooks());
}
