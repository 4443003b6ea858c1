// Whom the store asks about trust, and the names that scripts of others bear on the clipboard.

#include "base/store/trust.h"

#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/store/screen.h"
#include "platform/clipboard.h"
#include "platform/text.h"

#include <algorithm>

namespace base {

BookTrust bookTrust;

bool isStranger(const BookEntry& book)
{
    return book.isRemote && !bookTrust.trustsBooksFromAfar() && !bookTrust.isServerTrusted(book.server);
}
bool isTrusted(const BookEntry* book) { return bookTrust.allowsLibraries() && (!book || !isStranger(*book)); }

namespace {

uint32_t formatOf(const BookEntry* book, uint32_t format)
{
    const ClipboardFormats& own = storeFormats;
    const uint32_t withScripts[] = {own.object, own.pageAndBackground, own.page, own.window, own.text};
    if (isTrusted(book) || !std::ranges::count(withScripts, format))
        return format;
    // A name of their own, not a mark beside them: whoever passes on only some of the formats can't lose it.
    std::string name = GetClipboardFormatName(format) + Format(" of %u", book ? book->serial : 0);
    for (const uint8_t part : storeStartStamp)
        name += Format("-%u", part);
    return RegisterClipboardFormat(name.c_str());
}

}

uint32_t formatOnClipboard(uint32_t format, VALUE book) { return formatOf(bookEntryOf(book), format); }
uint32_t formatOnClipboard(uint32_t format) { return formatOf(BookFindByNumber(storeContext.file), format); }

bool mustLeaveScripts(const BookEntry& from, const BookEntry& to) { return isStranger(from) && !isStranger(to); }

}
