#include "runtime/books/lastbook.h"

#include "platform/file.h"
#include "platform/place.h"
#include "runtime/books/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/startupbook.h"

namespace runtime {

std::string lastBook()
{
    const std::string path = DrivePath(LastBookPlace());
    return GetFileAttributes(path) == INVALID_FILE_ATTRIBUTES ? "" : path;
}

void noteLastBook()
{
    const VALUE book = mainViewer().bookRef;
    // A reader in secure mode leaves nothing for later ones, and one within another program isn't where the user reads.
    if (environment.secureMode || state.launched || isMainBookUntitled() || CdbIsBookRemote(book))
        return;
    if (const std::string place = RealPlaceOf(bookPathOf(book)); !place.empty() && place != LastBookPlace())
        SetLastBookPlace(place);
}

}
