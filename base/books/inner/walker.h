// What those share who lead a walk through a book: the check, and the compacting save.
#pragma once

#include "base/books/check.h"
#include "base/model/walk.h"
#include "base/objfile/file.h"

#include <bitset>

namespace base {

constexpr OH principalOfSegment(uint16_t number) { return OH(number) << 16 | principalRecord; }

// Of the last name in a path; npos when that has none.
inline size_t extensionDot(std::string_view path)
{
    const size_t last = path.find_last_of(".\\/");
    return last != path.npos && path[last] == '.' ? last : path.npos;
}

// Without a window nobody is told. Both answer Cancelled when the window wants that.
class Progress {
public:
    explicit Progress(HWND window) : record_{.window = window} {}

    // The path may be null.
    Status begin(const ObjFileRecord& file, const char* path);
    Status tell(SaveProgress::Phase phase, size_t done, size_t all, int percentBefore = 0);

private:
    Status send(SaveProgressMessage message, LPARAM argument);

    SaveProgress record_;
};

// What the directory and the pages of huge data list.
struct Contents {
    std::vector<uint16_t> segments;  // in the directory's order
    std::bitset<65536> hasSegment;
    size_t hugeCount = 0;
};

// Damaged when the directory doesn't count what it holds.
Result<Contents> scanBook(ObjFileRecord& file, Progress& progress);

// The records that the header names, in the order in which a walk takes them.
struct Root {
    uint16_t headerIndex;
    OH record;

    bool isResourceTable() const { return headerIndex != HDR_BOOK && headerIndex != HDR_CLASS_TABLE; }
    ResourceType type() const { return ResourceType((headerIndex - HDR_ROOTS) / sizeof(OH)); }
};
std::vector<Root> rootsOf(const ObjFileHeader& header);

// Answers what classes ask in any mode. What belongs to one mode is Damaged in the others.
class SaveWalker : public WALKCTX {
public:
    explicit SaveWalker(ObjFile book) { file = book; }

    Result<uint32_t> reportReference(ObjectClass, OH, WalkReference, uint32_t) override { return Status::Damaged; }
    Status refer(OH) override { return Status::Damaged; }
    Result<OH> translateHandle(OH) override { return Status::Damaged; }
    Result<uint16_t> translateHugeData(uint16_t) override { return Status::Damaged; }
    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override;

    bool hasRecord(OH record) override;
    bool hasResource(ResourceType type, uint16_t storedId) override;
    bool hasHugeData(uint16_t id, uint32_t size) override;
    bool mayLookAt(size_t bytes) override;
    Status report(OP, uint32_t) override { return Status::Ok; }

    // One record, and all that it leads to.
    Status walk(OH record, WalkMode mode, uint32_t flags = 0);

private:
    bool isThere(Status lookedFor);

    int depth_ = 0;
    std::bitset<65536> met_;  // segments
    uint64_t room_ = 0;       // bytes that it may still look at
    Status trouble_ = Status::Ok;
};

// bookcheck.cpp
Result<void> checkBook(ObjFileRecord& file, const Contents& contents, Progress& progress, int level);

}
