// Text blocks in layers up to version 512, which name their characters and runs by near
// offsets instead of handles. A conversion that fails leaves the block as it was.

#include "base/text/inner/blocks.h"

#include "base/model/blocks.h"
#include "base/model/containers.h"

namespace base {
namespace {

struct Form {
    uint16_t none;
    OP (*find)(OP, uint16_t);
    Result<uint16_t> (*copyToOther)(OP, uint16_t, uint32_t);
    Result<int> (*free)(OP, uint16_t);
};

constexpr Form nearForm{0, ObjNearToOP, ObjCopyNearToHandle, freeNearBlock};
constexpr Form handleForm{noNearHandle, ObjNearHandleToOP, ObjCopyHandleToNear, ObjFreeNearHandle};

// Both kinds of block begin with their capacity and their count. The spare byte may be missing.
Result<uint16_t> copyPart(OP block, uint16_t part, const Form& from, const Form& to, uint32_t (*sizeFor)(int))
{
    if (part == from.none)
        return to.none;
    TRY_SET(TEXTRUNS* const head, storedAt<TEXTRUNS>(from.find(block, part)));
    const uint32_t size = sizeFor(std::max(head->capacity, head->count)), there = storedBytesFrom(head);
    if (there + 1 < size)
        return Status::Damaged;
    if (&from == &nearForm)
        ObjSetNearTag(head, uint16_t(ObjectClass::MemoryBlock));
    return from.copyToOther(block, part, std::min(size, there));
}

void freeParts(OP block, const TEXTBLOCK& parts, const Form& form)
{
    for (const uint16_t part : {parts.runs.get(), parts.characters.get()})
        if (part != form.none)
            (void)form.free(block, part);
}

Result<void> convert(OP record, const Form& from, const Form& to)
{
    TRY_SET(TEXTBLOCK* const block, storedAt<TEXTBLOCK>(record));
    if (!isLayer(principalOf(block)))
        return Status::Damaged;
    if (layerOf(principalOf(block)).version > LAYERREC::lastNearVersion)
        return {};

    const auto runs = copyPart(block, block->runs, from, to, runBlockSize);
    const auto characters = runs ? copyPart(block, block->characters, from, to, textBlockSize) : runs;
    if (!characters) {
        freeParts(block, {runs ? *runs : to.none, to.none}, to);
        return characters.status();
    }
    freeParts(block, std::exchange(*block, {*runs, *characters}), from);
    return {};
}

}

Result<void> wwTextBlockToHandle(OP block) { return convert(block, nearForm, handleForm); }

Result<void> wwTextBlockToNear(OP block) { return convert(block, handleForm, nearForm); }

}
