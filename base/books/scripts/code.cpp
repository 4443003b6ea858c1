// The copies in which handlers run. In a book a script may be replaced by the handler that it
// holds, or leave memory with its page, while the machine has addresses of its code and of its
// literals. A copy has been checked, never changes, and stays while a frame runs it.
//
// Handlers with the same bytes have one copy. So the machine translates a handler once, however
// many objects have it and however often its page is loaded. But those from different folders of servers
// have a copy each: by that one knows what their names mean.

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

// These two are never destroyed: their blocks go with the address region.

struct Folder {
    std::string url;  // "": of all books of this machine
    std::unordered_map<std::string_view, GlobalBlock> copies = {};
};
auto& folders = *new std::list<Folder>;
// Scripts of books that aren't trusted, by their texts.
auto& compiled = *new std::unordered_map<std::string, GlobalBlock>;

Folder& folderOf(const BookEntry* book)
{
    static const std::string none;
    const std::string& url = book ? book->folder : none;
    const auto known = std::ranges::find(folders, url, &Folder::url);
    return known != folders.end() ? *known : folders.emplace_back(url);
}

// Wherever code has been, and from which folder. The machine knows code by its place and its bytes, so no place ever
// changes to another.
std::unordered_map<Addr32, const Folder*> places;

size_t newBytes = 0;

std::string_view keyOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

Addr32 codeIn(const GlobalBlock& copy) { return AddrOf(copy.bytes().data()) + pcode::handlerHeaderBytes; }

Result<GlobalBlock> copyOf(Bytes handler, const Folder& folder)
{
    for (std::vector<GlobalBlock> atOthersPlaces;;) {
        TRY_SET(GlobalBlock copy, copyToGlobal(handler));
        if (places.try_emplace(codeIn(copy), &folder).first->second == &folder)
            return copy;
        atOthersPlaces.push_back(std::move(copy));
    }
}

void freeIdleCode()
{
    // The cache and the machine forget all addresses.
    HCachePurge();
    for (Folder& folder : folders)
        std::erase_if(folder.copies, [](const auto& entry) { return !HeapHandlerIsActive(codeIn(entry.second), 1); });
    compiled.clear();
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
    Folder& folder = folderOf(book);
    if (const auto copy = folder.copies.find(keyOf(handler)); copy != folder.copies.end())
        return codeIn(copy->second);
    // Without an entry of its own a handler would run on its caller's variables.
    if (!pcode::CompiledBlockView::hasSoundCode(handler)
        || handler[pcode::handlerHeaderBytes] != std::byte{pcode::OP_ENTER_ARGS})
        return Status::Damaged;
    TRY_SET(GlobalBlock copy, copyOf(handler, folder));
    if (newBytes > roomBytes)
        freeIdleCode();
    newBytes += handler.size();
    const std::string_view key = keyOf(copy.bytes());
    return codeIn(folder.copies.emplace(key, std::move(copy)).first->second);
}

Result<GlobalBlock> copyToRun(Bytes handler, const BookEntry* book) { return copyOf(handler, folderOf(book)); }

const std::string& folderOfCode(Addr32 code)
{
    const auto place = places.find(code);
    return place == places.end() ? folderOf(nullptr).url : place->second->url;
}

const std::string& folderOfBook(VALUE book) { return folderOf(bookEntryOf(book)).url; }

}
