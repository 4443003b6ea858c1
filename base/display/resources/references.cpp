// References to resources, between the form that records keep and the one that is passed around.

#include "base/display/resources.h"

#include "base/store/loaded.h"

int ResMgrMakeRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId, RESREF* out)
{
    *status = 0;
    *out = {};
    if (storedId == 0)
        return 0;
    const BookEntry* const book = BookFindByNumber(file);
    *out = {type, uint16_t(storedId - 1), book ? book->number : uint16_t(0)};
    return 1;
}
