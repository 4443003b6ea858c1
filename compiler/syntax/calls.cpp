// Calls of built-in functions: how many arguments a script may give, and what
// stands in the place of those that it leaves out.

#include "compiler/inner/parser.h"

#include <optional>

namespace compiler {
namespace {

using Default = std::optional<Literal>;  // none: emitArgs fills the argument in

constexpr Default integer(int value) { return Literal{.kind = Literal::Kind::Integer, .number = value}; }
constexpr Default keyword(int value, int keywordClass)
{
    // The value takes the low sixteen bits and the class the bits above, as in Parser::keyword:
    // keyword(1, 128) gives 1 + 8388608 = 8388609.
    return Literal{.kind = Literal::Kind::Keyword, .number = value | keywordClass << 16};
}
constexpr Default zero = integer(0), minusOne = integer(-1), two = integer(2);
constexpr Default omitted = keyword(1, 1), keyword0 = keyword(0, 128), keyword1 = keyword(1, 128);
constexpr Default noObject = Literal{.kind = Literal::Kind::Named, .number = nullConstant};

// Marks for the table. argumentRule() replaces 0 by the declared count of the routine, while 65535
// passes through as it is.
constexpr uint16_t any = 65535, all = 0;

struct ArgumentRule {
    Routine function;
    uint16_t fewest, most;     // all: as many as the function has
    Default defaults[4] = {};  // of the arguments behind the fewest
};

constexpr ArgumentRule argumentRules[] = {
    {Routine::Round, 1, all, {zero}},
    {Routine::ObjectFromPoint, 1, all},
    {Routine::IsType, 2, all},
    {Routine::TypeFormatTest, 3, any},
    {Routine::Nper, 3, all, {zero, keyword0}},
    {Routine::Pmt, 3, all, {zero, keyword0}},
    {Routine::Pv, 3, all, {zero, keyword0}},
    {Routine::Fv, 3, all, {zero, keyword0}},
    {Routine::Rate, 3, all, {zero, keyword0, minusOne}},
    {Routine::Npv, 2, all, {keyword0}},
    {Routine::Irr, 1, all, {minusOne}},
    {Routine::Ppmt, 4, all, {zero, keyword0}},
    {Routine::Ipmt, 4, all, {zero, keyword0}},
    {Routine::Ddb, 4, all, {two}},
    {Routine::PlaySound, 1, 2, {keyword0}},
    {Routine::CreateAutoObject, 1, all, {noObject}},
    {Routine::CallMCI, 1, all},
    {Routine::ImageCommand, 1, all},
    {Routine::MixerCommand, 1, all},
    {Routine::ExpandString, 1, 100},
    {Routine::ChooseResourceEx, 3, all, {omitted, omitted, keyword1, keyword1}},
    {Routine::CreateResource, 1, 2, {omitted}},
    {Routine::GetVlConfigVar, 2, all, {omitted, omitted}},
    {Routine::SetVlConfigVar, 3, all, {omitted, omitted}},
    {Routine::GetConfigVar, 2, all, {omitted, omitted}},
    {Routine::SetConfigVar, 3, all, {omitted, omitted}},
};

// The two flags are asked before the table, so a row for a routine that has either of them would
// have no effect. With neither flag nor row, exactly the declared number of arguments is needed.
ArgumentRule argumentRule(const Cfun& routine)
{
    const auto declared = uint16_t(routine.getArgCount());
    if (routine.flags & CFUN_TAKES_LIST)
        return {{}, 1, any, {}};
    if (routine.allowsOmittedArgs())
        return {{}, 2, declared, {}};
    for (ArgumentRule rule : argumentRules) {
        if (routine.is(rule.function)) {
            rule.most = rule.most == all ? declared : rule.most;
            return rule;
        }
    }
    return {{}, declared, declared, {}};
}

}

// The further arguments lie on the list already.
Symbol Parser::call(Span span, Routine function, Operands arguments, const Symbol& more)
{
    Expression* all = expressions(more);
    // Goes from the last argument to the first and puts each in front: with a and b given and c on
    // the list, b is linked to c, then a to b. Every operand must have an expression here, as none
    // is skipped.
    for (auto each = arguments.end(); each != arguments.begin();) {
        Expression* const argument = (--each)->expression;
        argument->sibling = all;
        all = argument;
    }
    const unsigned given = Expression::count(all);
    // Must come before the lookup below, so that the rule and the node both belong to the new
    // function.
    if (function == Routine::IsType && given > 2)
        function = Routine::TypeFormatTest;
    const Cfun& routine = getCfun(function);
    const ArgumentRule rule = argumentRule(routine);

    Expression** end = &all;
    while (*end)
        end = &(*end)->sibling;
    if (function == Routine::ObjectFromPoint && given == 1)
        *end = thisWindow().expression;
    // Pmt with three arguments starts at defaults[0] and gets zero, then keyword0, as far as the
    // declared count allows; with four it gets only keyword0. With too few arguments the loop
    // doesn't start, which also keeps the subtraction from wrapping.
    for (size_t n = given; n >= rule.fewest && n - rule.fewest < std::size(rule.defaults) && n < rule.most; n++) {
        if (const Default& value = rule.defaults[n - rule.fewest]) {
            *end = literal(*value).expression;
            end = &(*end)->sibling;
        }
    }
    // Made before the counts are checked, because both mistakes take their place from the node.
    // The checks use the count from before the filling, so defaults don't hide a missing argument.
    auto* const call = make<CallExpression>(span, routine, all);
    if (given < rule.fewest)
        throw CompileError{Mistake::TooFewArguments, call->source};
    if (given > rule.most)
        throw CompileError{Mistake::TooManyArguments, call->source};
    return node(span, call);
}

}
