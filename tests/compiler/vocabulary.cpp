/*
 * Holds the lookups of words, signs and properties against the tables behind them. One test walks
 * through the whole token list and the property numbers below 0x9000 and looks each word up in
 * capitals; the others pick single cases with known numbers. The last test adds an entry to the
 * shared property table, at 0x9000 and so beyond the range of that walk.
 */
#include "compiler/inner/vocabulary.h"
#include "compiler/inner/bindings.h"
#include "pcode/property.h"
#include "pcode/systemproperties.h"

#include <doctest/doctest.h>

#include <cctype>
#include <initializer_list>
#include <string>

using namespace compiler;

namespace {

// As a script may write it.
std::string capitals(std::string_view word)
{
    std::string text(word);
    // The cast matters: toupper takes values of unsigned char, and a byte such as 0xE9 could be
    // negative as a char.
    for (char& c : text)
        c = char(std::toupper(uint8_t(c)));
    return text;
}

template<class Visit> void eachCommandWord(Visit visit)
{
    const auto all = [&](int token, std::initializer_list<const char*> words) {
        for (const char* word : words)
            visit(token, word);
    };
// Turns each COMMAND line of tokens.def into a call of all(), which visits its words one by one
// with the same token. The other two kinds of line must be defined as well, and expand to nothing.
#define COMMAND(token, ...) all(token, {__VA_ARGS__});
#define OPERATOR(token, sign)
#define CONSTANTWORD(token, word, otherwise, number)
#include "compiler/tokens.def"
}

}

TEST_CASE("every word of the language is found and leads to its routine")
{
    eachCommandWord([&](int token, const char* word) {
        CAPTURE(word);
        CHECK(findWord(capitals(word)).command == token);
    });
    for (unsigned number = 0; number < 0x9000; ++number) {
        if (const PropertyEnviron* entry = FindSysPropertyEnviron(number)) {
            CAPTURE(entry->name);
            CHECK(findWord(capitals(entry->name)).systemProperty == int(number));
        }
        if (const PropertyEnviron* entry = FindPropertyEnviron(number)) {
            CAPTURE(entry->name);
            // A property marked as keyword is not reported as a property. So text is found as
            // constant 534, and constantWord(534) leads on to property 16430.
            CHECK(findWord(capitals(entry->name)).property == (entry->keyword ? -1 : int(number)));
        }
    }
}

TEST_CASE("properties are read and set by the routines for values of their form")
{
    using enum Routine;
    // The routines are compared by address, so getCfun must return the same entry each time. Null
    // means that there is no routine for this direction.
    const struct {
        const PropertyEnviron* property;
        const Cfun *get, *set;
    } cases[] = {
        {FindPropertyEnviron(unsigned(Property::Visible)), &getCfun(PropGetBool), &getCfun(PropSetBool)},
        {FindPropertyEnviron(unsigned(Property::InnerBounds)), &getCfun(PropGetRect), nullptr},
        {FindPropertyEnviron(unsigned(Property::TextOverflow)), &getCfun(PropGetWord), &getCfun(PropSetWord)},
        {FindPropertyEnviron(unsigned(Property::Graphic)), nullptr, nullptr},
        {FindSysPropertyEnviron(unsigned(SystemProperty::PrinterGutters)), &getCfun(GetSysPropPoint),
         &getCfun(SetSysPropPoint)},
    };
    for (const auto& c : cases) {
        REQUIRE(c.property);
        CAPTURE(c.property->name);
        CHECK(c.property->getCfunForGet() == c.get);
        CHECK(c.property->getCfunForSet() == c.set);
    }
}

TEST_CASE("one word can have several meanings, and others have none")
{
    CHECK(findWord("The").noise);
    CHECK(findWord("keya").key == 65);
    CHECK(findWord("menubar").command == 407);
    CHECK(findWord("pointer").dllType == findWord("pointer32").dllType);
    CHECK(findWord("real").variableType == -type::Number);
    CHECK(findWord("pageList").escaped);
    CHECK(findWord("pageList").function == int(Routine::PageList));
    CHECK(findWord("getFileSize32").function == int(Routine::GetFileSize));
    CHECK(findWord("text").constant == 534);
    CHECK(findWord("text").property == -1);
    // A meaning that a word does not have is -1, and an empty word has none.
    CHECK(findWord("").command == -1);
    CHECK(findWord("caf\xE9").function == -1);

    CHECK(constantWord(534).otherwise == ConstantWord::Property);
    CHECK(constantWord(534).number == 16430);
    CHECK(constantWord(572).number == 8);  // tab
    CHECK(constantWord(573).number == 5);  // lf
    CHECK(constantWord(286).otherwise == ConstantWord::Constant);
    CHECK(constantWord(-1).otherwise == ConstantWord::Name);
}

// Of && and & the longer one wins, and !<< is one sign of three characters although ! alone is
// none. No sign gives token -1 and length 0.
TEST_CASE("the longest sign counts")
{
    const struct {
        const char* text;
        int token;
        size_t length;
    } cases[] = {
        {"&& x", 444, 2}, {"&x", 443, 1}, {"!<<1", 440, 3}, {"<>", 463, 2}, {"<", 458, 1}, {"!", -1, 0}, {"", -1, 0},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CHECK(findSign(c.text).token == c.token);
        CHECK(findSign(c.text).length == c.length);
    }
}

TEST_CASE("a property of an extension is bound by the type that it gives it")
{
    // Holds only as long as nothing else in the same run has bound 0x9000 before.
    CHECK(!FindPropertyEnviron(0x9000));
    CHECK(MakeExtensionPropertyEntry(0x9000, 15));
    CHECK(FindPropertyEnviron(0x9000)->getCfunForSet()->id == 505);
    CHECK(!MakeExtensionPropertyEntry(0x9000, 23));
    CHECK(!MakeExtensionPropertyEntry(0xA000, 1));
}
