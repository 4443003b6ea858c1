// Memory for the store when it is short: what is only kept for speed is given up, step by step.

#include "base/model/handlercache.h"

#include "base/books/inner/scripts.h"
#include "base/model/loaded.h"
#include "base/value/heap.h"

#include <algorithm>

namespace base {
namespace {

void letLayersGo()
{
    LayerPurgeAll();
    HCachePurge();
}

constexpr void (*steps[])() = {HCachePurge, HeapOutOfMemory, letLayersGo};

// What fails inside a step goes on with the next one, instead of beginning again.
size_t nextStep = 0;

template<class Attempt> HGLOBAL withRecovery(Attempt attempt)
{
    HGLOBAL block = attempt();
    while (!block && nextStep < std::size(steps)) {
        steps[nextStep++]();
        block = attempt();
    }
    nextStep = 0;
    return block;
}

}

Result<GlobalBlock> copyToGlobal(Bytes bytes)
{
    if (bytes.empty())
        return GlobalBlock();
    GlobalBlock copy(CdbGlobalAlloc(GHND, uint32_t(bytes.size())));
    if (!copy)
        return Status::NoMemory;
    std::ranges::copy(bytes, copy.bytes().begin());
    return copy;
}

void HCacheOutOfGlobal()
{
    letLayersGo();
    HeapOutOfMemory();
}

HGLOBAL CdbGlobalAlloc(uint32_t flags, uint32_t size)
{
    return withRecovery([&] { return GlobalAlloc(LOWORD(flags), size); });
}

HGLOBAL CdbGlobalReAlloc(HGLOBAL block, uint32_t size, uint32_t flags)
{
    return withRecovery([&] { return GlobalReAlloc(block, size, LOWORD(flags)); });
}

}
