// Command lines on their way from the loader to a start program. A long one travels in
// global atoms, and only tokens that name them stand in its place:
//
//     /SYS:ATOM0XC01A /SYS:ATOM0XC01B
//
// The atoms hold, in pieces, a number, a blank and the text. The number is the length
// of the text plus 20.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct BookArgument {
    std::string name;  // empty: there is none
    bool quoted = false;
};

#pragma GCC visibility push(default)

// The tokens. Nothing: the text is too long or an atom was refused, and none is left behind.
std::optional<std::string> PackArgsIntoAtoms(std::string_view arguments);
bool HasAtomArgs(std::string_view commandLine);
// The packed text alone, whatever else stands beside the tokens. The atoms stay.
std::optional<std::string> UnpackAtomArgs(std::string_view commandLine);
// False at the first atom that isn't there.
bool DeleteArgAtoms(std::string_view commandLine);

// Decimal, octal behind "0", hexadecimal behind "0x"; only white space may stand around it.
std::optional<uint32_t> ParseUnsignedNumber(std::string_view text);

// The first word that doesn't begin with "/SYS".
BookArgument FindBookArgument(std::string_view commandLine);

#pragma GCC visibility pop
