// The last book is a setting. It bears the real path, which holds for readers in every code page.

#include "runtime/books/lastbook.h"

#include "platform/file.h"
#include "platform/place.h"
#include "runtime/books/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/config.h"

namespace runtime {
namespace {

constexpr const char* key = "LastBook";

std::string stored()
{
    char place[4096] = "";
    GetVlkIniProfileString(productSection, key, "", place, sizeof place);
    return place;
}

}

std::string lastBook()
{
    const std::string path = DrivePath(stored());
    return GetFileAttributes(path) == INVALID_FILE_ATTRIBUTES ? "" : path;
}

void noteLastBook()
{
    const VALUE book = mainViewer().bookRef;
    // A reader in secure mode leaves nothing for later ones, and one within another program isn't where the user reads.
    if (environment.secureMode || state.launched || isMainBookUntitled() || CdbIsBookRemote(book))
        return;
    if (const std::string place = RealPlaceOf(bookPathOf(book)); !place.empty() && place != stored())
        WriteVlkIniProfileString(productSection, key, place.c_str());
}

}
