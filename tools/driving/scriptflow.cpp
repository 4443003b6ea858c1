// Instructions are steps, and all that is asked is which steps can follow which. Handlers that run texts as script are left
// alone, for such a text may use their variables.

#include "tools/driving/scriptflow.h"
#include "tools/driving/languagewords.h"

#include "common/globalblock.h"
#include "compiler/compiler.h"
#include "pcode/routines.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/driving.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
#include <set>

namespace driving {
namespace {

using namespace pcode;
using compiler::DebugKind;
using compiler::DebugRecord;

// Stands for no step and no statement. As an index it lies behind all steps, so reachedFrom can
// take both followers of a step unasked and drop this one, and the test `jump <= inside` in
// endOfLoop fails for it.
constexpr size_t none = SIZE_MAX;

// One instruction, known by its index in Handler::steps_. `operand` points into the compiled
// block, which therefore has to outlive the step.
struct Step {
    uint8_t op = 0;
    const uint8_t* operand = nullptr;
    size_t next = none, jump = none;  // the steps that may follow
    size_t statement = none;          // where in the text its statement begins
    int variable = 0;                 // its slot, if the step reads or sets one
    bool reads = false, sets = false;

    // Signed, because both slots and jump distances can be negative: a slot above 0 is a
    // parameter, and a jump back has a negative distance.
    int word() const { return loadNumber<int16_t>(operand); }
    // Of a literal behind the code, whose distance is the operand's first word.
    const char* textBehind(size_t more) const
    {
        // The distance counts from behind its own two bytes. A distance of 10 gives operand + 12,
        // and operand + 14 if `more` is 2, as findCalls asks when it wants a name.
        return reinterpret_cast<const char*>(operand) + 2 + loadNumber<uint16_t>(operand) + more;
    }
    bool pushesText() const { return op == OP_PUSH_CODE_ADDRESS || op == OP_PUSH_POOL_ADDRESS; }
    // Instructions that name no routine answer Routine(none), so callers can compare without
    // asking for the opcode first. Otherwise a slot or a distance in the same two bytes could pass
    // for a routine's number.
    Routine routine() const
    {
        return opcodes[op].operands == Operands::Routine || opcodes[op].operands == Operands::RoutineAndBytes
            ? Routine(word())
            : Routine(none);
    }
};

// An address lets other code change the variable unseen, so it counts as read and set, like an
// increment. findEndlessLoops relies on this to take such a variable as changed. Where no variable
// is touched, the slot stays 0.
void findVariable(Step& step)
{
    switch (step.op) {
    case OP_LOAD_LOCAL8:
    case OP_LOAD_LOCAL16:
    case OP_LOAD_LOCAL32:
    case OP_LOAD_LOCAL64:
    case OP_LOAD_LOCAL128:
        step.reads = true;
        break;
    case OP_STORE_LOCAL8:
    case OP_STORE_LOCAL16:
    case OP_STORE_LOCAL32:
    case OP_STORE_LOCAL64:
    case OP_STORE_LOCAL128:
    case OP_STORE_LOCAL_VALUE:
        step.sets = true;
        break;
    case OP_INCREMENT_LOCAL:
    case OP_LOCAL_ADDRESS:
    case OP_LOCAL_ADDRESS_B:
        step.reads = step.sets = true;
        break;
    default:
        return;
    }
    step.variable = step.word();
}

// Takes the opcodes from OP_JUMP to OP_JUMP_IF_NONZERO as one run. An opcode put between them
// would count as a jump, and its operand as a distance.
bool isJump(uint8_t op) { return (op >= OP_JUMP && op <= OP_JUMP_IF_NONZERO) || op == OP_JUMP_KEEPING_TRUE; }

// Behind these the next instruction isn't the next step. OP_JUMP goes on at its `jump`; where
// isJump doesn't take the opcode, the way ends with it.
bool goesElsewhere(uint8_t op)
{
    return op == OP_JUMP || op == OP_RETURN || op == OP_RETURN_VALUE || op == OP_JUMP_THROUGH_ADDRESS
        || op == OP_JUMP_TO_OFFSET || op == OP_JUMP_TO_ADDRESS;
}

// A conversion to a numeric type, whose code is the operand's first byte. The two colour types are
// left out, so a variable read where a colour is expected isn't marked as a number.
bool wantsNumber(const Step& step)
{
    return step.op == OP_TO_NATIVE && std::ranges::any_of(valueTypes, [&](const ValueTypeDescriptor& type) {
               return type.code == *step.operand && type.numeric() && &type != &valueType(type::Color)
                   && &type != &valueType(type::RgbColor);
           });
}

// Whether its result depends on nothing but what is on the stack.
bool isPlain(const Step& step)
{
    // Only routines that give the same answer for the same operands belong here. findEndlessLoops
    // takes a condition of plain steps for constant as long as its variables are, so a routine
    // that asks for something outside would bring false reports.
    constexpr Routine plain[] = {Routine::NumbersLess,
                                 Routine::NumbersNotGreater,
                                 Routine::NumbersEqual,
                                 Routine::ValuesEqual,
                                 Routine::ValuesNotEqual,
                                 Routine::TextsEqual,
                                 Routine::TextsNotEqual,
                                 Routine::IsEmpty,
                                 Routine::IsNotEmpty,
                                 Routine::Not,
                                 Routine::Add,
                                 Routine::Subtract,
                                 Routine::Multiply,
                                 Routine::Contains};
    constexpr uint8_t ops[] = {
        OP_PUSH_BYTE,        OP_PUSH_WORD,         OP_PUSH_DWORD,        OP_PUSH_QWORD,        OP_PUSH_NUMBER_BYTE,
        OP_PUSH_NUMBER_WORD, OP_PUSH_NUMBER_DWORD, OP_PUSH_CODE_ADDRESS, OP_PUSH_POOL_ADDRESS, OP_PUSH_STACK_ADDRESS,
        OP_ADJUST_STACK,     OP_LITERAL_STRING,    OP_LITERAL_DOUBLE,    OP_CONVERT,           OP_TO_NATIVE,
        OP_FROM_NATIVE16,    OP_FROM_NATIVE32,     OP_FROM_NATIVE64,     OP_FROM_NUMBER,       OP_CONVERT_NATIVE,
        OP_AT_LEAST};
    // Reading a variable counts too, because findEndlessLoops notes its slot and looks for changes
    // itself. An increment or an address doesn't, as it also sets.
    return (step.reads && !step.sets) || std::ranges::find(ops, step.op) != std::end(ops)
        || std::ranges::find(plain, step.routine()) != std::end(plain);
}

// The constructor decodes the instructions, links them and gives them statements and names; flow()
// then searches. Both work with indices into steps_, where n + 1 is the instruction behind n.
// flow() moves mistakes_ out, so call it once. The text, the records and the compiled bytes are
// only referred to and must outlive the object.
class Handler {
public:
    Handler(const CompiledBlockView::Handler& compiled, std::span<const DebugRecord> records, const std::string& text)
        : header_(compiled.header), name_(inSmallLetters(toUtf8(compiled.name))), text_(text), records_(records)
    {
        const auto* const code = reinterpret_cast<const uint8_t*>(compiled.bytes.data()) + handlerHeaderBytes;
        // Offsets count from the first instruction behind the header, for jumps and bodyOffset
        // alike. OP_END ends the walk and becomes no step. The lengths come from the opcode table,
        // so a wrong one there would put the steps behind it out of place.
        for (size_t at = 0; code[at] != OP_END; at += opcodes[code[at]].length()) {
            stepAt_[at] = steps_.size();
            steps_.push_back({.op = code[at], .operand = code + at + 1});
            findVariable(steps_.back());
        }
        // This is a second pass, since a jump forward needs the steps behind it to be in stepAt_
        // already.
        for (auto at = stepAt_.begin(); at != stepAt_.end(); ++at) {
            Step& step = steps_[at->second];
            if (!goesElsewhere(step.op) && std::next(at) != stepAt_.end())
                step.next = at->second + 1;
            // The distance counts from behind the jump. At offset 40, with a length of 3 and a
            // distance of -23, it leads to 40 + 3 - 23 = 20. The conversion to size_t wraps, and
            // the sum wraps back.
            if (isJump(step.op))
                step.jump = stepFor(at->first + opcodes[step.op].length() + size_t(step.word()));
            // "while true"
            if (step.op == OP_JUMP_IF_FALSE && steps_[at->second - 1].op == OP_PUSH_BYTE
                && *steps_[at->second - 1].operand != 0)
                step.jump = none;
        }
        // findNames takes the steps in front of body_ for first values, so this has to be known
        // before it runs.
        body_ = stepFor(header_.bodyOffset);
        findStatements();
        findNames();
    }

    HandlerFlow flow()
    {
        // The first instruction's operand is the size of the parameters in bytes, four for each:
        // 12 means three.
        HandlerFlow flow{
            .name = name_, .isFunction = header_.kind == 1, .parameters = *steps_.front().operand / size_t{4}};
        // Such a handler answers with its name, kind and number of parameters alone. Its empty
        // lists don't mean that nothing is wrong in it.
        if (header_.recordSlot)
            return flow;
        // This must come before the searches: follow, findEmptyIt, findEndlessLoops and findBreaks
        // ask runs_ whether a way from the handler's beginning reaches a step.
        runs_ = reachedFrom({0});
        // Slots above 0 are parameters. It is enough that one of them is tested for emptiness
        // right after it is read, or compared with a constant.
        for (size_t n = body_; n + 1 < steps_.size(); n++)
            flow.mayGetLess |= steps_[n].variable > 0
                && (steps_[n + 1].routine() == Routine::IsEmpty || steps_[n + 1].routine() == Routine::IsNotEmpty
                    || isComparedWithConstant(n));
        // A slot without a word got a first value, but no record named it, so it isn't reported.
        // follow() has to run before the copy is made.
        for (auto& [slot, variable] : variables_)
            if (!variable.word.empty()) {
                follow(slot, variable);
                flow.variables.push_back(variable);
            }
        findCalls(flow.calls);
        findLostResults();
        findEmptyIt();
        findEndlessLoops();
        findBreaks();
        findKeys();
        flow.mistakes = std::move(mistakes_);
        return flow;
    }

private:
    // Gives the first step at or behind the offset, or the last step if there is none. With steps
    // at 0, 3 and 8, offset 4 gives the step at 8, and so does offset 20. At least one step must
    // exist.
    size_t stepFor(size_t offset) const
    {
        const auto found = stepAt_.lower_bound(offset);
        return found == stepAt_.end() ? steps_.size() - 1 : found->second;
    }

    std::string textOf(const DebugRecord& record) const
    {
        return text_.substr(record.source.start, record.source.length);
    }
    // Of some the compiler keeps only the first word.
    std::string lineOf(const DebugRecord& statement) const
    {
        // The search for the end starts behind the recorded length: in 'get x; beep' with only
        // 'get' recorded, this gives 'get x'. If no end is found the count is huge, and substr
        // stops where the text does.
        const size_t begin = statement.source.start;
        return text_.substr(begin, text_.find_first_of("\r;", begin + statement.source.length) - begin);
    }

    void findStatements()
    {
        size_t statement = header_.sourceStart, filled = 0;
        // A record closes the span of the one before it, so the records have to come in the order
        // of their code. With records at steps 4 and 9 of 20, steps 0 to 3 get the header's place,
        // 4 to 8 the first record's and 9 to 19 the second's. Of two records at one step the later
        // counts.
        for (const DebugRecord& record : records_) {
            if (record.kind != DebugKind::Statement || !record.source.length)
                continue;
            for (const size_t end = stepFor(record.codeOffset); filled < end; filled++)
                steps_[filled].statement = statement;
            statement = record.source.start;
        }
        for (; filled < steps_.size(); filled++)
            steps_[filled].statement = statement;
    }

    // What the handler doesn't declare begins as its own name. Where a variable is used, the debugger's table has it.
    void findNames()
    {
        using enum FlowVariable::Begins;
        // A store in front of the body gives a first value, and the step just before it tells
        // which: the empty value means AsNull, anything else AsNumber for now.
        for (size_t n = 1; n < body_; n++)
            if (steps_[n].sets)
                variables_[steps_[n].variable].begins =
                    steps_[n - 1].op == OP_PUSH_DWORD && loadNumber<uint32_t>(steps_[n - 1].operand) == emptyValue.word
                    ? AsNull
                    : AsNumber;
        // A literal's address, OP_LITERAL_STRING and a store one or two steps on mean that the
        // variable starts with a text, its own name. This replaces the whole entry made above, so
        // the two loops can't change places.
        for (size_t n = 0; n + 2 < body_; n++)
            if (steps_[n].op == OP_PUSH_CODE_ADDRESS && steps_[n + 1].op == OP_LITERAL_STRING)
                variables_[steps_[steps_[n + 2].sets ? n + 2 : n + 3].variable] = {
                    .word = toUtf8(steps_[n].textBehind(0)), .begins = AsItsName};
        for (const DebugRecord& record : records_) {
            size_t step = stepFor(record.codeOffset);
            if (steps_[step].op == OP_ADJUST_STACK)  // room for the sum of "increment"
                step++;
            if (record.kind != DebugKind::Expression || step >= steps_.size() || !steps_[step].variable)
                continue;
            const std::string word = textOf(record);
            // A record whose source is more than one bare word, like 'n + 1', must not become the
            // variable's name.
            if (word.find_first_of(" \t\"()[]&+-*/=<>,") != word.npos)
                continue;
            FlowVariable& variable = variables_[steps_[step].variable];
            if (steps_[step].variable > 0)
                variable.begins = WithArgument;
            // Keeps the first place in the table's order, where 0 stands for none yet. follow()
            // may put the first read without a value in its stead.
            if (!variable.place)
                variable.place = record.source.start;
            variable.word = toUtf8(word);
            // If several records fall on one step, emplace keeps the place of the first.
            places_.emplace(step, record.source.start);
        }
        // The casts give these slots the sign that Step::word() gives them, so that negative ones
        // match the keys. 'it' has a search of its own in findEmptyIt.
        variables_.erase(int16_t(header_.itSlot));
        if (const auto self = int16_t(header_.messageSlot)) {
            variables_.erase(self);
            variables_.erase(self - 4);  // the target
        }
    }

    // Those that can run behind some, which count only if a way leads back to them. A step that `ends` a way is reached,
    // and none behind it.
    template<class Ends> std::vector<bool> reachedFrom(std::vector<size_t> some, Ends ends) const
    {
        std::vector<bool> reached(steps_.size());
        while (!some.empty()) {
            const size_t n = some.back();
            some.pop_back();
            // A step is expanded once, so loops in the script can't keep this going. The starting
            // steps count as reached themselves.
            if (n == none || reached[n])
                continue;
            reached[n] = true;
            if (!ends(steps_[n]))
                some.insert(some.end(), {steps_[n].next, steps_[n].jump});
        }
        return reached;
    }
    std::vector<bool> reachedFrom(std::vector<size_t> some) const
    {
        return reachedFrom(std::move(some), [](const Step&) { return false; });
    }

    // With something that stands right there.
    bool isComparedWithConstant(size_t n) const
    {
        // Looks at five steps at most, and the first routine among them decides. An equality says
        // yes; NumbersLess says no, and so does an Add that comes before the equality. A read of
        // another variable, or a step that isn't plain, ends the search with no.
        const size_t last = std::min(n + 6, steps_.size());
        for (size_t at = n + 1; steps_[n].reads && at < last && isPlain(steps_[at]) && !steps_[at].reads; at++)
            if (const Routine routine = steps_[at].routine(); routine != Routine(none))
                return routine == Routine::ValuesEqual || routine == Routine::ValuesNotEqual
                    || routine == Routine::TextsEqual || routine == Routine::TextsNotEqual;
        return false;
    }

    // `n` is not the read itself but the step behind it, where the number is pushed.
    bool isComparedWithNumber(size_t n) const
    {
        return n + 2 < steps_.size() && steps_[n].op == OP_PUSH_DWORD && steps_[n + 1].op == OP_FROM_NATIVE32
            && (steps_[n + 2].routine() == Routine::ValuesEqual || steps_[n + 2].routine() == Routine::ValuesNotEqual);
    }

    // A value that is made of the old one is no first value.
    void follow(int slot, FlowVariable& variable)
    {
        std::vector<size_t> behindValues;
        size_t read = none;
        for (size_t n = body_; n < steps_.size(); n++) {
            const Step& step = steps_[n];
            if (step.variable != slot)
                continue;
            variable.isRead |= step.reads;
            variable.isSet |= step.sets;
            // In 'x = x + 1' the load of x comes first and in the same statement, so this store is
            // no first value. `read` follows the order of the code, not of the ways, and is
            // updated only after this test.
            if (step.sets && !(step.reads || (read != none && steps_[read].statement == step.statement)))
                behindValues.push_back(step.next);
            if (step.reads)
                read = n;
        }
        // An argument has its value from the caller, and what nobody reads can't be read unset.
        if (!variable.isRead || variable.begins == FlowVariable::Begins::WithArgument)
            return;
        // hasValue means that at least one way brings a value. A read is reported only where none
        // does, so a variable that is set in just one branch of an 'if' passes.
        const std::vector<bool> hasValue = reachedFrom(std::move(behindValues));
        for (size_t n = body_; n + 1 < steps_.size(); n++) {
            if (steps_[n].variable != slot || !steps_[n].reads || !runs_[n] || hasValue[n])
                continue;
            // The first such read gives the place, or its statement does if no record names that
            // step. isNumber gathers over all of these reads.
            if (const auto place = places_.find(n); !variable.isReadUnset)
                variable.place = place == places_.end() ? steps_[n].statement : place->second;
            variable.isReadUnset = true;
            variable.isNumber |= wantsNumber(steps_[n + 1]) || isComparedWithNumber(n + 1);
        }
    }

    void findCalls(std::vector<FlowCall>& calls) const
    {
        constexpr uint8_t get = 1;
        // The two instructions keep the size of their arguments in different places: the accessor
        // in its own operand, the other in the step that follows, which is why the loop stops one
        // step early. Eight bytes are two arguments.
        for (size_t n = body_; n + 1 < steps_.size(); n++)
            if (const Step& step = steps_[n]; step.op == OP_SEND_ACCESSOR && step.operand[2] == get)
                calls.push_back({true, step.statement, toUtf8(step.textBehind(2)),
                                 loadNumber<uint16_t>(step.operand + 3) / size_t{4}});
            else if (step.op == OP_SEND_NAMED)
                calls.push_back(
                    {false, step.statement, toUtf8(step.textBehind(2)), size_t{*steps_[n + 1].operand} / 4});
    }

    // What is in "it" behind that statement, or isn't even kept there.
    bool isItRead(size_t statement, size_t step) const
    {
        // A step without a variable has slot 0. It is ruled out first, or it would pass for 'it'
        // where itSlot is 0.
        const auto isIt = [&](const Step& one) { return one.variable && one.variable == int16_t(header_.itSlot); };
        // Goes on to the store of 'it' within the statement, so that a read in the question itself
        // counts for the old value.
        while (step + 1 < steps_.size() && steps_[step].statement == statement
               && !(isIt(steps_[step]) && steps_[step].sets))
            step++;
        // The ways end at the next store of 'it', since what is read behind that is another value.
        const std::vector<bool> reached =
            reachedFrom({steps_[step].next}, [&](const Step& one) { return isIt(one) && one.sets; });
        for (size_t n = 0; n < steps_.size(); n++)
            if (reached[n] && isIt(steps_[n]) && steps_[n].reads)
                return true;
        return false;
    }

    // "get upperCase(t)" changes no text, and "ask" no variable.
    void findLostResults()
    {
        for (const DebugRecord& record : records_) {
            if (record.kind != DebugKind::Statement)
                continue;
            const std::vector<Word> words = wordsIn(lineOf(record));
            const bool asks = !words.empty() && words[0].name == "ask";
            // Only "ask" lets the reader type something.
            if (const std::string line = AsciiLower(lineOf(record)); line.starts_with("request ")
                && std::ranges::count(words, "with", &Word::name) == 0 && line.ends_with("?\"")
                && AsciiLower(text_).find("\"cancel\"") == text_.npos
                && isItRead(record.source.start, stepFor(record.codeOffset)))
                mistakes_.push_back({record.source.start,
                                     "'it' is only \"OK\" then. For an answer write 'ask' in place of 'request', or add"
                                     " 'with \"Yes\" or \"No\"'."});
            // Only a bracket right behind the name makes a call, and onlyAnswers has to agree: a
            // function that also does something may be called for that alone.
            const bool gets =
                words.size() > 1 && words[0].name == "get" && words[1].isCall && onlyAnswers(words[1].name);
            if ((asks || gets) && !isItRead(record.source.start, stepFor(record.codeOffset)))
                mistakes_.push_back(
                    {record.source.start,
                     asks ? "nobody reads the answer, which is in 'it' up to the next 'ask', 'request' or 'get'."
                          : "nobody reads what '" + words[1].text + "' answers. Is 'x = " + words[1].text
                             + "(...)' meant?"});
        }
    }

    // "it" is the handler's own, too.
    void findEmptyIt()
    {
        // Works like follow(), but for the slot that findNames took out of variables_. Where that
        // slot is 0, both loops are skipped.
        const int it = int16_t(header_.itSlot);
        std::vector<size_t> behindValues;
        for (size_t n = body_; it && n < steps_.size(); n++)
            if (steps_[n].variable == it && steps_[n].sets)
                behindValues.push_back(steps_[n].next);
        const std::vector<bool> hasValue = reachedFrom(std::move(behindValues));
        for (size_t n = body_; it && n < steps_.size(); n++)
            if (steps_[n].variable == it && steps_[n].reads && runs_[n] && !hasValue[n]) {
                mistakes_.push_back({steps_[n].statement,
                                     "nothing is in 'it' here: another handler's 'it' is its own. A 'system' variable"
                                     " keeps the value for both."});
                return;
            }
    }

    // A loop is what lies between a jump back and where it leads. It goes on for ever if nothing in it changes what its
    // ways out ask for.
    void findEndlessLoops()
    {
        for (size_t last = body_; last < steps_.size(); last++) {
            const size_t first = steps_[last].jump;
            // Only a jump to an earlier step, or to itself, closes a loop, and it has to be one
            // that can run.
            if (first == none || first > last || !runs_[last])
                continue;
            // `none` counts as inside. Otherwise a step without a jump would look like a way out.
            const auto isInside = [&](size_t n) { return n == none || (n >= first && n <= last); };
            std::set<int> changed, asked;
            bool canEnd = false;
            for (size_t n = first; n <= last && !canEnd; n++) {
                const Step& step = steps_[n];
                if (step.sets)
                    changed.insert(step.variable);
                canEnd |= step.routine() == Routine::BreakToSystem;
                if (isInside(step.next) && isInside(step.jump))
                    continue;
                // An unconditional jump out of the loop isn't traced back to its condition; the
                // loop is simply taken to end.
                canEnd |= step.op == OP_JUMP;
                // Back to where the condition begins.
                for (size_t at = n;
                     !canEnd && at > first && steps_[at - 1].statement == step.statement && !isJump(steps_[at - 1].op);
                     at--) {
                    // A step that isn't plain may answer differently the next time, so the loop
                    // may end by itself. The walk back stops at the jump before, because each jump
                    // that leads out gets a walk of its own.
                    canEnd |= !isPlain(steps_[at - 1]);
                    if (steps_[at - 1].reads)
                        asked.insert(steps_[at - 1].variable);
                }
            }
            std::string names;
            for (const int slot : asked) {
                // With 'while n < 5' and only k set inside, `asked` holds n and `changed` holds k,
                // so 'n' is reported. One variable in both sets is enough to pass. A loop that
                // asks for no variable, like 'while true', yields no names and no report.
                canEnd |= changed.contains(slot);
                if (const auto found = variables_.find(slot); found != variables_.end())
                    names += (names.empty() ? "'" : ", '") + found->second.word + '\'';
            }
            if (!canEnd && !names.empty())
                mistakes_.push_back(
                    {steps_[first].statement, "this loop never ends: nothing in it changes " + names + '.'});
        }
    }

    // The last step of the outermost loop around one. `none`: it stands in no loop.
    size_t endOfLoop(size_t inside) const
    {
        // Later jumps back overwrite earlier ones. With jumps from 30 to 12 and from 45 to 5, step
        // 20 gives 45.
        size_t end = none;
        for (size_t last = inside; last < steps_.size(); last++)
            if (steps_[last].jump <= inside && steps_[last].jump >= body_)
                end = last;
        return end;
    }

    // What a loop counts with, where nobody gives it another value first.
    bool isCounterRead(size_t behindLoop) const
    {
        // Goes through the 'step' statements of the whole handler, so the counter of another loop
        // counts as well.
        for (const DebugRecord& record : records_) {
            const std::vector<Word> words =
                record.kind == DebugKind::Statement ? wordsIn(lineOf(record)) : std::vector<Word>();
            if (words.size() < 2 || words[0].name != "step")
                continue;
            for (const auto& [slot, variable] : variables_) {
                if (inSmallLetters(variable.word) != words[1].name)
                    continue;
                // A store that doesn't read ends the way, so a later loop that starts the counter
                // anew isn't taken for a question about its old value.
                const std::vector<bool> reached = reachedFrom(
                    {behindLoop}, [&](const Step& one) { return one.variable == slot && one.sets && !one.reads; });
                for (size_t n = 0; n < steps_.size(); n++)
                    if (reached[n] && steps_[n].variable == slot && steps_[n].reads)
                        return true;
            }
        }
        return false;
    }

    // Who knows other languages leaves a loop with "break", and counts on what stands behind it. Here that is left, too. So
    // nobody can mean a "break" right behind a variable's new value, or if the loop's counter is asked for behind it.
    void findBreaks()
    {
        constexpr const char* advice = "'break' leaves the whole handler, and 'break step', 'break while' or 'break do'"
                                       " the loop.";
        std::string before;
        bool hasBreak = false;
        for (const DebugRecord& record : records_) {
            if (record.kind != DebugKind::Statement || !record.source.length)
                continue;
            const std::string statement = AsciiLower(lineOf(record));
            const std::vector<Word> words = wordsIn(statement);
            if (words.empty() || words[0].name == "end")
                continue;
            const size_t step = stepFor(record.codeOffset);
            if (!runs_[step] && words[0].name == "return" && header_.kind == 1)
                continue;  // each function must end with one
            if (!runs_[step]) {
                // Only the first such statement is reported, for those behind it would often be
                // out of reach for the same reason. The advice is added if a bare 'break' stood
                // before it in the handler.
                mistakes_.push_back({record.source.start,
                                     hasBreak ? std::string("nothing gets here: ") + advice : "nothing gets here."});
                return;
            }
            const bool isBreak = words.size() == 1 && words[0].name == "break";
            if (const size_t end = isBreak ? endOfLoop(step) : none; end != none) {
                // The 'if' must be the statement directly before. One that asks for null or 'it'
                // is left alone, since it may well mean the whole handler.
                const bool isCondition = before.starts_with("if") && before.find("null") == before.npos
                    && std::ranges::count(wordsIn(before), "it", &Word::name) == 0 && end + 1 < steps_.size()
                    && isCounterRead(end + 1);
                // This asks the code, not the text: the step directly in front of the 'break'
                // stores into a known variable.
                const bool isValue =
                    step > 0 && steps_[step - 1].sets && variables_.contains(steps_[step - 1].variable);
                // If only 'end' lines stand behind the loop, leaving the handler and leaving the
                // loop come to the same.
                const bool goesOn = std::ranges::any_of(records_, [&](const DebugRecord& other) {
                    return other.kind == DebugKind::Statement && other.source.length && stepFor(other.codeOffset) > end
                        && !AsciiLower(lineOf(other)).starts_with("end");
                });
                if ((isCondition || isValue) && goesOn)
                    mistakes_.push_back({record.source.start, advice});
            }
            hasBreak |= isBreak;
            before = statement;
        }
    }

    // "if key = "a"'
    void findKeys()
    {
        constexpr int firstParameter = 12;
        if (!name_.starts_with("key") || !isMessage(name_))
            return;
        // Only a text pushed directly behind the read counts, so 'if key = 65' passes.
        for (size_t n = body_; n + 3 < steps_.size(); n++)
            if (steps_[n].variable == firstParameter && steps_[n + 1].pushesText() && isComparedWithConstant(n))
                mistakes_.push_back(
                    {steps_[n].statement, "a key is a number, like 'keyUpArrow' or 'charToAnsi(\"a\")'."});
    }

    HandlerHeader header_;
    std::string name_;
    const std::string& text_;
    std::span<const DebugRecord> records_;
    std::vector<Step> steps_;
    std::map<size_t, size_t> stepAt_;        // by the offset in the code
    size_t body_ = 0;                        // behind what gives variables their first values
    std::map<int, FlowVariable> variables_;  // by their slots
    std::map<size_t, size_t> places_;        // of steps that use one
    // Empty until flow() fills it.
    std::vector<bool> runs_;
    std::vector<FlowMistake> mistakes_;
};

}

std::vector<HandlerFlow> flowsIn(const std::string& text)
{
    std::vector<HandlerFlow> flows;
    COMPILECTX compiled{.packet = &runtime::environment};
    // The debug table has to be asked for, as the statements, names and places come from it.
    if (!CompilerCompileText(&compiled, runtime::environment.currentPage, text.c_str(),
                             compiler::COMPILE_BLOCK | compiler::COMPILE_DEBUG))
        return flows;
    // The view, the records and the operands of the steps point into these blocks, so they have to
    // live until the last flow is made.
    const GlobalBlock source(compiled.source), block(compiled.block), table(compiled.debugTable);
    const CompiledBlockView view(block.bytes());
    // The table has a section for each handler, in the view's order: two bytes with the number of
    // records, then the records. A handler without records still takes its two bytes.
    const std::byte* section = table.bytes().data();
    for (unsigned n = 0; n < view.handlerCount(); n++) {
        const std::span records(reinterpret_cast<const DebugRecord*>(section + 2), loadNumber<uint16_t>(section));
        section += 2 + records.size_bytes();
        flows.push_back(Handler(view.handler(n), records, text).flow());
    }
    return flows;
}

}
