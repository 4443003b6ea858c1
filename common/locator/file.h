// An open file as the locator reads it.
#pragma once

#include "common/guards.h"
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

// The code page in which the texts of a book are. 0: it doesn't say, or is no book.
inline uint16_t codePageOfBook(const std::string& path)
{
    const platform::HANDLE file = platform::CreateFile(
        path, platform::GENERIC_READ, platform::FILE_SHARE_READ | platform::FILE_SHARE_WRITE, platform::OPEN_EXISTING);
    if (file == platform::INVALID_HANDLE_VALUE)
        return 0;
    const AtExit close([&] { platform::CloseHandle(file); });
    FileLocatorReader reader(file);
    const auto location = reader.bookLocation();
    const auto page = location ? reader.number<uint16_t>(uint64_t{*location} + codePagePlace) : location.status();
    return page ? *page : uint16_t{0};
}
