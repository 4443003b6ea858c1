/*
 * Exercises the tables that map names to numbers, both those built into the module and those made
 * at run time. Names are hashed and compared without regard to case, with a length or up to a NUL.
 * A table is one block of global memory that appending may move, so its callers pass the address
 * of their pointer. A random run compares such a table with a std::map.
 */
#include "util/names.h"

#include "platform/memory.h"
#include "platform/module.h"

#include <doctest/doctest.h>

#include <cctype>
#include <cstring>
#include <map>
#include <random>
#include <string>

namespace {

std::string nameOf(int selector, uint16_t number)
{
    // The buffer starts empty, so a lookup that fails gives an empty name.
    char name[261] = "";
    SymLookupName(selector, number, name, sizeof name);
    return name;
}

std::string inCapitals(std::string name)
{
    // The cast keeps accented letters from reaching toupper as negative numbers, for which it is
    // undefined.
    for (char& c : name)
        c = char(std::toupper(uint8_t(c)));
    return name;
}

}

TEST_CASE("both hashes count accented letters as stored books do")
{
    CHECK(SymHash(0, "") == 0);
    CHECK(SymHash(0, "Book") == 0xB27F);
    // The first argument is a length, and 0 means up to the NUL. Two letters of "Book" therefore
    // hash like the whole of "bO".
    CHECK(SymHash(2, "Book") == SymHash(0, "bO"));
    // The letter is made small first, from 0xC9 to 0xE9. As a signed byte that is 233 - 256 = -23,
    // and the hash of one letter is its square. The compiler's hash takes the byte unsigned and
    // adds its second argument.
    CHECK(SymHash(0, "\xC9") == 23 * 23);  // 0xE9 as a signed number
    CHECK(CompilerHashName("\xC9", 5) == 0xE9 * 0xE9 + 5);
    CHECK(CompilerHashName("\x8E", 0) == 0x9E * 0x9E);
}

TEST_CASE("names compare by their lengths, and a NUL ends what has none")
{
    // Five letters of "FIELDS" equal all of "Field". In the next line a length of 6 takes in the
    // NUL of "FIELD", which makes it differ.
    CHECK(SymCompare("Field", 0, "FIELDS", 5));
    CHECK(!SymCompare("Field", 0, "FIELD", 6));
    CHECK(!SymCompare("FIELDS", 5, "fiel", 0));
    CHECK(!SymCompare("Field", 0, "Fields", 0));
    CHECK(SymCompare("fieldA", 5, "FIELDB", 5));
    CHECK(!SymCompare("field", 5, "field", 4));
}

TEST_CASE("every built-in name finds its number, and the number one of its names")
{
    const HMODULE module = GetModuleHandle("VLUTIL.DLL");
    // The resource numbers are listed by selector and don't rise evenly: selector 1 is 103 and
    // selector 2 is 102.
    constexpr int ids[] = {101, 103, 102, 106, 105, 107, 108, 109, 110, 111};
    constexpr int counts[] = {289, 224, 49, 38, 120, 9, 21, 29, 16, 272};
    for (int selector = 0; selector < 10; selector++) {
        CAPTURE(selector);
        const auto* table =
            static_cast<const SymTable*>(LockResource(LoadResource(module, FindResource(module, ids[selector], 100))));
        REQUIRE(table);
        int count = 0;
        while (const char* const name = SymGetName(table, uint16_t(count))) {
            CAPTURE(name);
            // The index moves on only here, after name and number were both read with the same
            // value.
            const uint32_t data = SymGetData(table, uint16_t(count++));
            CHECK(SymLookupNumber(selector, inCapitals(name).c_str()) == data);
            // A number may have several names, so the name that comes back can be another one. It
            // still has to lead to the same number.
            CHECK(SymLookupNumber(selector, nameOf(selector, uint16_t(data)).c_str()) == data);
        }
        CHECK(count == counts[selector]);
    }
    CHECK(SymLookupNumber(SYM_KEYWORDS, "Idle") == SYM_MISSING);
    // Selectors run from 0 to 9, so 10 is the first without a table.
    CHECK(SymLookupNumber(10, "Idle") == SYM_MISSING);
    char small[4];
    CHECK(!SymLookupName(SYM_CLASSES, 5, small, sizeof small));  // "Page" and its NUL
}

TEST_CASE("numbers with several names keep the one that scripts are shown")
{
    const struct {
        int selector;
        uint16_t number;
        const char* name;
    } cases[] = {
        {0, 87, "Find"},
        {0, 90, "UsingHelp"},
        {0, 189, "Left"},
        {0, 190, "Right"},
        {0, 191, "Top"},
        {0, 192, "AlignBottom"},
        {0, 193, "AlignHorizontal"},
        {0, 194, "VerticalCenters"},
        {1, 90, "char"},
        {5, 16, "clip"},
        {9, 325, "char"},
        {9, 326, "chars"},
        {9, 376, "functions"},
        {9, 416, "middle"},
        {9, 476, "prev"},
        {3, 65535, "Window"},
    };
    for (const auto& c : cases)
        CHECK(nameOf(c.selector, c.number) == c.name);
}

TEST_CASE("a table of its own finds what was added until it is removed")
{
    SymTable* table = SymCreateTablePtr();
    REQUIRE(table);
    // The answers of appending are 0 for added, 2 for no room, 3 for a name that is there already
    // in any case, and 4 for an empty name.
    CHECK(SymAppendTable(&table, 0, "a", 7) == 0);
    // In 16-bit words: one entry, its hash 97 * 97, the place of its name, its number 7, and the
    // end of the table. Five words take 10 bytes, so the name starts at 10 and with its NUL ends
    // at 12.
    const uint16_t expected[] = {1, 'a' * 'a', 10, 7, 12, 'a'};
    CHECK(std::memcmp(table, expected, sizeof expected) == 0);
    CHECK(SymAppendTable(&table, 0, "A", 8) == 3);
    CHECK(SymAppendTable(&table, 0, "", 8) == 4);
    CHECK(SymRemoveTable(table, 0, "a") == 1);
    // The size is in bytes. An empty table keeps the count and the end, two words.
    CHECK(SymFinishTable(table) == 4);

    std::mt19937 random(3);
    std::map<std::string, uint16_t> names;
    for (int step = 0; step < 3000; step++) {
        // One letter repeated up to 12 times gives only 26 * 12 = 312 names, so repeated and
        // missing names are frequent.
        const std::string name(1 + random() % 12, char('a' + random() % 26));
        if (random() % 3) {
            const bool added = names.try_emplace(name, uint16_t(step)).second;
            // The length must stop the reading before "behind". The map decides first whether the
            // name is new, and the table has to agree.
            REQUIRE(SymAppendTable(&table, uint16_t(name.size()), (name + "behind").c_str(), uint16_t(step))
                    == (added ? 0 : 3));
        } else {
            REQUIRE(SymRemoveTable(table, 0, inCapitals(name).c_str()) == int(names.erase(name)));
        }
    }
    const uint16_t size = SymFinishTable(table);
    CHECK(size <= GlobalSize(GlobalHandle(table)));
    for (const auto& [name, number] : names)
        REQUIRE(findSymbolNumberIn(table, name.c_str()) == (SYM_FOUND | number));
    CHECK(SymGetName(table, uint16_t(names.size())) == nullptr);

    // Full: the table stays as it was.
    const std::string longest(32767, 'x');
    CHECK(SymAppendTable(&table, 0, longest.c_str(), 1) == 2);
    CHECK(SymFinishTable(table) == size);
    CHECK(findSymbolNumberIn(table, names.begin()->first.c_str()) != SYM_MISSING);
    CHECK(GlobalFree(GlobalHandle(table)) == 0);
}

TEST_CASE("the longest name wins that a text begins with")
{
    SymTable* table = SymCreateTablePtr();
    SymAppendTable(&table, 0, "goto", 1);
    SymAppendTable(&table, 0, "Go", 2);
    // The answer is the index of the entry, not its number. "GOT" is too short for "goto" and
    // falls back on "Go", and "g" is shorter than both names.
    CHECK(SymLookupPrefix(table, "gotoPage") == 0);
    CHECK(SymLookupPrefix(table, "GOT") == 1);
    CHECK(SymLookupPrefix(table, "g") == SYM_MISSING);
    GlobalFree(GlobalHandle(table));
}
