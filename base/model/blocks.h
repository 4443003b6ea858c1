// The plain blocks that records name by offset: texts, scripts, lists of vertices. In a damaged book such an offset may
// be that of an object or of the page itself, which others still hold. Freeing and resizing answer Damaged then, and
// are otherwise what ObjFreeNear and ObjReallocNear are.
#pragma once

#include "base/model/stored.h"
#include "base/tables/classkinds.h"
#include "base/tables/objectclass.h"

namespace base {

// Not simply any class but MemoryBlock: old versions left anything in front of some blocks.
inline bool leadsToRecord(OP anyOfSegment, uint16_t nearOffset)
{
    const OP block = ObjNearToOP(anyOfSegment, nearOffset);
    if (storedBytesFrom(block) == 0)
        return false;
    using enum ObjectClass;
    const ObjectClass is = classOf(block);
    return (isBuiltIn(is) && is != MemoryBlock) || is == ClassTable || is == ClassEntry;
}

// New ones: the first answers the near offset, the second a near handle.
inline Result<uint16_t> newNearBlock(OP anyOfSegment, size_t size)
{
    return ask(ObjNewNear, anyOfSegment, uint16_t(ObjectClass::MemoryBlock), uint32_t(size));
}

inline Result<uint16_t> newHandleBlock(OP anyOfSegment, size_t size)
{
    return ObjNewNearHandle(anyOfSegment, uint16_t(ObjectClass::MemoryBlock), uint32_t(size));
}

inline Result<int> freeNearBlock(OP anyOfSegment, uint16_t nearOffset)
{
    return leadsToRecord(anyOfSegment, nearOffset) ? Status::Damaged : ask(ObjFreeNear, anyOfSegment, nearOffset);
}

inline Result<uint16_t> resizeNearBlock(OP anyOfSegment, uint16_t nearOffset, uint32_t size)
{
    return leadsToRecord(anyOfSegment, nearOffset) ? Status::Damaged
                                                   : ask(ObjReallocNear, anyOfSegment, nearOffset, size);
}

}
