// The answers to the last searches for handlers. When there are too many, all are forgotten.
//
// An entry holds a count of the object that was asked and of the one that answers, so that
// their references can't come to name others.

#include "base/model/handlercache.h"

#include "base/books/inner/scripts.h"
#include "base/objfile/changes.h"
#include "base/value/heap.h"

#include <algorithm>
#include <unordered_map>

namespace base {

uint32_t handlerGeneration = 1;

namespace {

constexpr size_t cacheEntries = 4096;

struct Entry {
    uint16_t nameHash, category, mode;
    bool sharedScriptFirst;
    Reference from;
    std::span<const VALUE> systemBooks;
    std::string name;
    HandlerAnswer answer;

    bool answers(const MSGPACKET& question) const
    {
        const VALUE asked = question.searchFrom == emptyValue ? noValue : question.searchFrom;
        return nameHash == question.nameHash && *from == asked && category == question.category && mode == question.mode
            && sharedScriptFirst == question.sharedScriptFirst && systemBooks.data() == question.searchList
            && systemBooks.size() == question.searchCount && sameName(name.c_str(), question.name);
    }
};

using Entries = std::unordered_multimap<uint64_t, Entry>;

Entries& entries()
{
    // Never destroyed: at the end of the process the store may have gone before it.
    static auto& byQuestion = *new Entries;
    return byQuestion;
}

uint64_t keyOf(const MSGPACKET& question) { return uint64_t{question.searchFrom.word} << 16 | question.nameHash; }

}

const HandlerAnswer* findCachedAnswer(const MSGPACKET& question)
{
    const auto [first, last] = entries().equal_range(keyOf(question));
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second.answers(question); });
    return found == last ? nullptr : &found->second.answer;
}

void cacheAnswer(const MSGPACKET& question, HandlerAnswer answer)
{
    Entry entry{question.nameHash,
                question.category,
                question.mode,
                question.sharedScriptFirst,
                Reference(CdbRefVALUE(question.searchFrom)),
                {question.searchList, question.searchCount},
                question.name,
                std::move(answer)};
    Entries forgotten;
    if (entries().size() >= cacheEntries) {
        // The machine may know the references that are given back now.
        handlerGeneration++;
        forgotten.swap(entries());
    }
    entries().emplace(keyOf(question), std::move(entry));
}

void HCachePurge()
{
    handlerGeneration++;
    countChangeOfStructure();
    // The last count of a layer may bring the store back here.
    const Entries forgotten = std::exchange(entries(), {});
}

void HCacheScriptChanged(OP owner)
{
    forgetBreaksOfOwnScript(owner);
    HeapChangedScript(toArg(owner));
    HCachePurge();
}

void HCacheSharedScriptPurge(const RESREF* script)
{
    forgetBreaksOfSharedScript(*script);
    // Also when it has answered nothing so far: it may do so now.
    HCachePurge();
}

void HCacheBookReverted(uint16_t file)
{
    forgetBreaksOfBook(file);
    HeapRevertedBook(file);
    HCachePurge();
}

}
