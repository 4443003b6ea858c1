// Opens, reads and writes the files of the object store.
//
// Between calls:
// - The handle stands at filePosition, unless that is unknown or the book is in parts.
// - A block read ahead begins at a multiple of its size, and holds cacheFill
//   bytes of the file from cacheStart on.

#include "net/inner/files.h"

#include "common/guards.h"
#include "common/locator/file.h"
#include "net/inner/splitbook.h"
#include "platform/file.h"
#include "platform/separators.h"

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace net {

bool readsAhead;

namespace {

constexpr uint32_t blockBytes = 2048;

// Header of a book: into how many parts it is cut, and its flags.
constexpr uint32_t partsPlace = 230, flagsPlace = 232, openReadOnly = 1 << 14;
constexpr uint16_t partsArePacked = 1 << 15;

struct BookOpening {
    PartFormat parts;
    bool readOnly = false;
};

// What the book itself says about how to open it. All other files open plainly, new and empty ones too, and books
// that are cut short: whoever reads them will notice.
BookOpening bookOpening(HANDLE file)
{
    FileLocatorReader reader(file);
    const auto location = reader.bookLocation();
    const auto magic = location ? reader.number<uint32_t>(*location) : location.status();
    if (!magic || *magic != bookMagic)
        return {};  // a stub whose book isn't written yet
    const auto parts = reader.number<uint16_t>(uint64_t{*location} + partsPlace);
    const auto flags = reader.number<uint32_t>(uint64_t{*location} + flagsPlace);
    if (!parts || !flags)
        return {};
    return {{uint8_t(*parts) * 1024u, (*parts & partsArePacked) != 0}, (*flags & openReadOnly) != 0};
}

bool isSlow(const ObjFileStream& stream)
{
    constexpr uint16_t remoteAndFixed = STREAM_ON_NETWORK_DRIVE | STREAM_READ_ONLY;
    return stream.flags & STREAM_ON_CDROM || (stream.driveFlags & remoteAndFixed) == remoteAndFixed;
}

std::optional<BookOpening> bookOpeningAt(const char* path)
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return {};
    const AtExit close([&] { CloseHandle(file); });
    return bookOpening(file);
}

uint32_t serve(StreamRequest request, ObjFileStream* stream)
{
    return request == NET_WRITE ? writeStream(*stream) : readStream(*stream);
}

void fail(ObjFileStream& stream)
{
    stream.filePosition = unknownPosition;
    stream.result = STATUS(Status::ReadFailed);
}

bool seek(ObjFileStream& stream, uint32_t position)
{
    if (stream.filePosition == position)
        return true;
    if (!isSplit(stream) && SetFilePointer(stream.file, position, FILE_BEGIN) < 0) {
        fail(stream);
        return false;
    }
    stream.filePosition = position;
    return true;
}

// From filePosition on, which it leaves to the caller. Answers the bytes read.
uint32_t readOn(ObjFileStream& stream, std::byte* buffer, uint32_t bytes)
{
    if (isSplit(stream)) {
        // Fetching a part lets scripts run, whose requests use this very record.
        auto request =
            std::tie(stream.position, stream.buffer, stream.count, stream.done, stream.result, stream.filePosition);
        const auto waiting = std::apply([](auto... field) { return std::tuple(field...); }, request);
        const AtExit restore([&] { request = waiting; });
        return readParts(stream, stream.filePosition, {buffer, bytes});
    }
    uint32_t done = 0;
    ReadFile(stream.file, buffer, bytes, &done);
    return done;
}

void advance(ObjFileStream& stream, uint32_t bytes)
{
    stream.position += bytes;
    stream.done += bytes;
    stream.count -= bytes;
}

std::byte* rest(const ObjFileStream& stream) { return static_cast<std::byte*>(stream.buffer) + stream.done; }

bool readDirectly(ObjFileStream& stream, uint32_t bytes)
{
    if (!seek(stream, stream.position))
        return false;
    const uint32_t done = readOn(stream, rest(stream), bytes);
    advance(stream, done);
    stream.filePosition += done;
    if (done < bytes)
        fail(stream);
    return done == bytes;
}

// As much of the request as lies in the block of its first byte.
bool readFromBlock(ObjFileStream& stream)
{
    const uint32_t block = stream.position & ~(blockBytes - 1);
    if (stream.cacheStart != block) {
        stream.cacheStart = unknownPosition;
        if (!seek(stream, block))
            return false;
        stream.cacheFill = readOn(stream, stream.cache.get(), blockBytes);
        if (stream.cacheFill == 0) {
            fail(stream);
            return false;
        }
        stream.cacheStart = block;
        stream.filePosition += stream.cacheFill;
    }
    const uint32_t offset = stream.position - block;
    const uint32_t wanted = std::min(stream.count, blockBytes - offset);
    const uint32_t held = std::min(wanted, stream.cacheFill - std::min(offset, stream.cacheFill));
    std::memcpy(rest(stream), stream.cache.get() + offset, held);
    advance(stream, held);
    if (held < wanted)
        fail(stream);
    return held == wanted;
}

// The last block of a request stays in memory, what lies before it doesn't.
void readAhead(ObjFileStream& stream)
{
    const auto blockOf = [](uint64_t position) { return position & ~uint64_t{blockBytes - 1}; };
    const uint64_t last = blockOf(uint64_t{stream.position} + stream.count - 1);
    if (blockOf(stream.position) < last && blockOf(stream.position) == stream.cacheStart && !readFromBlock(stream))
        return;
    if (stream.position < last && !readDirectly(stream, uint32_t(last - stream.position)))
        return;
    readFromBlock(stream);
}

// Whether the disk has too little room for what a write would have added.
bool isDiskFull(const ObjFileStream& stream)
{
    const int64_t size = GetFileSize(stream.file);
    const int64_t needed = int64_t{stream.position} + stream.count - size;
    if (size < 0 || needed < 0)
        return false;
    const int64_t room = ObjDiskFree(WithoutFileName(stream.path).c_str());
    return room >= 0 && room < needed;
}

}

bool openStream(ObjFileStream& stream)
{
    closeStream(stream);
    if (!(stream.openRequest & STREAM_MAY_OPEN))
        return false;
    if (stream.openRequest & STREAM_DELETE) {
        stream.openRequest &= uint16_t(~STREAM_DELETE);
        return DeleteFile(stream.path);
    }

    // One that is only to be read isn't opened for writing, not even for a moment: whoever came then would find it in use.
    // The store then asks again, to read only, and never begins a save that can't end.
    std::optional<BookOpening> opening;
    if (stream.access & GENERIC_WRITE && stream.disposition == OPEN_EXISTING)
        opening = bookOpeningAt(stream.path);
    if (opening && (opening->readOnly || opening->parts.size != 0))
        return false;
    stream.file = CreateFile(stream.path, stream.access, stream.share, stream.disposition);
    if (stream.file == INVALID_HANDLE_VALUE && GetLastError() == ERROR_SHARING_VIOLATION)
        stream.result = STATUS(Status::OpenFailed);
    if (stream.disposition == CREATE_ALWAYS)
        stream.disposition = OPEN_EXISTING;  // opened again, it keeps what was written
    if (stream.file == INVALID_HANDLE_VALUE)
        return false;

    const PartFormat parts = opening ? opening->parts : bookOpening(stream.file).parts;
    const bool inParts = parts.size != 0;
    if (inParts && !attachParts(stream, parts)) {
        closeStream(stream);
        return false;
    }
    if (readsAhead && stream.flags & STREAM_BOOK && isSlow(stream))
        stream.cache = std::make_unique<std::byte[]>(blockBytes);
    stream.serve = inParts ? nullptr : serve;
    return true;
}

void closeStream(ObjFileStream& stream)
{
    detachParts(stream);
    if (stream.file != INVALID_HANDLE_VALUE)
        CloseHandle(stream.file);
    stream.file = INVALID_HANDLE_VALUE;
    stream.filePosition = stream.cacheStart = unknownPosition;
    stream.cacheFill = 0;
    stream.cache.reset();
    stream.serve = nullptr;
}

uint32_t readStream(ObjFileStream& stream)
{
    stream.done = 0;
    stream.result = 0;
    if (stream.file == INVALID_HANDLE_VALUE && !openStream(stream)) {
        stream.result = STATUS(Status::ReadFailed);
        return 0;
    }
    if (stream.count == 0)
        return 0;
    if (stream.cache)
        readAhead(stream);
    else
        readDirectly(stream, stream.count);
    return stream.done;
}

uint32_t writeStream(ObjFileStream& stream)
{
    stream.done = 0;
    if ((stream.file == INVALID_HANDLE_VALUE && !openStream(stream)) || isSplit(stream)) {
        stream.result = STATUS(Status::WriteFailed);
        return 0;
    }
    if (!seek(stream, stream.position))
        return 0;
    if (WriteFile(stream.file, stream.buffer, stream.count, &stream.done) && stream.done == stream.count) {
        stream.filePosition += stream.count;
        return stream.done;
    }
    const bool full = GetLastError() == ERROR_DISK_FULL || isDiskFull(stream);
    fail(stream);
    if (full)
        stream.result = STATUS(Status::DiskFull);
    return stream.done;
}

bool fileExists(const char* path)
{
    constexpr uint32_t kinds = 0x68A1;  // read-only, archive, normal, compressed, not indexed, encrypted
    constexpr uint32_t others = 0x56;   // hidden, system, folder, device
    const uint32_t attributes = GetFileAttributes(path);
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & kinds && !(attributes & others);
}

}
