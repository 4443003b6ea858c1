// The handlers that are running.

#include "runtime/machine/frames.h"

#include "runtime/machine/inner/calls.h"
#include "runtime/shared/storecalls.h"

using namespace pcode;

namespace runtime {
namespace {

// A position of 0 means that no place was found; ScriptFrameInfo then gives up on the level.
struct Standing {
    Addr32 position = 0;
    Addr32 frame = 0;
};

// Where native code was called that called scripts again. What the system does
// in between may have made further calls from the same frame.
Addr32 positionOfNativeCall(Addr32 frame)
{
    Addr32 position = 0;
    // Records run from the newest to older ones and the loop doesn't stop at a match, so the
    // oldest record of this frame wins. Without a match the answer is 0.
    for (const SCRIPTCALLREC* record = environment.record; record; record = record->previous)
        if (record->frame == frame)
            position = record->position;
    return position;
}

// Follows the calls back from the newest one.
Standing findStanding(uint16_t level)
{
    const Environment& env = environment;
    Standing at{env.position, env.framePointer};
    uint16_t reached = env.frame;
    // Only entered calls count as levels, but every call moves `at` on to its caller. With
    // env.frame 3 and level 2, the newest entered call compares 3 and lowers `reached` to 2; the
    // next entered one matches, and `at` by then holds what the call above it saved.
    for (const Call* call = topCall; call > calls; --call) {
        if (call->entered && reached-- == level)
            return at;
        at.frame = AddrOf(call->frame);
        // A return into ownCode is no place in a script, so the native call record supplies it.
        at.position = call->code == &ownCode ? positionOfNativeCall(at.frame) : call->code->addressOf(call->next);
    }
    return {};
}

// A text that a handler runs ends with a jump back to it; that tells the
// statement. Its operand is the number pushed before it.
uint16_t statementOfText(Addr32 position, Addr32 handlerCode)
{
    Place place = findPlace(position);
    // A text may itself have been run by another text, so the jumps are followed outwards; the
    // limit ends a chain that goes in circles.
    for (int jumps = 0; place.next && jumps < 16; jumps++) {
        const std::vector<uint8_t>& bytes = place.code->bytes;
        uint32_t pushed = 0;
        for (uint32_t at = place.code->placeOf(place.next); bytes[at] != OP_END; at += opcodes[bytes[at]].length()) {
            const uint8_t* const operand = &bytes[at] + 1;
            if (bytes[at] == OP_JUMP_TO_OFFSET)
                return uint16_t(pushed);
            if (bytes[at] == OP_JUMP_TO_ADDRESS)
                break;
            // Any other instruction resets this to 0, so only a push directly before the jump
            // counts.
            pushed = bytes[at] == OP_PUSH_BYTE ? *operand
                : bytes[at] == OP_PUSH_WORD    ? loadNumber<uint16_t>(operand)
                : bytes[at] == OP_PUSH_DWORD   ? loadNumber<uint32_t>(operand)
                                               : 0;
        }
        place = pushed ? findPlace(pushed) : Place();
        if (place.code && place.code->address == handlerCode)
            return place.code->placeOf(place.next);
    }
    return 0;
}

Result<HandlerHeader> headerOf(Addr32 code)
{
    const Addr32 start = code - handlerHeaderBytes;
    return InRegion(start, handlerHeaderBytes)
        ? readRecord<HandlerHeader>({static_cast<std::byte*>(PtrOf(start)), handlerHeaderBytes})
        : Result<HandlerHeader>(Status::Damaged);
}

}

bool ScriptFrameInfo(uint16_t level, ScriptFrame* out)
{
    // Levels begin at 1, so this has to come before the heap is asked for a handler.
    if (level == 0 || level > environment.frame)
        return false;
    const Addr32 code = HeapGetHandler(environment.heap, level);
    const Standing standing = findStanding(level);
    const auto header = headerOf(code);
    const Code* const known = codeAt(code);
    if (!standing.position || !header || !known)
        return false;

    // Built apart from *out, which stays untouched on failure.
    ScriptFrame frame;
    frame.handler = code - handlerHeaderBytes;
    frame.frame = standing.frame;
    frame.offset = known->contains(standing.position) ? uint16_t(standing.position - code)
                                                      : statementOfText(standing.position, code);
    frame.position = code + frame.offset;
    frame.sourceStart = header->sourceStart;
    frame.sourceLength = header->sourceLength;
    if (const auto name = TextAt(frame.handler + header->nameOffset, slotBytes))
        frame.name = name->data();
    // The entry sequence fills the slots of the frame.
    const auto slot = [&](uint16_t offset) { return standing.frame + uint32_t(int16_t(offset)); };
    // Before the body begins the message slot may not be filled yet, so the object stays
    // environment.self.
    const bool entered = frame.offset >= header->bodyOffset;
    frame.object = environment.self;
    if (header->messageSlot && entered && InRegion(slot(header->messageSlot), 4))
        frame.object = VALUE{loadNumber<uint32_t>(PtrOf(slot(header->messageSlot)))};
    if (header->recordSlot)
        frame.variables = slot(header->recordSlot);
    *out = frame;
    return true;
}

bool ScriptFrameInfoNearest(uint16_t level, ScriptFrame* out)
{
    // Counts down towards the older callers; at 0 none could be described.
    while (level && !ScriptFrameInfo(level, out))
        level--;
    return level != 0;
}

bool isRunningScriptOf(VALUE object)
{
    ScriptFrame frame;
    // Names are compared because one object may have several values.
    return ScriptFrameInfo(environment.frame, &frame) && referenceToName(frame.object) == referenceToName(object);
}

}
