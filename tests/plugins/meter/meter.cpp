// It is linked with nothing of the store, and calls it through the table alone.

#include "tests/plugins/meter/meter.h"

#include "base/model/builtins.h"
#include "base/model/compaction.h"
#include "base/model/requests.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "platform/module.h"

#include <cstring>

// Casts the table entry of a slot to the type of the named function. The name stands only inside
// decltype, which is never evaluated, so no symbol has to be linked.
#define STORE(slot, function) reinterpret_cast<decltype(&function)>(table[size_t(LinkSlot::slot)])

namespace {

// VLXInit fills this before it uses STORE for the first time; every STORE reads it.
void* const* table;

// The block holds no text, only where its two texts are.
struct Meter {
    Stored<uint16_t> label;  // near offset
    Stored<uint16_t> scale;  // huge data
};

Meter& meterOf(OP object) { return *static_cast<Meter*>(STORE(GetData, ClassInstanceData)(object, {})); }

// The address of the object less its own near offset is the base from which near offsets count.
// With the object at offset 0x40 and a label of 0x60, the text lies 0x20 bytes behind the object.
char* labelOf(OP object) { return static_cast<char*>(object) - nearOffsetOf(object) + meterOf(object).label; }

// Copies meterTextSize bytes whatever the length of the text, so the caller must pass a buffer of
// at least 16 bytes. The new handle replaces the one in the block.
void giveScale(STATUS* status, OP object, const char* scale)
{
    meterOf(object).scale = STORE(HugeAlloc, LinkHugeAlloc)(status, object, meterTextSize);
    STORE(HugeSetData, LinkHugeSetData)(status, object, meterOf(object).scale, scale, meterTextSize);
}

ARG get(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    // Copies all 16 bytes, not just up to the terminator, and answers with the buffer of the
    // caller.
    if (property == meterLabel)
        return toArg(std::memcpy(pointerIn<char>(first), labelOf(object), meterTextSize));
    if (property == meterScale)
        return STORE(HugeGetData, LinkHugeGetData)(status, object, meterOf(object).scale, pointerIn<char>(first),
                                                   meterTextSize);
    return STORE(DefGet, LinkDefGet)(status, object, property, first, second);
}

// The default handler runs first, and its answer is returned unless a walk collects references.
// What follows adds the work for the two texts.
ARG send(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    const ARG answer = STORE(DefSend, LinkDefSend)(status, object, message, first, second);
    // Without an object there is no block to work on, and after a failure the texts stay as they
    // are.
    if (*status || !object)
        return answer;
    // Holds the first scale of a new meter, and serves as the buffer between two objects in
    // RebindToBook.
    char scale[meterTextSize] = "0 to 100";
    if (message == StoreMessage::Initialise) {
        const OP label = STORE(NearAlloc, LinkNearAlloc)(status, object, meterTextSize, nullptr, nullptr);
        std::strcpy(static_cast<char*>(label), "volts");
        // The store hands out a pointer, but the block keeps the offset, which labelOf turns back.
        meterOf(object).label = nearOffsetOf(label);
        giveScale(status, object, scale);
    } else if (message == StoreMessage::CopyForCompaction) {
        const auto* const row = pointerIn<const CLASSROW>(second);
        // The text is read from the old object, while its new offset goes into the block of the
        // copy. The old block keeps its own label.
        meterOf(pointerIn<void>(first)).label =
            nearOffsetOf(STORE(NearCompact, LinkNearCompact)(row, labelOf(object), meterTextSize));
    } else if (message == StoreMessage::RebindToBook) {
        get(status, object, meterScale, toArg(scale), 0);
        // The scale is read from this object into the buffer and then stored as new huge data for
        // the copy, so the two don't share a handle.
        giveScale(status, pointerIn<const RebindRequest>(first)->copy, scale);
    } else if (message == StoreMessage::WalkReferences) {
        WALKCTX& walk = *pointerIn<WALKCTX>(second);
        const OH own = STORE(ObjOPtoOH, ObjOPtoOH)(status, object);
        // Collecting only reports the handle, and the result of the report becomes the answer as 0
        // or 1. Translating writes the replacement into the block.
        if (WalkMode(LOWORD(first)) == WalkMode::Collect)
            return bool(walk.reportReference(classOf(object), own, WalkReference::HugeData, meterOf(object).scale));
        if (WalkMode(LOWORD(first)) == WalkMode::Translate)
            meterOf(object).scale = *walk.translateHugeData(meterOf(object).scale);
    }
    return answer;
}

}

int VLXInit(STATUS* status, int, CLASSDESC* desc)
{
    // Must come first: the handlers below and the registration already go through the table.
    table = reinterpret_cast<decltype(&GetVlxLinkPtr)>(GetProcAddress(GetModuleHandle("VLBASE"), "GetVlxLinkPtr"))();
    static constexpr VLXARGINFO level[] = {{2}};
    const ClassMessage messages[] = {{"full", meterFull, 1, level}};
    VlxClassInfo info{{.version = 1,
                       .extraBytes = sizeof(Meter),
                       .name = "Meter",
                       .parentName = "*VlxBase*",
                       .messages = messages,
                       .ownData = std::as_bytes(std::span("ohm")),
                       .handlers = {send, get, STORE(DefSet, LinkDefSet)},
                       .desc = desc,
                       .status = status},
                      {Behaviour::Graphic}};
    return STORE(RegisterClass, LinkRegisterClass)(0, &info);
}
