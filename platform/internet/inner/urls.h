// URLs on their way to a server, and the copies that are stored under them.
#pragma once

#include "platform/inet.h"

#include <vector>

namespace platform::internet {

// Blanks, control characters and bytes above 126 as %XX, and so the further ones.
std::string escaped(std::string_view text, std::string_view further = {});
// %00 stays: it would end the text.
std::string decoded(std::string_view text);
bool isUtf8(std::string_view text);
// A name in the system code page as servers and browsers write it, and back. What isn't theirs stays as it is.
std::string nameForServer(std::string_view name);
std::string nameFromServer(std::string_view name);
bool hasLineEnd(std::string_view text);
// The pieces between any of the separators, without empty ones.
std::vector<std::string_view> piecesOf(std::string_view text, std::string_view separators);
std::string_view trimmed(std::string_view text);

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
