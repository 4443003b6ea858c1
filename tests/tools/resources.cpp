// Texts that the build turns into resources.

#include <doctest/doctest.h>

#include "platform/module.h"

#include <cstring>
#include <string>

using namespace platform;

TEST_CASE("a menu in text form becomes the entries that menu bars are built from")
{
    const HMODULE module = LoadLibrary("vltestmodule");
    const HRSRC resource = FindResource(module, 803, 700);
    REQUIRE(resource);
    const auto* const data = static_cast<const char*>(LockResource(LoadResource(module, resource)));
    const auto word = [&](size_t at) {
        uint16_t value;
        // Copied by bytes, so the place needs no alignment.
        std::memcpy(&value, data + at, 2);
        return value;
    };
    // Places count from 8 bytes in front of the resource.
    const auto text = [&](size_t at) { return word(at) ? std::string(data + word(at) - 8) : ""; };

    // In the order of the resource, each menu's entries right behind it. Flag 0x10 marks an entry
    // that opens a menu and 0x80 the last of its level: "One", "E&xit" and "&Help". The low byte
    // of 0x44F is the letter O.
    const struct {
        std::string caption, command, help;
        int flags, key;
    } entries[] = {
        {"&File", "file", "", 0x10, 0}, {"&Open...\tCtrl+O", "open", "Opens a \"book\".", 0, 0x44F},
        {"&Recent", "", "", 0x10, 0},   {"One", "", "", 0x80, 0},
        {" ", "", "", 0x800, 0},        {"E&xit", "exit", "", 0x80, 0x173},
        {"&Help", "help", "", 0x80, 0}, {"", "", "", 0, 0},
    };
    CHECK(word(0) == 1);
    CHECK(word(2) == 3);
    CHECK(word(4) == 1);
    // The count leaves out the empty entry that closes the table: seven of eight.
    CHECK(word(6) == std::size(entries) - 1);
    // Four words of header come first, then five words for an entry, so the second one starts at
    // 18.
    size_t at = 8;
    for (const auto& entry : entries) {
        CAPTURE(entry.caption);
        CHECK(text(at) == entry.caption);
        CHECK(text(at + 2) == entry.command);
        CHECK(text(at + 4) == entry.help);
        CHECK(word(at + 6) == entry.flags);
        CHECK(word(at + 8) == entry.key);
        at += 10;
    }
    FreeLibrary(module);
}
