// What comes from a server, and the copies that are stored of it.
#pragma once

#include "platform/inner/urls.h"

#include <span>

namespace platform::internet {

// What has come of a body, in a file without a name.
class Spool {
public:
    Spool();
    ~Spool();
    Spool(const Spool&) = delete;
    Spool& operator=(const Spool&) = delete;

    bool append(std::string_view bytes);
    // 0 when it fails.
    size_t read(uint64_t position, std::span<char> to) const;
    // As the copy of the URL that was asked for, with the one to which the server has led.
    bool storeAs(std::string_view url, const std::string& redirectedTo) const;

private:
    int descriptor_;
};

}
