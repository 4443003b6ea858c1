// The memory that pictures take to be shown. A few packed bytes can claim the largest bitmap or a long metafile, and a
// page has room for hundreds of pictures, which may all name the same data. So all of them keep to a limit together.
// The bodies lie in base/graphics/pictures/.
#pragma once

#include <cstdint>
#include <memory>

namespace base {

struct GivesRoomBack {
    int64_t bytes = 0;
    void operator()(int64_t* taken) const { *taken -= bytes; }
};
// What one of them has taken, for as long as it lies beside the bitmap or metafile.
using PictureRoom = std::unique_ptr<int64_t, GivesRoomBack>;

#pragma GCC visibility push(default)

int64_t mostForPictures();
// Null: there is no room.
PictureRoom takePictureRoom(int64_t bytes);

#pragma GCC visibility pop

}
