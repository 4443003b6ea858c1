// The copies in which handlers run. In a book a script may be replaced by the handler that it
// holds, or leave memory with its page, while the machine has addresses of its code and of its
// literals. A copy has been checked, never changes, and stays while a frame runs it.
//
// Handlers with the same bytes have one copy. So the machine translates a handler once, however
// many objects have it and however often its page is loaded. Those of books from a URL have copies of
// their own, for they may do less.

#include "base/books/inner/scripts.h"

#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/value/heap.h"

#include <unordered_map>

namespace base {
namespace {

// Of copies that were made since the idle ones were freed last.
constexpr size_t roomBytes = 4 << 20;

using Copies = std::unordered_map<std::string_view, GlobalBlock>;

Copies& copies(bool areFromAfar)
{
    // Never destroyed: their blocks go with the address region.
    static auto& byBytes = *new std::array<Copies, 2>;
    return byBytes[areFromAfar];
}

// Wherever code has been, and whether it was from afar. The machine knows code by its place and its bytes, so no place
// ever changes sides.
std::unordered_map<Addr32, bool> sides;

size_t newBytes = 0;

std::string_view keyOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

Addr32 codeIn(const GlobalBlock& copy) { return AddrOf(copy.bytes().data()) + pcode::handlerHeaderBytes; }

Result<GlobalBlock> copyOf(Bytes handler, bool isFromAfar)
{
    for (std::vector<GlobalBlock> onTheOtherSide;;) {
        TRY_SET(GlobalBlock copy, copyToGlobal(handler));
        if (sides.try_emplace(codeIn(copy), isFromAfar).first->second == isFromAfar)
            return copy;
        onTheOtherSide.push_back(std::move(copy));
    }
}

void freeIdleCode()
{
    // The cache and the machine forget all addresses.
    HCachePurge();
    for (const bool areFromAfar : {false, true})
        std::erase_if(copies(areFromAfar),
                      [](const auto& entry) { return !HeapHandlerIsActive(codeIn(entry.second), 1); });
    newBytes = 0;
}

}

Result<Addr32> runnableCode(Bytes handler, const BookEntry* book)
{
    const bool isFromAfar = book && book->isRemote;
    Copies& known = copies(isFromAfar);
    if (const auto copy = known.find(keyOf(handler)); copy != known.end())
        return codeIn(copy->second);
    // Without an entry of its own a handler would run on its caller's variables.
    if (!pcode::CompiledBlockView::hasSoundCode(handler)
        || handler[pcode::handlerHeaderBytes] != std::byte{pcode::OP_ENTER_ARGS})
        return Status::Damaged;
    TRY_SET(GlobalBlock copy, copyOf(handler, isFromAfar));
    if (newBytes > roomBytes)
        freeIdleCode();
    newBytes += handler.size();
    const std::string_view key = keyOf(copy.bytes());
    return codeIn(known.emplace(key, std::move(copy)).first->second);
}

bool isCodeFromAfar(Addr32 code)
{
    const auto side = sides.find(code);
    return side != sides.end() && side->second;
}

}
