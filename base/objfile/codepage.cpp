// What the header of a book says of its letters.

#include "base/objfile/codepage.h"

#include "common/locator/file.h"
#include "platform/codepage.h"

namespace base {

bool hasOurLetters(const char* path)
{
    const uint16_t page = codePageOfBook(path);
    return GetACP() == (page ? page : CodePageOfOlderBooks());
}

}
