// What the two ways of saving a book under another name share: the plain copy
// (compaction/copy.cpp) and the compacting save (compaction/dense.cpp).
#pragma once

#include "base/books/inner/walker.h"
#include "base/model/stored.h"

namespace base {

struct CopyRequest {
    std::string path;  // a full one
    bool overwrite = false;
    uint32_t type = 0;
    int checkLevel = CHECK_NOTHING;
    int stubKind = 0;
    std::span<const std::byte> icon;
};

SegmentEntry entryOf(uint32_t position, const StoredSize& size, uint16_t number, uint16_t mainClass);

// Writes that follow each other reach the file as one.
class GatheringFile final : public CExeFile {
public:
    explicit GatheringFile(HANDLE file) : file_(file) {}
    Result<void> read(uint32_t position, void* buffer, uint32_t count) override;
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override;
    Result<void> flush();

private:
    HandleFile file_;
    uint32_t start_ = 0;
    std::vector<std::byte> gathered_;
};

// A file that is written from its beginning to its end.
class NewBook {
public:
    NewBook(ObjFileRecord& source, HANDLE handle) : out(handle), source_(source) {}

    // Writes the program, and leaves room for the header.
    Result<void> begin(const CopyRequest& request);
    // The next bytes; answers where they begin.
    Result<uint32_t> take(uint64_t bytes);
    // These two write to the next bytes.
    Result<SegmentEntry> addSegment(const ObjSegment& segment);
    Result<uint32_t> addHugeData(const HugeDataEntry& entry);
    // Both into the bytes that were taken for them; the list says that all from `end` on is free.
    Result<void> writeFreeList();
    Result<void> writeHeader();  // the last step: all is in the file then

    static constexpr uint16_t freeListRoom = 10, freeListBytes = 4 + 8 * freeListRoom;

    GatheringFile out;
    ObjFileHeader header;  // the source's, as far as it holds for a new file
    uint32_t base = 0;     // where the header lies
    uint64_t end = 0;

private:
    ObjFileRecord& source_;
    uint64_t hugeBytes_ = 0;
};

// Whether a new file may take the place of what is there.
Result<void> checkTarget(const std::string& path, bool overwrite);
// The old file stays as it is unless all succeeds.
Result<void> replaceTarget(const std::string& path, bool overwrite, const std::function<Result<void>(HANDLE)>& write);

// Holds a copy of one segment at a time, which can be changed without touching its book. The copy
// lies in a book of its own that has the same classes.
class Workbench {
public:
    explicit Workbench(ObjFileRecord& source) : source_(source) {}
    ~Workbench();
    Workbench(const Workbench&) = delete;
    Workbench& operator=(const Workbench&) = delete;

    // Compacted, where that is worth it.
    Result<ObjSegment*> take(uint16_t number);
    // Writes it under that number. Nothing can be done with its records afterwards.
    Result<SegmentEntry> addTo(NewBook& book, uint16_t number);

private:
    void clear();

    ObjFileRecord& source_;
    ObjFile file_ = 0;
    OH copy_ = 0;
    RecordLock lock_;
};

// All segments as they are (compaction/copy.cpp).
Result<void> writePlainCopy(ObjFileRecord& file, HANDLE target, const CopyRequest& request);
// compaction/dense.cpp
Result<void> ObjFileSaveCompact(ObjFileRecord& file, const CopyRequest& request, Progress& progress);

}
