// The files on this machine that an update makes and replaces.

#include "launch/loader/inner/update.h"

#include "common/guards.h"
#include "platform/control.h"
#include "platform/file.h"

namespace loader {
namespace {

void CopyWithQuestion(HMODULE instance, const std::string& source, const std::string& target)
{
    if (CopyFile(source, target, true))
        return;
    if (GetLastError() == ERROR_FILE_EXISTS) {
        if (showBox(instance, textOf(instance, Text::WillBeReplaced, target), MB_OKCANCEL | MB_ICONHAND) != IDOK)
            throw UpdateFailure{textOf(instance, Text::Cancelled)};
        if (CopyFile(source, target, false))
            return;
    }
    const uint32_t error = GetLastError();
    throw UpdateFailure{textOf(instance, Text::CannotCopy, source, target, error)};
}

}

TemporaryFile::TemporaryFile(HMODULE instance) : path(GetTempFileName(GetTempPath(), "VLK"))
{
    if (path.empty())
        throw unexpected(instance, "UPDATE4", GetLastError());
}

TemporaryFile::~TemporaryFile() { DeleteFile(path); }

std::optional<std::string> contentsOf(const std::string& path)
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return std::nullopt;
    const AtExit close([&] { CloseHandle(file); });
    const int64_t size = GetFileSize(file);
    if (size < 0 || size > largestFile)
        return std::nullopt;
    std::string bytes(size_t(size), 0);
    uint32_t done = 0;
    if (!ReadFile(file, bytes.data(), uint32_t(size), &done) || done != size)
        return std::nullopt;
    return bytes;
}

std::string backUp(HMODULE instance, const std::string& path)
{
    const size_t last = path.find_last_of(".\\/:");
    const std::string backup = (last != path.npos && path[last] == '.' ? path.substr(0, last) : path) + ".BAK";
    CopyWithQuestion(instance, path, backup);
    return backup;
}

void install(HMODULE instance, const TemporaryFile& file, const std::string& target)
{
    const std::optional<std::string> bytes = contentsOf(file.path);
    const auto write = [&](HANDLE to) {
        uint32_t done = 0;
        return WriteFile(to, bytes->data(), uint32_t(bytes->size()), &done) && done == bytes->size();
    };
    if (bytes && ReplaceFile(target, write))
        return;
    const uint32_t error = GetLastError();
    throw UpdateFailure{textOf(instance, Text::CannotCopy, file.path, target, error)};
}

}
