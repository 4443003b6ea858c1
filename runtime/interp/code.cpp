// Translating compiled code, and keeping the translations.

#include "runtime/interp/inner/code.h"

#include "base/value/heap.h"
#include "runtime/interp/inner/calls.h"
#include "runtime/interp/inner/machine.h"

#include <memory>
#include <unordered_map>
#include <unordered_set>

using namespace compiler;

namespace interp {

// Turns compiled code in memory into arrays of decoded instructions, and keeps them by address.
// translate compares the bytes in memory with the copy that a translation was made from, and makes
// a new one when they differ. The maps own the translations, while recent, the open calls and
// runningCode merely point to them; therefore a translation that gives way to another moves to
// replaced until clean finds nobody using it. Beside these stands ownCode, built by makeOwnCode in
// a slot of its own, with default behaviours and a few stubs at fixed places.
Code* recent[recentCodes];
Code ownCode;

namespace {

std::unordered_map<Addr32, std::unique_ptr<Code>> codes;
std::vector<std::unique_ptr<Code>> replaced;        // may still be running
size_t cleanAt = 1024;
uint64_t uses = 0;
uint16_t ownSlot = 0;

constexpr unsigned messages = 319, behaviourBytes = 3;

// All that can be read from an address on, up to the longest code.
std::span<const uint8_t> bytesAt(Addr32 address)
{
    uint32_t length = 0;
    // Finds the length by halving steps instead of trying each byte. With 10 readable bytes, step
    // 8 fits, 4 would make 12, 2 makes 10, and 1 would make 11.
    for (uint32_t step = slotBytes; step; step /= 2)
        if (InRegion(address, length + step))
            length += step;
    return {static_cast<const uint8_t*>(PtrOf(address)), length};
}

// Checks nothing itself: operands and jump targets are trusted because checkCode has accepted the
// code before. The index must be complete by now, since labels also point forward.
Instruction translateOne(const uint8_t* code, uint16_t at, const std::vector<uint16_t>& index)
{
    const uint8_t op = code[at];
    const uint8_t* const operand = code + at + 1;
    const uint16_t next = uint16_t(at + opcodes[op].length());
    const auto word = [&](int from) { return loadNumber<uint16_t>(operand + from); };
    Instruction made{.op = op};
    switch (opcodes[op].operands) {
    case Operands::None:
        if (op == OP_CALL_LOCAL || op == OP_CALL_LOCAL_WITH_ARGS)
            made.value = next;
        break;
    case Operands::Byte:
    case Operands::Type:
        made.value = *operand;
        break;
    case Operands::Word:
        made.value = word(0);
        break;
    case Operands::Dword:
        made.value = loadNumber<int32_t>(operand);
        break;
    case Operands::Qword:
        // Eight bytes don't fit the value, so it holds their offset in the code instead.
        made.value = at + 1;
        break;
    case Operands::Frame:
    case Operands::StackOffset:
        made.a = int16_t(word(0));
        break;
    case Operands::Label:
        made.value = next + int16_t(word(0));
        // Jumps count instructions, not bytes. At 10, with three bytes and a distance of 7, the
        // target is byte 20; if index[20] is 9 and index[10] is 4, the value becomes 5. The three
        // exceptions keep the byte offset.
        if (op != OP_PUSH_CODE_ADDRESS && op != OP_PUSH_CODE_OFFSET && op != OP_PUSH_LABEL_ADDRESS)
            made.value = index[size_t(made.value)] - index[at];
        break;
    case Operands::PoolLabel:
        made.value = next + word(0);
        break;
    case Operands::SizesAndCheck:
        made.a = *operand;
        made.value = operand[1];
        break;
    case Operands::FrameAndOffset:
        made.a = int16_t(word(0));
        made.value = int16_t(word(2));
        break;
    case Operands::FrameAndName:
        made.a = int16_t(word(0));
        made.value = at + 5 + word(2);
        break;
    case Operands::FrameOffsetAndName:
        made.a = int16_t(word(0));
        made.value = Instruction::pair(int16_t(word(2)), int16_t(at + 7 + word(4)));
        break;
    case Operands::Routine:
        // The size of the arguments is looked up now, once for the life of the translation.
        made.a = int16_t(getCfun(word(0))->argumentBytes());
        made.value = word(0);
        break;
    case Operands::RoutineAndBytes:
        made.a = operand[2];
        made.value = word(0);
        break;
    case Operands::ModeAndNumber:
        made.a = *operand;
        made.value = word(1);
        break;
    case Operands::NameAndMode:
        made.a = operand[2];
        // The name's distance counts from behind the word, at + 3, and not from the end of the
        // instruction, which has a mode byte more.
        made.value = at + 3 + word(0);
        break;
    case Operands::NameModeAndBytes:
        made.a = operand[2];
        made.value = Instruction::pair(int16_t(word(3)), int16_t(at + 3 + word(0)));
        break;
    case Operands::Native:
        made.value = loadNumber<int32_t>(operand);
        break;
    }
    return made;
}

std::unique_ptr<Code> translateAll(Addr32 address)
{
    const std::span<const uint8_t> bytes = bytesAt(address);
    const CodeOrigin origin = IsLinkedStubPointer && IsLinkedStubPointer(address) ? CodeOrigin::Stub : CodeOrigin::Script;
    const Result<CheckedCode> checked = checkCode(bytes, origin);
    if (!checked)
        return nullptr;
    auto code = std::make_unique<Code>();
    code->address = address;
    code->bytes.assign(bytes.begin(), bytes.begin() + checked->length());
    code->index.assign(checked->length(), Code::none);
    // The first pass numbers the instructions; bytes within one keep Code::none. Only then can the
    // second pass resolve labels.
    for (uint32_t at = 0; at < checked->length(); at++) {
        if (!checked->startsAt(at))
            continue;
        code->index[at] = uint16_t(code->places.size());
        code->places.push_back(uint16_t(at));
    }
    code->instructions.reserve(code->places.size());
    for (const uint16_t at : code->places)
        code->instructions.push_back(translateOne(code->bytes.data(), at, code->index));
    return code;
}

// Forgets what was not used lately and is not running.
void clean()
{
    // Whatever is still pointed to must survive, or those pointers would dangle. Code that owns a
    // frame of the heap, or was among the last 64 or so uses, stays as well, though in replaced
    // only the pointers count.
    std::unordered_set<const Code*> live(std::begin(recent), std::end(recent));
    for (const Call& call : openCalls())
        live.insert(call.code);
    live.insert(runningCode);
    std::unordered_set<Addr32> owners;
    for (unsigned frame = 0; environment.heap && frame < environment.heap->frameCount; frame++)
        owners.insert(environment.heap->frames[frame].owner);
    std::erase_if(codes, [&](const auto& entry) {
        const Code* const code = entry.second.get();
        return !live.contains(code) && !owners.contains(code->address) && code->lastUse + 64 < uses;
    });
    std::erase_if(replaced, [&](const auto& code) { return !live.contains(code.get()); });
    // The limit grows with what is left, so that cleaning isn't repeated at each new translation:
    // 600 left give 1200, 100 give 1024.
    cleanAt = std::max<size_t>(1024, 2 * (codes.size() + replaced.size()));
}

}

Code* translate(Addr32 address)
{
    if (isOwnCode(address))
        return nullptr;
    const auto known = codes.find(address);
    Code* code = known == codes.end() ? nullptr : known->second.get();
    // The same address may hold other code by now, so the address alone proves nothing.
    if (!code || !InRegion(address, code->bytes.size())
        || std::memcmp(PtrOf(address), code->bytes.data(), code->bytes.size()) != 0) {
        // Cleaning comes before the new translation is entered: until it is in recent, nothing
        // would mark it as live.
        if (codes.size() + replaced.size() > cleanAt)
            clean();
        std::unique_ptr<Code> made = translateAll(address);
        if (!made)
            return nullptr;
        code = made.get();
        std::unique_ptr<Code>& entry = codes[address];
        // The old translation may be running further up, so it is set aside and not destroyed.
        if (entry)
            replaced.push_back(std::move(entry));
        entry = std::move(made);
    }
    code->lastUse = ++uses;
    return recent[(address >> 1) % recentCodes] = code;
}

Place findPlace(Addr32 address)
{
    if (isOwnCode(address))
        return {&ownCode, ownCode.at(address - ownCode.address)};
    // Asked before the map, because the running code may already have been replaced there.
    if (runningCode && runningCode->contains(address))
        return {runningCode, runningCode->at(address - runningCode->address)};
    const auto holder = std::ranges::find_if(codes, [&](const auto& entry) { return entry.second->contains(address); });
    Code* const code = holder == codes.end() ? nullptr : codeAt(holder->first);
    // codeAt may answer with another translation than the one found, perhaps a shorter one, so the
    // range is tested again.
    if (!code || !code->contains(address))
        return {};
    return {code, code->at(address - code->address)};
}

void relocateCodes(Addr32 from, Addr32 to, uint32_t length)
{
    std::vector<std::unique_ptr<Code>> moved;
    for (auto entry = codes.begin(); entry != codes.end();) {
        // The difference is unsigned: an address below from wraps to a huge number, so one
        // comparison tests both ends.
        if (entry->first - from < length) {
            moved.push_back(std::move(entry->second));
            entry = codes.erase(entry);
        } else {
            ++entry;
        }
    }
    for (const auto& code : replaced)
        if (code->address - from < length)
            code->address += to - from;
    std::ranges::fill(recent, nullptr);
    // Entered only after all have been taken out. Where the old and new ranges overlap, a code
    // could otherwise be moved twice or push aside one that has yet to move. The Code objects
    // themselves stay put, so pointers from open calls remain good.
    for (auto& code : moved) {
        code->address += to - from;
        std::unique_ptr<Code>& entry = codes[code->address];
        if (entry)
            replaced.push_back(std::move(entry));
        entry = std::move(code);
    }
}

// Destroys replaced translations too, so no call may still be running one. Afterwards the stubs
// are gone until makeOwnCode has run again.
void forgetCodes()
{
    std::ranges::fill(recent, nullptr);
    codes.clear();
    replaced.clear();
    if (ownSlot)
        SlotFree(ownSlot);
    ownSlot = 0;
    ownCode = {};
}

bool makeOwnCode()
{
    ownSlot = SlotAlloc(slotBytes);
    if (!ownSlot)
        return false;
    struct Row {
        uint16_t message, command;
        bool answers;
    };
    constexpr Row rows[] = {
#define BEHAVIOUR(message, command, answers) {message, command, answers},
#include "runtime/interp/behaviours.def"
    };
    Code& code = ownCode;
    // Each entry is one instruction of three bytes, the operand with its low byte first, so
    // instruction n starts at byte 3 * n.
    const auto add = [&](uint16_t op, uint16_t operand) {
        code.index.insert(code.index.end(), {uint16_t(code.places.size()), Code::none, Code::none});
        code.places.push_back(uint16_t(code.bytes.size()));
        code.instructions.push_back({.op = op, .value = operand});
        code.bytes.insert(code.bytes.end(), {uint8_t(op), uint8_t(operand), uint8_t(operand >> 8)});
    };
    for (unsigned message = 0; message < messages; message++) {
        const auto row = std::ranges::find(rows, message, &Row::message);
        // A message without a row still gets an entry; a gap would shift all behind it.
        if (row == std::end(rows))
            add(OP_NO_BEHAVIOUR, 0);
        else
            add(row->answers ? OP_FRAME_CALL_VALUE : OP_FRAME_CALL, row->command);
    }
    // The order of these four is fixed by the functions below: with 319 messages they start at
    // bytes 957, 960, 963 and 966.
    add(OP_EXIT_VALUE, 0);
    add(OP_EXIT, 0);
    add(OP_NOTIFY, 0);
    add(OP_PROPERTY_REQUEST, 0);
    code.address = uint32_t{ownSlot} << 16;
    std::memcpy(PtrOf(code.address), code.bytes.data(), code.bytes.size());
    return true;
}

Addr32 behaviourOf(uint16_t message)
{
    return message < messages ? ownCode.address + message * behaviourBytes : 0;
}

Addr32 notifyStub() { return ownCode.address + (messages + 2) * behaviourBytes; }
Addr32 propertyStub() { return ownCode.address + (messages + 3) * behaviourBytes; }
// These point into ownCode's vector, so they hold only until forgetCodes.
const Instruction* exitWithValue() { return &ownCode.instructions[messages]; }
const Instruction* exitWithoutValue() { return &ownCode.instructions[messages + 1]; }

}
