/*
 * Checks what the compiler has worked out about a script once its passes are through and before
 * code is generated: the types of variables, the meaning of names, the slots a handler needs and
 * the operands of calls. check() parses a text into a CheckedTree, whose checked() writes the
 * findings into strings and leaves the parser by throwing Complete. If the parser throws a
 * CompileError instead, check() returns just the mistake. The tests are tables of sources and the
 * strings expected for them.
 */
#include "compiler/inner/parser.h"

#include <doctest/doctest.h>

#include <algorithm>

using namespace compiler;

namespace {

// Stops before code is generated and writes down what the passes have made of a text.
//
//     x          a variable            'x 2 (1,2)      constants
//     -29 x      ... asked for as a real number
//     Add(a b)   a routine with its operands; "object" and "pair" are others
struct CheckedTree : SyntaxTree {
    using SyntaxTree::SyntaxTree;

    // Thrown to end parsing on purpose, so it carries nothing; the findings stay in the tree,
    // which outlives the parser.
    struct Complete {};

    std::string variables;  // names and types, sorted by name
    std::string value;      // the expression, or the operands of the first statement
    std::string slots;      // that the handler needs

    void checked(CompileUnit& unit, Statement* body, Expression* root) override
    {
        std::vector<std::string> all;
        for (const VariableDescriptor& v : unit.variables)
            all.push_back(std::string(v.name) + " " + std::to_string(v.type));
        // Sorting keeps the expected strings independent of the order in which the variables are
        // stored.
        std::sort(all.begin(), all.end());
        for (const std::string& each : all)
            variables += (variables.empty() ? "" : ", ") + each;
        // For an expression, the root is written. For statements, it is the operands of the first
        // one, so later statements affect this string just through what they change in those
        // operands.
        for (const Expression* each = root ? root : body ? body->operands : nullptr; each; each = each->sibling)
            value += (value.empty() ? "" : ", ") + of(each);
        // A slot offset of 0 means that the handler has no such slot.
        slots = std::string(unit.emitter.itSlot() ? "it " : "") + (unit.emitter.messageSlot() ? "self " : "")
            + (unit.emitter.textRecordSlot() ? "texts " : "");
        throw Complete();
    }

    static std::string of(const Expression* node)
    {
        // A requested type is written in front unless it is type::Value, so "-29 x" is asked for
        // as a number and plain "x" as any value.
        std::string text = node->requested == type::Value ? "" : std::to_string(node->requested) + " ";
        if (const auto* const variable = as<VariableNode>(node)) {
            text += variable->name;
        } else if (const auto* const constant = as<LiteralExpression>(node)) {
            const Literal& literal = constant->literal;
            // Points and keywords pack two halves into one number. The point 2,3 has 2 in the low
            // and 3 in the high half; the low half needs the cast to keep its sign, while the
            // shift keeps that of the high one.
            const int number = literal.number;
            text += literal.kind == Literal::Kind::Point
                ? "(" + std::to_string(int16_t(number)) + "," + std::to_string(number >> 16) + ")"
                : literal.kind == Literal::Kind::Word ? "'" + std::string(literal.text)
                : literal.kind == Literal::Kind::Text ? '"' + std::string(literal.text) + '"'
                : literal.kind == Literal::Kind::Keyword
                ? std::to_string(number & 0xFFFF) + ":" + std::to_string(number >> 16)
                : std::to_string(number);
        } else {
            const auto* const sign = as<OperatorExpression>(node);
            const auto* const call = as<CallExpression>(node);
            text += sign                   ? sign->routine.name
                : call                     ? call->routine.name
                : as<PairExpression>(node) ? "pair"
                                           : "object";
            // Nodes without operands get no parentheses, so self is just "object".
            if (node->operands) {
                text += "(";
                // The last operand is the one without a sibling, and it closes the parenthesis.
                for (const Expression* each = node->operands; each; each = each->sibling)
                    text += of(each) + (each->sibling ? ", " : ")");
            }
        }
        // Chunks follow as kinds separated by bars: "'a|555|325" is a word with two of them.
        for (const Expression* chunk = node->chunks; chunk; chunk = chunk->sibling)
            text += "|" + std::to_string(chunk->kind);
        return text;
    }
};

struct Checked {
    std::string variables = {}, value = {}, slots = {}, error = {};
};

// The flags decide how the source is read: the tests pass 2 for statements and 3 for a single
// expression.
Checked check(const std::string& source, uint32_t flags)
{
    Compilation compilation(source, flags);
    CheckedTree tree(compilation);
    ObjectNames objects;
    try {
        Parser(compilation, tree, objects).parse();
    } catch (const CheckedTree::Complete&) {
    } catch (const CompileError& error) {
        // Quotes the part of the source that the mistake covers, so a case shows its extent
        // without counting characters.
        return {.error = std::to_string(int(error.number)) + " at " + std::to_string(error.source.start) + " <"
                    + std::string(compilation.text(error.source)) + ">"};
    }
    return {tree.variables, tree.value, tree.slots, {}};
}

}

TEST_CASE("a local gets the type that fits what is stored in it and where it is read")
{
    // Types are written as numbers: 1 is any value, -29 a real number. Types also travel
    // backwards: in "n = 5, m = n, beep m" both become -31. Storing a text as well, or passing the
    // variable to a script's function, widens it to 1. A declared type stays, so "local int n"
    // keeps -2 even when a text is assigned.
    const struct {
        std::string body, variables;
    } cases[] = {
        {"n = 5\nbeep n", "n -31"},
        {"n = 5\nm = n + 1", "m -29, n -29"},
        {"n = 5\nn = \"five\"", "n 1"},
        {"s = \"a\"", "s 1"},
        // "05" isn't the same as 5.
        {"s = \"05\"\nbeep s", "s 1"},
        {"m = n\nn = 5\nbeep m", "m 1, n 1"},
        {"n = 5\nm = n\nbeep m", "m -31, n -31"},
        {"n = \"a\"\nm = n\nm = 5\nbeep m\nbeep n", "m 1, n 1"},
        {"s = \"a,b\"\nput item 2 of s", "s 3"},
        {"s = \"a,b\"\nput last item of s", "s 3"},
        {"n = 5\nput f(n)", "n 1"},
        {"f(n) of self = 5\nn = 6", "n 1"},
        // Holds its own name before it is assigned.
        {"m = n + 1\nn = 5", "m -29, n 1"},
        {"local n\nm = n + 1", "m -29, n 1"},
        {"local n\nput item 1 of n", "n 3"},
        {"local n", "n 1"},
        {"local n\nn = 5\nbeep n", "n -31"},
        {"local int n\nn = \"five\"", "n -2"},
        {"local a[3]\na[1] = 5", "a 56"},
        {"step i from 1 to 9\nput i * 2\nend", "i -29"},
        {"step i from 1 to 9\nbeep i\nend", "i -31"},
        {"step i from 0.5 to 9\nend", "i -29"},
        {"increment n", "n -29"},
        {"p = 1,2\nmove self to p", "p 1"},
        {"put 5 after s", "s 1"},
        {"b = x > 2", "b -4, x 1"},
        {"push 5 onto s", "s 3"},
        // Read through six types that have nothing in common.
        {"align a\nsearch for b\nsysUnits = a\nmove a to 1,2\nfillColor of self = a\ngo to a\nshow a as modal", "a 1"},
    };
    for (const auto& [body, variables] : cases) {
        CAPTURE(body);
        const Checked result = check(body, 2);
        CHECK(result.error == "");
        CHECK(result.variables == variables);
    }
}

TEST_CASE("a name is a variable, a word of the type asked for, or its own text")
{
    enum Mode { Statements = 2, Value = 3 };
    // Where a text is wanted, a name that is assigned nowhere stands for itself, as in "a & b";
    // where a number is wanted, as in "a + b", it is a variable. "left" is a word of the type that
    // align asks for, and "widthwise" isn't, so it becomes a variable. An assignment further down
    // is enough to make a name a variable, as "get a" with a later "a = 1" shows.
    const struct {
        Mode mode;
        std::string source, value, variables;
    } cases[] = {
        {Value, "a & b", "Concatenate(-5 'a, -5 'b)", ""},
        {Value, "a + b", "Add(-29 a, -29 b)", "a 1, b 1"},
        {Value, "a is b", "TextsEqual(-5 'a, -5 'b)", ""},
        {Value, "a is \"\"", "TextsEqual('a, \"\")", ""},
        {Value, "a <> \"\"", "ValuesNotEqual('a, \"\")", ""},
        {Value, "char 2 of word 1 of a", "'a|555|325", ""},
        {Statements, "move self to 2,3", "97 object, -10 (2,3)", ""},
        {Statements, "move self to 2,a", "97 object, -10 pair", "a 1"},
        {Statements, "align left", "-15 'left", ""},
        {Statements, "align widthwise", "-15 widthwise", "widthwise 1"},
        {Statements, "beep b", "-27 b", "b 1"},
        {Statements, "get a\na = 1", "a", "a 1"},
    };
    for (const auto& [mode, source, value, variables] : cases) {
        CAPTURE(source);
        const Checked result = check(source, mode);
        CHECK(result.error == "");
        CHECK(result.value == value);
        CHECK(result.variables == variables);
    }
}

TEST_CASE("a handler has the slots that its statements use")
{
    // Setting the caption of a button needs self, but reading it doesn't. Execute and evaluate
    // need all three slots, as the code they run can use them.
    const struct {
        std::string body, slots;
    } cases[] = {
        {"n = 5", ""},
        {"get 5", ""},
        {"put it", "it "},
        {"put self", "self "},
        {"caption of button \"a\" = 5", "self "},
        {"put caption of button \"a\"", ""},
        {"in page 2\nend", "self "},
        {"put f(1)", "self "},
        {"ask \"a\"", "self "},
        {"respondRemote 5", "it "},
        {"search for \"a\"", "self "},
        {"execute \"n = 5\"", "it self texts "},
        {"put evaluate(\"n\")", "it self texts "},
    };
    for (const auto& [body, slots] : cases) {
        CAPTURE(body);
        CHECK(check(body, 2).slots == slots);
    }
}

TEST_CASE("arguments that a script leaves out are there, others are missed or too many")
{
    // Omitted operands are filled in as constants: round gets a second operand 0, and
    // chooseResourceEx four keywords, written as low and high half, such as 1:128. Too few
    // arguments give 33289 and too many 33283, both for the whole call. The number of arguments
    // can also choose the routine: isType with four becomes TypeFormatTest. callMCI(1) is accepted
    // with nothing added.
    const struct {
        std::string source, value, error;
    } cases[] = {
        {"round(1)", "Round(-29 1, -29 0)", ""},
        {"rate(1, 2, 3)", "Rate(-29 1, -29 2, -29 3, -29 0, -4 0:128, -29 -1)", ""},
        {"charCount()", "", "33289 at 0 <charCount()>"},
        {"charCount(1, 2)", "", "33283 at 0 <charCount(1, 2)>"},
        {"isType(1, 2)", "IsType(-57 1, 2)", ""},
        {"isType(1, 2, 3, 4)", "TypeFormatTest(-57 1, 2, -5 3, -5 4)", ""},
        {"sum()", "", "33289 at 0 <sum()>"},
        {"chooseResourceEx(1, 2, 3)", "ChooseResourceEx(1, 2, 3, 1:1, 1:1, 1:128, 1:128)", ""},
        {"callMCI(1)", "CallMCI(-5 1)", ""},
    };
    for (const auto& [source, value, error] : cases) {
        CAPTURE(source);
        const Checked result = check(source, 3);
        CHECK(result.value == value);
        CHECK(result.error == error);
    }
}
