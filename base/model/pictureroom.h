// The memory that pictures take to be shown. A few packed bytes can claim the largest bitmap or a long metafile, and a
// page has room for hundreds of pictures, which may all name the same data. So those of the user's own books keep to a
// limit together, and those of strangers to a lower one of their own.
// The bodies lie in base/graphics/pictures/.
#pragma once

#include <cstdint>
#include <memory>

namespace base {

struct PictureAccount {
    const int64_t most;
    int64_t taken = 0;
};

struct GivesRoomBack {
    int64_t bytes = 0;
    void operator()(PictureAccount* account) const { account->taken -= bytes; }
};
// What one of them has taken, for as long as it lies beside the bitmap or metafile.
using PictureRoom = std::unique_ptr<PictureAccount, GivesRoomBack>;

#pragma GCC visibility push(default)

// The picture's book decides.
PictureAccount& accountOfPicture(const void* picture);
// Null: there is no room.
PictureRoom takePictureRoom(const void* picture, int64_t bytes);

#pragma GCC visibility pop

}
