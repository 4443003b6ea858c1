// An open file as the locator reads it.
#pragma once

#include "common/locator/locator.h"
#include "platform/file.h"

class FileLocatorReader final : public BookLocatorReader {
public:
    explicit FileLocatorReader(platform::HANDLE file) : file_(file) {}

    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        uint32_t done = 0;
        const bool whole = platform::SetFilePointer(file_, position, platform::FILE_BEGIN) >= 0
            && platform::ReadFile(file_, buffer, count, &done) && done == count;
        return whole ? Status::Ok : Status::ReadFailed;
    }
    // Whoever looks for a book changes nothing.
    Result<void> write(uint32_t, const void*, uint32_t) override { return Status::WriteFailed; }

private:
    platform::HANDLE file_;
};
