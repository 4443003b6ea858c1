/*
 * Checks how the scanner splits a source text into tokens and where it reports mistakes. tokensOf
 * runs a Scanner by itself and writes each token as its kind and source text, so a case is a pair
 * of strings. The last test goes through the whole parser instead and looks at the source text it
 * leaves behind.
 */
#include "compiler/inner/parser.h"

#include <doctest/doctest.h>

using namespace compiler;

yypstate* yypstate_new();
void yypstate_delete(yypstate*);

namespace {

// The tokens of a text where the parser has no say, or the mistake in it.
std::string tokensOf(const std::string& source)
{
    // Indexed by the token's kind, so the order must match that of RawToken's constants.
    static constexpr const char* kinds[] = {"end",  "line",    "string",   "number",   "sign",
                                            "key",  "command", "function", "property", "system",
                                            "word", "object",  "dll",      "variable", "resource"};
    Compilation compilation(source, 1);
    ObjectNames objects;
    // The scanner takes a parser state by reference; none of the tokens read here are pushed to
    // it.
    const std::unique_ptr<yypstate, void (*)(yypstate*)> parser(yypstate_new(), yypstate_delete);
    Scanner scanner(compilation, objects, *parser);
    scanner.lookAhead = false;
    std::string all;
    try {
        for (;;) {
            const RawToken token = scanner.ScanToken();
            if (token.kind == RawToken::End)
                return all;
            all += (all.empty() ? "" : " ") + std::string(token.isName() ? "name" : kinds[token.kind]) + ":"
                + std::string(compilation.text(token.span));
        }
    } catch (const CompileError& error) {
        // Tokens read before the mistake stay in the result; with none, the text starts with a
        // blank, as in " 33305 at 0+3".
        return all + " " + std::to_string(int(error.number)) + " at " + std::to_string(error.source.start) + "+"
            + std::to_string(error.source.length);
    }
}

}

TEST_CASE("a text falls into its tokens")
{
    // A backslash continues a line if nothing but blanks follows it, even at the end of a comment.
    // An exponent needs digits, so "12e+" falls into 12, e and +. An "@" turns a reserved word
    // into a name and isn't part of the token's text.
    const struct {
        std::string source, tokens;
    } cases[] = {
        {"x -- b c\nd", "name:x line: name:d"},
        {"x -- b \\ \n d", "name:x name:d"},
        {"x \\  \n b \\", "name:x name:b"},
        {"x \\ b", "name:x 33267 at 2+1"},
        {"x;b\r\nc", "name:x line:; name:b line: name:c"},
        {"\x93say \"\"so\"\" now\" x", "string:\x93say \"\"so\"\" now\" name:x"},
        {"\"\" \"\"\"\"", "string:\"\" string:\"\"\"\""},
        {"x \"abc\n", "name:x 33275 at 2+4"},
        {"1.5 .5 5. 0x1Fg", "number:1.5 number:.5 number:5. number:0x1F name:g"},
        {"x.b", "name:x 33267 at 1+1"},
        {"12e3 12e+3 12e 12ex 12e+",
         "number:12e3 number:12e+3 number:12 name:e number:12 name:ex number:12 name:e sign:+"},
        {"0xg", " 33305 at 0+3"},
        {"1.5ab3 c", " 33305 at 0+6"},
        {"x<=b&&!<<c", "name:x sign:<= name:b sign:&& sign:!<< name:c"},
        {"THE put @the @put o'clock _x", "command:put name:the name:put name:o'clock name:_x"},
        {"keyA sysDate icon caption pageCount red it",
         "key:keyA system:sysDate resource:icon property:caption "
         "property:pageCount word:red command:it"},
        {"", ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.source);
        CHECK(tokensOf(c.source) == c.tokens);
    }
}

TEST_CASE("texts and strings end at their limits")
{
    const std::string quoted(32765, 'x');
    // Both quotation marks count towards the limit: 32765 + 2 = 32767, and the 7 are for
    // "string:".
    CHECK(tokensOf("\"" + quoted + "\"").size() == 7 + 32767);
    CHECK(tokensOf("\"" + quoted + "x\"") == " 33306 at 0+32767");
    // A text of 65450 characters passes; with one more, the mistake covers the token that crosses
    // the limit.
    CHECK(tokensOf(std::string(65449, ' ') + "x") == "name:x");
    CHECK(tokensOf(std::string(65449, ' ') + "ab") == " 33274 at 65449+2");
}

TEST_CASE("words that are new in the language stay names in older scripts")
{
    Compilation compilation("pageList = speed\nput pageList", 2 | COMPILE_OLD_NAMES);
    SyntaxTree tree(compilation);
    ObjectNames objects;
    Parser(compilation, tree, objects).parse();
    // The parser writes the "@" into the source itself, so that the words read as names from then
    // on.
    CHECK(compilation.source == "@pageList = @speed\nput @pageList");
}
