// Books saved as programs: the small program in front of the book, its icon,
// and its version, which is the book's.
//
// The book itself is found by common/locator/locator.h.
#pragma once

#include "common/locator/locator.h"
#include "common/result.h"
#include "common/types.h"

#include <memory>
#include <span>

namespace base {

struct ObjFileStream;
class CVersionInfo;

#pragma GCC visibility push(default)

// A file that may begin with a stub.
class CExeFile : public BookLocatorReader {
public:
    CExeFile();
    ~CExeFile() override;

    // The stub's version resource, read at the first call.
    Result<CVersionInfo*> version();

private:
    std::unique_ptr<CVersionInfo> version_;
};

// The same through a file of the object store, whose base doesn't matter here.
class CStreamExeFile final : public CExeFile {
public:
    explicit CStreamExeFile(ObjFileStream* stream) : stream_(stream) {}

    Result<void> read(uint32_t position, void* buffer, uint32_t count) override;
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override;

private:
    ObjFileStream* stream_;
};

// 0 for a plain book. Status 3: neither a book nor a stub of one.
Result<uint32_t> ExeBookLocation(CExeFile& file);
Result<void> ExeWriteBookLocation(CExeFile& file, uint32_t location);
Result<void> ExeWriteBookFlag(CExeFile& file, int on);

// Takes an icon as an icon file holds it. *length is the length of the stub; a
// 16-bit stub grows by the icon, and the book follows behind.
Result<void> ExeReplaceIcon(CExeFile& file, std::span<const std::byte> icon, uint32_t* length);

// A plain book has no version: status 121.
Result<void> ExeGetVersion(CExeFile& file, uint16_t* a, uint16_t* b, uint16_t* c, uint16_t* d);
// Without writing, the version stays with the object until the next call that writes.
Result<void> ExeSetVersion(CExeFile& file, uint16_t a, uint16_t b, uint16_t c, uint16_t d, int write);

// Begins a new file with a stub: 2 is the 16-bit one, 1 and 3 the one of the
// language library, all others the small 32-bit one. The icon may be empty. Bit
// 15 of the book's flags goes along, and so does the last number of its version.
// Answers where the book has to begin.
Result<uint32_t> writeStub(CExeFile& file, int kind, std::span<const std::byte> icon, uint32_t bookFlags,
                           uint16_t minorVersion);

#pragma GCC visibility pop

}
