// Which books the reader has opened himself. In secure mode scripts and what books hold may name only these, and those
// beside the first: it is the one that isn't trusted, and may have been made for several.
//
// That book alone is ever saved then, and only until the reader opens another: timers and system books of the first live
// on, and could write into the next.

#include "platform/place.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"

#include <algorithm>

using namespace runtime;

namespace {

std::vector<std::string> openedByReader;

bool isOpenedByReader(const std::string& path) { return std::ranges::count(openedByReader, path) != 0; }

}

namespace runtime {

void noteWhoOpened(const VIEWER& viewer)
{
    const std::string path = bookPathOf(viewer.bookRef);
    if (isMainViewer(viewer) && OnBehalf::isUsersChoice() && !path.empty() && !isOpenedByReader(path))
        openedByReader.push_back(path);
}

bool mayKeepScores(const VIEWER& viewer)
{
    return openedByReader.size() == 1 && isOpenedByReader(bookPathOf(viewer.bookRef));
}

}

bool mayBookBeNamed(const std::string& path)
{
    if (isScriptFromAfar())
        return false;
    return !environment.secureMode || OnBehalf::isUsersChoice() || isOpenedByReader(path)
        || (!openedByReader.empty() && RealFolderOf(path) == RealFolderOf(openedByReader.front()));
}
