// Translating compiled code, and keeping the translations.

#include "runtime/machine/inner/code.h"

#include "base/model/handlercache.h"
#include "base/value/heap.h"
#include "runtime/machine/commands.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/shared/environment.h"

#include <map>
#include <memory>
#include <unordered_set>

using namespace pcode;

namespace runtime {

// Translations of compiled code are made here and kept by the address where the code lies.
// translate reuses one while the bytes at its address are unchanged; otherwise build decodes the
// checked code, joins runs of instructions into fewer ones and resolves the jumps. When control
// comes to a place that lies inside a joined instruction, placeIn goes on in a second, plain
// translation. A translation that is pushed out moves to replaced, because calls may still be
// running in it, until clean finds it idle. makeOwnCode must have run before addresses or exits in
// ownCode are asked for.
Code* recent[recentCodes];
Code ownCode;
bool joinsInstructions = true;

namespace {

// The ranges don't overlap, as keep pushes out whatever is in the way. holderOf relies on that.
std::map<Addr32, std::unique_ptr<Code>> codes;
std::vector<std::unique_ptr<Code>> replaced;  // may still be running

// Texts that handlers execute, the innermost last. Those that have ended go when the next one begins.
struct RunningText {
    // The frame that was current when the text began; enterText tells by it which texts have
    // ended.
    uint16_t level;
    Code* code;
};
std::vector<RunningText> texts;

// When kept and replaced translations together are more than this, translate cleans up first.
size_t cleanAt = 1024;
// Serves as a clock: translate counts it up and stamps the code with it, and clean compares the
// stamps.
uint64_t uses = 0;
uint16_t ownSlot = 0;

// In the own code, behind the calls of behaviours.
constexpr uint16_t ownInstructions[] = {OP_EXIT_VALUE, OP_EXIT, OP_NOTIFY, OP_PROPERTY_REQUEST};
// The number of an instruction in ownCode. With 100 behaviours OP_NOTIFY is number 102 and lies at
// byte 306.
size_t ownPlaceOf(uint16_t op)
{
    return behaviours.size() + size_t(std::ranges::find(ownInstructions, op) - ownInstructions);
}

// An opcode and a 16-bit operand, as makeOwnCode writes them.
constexpr unsigned behaviourBytes = 3;

// All that can be read from an address on, up to the longest code.
std::span<const uint8_t> bytesAt(Addr32 address)
{
    uint32_t length = 0;
    // Halved steps find the end without asking for each byte: of 20 readable bytes, the steps 16
    // and 4 are taken and the others refused.
    for (uint32_t step = slotBytes; step; step /= 2)
        if (InRegion(address, length + step))
            length += step;
    return {static_cast<const uint8_t*>(PtrOf(address)), length};
}

// Routines that the machine has instructions for.
uint16_t ownInstruction(uint16_t routine)
{
    // Loops end at the largest long only by these.
    if (!joinsInstructions && Routine(routine) != Routine::AddLongs && Routine(routine) != Routine::LongStepReaches)
        return 0;
    // 0 leaves the call as it is, so a routine without an instruction needs no case here.
    switch (Routine(routine)) {
    case Routine::Add:
        return OP_ADD;
    case Routine::Subtract:
        return OP_SUBTRACT;
    case Routine::Multiply:
        return OP_MULTIPLY;
    case Routine::Divide:
        return OP_DIVIDE;
    case Routine::IntegerDivide:
        return OP_INTEGER_DIVIDE;
    case Routine::Modulo:
        return OP_MODULO;
    case Routine::Decrement:
        return OP_PREVIOUS_NUMBER;
    case Routine::NumbersLess:
    case Routine::NumberBelow:
        return OP_LESS;
    case Routine::NumbersNotGreater:
        return OP_NOT_GREATER;
    case Routine::NumbersEqual:
        return OP_EQUAL;
    case Routine::Increment:
        return OP_NEXT_NUMBER;
    case Routine::AddLongs:
        return OP_ADD_LONGS;
    case Routine::Not:
        return OP_NOT;
    case Routine::LongStepReaches:
        return OP_LONG_REACHES;
    case Routine::NumberStepReaches:
        return OP_NUMBER_REACHES;
    case Routine::TextsEqual:
        return OP_TEXTS_EQUAL;
    case Routine::TextsNotEqual:
        return OP_TEXTS_DIFFER;
    case Routine::ValuesEqual:
        return OP_VALUES_EQUAL;
    case Routine::ValuesNotEqual:
        return OP_VALUES_DIFFER;
    case Routine::Concatenate:
        return OP_JOIN_TEXTS;
    case Routine::ConcatenateWithBlank:
        return OP_JOIN_WITH_BLANK;
    case Routine::IsEmpty:
        return OP_IS_EMPTY;
    case Routine::IsNotEmpty:
        return OP_IS_NOT_EMPTY;
    case Routine::GraphicByName:
        return OP_NAMED_OBJECT;
    case Routine::PushItem:
        return OP_PUSH_ITEM;
    case Routine::PopItem:
        return OP_POP_ITEM;
    case Routine::StackItemGet:
        return OP_LIST_ITEM;
    case Routine::ArrayGetWord:
        return OP_GET_WORD;
    case Routine::ArrayGetDword:
        return OP_GET_DWORD;
    case Routine::ArrayGetNumber:
        return OP_GET_NUMBER;
    case Routine::ArrayGetValue:
        return OP_GET_VALUE;
    case Routine::ArraySetWord:
        return OP_SET_WORD;
    case Routine::ArraySetDword:
        return OP_SET_DWORD;
    case Routine::ArraySetNumber:
        return OP_SET_NUMBER;
    case Routine::ArraySetValue:
        return OP_SET_VALUE;
    default:
        return 0;
    }
}

// Where the characters of the name lie that an instruction has behind the code; 0: it has none.
uint32_t placeOfName(const uint8_t* code, uint32_t at)
{
    constexpr uint32_t keyHead = 6, hash = 2;
    // The word at the operand counts from the byte after itself. For an instruction at 10 with its
    // word at 13, a value of 20 leads to 35, and behind a head of 6 bytes the characters begin at
    // 41.
    const auto behind = [&](uint32_t operand) { return at + operand + 2 + loadNumber<uint16_t>(code + at + operand); };
    switch (opcodes[code[at]].operands) {
    case Operands::FrameAndName:
        return behind(3) + keyHead;
    case Operands::FrameOffsetAndName:
        return behind(5) + keyHead;
    case Operands::NameAndMode:
    case Operands::NameModeAndBytes:
        return behind(1) + hash;
    default:
        return 0;
    }
}

// The view ends before the first zero byte, so one has to follow the characters.
std::string_view nameAt(const uint8_t* code, uint32_t place) { return reinterpret_cast<const char*>(code) + place; }

size_t lengthWithNames(std::span<const uint8_t> bytes, const CheckedCode& checked)
{
    // Names lie behind the code, and a translation depends on them too. For code of 40 bytes and a
    // name of 5 characters at 50 this gives 56, with the zero at its end.
    size_t length = checked.length();
    for (uint32_t at = 0; at < checked.length(); at++)
        if (const uint32_t name = checked.startsAt(at) ? placeOfName(bytes.data(), at) : 0)
            length = std::max(length, name + nameAt(bytes.data(), name).size() + 1);
    return length;
}

// Jumps keep the place of their target until all instructions are made.
Instruction translateOne(const uint8_t* code, uint16_t at)
{
    const uint8_t op = code[at];
    const uint8_t* const operand = code + at + 1;
    // Labels count from here, and not from the instruction itself: 3 bytes at 100 with the offset
    // -20 lead to 83.
    const uint16_t next = uint16_t(at + opcodes[op].length());
    const auto word = [&](int from) { return loadNumber<uint16_t>(operand + from); };
    Instruction made{.op = op};
    switch (opcodes[op].operands) {
    case Operands::None:
        // Where the caller goes on after the local call.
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
        // Only the place of the eight bytes is kept, and not their value.
        made.value = at + 1;
        break;
    case Operands::Frame:
    case Operands::StackOffset:
        made.a = int16_t(word(0));
        break;
    case Operands::Label:
        made.value = next + int16_t(word(0));
        break;
    case Operands::PoolLabel:
        // Without a sign, unlike a label: the pool lies behind the instruction.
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
        // The first half leads to the head of the name's entry, and not to its characters as
        // placeOfName does.
        made.value = Instruction::pair(at + 5 + word(2),
                                       joinsInstructions ? numberOfVariable(nameAt(code, placeOfName(code, at))) : 0);
        break;
    case Operands::FrameOffsetAndName:
        made.a = int16_t(word(0));
        made.value = Instruction::pair(int16_t(word(2)), int16_t(at + 7 + word(4)));
        break;
    case Operands::Routine:
        made.a = int16_t(getCfun(word(0))->argumentBytes());
        made.value = word(0);
        // Only a call of the routine's own kind is replaced; with any other opcode it stays a
        // call.
        if (const uint16_t own = op == getCfun(word(0))->kind ? ownInstruction(word(0)) : 0)
            made.op = own;
        break;
    case Operands::RoutineAndBytes:
        made.a = operand[2];
        made.value = word(0);
        if (const uint16_t own = op == getCfun(word(0))->kind ? ownInstruction(word(0)) : 0)
            made.op = own;
        break;
    case Operands::ModeAndNumber:
        made.a = *operand;
        made.value = word(1);
        break;
    case Operands::NameAndMode:
        made.a = operand[2];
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

bool isCallOf(const Instruction& i, Routine routine)
{
    return i.op == OP_CALL_FUNCTION_CALLEE_POPS && i.value == int(routine);
}

// build turns the values of these from places into distances. Opcodes between the two ends of the
// range therefore have to be jumps.
bool isJump(uint16_t op) { return (op >= OP_JUMP && op <= OP_JUMP_IF_NONZERO) || op == OP_JUMP_KEEPING_TRUE; }

// Mostly. There plain code looks whether it can go on in the joined one: a wrong guess costs time and nothing else.
bool endsStatement(uint16_t op)
{
    return op == OP_STORE_LOCAL128 || op == OP_STORE_LOCAL_VALUE || op == OP_STORE_SYSVAR || op == OP_JUMP_IF_FALSE
        || op == OP_STORE_LOCAL32 || op == OP_SET_VALUE || op == OP_CALL_LOCAL;
}

bool beginsAsZero(int type)
{
    return rangeOfType(type) != NoRange || type == TypeCode::Real || type == TypeCode::Logical || type == KindPoint
        || type == KindColor || type == KindRgbColor;
}

// Joined is what normally runs. Plain has an entry for each instruction of the code, so that it
// can be entered at all of them.
enum class Form { Joined, Plain };

// The bytes are the code with its names.
std::unique_ptr<Code> build(Addr32 address, std::span<const uint8_t> bytes, const CheckedCode& checked, Form form)
{
    auto code = std::make_unique<Code>();
    code->address = address;
    // bytes is the code alone, by which findPlace compares; named includes the names, and
    // translate compares that.
    code->bytes.assign(bytes.begin(), bytes.begin() + checked.length());
    code->named.assign(bytes.begin(), bytes.end());
    code->checked = checked;
    // Until the instructions are made, plain and places run in step: places[i] is the byte where
    // plain[i] begins. Whatever is dropped before then becomes OP_NOTHING and is not erased.
    std::vector<Instruction> plain;
    std::vector<uint16_t> places;
    for (uint32_t at = 0; at < checked.length(); at++)
        if (checked.startsAt(at)) {
            places.push_back(uint16_t(at));
            plain.push_back(translateOne(bytes.data(), uint16_t(at)));
        }

    // The places ascend, so a binary search finds the instruction that begins there.
    for (const uint32_t at : findTrespasses(bytes, checked))
        plain[size_t(std::ranges::lower_bound(places, at) - places.begin())] = {.op = OP_TRESPASS};

    const auto isTarget = [&](size_t i) { return (checked.marks[places[i]] & CheckedCode::Target) != 0; };
    findAppends(*code, plain, places);

    for (size_t i = 1; i < plain.size(); i++) {
        Instruction &maker = plain[i - 1], &taker = plain[i];
        // Control may come here without having passed the maker, so the two can't be treated as a
        // pair.
        if (isTarget(i))
            continue;
        // The beginning of a handler gives its parameters their types.
        if (maker.op == OP_LOAD_LOCAL32 && maker.a > 0 && taker.op == OP_CONVERT && i + 1 < plain.size()
            && plain[i + 1].op == OP_STORE_LOCAL32 && plain[i + 1].a == maker.a && beginsAsZero(taker.value))
            taker.value |= mayBeLeftOut;
        // Of a list, items are the elements that it has, and not those of its text.
        const bool makesText = maker.op == OP_TO_NATIVE && maker.value == KindString;
        if (makesText && isCallOf(taker, Routine::ItemCount)) {
            maker.value |= countsItems;
        } else if (makesText && taker.op == OP_TEXT_OF_STRING) {
            // OP_TEXT_OF_VALUE makes the text itself if the value is no list, so it does the work
            // of both.
            maker = {OP_TEXT_OF_VALUE};
            taker = {OP_NOTHING};
        }
        // One that was just made needs no copy, and a text is none.
        if (!joinsInstructions
            || (maker.op != OP_JOIN_TEXTS
                && (maker.op != OP_CALL_FUNCTION_B || maker.value != int(Routine::ListFromValues))))
            continue;
        if (taker.op == OP_COPY_IF_SHARED)
            taker.op = OP_NOTHING;
        else if (taker.op == OP_STORE_LOCAL_VALUE)
            taker.op = OP_STORE_LOCAL32;
    }

    // A jump to the end of the handler ends it.
    for (Instruction& jump : plain)
        if (const uint8_t there = jump.op == OP_JUMP && form == Form::Joined ? code->bytes[size_t(jump.value)] : 0;
            there == OP_LEAVE || there == OP_LEAVE_VALUE)
            jump = {.op = there};

    // Bytes where no made instruction begins keep none. By that placeIn sees that it needs the
    // plain translation.
    code->index.assign(checked.length(), Code::none);
    // Differs from index only where an OP_REJOIN stands in front. If that is instruction 5, jumps
    // go to 5 and pass it, while index says 6, so that whoever enters from outside doesn't meet it
    // first.
    std::vector<uint16_t> targets = code->index;  // where jumps to a place go
    // Joined jumps reach 32768 instructions.
    const bool joins = form == Form::Joined && joinsInstructions && plain.size() < 0x4000;
    const bool hasScratch = joins && leavesRoomForScratch(*code);
    std::vector<Instruction>& made = code->instructions;
    // end is the next target behind i and stays valid while i moves towards it. With targets at 0
    // and 6, joinFormula gets six instructions at 0 and four at 2.
    for (size_t i = 0, end = 0; i < plain.size();) {
        targets[places[i]] = uint16_t(made.size());
        if (form == Form::Plain && (isTarget(i) || (i > 0 && endsStatement(plain[i - 1].op))))
            made.push_back({.op = OP_REJOIN, .a = 0, .value = places[i]});
        code->index[places[i]] = uint16_t(made.size());
        // Nobody jumps into the middle of a joined instruction.
        for (end = std::max(end, i + 1); end < plain.size() && !isTarget(end);)
            end++;
        // The number of plain instructions that were used up; 0 if nothing could be joined.
        size_t used = joins ? joinFormula({&plain[i], end - i}, hasScratch, made) : 0;
        if (used == 0) {
            // An OP_NOTHING that is left out still has its entries in index and targets, which
            // lead to the next instruction made.
            if (!joins || plain[i].op != OP_NOTHING)
                made.push_back(joinsInstructions ? specialise(plain[i]) : plain[i]);
            used = 1;
        }
        // Everything made in this round gets the place of the first plain instruction it came
        // from.
        code->places.resize(made.size(), places[i]);
        i += used;
    }
    // Distances are known only now that all instructions are made. They count from the jump
    // itself: from instruction 10 to instruction 3 is -7. Runs end at targets so that these have
    // an entry.
    for (size_t i = 0; i < code->instructions.size(); i++) {
        Instruction& jump = code->instructions[i];
        if (isJump(jump.op))
            jump.value = targets[size_t(jump.value)] - int32_t(i);
        else if (isJoinedJump(jump.op))
            jump.value = Instruction::pair(jump.b(), targets[uint16_t(jump.c())] - int32_t(i));
    }
    return code;
}

std::unique_ptr<Code> translateAll(Addr32 address)
{
    const std::span<const uint8_t> bytes = bytesAt(address);
    const CodeOrigin origin = IsLinkedStubPointer(address) ? CodeOrigin::Stub : CodeOrigin::Script;
    // This has to come first: lengthWithNames and build read operands and names without looking
    // for the end of the bytes.
    const Result<CheckedCode> checked = checkCode(bytes, origin);
    if (!checked)
        return nullptr;
    auto code = build(address, bytes.first(lengthWithNames(bytes, *checked)), *checked, Form::Joined);
    code->folder = &folderOfCode(address);
    return code;
}

auto holderOf(Addr32 address)
{
    // Only the last code that begins at or before the address can contain it. With codes at 100
    // and 200, address 150 finds 200 here, and the one before it is asked.
    auto entry = codes.upper_bound(address);
    return entry != codes.begin() && std::prev(entry)->second->contains(address) ? std::prev(entry) : codes.end();
}

// Whatever was translated from this range is no longer there.
void pushOut(Addr32 address, size_t length)
{
    // A code may begin before the range and reach into it, so the holder of the first byte goes
    // too. A length of 1 removes just that holder.
    auto entry = holderOf(address);
    if (entry == codes.end())
        entry = codes.lower_bound(address);
    while (entry != codes.end() && entry->first < address + length) {
        // Otherwise the shortcut would still lead to the old translation.
        if (Code*& shortcut = recent[(entry->first >> 1) % recentCodes]; shortcut == entry->second.get())
            shortcut = nullptr;
        // Moved and not deleted: open calls may point to its instructions.
        replaced.push_back(std::move(entry->second));
        entry = codes.erase(entry);
    }
}

Code* keep(std::unique_ptr<Code> code)
{
    // Has to come before the assignment below, which would delete an older translation at the same
    // address even while it runs.
    pushOut(code->address, code->bytes.size());
    std::unique_ptr<Code>& entry = codes[code->address];
    entry = std::move(code);
    return entry.get();
}

void forgetWhatInstructionsKnow() { handlerGeneration++; }

// Forgets what was not used lately and is not running.
void clean()
{
    // What must stay: recent codes, and those of open calls, of the running code and of the texts.
    std::unordered_set<const Code*> live(std::begin(recent), std::end(recent));
    // A plain translation belongs to its joined one, so the owner is spared in its place.
    const auto spare = [&](const Code* code) { live.insert(code && code->joined ? code->joined : code); };
    for (const Call& call : openCalls())
        spare(call.code);
    spare(runningCode);
    for (const RunningText& text : texts)
        spare(text.code);
    // Codes at the addresses that own frames of the heap stay too, even if they haven't been used
    // for long.
    std::unordered_set<Addr32> owners;
    for (unsigned frame = 0; environment.heap && frame < environment.heap->frameCount; frame++)
        owners.insert(environment.heap->frames[frame].owner);
    std::erase_if(codes, [&](const auto& entry) {
        const Code* const code = entry.second.get();
        // At 500 uses, a code last used at 436 stays and one last used at 435 may go.
        return !live.contains(code) && !owners.contains(code->address) && code->lastUse + 64 < uses;
    });
    forgetWhatInstructionsKnow();
    // Age doesn't count here, as no address leads to these any more.
    std::erase_if(replaced, [&](const auto& code) { return !live.contains(code.get()); });
    // Doubled, so that many survivors don't cause a cleaning at each new translation: 900 of them
    // allow 1800.
    cleanAt = std::max<size_t>(1024, 2 * (codes.size() + replaced.size()));
}

}

#ifdef VELLUMIA_ASAN
[[gnu::no_sanitize_address]] bool liesAt(Addr32 address, std::span<const uint8_t> bytes)
{
    // Through volatile each byte is read singly, so the loop can't become a call of memcmp, which
    // the sanitizer would check in spite of the attribute.
    const volatile uint8_t* there = reinterpret_cast<const uint8_t*>(regionBase) + address;
    for (const uint8_t byte : bytes)
        if (*there++ != byte)
            return false;
    return true;
}
#endif

// Null for the own code, which has no entry in codes, and for code that fails its check.
Code* translate(Addr32 address)
{
    if (isOwnCode(address))
        return nullptr;
    const auto known = codes.find(address);
    Code* code = known == codes.end() ? nullptr : known->second.get();
    // Other code may have come to this address since. The region is asked first, because the
    // comparison reads as many bytes as were kept.
    if (!code || !InRegion(address, code->named.size()) || !liesAt(address, code->named)) {
        // Before the new code is made, so that it can't be among those thrown away.
        if (codes.size() + replaced.size() > cleanAt)
            clean();
        std::unique_ptr<Code> made = translateAll(address);
        if (!made)
            return nullptr;
        code = keep(std::move(made));
    }
    code->lastUse = ++uses;
    return recent[(address >> 1) % recentCodes] = code;
}

Place plainPlace(Code& code, uint32_t place)
{
    if (!code.plain) {
        // Made from the kept bytes and not from memory, where something else may lie by now. It
        // lives as long as its joined code.
        code.plain = build(code.address, code.named, code.checked, Form::Plain);
        code.plain->joined = &code;
    }
    // Copied each time, as enterText may have changed the folder since the plain code was made.
    code.plain->folder = code.folder;
    return {code.plain.get(), code.plain->at(place)};
}

Place placeIn(Code& code, uint32_t place)
{
    if (const Instruction* const next = code.at(place))
        return {&code, next};
    // Neither plain code nor the own code has a plain translation to turn to.
    return code.joined || &code == &ownCode ? Place() : plainPlace(code, place);
}

Place findPlace(Addr32 address)
{
    if (isOwnCode(address))
        return {&ownCode, ownCode.at(address - ownCode.address)};
    // The running code comes first and isn't compared with memory: it may have been replaced in
    // codes, and yet has to go on in its own translation.
    if (runningCode && runningCode->contains(address))
        return placeIn(*runningCode, address - runningCode->address);
    const auto holder = holderOf(address);
    if (holder == codes.end() || !liesAt(holder->first, holder->second->bytes))
        return {};
    return placeIn(*holder->second, address - holder->first);
}

bool enterText(Addr32 address)
{
    // texts holds joined codes, so a plain one is compared by its owner.
    const Code* const running = runningCode && runningCode->joined ? runningCode->joined : runningCode;
    // A text at this level or deeper has ended, unless it is the one running. At frame 3, those of
    // levels 4 and 3 go, and one of level 2 stays.
    while (!texts.empty() && texts.back().level >= environment.frame && texts.back().code != running) {
        const Code* const ended = texts.back().code;
        texts.pop_back();
        // Another code may have taken the address meanwhile; that one isn't pushed out.
        if (const auto entry = codes.find(ended->address); entry != codes.end() && entry->second.get() == ended)
            pushOut(ended->address, 1);
    }
    if (texts.size() >= heapFrames) {
        raiseError(SeverityNumber, ScriptError::NestedTooDeeply);
        return false;
    }
    const std::string* const folder = running ? running->folder : nullptr;
    // Even the same bytes are translated anew. A text still running at this address so keeps its
    // own Code, with its own folder.
    pushOut(address, 1);
    Code* const code = translate(address);
    if (!code) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return false;
    }
    // The text belongs to the folder of the code that executes it, and not to the one found for
    // its address.
    code->folder = folder;
    texts.push_back({environment.frame, code});
    return true;
}

void relocateCodes(Addr32 from, Addr32 to, uint32_t length)
{
    // All are taken out before the first is put back. The new range may overlap the old one, and
    // keep would push out codes that are still to be moved.
    std::vector<std::unique_ptr<Code>> moved;
    for (auto entry = codes.begin(); entry != codes.end();) {
        // The difference has no sign, so an address before from becomes a huge number and fails as
        // well: one comparison tests both ends.
        if (entry->first - from < length) {
            moved.push_back(std::move(entry->second));
            entry = codes.erase(entry);
        } else {
            ++entry;
        }
    }
    const auto move = [&](Code& code) {
        code.address += to - from;
        if (code.plain)
            code.plain->address = code.address;
    };
    // Replaced codes may be running and need their new address too. This comes before keep adds
    // moved ones to the list, which could otherwise be moved twice.
    for (const auto& code : replaced)
        if (code->address - from < length)
            move(*code);
    // The shortcuts are sorted by address and would be in the wrong places.
    std::ranges::fill(recent, nullptr);
    forgetWhatInstructionsKnow();
    for (auto& code : moved) {
        move(*code);
        keep(std::move(code));
    }
}

void forgetCodes()
{
    std::ranges::fill(recent, nullptr);
    forgetWhatInstructionsKnow();
    // Deletes translations without asking whether they run, unlike clean, so no call may go on in
    // them afterwards.
    codes.clear();
    replaced.clear();
    texts.clear();
    if (ownSlot)
        SlotFree(ownSlot);
    ownSlot = 0;
    // makeOwnCode appends to what is there and needs to begin with an empty one.
    ownCode = {};
}

bool makeOwnCode()
{
    ownSlot = SlotAlloc(slotBytes);
    if (!ownSlot)
        return false;
    Code& code = ownCode;
    const auto add = [&](uint16_t op, uint16_t operand) {
        // One entry for each byte, of which only the first leads to the instruction: the third
        // instruction has index[6] = 2.
        code.index.insert(code.index.end(), {uint16_t(code.places.size()), Code::none, Code::none});
        code.places.push_back(uint16_t(code.bytes.size()));
        code.instructions.push_back({.op = op, .value = operand});
        code.bytes.insert(code.bytes.end(), {uint8_t(op), uint8_t(operand), uint8_t(operand >> 8)});
    };
    for (uint16_t message = 0; message < behaviours.size(); message++) {
        const uint16_t call = behaviours[message].givesValue ? OP_FRAME_CALL_VALUE : OP_FRAME_CALL;
        // A behaviour without a command takes up its three bytes as well, so that the number of a
        // message is enough to find its address.
        add(behaviours[message].command ? call : uint16_t(OP_NO_BEHAVIOUR), message);
    }
    for (const uint16_t op : ownInstructions)
        add(op, 0);
    // The slot is the upper half of the address, and the code begins at offset 0 in it.
    code.address = uint32_t{ownSlot} << 16;
    std::memcpy(PtrOf(code.address), code.bytes.data(), code.bytes.size());
    return true;
}

Addr32 behaviourOf(uint16_t message)
{
    // Message 5 lies at offset 15; 0 means that there is no such behaviour.
    return message < behaviours.size() ? ownCode.address + message * behaviourBytes : 0;
}

Addr32 notifyStub() { return ownCode.address + uint32_t(ownPlaceOf(OP_NOTIFY)) * behaviourBytes; }
Addr32 propertyStub() { return ownCode.address + uint32_t(ownPlaceOf(OP_PROPERTY_REQUEST)) * behaviourBytes; }
// Points into ownCode, so it holds only until forgetCodes.
const Instruction* exitWithValue() { return &ownCode.instructions[ownPlaceOf(OP_EXIT_VALUE)]; }
const Instruction* exitWithoutValue() { return &ownCode.instructions[ownPlaceOf(OP_EXIT)]; }

}
