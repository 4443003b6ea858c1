// What the files that write code share. The nodes' own functions are in nodes.h.
#pragma once

#include "compiler/inner/conversions.h"
#include "compiler/inner/nodes.h"

namespace compiler {

// Places for the debugger to stop at that are no text of the script.
constexpr DebugKind jumpMark{2}, loopMark{3};

// On the stack.
constexpr unsigned valueBytes = 4, numberBytes = 16, textBytes = 16;

// Special slots of the machine. Implicit has those that scripts read as objects.
constexpr uint8_t windowSlot = uint8_t(Implicit::ThisWindow), goingSlot = 7, viewerSlot = 9;

// Calls a routine whose arguments are on the stack. Its answer, a value of `type`,
// becomes one of type `wanted`; Void: it stays as it is.
inline void callRoutine(EmitContext& emitter, const Cfun& routine, unsigned bytes, int type, int wanted,
                        ResultUse use = ResultUse::Wanted)
{
    struct Answer {
        int type;
        int valueType() const { return type; }
        static constexpr bool isExpression() { return true; }
    };
    emitCall(routine, Answer{type}, emitter, bytes, wanted, use);
}
inline void callRoutine(EmitContext& emitter, Routine routine, unsigned bytes = 0, int wanted = type::Void)
{
    callRoutine(emitter, getCfun(routine), bytes, getCfun(routine).result, wanted);
}

// Calls a routine with arguments of the script, and brings its answer to the type.
void callWith(EmitContext& emitter, const Cfun& routine, Expression* arguments, int wanted = type::Void);

inline void reserve(EmitContext& emitter, unsigned bytes) { emitter.emit(OP_ADJUST_STACK, uint16_t(-int(bytes))); }
inline void drop(EmitContext& emitter, unsigned bytes) { emitter.emit(OP_ADJUST_STACK, bytes); }
void duplicate(EmitContext& emitter, unsigned bytes);

// The last one first, so that the first one lies on top; answers how many. Values
// that a handler gets are its own.
enum class Lists : bool { Shared, Copied };
unsigned pushReversed(EmitContext& emitter, Expression* list, Lists lists);

// The constant null as the script has it.
bool isNull(const Expression& value);

// On top: becomes a value of the type, unless it is null.
void convertUnlessNull(EmitContext& emitter, int type);

// Jumps when the condition has this outcome, else goes on.
void jumpWhen(EmitContext& emitter, Expression* condition, bool outcome, CodeLabel& target);

// --- Texts and their parts. On the stack a text that is taken apart is a record of
// 16 bytes: what holds it, and which part is meant.

// The number of a single part.
void pushIndex(EmitContext& emitter, const RangeExpression& chunk);
// Narrow the record to what the chunks name.
void emitChunks(EmitContext& emitter, const Expression& text);
void discardChunks(EmitContext& emitter, const Expression& text);
// The record becomes a value of the type.
void emitText(EmitContext& emitter, const Expression& text, int wanted);
// After the value of a node: what its chunks leave of it, as the type asked for.
void takeChunks(EmitContext& emitter, const Expression& text);

// The record of a text that lives in an object.
void pushObjectText(EmitContext& emitter, Reference& text);
// Gives a text without chunks all its characters as one, so that it can be written
// like any other part.
void takeWholeText(EmitContext& emitter, Expression& text);

// --- References

// Stores a value of the type. Position: 0 in place of the chunk, 1 before, 2 after it.
void store(EmitContext& emitter, Reference& target, unsigned position, int type, Store how);

// The handler that answers a property, or gets it forwarded.
enum class Accessor : uint8_t { Get = 1, Set = 2 };
void sendAccessor(EmitContext& emitter, std::string_view name, Accessor accessor, unsigned argumentBytes);

// Whom a message goes to that is passed on: the object above this one, by the
// property that finds it.
void loadObjectAbove(EmitContext& emitter, uint16_t property);

}
