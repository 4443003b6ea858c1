// Which handlers a script has: as lists for scripts, one by one for the store, and as the
// signature by which the resource manager sees whether the widget lists still hold.

#include "base/model/scripthandlers.h"

#include "base/books/inner/scripts.h"
#include "base/model/graphic.h"
#include "base/tables/objectclass.h"
#include "base/value/heap.h"
#include "base/value/stack.h"

#include <algorithm>

namespace base {
namespace {

// Apart from the book, which may change while somebody goes through them.
struct HandlerName {
    std::string name;
    // One of the Message... categories, taken from the kind in the handler's header.
    uint8_t category;
    // 0 when the name was read back from a signature, which doesn't store it. So equality must not
    // look at it.
    uint16_t hash;

    // Only these two kinds matter to the widget lists. A handler that answers a message itself is
    // left out of a signature.
    bool notifies() const { return category == MessageNotifyBefore || category == MessageNotifyAfter; }
    bool operator==(const HandlerName& other) const
    {
        return category == other.category && sameName(name.c_str(), other.name.c_str());
    }
};
using HandlerNames = std::vector<HandlerName>;

// Copies the names out of the block, so the result stays good after the script has been unloaded
// or its segment has moved.
Result<HandlerNames> namesIn(Bytes block)
{
    TRY_SET(const std::vector<Handler> handlers, handlersIn(block));
    HandlerNames names;
    for (const Handler& handler : handlers)
        names.push_back({std::string(handler.name), handler.header.kind, handler.nameHash});
    return names;
}

// The loaded script lives only inside this function. That is enough, since namesIn copies what it
// needs.
Result<HandlerNames> namesOf(OP record, ScriptPlace place)
{
    TRY_SET(const StoredScript script, loadScript(record, place));
    return namesIn(script.compiled);
}

HandlerNames notifying(HandlerNames names)
{
    std::erase_if(names, [](const HandlerName& name) { return !name.notifies(); });
    return names;
}

// The four kinds here keep their script in records of other forms, as ownScriptOf shows, so
// scriptedOf must not be used on them. Everything else is taken as an object on a layer.
bool liesOnLayer(OP record)
{
    constexpr ObjectClass others[] = {ObjectClass::Book, ObjectClass::Background, ObjectClass::Page,
                                      ObjectClass::Viewer};
    return !std::ranges::count(others, classOf(record));
}

// Returns 1 as soon as the visitor answers with something other than 0, and the rest isn't
// visited. It returns 0 if all were visited or there were none. The name pointer given to the
// visitor lives only as long as the caller's names, so a visitor that keeps it must copy the text.
int visitAll(OP object, const HandlerNames& names, const HandlerVisitor& visitor)
{
    const uint32_t id = liesOnLayer(object) ? scriptedOf(object).id.get() : 0;
    return std::ranges::any_of(names, [&](const HandlerName& each) {
        return visitor.visit(visitor.context, {object, id, each.name.c_str(), each.category, each.hash}) != 0;
    });
}

// Makes a list value with one string for each selected handler, in the order of the script.
// Nothing selected gives an empty list, not an error.
Result<VALUE> listOf(ENVPACKET* packet, const HandlerNames& names, const HandlerSelection& selection)
{
    const HeapSection section(packet->heap);
    VALUE list;
    if (!VALUEnewSTACK(packet, &list, 0))
        return Status::NoMemory;
    for (const HandlerName& each : names) {
        // MessageHandle is selected by a bit of its own. The other categories serve as their own
        // mask.
        if (!(selection.categories & (each.category == MessageHandle ? HandlerSelection::handleBit : each.category)))
            continue;
        // A category without a prefix, or with a null one, puts the bare name into the list.
        const auto prefix = std::ranges::find(selection.prefixes, each.category, &HandlerSelection::Prefix::category);
        const bool hasPrefix = prefix != selection.prefixes.end() && prefix->text;
        VALUE text;
        if (!newString(packet, &text, (hasPrefix ? prefix->text : "") + each.name) || !STACKpushOne(packet, list, text))
            return Status::NoMemory;
    }
    return list;
}

// A signature: the number of handlers, where their names begin, the category and the place of the name
// of each, then the names.
struct SignatureEntry {
    uint8_t category = 0;
    uint16_t nameAt = 0;

    static constexpr void layout(auto& bytes, auto& e)
    {
        bytes.fields(e.category);
        bytes.unused(1);
        bytes.fields(e.nameAt);
    }
};

// Two handlers, "ab" (2 letters) and "xyz": the header takes 4 bytes and the entries 2 * 4, so
// names begin at 12. "ab" lies at 12 and takes 3 bytes with its zero, so "xyz" lies at 15. All
// places count from the start of the signature and have 16 bits.
std::vector<std::byte> signatureOf(const HandlerNames& names)
{
    RecordWriter writer;
    const size_t namesAt = 2 * sizeof(uint16_t) + storedSize<SignatureEntry>() * names.size();
    writer.fields(uint16_t(names.size()), uint16_t(namesAt));
    std::string texts;
    for (const HandlerName& each : names) {
        writer.fields(SignatureEntry{each.category, uint16_t(namesAt + texts.size())});
        // With the closing zero, because namesInSignature reads each name up to it.
        texts.append(each.name.c_str(), each.name.size() + 1);
    }
    std::ranges::copy(std::as_bytes(std::span(texts)), std::back_inserter(writer.out));
    return std::move(writer.out);
}

// The reverse of signatureOf, and only for what that has made. Names are found by the place in
// their entry, so namesAt is read just to get past it.
HandlerNames namesInSignature(Bytes signature)
{
    RecordReader reader{signature};
    uint16_t count = 0, namesAt = 0;
    reader.fields(count, namesAt);
    HandlerNames names;
    for (SignatureEntry entry; names.size() < count;) {
        reader.fields(entry);
        names.push_back({reinterpret_cast<const char*>(&signature[entry.nameAt]), entry.category, 0});
    }
    return names;
}

}

// The handlers point into the block, which must outlive them; namesIn copies for that reason. One
// damaged handler fails the whole call, so there is never a partial list.
Result<std::vector<Handler>> handlersIn(Bytes block)
{
    std::vector<Handler> handlers;
    // No script at all, which is not an error. The same empty answer is given for a block of
    // another version.
    if (block.size() <= 1)
        return handlers;
    const auto view = pcode::CompiledBlockView::checkIndex(block);
    // Of another version nothing is known until it has been compiled again.
    if (view.status() == Status::ScriptTooOld || view.status() == Status::NotABook)
        return handlers;
    TRY(view);
    for (unsigned n = 0; n < view->handlerCount(); n++) {
        TRY_SET(const Handler handler, view->checkedHandler(n));
        handlers.push_back(handler);
    }
    return handlers;
}

Result<VALUE> CdbGetObjHandlerList(OP object, ENVPACKET* packet, const HandlerSelection* selection)
{
    TRY_SET(const HandlerNames names, namesOf(object, ownScriptOf(object)));
    return listOf(packet, names, *selection);
}

// Takes a compiled block that need not belong to an object. A damaged block and lack of memory
// both give noValue, while a block without handlers gives an empty list.
VALUE CdbGetScriptHandlerList(ENVPACKET* packet, std::span<const std::byte> block, const HandlerSelection* selection)
{
    const Result<HandlerNames> names = namesIn(block);
    const Result<VALUE> list = names ? listOf(packet, *names, *selection) : names.status();
    return list ? *list : noValue;
}

Result<int> CdbEnumObjHandlers(OP object, const HandlerVisitor* visitor)
{
    TRY_SET(const HandlerNames names, namesOf(object, ownScriptOf(object)));
    return visitAll(object, names, *visitor);
}

// Visits the handlers that notify, first those of the own script, then those of the shared one. A
// name that is in both is visited twice. Book, background, page and viewer have nothing to tell
// and give 0.
Result<int> CdbScanObjHandlers(OP object, const HandlerVisitor* visitor)
{
    if (!liesOnLayer(object))
        return 0;
    TRY_SET(HandlerNames names, namesOf(object, ownScriptOf(object)));
    TRY_SET(const HandlerNames shared, namesOf(object, sharedScriptPlace));
    names.insert(names.end(), shared.begin(), shared.end());
    return visitAll(object, notifying(std::move(names)), *visitor);
}

// The shared script is loaded only if the own one has no code. If loading the own one fails, that
// failure is the answer, even if a shared script exists.
int CdbObjHasScript(STATUS* status, OP object)
{
    return answer(status, [&]() -> Result<int> {
        for (const ScriptPlace place : {ownScriptOf(object), sharedScriptPlace}) {
            TRY_SET(const StoredScript script, loadScript(object, place));
            if (script.hasCode())
                return 1;
        }
        return 0;
    });
}

// With build it makes a new signature in *list, which then belongs to the caller. Without build it
// compares the script with the signature that *list already holds.
Result<HandlerSignature> CdbScriptHandlerSignature(HGLOBAL sharedScript, HGLOBAL* list, int build)
{
    const LockedGlobal data(sharedScript);
    TRY_SET(const StoredScript script, scriptInSharedData(data.bytes()));
    TRY_SET(const HandlerNames all, namesIn(script.compiled));
    const HandlerNames names = notifying(all);
    // A script with handlers of which none notifies is None only when building. When comparing it
    // goes on, so that a script which has lost its last notifying handler is Different from its
    // old list.
    if (all.empty() || (build && names.empty()))
        return HandlerSignature::None;
    if (build) {
        TRY_SET(GlobalBlock made, copyToGlobal(signatureOf(names)));
        *list = made.release();
    }
    // Without an earlier list there is nothing to compare with. The answer is Made then too, and
    // *list stays null.
    if (build || !*list)
        return HandlerSignature::Made;
    const LockedGlobal before(*list);
    // Even a signature without names has its 4 bytes of header, so an empty block can't be one.
    if (before.bytes().empty())
        return Status::NoMemory;
    // The order of handlers doesn't count: moving one within the script gives Same. Renaming one,
    // or changing its category, gives Different.
    return std::ranges::is_permutation(names, namesInSignature(before.bytes())) ? HandlerSignature::Same
                                                                                : HandlerSignature::Different;
}

}
