// The files that resources come from and go to, read and written whole. A failed export leaves the
// old file as it was.

#include "filter/inner/filters.h"

#include "common/guards.h"
#include "platform/file.h"

namespace filter {

namespace {

constexpr int64_t largestFile = 256 << 20;

Status reasonOfFailure()
{
    switch (GetLastError()) {
    case ERROR_FILE_NOT_FOUND:
    case ERROR_PATH_NOT_FOUND:
        return Status::BadPath;
    case ERROR_DISK_FULL:
        return Status::DiskFull;
    default:
        return Status::ReadFailed;
    }
}

}

Result<std::vector<std::byte>> readFile(const FILTERPARAM& import)
{
    const HANDLE file = CreateFile(pointerIn<const char>(import.data), GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return reasonOfFailure();
    const AtExit close([&] { CloseHandle(file); });
    const int64_t size = GetFileSize(file);
    if (size < 0 || size > largestFile)
        return Status::BadResource;
    std::vector<std::byte> bytes(static_cast<size_t>(size));
    uint32_t done = 0;
    if (!ReadFile(file, bytes.data(), uint32_t(size), &done) || done != size)
        return Status::ReadFailed;
    return bytes;
}

Result<ARG> writeFile(const FILTERPARAM& exporting, ByteParts parts)
{
    const char* const path = pointerIn<const RESEXPORT>(exporting.first)->path;
    if (const uint32_t attributes = GetFileAttributes(path);
        attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_READONLY)
        return Status::ReadOnly;
    const bool written = ReplaceFile(path, [&](HANDLE file) {
        return std::ranges::all_of(parts, [&](Bytes part) {
            uint32_t done = 0;
            return part.empty() || WriteFile(file, part.data(), uint32_t(part.size()), &done);
        });
    });
    if (!written)
        return GetLastError() == ERROR_ACCESS_DENIED ? Status::ReadOnly : reasonOfFailure();
    return 1;
}

Result<ARG> writeBody(const FILTERPARAM& exporting)
{
    TRY_SET(const Bytes body, resourceBody(exporting.resource));
    return writeFile(exporting, {body});
}

}
