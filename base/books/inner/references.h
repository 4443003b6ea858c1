// What a book's records refer to, and where a compacting save puts it. The new file is
// written in three passes; the first two are its front part, which a cache can hold.
#pragma once

#include "base/books/inner/walker.h"

namespace base {

enum class CacheKind : uint8_t { Never, Temporary, Permanent };
// What the front part holds besides the directory.
enum class CacheType : uint8_t { Directory, PreferredItems, AllResources };
constexpr int cacheTypeCount = 3;

inline CacheKind cacheKindOf(const ObjFileHeader& h) { return CacheKind(h.number(HDR_FLAGS) & BOOK_CACHE_KIND); }
inline CacheType cacheTypeOf(const ObjFileHeader& h) { return CacheType((h.number(HDR_FLAGS) & BOOK_CACHE_TYPE) >> 4); }

enum class Pass : uint8_t { Book = 1, Resources, Rest };

// The type counts only for the classes of resources. Damaged for a class that the book doesn't have.
Result<Pass> passOf(const ObjFileRecord& file, ObjectClass mainClass, CacheType cache, ResourceType type);

// The number of the segment that is written at that place: its digits in reverse, so that the
// directory fills from its first entry on.
constexpr uint16_t denseNumber(size_t place)
{
    return uint16_t((place & 0xF) << 12 | (place & 0xF0) << 4 | (place >> 4 & 0xF0) | (place >> 12 & 0xF));
}
constexpr uint16_t lastDenseNumber(size_t segments) { return denseNumber(segments ? segments - 1 : 0); }

struct LiveSegment {
    uint16_t number = 0;
    Pass pass = Pass::Rest;
    std::vector<uint16_t> hugeData;   // ids that its records hold
    std::vector<uint16_t> resources;  // near offsets of records that only their table leads to
};

// In the order in which the walk has met them. Damaged unless these are all that the book has.
Result<std::vector<LiveSegment>> collectReferences(ObjFileRecord& file, const Contents& contents, Progress& progress);

}
