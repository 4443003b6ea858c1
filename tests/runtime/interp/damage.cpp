// Damaged compiled scripts: refused, or stopped with an error.

#include "damaged.h"

#include <cstdlib>
#include <filesystem>

TEST_CASE("a script with a wrong byte is refused or ends, and touches nothing but its own memory")
{
    // Scripts may use all of the region. The sanitizer would mind what is free there,
    // and reads its settings when a program starts.
    if (!std::getenv("VELLUMIA_DAMAGE")) {
        const std::string program = std::filesystem::read_symlink("/proc/self/exe");
        const std::string command = "VELLUMIA_DAMAGE=1 ASAN_OPTIONS=allow_user_poisoning=0 '" + program
            + "' --test-case='a script with a wrong byte*' --minimal=1";
        CHECK(std::system(command.c_str()) == 0);
        return;
    }
    int ran = 0;
    for (const char* const text : damagedScripts) {
        CAPTURE(text);
        DamagedScript script(text);
        REQUIRE(script.run());
        for (std::byte& byte : script.bytes) {
            const std::byte good = byte;
            for (const std::byte wrong :
                 {std::byte(0), std::byte(0xFF), ~good, std::byte(int(good) + 1), good ^ std::byte(0x10)}) {
                byte = wrong;
                ran += script.run();
            }
            byte = good;
        }
    }
    CHECK(ran > 1000);
}
