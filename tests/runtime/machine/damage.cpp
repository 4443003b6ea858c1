// Damaged compiled scripts: refused, or stopped with an error.

#include "damaged.h"

#include "tools/longloops.h"

TEST_CASE("a script with a wrong byte is refused or ends, and touches nothing but its own memory")
{
    if (ranWithWholeRegion("a script with a wrong byte*"))
        return;
    int ran = 0;
    for (const char* const text : damagedScripts) {
        CAPTURE(text);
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
            byte = good;
        }
    }
    CHECK(ran > 100);
}

TEST_CASE("a script with a wrong byte leaves the variables of its caller alone")
{
    if (ranWithWholeRegion("a script with a wrong byte leaves*"))
        return;
    int ran = 0;
    for (const char* const text : damagedScripts) {
        CAPTURE(text);
        DamagedScript script(text);
        // On a busy machine a sound script, too, may use up its moment.
        std::optional<std::string> good;
        for (int turn = 0; turn < 5 && !good; turn++)
            good = script.runCaller();
        REQUIRE(good == "text34");
        for (const size_t at : placesToTry(script.bytes.size(), 11)) {
            script.bytes[at] ^= std::byte(0x10);
            const std::optional<std::string> found = script.runCaller();
            ran += found.has_value();
            CHECK(found.value_or(*good) == *good);
            script.repair();
        }
    }
    CHECK(ran > 50);
}
