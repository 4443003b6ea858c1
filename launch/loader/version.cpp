// Looks at the first bytes of a book, wherever in the file they are.

#include "launch/loader/version.h"

#include "common/guards.h"
#include "common/locator/file.h"
#include "launch/loader/inner/products.h"
#include "launch/loader/inner/texts.h"

using namespace loader;

namespace {

bool isFound(const char* fileName)
{
    constexpr uint32_t good =
        FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_NORMAL | 0x800;  // compressed
    FindData found;
    return GetFileFacts(fileName, &found) && (found.attributes == 0 || found.attributes & good);
}

Result<uint32_t> fileType(const char* fileName)
{
    if (!isFound(fileName))
        return Status::BadPath;
    // Refused while somebody has it open for writing: books that are shared are read-only.
    const HANDLE alone = CreateFile(fileName, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (alone == INVALID_HANDLE_VALUE)
        return GetLastError() == ERROR_SHARING_VIOLATION ? Status::OpenFailed : Status::ReadFailed;
    CloseHandle(alone);
    const HANDLE file = CreateFile(fileName, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return Status::OpenFailed;
    const AtExit close([&] { CloseHandle(file); });

    FileLocatorReader reader(file);
    const auto location = reader.bookLocation();
    if (!location)
        return location.status();
    const auto magic = reader.number<uint32_t>(*location);
    const auto type = reader.number<uint32_t>(uint64_t{*location} + 4);
    if (!magic || !type || *magic != bookMagic)
        return Status::NotABook;
    return *type;
}

}

uint32_t ReadBookFileType(STATUS* status, const char* fileName)
{
    return answer(status, [&] { return fileType(fileName); });
}

uint16_t CheckBookVersion(HMODULE instance, const char* fileName, STATUS* status)
{
    const uint16_t version = HIWORD(ReadBookFileType(status, fileName));
    if (*status == 0 && !isKnownVersion(version))
        *status = STATUS(Status::BadArgument);
    if (*status == 0)
        return version;
    const auto reason = Status(*status);
    const Text text = reason == Status::BadPath ? Text::NotFound
        : reason == Status::OpenFailed          ? Text::InUse
                                                : Text::OtherVersion;
    showBox(instance, textOf(instance, text, fileName));
    return 0xFFFF;
}
