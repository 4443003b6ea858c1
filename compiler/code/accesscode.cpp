// Code of handlers and messages, and of everything that a script reads or writes by
// name.
//
// A reference that is read before it is written pushes what finds it once, and a
// copy of that for reading. Where the value read is a number to be changed, 16 bytes
// lie between the two: the sum goes there, right above what writing needs.

#include "compiler/inner/generate.h"
#include "compiler/inner/numbers.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "util/names.h"

namespace compiler {
namespace {

// What lies on top and finds the place, once more for reading.
void keepForWriting(EmitContext& emitter, const Reference& place, unsigned bytes)
{
    // Works on the top bytes of the stack. For a modified place of 4 bytes the stack grows to 4 +
    // 16, these 20 are duplicated, and 16 are dropped from the top: what remains is the place, the
    // gap for the sum, and the copy that the read will consume.
    if (place.modified)
        reserve(emitter, numberBytes);
    if (!place.mustBeReadFirst())
        return;
    const unsigned room = place.modified ? numberBytes : 0;
    duplicate(emitter, bytes + room);
    if (room)
        drop(emitter, room);
}

void checkArguments(const Expression* arguments)
{
    unsigned count = 0;
    for (; arguments; arguments = arguments->sibling) {
        if (++count > mostHandlerArguments)
            throw CompileError{Mistake::TooManyArguments, arguments->source};
    }
}

// 0xFFFFFFFF: it has none.
uint32_t messageNumber(std::string_view name)
{
    const uint32_t number = SymLookupMessage(std::string(name).c_str());
    return number == SYM_MISSING ? UINT32_MAX : number & 0xFFFF;
}

const Cfun& known(const Cfun* routine, Mistake error, Span source)
{
    if (!routine)
        throw CompileError{error, source};
    return *routine;
}

// Calls a routine that takes the number of the property last.
void callForProperty(EmitContext& emitter, const Cfun& routine, uint16_t property, int type = type::Void,
                     int wanted = type::Void, ResultUse use = ResultUse::Wanted)
{
    emitter.pushSmallInteger(property);
    callRoutine(emitter, routine, 0, type, wanted, use);
}

}

void pushObjectText(EmitContext& emitter, Reference& text)
{
    if (text.isSelectedText()) {
        emitter.recordExpression(text.source);
        emitter.emit(OP_SELECTION_TEXT);
    } else {
        text.emitContainer(emitter);
        emitter.recordExpression(text.source);
        emitter.emit(OP_TEXT_OF_OBJECT);
    }
    emitChunks(emitter, text);
}

void store(EmitContext& emitter, Reference& target, unsigned position, int type, Store how)
{
    // With chunks the new text is passed as a native string, and the chunk instruction works it
    // into the whole. For a text value that ends the job; otherwise a script string is left, which
    // is converted and stored like any other value, so type must change here.
    if (target.chunks) {
        emitter.convert(type, -type::String);
        if (target.isTextValue()) {
            emitter.emit(OP_CHUNK_TARGET_B, position);
            return;
        }
        emitter.emit(OP_CHUNK_TARGET, position);
        type = type::String;
    }
    emitter.convert(type, target.declaredType);
    target.emitSet(emitter, how);
}

void sendAccessor(EmitContext& emitter, std::string_view name, Accessor accessor, unsigned argumentBytes)
{
    // The last number packs the accessor into the low byte and the bytes of arguments above it, so
    // 8 bytes of arguments add 0x800. The value of a Set isn't counted. Callers must have pushed
    // two objects: where the search begins and, on top, whom it addresses.
    emitter.emit(OP_SEND_ACCESSOR, emitter.nameLiteral(name, uint8_t(accessor)),
                 unsigned(accessor) | argumentBytes << 8);
}

void loadObjectAbove(EmitContext& emitter, uint16_t property)
{
    emitter.loadSelf();
    callForProperty(emitter, getCfun(Routine::PropGetValue), property);
}

// --- Handlers

namespace {

// Whether nobody gets behind the list, as far as one sees it at its end.
bool endsWithReturn(const Statement* list)
{
    // Only the last statement counts. An if needs a return at the end of both its lists; without
    // an else the second is empty and gives false, as a loop at the end does. A needless false
    // only costs a push that is never reached.
    while (list && list->following)
        list = list->following;
    if (const auto* const branches = as<IfStatement>(list))
        return endsWithReturn(branches->body) && endsWithReturn(branches->otherwise);
    return list && list->is == NodeClass::Jump && list->kind == kind::Return;
}

}

void HandlerNode::generate(EmitContext& emitter)
{
    emitter.record(DebugKind::HandlerHeader, source);
    emitter.emit(OP_ENTER_ARGS, 4 * emitter.parameterCount());
    emitter.emit(OP_ENTER);
    // The variables must have their slots by now, for this is the size of the frame, rounded up to
    // a multiple of 4: 10 bytes become 12.
    if (const unsigned bytes = (emitter.frameBytes() + 3) & ~3u)
        reserve(emitter, bytes);
    emitter.clearVariablesRecord();
    initialiseVariables(emitter.unit);
    emitter.initialiseSlots();
    emitter.beginBody();

    scope.exit = {};
    generateBody(emitter);
    emitter.record(DebugKind::Statement, end);
    const bool answers = kind == kind::ToGet, isCommandWindow = emitter.unit.isCommandWindow();
    // A loop that didn't run may have held the only "return".
    if (answers && !isCommandWindow && !endsWithReturn(body))
        emitter.emit(OP_PUSH_DWORD, emptyValue.word);
    // A return comes in here with its answer on the stack, so the empty value must be pushed
    // before this point, and only for code that runs off the end. The command window's It is
    // loaded after it, so that both paths get it.
    emitter.place(scope.exit);
    if (isCommandWindow)
        emitter.loadIt();
    emitter.emit(answers ? OP_LEAVE_VALUE : OP_LEAVE);
    emitter.emit(answers ? OP_RETURN_VALUE : OP_RETURN);
    emitter.record(DebugKind::HandlerEnd, end);
}

// --- Messages

namespace {

// How long a message waits that is sent "when ...".
uint32_t queueOf(const Expression& when)
{
    const auto* const word = as<LiteralExpression>(&when);
    const auto* const variable = as<VariableNode>(&when);
    const std::string name(variable ? variable->name : word ? word->literal.text : std::string_view());
    if (!name.empty()) {
        if (SymLookupNumber(SYM_MESSAGES, name.c_str()) == (SYM_FOUND | uint16_t(ScriptMessage::Idle)))
            return 1;
        const uint32_t value = SymLookupNumber(SYM_VALUES, name.c_str());
        if (value == (SYM_FOUND | 289))
            return 2;
        if (value == (SYM_FOUND | 290))
            return 3;
    }
    throw CompileError{Mistake::Syntax, when.source};
}

}

void SendStatement::generate(EmitContext& emitter)
{
    const unsigned mode = kind == kind::SendNotifyBefore ? 4 : kind == kind::SendNotifyAfter ? 8 : 0;
    const HandlerNode* const handler = emitter.unit.handler;
    const std::string_view name =
        computed ? std::string_view() : static_cast<LiteralExpression*>(message)->literal.text;
    checkArguments(operands);

    emitter.recordStatement(source);
    if (window) {
        // The viewer lies under everything pushed from here on and is stored back by the last
        // instruction of this method, so the code between must leave the stack level.
        emitter.loadSpecial(viewerSlot);
        window->generate(emitter);
        emitter.emit(OP_STORE_SPECIAL, windowSlot);
    }
    const unsigned bytes = valueBytes * pushReversed(emitter, operands, Lists::Copied);
    const bool forwardsValue = kind == kind::ForwardMessage && handler && handler->kind == kind::ToSet;
    // A handler that sets a property passes on a value even when the statement gives none. This
    // empty one isn't counted in bytes.
    if (forwardsValue && !operands)
        emitter.emit(OP_PUSH_DWORD, emptyValue.word);

    // Where the search for a handler begins, and on top whom the message addresses.
    if (target) {
        target->generate(emitter);
        emitter.emit(OP_DUPLICATE, valueBytes);
    } else if (kind == kind::ForwardMessage) {
        if (handler && handler->kind == kind::ToGet)
            throw CompileError{Mistake::ForwardInGet, source};
        if (handler && handler->isNotify())
            throw CompileError{Mistake::ForwardInNotify, source};
        // The search goes on at the owner of the script, but the message still addresses the
        // original target. With an explicit target, or self, both are the same object and it is
        // simply duplicated.
        loadObjectAbove(emitter, numberOf(Property::ScriptOwner));
        emitter.loadTarget();
    } else {
        kind == kind::SendSystem ? emitter.emit(OP_PUSH_DWORD, noValue.word) : emitter.loadSelf();
        emitter.emit(OP_DUPLICATE, valueBytes);
    }

    if (forwardsValue) {
        // The first argument is the value to set.
        if (computed)
            throw CompileError{Mistake::Syntax, message->source};
        // Of three operands with 4 bytes each, the first is the value and the other 8 bytes are
        // arguments. With none, the empty value pushed above stands in and 0 remain.
        sendAccessor(emitter, name, Accessor::Set, bytes ? bytes - valueBytes : 0);
    } else if (when) {
        // A waiting message is queued with its name as a value, even when the name is known here,
        // so neither its number nor mode plays a part.
        message->generate(emitter);
        emitter.emit(OP_PUSH_DWORD, queueOf(*when));
        emitter.pushSmallInteger(bytes);
        emitter.emit(OP_QUEUE_MESSAGE);
    } else {
        if (computed) {
            message->generate(emitter);
            emitter.emit(OP_SEND_NAMED_BY_VALUE, mode);
        } else if (const uint32_t number = messageNumber(name); number != UINT32_MAX) {
            // The mode keeps the low byte and the number lies above it: message 5 with mode 4
            // gives 0x504.
            emitter.emit(OP_SEND_NUMBERED, mode | number << 8);
        } else {
            emitter.emit(OP_SEND_NAMED, emitter.nameLiteral(name, uint8_t(mode)), mode);
        }
        emitter.pushSmallInteger(bytes);
        emitter.emit(OP_CALL_LOCAL);
    }
    if (window)
        emitter.emit(OP_STORE_SPECIAL, viewerSlot);
}

void ForwardStatement::generate(EmitContext& emitter)
{
    emitter.recordStatement(source);
    const HandlerNode* const handler = emitter.unit.handler;
    if (!handler)
        return;
    if (handler->isNotify())
        throw CompileError{Mistake::ForwardInNotify, source};
    if (kind == kind::ForwardSystem)
        emitter.emit(OP_PUSH_DWORD, noValue.word);
    else
        loadObjectAbove(emitter,
                        kind == kind::ForwardParent ? numberOf(Property::Parent) : numberOf(Property::ScriptOwner));
    emitter.loadTarget();

    // A property handler has no message to pass on, so its name is sent with the accessor it
    // serves. The answer of a get goes to It, for the statement itself has no result.
    if (handler->kind != kind::ToHandle) {
        const Accessor accessor = handler->kind == kind::ToGet ? Accessor::Get : Accessor::Set;
        emitter.emit(OP_FORWARD_ACCESSOR, emitter.nameLiteral(handler->name, uint8_t(accessor)), unsigned(accessor));
        if (accessor == Accessor::Get)
            emitter.storeIt();
        return;
    }
    if (const uint32_t number = messageNumber(handler->name); number != UINT32_MAX)
        emitter.emit(OP_SEND_NUMBERED, number << 8);
    else
        emitter.emit(OP_FORWARD_NAMED, emitter.nameLiteral(handler->name, 0), 0);
    // The arguments of the running handler are passed on as they are, so unlike in SendStatement
    // none are pushed or counted.
    emitter.emit(OP_CALL_LOCAL_WITH_ARGS);
}

// --- Variables, It, the command window

void VariableNode::emitSet(EmitContext& emitter, Store how)
{
    emitter.recordExpression(source);
    storeVariable(emitter, *variable, how);
}

void SpecialReference::emitGet(EmitContext& emitter, ResultUse result)
{
    // A discarded read emits nothing, unlike that of a user property, whose handler must still
    // run.
    if (result == ResultUse::Discarded)
        return;
    if (modified)
        reserve(emitter, numberBytes);
    if (!isStoreTarget())
        emitter.recordExpression(source);
    if (kind == kind::It) {
        emitter.loadIt();
        emitter.convert(type::Value, produced());
    } else {
        callRoutine(emitter, Routine::CommandWindowGet, 0, produced());
    }
}

void SpecialReference::emitSet(EmitContext& emitter, Store)
{
    if (kind == kind::It) {
        emitter.recordExpression(source);
        emitter.storeIt();
    } else {
        callRoutine(emitter, Routine::CommandWindowSet);
    }
}

// --- Properties of the system and of objects

void SystemPropertyReference::emitGet(EmitContext& emitter, ResultUse result)
{
    if (!isStoreTarget())
        emitter.recordExpression(source);
    // Looked up before any code is emitted. No object lies on the stack, so a read before a write
    // has nothing to duplicate and needs only the gap for the sum.
    const Cfun& routine = known(environ ? environ->get : nullptr, Mistake::PropertyNotReadable, source);
    if (modified)
        reserve(emitter, numberBytes);
    callForProperty(emitter, routine, number, storedType(), produced(), result);
}

void SystemPropertyReference::emitSet(EmitContext& emitter, Store)
{
    emitter.recordExpression(source);
    callForProperty(emitter, known(environ ? environ->set : nullptr, Mistake::PropertyNotSettable, source), number);
}

namespace {

struct TextAttribute {
    uint16_t property;
    Routine get, set;
};

// StrokeColor and RgbStroke share their routines; the property number that callForProperty pushes
// last tells them apart.
constexpr TextAttribute textAttributes[] = {
    {numberOf(Property::FontFace), Routine::ChunkFontFaceGet, Routine::ChunkFontFaceSet},
    {numberOf(Property::FontSize), Routine::ChunkFontSizeGet, Routine::ChunkFontSizeSet},
    {numberOf(Property::FontStyle), Routine::ChunkFontStyleGet, Routine::ChunkFontStyleSet},
    {numberOf(Property::StrokeColor), Routine::ChunkRangeNumberGet, Routine::ChunkRangeNumberSet},
    {numberOf(Property::RgbStroke), Routine::ChunkRangeNumberGet, Routine::ChunkRangeNumberSet},
    {numberOf(Property::Graphic), Routine::ChunkGraphicGet, Routine::ChunkGraphicSet},
};

const Cfun& routineOf(const PropertyReference& reference, Use use)
{
    if (reference.isTextAttribute()) {
        for (const TextAttribute& attribute : textAttributes) {
            if (attribute.property == reference.property)
                return getCfun(use == Use::Read ? attribute.get : attribute.set);
        }
    }
    const PropertyEnviron* const environ = reference.environ;
    return use == Use::Read ? known(environ ? environ->get : nullptr, Mistake::PropertyNotReadable, reference.source)
                            : known(environ ? environ->set : nullptr, Mistake::PropertyNotSettable, reference.source);
}

}

void PropertyReference::emitContainer(EmitContext& emitter)
{
    // Text attributes leave a text on the stack, other properties an object. emitGet duplicates
    // textBytes or valueBytes by the same test, so the two must agree.
    if (isTextAttribute()) {
        pushObjectText(emitter, *static_cast<Reference*>(object));
        return;
    }
    if (object->isCommandWindowRef())
        emitter.recordExpression(object->source);
    routinecode::pushObject(emitter, object, type::PropObject);
}

void PropertyReference::emitGet(EmitContext& emitter, ResultUse result)
{
    const Cfun& routine = routineOf(*this, Use::Read);
    emitContainer(emitter);
    if (!isStoreTarget())
        emitter.recordExpression(source);
    keepForWriting(emitter, *this, isTextAttribute() ? textBytes : valueBytes);
    callForProperty(emitter, routine, property, storedType(), produced(), result);
}

void PropertyReference::emitSet(EmitContext& emitter, Store)
{
    emitter.recordExpression(source);
    callForProperty(emitter, routineOf(*this, Use::Store), property);
}

void ContentsReference::emitContainer(EmitContext& emitter) { object->generate(emitter); }

void ContentsReference::emitGet(EmitContext& emitter, ResultUse result)
{
    emitContainer(emitter);
    if (!isStoreTarget())
        emitter.recordExpression(source);
    keepForWriting(emitter, *this, valueBytes);
    callForProperty(emitter, *FindPropertyEnviron(numberOf(Property::Text))->get, numberOf(Property::Text),
                    storedType(), produced(), result);
}

void ContentsReference::emitSet(EmitContext& emitter, Store)
{
    emitter.recordExpression(source);
    callForProperty(emitter, *FindPropertyEnviron(numberOf(Property::Text))->set, numberOf(Property::Text));
}

// --- Properties that handlers serve, and functions of scripts

void UserPropertyReference::emitContainer(EmitContext& emitter)
{
    checkArguments(operands);
    pushReversed(emitter, operands, Lists::Copied);
    // With no arguments this stands in their place. emitSet drops it under the same condition, so
    // both tests must change together.
    if (!operands && mustBeReadFirst())
        emitter.emit(OP_PUSH_BYTE, 0);
    if (!isStoreTarget()) {
        object->generate(emitter);
        return;
    }
    // Found once, and kept until the value is there.
    const int slot = emitter.unit.scratchSlot(CompileUnit::UserPropertySlot);
    // The cell holds noValue while the object's code runs, and the object afterwards. emitGet and
    // emitSet load it from there, because by then other things lie on the stack.
    emitter.emit(OP_PUSH_DWORD, noValue.word);
    emitter.storeCell(slot, valueBytes);
    object->generate(emitter);
    emitter.storeCell(slot, valueBytes);
}

void UserPropertyReference::emitGet(EmitContext& emitter, ResultUse result)
{
    const unsigned bytes = valueBytes * operandCount();
    emitContainer(emitter);
    if (!isStoreTarget())
        emitter.recordExpression(source);
    // The call uses up the arguments, so the write needs a copy of them. Without any, only the gap
    // for the sum is left to make.
    if (bytes)
        keepForWriting(emitter, *this, bytes);
    else if (modified)
        reserve(emitter, numberBytes);
    if (isStoreTarget())
        emitter.loadCell(emitter.unit.scratchSlot(CompileUnit::UserPropertySlot), valueBytes);
    emitter.emit(OP_DUPLICATE, valueBytes);
    sendAccessor(emitter, name, Accessor::Get, bytes);
    if (requested != type::Array)
        emitter.emit(OP_REJECT_ARRAY);
    // The handler must run even when nobody wants its answer, so the value is dropped after the
    // call.
    if (result == ResultUse::Discarded)
        drop(emitter, valueBytes);
    else if (produced() != type::Array)
        emitter.convert(type::Value, produced());
}

void UserPropertyReference::emitSet(EmitContext& emitter, Store)
{
    emitter.recordExpression(source);
    emitter.loadCell(emitter.unit.scratchSlot(CompileUnit::UserPropertySlot), valueBytes);
    emitter.emit(OP_DUPLICATE, valueBytes);
    sendAccessor(emitter, name, Accessor::Set, valueBytes * operandCount());
    if (!operands && mustBeReadFirst())
        drop(emitter, valueBytes);
}

// --- Elements of arrays

namespace {

// With the number of indexes: elements must be there.
unsigned indexWord(const ElementReference& element)
{
    // Two indexes into an array with dimensions give 0x102, without dimensions or extra 0x002. The
    // count must fit the low byte.
    return (element.variable.dimensions || element.variable.extra ? 0x100 : 0) + element.operandCount();
}

}

void ElementReference::emitContainer(EmitContext& emitter)
{
    // The indexes go first, then their word, then the array. For a store the array moves to its
    // cell, so that the indexes and the word lie on top, ready to be duplicated.
    pushReversed(emitter, operands, Lists::Shared);
    emitter.pushSmallInteger(indexWord(*this));
    array->generate(emitter);
    if (isStoreTarget())
        emitter.storeCell(emitter.unit.scratchSlot(CompileUnit::ElementSlot), valueBytes);
}

void ElementReference::emitGet(EmitContext& emitter, ResultUse result)
{
    const Cfun& routine = *getCfun(variable.arrayRoutine);
    const bool byAddress = routine.flags & CFUN_RESULT_BY_ADDRESS;
    // With two indexes of 4 bytes, indexBytes is 12, the index word included, and bytes is 16 with
    // the array.
    const unsigned indexBytes = valueBytes * (operandCount() + 1);
    const unsigned bytes = indexBytes + valueBytes;

    // Such a routine writes its result through an address, and the room for it must lie under the
    // arguments, so it is reserved before they are pushed. When a write follows, the room is made
    // further down, above the indexes kept for that write.
    if (byAddress && !mustBeReadFirst())
        reserve(emitter, stackBytes(declaredType));
    emitContainer(emitter);
    if (!isStoreTarget())
        emitter.recordExpression(source);
    if (mustBeReadFirst()) {
        // The value that is read may need the same room as the one to be written.
        const unsigned room = modified || byAddress ? numberBytes : 0;
        if (room)
            reserve(emitter, room);
        // With 12 bytes of indexes and a room of 16, 28 bytes are duplicated and 16 dropped, which
        // leaves 12, the room, and a copy of 12. The lower 12 wait for emitSet.
        duplicate(emitter, indexBytes + room);
        if (room)
            drop(emitter, room);
    }
    if (isStoreTarget())
        emitter.loadCell(emitter.unit.scratchSlot(CompileUnit::ElementSlot), valueBytes);
    // The arguments take up bytes, so this far from the top lies the room reserved for the result.
    // The address is an argument too and adds valueBytes to the call.
    if (byAddress)
        emitter.emit(OP_PUSH_STACK_ADDRESS, bytes);

    emitter.emitCall(Opcode(routine.kind), routine.id, bytes + (byAddress ? valueBytes : 0));
    if (result == ResultUse::Discarded) {
        drop(emitter, declaredType < 0 ? stackBytes(declaredType) : valueBytes);
        return;
    }
    if (declaredType >= 0 && !beginsAsNull(declaredType))
        emitter.convert(type::Value, declaredType);
    // The number was read into the gap where the sum belongs. The copy is used up by the
    // calculation, and the lower one keeps the room.
    if (modified && byAddress)
        emitter.emit(OP_DUPLICATE, numberBytes);
    emitter.convert(beginsAsNull(declaredType) ? +type::Value : declaredType, produced());
}

void ElementReference::emitSet(EmitContext& emitter, Store)
{
    emitter.recordExpression(source);
    emitter.loadCell(emitter.unit.scratchSlot(CompileUnit::ElementSlot), valueBytes);
    // The writer follows the reader in the numbering. Its arguments are the value, the indexes,
    // their word and the array: 4 + 4 * (2 + 2) = 20 bytes for a script value at two indexes.
    const Cfun& routine = *getCfun(variable.arrayRoutine + 1u);
    const unsigned value = declaredType < 0 ? stackBytes(declaredType) : valueBytes;
    emitter.emitCall(Opcode(routine.kind), routine.id, value + valueBytes * (operandCount() + 2));
}

}
