// The copies in which handlers run. In a book a script may be replaced by the handler that it
// holds, or leave memory with its page, while the machine has addresses of its code and of its
// literals. A copy has been checked, never changes, and stays while a frame runs it.
//
// Handlers with the same bytes have one copy. So the machine translates a handler once, however
// many objects have it and however often its page is loaded. Those of books that the user doesn't trust
// have copies of their own, by which one knows whose script runs.

#include "base/books/inner/scripts.h"

#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/store/books.h"
#include "base/store/trust.h"
#include "base/value/heap.h"

#include <algorithm>
#include <list>
#include <unordered_map>

namespace base {
namespace {

// Of copies that were made since the idle ones were freed last.
constexpr size_t roomBytes = 4 << 20;

// Books whose handlers share copies: all that the user trusts, those in a folder of a server, the system books of a
// server that a page has brought, and in secure mode each by itself.
struct Side {
    Origin origin;
    bool isFromAfar = false;
    std::unordered_map<std::string_view, GlobalBlock> copies = {};
    std::unordered_map<std::string, GlobalBlock> compiled = {};  // scripts, by their texts
};

std::list<Side>& allSides()
{
    // Never destroyed: their blocks go with the address region.
    static auto& all = *new std::list<Side>;
    return all;
}

// Scripts ask with each property that they read.
Side& sideOf(const BookEntry* asked)
{
    static const BookEntry trusted;
    const BookEntry& book = asked && (asked->isRemote || !bookTrust.allowsLibraries()) ? *asked : trusted;
    const bool isBrought = false;
    const std::string &server = book.isRemote ? book.server : book.path,
                      &folder = isBrought ? trusted.folder : book.folder;
    const auto isMeant = [&](const Side& side) {
        return side.isFromAfar == book.isRemote && side.origin.isBrought == isBrought && side.origin.server == server
            && side.origin.folder == folder;
    };
    const auto known = std::ranges::find_if(allSides(), isMeant);
    return known != allSides().end() ? *known
                                     : allSides().emplace_back(Origin{server, isBrought, folder}, book.isRemote);
}

// Wherever code has been, and whose it was. The machine knows code by its place and its bytes, so no place ever changes
// sides.
std::unordered_map<Addr32, const Side*> sides;

size_t newBytes = 0;

std::string_view keyOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

Addr32 codeIn(const GlobalBlock& copy) { return AddrOf(copy.bytes().data()) + pcode::handlerHeaderBytes; }

Result<GlobalBlock> copyOf(Bytes handler, const Side& side)
{
    for (std::vector<GlobalBlock> onOtherSides;;) {
        TRY_SET(GlobalBlock copy, copyToGlobal(handler));
        if (sides.try_emplace(codeIn(copy), &side).first->second == &side)
            return copy;
        onOtherSides.push_back(std::move(copy));
    }
}

void freeIdleCode()
{
    // The cache and the machine forget all addresses.
    HCachePurge();
    for (Side& side : allSides()) {
        std::erase_if(side.copies, [](const auto& entry) { return !HeapHandlerIsActive(codeIn(entry.second), 1); });
        side.compiled.clear();
    }
    newBytes = 0;
}

}

Result<StoredScript> loadScriptToRun(VALUE object, OP record, ScriptPlace place)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(record));
    // Here alone its code would come about.
    if (book && isStranger(*book))
        return StoredScript();
    if (isTrusted(book))
        return loadScript(record, place);
    TRY_SET(StoredScript script, loadScript(record, place, WithSource::Yes));
    if (!script.hasCode() || script.source.empty()) {
        script.compiled = {};
        return script;
    }
    auto& compiled = sideOf(book).compiled;
    std::string text(keyOf(script.source));
    auto known = compiled.find(text);
    if (known == compiled.end()) {
        TRY_SET(const HGLOBAL made, bookTrust.compile(object, script.source.data()));
        known = compiled.try_emplace(std::move(text), made).first;
        newBytes += known->second.bytes().size();
    }
    script.compiled = known->second.bytes();
    return script;
}

Result<Addr32> runnableCode(Bytes handler, const BookEntry* book)
{
    Side& side = sideOf(book);
    if (const auto copy = side.copies.find(keyOf(handler)); copy != side.copies.end())
        return codeIn(copy->second);
    // Without an entry of its own a handler would run on its caller's variables.
    if (!pcode::CompiledBlockView::hasSoundCode(handler)
        || handler[pcode::handlerHeaderBytes] != std::byte{pcode::OP_ENTER_ARGS})
        return Status::Damaged;
    TRY_SET(GlobalBlock copy, copyOf(handler, side));
    if (newBytes > roomBytes)
        freeIdleCode();
    newBytes += handler.size();
    const std::string_view key = keyOf(copy.bytes());
    return codeIn(side.copies.emplace(key, std::move(copy)).first->second);
}

Result<GlobalBlock> copyToRun(Bytes handler, const BookEntry* book) { return copyOf(handler, sideOf(book)); }

const Origin& originOfCode(Addr32 code)
{
    const auto side = sides.find(code);
    return side == sides.end() ? originOfBook(noValue) : side->second->origin;
}

const Origin& originOfBook(VALUE book) { return sideOf(bookEntryOf(book)).origin; }

}
