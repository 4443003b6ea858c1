// What an open book tells about itself, its header and its huge data.

#include "base/objfile/objfile.h"

#include "base/objfile/changes.h"
#include "base/objfile/file.h"
#include "base/objfile/savable.h"
#include "base/objfile/stubs.h"
#include "common/guards.h"
#include "platform/file.h"

#include <algorithm>
#include <cstring>

using namespace objfile;

namespace {

template<class Work> auto withFile(STATUS* status, ObjFile file, Work work)
{
    return answer(status, [&]() -> decltype(work(std::declval<ObjFileRecord&>())) {
        const auto open = fileOf(file);
        return open ? work(**open) : open.status();
    });
}

Result<DOWNLOADCONTEXT*> contextOf(ObjFileRecord& file)
{
    return file.book ? Result<DOWNLOADCONTEXT*>(&file.book->context) : Status::NoBookFile;
}

uint32_t sizeOfEntry(const HugeDataEntry& entry) { return entry.size & ~hugeInTemporary; }

// Reads part of an entry, wherever its newest copy is.
Result<void> readHuge(ObjFileRecord& file, const HugeDataEntry& entry, uint32_t from, void* to, uint32_t count)
{
    return entry.size & hugeInTemporary ? readFrom(*file.temporary, entry.tempPos + from, to, count)
                                        : readBook(file, entry.bookPos + from, to, count);
}

// Space in the temporary file that is on the disk and not only promised.
Result<uint32_t> takeTemporary(ObjFileRecord& file, uint32_t bytes)
{
    const auto position = file.temporarySpace.take(bytes);
    if (!position)
        return position;
    const std::byte zero{};
    if (auto done = writeTo(*file.temporary, *position + bytes - 1, &zero, 1); !done) {
        file.temporarySpace.give(*position, bytes);
        return done.status();
    }
    return position;
}

}

int ObjInit(STATUS* status, uint16_t count, const uint16_t* preferredClasses)
{
    static bool hasStarted;
    *status = 0;
    if (!std::exchange(hasStarted, true)) {
        ObjNetReadSettings();
        MEMORYSTATUS memory;
        GlobalMemoryStatus(&memory);
        startCache({preferredClasses, count}, std::min(memory.dwAvailVirtual, memory.dwTotalPhys));
    }
    return 1;
}

void ObjSetStoreHooks(const ObjStoreHooks& storeHooks) { hooks = storeHooks; }

uint16_t ObjGetFileState(STATUS* status, ObjFile file)
{
    return withFile(status, file, [](ObjFileRecord& open) {
        return Result<uint16_t>(uint16_t(open.state | (open.timesOpened > 1 ? OBJ_SHARED : 0) | open.timesOpened << 8));
    });
}

uint16_t ObjGetStateToSave(STATUS* status, ObjFile file)
{
    withFile(status, file, [](ObjFileRecord& open) -> Result<void> {
        takeWhenFree(open);
        return {};
    });
    return ObjGetFileState(status, file);
}

void ObjClearFileDirty(STATUS* status, ObjFile file)
{
    withFile(status, file, [](ObjFileRecord& open) -> Result<void> {
        if (open.state & OBJ_DIRTY)
            countChangeOfStructure();
        open.state &= uint16_t(~OBJ_DIRTY);
        return {};
    });
}

int ObjGetFileName(STATUS* status, ObjFile file, char* buffer, int size)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<int> {
        const int length = open.book ? int(std::strlen(open.book->path)) : 0;
        if (length == 0 || length >= size)
            return Status::BufferTooSmall;
        std::memcpy(buffer, open.book->path, size_t(length) + 1);
        return length + 1;
    });
}

std::string ObjGetRealPath(STATUS* status, ObjFile file)
{
    return withFile(status, file, [](ObjFileRecord& open) -> Result<std::string> {
        return open.book ? RealPathOf(open.book->file) : "";
    });
}

void ObjGetCacheFileName(STATUS* status, ObjFile file, const char** name)
{
    *name = "none";
    withFile(status, file, [&](ObjFileRecord& open) -> Result<void> {
        if (open.cachedEnd != 0)
            *name = open.cache ? open.cache->path : "temporary";
        return {};
    });
}

int ObjReadStubVersion(STATUS* status, ObjFile file, uint16_t* major, uint16_t* second, uint16_t* third,
                       uint16_t* minor)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<int> {
        *major = open.version[0], *second = open.version[1], *third = open.version[2], *minor = open.version[3];
        if (open.book && open.book->base != 0) {
            CStreamExeFile program(open.book.get());
            STATUS step;
            answer(&step, [&] { return ExeGetVersion(program, major, second, third, minor); });
            if (step && step != STATUS(Status::NoVersion))
                return Status(step);
        }
        return 1;
    });
}

int ObjWriteStubVersion(STATUS* status, ObjFile file, uint16_t major, uint16_t second, uint16_t third, uint16_t minor)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<int> {
        open.version = {major, second, third, minor};
        if (!open.book || open.book->base == 0)
            return Status::NoVersion;
        CStreamExeFile program(open.book.get());
        STATUS step;
        answer(&step, [&] { return ExeSetVersion(program, major, second, third, minor, 1); });
        return step ? Result<int>(Status(step)) : 1;
    });
}

void ObjGetDownloadContext(STATUS* status, ObjFile file, DOWNLOADCONTEXT* context)
{
    withFile(status, file, [&](ObjFileRecord& open) -> Result<void> {
        const auto own = contextOf(open);
        if (!own)
            return own.status();
        *context = **own;
        return {};
    });
}

int ObjGetFileVersionInfo(STATUS* status, ObjFile)
{
    *status = STATUS(Status::NotSupported);
    return 0;
}

int ObjSetFileVersionInfo(STATUS* status, ObjFile)
{
    *status = STATUS(Status::NotSupported);
    return 0;
}

uint32_t ObjGetHdrLong(STATUS* status, ObjFile file, uint16_t index)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<uint32_t> {
        if (index > lastHeaderLong)
            return Status::BadHeaderIndex;
        return open.header.number(index);
    });
}

uint32_t ObjSetHdrLong(STATUS* status, ObjFile file, uint16_t index, uint32_t value)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<uint32_t> {
        if (index > lastHeaderLong)
            return Status::BadHeaderIndex;
        const uint32_t before = open.header.number(index);
        open.header.setNumber(index, value);
        markChanged(open);
        return before;
    });
}

void* ObjGetClassTable(STATUS* status, ObjFile file)
{
    return withFile(status, file, [](ObjFileRecord& open) { return Result<void*>(open.classTable); });
}

void ObjSetClassTable(STATUS* status, ObjFile file, void* table)
{
    withFile(status, file, [&](ObjFileRecord& open) -> Result<void> {
        open.classTable = table;
        return {};
    });
}

void* ObjClassTableFromPtr(OP record)
{
    const ObjSegment* const segment = segmentOf(record);
    return segment ? segment->file->classTable : nullptr;
}

// Huge data

uint16_t HugeNewData(STATUS* status, ObjFile file, uint32_t size)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<uint16_t> {
        if (size == 0)
            return Status::BadArgument;  // such an entry would be free
        if (size & hugeInTemporary)
            return Status::NoFileSpace;
        TRY(reserveInBook(open, size));
        const auto id = open.huge.makeFree();
        if (!id)
            return id;
        const auto position = takeTemporary(open, size);
        if (!position)
            return position.status();
        HugePage& page = open.huge.pageOf(*id);
        page.entries[(*id & 0xFFF) - 1] = {.size = size | hugeInTemporary, .tempPos = *position};
        page.isChanged = true;
        markChanged(open);
        return id;
    });
}

uint32_t HugePutData(STATUS* status, ObjFile file, uint16_t id, const void* bytes, uint32_t count)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<uint32_t> {
        const auto found = open.huge.find(id);
        if (!found)
            return found.status() == Status::BadArgument ? Result<uint32_t>(0) : found.status();
        HugeDataEntry& entry = **found;
        const uint32_t size = sizeOfEntry(entry), written = std::min(count, size);
        if (entry.size & hugeInTemporary) {
            TRY(writeTo(*open.temporary, entry.tempPos, bytes, written));
            return written;
        }
        // The book keeps the old data until the next save.
        const auto position = takeTemporary(open, size);
        if (!position)
            return position.status();
        AtExit giveBack([&] { open.temporarySpace.give(*position, size); });
        TRY(writeTo(*open.temporary, *position, bytes, written));
        BookReader book(open);
        StreamReader temporary(*open.temporary);
        TRY(copyBytes(temporary, *position + written, book, entry.bookPos + written, size - written));
        giveBack.cancel();
        entry.tempPos = *position;
        entry.size |= hugeInTemporary;
        markChanged(open);
        return written;
    });
}

uint32_t HugeGetData(STATUS* status, ObjFile file, uint16_t id, void* buffer, uint32_t count)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<uint32_t> {
        const auto found = open.huge.find(id);
        if (!found)
            return found.status();
        const uint32_t size = sizeOfEntry(**found);
        if (!buffer)
            return size;
        const uint32_t wanted = std::min(count, size);
        TRY(readHuge(open, **found, 0, buffer, wanted));
        return wanted;
    });
}

int HugeFreeData(STATUS* status, ObjFile file, uint16_t id)
{
    return withFile(status, file, [&](ObjFileRecord& open) -> Result<int> {
        const auto found = open.huge.find(id);
        if (!found)
            return found.status();
        HugeDataEntry& entry = **found;
        const uint32_t size = sizeOfEntry(entry);
        open.temporarySpace.give(entry.tempPos, size);
        giveInBook(open, entry.bookPos, size);
        entry = {};
        open.huge.pageOf(id).isChanged = true;
        markChanged(open);
        return 1;
    });
}
