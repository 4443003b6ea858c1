// Packs command lines into global atoms and takes them out again. Any process of the
// user can make atoms, so nothing in them is believed before it is checked.

#include "launch/start/arguments.h"

#include "platform/process.h"
#include "platform/text.h"

#include <charconv>
#include <vector>

using namespace platform;

namespace {

constexpr std::string_view tokenStart = "/SYS:ATOM", tokenPrefix = "/SYS:ATOM0X";
constexpr std::string_view whiteSpace = " \t\n\v\f\r", blanks = " \t";
constexpr size_t pieceLength = 254, mostPieces = 15;
constexpr size_t roomForNumber = 20;

// From left to right: two equal pieces are one atom, named twice. 0 for a token that is none.
std::vector<ATOM> atomsOf(std::string_view commandLine)
{
    std::vector<ATOM> atoms;
    for (size_t at = commandLine.find(tokenPrefix); at != commandLine.npos; at = commandLine.find(tokenPrefix, at)) {
        const size_t number = at + tokenStart.size();
        at = std::min(commandLine.find_first_of(whiteSpace, number), commandLine.size());
        atoms.push_back(ATOM(ParseUnsignedNumber(commandLine.substr(number, at - number)).value_or(0)));
    }
    return atoms;
}

}

std::optional<std::string> PackArgsIntoAtoms(std::string_view arguments)
{
    const std::string packed = std::to_string(arguments.size() + roomForNumber) + " " + std::string(arguments);
    if (packed.size() > mostPieces * pieceLength)
        return std::nullopt;
    std::string tokens;
    for (size_t at = 0; at < packed.size(); at += pieceLength) {
        const ATOM atom = GlobalAddAtom(std::string_view(packed).substr(at, pieceLength));
        if (!atom) {
            DeleteArgAtoms(tokens);
            return std::nullopt;
        }
        tokens += Format("%s%s%X", tokens.empty() ? "" : " ", tokenPrefix, atom);
    }
    return tokens;
}

bool HasAtomArgs(std::string_view commandLine) { return commandLine.find(tokenPrefix) != commandLine.npos; }

std::optional<std::string> UnpackAtomArgs(std::string_view commandLine)
{
    std::string packed;
    for (const ATOM atom : atomsOf(commandLine)) {
        const std::string piece = atom ? GlobalGetAtomName(atom) : "";
        if (piece.empty())
            return std::nullopt;
        packed += piece;
    }
    const size_t blank = std::min(packed.find_first_of(blanks), packed.size());
    const std::optional<uint32_t> announced = ParseUnsignedNumber(std::string_view(packed).substr(0, blank));
    if (!announced || packed.size() >= *announced)
        return std::nullopt;
    return packed.substr(std::min(blank + 1, packed.size()));
}

bool DeleteArgAtoms(std::string_view commandLine)
{
    for (const ATOM atom : atomsOf(commandLine)) {
        if (!atom || GlobalGetAtomName(atom).empty())
            return false;
        GlobalDeleteAtom(atom);
    }
    return true;
}

std::optional<uint32_t> ParseUnsignedNumber(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(whiteSpace), text.size()));
    text = text.substr(0, text.find_last_not_of(whiteSpace) + 1);
    if (text.starts_with('+'))
        text.remove_prefix(1);

    int radix = text.starts_with('0') ? 8 : 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        radix = 16;
        text.remove_prefix(2);
        if (text.empty())
            return 0;
    }
    uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return value;
}

BookArgument FindBookArgument(std::string_view commandLine)
{
    for (size_t at = commandLine.find_first_not_of(blanks); at != commandLine.npos;) {
        size_t end = at;
        for (bool quoted = false; end < commandLine.size(); end++) {
            quoted = quoted != (commandLine[end] == '"');
            if (!quoted && blanks.find(commandLine[end]) != blanks.npos)
                break;
        }
        const std::string_view word = commandLine.substr(at, end - at);
        if (word.starts_with('"')) {
            const std::string_view rest = commandLine.substr(at + 1);
            return {std::string(rest.substr(0, rest.find('"'))), true};
        }
        const std::string_view start = word.substr(0, 5);
        if (AsciiCompare(start, "/SYS:") != 0 && AsciiCompare(start, "-SYS:") != 0)
            return {std::string(word), false};
        at = commandLine.find_first_not_of(blanks, end);
    }
    return {};
}
