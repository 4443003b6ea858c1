// Damaged compiled scripts: refused, or stopped with an error.

#include "damaged.h"

#include "tools/longloops.h"

// Each chosen byte takes five wrong values in turn. A good 0x0F becomes 0x00, 0xFF, 0xF0, 0x10 and
// 0x1F; a good 0xFF plus one wraps to 0.
TEST_CASE("a script with a wrong byte is refused or ends, and touches nothing but its own memory")
{
    if (ranWithWholeRegion("a script with a wrong byte*"))
        return;
    int ran = 0;
    for (const char* const text : damagedScripts) {
        INFO(std::string(text));
        DamagedScript script(text);
        REQUIRE(script.run());
        for (const size_t at : placesToTry(script.bytes.size(), 7)) {
            std::byte& byte = script.bytes[at];
            const std::byte good = byte;
            for (const std::byte wrong :
                 {std::byte(0), std::byte(0xFF), ~good, std::byte(int(good) + 1), good ^ std::byte(0x10)}) {
                byte = wrong;
                ran += script.run();
            }
            // Put back before the next place is tried, so that one byte at a time is wrong.
            byte = good;
        }
    }
    // Refused scripts do not count. Without this the case would pass even if the check turned all
    // of them down.
    CHECK(ran > 100);
}

TEST_CASE("a script with a wrong byte leaves the variables of its caller alone")
{
    if (ranWithWholeRegion("a script with a wrong byte leaves*"))
        return;
    int ran = 0;
    for (const char* const text : damagedScripts) {
        INFO(std::string(text));
        DamagedScript script(text);
        // On a busy machine a sound script, too, may use up its moment.
        std::optional<std::string> good;
        for (int turn = 0; turn < 5 && !good; turn++)
            good = script.runCaller();
        // "text" is x, 3 is the count n after three rounds, and 4 is what the step leaves in i.
        REQUIRE(good == "text34");
        for (const size_t at : placesToTry(script.bytes.size(), 11)) {
            script.bytes[at] ^= std::byte(0x10);
            const std::optional<std::string> found = script.runCaller();
            ran += found.has_value();
            // A refused or ended run counts as good here; only an answer with changed variables
            // fails.
            CHECK(found.value_or(*good) == *good);
            script.repair();
        }
    }
    CHECK(ran > 50);
}

TEST_CASE("a script that reaches beyond its own part of the stack leaves the variables of its caller alone")
{
    if (ranWithWholeRegion("a script that reaches beyond*"))
        return;
    // Stored where the frame counts its arguments, 20 would make the caller go on in the middle of its variables.
    DamagedScript script("to get a n\nlocal x\nx = n + 20\nreturn x\nend");
    const auto code = script.bytes.begin() + CompiledBlockView::check(script.bytes)->handler(0).codeOffset;
    const auto load = std::find(code, script.bytes.end(), std::byte(pcode::OP_LOAD_LOCAL32));
    const auto store = std::find(load, script.bytes.end(), std::byte(pcode::OP_STORE_LOCAL_VALUE));
    // If the load is not found, the second search starts at the end and finds nothing either, so
    // this covers both.
    REQUIRE(store != script.bytes.end());
    *load = std::byte(pcode::OP_ADJUST_STACK);  // takes more than is there
    CHECK(script.runCaller().value_or("text34") == "text34");
    *load = std::byte(pcode::OP_LOAD_LOCAL32);
    // The operand takes two bytes, low one first. With the high byte at 0, the store is aimed at
    // 0, 4 and so on up to 60.
    for (int place = 0; place < 64; place += 4) {
        CAPTURE(place);
        store[1] = std::byte(place);
        store[2] = std::byte(0);
        CHECK(script.runCaller().value_or("text34") == "text34");
    }
}
