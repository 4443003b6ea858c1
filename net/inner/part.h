// One part of a book, ready to be read.
#pragma once

#include "common/types.h"

#include <memory>
#include <span>
#include <string>

namespace net {

class Part {
public:
    // Closes the file in the end, but for that of part 0, which is the book's own.
    Part(uint32_t number, HANDLE file, std::string temporaryName = {});
    ~Part();
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

    uint32_t number() const { return number_; }
    // Answers the bytes read.
    uint32_t read(uint32_t offset, std::span<std::byte> buffer) const;

private:
    uint32_t number_;
    HANDLE file_;
    std::string temporaryName_;  // of what was unpacked
};

// Closes the packed file. Null: it is damaged, or there is no room to unpack it.
std::shared_ptr<Part> unpackPart(uint32_t number, HANDLE packed, uint32_t partSize);

}
