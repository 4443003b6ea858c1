// All bytes of a file.
#pragma once

#include "common/guards.h"
#include "common/result.h"
#include "common/types.h"
#include "platform/file.h"

#include <vector>

// OpenFailed, TooLarge or ReadFailed.
inline Result<std::vector<std::byte>> readWholeFile(std::string_view path)
{
    // 256 MiB, or 268,435,456 bytes, fits into the 32 bits in which ReadFile takes a length, so
    // the cast below loses nothing.
    constexpr int64_t longest = 256 << 20;
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return Status::OpenFailed;
    const AtExit close([file] { CloseHandle(file); });
    const int64_t size = GetFileSize(file);
    if (size > longest)
        return Status::TooLarge;
    // A negative size gives an empty buffer and then ReadFailed, since done can't equal it.
    std::vector<std::byte> bytes(size_t(std::max<int64_t>(size, 0)));
    uint32_t done = 0;
    if (!ReadFile(file, bytes.data(), uint32_t(bytes.size()), &done) || done != size)
        return Status::ReadFailed;
    return bytes;
}
