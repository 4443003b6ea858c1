// The answers to the last searches for handlers. One that is asked for again moves a step to
// the front, and a new one takes the last place: what is sent often stays.
//
// An entry holds a count of the object that was asked and of the one that answers, so that
// their references can't come to name others.

#include "base/value/handlercache.h"

#include "base/value/heap.h"
#include "base/value/inner/scripts.h"

#include <algorithm>

uint32_t handlerGeneration = 1;

namespace value {

namespace {

constexpr size_t cacheEntries = 100;

struct Entry {
    uint16_t nameHash, category, mode;
    bool sharedScriptFirst;
    Reference from;
    std::span<const VALUE> systemBooks;
    std::string name;
    Answer answer;

    bool answers(const MSGPACKET& question) const
    {
        const VALUE asked = question.searchFrom == emptyValue ? noValue : question.searchFrom;
        return nameHash == question.nameHash && *from == asked && category == question.category && mode == question.mode
            && sharedScriptFirst == question.sharedScriptFirst && systemBooks.data() == question.searchList
            && systemBooks.size() == question.searchCount && sameName(name.c_str(), question.name);
    }
};

std::vector<Entry>& entries()
{
    // Never destroyed: at the end of the process the store may have gone before it.
    static auto& inOrder = *new std::vector<Entry>;
    return inOrder;
}

}

const Answer* findCachedAnswer(const MSGPACKET& question)
{
    auto entry = std::ranges::find_if(entries(), [&](const Entry& e) { return e.answers(question); });
    if (entry == entries().end())
        return nullptr;
    if (entry != entries().begin()) {
        std::iter_swap(entry, entry - 1);
        --entry;
    }
    return &entry->answer;
}

void cacheAnswer(const MSGPACKET& question, Answer answer)
{
    Entry entry{question.nameHash,
                question.category,
                question.mode,
                question.sharedScriptFirst,
                Reference(CdbRefVALUE(question.searchFrom)),
                {question.searchList, question.searchCount},
                question.name,
                std::move(answer)};
    if (entries().size() < cacheEntries) {
        entries().push_back(std::move(entry));
    } else {
        // The machine may know the references that are given back now.
        handlerGeneration++;
        std::swap(entries().back(), entry);
    }
}

}

using namespace value;

void HCachePurge()
{
    handlerGeneration++;
    // The last count of a layer may bring the store back here.
    const std::vector<Entry> forgotten = std::exchange(entries(), {});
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
