// How large the front part of a book would be after a compacting save, told from the
// sizes of its segments alone.

#include "base/model/compaction.h"

#include "base/books/inner/copies.h"
#include "base/books/inner/references.h"
#include "base/model/classes.h"
#include "base/tables/classkinds.h"
#include "pcode/property.h"

namespace base {
namespace {

uint32_t bytesWhenCompacted(const ObjSegment& segment)
{
    constexpr uint32_t worthCompacting = 50;
    const ArenaFree free = freeBytesOfArena(segment.arena());
    const uint32_t slack = free.all - free.largest;
    return sizeOf(segment).bytes - (slack >= worthCompacting ? slack : 0);
}

Result<ResourceType> resourceTypeOf(const ObjFileRecord& file, OP principal)
{
    if (classOf(principal) == ObjectClass::ResourceSegment) {
        // Its type is asked for with the number of that property, but as a message.
        TRY_SET(const ARG type, sendMessage(principal, StoreMessage(Property::ClassNumber)));
        return ResourceType(type);
    }
    for (const Root& root : rootsOf(file.header))
        if (root.isResourceTable() && root.record == handleOfRecord(principal))
            return root.type();
    return ResourceType::User;
}

uint32_t bytesOfLists(const Contents& contents)
{
    constexpr uint32_t entryBytes = 12, pageBytes = 14;
    const auto huge = uint32_t(contents.hugeCount);
    return headerBytes + directoryBytes(lastDenseNumber(contents.segments.size())) + NewBook::freeListBytes
        + entryBytes * huge + pageBytes * (huge / hugePageEntries + 1);
}

}

Result<int> ObjEstimateSaveSize(ObjFile file, HWND progressWindow, uint32_t* sizes)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    Progress progress(progressWindow);
    TRY(progress.begin(*open, nullptr));
    TRY_SET(const Contents contents, scanBook(*open, progress));
    std::fill_n(sizes, cacheTypeCount, bytesOfLists(contents));
    for (const uint16_t number : contents.segments) {
        // Never in front, and most of a book: they needn't be read.
        if (isLayer(ObjectClass(open->directory.findLoaded(number)->mainClass)))
            continue;
        TRY_SET(const RecordLock lock, lockRecord(file, principalOfSegment(number)));
        TRY_SET(const ResourceType type, resourceTypeOf(*open, lock.op()));
        for (int cache = 0; cache < cacheTypeCount; cache++) {
            TRY_SET(const Pass pass, passOf(*open, classOf(lock.op()), CacheType(cache), type));
            sizes[cache] += pass == Pass::Rest ? 0 : bytesWhenCompacted(*segmentOf(lock.op()));
        }
    }
    return 1;
}

}
