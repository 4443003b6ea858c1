// What extensions ask of the scripts' files and of a book's clips, by way of the store.
#pragma once

#include "common/types.h"

namespace base {
enum class ResourceType : uint16_t;
struct FileRequest;
}

namespace runtime {

struct ClipQuery {
    enum class Kind : uint16_t { Count, List };

    Kind kind = Kind::Count;
    const char* book = "";  // as a script would name it
    ResourceType type{};
    uint16_t mediaType = 0;
};

#pragma GCC visibility push(default)

// Reads, writes or seeks in a file that a script has opened.
ARG FileServiceRequest(FileRequest* request);
// How many clips there are, or the list of their sources in lower case.
ARG ClipQueryForWindows(const ClipQuery* query);

#pragma GCC visibility pop

}
