// Scripts take texts apart that anybody has typed: no text, number or format harms them. The first byte chooses the
// script; its three texts follow, parted by bytes 0.

#include "tests/fuzz/checks.h"

#include "tests/runtime/machine/damaged.h"

namespace {

// The place of a body in this list is the number in its handler's name, f0 to f18, and the first
// byte picks it modulo 19: 2 and 21 both run f2. A body put in before the end sends kept inputs to
// other scripts; one added at the end still moves those whose first byte is 19 or more.
constexpr const char* bodies[] = {
    "format number t as u\nreturn t",
    "format number t as u from v\nreturn t",
    "format date t as u\nreturn t",
    "format date t as u from v\nreturn t",
    "format time t as u from v\nreturn t",
    "return isType(real, t, u) & isType(date, t, u, v) & isType(time, t, v) & isType(int, t) & isType(dword, u)",
    "return expandString(t, u, v) & replaceString(t, u, v) & offset(t, u)",
    "return sortList(t) & sortTextlines(u) & isItemInList(u, t) & itemOffset(u, t) & textlineContains(u, t)",
    "put u into word v of t\nput u after item v of t\nput u before textline v of t\nreturn t",
    "put u into chars 2 to v of t\nclear word v of item 2 of t\nclear items 1 to v of t\nreturn last word of t",
    "put u into char v of word 2 of t\nclear textline v of t\nreturn words v to 9 of t & middle item of u",
    "push u onto t\npop t into v\nincrement item 2 of t by v\nreturn t & item v of u",
    "local a[][]\nfill a with t in [textline][item] order\nput u into a[2][1]\nreturn a[1][1] & dimensions(a)",
    "return t + u * v",
    "return t div u mod v",
    "return (t bitAnd u) bitShiftLeft v",
    "return t < u & t = v & (t < v as date) & (t > u as name) & (t < u as text)",
    "return irr(t, u) & npv(u, t) & sum(t) & max(t) & round(u, v)",
    "return upperCase(t) & lowerCase(u) & charToAnsi(v) & ansiToChar(t) & listToTextline(u) & textlineToList(v)",
};

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // Made at the first input and kept for the later ones, so the handlers are compiled just once.
    static TestMachine* machine;
    if (!machine) {
        endAtFailedCheck();
        machine = new TestMachine;  // never destroyed
        std::string script;
        // Each body is wrapped into a handler with the parameters t, u and v, which is why the
        // bodies use these names undeclared.
        for (size_t i = 0; i < std::size(bodies); i++)
            script += "to get f" + std::to_string(i) + " t, u, v\n" + bodies[i] + "\nend\n";
        const std::string mistake = machine->script(machine->book, script);
        if (!mistake.empty()) {
            std::fprintf(stderr, "%s\n", mistake.c_str());
            std::abort();
        }
    }
    if (size == 0)
        return 0;
    std::string texts[3];
    size_t text = 0;
    // The bytes 2 'a' 0 'b' give f2 the texts "a", "b" and an empty one. The third 0 ends the
    // loop, so the bytes behind it are not used, and no text can hold a 0 itself.
    for (size_t i = 1; i < size && text < 3; i++)
        if (data[i] == 0)
            text++;
        else
            texts[text] += char(data[i]);
    std::vector<VALUE> arguments(3);
    for (size_t i = 0; i < 3; i++)
        newString(&environment, &arguments[i], texts[i]);
    {
        const TimeLimit limit;
        machine->send("f" + std::to_string(data[0] % std::size(bodies)), arguments, MessageGet);
    }
    // The machine lives on, so what one input made it report must not pile up for the next.
    machine->reported.clear();
    return 0;
}
