// Where the files of clips lie, and what is known of them.
#pragma once

#include "base/display/resourcerequests.h"
#include "common/result.h"

#include <optional>
#include <string>

namespace runtime {

// The argument of Notice::QueryClipResource.
struct ClipResourceRequest {
    enum class Kind : uint16_t { GetSearchHD, SetSearchHD, GetSearchCD, SetSearchCD, GetSource, SetSource };

    const RESREF* clip = nullptr;
    Kind kind{};
    VALUE source;          // to set
    uint32_t flag = 0;     // to set; with GetSource: a name that is no full path is searched for
    uint32_t handled = 0;  // answered
};

#pragma GCC visibility push(default)

// What a filter must know of a book to look for files.
Result<ClipSearch> BuildMediaPathBlock(uint16_t book);
// Along the media paths of the clip's book, as far as the clip asks for that.
std::optional<std::string> FindClipSource(const RESREF& clip);
// Adds the data that the import of a file has left in the reference, and frees them.
Result<void> registerNewClip(RESREF* clip, const char* name);

#pragma GCC visibility pop

}
