/*
 * Keeps one running total of the bytes granted to pictures and refuses a request beyond what is
 * left.
 */
#include "base/model/pictureroom.h"

#include "common/types.h"
#include "platform/memory.h"

namespace base {

int64_t mostForPictures() { return int64_t(MostMemory()); }

PictureRoom takePictureRoom(int64_t bytes)
{
    static int64_t taken = 0;
    if (bytes > mostForPictures() - taken)
        return {};
    taken += bytes;
    return {&taken, {bytes}};
}

}
