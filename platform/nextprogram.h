// This program once more, for what is to open in a process of its own.
#pragma once

#include "platform/types.h"

#include <string>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// What has been fetched goes along, so that it isn't fetched twice, and the address by which it was asked for. In that
// there may be a login, which a command line would show to all users.
class HandedBook {
public:
    HandedBook() = default;
    // The copy may go: it is held open.
    HandedBook(std::string url, std::string place, std::string_view copy);
    HandedBook(HandedBook&& other) noexcept { *this = std::move(other); }
    HandedBook& operator=(HandedBook&& other) noexcept;
    ~HandedBook();

    const std::string& url() const { return url_; }

private:
    friend uint32_t StartAnew(const std::vector<std::string>&, uint32_t, const HandedBook&);

    std::string url_, place_, name_;
    int file_ = -1;
};

// With arguments that may hold anything. Answers as WinExec.
uint32_t StartAnew(const std::vector<std::string>& arguments, uint32_t show, const HandedBook& book);

// What this process has been started with, once. The copy is as one that was downloaded here; "": there is none.
struct ReceivedBook {
    std::string url, copy;
};
ReceivedBook TakeHandedBook();

#pragma GCC visibility pop

}
