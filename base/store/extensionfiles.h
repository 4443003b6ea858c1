// What an extension asks of a file that a script has opened. The store passes it on to its client as a notice.
#pragma once

#include <cstdint>

namespace base {

struct FileRequest {
    enum Kind : uint16_t { Read = 1, Write, Seek };
    enum SeekFlags : uint32_t { FromCurrent = 1, FromEnd = 2 };  // neither: from the start

    Kind kind = Read;
    uint32_t file = 0;  // getFileNumber
    void* bytes = nullptr;
    int32_t count = 0;  // at most 65535; of Seek: the offset
    uint32_t flags = 0;
};

}
