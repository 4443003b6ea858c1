// Whom the store asks about trust, and the names that scripts of others bear on the clipboard.

#include "base/store/trust.h"

#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/store/screen.h"
#include "platform/clipboard.h"

#include <algorithm>

BOOKTRUST bookTrust;

uint32_t FormatOnClipboard(uint32_t format, bool isBookRemote)
{
    const CLIPBOARDFORMATS& own = storeFormats;
    const bool isTrusted = bookTrust.allowsLibraries() && (!isBookRemote || bookTrust.trustsBooksFromAfar());
    const uint32_t withScripts[] = {own.object, own.pageAndBackground, own.page, own.window, own.text};
    if (isTrusted || !std::ranges::count(withScripts, format))
        return format;
    // A name of their own, not a mark beside them: whoever passes on only some of the formats can't lose it.
    return RegisterClipboardFormat((GetClipboardFormatName(format) + " not trusted").c_str());
}

uint32_t FormatOnClipboard(uint32_t format)
{
    const BookEntry* const book = BookFindByNumber(storeContext.file);
    return FormatOnClipboard(format, book && book->isRemote);
}

bool AreScriptsLeftBehind(const BookEntry& from, const BookEntry& to)
{
    return from.isRemote && !to.isRemote && !bookTrust.trustsBooksFromAfar();
}
