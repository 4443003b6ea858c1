// From what stands in the text to what the grammar reads: many words are keywords
// only where the parser can take them, and some only with the words around them.
#pragma once

#include "compiler/inner/scanner.h"

#include <array>
#include <vector>

namespace compiler {

// Tokens without a word of their own, and words that need special care. All
// numbers are those of tokens.def.
namespace token {
enum : int16_t {
    End = 0,
    EndOfLine = 10,
    DllType = 276,
    ObjectClass = 277,
    StartScript = 299,
    StartStatements = 300,
    StartExpression = 301,
    Constant = 333,
    ForwardTo = 372,
    FunctionName = 375,
    Identifier = 384,
    Number = 428,
    PropertyName = 429,
    OfContainer = 431,
    OfChunk = 432,
    IsPlain = 454,
    IsIn = 455,
    IsNot = 456,
    IsNotIn = 457,
    OrChoice = 465,
    String = 529,
    SystemProperty = 531,
    VariableType = 549,
    ResourceType = 621,
    Comparison = 688,

    Background = 317,
    Book = 320,
    Conditions = 334,
    Do = 345,
    Break = 359,
    Forward = 371,
    Graphic = 379,
    Id = 383,
    In = 390,
    Is = 396,
    MenuBar = 407,
    My = 419,
    New = 422,
    Of = 430,
    Equal = 450,
    Greater = 452,
    GreaterOrEqual = 453,
    Less = 458,
    LessOrEqual = 459,
    Not = 462,
    NotEqual = 463,
    Or = 464,
    Page = 469,
    Pages = 470,
    Step = 528,
    To = 541,
    While = 551,
    AutoClose = 648,
};
}

// An object class that only its place in the text tells: clock "a".
constexpr int unknownClass = 661;

struct Token {
    int16_t number = token::End;
    int32_t value = 0;  // number in the tables of words; of keywords the token itself
    Span span;
};

class TokenMapper {
public:
    TokenMapper(Compilation& compilation, ObjectNames& objects, const yypstate& parser)
        : compilation_(compilation), scanner_(compilation, objects, parser), parser_(parser)
    {
    }

    Token NextToken();

    // Names that a handler has assigned: they go before the classes of objects.
    void noteAssigned(Span name);
    // Behind the handler's name: on the rest of this line all words are names.
    void beginParameters()
    {
        assigned_.clear();
        readsParameters_ = true;
    }

    void nextIsName() { scanner_.nextIsName(); }
    void readDllTypes(bool on) { scanner_.readsDllTypes = on; }

private:
    bool canTake(int token) const { return yyexpect(parser_, token); }

    Token mapNext();
    RawToken ReadRawToken();
    RawToken readAhead();
    void PushBackToken(const RawToken& token);

    Token sign(const RawToken& raw);
    Token command(const RawToken& raw);
    Token property(const RawToken& raw);
    Token word(const RawToken& raw);

    bool isVariable(const RawToken& raw, int keyword);
    bool isParameter(const RawToken& raw);
    Token name(const RawToken& raw);
    Token pages(const RawToken& raw);
    Token comparison(const RawToken& raw);
    void checkObject();
    void findPrinterPages();
    void findValueType();

    Compilation& compilation_;
    Scanner scanner_;
    const yypstate& parser_;
    std::vector<std::string_view> assigned_;
    bool readsParameters_ = false;
    int16_t previous_ = token::EndOfLine;
    std::array<RawToken, 4> pushedBack_;
    uint8_t pushed_ = 0;
    bool ended_ = false;
    bool printerStyle_ = false;  // the last token but "=" was that system property
    bool printerPages_ = false;  // "pages" is a style of printing here
};

}
