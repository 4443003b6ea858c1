// Which local file is the copy of what. A book in parts finds its other parts beside
// its source, not beside its copy.
#pragma once

#include "common/types.h"

#include <optional>
#include <string>
#include <vector>

namespace net {

class LaunchList {
public:
    struct Entry {
        std::string source, localPath;
        HWND host = 0;
    };

    void add(Entry entry);
    // The last ten entries are known, and those that were asked for before while their host lives.
    std::optional<std::string> sourceOf(std::string_view localPath);

private:
    void keep(Entry entry);

    std::vector<Entry> recent_, kept_;  // the newest first
};

inline LaunchList launchList;

}
