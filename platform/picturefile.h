// Pictures as files hold them, unpacked. image.h reads the files themselves.
#pragma once

#include "platform/types.h"

#include <string_view>

namespace platform {

#pragma GCC visibility push(default)

// As ReadPictureFile, of the bytes of such a file.
HGLOBAL ReadPictureBytes(std::string_view bytes);

#pragma GCC visibility pop

}
