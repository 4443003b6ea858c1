// Texts with numbers that processes hand to each other.

#include "platform/inner/store.h"
#include "platform/process.h"
#include "platform/text.h"

#include <algorithm>
#include <charconv>

namespace platform {
namespace {

// The query in freeNumber() has the first number as decimal 49152. Both must change together.
constexpr int64_t firstAtom = 0xC000, lastAtom = 0xFFFF;
constexpr size_t longestText = 255;

// "#123" stands for itself. 0: it is an ordinary text.
ATOM integerAtom(std::string_view text)
{
    // The digits must reach to the end, so "#12a" is an ordinary text, and so is "#49152", which
    // lies in the range of the counted atoms. If there are no digits, or too many for 32 bits, the
    // number stays 0, which gives the same answer.
    uint32_t number = 0;
    const char* const end = text.data() + text.size();
    if (!text.starts_with('#') || std::from_chars(text.data() + 1, end, number).ptr != end || number >= firstAtom)
        return 0;
    return ATOM(number);
}

struct Atom {
    int64_t number = 0, uses = 0;
};

// A number of 0 means that there is no such atom.
Atom findAtom(const std::string& folded)
{
    const auto rows = sharedStore().run("SELECT number, uses FROM atoms WHERE folded = ?", {folded});
    return rows.empty() ? Atom() : Atom{numberIn(rows[0][0]), numberIn(rows[0][1])};
}

// Behind the newest, so that a number that was deleted stays dead for long.
int64_t freeNumber()
{
    // An aggregate always gives a row, even for an empty table, so no rows at all mean that the
    // query failed. The result is then 0: no number.
    const auto rows = sharedStore().run("SELECT max(number) FROM atoms");
    const int64_t next = rows.empty() ? 0 : std::max(numberIn(rows[0][0]) + 1, firstAtom);
    if (next <= lastAtom)
        return next;
    // Only reached when 0xFFFF is in use, so each gap has a used number above it. With 49152,
    // 49153, 49156 and 65535 in use, 49156 is the lowest without a neighbour below, and 49155 is
    // the result.
    const auto gaps = sharedStore().run("SELECT min(number) - 1 FROM atoms WHERE number > 49152 AND number - "
                                        "1 NOT IN (SELECT number FROM atoms)");
    return gaps.empty() ? 0 : numberIn(gaps[0][0]);
}

}

ATOM GlobalAddAtom(std::string_view text)
{
    if (const ATOM number = integerAtom(text))
        return number;
    if (text.empty() || text.size() > longestText) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    // Atoms are compared in this form, but the name keeps the spelling of whoever added it first.
    const std::string folded = CharLower(text);
    Atom atom;
    const bool added = sharedStore().change([&] {
        atom = findAtom(folded);
        if (atom.number != 0) {
            sharedStore().run("UPDATE atoms SET uses = uses + 1 WHERE number = ?", {atom.number});
        } else {
            atom.number = freeNumber();
            sharedStore().run("INSERT INTO atoms VALUES (?, ?, ?, 1)", {atom.number, folded, std::string(text)});
        }
        return atom.number != 0;
    });
    // Any failure of the change is reported this way, not only that all numbers are taken.
    if (!added)
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return added ? ATOM(atom.number) : 0;
}

ATOM GlobalFindAtom(std::string_view text)
{
    if (const ATOM number = integerAtom(text))
        return number;
    const Atom atom = findAtom(CharLower(text));
    if (atom.number == 0)
        SetLastError(ERROR_FILE_NOT_FOUND);
    return ATOM(atom.number);
}

std::string GlobalGetAtomName(ATOM atom)
{
    // Such atoms have no row in the table; their name follows from the number, as "#123" from 123.
    if (atom != 0 && atom < firstAtom)
        return "#" + std::to_string(atom);
    const auto rows = sharedStore().run("SELECT name FROM atoms WHERE number = ?", {int64_t{atom}});
    if (rows.empty())
        SetLastError(ERROR_INVALID_HANDLE);
    return rows.empty() ? "" : textIn(rows[0][0]);
}

ATOM GlobalDeleteAtom(ATOM atom)
{
    // Atoms that stand for a number are not counted, so there is nothing to delete.
    if (atom < firstAtom)
        return 0;
    sharedStore().change([&] {
        // Each GlobalAddAtom() needs a delete of its own: a text that was added twice survives the
        // first one. An unknown atom changes nothing, and the result is 0 as well.
        sharedStore().run("UPDATE atoms SET uses = uses - 1 WHERE number = ?", {int64_t{atom}});
        sharedStore().run("DELETE FROM atoms WHERE uses <= 0");
        return true;
    });
    return 0;
}

}
