// Any bytes may claim to be a program with a book. Reading and editing it ends,
// and touches nothing but those bytes.

#include "base/objfile/stubs.h"

#include <algorithm>
#include <vector>

namespace {

struct Bytes final : CExeFile {
    Bytes(const uint8_t* data, size_t size) : bytes(data, data + size) {}

    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        if (uint64_t{position} + count > bytes.size())
            return Status::ReadFailed;
        std::copy_n(bytes.data() + position, count, static_cast<uint8_t*>(buffer));
        return {};
    }
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override
    {
        if (uint64_t{position} + count > bytes.size())
            return Status::WriteFailed;
        std::copy_n(static_cast<const uint8_t*>(buffer), count, bytes.data() + position);
        return {};
    }

    std::vector<uint8_t> bytes;
};

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    Bytes file(data, size);
    (void)ExeBookLocation(file);
    (void)ExeWriteBookLocation(file, 4096);
    (void)ExeWriteBookFlag(file, 1);
    (void)ExeSetVersion(file, 9, 0, 1, 7, 1);
    // The end of the bytes as an icon of the user.
    const size_t icon = std::min<size_t>(size, 1000);
    auto length = uint32_t(size);
    (void)ExeReplaceIcon(file, std::as_bytes(std::span(data + size - icon, icon)), &length);
    return 0;
}
