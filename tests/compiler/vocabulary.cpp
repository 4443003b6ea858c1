#include "compiler/inner/vocabulary.h"
#include "compiler/inner/bindings.h"

#include <doctest/doctest.h>

#include <cctype>
#include <initializer_list>
#include <map>
#include <set>
#include <string>

using namespace compiler;

namespace {

// As a script may write it.
std::string capitals(std::string_view word)
{
    std::string text(word);
    for (char& c : text)
        c = char(std::toupper(uint8_t(c)));
    return text;
}

template<class Visit> void eachFunctionWord(Visit visit)
{
    const auto all = [&](int number, std::initializer_list<const char*> words) {
        for (const char* word : words)
            visit(number, word);
    };
#define FUNCTION(number, routine, flags, ...) all(number, {__VA_ARGS__});
#include "compiler/functions.def"
}

template<class Visit> void eachCommandWord(Visit visit)
{
    const auto all = [&](int token, std::initializer_list<const char*> words) {
        for (const char* word : words)
            visit(token, word);
    };
#define COMMAND(token, routine, flags, ...) all(token, {__VA_ARGS__});
#define OPERATOR(token, routine, flags, sign)
#define CONSTANTWORD(token, word, otherwise, number)
#define FORM(token, routine, flags)
#include "compiler/tokens.def"
}

}

TEST_CASE("every word of the language is found and leads to its routine")
{
    std::set<int> numbers;
    int words = 0;
    eachCommandWord([&](int token, const char* word) {
        CAPTURE(word);
        CHECK(findWord(capitals(word)).command == token);
        numbers.insert(token);
        ++words;
    });
    CHECK(words == 277);
    CHECK(numbers.size() == 270);

    numbers.clear();
    words = 0;
    eachFunctionWord([&](int number, const char* word) {
        CAPTURE(word);
        CHECK(findWord(capitals(word)).function == number);
        const CallEnviron* entry = FindFunctionEnviron(unsigned(number));
        REQUIRE(entry);
        CHECK(entry->getCfunForCall());
        numbers.insert(number);
        ++words;
    });
    CHECK(words == 349);
    CHECK(numbers.size() == 313);

    // How many numbers are bound, and how many words the scanner may find.
    int bound = 0;
    for (unsigned token = 0; token < 1000; ++token)
        bound += FindTokenEnviron(token) != nullptr;
    CHECK(bound == 160);
    bound = 0;
    for (unsigned number = 0; number < 1000; ++number)
        bound += FindFunctionEnviron(number) != nullptr;
    CHECK(bound == 339);
    bound = 0;
    for (unsigned number = 0; number < 1000; ++number) {
        if (const PropertyEnviron* entry = FindSysPropertyEnviron(number)) {
            CAPTURE(entry->name);
            CHECK(findWord(capitals(entry->name)).systemProperty == int(number));
            CHECK(entry->getCfunForGet());
            ++bound;
        }
    }
    CHECK(bound == 159);
    bound = words = 0;
    for (unsigned property = 0; property < 0x9000; ++property) {
        if (const PropertyEnviron* entry = FindPropertyEnviron(property)) {
            CAPTURE(entry->name);
            CHECK(findWord(capitals(entry->name)).property == (entry->keyword ? -1 : int(property)));
            ++bound;
            words += !entry->keyword;
        }
    }
    CHECK(bound == 226);
    CHECK(words == 219);
}

TEST_CASE("properties are read and set by the routines for values of their form")
{
    // Names by routine.
    std::map<int, int> users;
    const auto count = [&](const PropertyEnviron* entry) {
        for (const Cfun* routine :
             {entry ? entry->getCfunForGet() : nullptr, entry ? entry->getCfunForSet() : nullptr}) {
            if (routine)
                ++users[routine->id];
        }
    };
    for (unsigned number = 0; number < 0x9000; ++number) {
        count(FindPropertyEnviron(number));
        count(FindSysPropertyEnviron(number));
    }
    CHECK(users == std::map<int, int>{{121, 39}, {122, 43}, {123, 9},  {124, 16}, {125, 45}, {126, 49}, {127, 20},
                                      {128, 31}, {129, 3},  {130, 8},  {131, 5},  {132, 5},  {133, 1},  {134, 1},
                                      {135, 6},  {136, 6},  {137, 55}, {138, 61}, {139, 41}, {140, 49}, {141, 1},
                                      {142, 3},  {143, 24}, {144, 39}, {145, 11}, {146, 23}, {147, 10}, {148, 19},
                                      {149, 7},  {150, 8},  {151, 20}, {152, 23}});

    const PropertyEnviron* graphic = FindPropertyEnviron(16890);
    REQUIRE(graphic);
    CHECK(!graphic->getCfunForGet());
    CHECK(!graphic->getCfunForSet());
}

TEST_CASE("one word can have several meanings, and others have none")
{
    CHECK(findWord("The").noise);
    CHECK(findWord("keya").key == 65);
    CHECK(findWord("menubar").command == 407);
    CHECK(findWord("pointer").dllType == findWord("pointer32").dllType);
    CHECK(findWord("real").variableType == -type::Number);
    CHECK(findWord("pageList").escaped);
    CHECK(findWord("pageList").function == 193);
    CHECK(findWord("text").constant == 534);
    CHECK(findWord("text").property == -1);
    CHECK(findWord("").command == -1);
    CHECK(findWord("caf\xE9").function == -1);

    CHECK(constantWord(534).otherwise == ConstantWord::Property);
    CHECK(constantWord(534).number == 16430);
    CHECK(constantWord(572).number == 8);  // tab
    CHECK(constantWord(573).number == 5);  // lf
    CHECK(constantWord(286).otherwise == ConstantWord::Constant);
    CHECK(constantWord(-1).otherwise == ConstantWord::Name);
}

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

TEST_CASE("bindings tell what a handler needs")
{
    const CallEnviron* execute = FindTokenEnviron(358);
    REQUIRE(execute);
    CHECK((execute->usesIt() && execute->usesTarget() && execute->executesText()));
    const CallEnviron* again = FindTokenEnviron(306);
    REQUIRE(again);
    CHECK((again->usesIt() && !again->usesTarget()));
    CHECK(FindFunctionEnviron(17)->evaluatesText());
    for (unsigned chosen : {371, 377, 450, 458, 459, 463, 514, 606, 607, 629, 659})
        CHECK(!FindTokenEnviron(chosen)->getCfunForCall());
    CHECK(!FindTokenEnviron(385));  // if
    CHECK(!FindTokenEnviron(0));

    CHECK(!FindPropertyEnviron(0x9000));
    CHECK(MakeExtensionPropertyEntry(0x9000, 15));
    CHECK(FindPropertyEnviron(0x9000)->getCfunForSet()->id == 505);
    CHECK(!MakeExtensionPropertyEntry(0x9000, 23));
    CHECK(!MakeExtensionPropertyEntry(0xA000, 1));
}
