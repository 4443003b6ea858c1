// The files that resources come from and go to, read and written whole. A failed export leaves the
// old file as it was.

#include "filter/inner/filters.h"

#include "common/wholefile.h"
#include "platform/file.h"

namespace filter {
namespace {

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
    auto bytes = readWholeFile(pointerIn<const char>(import.data));
    if (bytes.status() == Status::OpenFailed)
        return reasonOfFailure();
    return bytes.status() == Status::TooLarge ? Status::BadResource : std::move(bytes);
}

Result<ARG> writeFile(const FILTERPARAM& exporting, ByteParts parts)
{
    const char* const path = pointerIn<const ResourceExport>(exporting.first)->path;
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
