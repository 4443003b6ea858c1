#include "base/model/pictureroom.h"

#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/store/trust.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {

PictureAccount& accountOfPicture(const void* picture)
{
    static PictureAccount own{int64_t(MostMemoryFor(Whose::User))}, strangers{std::min<int64_t>(own.most, 1 << 30)};
    return isTrusted(BookFindByNumber(fileOfRecord(picture))) ? own : strangers;
}

PictureRoom takePictureRoom(const void* picture, int64_t bytes)
{
    PictureAccount& account = accountOfPicture(picture);
    if (bytes > account.most - account.taken)
        return {};
    account.taken += bytes;
    return {&account, {bytes}};
}

}
