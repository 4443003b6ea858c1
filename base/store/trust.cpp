/*
 * Judges books by where they came from and by the functions in bookTrust, which a client may
 * replace; with the defaults no book is a stranger.
 */
#include "base/store/trust.h"

#include "base/model/context.h"
#include "base/model/loaded.h"

namespace base {

BookTrust bookTrust;

bool isStranger(const BookEntry& book)
{
    return book.isRemote && !bookTrust.trustsBooksFromAfar() && !bookTrust.isServerTrusted(book.server);
}
// Without a book, allowsLibraries alone decides.
bool isTrusted(const BookEntry* book) { return bookTrust.allowsLibraries() && (!book || !isStranger(*book)); }

bool mayCopyScripts() { return isTrusted(BookFindByNumber(storeContext.file)); }

bool mustLeaveScripts(const BookEntry& from, const BookEntry& to) { return isStranger(from) && !isStranger(to); }

}
