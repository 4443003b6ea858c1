// The code page of the first book, which all of the program's texts are in from then on.

#include "launch/start/inner/bookpage.h"

#include "common/locator/file.h"
#include "common/types.h"
#include "launch/start/arguments.h"
#include "platform/codepage.h"
#include "util/paths.h"
#include "util/startupbook.h"

namespace start {

std::string inPageOfBook(const std::string& commandLine)
{
    std::string book = FindBookArgument(commandLine).name;
    const bool isNamed = !book.empty();
    if (!isNamed)
        book = StartupBook();
    if (book.find("://") != book.npos)
        book = downloadAhead(book);
    uint32_t page = codePageOfBook(book);
    if (!page)
        page = codePageOfBook(book + ".vlk");
    if (!page && !isNamed)
        page = CodePageForNewBooks();
    return page ? ChangeCodePage(page, commandLine) : commandLine;
}

}
