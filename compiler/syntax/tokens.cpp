// Tokens that were read ahead to find out what a word is are given back as they
// came from the scanner: what they are is decided where they stand.

#include "compiler/inner/tokens.h"

#include "compiler/inner/numbers.h"
#include "compiler/inner/vocabulary.h"
#include "pcode/property.h"
#include "pcode/routines.h"
#include "platform/letters.h"

namespace compiler {
namespace {

// Turns raw tokens into the numbers the parser works with. NextToken fetches one token and mapNext
// sends it to the method for its kind, which settles double meanings by what the parser can take,
// by the variables known so far, or by the tokens behind. Tokens read ahead and not used up go
// back on a stack, so of two tokens the later one has to be pushed first. previous_,
// readsParameters_ and the printer flags carry what earlier tokens said.
Span through(Span first, Span last) { return {first.start, uint16_t(last.start + last.length - first.start)}; }

bool isCommand(const RawToken& raw, int token) { return raw.kind == RawToken::Command && raw.value == token; }

// The value -1 drops the keyword's number, so word() hands the token on to name().
RawToken asName(const RawToken& raw) { return {RawToken::Word, -1, raw.span}; }

}

RawToken TokenMapper::ReadRawToken()
{
    if (!pushed_)
        return scanner_.ScanToken();
    // ScanToken counts for itself. Counting here as well makes a token that comes from the stack
    // count like a scanned one.
    scanner_.countToken();
    return pushedBack_[--pushed_];
}

RawToken TokenMapper::readAhead()
{
    // The parser hasn't taken the token in front yet, so asking what it can take would judge this
    // one by the wrong state.
    scanner_.lookAhead = false;
    const RawToken raw = ReadRawToken();
    scanner_.lookAhead = true;
    return raw;
}

void TokenMapper::PushBackToken(const RawToken& token)
{
    if (pushed_ == pushedBack_.size())
        throw CompileError{Mistake::UnexpectedToken, token.span};
    pushedBack_[pushed_++] = token;
}

Token TokenMapper::NextToken()
{
    const Token next = mapNext();
    previous_ = next.number;
    // Once cleared by a line end, the flag can't come back here. Up to then word() reads words
    // that double as properties as parameter names.
    readsParameters_ &= next.number != token::EndOfLine;
    return next;
}

void TokenMapper::noteAssigned(Span name)
{
    const std::string_view word = compilation_.text(name);
    // The scanner leaves the mark out of the span, so it is looked for in the character before. A
    // name at 0 has none.
    const bool isMarked = name.start > 0 && compilation_.source[name.start - 1u] == '@';
    // Whoever reads it would get an object.
    if (!isMarked && (IsSameName(word, "self") || IsSameName(word, "target")))
        throw CompileError{Mistake::WordOfLanguage, name, std::string(word)};
    assigned_.push_back(word);
}

// "line" may be a variable of the handler, where it could be the class of objects too. The class takes what
// tells which object is meant: line "a", line id 3, page n.
bool TokenMapper::isVariable(const RawToken& raw, int keyword)
{
    const std::string_view name = compilation_.text(raw.span);
    const CompileUnit* const unit = compilation_.unit;
    // Three things rule a variable out at once: New in front, a parser that can't take an
    // identifier, and a name that neither the unit nor an earlier assignment knows.
    if (previous_ == token::New || !canTake(token::Identifier)
        || (!(unit && unit->find(name))
            && std::ranges::none_of(assigned_, [&](std::string_view other) { return IsSameName(name, other); })))
        return false;
    const RawToken next = readAhead();
    // The token goes back before the decision, since whichever way it falls the parser still has
    // to get it.
    PushBackToken(next);
    switch (next.kind) {
    case RawToken::End:
    case RawToken::EndOfLine:
        return true;
    case RawToken::Sign:
        // A bracket may hold what tells the object, so the word stays a class. In front of another
        // sign it is a variable.
        return next.value != findSign("(").token;
    case RawToken::Command:
        // The word stays a keyword if the grammar lets this command follow it.
        return !yybegins(parser_, keyword, next.value);
    case RawToken::Word:
        // A word without a number is a plain name, which the class takes as the object's name.
        return next.value >= 0 && !yybegins(parser_, keyword, next.value);
    default:
        return false;
    }
}

// Parameters go before the properties of `self`.
bool TokenMapper::isParameter(const RawToken& raw)
{
    const VariableDescriptor* const known =
        compilation_.unit ? compilation_.unit->find(compilation_.text(raw.span)) : nullptr;
    // After My the name means a property, even if a parameter has the same name.
    if (!known || known->storage != Storage::Parameter || previous_ == token::My || !canTake(token::Identifier))
        return false;
    const RawToken next = readAhead();
    PushBackToken(next);
    // With "of" behind it, the name is a property of what follows.
    return !(next.kind == RawToken::Word && next.value == token::Of);
}

Token TokenMapper::mapNext()
{
    const RawToken raw = ReadRawToken();
    const bool afterPrinterStyle = printerStyle_;
    const auto as = [&](int number) { return Token{int16_t(number), raw.value, raw.span}; };
    // In "printerStyle = pages" the flag is set by the first word and survives the equals sign.
    // The third token clears it here, but the branches for words and properties put it back, so
    // that pages() can see it.
    if (!(raw.kind == RawToken::Sign && raw.value == token::Equal))
        printerStyle_ = false;

    switch (raw.kind) {
    // The scanner stays at the NUL, so End can be read again: the first one may pass as a line
    // end, and ended_ lets the second through as End.
    case RawToken::End:
        // The last line of a text needs no line end.
        if (!std::exchange(ended_, true) && !canTake(token::End) && canTake(token::EndOfLine))
            return as(token::EndOfLine);
        return as(token::End);
    case RawToken::EndOfLine:
        return as(token::EndOfLine);
    case RawToken::String:
        return as(token::String);
    case RawToken::Number:
        return as(token::Number);
    case RawToken::Sign:
        return sign(raw);
    case RawToken::Key:
        // Keys share the constants' token and are told apart by the negative value.
        return {token::Constant, -raw.value, raw.span};
    case RawToken::Command:
        return command(raw);
    case RawToken::Function:
        if (raw.value == numberOf(Routine::IsType))
            findValueType();
        return as(token::FunctionName);
    case RawToken::Property:
        printerStyle_ = afterPrinterStyle;
        return property(raw);
    case RawToken::SystemProperty:
        if (raw.value == numberOf(SystemProperty::PrinterStyle)) {
            findPrinterPages();
            printerStyle_ = true;
        }
        return as(token::SystemProperty);
    case RawToken::Word:
        printerStyle_ = afterPrinterStyle;
        return word(raw);
    case RawToken::ObjectClass:
        // Asked before checkObject, which would complain about a variable followed by two names.
        if (isVariable(raw, token::ObjectClass))
            return {token::Identifier, -1, raw.span};
        checkObject();
        return as(token::ObjectClass);
    case RawToken::DllType:
        return as(token::DllType);
    case RawToken::VariableType:
        return as(token::VariableType);
    case RawToken::ResourceType:
        return isVariable(raw, token::ResourceType) ? Token{token::Identifier, -1, raw.span} : as(token::ResourceType);
    }
    throw CompileError{Mistake::UnexpectedToken, raw.span};
}

Token TokenMapper::sign(const RawToken& raw)
{
    switch (raw.value) {
    // Where the grammar has its own place for the equals sign it goes through as Equal, elsewhere
    // it falls through and becomes a Comparison with the value Equal.
    case token::Equal:
        if (canTake(token::Equal))
            break;
        [[fallthrough]];
    case token::Greater:
    case token::GreaterOrEqual:
    case token::Less:
    case token::LessOrEqual:
    case token::NotEqual:
        return {token::Comparison, raw.value, raw.span};
    }
    return {int16_t(raw.value), raw.value, raw.span};
}

Token TokenMapper::command(const RawToken& raw)
{
    if (raw.value == token::Forward) {
        RawToken next = readAhead();
        // The "to" is used up, and the pair reaches the parser as one token.
        if (isCommand(next, token::To))
            return {token::ForwardTo, token::ForwardTo, raw.span};
        switch (next.kind) {
        case RawToken::Command:
        case RawToken::Key:
        case RawToken::Function:
        case RawToken::ObjectClass:
        case RawToken::DllType:
            // What is forwarded is a message, so a word that is also a command, key, function or
            // class counts as a name here.
            next = asName(next);
            break;
        default:
            break;
        }
        PushBackToken(next);
    } else if (raw.value == token::Break) {
        RawToken next = readAhead();
        if (next.kind == RawToken::Command) {
            // Commands in this list keep their meaning behind "break". Another command word is the
            // name of what is left.
            switch (next.value) {
            case token::Conditions:
            case token::Do:
            case token::In:
            case token::Step:
            case token::To:
            case token::While:
                break;
            default:
                next = asName(next);
            }
        }
        PushBackToken(next);
    } else if (!canTake(raw.value)
               || ((raw.value == token::Page || raw.value == token::Book || raw.value == token::Background)
                   && isVariable(raw, raw.value))) {
        // A command word in a place where the parser can't take it is a name. Its number stays in
        // the value.
        return {token::Identifier, raw.value, raw.span};
    }
    return {int16_t(raw.value), raw.value, raw.span};
}

Token TokenMapper::property(const RawToken& raw)
{
    if (isParameter(raw))
        return {token::Identifier, -1, raw.span};
    if (raw.value == numberOf(Property::Pages))
        return pages(raw);
    // AutoClose and Graphic are both properties and words of the grammar, and the grammar goes
    // first where it can take them.
    if (raw.value == numberOf(Property::AutoClose) && canTake(token::AutoClose))
        return {token::AutoClose, token::AutoClose, raw.span};
    if (raw.value == numberOf(Property::Graphic) && canTake(token::Graphic))
        return {token::Graphic, token::Graphic, raw.span};
    return {token::PropertyName, raw.value, raw.span};
}

Token TokenMapper::word(const RawToken& raw)
{
    if (raw.value < 0)
        return name(raw);
    const ConstantWord otherwise = constantWord(raw.value);
    const Token keyword{int16_t(raw.value), raw.value, raw.span};
    // Decided without asking the parser, since the word has no other meaning.
    if (otherwise.otherwise == ConstantWord::OnlyConstant)
        return {token::Constant, otherwise.number, raw.span};
    switch (raw.value) {
    case token::Is:
        return comparison(raw);
    case token::Of:
        // The order counts: if the parser could take both, OfContainer wins over OfChunk, and the
        // plain keyword is left for the rest.
        for (const int16_t of : {token::OfContainer, token::OfChunk}) {
            if (canTake(of))
                return {of, of, raw.span};
        }
        return keyword;
    case token::Or:
        return canTake(token::OrChoice) ? Token{token::OrChoice, token::OrChoice, raw.span} : keyword;
    case token::Pages:
        return pages(raw);
    }
    // The keyword goes first. The constant, the property or the plain name is the second choice,
    // for places where the keyword can't stand.
    if (canTake(raw.value))
        return keyword;
    switch (otherwise.otherwise) {
    case ConstantWord::Constant:
        return {token::Constant, otherwise.number, raw.span};
    case ConstantWord::Property:
        if (readsParameters_ || isParameter(raw))
            return {token::Identifier, raw.value, raw.span};
        return {token::PropertyName, otherwise.number, raw.span};
    default:
        return {token::Identifier, raw.value, raw.span};
    }
}

// A name in front of a text or another name is an object class that the
// vocabulary doesn't hold.
Token TokenMapper::name(const RawToken& raw)
{
    const Token identifier{token::Identifier, raw.value, raw.span};
    const Token object{token::ObjectClass, unknownClass, raw.span};
    if (!canTake(token::ObjectClass))
        return identifier;
    const RawToken next = readAhead();
    if (next.kind == RawToken::String || next.isName()) {
        // Has to go back before checkObject, which reads the same token again.
        PushBackToken(next);
        checkObject();
        return object;
    }
    PushBackToken(next);
    // With "id" behind it, a class is meant although no name follows.
    return isCommand(next, token::Id) ? object : identifier;
}

// Behind an object's class and name no other name can stand.
void TokenMapper::checkObject()
{
    const RawToken next = readAhead();
    if (next.kind == RawToken::String || next.isName()) {
        // In "button a b" the second name can't belong to the object and is the mistake that gets
        // reported. One name followed by something else passes, and both tokens go back, the later
        // one first.
        const RawToken second = readAhead();
        if (second.kind == RawToken::String || second.isName() || isCommand(second, token::Id))
            throw CompileError{Mistake::Syntax, second.span};
        PushBackToken(second);
    }
    PushBackToken(next);
}

Token TokenMapper::comparison(const RawToken& raw)
{
    // Up to three words become one token: "is in", "is not in" and "is not" get a span from the
    // first to the last word, and the first word that doesn't belong goes back.
    const RawToken next = readAhead();
    if (isCommand(next, token::In))
        return {token::IsIn, token::IsIn, through(raw.span, next.span)};
    if (!isCommand(next, token::Not)) {
        PushBackToken(next);
        return {token::IsPlain, token::IsPlain, raw.span};
    }
    const RawToken second = readAhead();
    if (isCommand(second, token::In))
        return {token::IsNotIn, token::IsNotIn, through(raw.span, second.span)};
    PushBackToken(second);
    return {token::IsNot, token::IsNot, through(raw.span, next.span)};
}

Token TokenMapper::pages(const RawToken& raw)
{
    if (canTake(token::Pages))
        return {token::Pages, token::Pages, raw.span};
    if (!printerStyle_ && !printerPages_)
        return {token::PropertyName, numberOf(Property::Pages), raw.span};
    // The flag serves for one "pages", which is then read as a name instead of the property.
    printerPages_ = false;
    return name(asName(raw));
}

// In "isType(word, n)" a word in front of the comma is the name of a type.
void TokenMapper::findValueType()
{
    const RawToken bracket = readAhead();
    if (compilation_.text(bracket.span) == "(") {
        RawToken type = readAhead();
        const RawToken comma = readAhead();
        const bool isWord = type.kind != RawToken::String && type.kind != RawToken::Number;
        // Without the comma the word keeps what the scanner made of it.
        if (isWord && compilation_.text(comma.span) == ",")
            type = asName(type);
        // Pushed from last to first, so they come back as bracket, type and comma.
        PushBackToken(comma);
        PushBackToken(type);
    }
    PushBackToken(bracket);
}

// "set printerStyle to pages"
void TokenMapper::findPrinterPages()
{
    const RawToken to = readAhead();
    if (isCommand(to, token::To)) {
        const RawToken style = readAhead();
        // Both tokens are still handed to the parser. What stays is the flag, which pages() looks
        // at when the word comes by again.
        printerPages_ = style.kind == RawToken::Property && style.value == numberOf(Property::Pages);
        PushBackToken(style);
    }
    PushBackToken(to);
}

}
