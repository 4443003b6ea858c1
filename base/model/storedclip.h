// What a book stores of a clip: a sound or film, whose data stay in a file of their own.
// The bodies lie in base/display/resourcemanager/.
#pragma once

#include "base/model/resourcedata.h"
#include "base/model/resources.h"

#include <string>

namespace base {

#pragma GCC visibility push(default)

// A copy. The bytes that have no meaning here stay as they were read.
struct StoredClip {
    static Result<StoredClip> load(const RESREF& clip);
    static Result<StoredClip> read(std::span<const std::byte> data);
    Status store() const;
    Result<GlobalBlock> data() const;
    void nameFile(const std::string& name);

    RESREF clip;
    CLIPDEF stored{};
    std::string source{};
};

#pragma GCC visibility pop

}
