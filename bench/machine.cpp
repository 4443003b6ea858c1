// How fast scripts run, written as the compiler writes them. For comparison, on the
// machine where these were tuned:
//
//                  here      Lua 5.4     tclsh 8.6
//     nestedLoops  2.8 ms    3.3 ms
//     recursion    11.9 ms   11.8 ms
//     sieve        1.45 ms   1.5 ms
//     characters   17 us                 73 us
//     joins        30 us                  68 us (append), 86 us ("$t$i,")
//     items        30 us                  94 us (split once)
//     lists        0.4 ms                0.84 ms

#include "base/value/array.h"
#include "compiler/block.h"
#include "compiler/routines.h"
#include "runtime/interp/inner/services.h"
#include "runtime/interp/interp.h"

#include <benchmark/benchmark.h>

#include <map>

using namespace compiler;
using interp::environment;

namespace {

// A small assembler: the methods append instructions and return the object, so that calls can be
// chained. Labels and jumps are only noted on the way, and load() fills in the distances, so a
// jump may name a label that comes later.
struct Code {
    std::vector<uint8_t> bytes;
    std::map<int, size_t> labels;
    std::vector<std::pair<size_t, int>> jumps;

    Code& op(Opcode opcode, int operand = 0)
    {
        bytes.push_back(opcode);
        // The table says how many operand bytes an opcode has, and the lowest goes first: -16 in
        // two bytes is F0 FF. An operand given to an opcode without one is ignored.
        for (unsigned i = 0; i < operandBytes(opcodes[opcode].operands); i++)
            bytes.push_back(uint8_t(operand >> 8 * i));
        return *this;
    }
    // The routine's table entry says which opcode calls it, so callers needn't know.
    Code& call(Routine routine) { return op(Opcode(getCfun(routine).kind), int(routine)); }
    Code& label(int number)
    {
        // The label means the next instruction to be appended.
        labels[number] = bytes.size();
        return *this;
    }
    Code& jump(Opcode opcode, int number)
    {
        // Notes the place of the operand, one byte behind the opcode. The operand itself is zero
        // until load().
        jumps.push_back({bytes.size() + 1, number});
        return op(opcode);
    }
    // Into memory that scripts can run in.
    Addr32 load()
    {
        // The end instruction takes three bytes, so its operand is the length of the code
        // including itself.
        op(OP_END, int(bytes.size()) + 3);
        // A distance counts from the end of the two-byte operand. With the operand at 11 and the
        // label at 20 it is 20 - 11 - 2 = 7, and 13 + 7 is 20. A jump back wraps: to 5 it is -8,
        // stored as 0xFFF8. Each label used must have been set, since a missing one counts as
        // zero.
        for (const auto& [at, number] : jumps)
            storeNumber<uint16_t>(&bytes[at], uint16_t(labels[number] - at - 2));
        // The literals start right behind the end instruction: two zero bytes, the name fib at
        // offset 2 and the text a at offset 6. The label arithmetic in recursion, characters and
        // joins depends on this layout.
        bytes.insert(bytes.end(), {0, 0, 'f', 'i', 'b', 0, 'a', 0});
        // The block is zeroed, so the header in front of the code is empty. The address returned
        // lies behind the header.
        auto* const memory = static_cast<uint8_t*>(GlobalLock(GlobalAlloc(GPTR, handlerHeaderBytes + bytes.size())));
        std::ranges::copy(bytes, memory + handlerHeaderBytes);
        return AddrOf(memory + handlerHeaderBytes);
    }
};

void start()
{
    // The library may call a benchmark function several times to find the number of rounds, and
    // they all share one machine, so it is started only once.
    if (environment.heap)
        return;
    environment.heap = HeapRegister(nullptr);
    interp::startMachine();
}

VALUE run(Addr32 code)
{
    SCRIPTCALLREC record;
    return PcodeRun(code, ScriptCallRecInit(&record));
}

Addr32 fib = 0;

//     step i from 1 to 1000
//         step j from 1 to 1000
//             n = n + j
void nestedLoops(benchmark::State& state)
{
    start();
    // Offsets from the frame. The variables are numbers of 16 bytes and the limits longs of 4,
    // which makes 56 bytes, the amount that OP_ADJUST_STACK reserves below.
    constexpr int n = -16, i = -32, j = -48, toI = -52, toJ = -56;
    Code code;
    // The end of a loop: the variable becomes a native long, is raised by one and stored as a
    // number again. It is then compared with the limit, and the loop goes on while the limit is at
    // least as large: 1000 still runs, 1001 doesn't. As the test comes last, the body runs at
    // least once.
    const auto step = [&](int variable, int to, int top) {
        code.op(OP_LOAD_LOCAL128, variable).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_INCREMENT_TOP)
            .op(OP_CONVERT_NATIVE, 7 | 0x83 << 8).op(OP_STORE_LOCAL128, variable)
            .op(OP_LOAD_LOCAL128, variable).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_LOAD_LOCAL32, to)
            .op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, top);
    };
    // The label comes after the starting values, so that jumping back doesn't set them again.
    const auto begin = [&](int variable, int to, int top) {
        code.op(OP_PUSH_NUMBER_BYTE, 1).op(OP_STORE_LOCAL128, variable).op(OP_PUSH_DWORD, 1000)
            .op(OP_STORE_LOCAL32, to).label(top);
    };
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -56).op(OP_PUSH_NUMBER_BYTE, 0).op(OP_STORE_LOCAL128, n);
    begin(i, toI, 1);
    begin(j, toJ, 2);
    // An addition needs room for its result first. Under the two numbers of 16 bytes lie 16
    // reserved bytes, whose address is 32 above the top of the stack. Add puts the sum there, and
    // it is on top when the store follows. The other arithmetic below works the same way.
    code.op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL128, n).op(OP_LOAD_LOCAL128, j).op(OP_PUSH_STACK_ADDRESS, 32)
        .call(Routine::Add).op(OP_STORE_LOCAL128, n);
    step(j, toJ, 2);
    step(i, toI, 1);
    code.op(OP_LOAD_LOCAL128, n).op(OP_FROM_NUMBER).op(OP_LEAVE_VALUE);
    const Addr32 address = code.load();
    for (auto _ : state)
        if (kindOf(run(address)) != KindLong)
            state.SkipWithError("wrong result");
    state.SetItemsProcessed(state.iterations() * 1000000);
}
BENCHMARK(nestedLoops)->Unit(benchmark::kMillisecond);

// In the script of an object, which every handler looks up first.
//     to get fib n
//         if n < 2
//             return n
//         end
//         return fib(n - 1) + fib(n - 2)
void recursion(benchmark::State& state)
{
    start();
    // The argument lies above the frame and so has a positive offset; the two locals lie below it.
    constexpr int n = 12, self = -4, target = -8, real = 40;
    Code code;
    // Appends one recursive call: it pushes n - less as the argument, sends the message to self
    // and turns the answer into a native number, ready for the addition. The two calls thus leave
    // their numbers one above the other.
    const auto call = [&](int less) {
        code.op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL32, n).op(OP_TO_NATIVE, real).op(OP_PUSH_NUMBER_BYTE, less)
            .op(OP_PUSH_STACK_ADDRESS, 32).call(Routine::Subtract).op(OP_FROM_NUMBER)
            .op(OP_LOAD_LOCAL32, self).op(OP_DUPLICATE, 4);
        // The name lies behind the code.
        code.jump(OP_JUMP, 9);
        // The jump was appended only so that load() fills in the distance to the name. Its opcode,
        // three bytes from the end, is now exchanged for the send, whose remaining operands
        // follow. The distance stays registered in jumps.
        code.bytes[code.bytes.size() - 3] = OP_SEND_ACCESSOR;
        code.bytes.insert(code.bytes.end(), {MessageGet, 4, 0});
        code.op(OP_REJECT_ARRAY).op(OP_TO_NATIVE, real);
    };
    // If n isn't less than 2 the code goes on at label 1, which reserves the room for the sum
    // before both calls. Otherwise n itself is loaded, and label 2 returns whichever value is on
    // top.
    code.op(OP_ENTER_ARGS, 4).op(OP_ENTER).op(OP_ADJUST_STACK, -8)
        .op(OP_LOAD_SPECIAL, 3).op(OP_STORE_LOCAL32, self).op(OP_LOAD_SPECIAL, 4).op(OP_STORE_LOCAL32, target)
        .op(OP_LOAD_LOCAL32, n).op(OP_TO_NATIVE, real).op(OP_PUSH_NUMBER_BYTE, 2).call(Routine::NumbersLess)
        .jump(OP_JUMP_IF_FALSE, 1).op(OP_LOAD_LOCAL32, n).jump(OP_JUMP, 2).label(1).op(OP_ADJUST_STACK, -16);
    call(1);
    call(2);
    code.op(OP_PUSH_STACK_ADDRESS, 32).call(Routine::Add).op(OP_FROM_NUMBER).jump(OP_JUMP, 2).label(2)
        .op(OP_LEAVE_VALUE).op(OP_RETURN_VALUE).label(9);
    // The label stood at the end of the code. Three more bytes take it over the end instruction,
    // to the two zero bytes in front of the name.
    code.labels[9] += 3;
    // Has to be set before the first send, because CdbScriptSearch hands out this address for the
    // calls from outside and for the recursive ones.
    fib = code.load();
    for (auto _ : state) {
        SCRIPTCALLREC record;
        const VALUE argument = makeValue(KindInteger, 27);
        // Which object this is doesn't matter, as CdbScriptSearch gives the same handler for all
        // of them.
        const VALUE button = makeValue(KindCdbGraphic, 5);
        // With fib(0) = 0 and fib(1) = 1, fib(27) is 196418. That takes 635,621 calls, so the time
        // is mostly that of sending.
        if (integerOf(ScriptSendProtectedByName(button, &argument, 1, MessageGet, "fib", ScriptCallRecInit(&record)))
            != 196418)
            state.SkipWithError("wrong result");
    }
}
BENCHMARK(recursion)->Unit(benchmark::kMillisecond);

//     local word array f[60000]
//     step i from 2 to 60000
//         f[i] = 1
//     step i from 2 to 60000
//         if f[i] = 1
//             c = c + 1
//             if i < 245
//                 step j from i * i to 60000 by i
//                     f[j] = 0
void sieve(benchmark::State& state)
{
    start();
    constexpr int c = -48, i = -64, j = -68, array = -4, element = -8, to = -12, toJ = -16, by = -20, down = -24;
    constexpr int numberToWord = 12 | 0x82 << 8, numberToLong = 13 | 0x83 << 8, longToNumber = 7 | 0x83 << 8;
    constexpr int longToWord = 4 | 0x82 << 8, wordToNumber = 3 | 0x03 << 8;
    constexpr int size = 60000, indexes = 0x101;
    VALUE numbers;
    const uint16_t sizes[] = {size};
    // One array serves all the rounds. The first loop of the script sets elements 2 to 60000 to 1
    // again, so the zeros of an earlier round don't matter.
    VALUEnewArray(&environment, &numbers, 42, 2, 1, sizes);
    Code code;
    const auto end = [&](int top) {
        code.op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, numberToLong).op(OP_INCREMENT_TOP)
            .op(OP_CONVERT_NATIVE, longToNumber).op(OP_STORE_LOCAL128, i)
            .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, numberToLong).op(OP_LOAD_LOCAL32, to)
            .op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, top);
    };
    // Stores a value in the array. The caller must have pushed the index as a word before, since
    // the code here only adds the array and the value.
    const auto set = [&](int value) {
        code.op(OP_PUSH_WORD, indexes).op(OP_LOAD_LOCAL32, array).op(OP_STORE_LOCAL32, element)
            .op(OP_PUSH_BYTE, value).op(OP_LOAD_LOCAL32, element).op(OP_CALL_ROUTINE, int(Routine::ArraySetWord) | 16 << 16);
    };
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -80).op(OP_PUSH_DWORD, int(numbers.word))
        .op(OP_STORE_LOCAL32, array).op(OP_PUSH_NUMBER_BYTE, 0).op(OP_STORE_LOCAL128, c);
    code.op(OP_PUSH_NUMBER_BYTE, 2).op(OP_STORE_LOCAL128, i).op(OP_PUSH_DWORD, size).op(OP_STORE_LOCAL32, to).label(1)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, numberToWord);
    set(1);
    end(1);
    // The second loop. An element that isn't 1 goes straight to label 3; for the others c is
    // raised. From 245 on there is nothing to strike out, because 245 * 245 = 60025 lies beyond
    // the array, while 244 * 244 = 59536 doesn't. For smaller i the inner loop gets i * i as its
    // start and i as its step. The flag down tells whether zero is at least the step, which is
    // false for each i here.
    code.op(OP_PUSH_NUMBER_BYTE, 2).op(OP_STORE_LOCAL128, i).label(2)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, numberToWord).op(OP_PUSH_WORD, indexes).op(OP_LOAD_LOCAL32, array)
        .op(OP_CALL_FUNCTION, int(Routine::ArrayGetWord) | 12 << 16).op(OP_CONVERT_NATIVE, wordToNumber)
        .op(OP_PUSH_NUMBER_BYTE, 1).call(Routine::NumbersEqual).jump(OP_JUMP_IF_FALSE, 3)
        .op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL128, c).op(OP_PUSH_NUMBER_BYTE, 1).op(OP_PUSH_STACK_ADDRESS, 32)
        .call(Routine::Add).op(OP_STORE_LOCAL128, c)
        .op(OP_LOAD_LOCAL128, i).op(OP_PUSH_NUMBER_BYTE, 245).call(Routine::NumbersLess).jump(OP_JUMP_IF_FALSE, 3)
        .op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL128, i).op(OP_LOAD_LOCAL128, i).op(OP_PUSH_STACK_ADDRESS, 32)
        .call(Routine::Multiply).op(OP_CONVERT_NATIVE, numberToLong).op(OP_STORE_LOCAL32, j)
        .op(OP_PUSH_DWORD, size).op(OP_STORE_LOCAL32, toJ)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, numberToLong).op(OP_DUPLICATE, 4).op(OP_STORE_LOCAL32, by)
        .op(OP_PUSH_DWORD, 0).op(OP_AT_LEAST).op(OP_STORE_LOCAL16, down);
    // Asks whether j is still within the limit, in the direction that down gives. It is used
    // before the first pass as well as after each step, so this loop may run no pass at all.
    const auto reaches = [&] {
        code.op(OP_LOAD_LOCAL32, j).op(OP_LOAD_LOCAL32, toJ).op(OP_LOAD_LOCAL16, down).call(Routine::LongStepReaches);
    };
    reaches();
    code.jump(OP_JUMP_IF_FALSE, 3).label(4).op(OP_LOAD_LOCAL32, j).op(OP_CONVERT_NATIVE, longToWord);
    set(0);
    code.op(OP_LOAD_LOCAL32, j).op(OP_LOAD_LOCAL32, by).call(Routine::AddLongs).op(OP_STORE_LOCAL32, j);
    reaches();
    // Label 3 is where all ways meet: struck out elements, values of i from 245 on and finished
    // inner loops.
    code.jump(OP_JUMP_IF_TRUE, 4).label(3);
    end(2);
    code.op(OP_LOAD_LOCAL128, c).op(OP_FROM_NUMBER).op(OP_LEAVE_VALUE);
    const Addr32 address = code.load();
    for (auto _ : state)
        if (integerOf(run(address)) != 6057)
            state.SkipWithError("wrong result");
}
BENCHMARK(sieve)->Unit(benchmark::kMillisecond);

//     step i from 1 to 900
//         if char i of s = "a"
//             n = n + 1
void characters(benchmark::State& state)
{
    start();
    constexpr int i = -32, n = -48, to = -4, text = -8;
    VALUE value;
    std::string letters;
    // Nine characters a hundred times make the 900 that the script looks at, with one letter a in
    // each nine, so the count has to be 100.
    for (int n = 0; n < 100; n++)
        letters += "abcdefgh ";
    newString(&environment, &value, letters);
    Code code;
    // Each pass takes character i out of the text and compares it with the literal a, whose
    // address is found by way of label 9. OP_CHUNK has the operand 0 for characters here, and 1
    // for items in items(). If they differ, label 2 skips the addition.
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -48).op(OP_PUSH_DWORD, int(value.word))
        .op(OP_STORE_LOCAL32, text).op(OP_PUSH_NUMBER_BYTE, 0).op(OP_STORE_LOCAL128, n).op(OP_PUSH_NUMBER_BYTE, 1).op(OP_STORE_LOCAL128, i).op(OP_PUSH_DWORD, 900)
        .op(OP_STORE_LOCAL32, to).label(1)
        .op(OP_LOAD_LOCAL32, text).op(OP_TO_NATIVE, 9).op(OP_TEXT_OF_STRING)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, 12 | 0x80 << 8).op(OP_CHUNK, 0).op(OP_STRING_OF_TEXT)
        .op(OP_TO_NATIVE, 9).jump(OP_PUSH_POOL_ADDRESS, 9).call(Routine::TextsEqual).jump(OP_JUMP_IF_FALSE, 2)
        .op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL128, n).op(OP_PUSH_NUMBER_BYTE, 1).op(OP_PUSH_STACK_ADDRESS, 32)
        .call(Routine::Add).op(OP_STORE_LOCAL128, n).label(2)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_INCREMENT_TOP)
        .op(OP_CONVERT_NATIVE, 7 | 0x83 << 8).op(OP_STORE_LOCAL128, i)
        .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_LOAD_LOCAL32, to)
        .op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, 1).op(OP_LOAD_LOCAL128, n).op(OP_FROM_NUMBER).op(OP_LEAVE_VALUE).label(9);
    // The letter of the literals.
    code.labels[9] += 3 + 6;
    const Addr32 address = code.load();
    for (auto _ : state)
        if (integerOf(run(address)) != 100)
            state.SkipWithError("wrong result");
}
BENCHMARK(characters)->Unit(benchmark::kMicrosecond);

//     step i from 1 to 1000
//         t = t & i & ","
void joins(benchmark::State& state)
{
    start();
    // Here the locals are values of 4 bytes. The counter is kept as one too and converted whenever
    // it is needed as a text or as a long.
    constexpr int i = -4, t = -8, to = -12, textType = 9, longType = 44;
    Code code;
    const auto next = [&] { code.op(OP_LOAD_LOCAL32, i).op(OP_TO_NATIVE, longType); };
    const auto join = [&] { code.call(Routine::Concatenate); };
    // The text so far and the counter are both converted to texts and joined. That result is
    // converted again before the comma from the literals is joined to it, so each pass makes two
    // joins.
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -12).op(OP_PUSH_DWORD, int(emptyValue.word))
        .op(OP_STORE_LOCAL32, t).op(OP_PUSH_DWORD, int(makeValue(KindInteger, 1).word)).op(OP_STORE_LOCAL32, i)
        .op(OP_PUSH_DWORD, 1000).op(OP_STORE_LOCAL32, to).label(1)
        .op(OP_LOAD_LOCAL32, t).op(OP_TO_NATIVE, textType).op(OP_LOAD_LOCAL32, i).op(OP_TO_NATIVE, textType);
    join();
    code.op(OP_TO_NATIVE, textType).jump(OP_PUSH_POOL_ADDRESS, 9);
    join();
    code.op(OP_STORE_LOCAL_VALUE, t);
    // The counter is fetched twice, once to be raised and once, after the store, to be compared
    // with the limit.
    next();
    code.op(OP_INCREMENT_TOP).op(OP_FROM_NATIVE32, longType).op(OP_STORE_LOCAL32, i);
    next();
    code.op(OP_LOAD_LOCAL32, to).op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, 1).op(OP_LOAD_LOCAL32, t).op(OP_LEAVE_VALUE).label(9);
    code.labels[9] += 3 + 6;        // the letter of the literals
    const Addr32 address = code.load();
    for (auto _ : state) {
        const VALUE joined = run(address);
        // The numbers have 9 + 180 + 2700 + 4 = 2893 digits, and 1000 commas make it 3893.
        if (VALUEstringLENGTH(&environment, joined) != 3893)
            state.SkipWithError("wrong result");
        // Each round returns a new string, which would stay in the heap if it weren't freed.
        VALUEfree(&environment, joined);
    }
}
BENCHMARK(joins)->Unit(benchmark::kMicrosecond);

//     step i from 1 to 1000
//         n = n + item i of s
void items(benchmark::State& state)
{
    start();
    constexpr int n = -20, i = -24, to = -4, text = -28, real = 40;
    std::string digits;
    // The items run 1 to 9 and then 0. Ten of them add up to 45, so the thousand give 4500.
    for (int item = 1; item <= 1000; item++)
        digits += std::to_string(item % 10) + ",";
    VALUE value;
    newString(&environment, &value, digits);
    Code code;
    // The room for the sum and n are pushed before the item is looked up, so that the item's
    // number ends up on top as the second operand of Add. The counter is a plain long in this
    // script, which lets OP_INCREMENT_LOCAL raise it in place.
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -28).op(OP_PUSH_DWORD, int(value.word))
        .op(OP_STORE_LOCAL32, text).op(OP_PUSH_NUMBER_BYTE, 0).op(OP_STORE_LOCAL128, n).op(OP_PUSH_DWORD, 1)
        .op(OP_STORE_LOCAL32, i).op(OP_PUSH_DWORD, 1000).op(OP_STORE_LOCAL32, to).label(1)
        .op(OP_ADJUST_STACK, -16).op(OP_LOAD_LOCAL128, n).op(OP_LOAD_LOCAL32, text).op(OP_TO_NATIVE, 9)
        .op(OP_TEXT_OF_STRING).op(OP_LOAD_LOCAL32, i).op(OP_CONVERT_NATIVE, 4 | 0x82 << 8).op(OP_CHUNK, 1)
        .op(OP_STRING_OF_TEXT).op(OP_TO_NATIVE, real).op(OP_PUSH_STACK_ADDRESS, 32).call(Routine::Add)
        .op(OP_STORE_LOCAL128, n).op(OP_INCREMENT_LOCAL, i).op(OP_LOAD_LOCAL32, i).op(OP_LOAD_LOCAL32, to)
        .op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, 1).op(OP_LOAD_LOCAL128, n).op(OP_FROM_NUMBER).op(OP_LEAVE_VALUE);
    const Addr32 address = code.load();
    for (auto _ : state)
        if (integerOf(run(address)) != 4500)
            state.SkipWithError("wrong result");
}
BENCHMARK(items)->Unit(benchmark::kMicrosecond);

//     step i from 1 to 10000
//         push i onto lst
//     step i from 1 to 10000
//         pop lst into it
void lists(benchmark::State& state)
{
    start();
    constexpr int i = -32, to = -4, list = -8, it = -12;
    Code code;
    // Used before both loops, because the second needs the counter back at 1.
    const auto begin = [&](int top) {
        code.op(OP_PUSH_NUMBER_BYTE, 1).op(OP_STORE_LOCAL128, i).op(OP_PUSH_DWORD, 10000).op(OP_STORE_LOCAL32, to).label(top);
    };
    const auto end = [&](int top) {
        code.op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_INCREMENT_TOP)
            .op(OP_CONVERT_NATIVE, 7 | 0x83 << 8).op(OP_STORE_LOCAL128, i)
            .op(OP_LOAD_LOCAL128, i).op(OP_CONVERT_NATIVE, 13 | 0x83 << 8).op(OP_LOAD_LOCAL32, to)
            .op(OP_AT_LEAST).jump(OP_JUMP_IF_TRUE, top);
    };
    code.op(OP_ENTER_ARGS, 0).op(OP_ENTER).op(OP_ADJUST_STACK, -32).op(OP_PUSH_DWORD, int(emptyValue.word))
        .op(OP_STORE_LOCAL32, list);
    begin(1);
    // PushItem leaves the list with the new item on the stack, and it has to be stored again.
    code.op(OP_LOAD_LOCAL32, list).op(OP_LOAD_LOCAL128, i).op(OP_FROM_NUMBER).call(Routine::PushItem)
        .op(OP_STORE_LOCAL32, list);
    end(1);
    begin(2);
    // Only the item is stored here, not the list, so the script counts on PopItem shortening the
    // list in place.
    code.op(OP_LOAD_LOCAL32, list).call(Routine::PopItem).op(OP_STORE_LOCAL_VALUE, it);
    end(2);
    code.op(OP_LOAD_LOCAL32, it).op(OP_LEAVE_VALUE);
    const Addr32 address = code.load();
    for (auto _ : state)
        if (integerOf(run(address)) != 1)
            state.SkipWithError("wrong result");
}
BENCHMARK(lists)->Unit(benchmark::kMicrosecond);

}

// Found by the runtime library.
#pragma GCC visibility push(default)

int CdbScriptSearch(STATUS* status, uint16_t, MSGPACKET* packet)
{
    *status = 0;
    // The search succeeds for each object and message: whoever is asked first counts as the owner,
    // and the code is the handler built in recursion. It ignores the message's name, so only fib
    // may be sent.
    packet->handlerOwner = packet->searchFrom;
    packet->code = fib;
    packet->codeValid = true;
    return 1;
}

uint32_t handlerGeneration = 1;

#pragma GCC visibility pop

BENCHMARK_MAIN();
