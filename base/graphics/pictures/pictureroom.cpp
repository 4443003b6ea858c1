#include "base/model/pictureroom.h"

#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/store/trust.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {
namespace {

constexpr int64_t mostOfStrangers = 1 << 30;

// The system hands out more than there is, and ends the program that uses it.
int64_t halfOfMachine()
{
    MEMORYSTATUS memory;
    GlobalMemoryStatus(&memory);
    return std::max(int64_t(memory.dwTotalPhys / 2), mostOfStrangers);
}

}

PictureAccount& accountOfPicture(const void* picture)
{
    static PictureAccount strangers{mostOfStrangers}, own{halfOfMachine()};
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
