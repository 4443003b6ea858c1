// Texts that are put together from pieces.
//
// Most scripts make long texts that way, and would copy all that is there for each
// piece. A text in a variable may grow in place while no other place holds it. The
// value layer marks such texts; here the instructions are found that copy the value
// to somewhere else, and they take the mark away. A text that is only half joined
// grows too.

#include "base/value/convert.h"
#include "runtime/machine/inner/quickvalues.h"

#include <algorithm>
#include <bitset>
#include <cstring>

using namespace pcode;

namespace runtime {
namespace {

// Of JOIN_TEXTS, in a.
enum : int16_t {
    JoinHalfDone = 1,  // the result is a native text that the next one takes
    JoinOnto = 2,      // the first text is such a result
};
constexpr uint32_t spareOfJoin = 24;

bool loadsAsText(std::span<const Instruction> code, size_t i)
{
    return code[i].op == OP_LOAD_LOCAL32 && i + 1 < code.size() && code[i + 1].op == OP_TO_NATIVE
        && code[i + 1].value == KindString;
}

// Local variables that are used otherwise than by loading and storing 32 bits.
class OtherwiseUsed {
public:
    explicit OtherwiseUsed(std::span<const Instruction> code)
    {
        for (const Instruction& instruction : code)
            switch (instruction.op) {
            case OP_LOAD_LOCAL8:
            case OP_LOAD_LOCAL16:
            case OP_STORE_LOCAL8:
            case OP_STORE_LOCAL16:
            case OP_INCREMENT_LOCAL:
                add(instruction.a, 4);
                break;
            case OP_LOAD_LOCAL64:
            case OP_STORE_LOCAL64:
                add(instruction.a, 8);
                break;
            case OP_LOAD_LOCAL128:
            case OP_STORE_LOCAL96:
            case OP_STORE_LOCAL128:
                add(instruction.a, 16);
                break;
            case OP_LOCAL_ADDRESS:
            case OP_LOCAL_ADDRESS_B:
                words_.set();
            }
    }

    bool contains(int variable) const { return words_[wordOf(variable)]; }

private:
    static constexpr size_t wordOf(int place) { return size_t(place + 32768) / 4; }
    void add(int place, int bytes)
    {
        for (size_t word = wordOf(place); word <= wordOf(std::min(place + bytes - 1, 32767)); word++)
            words_.set(word);
    }

    std::bitset<16384> words_;
};

// Looks at what happens to a text that was pushed.
class Pushed {
public:
    Pushed(const Code& code, std::vector<Instruction>& instructions, std::span<const uint16_t> places)
        : code_(code), instructions_(instructions), places_(places)
    {
    }

    // The instruction that takes the text and the one above it, or 0. Behind it
    // there is another one that only comes next.
    size_t findTaker(size_t from, uint16_t taker) const
    {
        int above = 0;
        Literals literals{};
        for (size_t at = from; at + 1 < instructions_.size() && !isTarget(at) && !isTarget(at + 1); at++) {
            const Instruction& instruction = instructions_[at];
            if (above == 4 && instruction.op == taker)
                return at;
            const uint8_t* const bytes = &code_.bytes[places_[at]];
            if (!isStraight(*bytes) || reaches(instruction) > above)
                return 0;
            if (*bytes == OP_PUSH_BYTE || *bytes == OP_PUSH_WORD || *bytes == OP_PUSH_DWORD)
                literals = {uint32_t(instruction.value), literals[0], literals[1]};
            const Effect effect = effectOf(bytes, literals);
            if (effect.takes > above)
                return 0;
            above += effect.leaves - effect.takes;
        }
        return 0;
    }

    // Whether a statement that loads a variable as a text ends by storing that text
    // with more behind it. Then it is changed: the text stays in the variable, and
    // only what comes behind it is joined.
    bool changeStatement(size_t start)
    {
        const int variable = instructions_[start].a;
        if (isTarget(start + 1))
            return false;
        const auto change = [&](size_t last, int under) {
            const Instruction& next = instructions_[last + 1];
            if ((next.op != OP_STORE_LOCAL32 && next.op != OP_STORE_LOCAL_VALUE) || next.a != variable)
                return false;
            int texts = under ? 1 : 2;
            if (texts == 1 && instructions_[last - 2].op == OP_JOIN_TEXTS && isText(last - 1) && !isTarget(last - 1)) {
                instructions_[last - 2] = instructions_[last - 1] = {.op = OP_NOTHING};
                texts = 2;
            }
            instructions_[last] = {.op = OP_APPEND, .a = int16_t(variable), .value = Instruction::pair(texts, under)};
            instructions_[last + 1] = {.op = OP_NOTHING};
            return true;
        };
        if (start + 2 < instructions_.size() && instructions_[start + 2].op == OP_TEXT_OF_STRING) {
            const size_t put = findTaker(start + 3, OP_CHUNK_TARGET);
            return put && instructions_[put].value == 2 && change(put, sizeof(ChunkRecord) / 4);
        }
        const size_t first = findTaker(start + 2, OP_JOIN_TEXTS);
        size_t last = first;
        while (last && isText(last + 1))
            last = findTaker(last + 2, OP_JOIN_TEXTS);
        if (!last || !change(last, last == first ? 1 : 0))
            return false;
        if (last != first) {
            instructions_[first] = {.op = OP_DROP_UNDER};
            instructions_[first + 1] = {.op = OP_NOTHING};
        }
        return true;
    }

    // The result of a join that only another one takes grows.
    void changeJoin(size_t at)
    {
        const size_t next = isText(at + 1) && !isTarget(at + 1) ? findTaker(at + 2, OP_JOIN_TEXTS) : 0;
        if (next) {
            instructions_[at].a |= JoinHalfDone;
            instructions_[at + 1] = {.op = OP_NOTHING};
            instructions_[next].a |= JoinOnto;
        }
    }

    // Whether a text is joined before much else happens.
    bool isBrief(size_t at) const
    {
        if (!isText(at))
            return false;
        int above = 0;
        const size_t end = std::min(at + 12, instructions_.size());
        while (++at < end && !isTarget(at)) {
            switch (instructions_[at].op) {
            case OP_PUSH_POOL_ADDRESS:
            case OP_PUSH_CODE_ADDRESS:
            case OP_LOAD_LOCAL32:
                above++;
                break;
            case OP_NOTHING:
                break;
            case OP_TO_NATIVE:
                if (instructions_[at].value != KindString || above == 0)
                    return false;
                break;
            case OP_DROP_UNDER:
                above -= above != 0;
                break;
            case OP_APPEND:
                return above <= 1;
            case OP_JOIN_TEXTS:
                if (above <= 1)
                    return true;
                above--;
                break;
            default:
                return false;
            }
        }
        return false;
    }

private:
    bool isText(size_t at) const
    {
        return instructions_[at].op == OP_TO_NATIVE && instructions_[at].value == KindString;
    }
    bool isTarget(size_t at) const { return code_.checked.marks[places_[at]] & CheckedCode::Target; }

    // The next instruction runs next.
    static bool isStraight(uint8_t op)
    {
        return !(op >= OP_JUMP && op <= OP_JUMP_IF_NONZERO) && op != OP_JUMP_KEEPING_TRUE && op != OP_JUMP_TO_OFFSET
            && op != OP_JUMP_THROUGH_ADDRESS && op != OP_JUMP_TO_ADDRESS && op != OP_LEAVE && op != OP_LEAVE_VALUE
            && op != OP_RETURN && op != OP_RETURN_VALUE && op != OP_END;
    }

    // How far down it looks without taking anything.
    static int reaches(const Instruction& instruction)
    {
        return instruction.op == OP_DUPLICATE         ? instruction.value
            : instruction.op == OP_PUSH_STACK_ADDRESS ? instruction.a
            : instruction.op == OP_ADJUST_STACK       ? std::max<int>(instruction.a, 0)
                                                      : 0;
    }

    const Code& code_;
    std::vector<Instruction>& instructions_;
    std::span<const uint16_t> places_;
};

std::string_view textAt(Addr32 address)
{
    const char* const text = charactersAt(address);
    // Single characters are the pieces of many texts.
    return {text, !text[0] ? 0 : !text[1] ? 1 : strnlen(text, slotBytes)};
}

char* put(char* to, std::string_view piece)
{
    if (piece.size() == 1)
        *to = piece[0];
    else if (!piece.empty())
        std::memmove(to, piece.data(), piece.size());
    return to + piece.size();
}

// Behind the characters that a text in the heap has, for which it has room. A piece may be the text itself.
void addTo(char* object, std::string_view first, std::string_view second)
{
    char* const characters = object + lengthWord;
    char* const end = put(put(characters + load<uint16_t>(object), first), second);
    *end = 0;
    store(object, uint16_t(end - characters));
}

bool growsBy(const char* object, size_t bytes)
{
    const size_t length = object ? load<uint16_t>(object) + bytes : 0;
    return object && isGrowing(object) && lengthWord + length < roomOfObject(object) && length <= longestString;
}

}

void findAppends(const Code& code, std::vector<Instruction>& instructions, std::span<const uint16_t> places)
{
    if (!joinsInstructions)
        return;
    Pushed pushed(code, instructions, places);
    for (Instruction& instruction : instructions)
        if (instruction.op == OP_JOIN_TEXTS)
            instruction.a = 0;
    // A text that a handler runs shares its variables, and neither knows what the
    // other one does with them.
    const bool isHandler = !instructions.empty() && instructions[0].op == OP_ENTER_ARGS;
    const OtherwiseUsed others(instructions);
    std::vector<int16_t> growing;
    for (size_t i = 0; isHandler && i < instructions.size(); i++) {
        // Arguments can be passed on as a whole.
        const int16_t variable = instructions[i].a;
        if (loadsAsText(instructions, i) && variable < 0 && !others.contains(variable) && pushed.changeStatement(i))
            growing.push_back(variable);
    }
    for (size_t i = 0; i + 1 < instructions.size(); i++)
        if (instructions[i].op == OP_JOIN_TEXTS)
            pushed.changeJoin(i);
        else if (instructions[i].op == OP_LOAD_LOCAL32 && !loadsAsText(instructions, i)
                 && (!isHandler || std::ranges::find(growing, instructions[i].a) != growing.end()))
            instructions[i].op = OP_LOAD_SHARED;
        else if (pushed.isBrief(i))
            instructions[i].op = OP_BRIEF_TEXT;
}

// b: texts on top; c: words under them, which go too.
uint32_t* append(uint32_t* sp, Instruction i, VALUE* variable)
{
    Environment& env = environment;
    const std::string_view second = textAt(sp[0]), first = i.b() == 2 ? textAt(sp[1]) : std::string_view();
    if (char* const object = findText(*variable); growsBy(object, first.size() + second.size())) {
        addTo(object, first, second);
        return sp + i.b() + i.c();
    }
    const auto add = [&] {
        return appendToString(&env, variable, first, second, VALUEstringLENGTHex(&env, *variable) + 2 * spareOfJoin);
    };
    bool done;
    if (isString(*variable) || *variable == emptyValue) {
        done = add();
    } else {
        const HeapSection section(env.heap);
        done = VALUEas(&env, KindString, variable, *variable) && add();
    }
    return done ? sp + i.b() + i.c() : nullptr;
}

VALUE joinWithBlank(Addr32 first, Addr32 second)
{
    const std::string_view a = textAt(first), b = textAt(second);
    const size_t length = a.size() + 1 + b.size();
    VALUE joined;
    std::byte* const object = length <= longestString
        ? newObjectIn(newestFrame(), KindString, uint32_t(lengthWord + length + 1), &joined)
        : nullptr;
    if (!object)
        return {};
    store(object, uint16_t(length));
    *put(put(put(reinterpret_cast<char*>(object) + lengthWord, a), " "), b) = 0;
    return joined;
}

uint32_t* joinTexts(uint32_t* sp, Instruction i)
{
    Environment& env = environment;
    const std::string_view second = textAt(sp[0]);
    const bool isDone = !(i.a & JoinHalfDone);
    VALUE joined = i.a & JoinOnto ? HeapPointerToValue(env.heap, PtrOf(sp[1] - lengthWord)) : emptyValue;
    char* object = findText(joined);
    if (growsBy(object, second.size())) {
        addTo(object, {}, second);
    } else {
        const std::string_view first = textAt(sp[1]);
        const size_t length = first.size() + second.size();
        const size_t size = lengthWord + length + 1 + (isDone ? 0 : spareOfJoin + length / 2);
        if (length <= longestString)
            object = reinterpret_cast<char*>(
                newObjectIn(newestFrame(), KindString, uint32_t(std::min<size_t>(size, heapObjectLimit)), &joined));
        if (length > longestString || !object) {
            raiseError(SeverityNumber, length > longestString ? ScriptError::StringTooLong : ScriptError::NoMemory);
            return nullptr;
        }
        store(object, uint16_t{0});
        addTo(object, first, second);
    }
    setGrowing(object, !isDone);
    *++sp = !isDone ? AddrOf(object) + lengthWord : load<uint16_t>(object) ? joined.word : emptyValue.word;
    return sp;
}

}
