// The order of the windows that some objects live in.

#include "base/model/transform.h"

#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/instance.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"

namespace base {
namespace {

// From the lowest up. Objects are named by handles: asking one may rebuild the lists.
std::vector<OH> objectsAbove(const DRAWLISTS& lists, OH object)
{
    std::vector<OH> all;
    for (const Level level : allLevels)
        for (const uint16_t offset : lists.of(level))
            all.push_back(MAKELONG(offset, HIWORD(isPageLevel(level) ? lists.page : lists.background)));
    // The search runs from the top down, and base() of a reverse iterator points just past the
    // match, so only what lies above is copied. With a, b, c, d in the lists, b gives c and d. The
    // topmost object and one that isn't listed both give an empty list.
    const auto found = std::find(all.rbegin(), all.rend(), object);
    return found == all.rend() ? std::vector<OH>() : std::vector(found.base(), all.end());
}

}

HWND FindNextWindowedObject(OP object, CDBINSTANCE* view)
{
    if (!view->view->hasLevels() || !ViewBuildDrawLists(view))
        return 0;
    const CDBID instance = view->handle;
    for (const OH handle : objectsAbove(*view->view->lists, handleOfRecord(object))) {
        // The lock is held while the object is asked. A handle that can't be locked is passed
        // over, and the search goes on upwards.
        const Result<RecordLock> above = lockRecord(fileOfRecord(object), handle);
        if (!above)
            continue;
        const CLASSROW& row = ClassRowOfObject(above->op());
        if (!row.has(Behaviour::WindowAbove) && !row.has(Behaviour::WindowBelow))
            continue;
        const Result<ARG> window = sendMessage(above->op(), StoreMessage::GetObjectWindow, instance);
        // The list runs upwards, so the first live window is the nearest one above.
        if (window && IsWindow(HWND(*window)))
            return HWND(*window);
    }
    return 0;
}

}
