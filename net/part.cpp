// The files of parts. A packed one holds a method of 4 bytes, then its bytes as they
// are or as a zlib stream; it is unpacked once, into a temporary file.

#include "net/inner/part.h"

#include "common/guards.h"
#include "platform/file.h"
#include "util/systemfolders.h"

namespace net {
namespace {

enum class Method : uint32_t { Stored = 0, Zlib = 1 };

std::string storedBytes(HANDLE file, uint32_t partSize)
{
    std::string bytes(partSize, 0);
    uint32_t done = 0;
    bytes.resize(ReadFile(file, bytes.data(), partSize, &done) ? done : 0);
    return bytes;
}

// Only the stream's end holds its check sum: one that doesn't get there within a part's size counts for nothing.
std::string inflatedBytes(HANDLE file, uint32_t partSize)
{
    std::string bytes;
    Inflater inflater;
    Inflater::Result result = Inflater::More;
    uint8_t piece[512];
    uint32_t done = 0;
    while (result == Inflater::More && bytes.size() <= partSize && ReadFile(file, piece, sizeof piece, &done) && done)
        result = inflater.add({piece, done}, bytes);
    return result == Inflater::End && bytes.size() <= partSize ? bytes : "";
}

// Empty: it is damaged.
std::string unpackedBytes(HANDLE file, uint32_t partSize)
{
    Method method{};
    uint32_t done = 0;
    if (!ReadFile(file, &method, sizeof method, &done) || done != sizeof method)
        return {};
    return method == Method::Stored ? storedBytes(file, partSize)
        : method == Method::Zlib    ? inflatedBytes(file, partSize)
                                    : "";
}

}

Part::Part(uint32_t number, HANDLE file, std::string temporaryName)
    : number_(number), file_(file), temporaryName_(std::move(temporaryName))
{
}

Part::~Part()
{
    if (number_ != 0)
        CloseHandle(file_);
    if (!temporaryName_.empty())
        DeleteFile(temporaryName_);
}

uint32_t Part::read(uint32_t offset, std::span<std::byte> buffer) const
{
    uint32_t done = 0;
    if (SetFilePointer(file_, offset, FILE_BEGIN) >= 0)
        ReadFile(file_, buffer.data(), uint32_t(buffer.size()), &done);
    return done;
}

std::shared_ptr<Part> unpackPart(uint32_t number, HANDLE packed, uint32_t partSize)
{
    const AtExit close([&] { CloseHandle(packed); });
    const std::string bytes = unpackedBytes(packed, partSize);
    char name[MAX_PATH];
    if (bytes.empty() || !GetTemporaryFileName("VLK", name, sizeof name))
        return nullptr;
    const HANDLE file = CreateFile(name, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    const auto part = std::make_shared<Part>(number, file, name);
    uint32_t done = 0;
    return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done) && done == bytes.size() ? part : nullptr;
}

}
